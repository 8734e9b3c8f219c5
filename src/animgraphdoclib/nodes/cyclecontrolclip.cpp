/*
 * Compiles a named animation and the source of a value into a CCycleControlClipUpdateNode, with no
 * child node. The interfaces let other code read or change the sequence name and tag spans, and
 * all of them work on the same two fields. Compile fills settings, parameter and tags first and
 * the sequence last, so a node whose sequence isn't found still carries the rest.
 */
#include "animgraph/nodes/cyclecontrolclip.h"

#include "animgraphdoclib/nodes/sequenceuser.h"
#include "nodehelpers.h"

// Shows an animation at the cycle that a value gives.
class CAnimGraphDoc_CycleControlClipNode final : public CAnimGraphDoc_Node,
                                                 public IAnimGraphDoc_SequenceNode,
                                                 public IAnimGraphDoc_SequenceUser,
                                                 public IAnimGraphDoc_SequencePreviewSource {
public:
    FIELDS(CAnimGraphDoc_CycleControlClipNode)
    FIELD(TagSpans, m_tagSpans, {}, .hidden = true)
    FIELD(CUtlString, m_sequenceName, {}, .label = "Sequence", .metadata = {ChoiceOf("Sequence")})
    FIELD(AnimValueSource, m_valueSource, AnimValueSource::Parameter, .label = "Blend Source",
          .state = STATE(GetSourceState(self.m_valueSource)), .changed = CHANGED(2))
    FIELD(AnimParamID, m_param, {}, .label = "Parameter", .metadata = {ChoiceOf("FloatParameter")})
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_CycleControlClipNode)

    CUtlString GetName() const override; // the animation's
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;

    TagSpans& GetTagSpans() override { return m_tagSpans; }
    const CUtlString& GetSequenceName() const override { return m_sequenceName; }
    void SetSequenceName(const CUtlString& name) override { m_sequenceName = name; }
    // The value gives the cycle, so there is no looping to choose: this is fixed, and SetLoop
    // drops what it is given.
    bool GetLoop() const override { return false; }
    void SetLoop(bool) override {}
    void CollectSequences(AnimGraphDocSequenceUses& uses) const override { uses.Add(m_sequenceName); }
    const CUtlString& GetPreviewSequenceName() const override { return m_sequenceName; }
};
REFLECTED_CLASS(CAnimGraphDoc_CycleControlClipNode, CAnimGraphDoc_Node, .label = "Cycle Control Clip",
                .bases = BASES(CAnimGraphDoc_CycleControlClipNode, CAnimGraphDoc_Node, IAnimGraphDoc_SequenceNode,
                               IAnimGraphDoc_SequenceUser, IAnimGraphDoc_SequencePreviewSource),
                .metadata = {{"Color", 0x5a3683ff}})

CUtlString CAnimGraphDoc_CycleControlClipNode::GetName() const {
    // Before an animation is chosen the node goes by the name that the base gives it.
    return m_sequenceName.IsEmpty() ? CAnimGraphDoc_Node::GetName() : m_sequenceName;
}

CSmartPtr<CAnimUpdateNodeBase>
CAnimGraphDoc_CycleControlClipNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CCycleControlClipUpdateNode> node(new CCycleControlClipUpdateNode);
    CopySettings(*this, *node);
    node->m_paramIndex = context.GetParamHandle(m_param);
    if (m_valueSource == AnimValueSource::Parameter && !node->m_paramIndex.IsValid())
        context.Error(this, "Cycle Control Clip node is missing its control parameter");
    // The spans of this node and those of the clip itself end up in one list; the separate
    // messages tell which of them has a bad tag.
    CompileTagSpans(m_tagSpans, this, context, node->m_tags, "Node Span has invalid tag");
    CompileClipTagSpans(m_sequenceName, this, context, node->m_tags, "Clip Span has invalid tag");

    const int sequence = context.FindSequenceIndex(m_sequenceName);
    const ISequence* animation = context.GetSequence(sequence);
    // The index alone doesn't show that there is a sequence, so the pointer is tested. On failure
    // m_hSequence and m_duration keep the values they had when the node was made, and the caller
    // gets a node and not null.
    if (!animation) return context.Error(this, "Keyframed node does not have a valid sequence"), node;
    node->m_hSequence = sequence;
    node->m_duration = animation->GetDuration();
    // A message and not an error, since the node is complete. With no length, each cycle shows the
    // same frame, so a node for one frame does as well.
    if (node->m_duration == 0)
        context.Message(this,
                        "Sequence %s has zero duration; consider replacing this node with a Single Frame node for "
                        "better perf",
                        animation->GetName());
    return node;
}
