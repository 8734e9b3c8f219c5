/*
 * Defines the document node for one animation clip, which editors reach through several small
 * interfaces for its name, looping, spans and preview. They work on the same few fields, with
 * m_sequenceName behind the node's title, the use count and the preview alike. The compile methods
 * read these fields without changing them.
 */
#pragma once
// Plays an animation of the model, with tags and parameters on its timeline.

#include "animgraphdoclib/motion/motionnodebuilder.h"
#include "animgraphdoclib/nodes/sequenceuser.h"
#include "animgraphdoclib/paramspans.h"

// Named only by reference below, so this header doesn't need the runtime node's definition.
class CSequenceUpdateNode;

class CAnimGraphDoc_SequenceNode : public CAnimGraphDoc_Node,
                                   public CAnimGraphDoc_MotionNodeBuilder,
                                   public IAnimGraphDoc_SequenceNode,
                                   public IAnimGraphDoc_ParamSpanContainer,
                                   public IAnimGraphDoc_SequenceUser,
                                   public IAnimGraphDoc_SequencePreviewSource {
public:
    FIELDS(CAnimGraphDoc_SequenceNode)
    FIELD(TagSpans, m_tagSpans, {}, .hidden = true)
    FIELD(ParamSpans, m_paramSpans, {}, .hidden = true)
    FIELD(CUtlString, m_sequenceName, {}, .label = "Sequence",
          .metadata = {{"MPropertyAttributeChoiceName", "Sequence"}})
    FIELD(float, m_playbackSpeed, 1, .label = "Playback Speed")
    FIELD(bool, m_bLoop, false, .label = "Loop")
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_SequenceNode)

    CUtlString GetName() const override { // the animation's, when there is one
        // The clip's name wins over the base's naming, which applies only while no sequence is
        // set.
        return m_sequenceName.IsEmpty() ? CAnimGraphDoc_Node::GetName() : m_sequenceName;
    }
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
    CSmartPtr<CMotionNode> BuildMotionNode(CAnimGraphDoc_CompileContext& context,
                                           const CAnimGraphDoc_NodeManager& nodes) const override;

    // Hands out the member itself, so a caller's changes land in the node directly; the reference
    // is good only as long as the node lives.
    TagSpans& GetTagSpans() override { return m_tagSpans; }
    ParamSpans& GetParamSpans() override { return m_paramSpans; }
    const CUtlString& GetSequenceName() const override { return m_sequenceName; }
    void SetSequenceName(const CUtlString& name) override { m_sequenceName = name; }
    bool GetLoop() const override { return m_bLoop; }
    void SetLoop(bool loop) override { m_bLoop = loop; }
    // Counts one use per node; Add skips an empty name.
    void CollectSequences(AnimGraphDocSequenceUses& uses) const override { uses.Add(m_sequenceName); }
    const CUtlString& GetPreviewSequenceName() const override { return m_sequenceName; }

protected:
    // For nodes that play the animation in a way of their own, with their settings. False when the node can't run.
    bool FillSequenceUpdateNode(CAnimGraphDoc_CompileContext& context, CSequenceUpdateNode& node) const;
};
