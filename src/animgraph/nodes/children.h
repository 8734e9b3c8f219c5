#pragma once
// What nodes ask their children for, and how they put the answers together. A missing child answers with nothing.

#include "animgraph/updatecontext.h"

inline CPoseHandle GetPoseOf(const CAnimUpdateNodeRef& child, CAnimUpdateContext& context) {
    return child ? child->GetPoseHandle(context) : CPoseHandle();
}
inline CRootMotion GetMovementOf(const CAnimUpdateNodeRef& child, CAnimUpdateContext& context) {
    return child ? child->GetCachedMovementInfo(context) : CRootMotion();
}
inline CFootMotionArray GetFeetOf(const CAnimUpdateNodeRef& child, CAnimUpdateContext& context,
                                  const PositionAndYaw_t& root, int footCount) {
    CFootMotionArray feet(footCount);
    if (child) child->GetCachedFootMotion(context, root, feet);
    return feet;
}

// The mean of weighted motions.
class CMotionBlend {
public:
    void Add(const CRootMotion& motion, float weight) {
        m_Sum += motion * weight;
        m_flLength += motion.m_deltaTransform.Position().Length() * weight;
    }
    void Add(const PositionAndYaw_t& motion, float weight) { Add(CRootMotion{motion, {}}, weight); }

    const CRootMotion& GetMean() const { return m_Sum; }
    // As long as the motions are on average, also when they go in different directions.
    CRootMotion GetMeanOfFullLength() const;

private:
    CRootMotion m_Sum;
    float m_flLength = 0;
};

// The mean of weighted durations. What has none, like a single frame, doesn't count.
class CMeanDuration {
public:
    void Add(float duration, float weight) {
        if (!(duration > 0) || !(weight > 0)) return;
        m_flSum += duration * weight;
        m_flWeight += weight;
    }
    float Get() const { return m_flWeight > 0 ? m_flSum / m_flWeight : 0; }

private:
    float m_flSum = 0, m_flWeight = 0;
};

// Each foot from the first (weight 0) to the other (weight 1).
enum class FootBlend { Linear, Cyclic };
void BlendFeet(CFootMotionArray& feet, const CFootMotionArray& others, float weight, FootBlend blend);
// When the foot steps, but not where.
void CopyFootTiming(CFootMotionState& to, const CFootMotionState& from);

// Those of a node that adds or subtracts the poses of two children. `combine` does so with a foot of each.
template <class Node>
CFootMotionArray CombineFeet(const Node& node, CAnimUpdateContext& context, const PositionAndYaw_t& root, int footCount,
                             void (*combine)(CFootMotionState& foot, const CFootMotionState& other)) {
    const bool usesChild2 = node.m_footMotionTiming == BinaryNodeChildOption::Child2;
    const CAnimUpdateNodeRef& first = usesChild2 && !node.m_bApplyToFootMotion ? node.m_pChild2 : node.m_pChild1;
    CFootMotionArray feet = GetFeetOf(first, context, root, footCount);
    if (!node.m_bApplyToFootMotion || !node.m_pChild2) return feet;
    const CFootMotionArray others = GetFeetOf(node.m_pChild2, context, root, footCount);
    for (int i = 0; i < footCount; ++i) {
        combine(feet[i], others[i]);
        if (usesChild2) CopyFootTiming(feet[i], others[i]);
    }
    return feet;
}

// The weight of what is blended in, from 0 to 1.
constexpr float SmoothStep(float t) { return t * t * (3 - 2 * t); }
// Gives that weight to the current child. The others share the rest, in the proportions that they have.
void CrossFade(std::span<float> weights, int current, float weight);
