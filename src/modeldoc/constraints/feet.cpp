/*
 * Measures a foot from two points placed relative to its ankle bone and writes the results for the
 * compiled model. CModelDocFoot::GenerateData turns the ball and heel offsets into a length and a
 * direction in world space, and may level the offsets on the way.
 * CModelDocFeet::WriteModelKeyValues copies these values from its feet, so the measuring has to
 * come first: before it the length is still -1.
 */
#include "modeldoc/constraints/feet.h"

#include "modeldata/feet.h"
#include "modeldoc/bone.h"
#include "modeldoc/compile.h"
#include "modeldoc/editorsupport.h"
#include "schemalib/serialize.h"

#include <cmath>

MODEL_NODE(Feet, CModelDocFeet, CModelDocGameData, .names = NAMES_FEET, .features = FEATURE_ANIMGRAPH,
           .parents = {"AnimMarkupTarget"}, .icon = "feet",
           .description = "Definition of the feet of the character, used by AnimGraph for locomotion")
MODEL_NODE(Foot, CModelDocFoot, CModelDocNode, .names = NAMES_FEET, .reference = REFERENCE_FOOT,
           .features = FEATURE_ANIMGRAPH, .parents = {"Feet"}, .icon = "foot", .traits = MODELDOC_TRAIT_1)

// --- Measuring a foot -----------------------------------------------------------------------------------

ModelDocCompileStatus_t CModelDocFoot::GenerateData(IModelDocMeshFileLoader&, ModelDocCompileExpansion&) {
    const CModelDocNode* skeleton = GetDocument() ? GetDocument()->FindSingletonNode("Skeleton") : nullptr;
    if (!skeleton) return MODELDOC_COMPILE_DONE;
    const CModelDocBone* ankle = nullptr;
    for (const CModelDocBone* bone : skeleton->GetChildrenOfType<CModelDocBone>(ModelDocDepth::All))
        if (!ankle && K_stricmp_fast(bone->GetName(), m_ankleBoneName) == 0) ankle = bone;
    // Without a matching bone the length and direction keep their earlier values, which are -1 and
    // 0 on a new node.
    if (!ankle) return MODELDOC_COMPILE_DONE;

    MarkModified();
    const CTransform transform = ankle->GetWorldTransform();
    Vector ball = transform.TransformPoint(m_vBallOffset), heel = transform.TransformPoint(m_vHeelOffset);
    if (m_bAutoLevel) {
        // Levelling is done in world space, because the ankle may be tilted: heights 1 and 3 both
        // become 2. The points are then taken back into the space of the ankle, so the node's own
        // offsets change.
        ball.z = heel.z = (ball.z + heel.z) * 0.5f;
        const CTransform inverse = InvertCTransform(transform);
        m_vBallOffset = inverse.TransformPoint(ball);
        m_vHeelOffset = inverse.TransformPoint(heel);
    }
    const Vector foot = heel - ball;
    constexpr float kNothing = 0.001f;
    // Cleared before the test, so a foot whose ball and heel coincide ends with 0 for both, and no
    // direction is taken from a vector without length.
    m_flFootLength = m_flBindPoseDirection = 0;
    if (std::abs(foot.x) <= kNothing && std::abs(foot.y) <= kNothing && std::abs(foot.z) <= kNothing)
        return MODELDOC_COMPILE_DONE;
    m_flFootLength = foot.Length();
    const float yaw = VectorAngles(VectorNormalized(foot)).y;
    // Wraps the yaw into the range from -180 up to but not including 180: for 270 the floor of
    // 1.25 is 1, which gives -90, and 180 becomes -180.
    m_flBindPoseDirection = yaw - 360 * std::floor(yaw / 360 + 0.5f);
    return MODELDOC_COMPILE_DONE;
}

void CModelDocFoot::CreateHelpers(IModelDocHelperFactory& factory) {
    // The keys in these parameters are the field keys from feet.h and have to change with them.
    const KeyValues3 ball =
        HelperParameters(R"({ transform = { bone_key = "anklebone" origin_key = "balloffset" } draw_parent = true })");
    AddHelper(factory, "node_name", ball);
    AddHelper(factory, "locator_axis", ball);
    AddHelper(
        factory,
        "locator_axis",
        HelperParameters(R"({ transform = { bone_key = "anklebone" origin_key = "heeloffset" } draw_parent = true })"));
    AddHelper(factory, "foot");
}

void CModelDocFeet::WriteModelKeyValues(KeyValues3& keyValues) const {
    KeyValues3& settings = *keyValues.FindOrCreateMember("FeetSettings");
    for (const CModelDocFoot* foot : GetChildrenOfType<CModelDocFoot>(ModelDocDepth::Folders)) {
        CFootDefinition definition;
        definition.m_name = foot->GetName();
        definition.m_ankleBoneName = foot->m_ankleBoneName;
        definition.m_toeBoneName = foot->m_toeBoneName;
        definition.m_vBallOffset = foot->m_vBallOffset;
        definition.m_vHeelOffset = foot->m_vHeelOffset;
        definition.m_flFootLength = foot->m_flFootLength;
        definition.m_flBindPoseDirectionMS = foot->m_flBindPoseDirection;
        definition.m_flTraceHeight = foot->m_flTraceHeight;
        definition.m_flTraceRadius = foot->m_flTraceRadius;
        // The foot's name is the key, so two feet of one name share a single entry.
        SaveObject(definition, *settings.FindOrCreateMember(foot->GetName()));
    }
}
