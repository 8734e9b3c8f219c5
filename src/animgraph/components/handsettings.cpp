#include "animgraph/handsettings.h"

ENUM_ROWS(AnimVRHandMotionRange_t, VR_HAND_MOTION_RANGES)
ENUM_ROWS(AnimVrBoneTransformSource_t, VR_BONE_TRANSFORM_SOURCES)
CLASS(FingerSource_t, void)
CLASS(FingerBone_t, void)
CLASS(FingerChain_t, void)
CLASS(WristBone_t, void)
CLASS(SkeletalInputOpFixedSettings_t, void)
