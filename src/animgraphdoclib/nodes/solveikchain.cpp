/*
 * Solves chosen IK chains of the model on top of a child node, with each chain set up from the
 * model's defaults or from overrides in the node. Compile finds each listed chain in the model,
 * picks its solver and target settings, and fills two lists, m_ChainsToSolveData and
 * m_targetHandles, that share the index of the document's list. CollectUsedIDs looks at the same
 * choice of source to tell which override parameters are in use.
 */
#include "animgraph/nodes/solveikchain.h"

#include "animgraph/ik/ikchain.h"
#include "nodehelpers.h"

// Solver and target settings each have a source of this kind, so a chain can override one and keep
// the model's default for the other.
#define SOLVE_IK_SETTING_SOURCES(ROW)                                                                                  \
    ROW(SOLVEIKCHAINANIMNODESETTINGSOURCE_Default, 0, "Default")                                                       \
    ROW(SOLVEIKCHAINANIMNODESETTINGSOURCE_Override, 1, "Override")
ENUM(SolveIKChainAnimNodeSettingSource, int32_t, SOLVE_IK_SETTING_SOURCES)
ENUM_ROWS(SolveIKChainAnimNodeSettingSource, SOLVE_IK_SETTING_SOURCES)

// How one chain of the model reaches: as the model says, or in a way of the node's own.
struct CSolveIKChainAnimNodeChainData {
    FIELDS(CSolveIKChainAnimNodeChainData)
    FIELD(CUtlString, m_IkChain, {}, .label = "IK Chain", .metadata = {ChoiceOf("IKChain")})
    FIELD(SolveIKChainAnimNodeSettingSource, m_SolverSettingSource, {}, .label = "Solver Setting Source",
          .changed = CHANGED(2))
    FIELD(IKSolverSettings_t, m_OverrideSolverSettings, {}, .label = "Override Solver Settings",
          .state = STATE(IsOverride(self.m_SolverSettingSource) ? Editable : Hidden),
          .metadata = {{"MPropertyAutoExpandSelf"}})
    FIELD(SolveIKChainAnimNodeSettingSource, m_TargetSettingSource, {}, .label = "Target Setting Source",
          .changed = CHANGED(2))
    FIELD(IKTargetSettings_t, m_OverrideTargetSettings, {}, .label = "Override Target Settings",
          .state = STATE(IsOverride(self.m_TargetSettingSource) ? Editable : Hidden),
          .metadata = {{"MPropertyAutoExpandSelf"}})
    FIELD(SolveIKChainAnimNodeDebugSetting, m_DebugSetting, {}, .label = "Debug Setting", .group = "Debug")
    FIELD(float, m_flDebugNormalizedLength, 1, .label = "Debug Normalized Length", .group = "Debug")
    FIELD(Vector, m_vDebugOffset, {}, .label = "Debug Offset", .group = "Debug")
    END_FIELDS

    static bool IsOverride(SolveIKChainAnimNodeSettingSource source) {
        return source == SolveIKChainAnimNodeSettingSource::SOLVEIKCHAINANIMNODESETTINGSOURCE_Override;
    }
    // Entries are told apart in the list by chain name; an entry with no chain chosen has an empty
    // label.
    void GetElementLabel(CUtlString& label) const { label = m_IkChain; }
};
CLASS(CSolveIKChainAnimNodeChainData, void, .storesClassName = true,
      .elementLabel = CALL(CSolveIKChainAnimNodeChainData::GetElementLabel))

class CAnimGraphDoc_SolveIKChainNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_SolveIKChainNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(CUtlVector<CSolveIKChainAnimNodeChainData>, m_IkChains, {}, .label = "IK Chains",
          .metadata = {{"MPropertyAutoExpandSelf"}})
    FIELD(bool, m_bMatchTargetOrientation, false, .label = "Match Target Orientation", .changed = CHANGED(2))
    END_FIELDS

    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override;
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;

private:
    CAnimParamHandle CompileParameter(AnimParamID id, const char* error, CAnimGraphDoc_CompileContext& context) const;
};
REFLECTED_CLASS(CAnimGraphDoc_SolveIKChainNode, CAnimGraphDoc_Node, .label = "Solve IK Chain",
                .metadata = {{"Color", 0x28601cff}})

void CAnimGraphDoc_SolveIKChainNode::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    // Overrides stay stored while they are hidden, so their parameter ids can outlast their use.
    // They count only when the target is overridden and also comes from an anim graph parameter;
    // in the other cases both ids are ignored.
    for (const CSolveIKChainAnimNodeChainData& chain : m_IkChains) {
        const IKTargetSettings_t& target = chain.m_OverrideTargetSettings;
        if (chain.IsOverride(chain.m_TargetSettingSource) &&
            target.m_TargetSource == IKTargetSource::IKTARGETSOURCE_AnimgraphParameter)
            continue;
        used.Ignore(target.m_AnimgraphParameterNamePosition);
        used.Ignore(target.m_AnimgraphParameterNameOrientation);
    }
    // The base's own collecting comes last, once the ids that are out of use have been named.
    CAnimGraphDoc_Node::CollectUsedIDs(used);
}

CAnimParamHandle CAnimGraphDoc_SolveIKChainNode::CompileParameter(AnimParamID id, const char* error,
                                                                  CAnimGraphDoc_CompileContext& context) const {
    const CAnimParamHandle handle = context.GetParamHandle(id);
    // An id that was never set is accepted, so a target may do without either parameter; only a
    // set id that yields no valid handle is an error. The handle goes back either way.
    if (id.IsValid() && !handle.IsValid()) context.Error(this, "%s", error);
    return handle;
}

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_SolveIKChainNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CSolveIKChainUpdateNode> node(new CSolveIKChainUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    node->m_opFixedData.m_bMatchTargetOrientation = m_bMatchTargetOrientation;

    // Serves as the chain list when there is no model, which makes count 0. Being static, it
    // outlives the reference to it.
    static const CUtlVector<IKChainData> none;
    const CUtlVector<IKChainData>& chains = context.GetModel() ? GetIKChains(*context.GetModel()) : none;
    // Room is made for no more entries than the model has chains: 3 entries against 2 chains give
    // a count of 2.
    const int count = std::min(chains.Count(), m_IkChains.Count());
    node->m_targetHandles.resize(count);
    node->m_opFixedData.m_ChainsToSolveData.resize(count);
    for (int i = 0; i < m_IkChains.Count(); ++i) {
        const CSolveIKChainAnimNodeChainData& source = m_IkChains[i];
        const int index = FindIKChain(source.m_IkChain, *this, context);
        // The slot of a chain that isn't found keeps its defaults and isn't closed up, so later
        // entries keep their index.
        if (index < 0) continue;
        // Only a chain that was found gets this far. With the count of 2 above, the entry at i = 2
        // has no slot in either list, and writing it would run past the end.
        if (i >= count) {
            context.Warning(
                this, "IK chain %s is left out: the list is longer than the model has chains", source.m_IkChain.Get());
            continue;
        }
        ChainToSolveData_t& target = node->m_opFixedData.m_ChainsToSolveData[i];
        const IKChainData& chain = chains[index];
        target.m_nChainIndex = index;
        target.m_SolverSettings = source.IsOverride(source.m_SolverSettingSource) ? source.m_OverrideSolverSettings
                                                                                  : chain.m_DefaultSolverSettings;
        target.m_TargetSettings = source.IsOverride(source.m_TargetSettingSource) ? source.m_OverrideTargetSettings
                                                                                  : chain.m_DefaultTargetSettings;
        // Looks at the settings picked above, so a parameter that comes from the model's defaults
        // is checked as well; bone targets skip the check.
        if (!target.m_TargetSettings.IsBone()) {
            context.CheckParameterNetworked(target.m_TargetSettings.m_AnimgraphParameterNamePosition);
            context.CheckParameterNetworked(target.m_TargetSettings.m_AnimgraphParameterNameOrientation);
        }
        target.m_DebugSetting = source.m_DebugSetting;
        target.m_vDebugOffset = source.m_vDebugOffset;
        target.m_flDebugNormalizedValue = source.m_flDebugNormalizedLength;
        node->m_targetHandles[i].m_positionHandle = CompileParameter(
            target.m_TargetSettings.m_AnimgraphParameterNamePosition, "Target Position parameter is invalid!", context);
        node->m_targetHandles[i].m_orientationHandle =
            CompileParameter(target.m_TargetSettings.m_AnimgraphParameterNameOrientation,
                             "Target Orientation parameter is invalid!",
                             context);
    }
    return node;
}
