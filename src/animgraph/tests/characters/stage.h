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

struct NodeText {
    const char* nodeClass;
    std::string members;
};

class Character {
public:
    // With these nodes above the clips, each above the one before it. Their parameters are "Value" (1), "Way" (2) and
    // "Holds" (3).
    Character(const CModel& model, const std::vector<NodeText>& nodes, Ground* ground);
    void Set(const char* parameter, const CAnimVariant& value);
    void Play(const char* clip);         // blends to it
    void PlayScripted(const char* clip); // with a node for that; "" stops it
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
