/*
 * Registers the abstract bounds node and its two concrete types, one for the hull and one for the
 * view, which add no code of their own and share the fields and the box helper of the base.
 */
#include "modeldoc/gamedata/bounds.h"

#include "modeldoc/editorsupport.h"
#include "modeldoc/placement.h"

MODEL_NODE(Bounds, CModelDocBounds, CModelDocNode, .kind = MODELDOC_ABSTRACT, .icon = "bounds",
           .description = "Override model bounds.")
PLAIN_MODEL_NODE(Bounds_Hull, "Bounds", .name = "Bounds Hull", .parents = {"ModelDataList"}, .icon = "bounds_hull",
                 .description = "If this node is present, set the model hull bounds explicitly.  Normally the model "
                                "hull bounds is derived from the physics hull bounds at model load time.")
PLAIN_MODEL_NODE(Bounds_View, "Bounds", .name = "Bounds View", .parents = {"ModelDataList"}, .icon = "bounds_view",
                 .description = "If this node is present, set the model view bounds explicitly.  Normally the model "
                                "view bounds is derived from the render mesh bounds at model load time.")

void CModelDocBounds::CreateHelpers(IModelDocHelperFactory& factory) {
    // The helper finds its corners by key, so "mins" and "maxs" here must match the keys of the
    // fields.
    AddHelper(factory, "box", HelperParameters(R"({ min_key = "mins" max_key = "maxs" transform_gizmo = true })"));
}
