/*
 * Makes a loaded animation graph ready to run. Finish does this once per graph: it checks the
 * skeleton, links nodes to their children, cuts links that would form loops, and then lays out the
 * data that each instance of the graph needs. Links come first because the search for loops uses
 * the indices and pointers set there. Bad data doesn't stop the work: the broken part is left out,
 * and the problems end up in one warning.
 */
#include "animgraph/graph.h"

#include "animgraph/attributes.h"
#include "animgraph/footlock/footlocknode.h"
#include "animgraph/graphinstance.h"
#include "modeldata/model.h"
#include "morv0/logging.h"
#include "morv0/parse.h"
#include "schemalib/transfer.h"

CLASS(CAnimUpdateSharedData, void)

CAnimUpdateSharedData::CAnimUpdateSharedData() = default;
CAnimUpdateSharedData::~CAnimUpdateSharedData() = default;

// Find gives a slot in the map, not the node's index; -1 stands for an unknown path.
int CAnimUpdateSharedData::GetNodeIndex(const CAnimNodePath& path) const {
    const int slot = m_nodeIndexMap.Find(path, HashKey(path));
    return slot < 0 ? -1 : m_nodeIndexMap.Value(slot);
}

// --- After loading --------------------------------------------------------------------------------------------

void CAnimUpdateSharedData::FindChildren(IErrorListener& errors) {
    for (int i = 0; i < m_nodes.Count(); ++i) {
        CAnimUpdateNodeBase* node = m_nodes[i].Get();
        if (!node) continue;
        // BreakLoops finds a node's entry in its table by this index.
        node->m_nIndex = i;
        for (int c = 0; c < node->GetChildCount(); ++c) {
            const CAnimUpdateNodeRef& child = node->GetChild(c);
            child.m_pNode = GetNode(child.m_nodeIndex);
            // An index of -1 means that no child is wanted, which is no error.
            if (!child && child.m_nodeIndex != -1)
                K_StringParseError(&errors, "Child %d of node '%s' doesn't exist", c, node->GetName().Get());
        }
    }
}

// Nodes ask their children, who ask theirs: a node must not be below itself, nor too many below one another.
void CAnimUpdateSharedData::BreakLoops(IErrorListener& errors) {
    // A height is 0 for a node not yet seen, -1 while it is on the path, and final when it is
    // positive. The path is a vector instead of recursion, so a deep graph can't exhaust the call
    // stack.
    constexpr int kMaxHeight = 1000, kNew = 0, kOpen = -1;
    std::vector<int> heights(m_nodes.size(), kNew); // with all nodes below
    struct Step {
        const CAnimUpdateNodeBase* node;
        int child = 0;
        int height = 1;
    };
    std::vector<Step> path;
    auto drop = [&](const CAnimUpdateNodeRef& child) {
        K_StringParseError(
            &errors, "Node '%s' can't be below node '%s'", child->GetName().Get(), path.back().node->GetName().Get());
        // Cleared after the message, which still reads the child's name through this link.
        child.m_pNode = nullptr;
    };
    auto check = [&](const CAnimUpdateNodeBase* start) {
        if (!start || heights[start->GetIndex()] != kNew) return;
        heights[start->GetIndex()] = kOpen;
        path.push_back({start});
        while (!path.empty()) {
            // The reference is invalid as soon as the path grows, so the loop starts over after
            // each push.
            Step& step = path.back();
            if (step.child == step.node->GetChildCount()) {
                heights[step.node->GetIndex()] = step.height;
                path.pop_back(); // and its parent looks at it again
                continue;
            }
            const CAnimUpdateNodeRef& child = step.node->GetChild(step.child);
            // `step.child` doesn't advance yet: when the child is done, the parent comes back to
            // it and counts its height.
            if (child && heights[child->GetIndex()] == kNew) {
                heights[child->GetIndex()] = kOpen;
                path.push_back({child.Get()});
                continue;
            }
            ++step.child;
            if (!child) continue;
            const int height = heights[child->GetIndex()];
            // An open child is an ancestor, or the node itself. If A leads to B and B back to A,
            // B's link is cut, B gets height 1 and A height 2. A finished child that several
            // parents share is no loop and stays.
            if (height == kOpen || height >= kMaxHeight)
                drop(child);
            else
                step.height = std::max(step.height, height + 1);
        }
    };
    check(GetRootNode()); // what hangs together from there stays together
    // Loops that can't be reached from the root are cut as well.
    for (const CSmartPtr<CAnimUpdateNodeBase>& node : m_nodes) check(node.Get());
}

// Parents come before their children, and there is a transform for each bone.
static bool IsUsable(const CAnimSkeleton& skeleton) {
    const size_t count = skeleton.m_parents.size();
    // Bone 2 may have parent -1, 0 or 1. As a parent has a smaller index, bones can't form a loop
    // either.
    for (size_t i = 0; i < count; ++i)
        if (skeleton.m_parents[i] < -1 || skeleton.m_parents[i] >= int(i)) return false;
    return skeleton.m_localSpaceTransforms.size() == count && skeleton.m_modelSpaceTransforms.size() == count;
}

// Children are built anew from the parents, in ascending order. IsUsable must have passed before,
// as a parent is used as an index here.
static void FindChildrenOfBones(CAnimSkeleton& skeleton) { // the file may say anything
    skeleton.m_children.clear();
    skeleton.m_children.resize(skeleton.m_parents.size());
    for (int i = 0; i < skeleton.m_parents.Count(); ++i)
        if (const int parent = skeleton.m_parents[i]; parent >= 0) skeleton.m_children[parent].push_back(i);
}

void CAnimUpdateSharedData::Finish(const char* name) {
    // Callers on other threads wait until the first is done. A second run would add the replay
    // inputs again.
    std::call_once(m_Finished, [&] {
        CKV3TransferLoadContext problems;
        Prepare(problems);
        if (!problems.m_ErrorText.IsEmpty()) Warning("Animation graph of %s\n%s\n", name, problems.m_ErrorText.Get());
    });
}

void CAnimUpdateSharedData::Prepare(IErrorListener& errors) {
    // Stays null for a skeleton that doesn't fit, while m_pSkeleton keeps what was loaded.
    m_pUsableSkeleton = m_pSkeleton;
    if (m_pSkeleton && !IsUsable(*m_pSkeleton)) {
        K_StringParseError(&errors, "The skeleton's bones don't fit together");
        m_pUsableSkeleton = nullptr;
    }
    if (m_pUsableSkeleton) FindChildrenOfBones(*m_pSkeleton);
    FindChildren(errors);
    BreakLoops(errors);
    // If there are several such nodes, the last one counts.
    for (const CSmartPtr<CAnimUpdateNodeBase>& node : m_nodes)
        if (auto* footLock = dynamic_cast<const CFootLockUpdateNode*>(node.Get())) m_pFootLockNode = footLock;
    if (m_pParamListUpdater) m_pParamListUpdater->FindSlots(errors);
    if (m_scriptManager) m_scriptManager->Compile(*this, errors);

    m_pLayout = std::make_unique<CAnimInstanceDataBuilder>(*this);
    // Data of one owner is what the layout grows by during its call: from size 16 to 40, a replay
    // input is noted as 16 with length 24. Empty entries take no space.
    auto layOut = [&](const auto& owner, bool isReplayInput = false) {
        if (!owner) return;
        const uint32_t start = m_pLayout->GetSize();
        m_pLayout->SetOwner(owner.Get());
        m_pLayout->Distinguish(owner->GetClassInfo().Name());
        owner->AllocateInstanceData(*m_pLayout);
        if (isReplayInput) m_ReplayInputs.push_back({start, m_pLayout->GetSize() - start});
    };
    // The parameters are replay input in any case, components only if their class has the
    // attribute. Owners are laid out in this order, so changing it moves their data.
    layOut(m_pParamListUpdater, true);
    layOut(m_pTagManagerUpdater);
    for (const CSmartPtr<CAnimUpdateNodeBase>& node : m_nodes) layOut(node);
    using Attribute::AnimGraph::ReplayInputProvider;
    for (const CSmartPtr<CAnimComponentUpdater>& component : m_components)
        layOut(component, component && component->GetTypeInfo().FindAttribute<ReplayInputProvider>());
    m_pLayout->Finish();
}
