#pragma once
// The pose of a tracked hand, on the bones that the model has for it.

#include "animgraph/handsettings.h"
#include "animgraph/poserecipe.h"

// What a model says of its hand, with the numbers of its bones. For the compiler of graphs.
SkeletalInputOpFixedSettings_t ResolveHandSettings(const CModel& model, const CVrSkeletalInputSettings& settings);

class CSkeletalInputPoseOperation final : public CPoseOperation {
public:
    FIELDS(CSkeletalInputPoseOperation)
    END_FIELDS
    explicit CSkeletalInputPoseOperation(const SkeletalInputOpFixedSettings_t& settings) : m_Settings(settings) {}
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override; // the bind pose without a hand

private:
    const SkeletalInputOpFixedSettings_t& m_Settings;
};

// Fingers that overlap: the one that matters less turns away. The middle finger matters most, the thumb least.
void SeparateFingers(const SkeletalInputOpFixedSettings_t& settings, CAnimPose& pose);
