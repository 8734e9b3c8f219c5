/*
 * Decides whether a node that an animation graph replaces deserves a warning, and gives it. The
 * feature switch is asked first, and then the model's archetype may make an exception.
 */
#include "modeldoc/animation/animgraph.h"

#include "iface/globals.h"
#include "iface/modeldocutils.h"
#include "modeldoc/lists.h"
#include "modeldoc/modeldoc.h"

bool IsCheckedForAnimGraph(const CModelDoc* document) {
    if (!IsModelDocFeatureEnabled(FEATURE_ANIMGRAPH_CHECK)) return false;
    const auto* root = dynamic_cast<const CModelDocRoot*>(document ? document->GetRootNode() : nullptr);
    // Without a root of this type or the utilities no exception can be looked up, so the check
    // stays on.
    return !root || !g_pModelDocUtils ||
           !g_pModelDocUtils->GetArchetypeAttribute(root->m_ModelArchetype.Get(), "animgraph_attribute");
}

void CheckAnimGraphReplacement(const CModelDocNode& node, const char* instead, CModelDocErrorList& errors) {
    if (IsCheckedForAnimGraph(node.GetDocument()))
        errors.ReportWarning(&node,
                             "ModelDoc \"%s\" node incompatible with AnimGraph, use %s in AnimGraph instead",
                             node.GetTypeName(),
                             instead);
}
