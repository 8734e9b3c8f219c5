/*
 * Compiles a clip node in two forms: an update node for the graph and a motion node for motion
 * matching. Both look the sequence up by name and share CompileTags, but they treat a missing
 * sequence differently. FillSequenceUpdateNode does the work of Compile and is also open to
 * subclasses, which can pass in an update node of their own.
 */
#include "animgraphdoclib/nodes/sequence.h"

#include "animgraph/motionmatching/motiongraph.h"
#include "animgraph/nodes/sequence.h"
#include "nodehelpers.h"

REFLECTED_CLASS(CAnimGraphDoc_SequenceNode, CAnimGraphDoc_Node, .label = "Animation Clip",
                .bases = BASES(CAnimGraphDoc_SequenceNode, CAnimGraphDoc_Node, CAnimGraphDoc_MotionNodeBuilder,
                               IAnimGraphDoc_SequenceNode, IAnimGraphDoc_ParamSpanContainer, IAnimGraphDoc_SequenceUser,
                               IAnimGraphDoc_SequencePreviewSource),
                .metadata = {{"Color", 0x402d5cff}})

static CUtlVector<TagSpan_t> CompileTags(const CAnimGraphDoc_SequenceNode& node,
                                         CAnimGraphDoc_CompileContext& context) {
    CUtlVector<TagSpan_t> tags;
    // The node's own spans come first, then the clip's, all in one vector. The clip is looked up,
    // and named in errors, by its remapped name.
    CompileTagSpans(node.m_tagSpans, &node, context, tags, "Node has invalid tag span");
    const CUtlString& clipName = context.RemapAnimName(node.m_sequenceName);
    const CUtlString error = CUtlString::CreateFormatted("Clip %s has invalid tag span", clipName.Get());
    CompileClipTagSpans(clipName, &node, context, tags, error.Get());
    return tags;
}

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_SequenceNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CSequenceUpdateNode> node(new CSequenceUpdateNode);
    return FillSequenceUpdateNode(context, *node) ? node : nullptr;
}

bool CAnimGraphDoc_SequenceNode::FillSequenceUpdateNode(CAnimGraphDoc_CompileContext& context,
                                                        CSequenceUpdateNode& node) const {
    CopySettings(*this, node);
    node.m_tags = CompileTags(*this, context);
    // Bad parameter spans are the one failure that makes Compile return null. They are checked
    // before the sequence, so a missing sequence goes unreported in that case.
    if (!CompileParamSpans(m_paramSpans, *this, context, node.m_paramSpans.m_spans)) return false;

    const int index = context.FindSequenceIndex(m_sequenceName);
    const ISequence* sequence = context.GetSequence(index);
    // A missing sequence is an error too, yet the result is true: the caller gets a node with
    // settings, tags and spans but without a sequence or duration from here.
    if (!sequence) return context.Error(this, "Keyframed node does not have a valid sequence"), true;
    node.m_hSequence = index;
    node.m_duration = sequence->GetDuration();
    if (node.m_duration == 0)
        context.Message(this,
                        "Sequence %s has zero duration; consider replacing this node with a Single Frame node for "
                        "better perf",
                        sequence->GetName());
    return true;
}

CSmartPtr<CMotionNode> CAnimGraphDoc_SequenceNode::BuildMotionNode(CAnimGraphDoc_CompileContext& context,
                                                                   const CAnimGraphDoc_NodeManager&) const {
    const int index = context.FindSequenceIndex(m_sequenceName);
    // Unlike in Compile, a missing sequence means no node at all here.
    if (!context.GetSequence(index))
        return context.Error(this, "Cannot find sequence \"%s\"", m_sequenceName.Get()), nullptr;
    CSmartPtr<CMotionNodeSequence> node(new CMotionNodeSequence);
    node->m_name = GetName();
    node->m_id = m_nNodeID;
    node->m_hSequence = index;
    node->m_flPlaybackSpeed = m_playbackSpeed;
    node->m_tags = CompileTags(*this, context);
    return node;
}
