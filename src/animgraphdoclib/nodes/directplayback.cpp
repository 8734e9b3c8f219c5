/*
 * Compiles a node that passes its child through until the game asks for an animation. Besides the
 * child and the settings, Compile gives it a table of tag spans, gathered from the clip data of
 * the whole graph and keyed by clip name.
 */
#include "animgraph/nodes/directplayback.h"

#include "nodehelpers.h"

// An animation that the game plays instead of the child.
class CAnimGraphDoc_DirectPlaybackNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_DirectPlaybackNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(bool, m_bFinishEarly, false, .label = "Finish Early")
    FIELD(bool, m_bResetOnFinish, true, .label = "Reset Child On Finish")
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_DirectPlaybackNode, CAnimGraphDoc_Node, .label = "Direct Playback",
                .metadata = {{"Color", 0x4d481dff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_DirectPlaybackNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CDirectPlaybackUpdateNode> node(new CDirectPlaybackUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    CopySettings(*this, *node);
    // Any animation may be played, so the node takes the tags of all along.
    for (const CAnimGraphDoc_ClipData* clip : context.GetGraph().m_clipDataManager.GetAllClipData()) {
        // Clips without spans get no entry, so positions in m_allTags do not match those in the
        // clip list.
        if (clip->m_tagSpans.IsEmpty()) continue;
        CDirectPlaybackTagData& data = node->m_allTags.emplace_back();
        data.m_sequenceName = clip->m_clipName;
        for (const CSmartPtr<CAnimGraphDoc_TagSpan>& span : clip->m_tagSpans) {
            // An empty span pointer also ends up as -1, but is skipped silently; the warning below
            // is for a span whose tag is not found.
            const int tag = span ? context.GetTagIndex(span->m_id) : -1;
            // Stored as start and end, not start and length: a start of 0.25 with a duration of
            // 0.5 becomes 0.25 to 0.75.
            if (tag >= 0)
                data.m_tags.push_back({tag, span->m_fStartCycle, span->m_fStartCycle + span->m_fDuration});
            else if (span)
                context.Warning(this, "Clip[%s] Span has invalid tag", clip->m_clipName.Get());
        }
    }
    return node;
}
