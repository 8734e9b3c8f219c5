#pragma once
// The component that brings the fingers of a tracked hand into the graph.

#include "animgraph/component.h"
#include "animgraph/handsettings.h"

#include <optional>

// The game implements it. Fingers count from the thumb; splay i is between fingers i and i + 1.
class IVRInputSource {
public:
    virtual float GetFingerCurl(int finger) = 0;
    virtual float GetFingerSplay(int gap) = 0;
    // All bones of the tracked hand, relative to its root (modeldata/handskeleton.h), as far as the range lets them
    // move. False when no hand is tracked.
    virtual bool GetHandPose(std::optional<AnimVRHandMotionRange_t> /*range*/, std::span<CTransform> /*bones*/) {
        return false;
    }

protected:
    ~IVRInputSource() = default;
};

class CVRInputComponentUpdater : public CAnimComponentUpdater {
public:
    static constexpr int kFingers = 5, kGaps = 4;

    FIELDS(CVRInputComponentUpdater)
    FIELD(CAnimParamHandle, m_FingerCurl_Thumb)
    FIELD(CAnimParamHandle, m_FingerCurl_Index)
    FIELD(CAnimParamHandle, m_FingerCurl_Middle)
    FIELD(CAnimParamHandle, m_FingerCurl_Ring)
    FIELD(CAnimParamHandle, m_FingerCurl_Pinky)
    FIELD(CAnimParamHandle, m_FingerSplay_Thumb_Index)
    FIELD(CAnimParamHandle, m_FingerSplay_Index_Middle)
    FIELD(CAnimParamHandle, m_FingerSplay_Middle_Ring)
    FIELD(CAnimParamHandle, m_FingerSplay_Ring_Pinky)
    END_FIELDS

    CSmartPtr<CAnimComponentInstance> CreateInstance(CAnimUpdateContext& context) const override;
    void PreUpdate(CAnimUpdateContext& context) const override;
    bool GetFloatValue(CAnimUpdateContext& context, AnimValueSource source, float& value) const override;
    IVRInputSource*& GetSource(CAnimUpdateContext& context) const; // null: none is attached
};

class CVRInputComponentInstance final : public CAnimComponentInstance, public IVRInputComponentInstance {
public:
    CVRInputComponentInstance(const CVRInputComponentUpdater& updater, CAnimUpdateContext& context)
        : CAnimComponentInstance(updater, context) {}
    FIELDS(CVRInputComponentInstance)
    END_FIELDS

    // The source has to live until another one is set, or null.
    void SetVRInputSource(IVRInputSource* source) override { Updater().GetSource(*m_pContext) = source; }
    IVRInputSource* GetVRInputSource() const override { return Updater().GetSource(*m_pContext); }

private:
    const CVRInputComponentUpdater& Updater() const { return static_cast<const CVRInputComponentUpdater&>(m_Updater); }
};
