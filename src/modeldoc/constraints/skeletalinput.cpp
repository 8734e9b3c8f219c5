/*
 * Registers the nodes that describe how a model's hand follows tracked input, draws their helpers
 * in the editor, and turns the node tree into one settings object. CollectSettings copies the
 * authored names, offsets, axes and limits from the tree below the settings node into m_Settings.
 * WriteModelKeyValues saves a copy of m_Settings and doesn't look at the child nodes, so an edit
 * to them reaches the compiled model only after the settings have been collected again.
 */
#include "modeldoc/constraints/skeletalinput.h"

#include "modeldoc/editorsupport.h"
#include "schemalib/serialize.h"

MODEL_NODE(SkeletalInputSettings, CModelDocSkeletalInputSettings, CModelDocGameData, .names = NAMES_SKELETAL_INPUT,
           .features = FEATURE_ANIMGRAPH, .parents = {"AnimMarkupTarget"}, .icon = "skeletalinputsettings",
           .description = "Settings for how the model should consume the animation stream from the DriskVR Skeletal "
                          "Input System")
#define HAND_PART(Type, Class, typeName, parent, ...)                                                                  \
    MODEL_NODE(Type,                                                                                                   \
               Class,                                                                                                  \
               CModelDocNode,                                                                                          \
               .name = typeName,                                                                                       \
               .names = NAMES_SKELETAL_INPUT,                                                                          \
               .features = FEATURE_ANIMGRAPH,                                                                          \
               .parents = {parent},                                                                                    \
               .icon = "ikchain",                                                                                      \
               ##__VA_ARGS__)
HAND_PART(Wrist_Bone, CModelDocWristBone, "Wrist Bone", "SkeletalInputSettings")
HAND_PART(Finger_Chain, CModelDocFingerChain, "Finger Chain", "SkeletalInputSettings", .traits = MODELDOC_TRAIT_1)
HAND_PART(Finger_Source, CModelDFingerSource, "Finger Source", "Finger Chain")
HAND_PART(Finger_Bone, CModelDocFingerBone, "Finger Bone", "Finger Chain")

static constexpr const char* kHandTexts[] = {"Left Hand", "Right Hand"};
// The order agrees with the numbers that the nodes store: 0 for the thumb, 1 for the index finger,
// 4 for the pinky. CollectSettings casts such a number straight to AnimVRFinger_t, so the list and
// that enum have to change together.
static constexpr const char* kFingerTexts[] = {"Thumb", "Index", "Middle", "Ring", "Pinky"};
const ToolAttrHooks CModelDocSkeletalInputSettings::kHands{.choices = ListChoices<kHandTexts>};
const ToolAttrHooks CModelDFingerSource::kFingers{.choices = ListChoices<kFingerTexts>};

void CModelDocFingerChain::CreateHelpers(IModelDocHelperFactory& factory) {
    // Both helpers share one frame, the tip parent bone moved by the tip offset. The quoted names
    // are the .key texts of the fields in the header, so renaming a key there means changing it
    // here too.
    const KeyValues3 tip = HelperParameters(
        R"({ transform = { bone_key = "tipparentbone" origin_key = "tipoffset" } draw_parent = true })");
    AddHelper(factory, "node_name", tip);
    AddHelper(factory, "locator_axis", tip);
}

void CModelDocFingerBone::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(factory, "bone", HelperParameters(R"({ bone_key = "bone" })"));
    // The two end points are read in the frame of the bone, the same frame that GetPlaces gives
    // them.
    AddHelper(factory,
              "capsule",
              HelperParameters(R"({ radius_key = "radius" point0_key = "capsulepos1" point1_key = "capsulepos2"
                  transform = { bone_key = "bone" } })"));
}

void CModelDocSkeletalInputSettings::WriteModelKeyValues(KeyValues3& keyValues) const {
    // Works on a copy because the method is const and CollectSettings leaves m_name unset. Taking
    // the name here also means that renaming the node needs no new collection.
    CVrSkeletalInputSettings settings = m_Settings;
    settings.m_name = GetName();
    SaveObject(settings, *keyValues.FindOrCreateMember("SkeletalInputSettings"));
}

// The measured values stay until they are measured again.
void CModelDocSkeletalInputSettings::CollectSettings() {
    m_Settings.m_eHand = AnimVRHand_t(m_eHandType);
    const auto wrists = GetChildrenOfType<CModelDocWristBone>(ModelDocDepth::Folders);
    // Resizing, unlike clearing, keeps the entries that are already there, and with them their
    // measured directions. Entries are matched by position and not by bone name, so after wrists
    // are reordered the measured values must be taken anew before they fit.
    m_Settings.m_wristBones.resize(wrists.size());
    for (int i = 0; i < wrists.Count(); ++i) m_Settings.m_wristBones[i].m_name = wrists[i]->m_boneName;

    const auto chains = GetChildrenOfType<CModelDocFingerChain>(ModelDocDepth::Folders);
    // Kept by position like the wrists. If there were three chains and now there are two, the
    // third entry goes and the first two keep what was measured for them.
    m_Settings.m_fingers.resize(chains.size());
    for (int i = 0; i < chains.Count(); ++i) {
        const CModelDocFingerChain& chain = *chains[i];
        CFingerChain& finger = m_Settings.m_fingers[i];
        finger.m_name = chain.GetName();
        finger.m_tipParentBoneName = chain.m_tipParentBoneName;
        finger.m_vTipOffset = chain.m_vTipOffset;
        finger.m_metacarpalBoneName = chain.m_metacarpalBoneName;
        finger.m_vSplayHingeAxis = chain.m_vSplayHingeAxis;
        finger.m_flSplayMinAngle = chain.m_flSplayMinAngle;
        finger.m_flSplayMaxAngle = chain.m_flSplayMaxAngle;
        // The list is rebuilt from empty because emplace_back appends: for a chain with one
        // source, a second run would otherwise leave two targets.
        finger.m_targets.clear();
        for (const auto* source : chain.GetChildrenOfType<CModelDFingerSource>(ModelDocDepth::Folders)) {
            CFingerSource& target = finger.m_targets.emplace_back();
            target.m_nFingerIndex = AnimVRFinger_t(source->m_nFingerIndex);
            target.m_flFingerWeight = source->m_flFingerWeight;
        }
        // Emptied for the same reason as the targets. The bones keep the order of their nodes, and
        // that order has a meaning, since the last one counts as the knuckle.
        finger.m_bones.clear();
        for (const auto* node : chain.GetChildrenOfType<CModelDocFingerBone>(ModelDocDepth::Folders)) {
            CFingerBone& bone = finger.m_bones.emplace_back();
            bone.m_boneName = node->m_boneName;
            bone.m_hingeAxis = node->m_hingeAxis;
            bone.m_vCapsulePos1 = node->m_vCapsulePos1;
            bone.m_vCapsulePos2 = node->m_vCapsulePos2;
            bone.m_flMinAngle = node->m_flMinAngle;
            bone.m_flMaxAngle = node->m_flMaxAngle;
            bone.m_flRadius = node->m_flRadius;
        }
    }
}
