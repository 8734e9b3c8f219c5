/*
 * Describes to the editor how a jiggle bone is drawn, picked and transformed. The helpers are tied
 * to attributes by key, and scaling or mirroring converts the pitch and yaw limits in the space of
 * the root bone.
 */
#include "modeldoc/constraints/jigglebone.h"

#include "modeldoc/editorsupport.h"
#include "modeldoc/placement.h"

#include <algorithm>

MODEL_NODE(JiggleBone, CModelDocJiggleBone, CModelDocNode, .parents = {"JiggleBoneList"},
           .icon = "game:tools/images/modeldoc_editor/outliner_icon_jiggle_bone.png",
           .description = "Jiggle bone. Implemented through cloth.", .traits = MODELDOC_TRAIT_6)

static constexpr const char* kTypeTexts[] = {"Rigid", "Flexible", "Neither"};
// The order of the texts decides which choice stands for which value.
const ToolAttrHooks CModelDocJiggleBone::kTypes{.choices = ListChoices<kTypeTexts>};

void CModelDocJiggleBone::CreateHelpers(IModelDocHelperFactory& factory) {
    KeyValues3 parameters = HelperParameters(R"({ transform = { bone_key = "jiggle_root_bone" } })");
    for (const char* name : {"has_angle_constraint",
                             "angle_limit",
                             "has_yaw_constraint",
                             "min_yaw",
                             "max_yaw",
                             "has_pitch_constraint",
                             "min_pitch",
                             "max_pitch",
                             "invert_axes",
                             "length"})
        parameters.SetMemberString(name, name);
    AddHelper(factory, "jigglebone", parameters);
    AddHelper(factory,
              "capsule",
              HelperParameters(R"({ independent_radii = true radius0_key = "radius0" radius1_key = "radius1"
                  point0_key = "point0" point1_key = "point1" transform = { bone_key = "jiggle_root_bone" } })"));
}

void CModelDocJiggleBone::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddAttributePickerWizardStep(steps, "Pick the target bone:", "jiggle_root_bone", REFERENCE_BONE, true);
}

void CModelDocJiggleBone::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    MarkModified();
    const ModelDocPlacement placement = ModelDocPlacement::OfBone(*this, m_jiggleRootBone.Get());
    // Limits are packed as angles without roll, so that the placement can convert them like any
    // other rotation.
    QAngle min{m_flMinPitch, m_flMinYaw, 0}, max{m_flMaxPitch, m_flMaxYaw, 0};
    placement.Convert(settings, min);
    placement.Convert(settings, max);
    // A conversion that flips the sign swaps the ends, so they are sorted again: -10 to 30 negated
    // is 10 and -30, stored as -30 to 10.
    std::tie(m_flMinPitch, m_flMaxPitch) = std::minmax({min.x, max.x});
    std::tie(m_flMinYaw, m_flMaxYaw) = std::minmax({min.y, max.y});
}
