/*
 * Compiles the settings of a hit reaction into a CHitReactUpdateNode. Five parameters tell the
 * node when a hit comes and what it is like; a table pairs each of them with its handle in the
 * node, so that one loop can resolve and check them all. The other settings are split between the
 * node itself and its m_opFixedSettings, which also gets the bone mask and the hip bone as
 * indexes. Errors are collected on the way and don't stop the compilation.
 */
#include "animgraph/nodes/hitreact.h"

#include "nodehelpers.h"

// Lets the child's pose react to hits, which parameters describe.
class CAnimGraphDoc_HitReactNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_HitReactNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(float, m_flMinDelayBetweenHits, 0, .label = "Minimum Delay Between Hits")
    FIELD(AnimParamID, m_triggerParam, {}, .label = "Trigger Parameter", .metadata = {ChoiceOf("BoolParameter")})
    FIELD(AnimParamID, m_hitBoneParam, {}, .label = "Hit Bone Parameter", .metadata = {ChoiceOf("IntParameter")})
    FIELD(AnimParamID, m_hitOffsetParam, {}, .label = "Hit Offset Parameter", .metadata = {ChoiceOf("VectorParameter")})
    FIELD(AnimParamID, m_hitDirectionParam, {}, .label = "Hit Direction Parameter",
          .metadata = {ChoiceOf("VectorParameter")})
    FIELD(AnimParamID, m_hitStrengthParam, {}, .label = "Hit Strength Parameter",
          .metadata = {ChoiceOf("FloatParameter")})
    FIELD(CUtlString, m_weightListName, {}, .label = "Bone Weights", .metadata = {ChoiceOf("BoneMask")})
    FIELD(CUtlString, m_hipBoneName, {}, .label = "Hip Bone", .metadata = {ChoiceOf("Bone")})
    FIELD(float, m_flHipBoneTranslationScale, 1, .label = "Hip Translation Scale")
    FIELD(int32_t, m_nEffectedBoneCount, 4, .label = "Number of bone effected")
    FIELD(float, m_flMaxImpactForce, 100, .label = "Max Impact Force")
    FIELD(float, m_flMinImpactForce, 50, .label = "Min Impact Force")
    FIELD(float, m_flWhipImpactScale, 1, .label = "Whip Impact Scale")
    FIELD(float, m_flCounterRotationScale, 0.5f, .label = "Counter Rotation Scale")
    FIELD(float, m_flDistanceFadeScale, 1, .label = "Distance Fade Scale")
    FIELD(float, m_flPropagationScale, 1, .label = "Propagation Scale")
    FIELD(float, m_flWhipDelay, 0.05f, .label = "Whip Delay Time")
    FIELD(float, m_flSpringStrength, 15, .label = "Spring Strength")
    FIELD(float, m_flWhipSpringStrength, 10, .label = "Whip Spring Strength")
    FIELD(float, m_flHipDipSpringStrength, 10, .label = "Hip Dip Spring Strength")
    FIELD(float, m_flHipDipImpactScale, 1, .label = "Hip Dip Scale")
    FIELD(float, m_flHipDipDelay, 0.05f, .label = "Hip Dip Delay Time")
    FIELD(bool, m_bResetBase, true, .label = "Reset Child")
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
// Runs as the .reflect hook of the registration below and adds a friendly name that differs from
// the label given there.
static void Reflect(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::FriendlyName("Procedural Hit Reactions"));
}
REFLECTED_CLASS(CAnimGraphDoc_HitReactNode, CAnimGraphDoc_Node, .label = "Procedural Hit Reacts",
                .metadata = {{"Color", 0x4e7b30ff}}, .reflect = Reflect)

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_HitReactNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CHitReactUpdateNode> node(new CHitReactUpdateNode);
    // One row for each parameter. The handle is a reference into the node, so assigning to it in
    // the loop fills the node directly, and the node has to exist before the table does. Rows that
    // leave out the last value get describesHit = true; the trigger alone turns it off.
    struct Role {
        const char* name;
        AnimParamID parameter;
        CAnimParamHandle& handle;
        bool describesHit = true; // clients need the very values of the server
    } roles[] = {
        {"Trigger", m_triggerParam, node->m_triggerParam, false},
        {"Hit Bone", m_hitBoneParam, node->m_hitBoneParam},
        {"Hit Offset", m_hitOffsetParam, node->m_hitOffsetParam},
        {"Hit Direction", m_hitDirectionParam, node->m_hitDirectionParam},
        {"Hit Strength", m_hitStrengthParam, node->m_hitStrengthParam},
    };
    for (Role& role : roles) {
        // The handle is assigned before the parameter is looked up, so the node gets whatever
        // GetParamHandle returns even for a parameter that is then reported as missing.
        role.handle = context.GetParamHandle(role.parameter);
        const CAnimParameterBase* parameter = context.FindParameter(role.parameter);
        if (!parameter) context.Error(this, "Missing parameter for %s", role.name);
        // The trigger needs neither of the checks that follow. A missing parameter has to leave
        // here too, because the next check dereferences it.
        if (!parameter || !role.describesHit) continue;
        // For example, an interpolated Hit Strength parameter is accepted in ClientSimulate mode
        // and is an error in every other mode.
        if (m_networkMode != AnimNodeNetworkMode::ClientSimulate && parameter->GetInterpolate())
            context.Error(this,
                          "Hit React node requires its %s parameter %s to NOT be interpolated",
                          role.name,
                          parameter->GetName().Get());
        context.CheckParameterNetworked(role.parameter);
    }
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    CopySettings(*this, *node);
    node->m_bResetChild = m_bResetBase;

    HitReactFixedSettings_t& settings = node->m_opFixedSettings;
    // An index of -1 means that the mask or bone wasn't found, and nothing here reports it. An
    // empty hip bone name gives -1 without asking the model, while an empty mask name is still
    // passed to the model if there is one.
    settings.m_nWeightListIndex = FindBoneMask(context, m_weightListName);
    settings.m_nHipBoneIndex = FindBone(context, m_hipBoneName);
    CopySettings(*this, settings);
    return node;
}
