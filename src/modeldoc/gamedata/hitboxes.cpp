/*
 * Implements hitbox sets and the boxes, capsules and spheres in them: wizard steps, viewport
 * helpers and the change from one shape to another. OnConvertedFrom() runs on the new node and
 * reads the old one, whose shape it finds out by dynamic_cast; a source that it doesn't handle
 * leaves the new node's values as they are. Boxes can be made from both round shapes, while these
 * read only boxes. The conversions copy coordinates without any transform, and the helpers place
 * all three shapes by the same keys for the parent bone.
 */
#include "modeldoc/gamedata/hitboxes.h"

#include "iface/globals.h"
#include "iface/toolservice.h"
#include "modeldoc/compile.h"
#include "modeldoc/editorsupport.h"

#include <algorithm>
#include <cmath>

MODEL_NODE(HitboxBase, CModelDocHitboxBase, CModelDocBoneRelativeNode, .kind = MODELDOC_ABSTRACT,
           .parents = {"HitboxSet"})
MODEL_NODE(Hitbox, CModelDocHitbox, CModelDocHitboxBase, .icon = "hitbox",
           .description = "Individual box within a hitbox set.", .replacements = {"HitboxReplacements"})
MODEL_NODE(HitboxCapsule, CModelDocHitboxCapsule, CModelDocHitboxBase, .icon = "hitbox",
           .description = "A caspule shaped hitbox within a hitbox set.",
           .replacements = {"HitboxReplacements", "CapsuleReplacements"})
MODEL_NODE(HitboxSphere, CModelDocHitboxSphere, CModelDocHitboxBase, .icon = "hitbox",
           .description = "A sphere shaped hit box within a hitbox set.", .replacements = {"HitboxReplacements"})
MODEL_NODE(HitboxSet, CModelDocHitboxSet, CModelDocNode, .names = NAMES_HITBOX_SET, .parents = {"HitboxSetList"},
           .icon = "hitbox_set",
           .description = "A named group of hitboxes that the game considers logically equivalent. (ie. a character "
                          "torso may consist of multiple hitboxes.)",
           .traits = MODELDOC_TRAIT_1)
PLAIN_MODEL_NODE(HitboxSet_Auto, "HitboxSet", .icon = "hitbox_set_auto",
                 .description = "A hitbox set that is auto-populated from the model skeleton during compile.)",
                 .traits = MODELDOC_TRAIT_1, .expands = MODELDOC_NOT_LOADED)

void CModelDocHitboxSet::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddWizardStep(steps, "New Hitbox Set Name:", "name_prompt");
}

// The host fills automatic sets.
ModelDocCompileStatus_t CModelDocHitboxSet::GenerateData(IModelDocMeshFileLoader&, ModelDocCompileExpansion&) {
    // The automatic set has no C++ class of its own and is registered as derived from "HitboxSet",
    // so only the exact class name tells the two apart.
    return IsExactClass("HitboxSet_Auto") ? MODELDOC_COMPILE_DONE : MODELDOC_COMPILE_NOTHING;
}

// --- What all shapes share ------------------------------------------------------------------------------

const ToolAttrHooks CModelDocHitboxBase::kGroups{.choices = [](const void*, CUtlVector<ToolAttrIntChoice_t>& choices) {
    // Without a tool service no choices are added.
    if (!g_pToolService) return;
    CUtlVector<int32_t> groups;
    CUtlVector<CUtlString> names;
    g_pToolService->GetHitboxGroups(groups, names);
    // Numbers and names come as two lists that belong together by index. The shorter one ends the
    // loop: three groups with two names give two choices.
    for (int i = 0; i < std::min(groups.Count(), names.Count()); ++i) choices.push_back({groups[i], names[i], "", 0});
}};

void CModelDocHitboxBase::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddAttributePickerWizardStep(steps, "Pick the parent bone for the hitbox:", "parent_bone", REFERENCE_BONE, false);
    AddParentPickerWizardStep(steps, "Pick the parent hitbox set:", false);
}

bool CModelDocHitboxBase::GetDisplayText(CUtlString* text, int column) const {
    // Column 1 names the set, the others the bone. Without a set as parent, column 1 keeps the
    // text that the caller passed in.
    if (column != 1)
        text->Format("Hitbox: Bone - %s", m_ParentBoneName.Get());
    else if (GetParent() && GetParent()->IsA("HitboxSet"))
        text->Format("Hitbox: %s set", GetParent()->GetName());
    return true;
}

// --- Boxes ----------------------------------------------------------------------------------------------

void CModelDocHitbox::CreateHelpers(IModelDocHelperFactory& factory) {
    // The helper is given the names of keys, not their values. They have to match the keys of the
    // fields; the compiler won't notice when one is renamed.
    AddHelper(
        factory, "box", HelperParameters(R"({ min_key = "hitbox_mins" max_key = "hitbox_maxs" transform_gizmo = true
                  draw_bone_name = true
                  transform = { bone_key = "parent_bone" translation_only_key = "translation_only" } })"));
}

// Boxes around round shapes are a little smaller: their corners would stand out.
static constexpr float kBoxPerRadius = 0.75f;

void CModelDocHitbox::OnConvertedFrom(const CModelDocNode& source) {
    // A sphere of radius 4 around the origin gets a margin of 3 and so a box from -3 to 3 on each
    // axis. Minimum and maximum are taken per axis, as the ends of a capsule may come in any
    // order.
    const auto setBox = [&](const Vector& a, const Vector& b, float radius) {
        const float margin = kBoxPerRadius * radius;
        m_vMins = VectorMin(a, b) - Vector(margin, margin, margin);
        m_vMaxs = VectorMax(a, b) + Vector(margin, margin, margin);
    };
    if (const auto* capsule = dynamic_cast<const CModelDocHitboxCapsule*>(&source))
        setBox(capsule->m_vPoint0, capsule->m_vPoint1, capsule->m_flRadius);
    else if (const auto* sphere = dynamic_cast<const CModelDocHitboxSphere*>(&source))
        setBox(sphere->m_vCenter, sphere->m_vCenter, sphere->m_flRadius);
}

// Absolute values, so that a box with mins and maxs swapped on an axis still counts with its real
// thickness.
static float SmallestExtent(const Vector& size) {
    return std::min({std::abs(size.x), std::abs(size.y), std::abs(size.z)});
}

// --- Capsules -------------------------------------------------------------------------------------------

void CModelDocHitboxCapsule::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(
        factory, "capsule", HelperParameters(R"({ radius_key = "radius" point0_key = "point0" point1_key = "point1"
                  transform = { bone_key = "parent_bone" translation_only_key = "translation_only" } })"));
}

void CModelDocHitboxCapsule::OnConvertedFrom(const CModelDocNode& source) {
    const auto* box = dynamic_cast<const CModelDocHitbox*>(&source);
    if (!box) return;
    const Vector size = box->m_vMaxs - box->m_vMins, center = (box->m_vMins + box->m_vMaxs) * 0.5f;
    const float x = std::abs(size.x), y = std::abs(size.y), z = std::abs(size.z);
    // Picks the axis along which the capsule will lie. Ties go to the later axis: 5, 5, 2 gives y,
    // and a cube gives z.
    const int longest = x > y && x > z ? 0 : x <= y && y > z ? 1 : 2;
    Vector section = size;
    section[longest] = 0;
    // The mean of half the diagonal of the cross section and half the smallest extent, which lies
    // between a circle around the section and one inside it. A box of 4 by 6 by 20 has a section
    // diagonal of 7.21, so the radius is (7.21 + 4) / 4 = 2.80.
    m_flRadius = (section.Length() + SmallestExtent(size)) * 0.25f;
    Vector half;
    // In the same example (20 - 2.80) / 2 puts each end 8.60 from the center. The lower limit
    // keeps the ends of a tiny box 0.1 apart; they would otherwise meet and leave the capsule
    // without a direction.
    half[longest] = std::max(std::abs(size[longest]) - m_flRadius, 0.1f) * 0.5f;
    m_vPoint0 = center + half;
    m_vPoint1 = center - half;
}

// --- Spheres --------------------------------------------------------------------------------------------

void CModelDocHitboxSphere::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(factory, "sphere", HelperParameters(R"({ radius_key = "radius" center_key = "center"
                  transform = { bone_key = "parent_bone" translation_only_key = "translation_only" } })"));
}

void CModelDocHitboxSphere::OnConvertedFrom(const CModelDocNode& source) {
    const auto* box = dynamic_cast<const CModelDocHitbox*>(&source);
    if (!box) return;
    const Vector size = box->m_vMaxs - box->m_vMins;
    m_vCenter = (box->m_vMins + box->m_vMaxs) * 0.5f;
    // As for the capsule, but with the diagonal of the whole box. A cube of 2 gives (3.46 + 2) / 4
    // = 1.37, between the sphere inside it with 1 and the one through its corners with 1.73.
    m_flRadius = (size.Length() + SmallestExtent(size)) * 0.25f;
}
