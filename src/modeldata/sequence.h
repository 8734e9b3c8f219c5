#pragma once
// The animations of a model, as graphs play them.

#include "mathlib/positionandyaw.h"
#include "modeldata/feet.h"
#include "morv0/keyvalues3.h"
#include "morv0/refcount.h"

#include <span>

class CAnimationBucket;
class CModel;

struct SequenceEvent_t {
    uint32_t m_nId = 0;
    uint32_t m_nFlags = 0;
    float m_flCycle = 0;
    KeyValues3 m_data{};
    CUtlString m_sName{};
    int m_nType = 0;
};

struct SequenceActivity_t {
    CUtlString m_sName; // "ACT_IDLE"
    float m_flWeight = 0;
};

// This class itself is the empty sequence, which models without animations have. Cycles run from 0 to 1.
class ISequence : public CRefMT {
public:
    virtual const char* GetName() const { return ""; }
    virtual bool IsLooping() const { return false; }
    virtual float GetDuration() const { return 0; } // seconds
    virtual int GetFrameCount() const { return 0; }
    virtual float GetFadeInTime() const { return 0; }
    virtual float GetFadeOutTime() const { return 0; }
    virtual bool IsHiddenFromPreview() const { return false; }

    // What the sequence shows, and then the modifiers that tell it from others that show the same.
    virtual std::span<const SequenceActivity_t> GetActivities() const { return {}; }
    // The number that the host has for the first of them. -1: there is none, or the host has no animation system.
    int GetActivity() const;

    // How the root moves from one cycle to another; beyond 1 the next loop begins.
    virtual PositionAndYaw_t GetMovement(float, float) const { return {}; }
    virtual Vector GetVelocity(float) const { return {}; }
    virtual std::span<const CFootMotion> GetFootMotions() const { return {}; } // a foot each
    virtual std::span<const SequenceEvent_t> GetEvents() const { return {}; }

    // Fills transforms relative to the parent bones, and morph weights. False when there is nothing to fill in.
    virtual bool Sample(const CModel&, float, std::span<CTransform>, std::span<float>) const { return false; }
    // Says what the pose at a cycle is made of (animgraph/bonesetup/bonesetup.h).
    virtual void Record(CAnimationBucket&, float, float) const {} // cycle, weight

private:
    static constexpr int kUnknown = -2;
    mutable int m_nActivity = kUnknown; // until somebody asks
};
