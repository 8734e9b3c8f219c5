/*
 * Wraps one node and the context of one running graph in an object that can be asked without
 * knowing either. Most getters pass the context on to the node, so they report its state at the
 * time of the call and not a copy from when the instance was made. AnimNodeInstanceKind ties a
 * class of instances to the function that makes them, so a node class can name its own kind and
 * the maker needs no list of classes.
 */
#pragma once
// A node of one running graph, as tools and the game see it.
//
// A node class that offers more than this declares an instance class of its own and names it:
//
//     class CChoreoAnimNodeInstance final : public CAnimNodeInstanceBase { … using CAnimNodeInstanceBase::…; };
//     const AnimNodeInstanceKind& GetInstanceKind() const override { return kAnimNodeInstance<CChoreoAnimNodeInstance>;
//     }

#include "animgraph/inodes.h"
#include "animgraph/updatenode.h"

class CAnimNodeInstanceBase : public IAnimNodeInstance, public CRefMT {
public:
    CAnimNodeInstanceBase(const CAnimUpdateNodeBase& node, CAnimUpdateContext& context);
    ~CAnimNodeInstanceBase() override;
    FIELDS(CAnimNodeInstanceBase)
    END_FIELDS

    const CUtlString& GetName() const override { return m_Node.GetName(); }
    AnimNodeID GetNodeID() const override { return m_Node.GetNodeID(); }
    bool IsActive() const override;
    float GetWeight() const override;
    bool IsWaning() const override { return m_Node.IsBlendingOut(*m_pContext); }
    bool WasResetThisUpdate() const override { return m_Node.WasResetThisUpdate(*m_pContext); }
    int GetChildCount() const override { return m_Node.GetChildCount(); }
    AnimNodeID GetChildNodeID(int child) const override;
    // HasChild comes first, so a bad index gives false without reaching the node.
    bool IsChildActive(int child) const override { return HasChild(child) && m_Node.IsChildActive(*m_pContext, child); }
    bool IsChildWaning(int child) const override {
        return HasChild(child) && m_Node.IsChildOutgoing(*m_pContext, child);
    }
    CPoseHandle GetPoseHandle() const override;
    // Goes through the cached movement, as does the velocity below, so both are parts of the same
    // CRootMotion.
    PositionAndYaw_t GetMovementDelta() const override { return GetMovement().m_deltaTransform; }
    Vector GetMovementVelocity() const override { return GetMovement().m_vVelocityMS; }
    float GetCycle() const override { return m_Node.GetCycle(*m_pContext); }
    float GetDuration() const override { return m_Node.GetDuration(*m_pContext); }
    PositionAndYaw_t GetClipRootMotion() const override { return m_Node.GetFullCycleMotion(*m_pContext); }
    PositionAndYaw_t GetRemainingRootMotion() const override { return m_Node.GetMotionToCycleEnd(*m_pContext); }
    bool IsFinished() const override { return m_Node.IsFinished(*m_pContext); }
    uint32_t GetLastUpdateID() const override { return m_Node.GetLastUpdateId(*m_pContext); }

    // This and the getters below each call GetFoot, which asks the node for all feet and keeps
    // one. A caller that needs several values of a foot repeats that for each.
    PositionAndYaw_t GetFootMotionToNextStance(int foot) const override { return GetFoot(foot).m_toNextStance; }
    Vector GetFootNextStancePosition(int foot) const override { return GetFoot(foot).m_vNextStancePosition; }
    float GetFootNextStanceDirection(int foot) const override { return GetFoot(foot).m_flNextStanceDirection; }
    Vector GetFootStancePosition(int foot) const override { return GetFoot(foot).m_vStancePosition; }
    float GetFootStanceDirection(int foot) const override { return GetFoot(foot).m_flStanceDirection; }
    CFootTrajectory GetFootTrajectory(int foot) const override { return GetFoot(foot).m_trajectory; }
    float GetFootStrideProgress(int foot) const override { return GetFoot(foot).m_flStrideProgress; }
    FootPhase GetFootPhase(int foot) const override { return GetFoot(foot).m_nPhase; }
    bool GetFootFlag(int foot) const override { return GetFoot(foot).m_bFlag; }

    // A reference without ownership: the node must outlive the instance.
    const CAnimUpdateNodeBase& m_Node;
    // The pointer is fixed for the life of the instance, but the context behind it isn't const,
    // which lets the const getters hand it to the node.
    const CSmartPtr<CAnimUpdateContext> m_pContext;

private:
    bool HasChild(int index) const { return index >= 0 && index < m_Node.GetChildCount(); }
    CRootMotion GetMovement() const { return m_Node.GetCachedMovementInfo(*m_pContext); }
    CFootMotionState GetFoot(int foot) const; // invalid for a foot that the model doesn't have
};

// What is needed to make an instance when only the node is at hand.
struct AnimNodeInstanceKind {
    const ClassInfo& info;
    // A plain function pointer, so the function can't carry state; node and context are all it
    // gets.
    CSmartPtr<CAnimNodeInstanceBase> (*make)(const CAnimUpdateNodeBase& node, CAnimUpdateContext& context);
};
// One object per class in the whole program, with static lifetime, so GetInstanceKind can return a
// reference to it. T needs an s_classInfo and a constructor from node and context, which is why
// derived classes take over those of the base.
template <class T>
inline const AnimNodeInstanceKind kAnimNodeInstance{T::s_classInfo,
                                                    [](const CAnimUpdateNodeBase& node, CAnimUpdateContext& context) {
                                                        // T must derive from CAnimNodeInstanceBase for this
                                                        // pointer to convert.
                                                        return CSmartPtr<CAnimNodeInstanceBase>(new T(node, context));
                                                    }};
