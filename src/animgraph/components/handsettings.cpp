/*
 * Registers two hand-related enums and five finger, wrist and input-settings types with the schema
 * and holds no logic.
 */
#include "animgraph/handsettings.h"

#include "schemalib/hostenum.h"

ENUM_ROWS(AnimVRHandMotionRange_t, VR_HAND_MOTION_RANGES, IS_HOST_ENUM)
ENUM_ROWS(AnimVrBoneTransformSource_t, VR_BONE_TRANSFORM_SOURCES, IS_HOST_ENUM)
CLASS(FingerSource_t, void)
CLASS(FingerBone_t, void)
CLASS(FingerChain_t, void)
CLASS(WristBone_t, void)
CLASS(SkeletalInputOpFixedSettings_t, void)
