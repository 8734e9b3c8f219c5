/*
 * A test sets the clip's plain fields, and the overrides hand them back unchanged, however much
 * time has passed. What the graph does to the clip (the cycle of a reset, the time scale, the
 * number of resets) lands in a record of the instance, which Seen reads back. AddTestNode appends
 * nodes to a TestGraph, so indices follow the order of adding.
 */
#pragma once
// A leaf that answers what a test wants, and graphs made of it and the nodes under test.

#include "animgraph/tests/testgraph.h"

#include "animgraph/updatecontext.h"

struct TestClipData {
    FIELDS(TestClipData)
    FIELD(float, cycle)
    FIELD(float, timeScale)
    FIELD(int32_t, resets)
    END_FIELDS
};

class CTestClip final : public CLeafUpdateNode {
public:
    FIELDS(CTestClip)
    END_FIELDS

    // What it answers.
    CRootMotion m_motion;
    PositionAndYaw_t m_fullMotion, m_motionToEnd;
    CFootMotionArray m_feet;
    float m_duration = 2, m_timeRemaining = 1;
    bool m_isFinished = false;

    const TestClipData& Seen(CAnimationGraphInstance& instance) const { return instance.GetContext().Get(m_data); }

    // Notes the time scale but doesn't advance the cycle, which stays where the last reset put it.
    void Update(CAnimUpdateContext& context) const override { context.Get(m_data).timeScale = context.GetTimeScale(); }
    void UpdatePose(CAnimUpdateContext& context) const override { // any pose that only this clip has
        SetPoseHandle(context, {uint16_t(GetIndex()), PoseType_t::POSETYPE_STATIC});
    }
    float GetCycle(CAnimUpdateContext& context) const override { return context.Get(m_data).cycle; }
    float GetDuration(CAnimUpdateContext&) const override { return m_duration; }
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext&) const override { return m_fullMotion; }
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext&, float) const override { return m_motionToEnd; }
    bool IsFinished(CAnimUpdateContext&) const override { return m_isFinished; }
    float GetTimeRemaining(CAnimUpdateContext&) const override { return m_timeRemaining; }
    CRootMotion GetMovementInfo(CAnimUpdateContext&) const override { return m_motion; }
    void GetFootMotion(CAnimUpdateContext&, const PositionAndYaw_t&, CFootMotionArray& feet) const override {
        feet = m_feet;
    }
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override {
        CLeafUpdateNode::AllocateInstanceData(builder);
        m_data = builder.Add<TestClipData>();
    }
    void Reset(CAnimUpdateContext& context, float startCycle) const override {
        CLeafUpdateNode::Reset(context, startCycle);
        context.Get(m_data).cycle = startCycle;
        ++context.Get(m_data).resets;
    }

    CAnimInstanceRecord<TestClipData> m_data;
};

// Children first: the last node is the root.
template <class Node> Node& AddTestNode(TestGraph& test, const char* name = "") {
    CSmartPtr<Node> node(new Node);
    node->m_name = name;
    // Taken before the node is appended, so it is the node's place in m_nodes, and its ID and path
    // as well.
    const int index = test.graph->m_nodes.Count();
    node->m_nodePath.Append(AnimNodeID(index));
    test.graph->m_nodes.push_back(node);
    auto& indices = test.graph->m_nodeIndexMap;
    indices.Value(indices.FindOrInsert(node->m_nodePath, HashKey(node->m_nodePath))) = index;
    test.graph->m_rootNodePath = node->m_nodePath;
    return *node;
}

// A clip and the node under test above it.
template <class Node> struct TestNodeOverClip {
    // The order of these members matters: they are initialized from top to bottom, so the graph
    // exists before nodes are added, the clip gets index 0 and the node above it becomes the root.
    TestGraph test;
    CTestClip& clip = AddTestNode<CTestClip>(test);
    Node& node = AddTestNode<Node>(test, "node");
    TestNodeOverClip() { node.m_pChildNode.m_nodeIndex = 0; }
};
