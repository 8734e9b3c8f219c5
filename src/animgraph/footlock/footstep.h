#pragma once
// The steps of one foot over the ground.

#include "animgraph/movement/footmotion.h"
#include "animgraph/poses/footplacement.h"
#include "animgraph/updatecontext.h"
#include "mathlib/springs.h"

class CFootLockUpdateNode;
class IAnimationDebugRenderer;
struct AnimGraphTraceResult_t;
struct FootFixedSettings;
struct FootLockFootState_t;

// A number that follows a target without overshooting it.
struct DampedValue {
    FIELDS(DampedValue)
    FIELD(float, value)
    FIELD(float, target)
    FIELD(float, velocity)
    FIELD(float, strength, 5)
    END_FIELDS

    void Snap(float to) { value = target = to, velocity = 0; }
    float Update(float step) {
        SmoothDampToTarget(target, value, velocity, step, strength);
        return value;
    }
};

// A place in the world where a foot can stand.
struct FootPlacement {
    FIELDS(FootPlacement)
    FIELD(PositionAndYaw_t, root) // of the character that stands there
    FIELD(Vector, position)
    FIELD(Vector, normal, Vector(0, 0, 1)) // of the ground
    FIELD(float, yawOffset)                // of the foot, from the root
    END_FIELDS

    float GetYaw() const { return root.yaw + yawOffset; }
    Vector GetHeelToToe(float length) const; // along the ground
};
// On the ground below the foot, if there is any. `rotate` looks for it along the slope, `force` also where tracing is
// switched off.
bool TraceGround(CAnimUpdateContext& context, const FootFixedSettings& settings, FootPlacement& placement, bool rotate,
                 bool force);
Vector GetSlopeNormal(CAnimUpdateContext& context); // in the world
bool IsOtherPlace(const Vector& a, const Vector& b);
// `ground` is what the box has met on its way; null for nothing.
void DrawGroundTrace(IAnimationDebugRenderer& renderer, const Vector& from, const Vector& to, float radius,
                     const AnimGraphTraceResult_t* ground);

struct FootStep_t {
    FIELDS(FootStep_t)
    FIELD(FootPlacement, m_current)                              // where the animation would put the foot next
    FIELD(FootPlacement, m_lock)                                 // where it goes, or stands,
    FIELD(FootPlacement, m_previous)                             // and where it comes from
    FIELD(PositionAndYaw_t, m_root)                              // of the character in the last update
    FIELD(DampedValue, m_height)                                 // of the current placement, while the foot stands,
    FIELD(SmoothedDirection_t, m_normal, SmoothedDirection_t(5)) // and the ground there
    FIELD(Vector, m_vMidpoint)                                   // of the animated stride, seen from the root
    FIELD(Vector, m_vToStrideStart)
    FIELD(CFootTrajectory, m_step)      // how far the foot is
    FIELD(CFootTrajectory, m_nextStep)  // at the end of the frame
    FIELD(AnimMoment_t, m_flBlendStart) // the times of both
    FIELD(AnimMoment_t, m_flBlendEnd)
    FIELD(FootPhase, m_nPhase, FootPhase::Stance)
    FIELD(bool, m_bPlanted, true)
    FIELD(bool, m_bHold, true) // the foot stays where it is, whatever the animation does
    // What was seen when the lock changed, and fades.
    FIELD(Vector, m_vPositionOffset)
    FIELD(float, m_flYawOffset)
    FIELD(AnimMoment_t, m_flOffsetStart)
    END_FIELDS
};

class CFootStepper {
public:
    CFootStepper(const CFootLockUpdateNode& node, CAnimUpdateContext& context, int foot);

    // The foot of the child's animation after an update that brought the character to `root`.
    void Update(const PositionAndYaw_t& root, const CFootMotionState& animated, bool snap, bool reset);

    Vector GetPosition(const CFootTrajectory& step, const PositionAndYaw_t& root) const {
        return GetPosition(step, root, m_Foot.m_previous, m_Foot.m_lock);
    }
    // As if the foot went from one of these places to the other.
    Vector GetPosition(CFootTrajectory step, const PositionAndYaw_t& root, const FootPlacement& from,
                       const FootPlacement& to) const;
    CFootTrajectory GetInterpolatedStep() const; // now, between the last two updates
    void DrawFootBases() const;                  // where the foot comes from, and where it goes

private:
    struct Seen { // the foot, before its lock changes
        Vector position;
        float yaw, progress;
    };
    Seen GetSeen() const;
    float GetFade() const;
    float GetArcHeight(const FootPlacement& start, const FootPlacement& end) const;
    float GetYaw(const CFootTrajectory& step) const;
    Vector GetNormal(const CFootTrajectory& step) const;
    Vector GetHeelToToe(const CFootTrajectory& step, const PositionAndYaw_t& root) const;

    CFootMotionState StayInStride(CFootMotionState animated) const;
    void FindGroundAhead(FootPlacement& next) const;
    void FollowAnimation(const CFootMotionState& animated, bool isGroundKnown = true);
    void FollowGround(float rootRise, const CFootMotionState& animated);
    void CarryAlong();
    void Snap(const CFootMotionState& animated, bool reset);
    void Land(const CFootMotionState& animated);
    void PlantInPlace(const CFootMotionState& animated);
    void TakeNewLock(const CFootMotionState& animated);
    void Advance(const CFootMotionState& animated);
    void StandOn(const FootPlacement& placement);
    void BeginAt(float yaw, const CFootMotionState& animated);
    void FadeFrom(const Vector& position, float yaw, const CFootTrajectory& step);
    void AlignRoots(const CFootMotionState& animated);
    void CopyStride(const CFootMotionState& animated);
    void SnapSprings();
    void DrawDebug() const;

    const CFootLockUpdateNode& m_Node;
    CAnimUpdateContext& m_Context;
    const FootFixedSettings& m_Settings;
    FootStep_t& m_Foot;
    FootLockFootState_t& m_Shown;
    PositionAndYaw_t m_Root;
};
