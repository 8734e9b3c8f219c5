/*
 * Turns the motions of a motion matching node into CMotionGraph objects, and collects the IDs and
 * sequences that they use. CreateMotionGraph makes what both kinds share: the loop flag, the tags
 * and the parameter spans. Each BuildMotionGraph then adds the root, which is one sequence node
 * for a single animation, or what the node at the final pose builds for a motion graph. A motion
 * graph first has to pass checks on its parameter count, its final pose and the number of motions
 * it would become; failing one logs an error and gives null.
 */
#include "animgraphdoclib/motionmatching/motionitems.h"

#include "animgraph/motionmatching/motiongraph.h"
#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/factories.h"
#include "animgraphdoclib/graphwalk.h"
#include "animgraphdoclib/nodes/finalpose.h"
#include "animgraphdoclib/nodes/nodehelpers.h"
#include "modeldata/model.h"

REFLECTED_CLASS(CAnimGraphDoc_MotionItem, Reflection::Object,
                .bases = BASES(CAnimGraphDoc_MotionItem, Reflection::Object, IAnimGraphDoc_TagSpanContainer,
                               IAnimGraphDoc_ParamSpanContainer),
                KEEPS_STORED_FORM(CAnimGraphDoc_MotionItem))
REFLECTED_CLASS(CAnimGraphDoc_SequenceMotionItem, CAnimGraphDoc_MotionItem, .label = "Sequence")
REFLECTED_CLASS(CAnimGraphDoc_GraphMotionItem, CAnimGraphDoc_MotionItem, .label = "Motion Graph")
REFLECTED_CLASS(CAnimGraphDoc_MotionNodeManager, CAnimGraphDoc_NodeManager)

// --- All motions ----------------------------------------------------------------------------------------

void CAnimGraphDoc_MotionItem::AddBlockSpan(float startCycle, float duration) {
    // Both values are fractions of the motion's length: 0.75 and 0.25 block its last quarter.
    // Spans already there are kept.
    CAnimGraphDoc_TagSpan* span = AddPart(m_blockSpans, new CAnimGraphDoc_TagSpan, GetOwner());
    span->m_fStartCycle = startCycle;
    span->m_fDuration = duration;
}

void CAnimGraphDoc_MotionItem::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    // Collects into a set of its own first, since the motion's own parameters have to be filtered
    // out before anything reaches the caller's set. The two flags are copied so that the
    // collection covers what the caller asked for.
    AnimGraphDocUsedIDs all;
    all.m_bSubGraphs = used.m_bSubGraphs;
    all.m_bGroups = used.m_bGroups;
    CAnimGraphDoc_Object::CollectUsedIDs(all);
    for (AnimTagID tag : all.m_Tags) used.Add(tag);
    // An index of -1 means that the motion doesn't define the parameter itself, so it has to come
    // from outside. Tags have no such local kind and all pass.
    for (AnimParamID parameter : all.m_Parameters)
        if (m_paramManager.GetParameterIndex(parameter) == -1) used.Add(parameter);
}

CSmartPtr<CMotionGraph> CAnimGraphDoc_MotionItem::CreateMotionGraph(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CMotionGraph> graph(new CEditableMotionGraph);
    graph->m_bLoop = m_bLoop;
    const CUtlString error = "Motion Item " + GetName() + " has invalid tag span";
    CompileTagSpans(m_tagSpans, nullptr, context, graph->m_tags, error.Get());
    CompileParamSpans(m_paramSpans, *this, context, graph->m_paramSpans.m_spans);
    return graph;
}

// --- A single animation ---------------------------------------------------------------------------------

CSmartPtr<CMotionGraph> CAnimGraphDoc_SequenceMotionItem::BuildMotionGraph(CAnimGraphDoc_CompileContext& context,
                                                                           const Reflection::Object&) const {
    CSmartPtr<CMotionNodeSequence> sequence(new CMotionNodeSequence);
    sequence->m_name = GetName();
    sequence->m_hSequence = context.FindSequenceIndex(GetName());
    if (!context.GetSequence(sequence->m_hSequence))
        context.Error(this, "Cannot find sequence \"%s\"", m_sequenceName.Get());

    const CUtlString clipName = context.RemapAnimName(GetName());
    const CUtlString error = "Clip " + clipName + " using in Motion Item " + GetName() + " has invalid tag span";
    // These are the tags of the clip, looked up by its remapped name, and they go on the sequence
    // node. Those of the motion item go on the graph, in CreateMotionGraph.
    CompileClipTagSpans(clipName, nullptr, context, sequence->m_tags, error.Get());

    CSmartPtr<CMotionGraph> graph = CreateMotionGraph(context);
    graph->m_pRootNode = sequence.Get();
    return graph;
}

// --- The nodes of a motion graph ------------------------------------------------------------------------

std::vector<const Reflection::CTypeInfo*>
CAnimGraphDoc_MotionNodeManager::GetCreatableNodeTypes(bool includeDeprecated) const {
    return g_AnimGraphDocMotionNodeFactory.GetRegisteredTypes(includeDeprecated);
}

// --- Motion graphs --------------------------------------------------------------------------------------

void CAnimGraphDoc_GraphMotionItem::CollectSequences(AnimGraphDocSequenceUses& uses) const {
    ForEachNode(m_nodeManager, [&](const CAnimGraphDoc_Node& node, const CAnimNodePath&) {
        // Nodes that don't use sequences are passed over.
        if (auto* user = dynamic_cast<const IAnimGraphDoc_SequenceUser*>(&node)) user->CollectSequences(uses);
    });
}

// What is connected to the first final pose.
static AnimNodeID FindFinalMotion(const CAnimGraphDoc_NodeManager& nodes) {
    // The search ends at the first final pose even when nothing is connected to it; later ones
    // aren't tried.
    for (const CAnimGraphDoc_Node* node : nodes.GetNodes())
        if (auto* root = dynamic_cast<const CAnimGraphDoc_RootNode*>(node)) return root->m_inputConnection.m_nodeID;
    return {};
}

static constexpr int kMaxMotions = 1000; // in one motion graph

// How many motions a node becomes. What several blends have in common counts once for each of them.
static double CountMotions(const CAnimGraphDoc_NodeManager& nodes, AnimNodeID id,
                           std::map<AnimNodeID, double>& counts) {
    // A connection that leads to no node adds nothing, so an open input of a blend is no error
    // here.
    const CAnimGraphDoc_Node* node = nodes.FindNode(id);
    if (!node) return 0;
    // The entry goes in before the inputs are visited. A node that is reached again from its own
    // inputs then finds 0 and the recursion ends. A shared node is walked once, though its count
    // is added for each use.
    const auto [place, isNew] = counts.try_emplace(id, 0); // also for one that is its own child
    if (!isNew) return place->second;
    // A node counts itself and its inputs. A clip is 1, a blend with that clip on two inputs is 3,
    // and a blend with that blend on two inputs is 7. Nine such levels make 1023, which is over
    // the limit. Counts that double like this would soon overflow an int, hence the double.
    double count = 1;
    for (int i = 0; i < node->GetInputCount(); ++i)
        count += CountMotions(nodes, node->GetInputConnection(i).m_nodeID, counts);
    // The iterator is still valid after the recursion has added entries, because std::map doesn't
    // move its elements.
    return place->second = count;
}

CSmartPtr<CMotionGraph> CAnimGraphDoc_GraphMotionItem::BuildMotionGraph(CAnimGraphDoc_CompileContext& context,
                                                                        const Reflection::Object& node) const {
    if (m_paramManager.GetParameterCount() > kMaxMotionParameters) {
        context.Error(&node, "Motion Graph %s has more than %i parameters", m_name.Get(), kMaxMotionParameters);
        return nullptr;
    }
    CSmartPtr<CMotionGraph> graph = CreateMotionGraph(context);
    const AnimNodeID finalID = FindFinalMotion(m_nodeManager);
    const auto* final = m_nodeManager.FindNode<CAnimGraphDoc_MotionNodeBuilder>(finalID);
    if (!final) {
        context.Error(&node,
                      "Invalid Motion Graph %s.  Motion graphs must have a Final Pose node and at least one other node "
                      "attached to it",
                      m_name.Get());
        return nullptr;
    }
    std::map<AnimNodeID, double> counts;
    // Has to come before BuildMotionNode, which would otherwise start to create all of them.
    if (CountMotions(m_nodeManager, finalID, counts) > kMaxMotions) {
        context.Error(&node,
                      "Motion Graph %s becomes more than %i motions, since its blends have some in common",
                      m_name.Get(),
                      kMaxMotions);
        return nullptr;
    }
    graph->m_pRootNode = final->BuildMotionNode(context, m_nodeManager);
    graph->m_nParameterCount = m_paramManager.GetParameterCount();
    // The builder may fail too, and a graph without a root isn't handed out.
    return graph->m_pRootNode ? graph : nullptr;
}
