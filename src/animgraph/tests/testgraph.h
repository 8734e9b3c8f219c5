/*
 * Gives tests a graph whose run can be read off afterwards. Nodes and component put their calls
 * into one shared list of strings, so a test can compare the order in which an update reached
 * them. What they answer is fixed, such as a cycle of 0.5 or a move speed of 7, so a number in a
 * result shows where it came from.
 */
#pragma once
// A small graph of nodes that only write down what happens to them.

#include "animgraph/tests/baregraph.h"

#include <string>
#include <vector>

struct TestNodeData {
    FIELDS(TestNodeData)
    FIELD(int32_t, m_nUpdates)
    FIELD(CAnimNetVar<float>, m_flSpeed)
    END_FIELDS
};

// Wants all its children, and puts its bones at its height.
class CTestNode : public CAnimUpdateNodeBase {
public:
    FIELDS(CTestNode)
    FIELD(CUtlVector<CAnimUpdateNodeRef>, m_children)
    FIELD(float, m_flHeight)
    END_FIELDS

    int GetChildCount() const override { return m_children.Count(); }
    // The index has to be below GetChildCount().
    const CAnimUpdateNodeRef& GetChild(int index) const override { return m_children[index]; }
    bool IsChildActive(CAnimUpdateContext&, int) const override { return true; }
    bool IsChildOutgoing(CAnimUpdateContext&, int) const override { return false; }
    void PreUpdate(CAnimUpdateContext&) const override { Log("pre"); }
    void Update(CAnimUpdateContext& context) const override;
    void PostUpdate(CAnimUpdateContext&) const override { Log("post"); }
    void UpdatePose(CAnimUpdateContext& context) const override;
    float GetCycle(CAnimUpdateContext&) const override { return 0.5f; }
    float GetDuration(CAnimUpdateContext&) const override { return 2; }
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext&) const override { return {}; }
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext&, float) const override { return {}; }
    bool IsFinished(CAnimUpdateContext&) const override { return false; }
    float GetTimeRemaining(CAnimUpdateContext&) const override { return FLT_MAX; }
    CRootMotion GetMovementInfo(CAnimUpdateContext&) const override { return {{1, 0, 0, 90}, {10, 0, 0}}; }
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;

    // An entry is the phase, a space and the name, such as "pre walk" for a node called walk.
    void Log(const char* phase) const { s_log.push_back(std::string(phase) + " " + m_name); }
    // Static, so it is one list for all nodes of all graphs, and the entries of an earlier test
    // stay in it until it is cleared.
    static inline std::vector<std::string> s_log;
    std::function<void(CAnimUpdateContext&)> m_onUpdate;
    CAnimInstanceRecord<TestNodeData> m_data;
};

// Answers how fast the character moves, and turns its motion round.
class CTestComponent : public CAnimComponentUpdater {
public:
    FIELDS(CTestComponent)
    END_FIELDS
    CSmartPtr<CAnimComponentInstance> CreateInstance(CAnimUpdateContext& context) const override {
        return new CAnimComponentInstance(*this, context);
    }
    void PreUpdate(CAnimUpdateContext&) const override { CTestNode::s_log.push_back("component"); }
    // Writes 7 even for a source that it doesn't know. Only the returned value says whether the 7
    // counts: for anything but MoveSpeed the context drops the number and goes on to the next
    // component.
    bool GetFloatValue(CAnimUpdateContext&, AnimValueSource source, float& value) const override {
        value = 7;
        return source == AnimValueSource::MoveSpeed;
    }
    void ModifyRootMotion(CAnimUpdateContext&, CRootMotion& motion) const override { motion *= -1; }
};

// A model with two bones, and a graph of test nodes for it.
struct TestGraph : BareGraph {
    TestGraph();
    CTestNode& AddNode(const char* name, std::vector<int> children = {}, float height = 0);
    CSmartPtr<CAnimationGraphInstance> Start(AnimGraphInstanceCreateParams_t params = {});
    void AddComponent(bool enabled); // with id 5
};
