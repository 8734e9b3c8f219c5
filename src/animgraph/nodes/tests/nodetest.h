#pragma once
// A graph of real nodes above clips that answer what a test wants.

#include "animgraph/nodes/sequence.h"
#include "animgraph/parameters/parameters.h"
#include "animgraph/statemachine/statemachinenode.h"
#include "animgraph/tests/baregraph.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <vector>

// Stands at a height, and writes down what its parent asks of it.
class CTestClip : public CLeafUpdateNode {
public:
    FIELDS(CTestClip)
    END_FIELDS
    void Update(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    float GetCycle(CAnimUpdateContext&) const override { return cycle; }
    float GetDuration(CAnimUpdateContext&) const override { return duration; }
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext&) const override { return motion; }
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext&, float from) const override { return motion * (1 - from); }
    bool IsFinished(CAnimUpdateContext&) const override { return remaining <= 0; }
    float GetTimeRemaining(CAnimUpdateContext&) const override { return remaining; }
    CRootMotion GetMovementInfo(CAnimUpdateContext&) const override { return {motion, motion.Position()}; }
    void GetFootMotion(CAnimUpdateContext&, const PositionAndYaw_t&, CFootMotionArray& feet) const override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;

    float height = 0, cycle = 0, duration = 1, remaining = FLT_MAX;
    PositionAndYaw_t motion;
    mutable int updates = 0;
    mutable float rate = -1;           // of the last update
    mutable bool isWaning = false;     // as well
    mutable std::vector<float> resets; // their start cycles
};

// Moves the first bone up to its height, and a little more with the cycle.
class CTestSequence : public ISequence {
public:
    CTestSequence(const char* name, float height, float duration = 1, bool looping = false)
        : name(name), height(height), duration(duration), looping(looping) {}
    const char* GetName() const override { return name; }
    bool IsLooping() const override { return looping; }
    float GetDuration() const override { return duration; }
    float GetFadeInTime() const override { return fade; }
    float GetFadeOutTime() const override { return fade; }
    PositionAndYaw_t GetMovement(float from, float to) const override { return motion * (to - from); }
    Vector GetVelocity(float) const override { return motion.Position() / duration; }
    std::span<const CFootMotion> GetFootMotions() const override { return feet; }
    std::span<const SequenceEvent_t> GetEvents() const override { return events; }
    bool Sample(const CModel&, float cycle, std::span<CTransform> bones, std::span<float>) const override {
        bones[0].position = {0, 0, height + cycle};
        return true;
    }

    const char* name;
    float height, duration;
    bool looping;
    float fade = 0;
    PositionAndYaw_t motion;
    CUtlVector<CFootMotion> feet;
    std::vector<SequenceEvent_t> events;
};

// The node that was added last is the root.
struct NodeTest : BareGraph {
    template <class Node> Node& Add() {
        Node* node = new Node;
        Register(node);
        return *node;
    }
    CTestClip& AddClip(float height) {
        CTestClip& clip = Add<CTestClip>();
        clip.height = height;
        return clip;
    }
    CSequenceUpdateNode& AddLoop(int sequence) {
        auto& clip = Add<CSequenceUpdateNode>();
        clip.m_hSequence = sequence;
        clip.m_duration = 0.7f;
        clip.m_bLoop = true;
        return clip;
    }
    CTestSequence& AddSequence(const char* name, float height, float duration = 1, bool looping = false);
    int AddTag(); // its index
    // A state for each child, and a way from each to every one: the script says which.
    CStateMachineUpdateNode& AddStateMachine(std::initializer_list<const CAnimUpdateNodeBase*> children,
                                             const char* script, float blendTime);

    void Update(float seconds = 0.1f);
    void SetParameter(CAnimParamHandle handle, const CAnimVariant& value);
    float GetHeight(); // of the first bone of the pose
    CAnimUpdateContext& Context() { return GetInstance().GetContext(); }
    CAnimationGraphInstance& GetInstance(); // begins at time 10
    bool IsTagActive(int tag);

    AnimGraphInstanceCreateParams_t params;
    CSmartPtr<CAnimationGraphInstance> instance;
    CTransform place; // of the character
    float time = 10;
};

inline CAnimUpdateNodeRef ChildOf(const CAnimUpdateNodeBase& node) {
    CAnimUpdateNodeRef child;
    child.m_nodeIndex = int(node.GetNodeID().m_id);
    return child;
}
