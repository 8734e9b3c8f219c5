/*
 * Holds one frame of a sequence as a static pose, together with a list of actions, and compiles
 * both for the runtime. CompilePose turns the sequence name and frame choice into a cycle and
 * registers that pose with the context; the actions are then compiled in list order. GetFrame
 * resolves the choice to a frame number, which CompilePose checks against the sequence. A pose
 * that fails leaves the actions and the node itself standing.
 */
#include "animgraph/nodes/singleframe.h"

#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/components/actions.h"
#include "animgraphdoclib/factories.h"
#include "animgraphdoclib/nodes/sequenceuser.h"
#include "modeldata/model.h"
#include "nodehelpers.h"

// The enum and its labels are both made from this list, so a new choice needs one row here and a
// case in GetFrame.
#define SINGLE_FRAME_SELECTIONS(ROW)                                                                                   \
    ROW(FirstFrame, 0, "First Frame") ROW(LastFrame, 1, "Last Frame") ROW(SpecificFrame, 2, "Specific Frame")
ENUM(SingleFrameSelection, int32_t, SINGLE_FRAME_SELECTIONS)
ENUM_ROWS(SingleFrameSelection, SINGLE_FRAME_SELECTIONS)

// Stands still in a pose of an animation.
class CAnimGraphDoc_SingleFrameNode final : public CAnimGraphDoc_Node,
                                            public IAnimGraphDoc_SequenceUser,
                                            public IAnimGraphDoc_SequencePreviewSource {
public:
    FIELDS(CAnimGraphDoc_SingleFrameNode)
    FIELD(CUtlString, m_sequenceName, {}, .label = "Sequence", .published = "sequenceName",
          .metadata = {ChoiceOf("Sequence")})
    FIELD(SingleFrameSelection, m_eFrameSelection, SingleFrameSelection::SpecificFrame, .label = "Frame Selection",
          .changed = CHANGED(2), .published = "eFrameSelection")
    FIELD(int32_t, m_nFrameIndex, 0, .label = "Frame Index", .state = STATE(self.HidesFrame() ? Hidden : Editable),
          .published = "nFrameIndex")
    FIELD(CUtlVector<COwnedPtr<CAnimGraphDoc_Action>>, m_actions, {}, .published = "actions") // may hold null
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_SingleFrameNode)

    bool HidesFrame() const { return m_eFrameSelection != SingleFrameSelection::SpecificFrame; }

    // The argument is unused: the answer is the same for both values.
    std::vector<const Reflection::CTypeInfo*> GetActionTypes(bool) const {
        return g_AnimGraphDocActionFactory.GetRegisteredTypes(false);
    }
    CAnimGraphDoc_Action* AddAction(const char* className); // null for a class that isn't there
    void RemoveAction(CAnimGraphDoc_Action* action) { m_actions.FindAndRemove(action); }

    CUtlString GetName() const override; // the animation's and the frame's, when there is one
    void CollectSequences(AnimGraphDocSequenceUses& uses) const override { uses.Add(m_sequenceName); }
    const CUtlString& GetPreviewSequenceName() const override { return m_sequenceName; }
    bool IsSingleFramePreview() const override { return true; }
    int GetPreviewFrameIndex() const override { return m_nFrameIndex; }
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;

private:
    int GetFrame(int lastFrame) const; // -1 when none is selected
    void CompilePose(CAnimGraphDoc_CompileContext& context, CSingleFrameUpdateNode& node) const;
};

static void Reflect(Reflection::CTypeInfo& type) {
    using Node = CAnimGraphDoc_SingleFrameNode;
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
    // These are the published names of the fields above. FindField's result isn't checked, so the
    // strings must match them.
    type.FindField("sequenceName")->AddAttribute(Attribute::UI::AnimGraph::EditModelData(0));
    // The index field shows for SpecificFrame only, so a change of the selection has to refresh
    // the whole object.
    type.FindField("eFrameSelection")->AddAttribute(Attribute::UI::RefreshObjectOnChange());
    type.FindField("nFrameIndex")->AddAttribute(Attribute::UI::Hidden(&Node::HidesFrame));
    Reflection::CField& actions = *type.FindField("actions");
    actions.AddAttribute(Attribute::FriendlyName("Actions"));
    actions.AddAttribute(Attribute::ArrayOperator({&Node::GetActionTypes, &Node::AddAction, &Node::RemoveAction}));
    actions.AddAttribute(Attribute::UI::AutoExpand());
    actions.AddAttribute(Attribute::UI::SortPriority(-100));
}
REFLECTED_CLASS(CAnimGraphDoc_SingleFrameNode, CAnimGraphDoc_Node, .label = "Single Frame",
                .bases = BASES(CAnimGraphDoc_SingleFrameNode, CAnimGraphDoc_Node, IAnimGraphDoc_SequenceUser,
                               IAnimGraphDoc_SequencePreviewSource),
                .metadata = {{"Color", 0x6631b4ff}}, .reflect = Reflect)

CUtlString CAnimGraphDoc_SingleFrameNode::GetName() const {
    return m_sequenceName.IsEmpty() ? CAnimGraphDoc_Node::GetName()
                                    : CUtlString::CreateFormatted("%s : %d", m_sequenceName.Get(), m_nFrameIndex);
}

// --- Actions --------------------------------------------------------------------------------------------

CAnimGraphDoc_Action* CAnimGraphDoc_SingleFrameNode::AddAction(const char* className) {
    return AddPart(m_actions, g_AnimGraphDocActionFactory.Create(className), GetOwner());
}
// --- Compiling ------------------------------------------------------------------------------------------

int CAnimGraphDoc_SingleFrameNode::GetFrame(int lastFrame) const {
    switch (m_eFrameSelection) {
    case SingleFrameSelection::FirstFrame: return 0;
    case SingleFrameSelection::LastFrame: return lastFrame;
    case SingleFrameSelection::SpecificFrame: return m_nFrameIndex;
    }
    // Reached only by a value outside the enum; the range check in CompilePose turns -1 into an
    // error.
    return -1;
}

void CAnimGraphDoc_SingleFrameNode::CompilePose(CAnimGraphDoc_CompileContext& context,
                                                CSingleFrameUpdateNode& node) const {
    // Having no sequence chosen is not an error: the node compiles without a pose.
    if (m_sequenceName.IsEmpty()) return;
    node.m_hSequence = context.FindSequenceIndex(m_sequenceName);
    const ISequence* sequence = context.GetSequence(node.m_hSequence);
    if (!sequence) return context.Error(this, "Cannot find sequence %s", m_sequenceName.Get());
    // A sequence with no frames is handled as if it had one, so frame 0 passes and the cycle below
    // is 0.
    const int lastFrame = std::max(sequence->GetFrameCount() - 1, 0);
    const int frame = GetFrame(lastFrame);
    // With 30 frames the last is 29, so a specific frame of 40 is refused, not clamped, and no
    // pose is added.
    if (frame < 0 || frame > lastFrame)
        return context.Error(this, "Requested Frame %i, Max Frame: %i", frame, lastFrame);
    // The cycle runs from 0 on the first frame to 1 on the last: of 31 frames, frame 15 gives 15 /
    // 30 = 0.5. A single frame would mean dividing by zero, hence the test.
    node.m_flCycle = lastFrame > 0 ? float(frame) / float(lastFrame) : 0;
    node.m_hPoseCacheHandle = context.AddStaticPose(node.m_hSequence, node.m_flCycle);
}

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_SingleFrameNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CSingleFrameUpdateNode> node(new CSingleFrameUpdateNode);
    CompilePose(context, *node);
    // An empty slot stays as a null entry, so the compiled actions keep the indices of the
    // document's list.
    for (const CSmartPtr<CAnimGraphDoc_Action>& action : m_actions)
        node->m_actions.push_back(action ? action->Compile(context, *this) : nullptr);
    return node;
}
