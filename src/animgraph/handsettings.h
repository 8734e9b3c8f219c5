/*
 * Plain settings data without behaviour, each type listing its fields for reflection. The settings
 * of one hand hold wrist bones and finger chains by value, and a chain holds its hinged bones
 * together with the weighted fingers it follows. Bones are named by number, so the data means
 * something only next to the skeleton it was made for.
 */
#pragma once
// How a tracked hand moves the hand of a character: the bones of its wrist and fingers, their hinges and limits.
// Angles are degrees; numbers of bones are -1 where there is none.

#include "modeldata/skeletalinput.h"

// The rows stand in a macro of their own so that one list can be expanded in several places, as
// ids.cpp does with POSE_TYPES.
#define VR_HAND_MOTION_RANGES(ROW) ROW(AnimVRHandMotionRange_Full, 0) ROW(AnimVRHandMotionRange_Holding, 1)
ENUM(AnimVRHandMotionRange_t, int32_t, VR_HAND_MOTION_RANGES)

#define VR_BONE_TRANSFORM_SOURCES(ROW)                                                                                 \
    ROW(AnimVrBoneTransformSource_MotionRange, 0) ROW(AnimVrBoneTransformSource_Unlimited, 1)
ENUM(AnimVrBoneTransformSource_t, int32_t, VR_BONE_TRANSFORM_SOURCES)

struct FingerSource_t {
    FIELDS(FingerSource_t)
    FIELD(AnimVRFinger_t, m_nFingerIndex)
    FIELD(float, m_flFingerWeight, 1)
    END_FIELDS
};

// The default limits span the full circle from -180 to 180, so a hinge bends freely until narrower
// ones are set.
struct FingerBone_t {
    FIELDS(FingerBone_t)
    FIELD(int32_t, m_boneIndex, -1)
    FIELD(Vector, m_hingeAxis, Vector(0, 1, 0))
    FIELD(Vector, m_vCapsulePos1)
    FIELD(Vector, m_vCapsulePos2, Vector(1, 0, 0))
    FIELD(float, m_flMinAngle, -180)
    FIELD(float, m_flMaxAngle, 180)
    FIELD(float, m_flRadius, 0.5f)
    END_FIELDS
};

// By default the splay hinge is Z while the bones bend about Y, so spreading and curling are at
// right angles and have separate limits.
struct FingerChain_t {
    FIELDS(FingerChain_t)
    FIELD(CUtlVector<FingerSource_t>, m_targets)
    FIELD(CUtlVector<FingerBone_t>, m_bones)
    FIELD(Vector, m_vTipOffset)
    FIELD(Vector, m_vSplayHingeAxis, Vector(0, 0, 1))
    FIELD(int32_t, m_tipParentBoneIndex, -1)
    FIELD(int32_t, m_metacarpalBoneIndex, -1)
    FIELD(float, m_flSplayMinAngle, -180)
    FIELD(float, m_flSplayMaxAngle, 180)
    FIELD(float, m_flFingerScaleRatio, 1)
    END_FIELDS
};

struct WristBone_t {
    FIELDS(WristBone_t)
    FIELD(CTransform, m_xOffsetTransformMS)
    FIELD(int32_t, m_boneIndex, -1)
    END_FIELDS
};

struct SkeletalInputOpFixedSettings_t {
    FIELDS(SkeletalInputOpFixedSettings_t)
    FIELD(CUtlVector<WristBone_t>, m_wristBones)
    FIELD(CUtlVector<FingerChain_t>, m_fingers)
    FIELD(int32_t, m_outerKnuckle1, -1)
    FIELD(int32_t, m_outerKnuckle2, -1)
    FIELD(AnimVRHand_t, m_eHand)
    FIELD(AnimVRHandMotionRange_t, m_eMotionRange)
    FIELD(AnimVrBoneTransformSource_t, m_eTransformSource)
    FIELD(bool, m_bEnableIK)
    FIELD(bool, m_bEnableCollision)
    END_FIELDS
};
