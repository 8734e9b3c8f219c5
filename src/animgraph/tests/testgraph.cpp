/*
 * Builds small graphs for the tests out of nodes that log their calls and make poses of known
 * height. AddNode and AddComponent fill the graph, and Start then creates an instance of it. In an
 * update a node runs the test's callback before its children; for the pose it collects the
 * children's handles and adds an operation that sums up heights.
 */
#include "testgraph.h"

#include "schemalib/transfer.h"

CLASS(TestNodeData, void, .name = "TestNode")
REFLECTED_CLASS(CTestNode, CAnimUpdateNodeBase)
REFLECTED_CLASS(CTestComponent, CAnimComponentUpdater)

namespace {

class CTestPoseOperation final : public CPoseOperation {
public:
    FIELDS(CTestPoseOperation)
    END_FIELDS
    CTestPoseOperation(CPoseRecipe& recipe, std::vector<CPoseHandle> inputs, float height)
        : m_Inputs(recipe.Copy(std::span<const CPoseHandle>(inputs))), m_flHeight(height) {
        for (CPoseHandle input : inputs) recipe.Use(input);
    }
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override {
        CSmartPtr<CAnimPose> pose =
            m_Inputs.empty() ? context.AllocateBindPose() : context.GetWritablePose(m_Inputs[0]);
        float height = m_flHeight;
        // Begins at 1 because the first input is the pose being changed and already has its
        // height. Inputs at 1 and 2 with a height of 3 give 1 + 3 + 2 = 6.
        for (size_t i = 1; i < m_Inputs.size(); ++i)
            height += context.GetPose(m_Inputs[i])->GetLocalTransforms()[0].position.z;
        pose->SetLocalTransform(0, {pose->GetLocalTransforms()[0].position + Vector(0, 0, height), 1, {}});
        return pose;
    }

private:
    // Refers to the copy made by the recipe, as the constructor's own vector is gone when it
    // returns.
    std::span<const CPoseHandle> m_Inputs;
    float m_flHeight;
};
CLASS(CTestPoseOperation, CPoseOperation)

} // namespace

void CTestNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CAnimUpdateNodeBase::AllocateInstanceData(builder);
    m_data = builder.Add<TestNodeData>();
    // Needs the handle that the line before has set.
    builder.AddNetVar(m_data, &TestNodeData::m_flSpeed, "Test:m_flSpeed");
}

void CTestNode::Update(CAnimUpdateContext& context) const {
    Log("update");
    ++context.Get(m_data).m_nUpdates;
    if (m_onUpdate) m_onUpdate(context);
    for (const CAnimUpdateNodeRef& child : m_children) context.UpdateChild(child, 0.75f, 2);
}

void CTestNode::UpdatePose(CAnimUpdateContext& context) const {
    Log("pose");
    std::vector<CPoseHandle> inputs;
    // Empty children are left out, so the first one present supplies the pose.
    for (const CAnimUpdateNodeRef& child : m_children)
        if (child) inputs.push_back(child->GetPoseHandle(context));
    SetPoseHandle(context, context.AddPoseOperation<CTestPoseOperation>(*this, inputs, m_flHeight));
}

// The log is shared by all test nodes, so making a second graph also clears what the first has
// logged.
TestGraph::TestGraph() : BareGraph({1, 0, 0}) { CTestNode::s_log.clear(); }

CTestNode& TestGraph::AddNode(const char* name, std::vector<int> children, float height) {
    CSmartPtr<CTestNode> node(new CTestNode);
    node->m_name = name;
    node->m_flHeight = height;
    for (int child : children) node->m_children.emplace_back().m_nodeIndex = child;
    Register(node.Get());
    return *node;
}

CSmartPtr<CAnimationGraphInstance> TestGraph::Start(AnimGraphInstanceCreateParams_t params) {
    // Replaces whatever model the caller has set.
    params.m_hModel = AnimModelHandle(&resource);
    return binding.CreateInstance(params);
}

void TestGraph::AddComponent(bool enabled) {
    CSmartPtr<CTestComponent> component(new CTestComponent);
    component->m_id = AnimComponentID(5);
    component->m_bStartEnabled = enabled;
    graph->m_components.push_back(component);
}
