/*
 * Compiles two children and a bone mask, found by name, into a CBoneMaskUpdateNode. Before any
 * node is made, CheckMorphs looks at what the mask says of morphs, with FindMorphShares to pick
 * the right part of the model's data, and a fault there ends the compile with null. Later faults,
 * such as an unknown mask or a missing child, are reported and the node is returned all the same.
 */
#include "animgraph/nodes/bonemask.h"

#include "modeldata/animationdata.h"
#include "modeldata/animskeleton.h"
#include "modeldata/model.h"
#include "nodehelpers.h"

#include <algorithm>

// Puts the bones of a mask from one pose into the other.
class CAnimGraphDoc_BoneMaskNode final : public CAnimGraphDoc_Node {
public:
    // Blend Parameter shows just with m_bUseBlendScale on, and Timing Blend just for SyncChildren.
    // Compile looks up the parameter even when its field is hidden, but calls it missing only when
    // the blend depends on it.
    FIELDS(CAnimGraphDoc_BoneMaskNode)
    FIELD(CUtlString, m_weightListName, {}, .label = "Bone Mask", .metadata = {ChoiceOf("BoneMask")})
    NODE_INPUT(m_inputConnection1, "Child 1")
    NODE_INPUT(m_inputConnection2, "Child 2")
    FIELD(BoneMaskBlendSpace, m_blendSpace, {}, .label = "Blend Space")
    FIELD(bool, m_bUseBlendScale, false, .label = "Use Blend Source", .changed = CHANGED(2))
    FIELD(AnimValueSource, m_blendValueSource, AnimValueSource::Parameter, .label = "Blend Source",
          .state = STATE(self.m_bUseBlendScale && !self.IsBlendedByParameter() ? Editable : Hidden),
          .changed = CHANGED(2))
    FIELD(AnimParamID, m_blendParameter, {}, .label = "Blend Parameter",
          .state = STATE(self.m_bUseBlendScale ? Editable : Hidden), .metadata = {ChoiceOf("FloatParameter")})
    FIELD(BinaryNodeTiming, m_timingBehavior, BinaryNodeTiming::UseChild2, .label = "Timing Control",
          .changed = CHANGED(2))
    FIELD(float, m_flTimingBlend, 0.5f, .label = "Timing Blend", .max = 1,
          .state = STATE(self.m_timingBehavior == BinaryNodeTiming::SyncChildren ? Editable : Hidden))
    FIELD(float, m_flRootMotionBlend, 0, .label = "Root Motion Blend", .max = 1)
    FIELD(BinaryNodeChildOption, m_footMotionTiming, {}, .label = "Foot Motion Timing")
    FIELD(bool, m_bResetChild1, true, .label = "Reset Child1")
    FIELD(bool, m_bResetChild2, true, .label = "Reset Child2")
    END_FIELDS

    bool IsBlendedByParameter() const { return m_blendValueSource == AnimValueSource::Parameter; }
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;

private:
    // True also when there is nothing to check: no model, no such mask, or a mask that says
    // nothing of morphs. On false the error has already been reported.
    bool CheckMorphs(int mask, CAnimGraphDoc_CompileContext& context) const;
};
REFLECTED_CLASS(CAnimGraphDoc_BoneMaskNode, CAnimGraphDoc_Node, .label = "Bone Mask",
                .metadata = {{"Color", 0x76344cff}})

// What the mask says of morphs at the lowest level of detail; null when it says nothing.
static const CModelAnimationData::ElementList_t* FindMorphShares(const CModel& model, int mask) {
    // The mask index may be negative here, as Compile reports that after this check.
    const CModelAnimationData::WeightList_t* list = model.GetBoneMask(mask);
    if (!list) return nullptr;
    const auto& morphs = model.GetAnimationData()->m_FloatControllers;
    // One existing controller is enough, as it is wanted for its channel number alone, which is
    // then sought among the channels of the mask.
    const auto morph = std::ranges::find_if(morphs, &CModelAnimationData::Element_t::Exists);
    // The test against end() comes first because a model may have no controllers, and the test for
    // levels guards back(), which needs at least one. The last level is the lowest.
    for (const CModelAnimationData::WeightedChannel_t& channel : list->m_Channels)
        if (morph != morphs.end() && channel.m_nChannel == morph->m_nChannel && !channel.m_LODs.empty())
            return &channel.m_LODs.back();
    return nullptr;
}

bool CAnimGraphDoc_BoneMaskNode::CheckMorphs(int mask, CAnimGraphDoc_CompileContext& context) const {
    const CModel* model = context.GetModel();
    const CModelAnimationData::ElementList_t* shares = model ? FindMorphShares(*model, mask) : nullptr;
    if (!shares) return true;
    const char* fault = nullptr;
    // With 3 names the elements 1 to 3 are valid, while 0 and 4 are refused.
    const int morphs = context.GetSharedData().m_pSkeleton->m_morphNames.Count(); // counted from 1
    // An element and its weight are paired by position, so the two lists must be of one length.
    // When they aren't, the range isn't looked at, and one fault is reported at most.
    if (shares->m_Elements.size() != shares->m_Weights.size())
        fault = "BoneMask \"%s\" on model %s does not have matching indices and weights";
    else if (!std::ranges::all_of(shares->m_Elements, [&](int morph) { return morph >= 1 && morph <= morphs; }))
        fault = "BoneMask \"%s\" on model %s has indices outside the valid range for its skeleton";
    // A fault can be set only where shares were found, so the model isn't null here. Each fault
    // text takes two strings, mask and then model, and a new one must do the same. The finished
    // text goes through "%s" so that a percent sign in a name isn't read as a format.
    if (fault)
        context.Error(
            this, "%s", CUtlString::CreateFormatted(fault, m_weightListName.Get(), model->m_sName.Get()).Get());
    return !fault;
}

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_BoneMaskNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    constexpr const char* missing = "BoneMask node is missing a child.  Will use t-pose by default.";
    const int mask = FindBoneMask(context, m_weightListName);
    // Comes before the node is made, so a mask with bad morph data leaves nothing half filled.
    if (!CheckMorphs(mask, context)) return nullptr;
    CSmartPtr<CBoneMaskUpdateNode> node(new CBoneMaskUpdateNode);
    node->m_nWeightListIndex = mask;
    CopySettings(*this, *node);
    node->m_hBlendParameter = context.GetParamHandle(m_blendParameter);
    // The check depends on how this node is networked, so a node that the client simulates may use
    // any parameter.
    if (m_networkMode != AnimNodeNetworkMode::ClientSimulate) context.CheckParameterNetworked(m_blendParameter);

    // The negative index stays in the node that is returned; the error is what tells the user.
    if (node->m_nWeightListIndex < 0) context.Error(this, "BoneMask node has invalid weight list");
    // All three must hold: a node that doesn't scale its blend, or that takes the scale from
    // another source, may leave the parameter empty.
    if (m_bUseBlendScale && IsBlendedByParameter() && !node->m_hBlendParameter.IsValid())
        context.Error(this,
                      "BoneMask node has Blend Source set to \"Parameter\" but does not have a valid parameter set");
    node->m_pChild1 = context.CompileInput(m_inputConnection1, *this, missing);
    node->m_pChild2 = context.CompileInput(m_inputConnection2, *this, missing);
    return node;
}
