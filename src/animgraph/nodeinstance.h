#pragma once
// A node of one running graph, as tools and the game see it.
//
// A node class that offers more than this declares an instance class of its own and names it:
//
//     class CChoreoAnimNodeInstance final : public CAnimNodeInstanceBase { … using CAnimNodeInstanceBase::…; };
//     const AnimNodeInstanceKind& GetInstanceKind() const override { return kAnimNodeInstance<CChoreoAnimNodeInstance>;
//     }

#include "animgraph/updatenode.h"

class CAnimNodeInstanceBase : public Reflection::Object, public CRefMT {
public:
    CAnimNodeInstanceBase(const CAnimUpdateNodeBase& node, CAnimUpdateContext& context);
    ~CAnimNodeInstanceBase() override;
    FIELDS(CAnimNodeInstanceBase)
    END_FIELDS

    // Answers are those of the last update.
    bool IsActive() const; // the update reached the node
    float GetWeight() const;
    bool IsWaning() const { return m_Node.IsBlendingOut(*m_pContext); }
    bool WasResetThisUpdate() const { return m_Node.WasResetThisUpdate(*m_pContext); }
    CPoseHandle GetPoseHandle() const; // invalid when the node wasn't reached
    CRootMotion GetMovement() const { return m_Node.GetCachedMovementInfo(*m_pContext); }
    virtual float GetCycle() const { return m_Node.GetCycle(*m_pContext); }
    CFootMotionState GetFootMotion(int foot) const; // invalid for a foot that the model doesn't have

    const CAnimUpdateNodeBase& m_Node;
    const CSmartPtr<CAnimUpdateContext> m_pContext;
};

struct AnimNodeInstanceKind {
    const ClassInfo& info;
    CSmartPtr<CAnimNodeInstanceBase> (*make)(const CAnimUpdateNodeBase& node, CAnimUpdateContext& context);
};
template <class T>
inline const AnimNodeInstanceKind kAnimNodeInstance{T::s_classInfo,
                                                    [](const CAnimUpdateNodeBase& node, CAnimUpdateContext& context) {
                                                        return CSmartPtr<CAnimNodeInstanceBase>(new T(node, context));
                                                    }};
