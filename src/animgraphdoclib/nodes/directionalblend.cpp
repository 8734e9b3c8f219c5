/*
 * Turns a blend node of the document into a CDirectionalBlendUpdateNode that holds eight
 * sequences. The sequence names are one common prefix joined with each entry of kSuffixes.
 * CollectSequences lists these names as used and Compile looks the same names up, so both rely on
 * the one table. Problems are reported through the context, but the node is returned all the same.
 */
#include "animgraph/nodes/directionalblend.h"

#include "animgraphdoclib/nodes/sequenceuser.h"
#include "nodehelpers.h"

// Blends eight animations, each for a heading. Their names differ in what they end with.
class CAnimGraphDoc_DirectionalBlendNode final : public CAnimGraphDoc_Node, public IAnimGraphDoc_SequenceUser {
public:
    FIELDS(CAnimGraphDoc_DirectionalBlendNode)
    FIELD(CUtlString, m_animNamePrefix, {}, .label = "Sequence Names Prefix")
    FIELD(AnimValueSource, m_blendValueSource, AnimValueSource::Parameter, .label = "Blend Source",
          .state = STATE(GetSourceState(self.m_blendValueSource)), .changed = CHANGED(2))
    FIELD(AnimParamID, m_param, {}, .label = "Parameter", .metadata = {ChoiceOf("FloatParameter")})
    FIELD(bool, m_bLoop, true, .label = "Loop")
    FIELD(bool, m_bLockBlendOnReset, false, .label = "Lock Blend on Reset")
    FIELD(float, m_playbackSpeed, 1, .label = "Playback Speed")
    FIELD(CAnimInputDamping, m_damping, {}, .label = "Damping")
    END_FIELDS

    void CollectSequences(AnimGraphDocSequenceUses& uses) const override;
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_DirectionalBlendNode, CAnimGraphDoc_Node, .label = "Directional Blend",
                .bases = BASES(CAnimGraphDoc_DirectionalBlendNode, CAnimGraphDoc_Node, IAnimGraphDoc_SequenceUser),
                .metadata = {{"Color", 0x285b49ff}})

static constexpr const char* kSuffixes[8] = {"_s", "_se", "_e", "_ne", "_n", "_nw", "_w", "_sw"};

void CAnimGraphDoc_DirectionalBlendNode::CollectSequences(AnimGraphDocSequenceUses& uses) const {
    // Without a prefix the names would be bare endings such as "_s", so none are listed.
    if (m_animNamePrefix.IsEmpty()) return;
    for (const char* suffix : kSuffixes) uses.Add(m_animNamePrefix + suffix);
}

CSmartPtr<CAnimUpdateNodeBase>
CAnimGraphDoc_DirectionalBlendNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CDirectionalBlendUpdateNode> node(new CDirectionalBlendUpdateNode);
    node->m_paramIndex = context.GetParamHandle(m_param);
    if (m_blendValueSource == AnimValueSource::Parameter && !node->m_paramIndex.IsValid())
        context.Error(this, "Blend Source set to \"Parameter\", but no parameter is set");
    CopySettings(*this, *node);

    bool isMissing = false;
    for (size_t i = 0; i < std::size(kSuffixes); ++i) {
        // Slot i belongs to suffix i, so the order of kSuffixes decides which heading a slot
        // stands for: with the prefix "walk", slot 0 gets walk_s and slot 2 gets walk_e.
        node->m_hSequences[i] = context.FindSequenceIndex(m_animNamePrefix + kSuffixes[i]);
        const ISequence* animation = context.GetSequence(node->m_hSequences[i]);
        // An eighth of each duration adds up to the mean: eight sequences of 2 s add 0.25 s each,
        // 2 s together. A missing one adds nothing.
        if (animation) node->m_duration += animation->GetDuration() / std::size(kSuffixes);
        isMissing |= !animation;
    }
    // Kept in a flag until here, so that several missing sequences give one error.
    if (isMissing) context.Error(this, "Directional Blend node is missing a sequence");
    return node;
}
