#pragma once
// How the skeletal input of a VR hand moves the hand of a model. Angles are in degrees; vectors are in the bone's own
// space.

#include "mathlib/decl_types.h"
#include "schemalib/decl.h"

#define VR_HANDS(ROW) ROW(AnimVRHand_Left, 0, "Left Hand") ROW(AnimVRHand_Right, 1, "Right Hand")
ENUM(AnimVRHand_t, int32_t, VR_HANDS)

#define VR_FINGERS(ROW)                                                                                                \
    ROW(AnimVrFinger_Thumb, 0, "Thumb")                                                                                \
    ROW(AnimVrFinger_Index, 1, "Index")                                                                                \
    ROW(AnimVrFinger_Middle, 2, "Middle")                                                                              \
    ROW(AnimVrFinger_Ring, 3, "Ring")                                                                                  \
    ROW(AnimVrFinger_Pinky, 4, "Pinky")
ENUM(AnimVRFinger_t, int32_t, VR_FINGERS)

// A finger of the input that moves a finger of the model.
struct CFingerSource {
    FIELDS(CFingerSource)
    FIELD(AnimVRFinger_t, m_nFingerIndex)
    FIELD(float, m_flFingerWeight, 1)
    END_FIELDS
};

// It collides as a capsule.
struct CFingerBone {
    FIELDS(CFingerBone)
    FIELD(CUtlString, m_boneName)
    FIELD(Vector, m_hingeAxis, Vector(0, 1, 0))
    FIELD(Vector, m_vCapsulePos1)
    FIELD(Vector, m_vCapsulePos2, Vector(1, 0, 0))
    FIELD(float, m_flMinAngle, -180)
    FIELD(float, m_flMaxAngle, 180)
    FIELD(float, m_flRadius, 0.5f)
    END_FIELDS
};

struct CFingerChain {
    FIELDS(CFingerChain)
    FIELD(CUtlVector<CFingerSource>, m_targets)
    FIELD(CUtlVector<CFingerBone>, m_bones)
    FIELD(CUtlString, m_name)
    FIELD(CUtlString, m_tipParentBoneName)
    FIELD(Vector, m_vTipOffset)
    FIELD(CUtlString, m_metacarpalBoneName)
    FIELD(Vector, m_vSplayHingeAxis, Vector(0, 0, 1))
    FIELD(float, m_flSplayMinAngle, -180)
    FIELD(float, m_flSplayMaxAngle, 180)
    FIELD(float, m_flFingerScaleRatio, 1)
    END_FIELDS
};

struct CWristBone {
    FIELDS(CWristBone)
    FIELD(CUtlString, m_name)
    FIELD(Vector, m_vForwardLS, Vector(0, 1, 0))
    FIELD(Vector, m_vUpLS, Vector(0, 0, 1))
    FIELD(Vector, m_vOffset)
    END_FIELDS
};

// Models hold one of these as "SkeletalInputSettings" of their data.
struct CVrSkeletalInputSettings {
    FIELDS(CVrSkeletalInputSettings)
    FIELD(CUtlVector<CWristBone>, m_wristBones)
    FIELD(CUtlVector<CFingerChain>, m_fingers)
    FIELD(CUtlString, m_name)
    FIELD(CUtlString, m_outerKnuckle1)
    FIELD(CUtlString, m_outerKnuckle2)
    FIELD(AnimVRHand_t, m_eHand)
    END_FIELDS
};
