#pragma once
// The man in a world, moved by a graph as games do it. A second one beside him has no node that places feet: that one
// shows where the animation has them.

#include "man.h"

#include "animgraph/graphinstance.h"
#include "animgraph/tracequery.h"

struct Ground final : IAnimGraphTraceQuery {
    std::function<float(const Vector& place)> height = [](const Vector&) { return 0.0f; };
    Vector normal{0, 0, 1};
    AnimGraphTraceResult_t TraceBox(const Vector&, const Vector&, const Vector& start, const Vector& end) override {
        const float z = height(start);
        return {normal, {start.x, start.y, z}, start.z >= z && end.z <= z, start.z < z, false};
    }
};

struct FootSeen {
    Vector ball, heel;
    float GetYaw() const;
};

class Character {
public:
    // With a node of that class and these members above the clips, or without one.
    Character(const CModel& model, const char* nodeClass, const std::string& members, Ground* ground);
    void Play(const char* clip); // blends to it
    void Update(float seconds = 1.0f / 60);
    FootSeen GetFoot(int foot) const;
    Vector GetBone(const char* name) const;

    CTransform place; // the game may change it
    const CModel& model;
    float time = 10;

private:
    ResourceBinding_t m_Resource;
    CAnimGraphModelBinding m_Binding;
    CSmartPtr<CAnimationGraphInstance> m_pInstance;
    CSmartPtr<CAnimPose> m_pPose;
};
