#pragma once
// How a character moves and what it looks at things with, as model documents set it and animation graphs read it.

#include "schemalib/decl.h"

struct ModelLookAtBone_t {
    FIELDS(ModelLookAtBone_t)
    FIELD(CUtlString, m_Name, {}, .key = "name")
    FIELD(float, m_flWeight, 0, .key = "weight")
    END_FIELDS
};

// Bones that turn towards what the character looks at.
struct ModelLookAtChain_t {
    FIELDS(ModelLookAtChain_t)
    FIELD(CUtlString, m_Name, {}, .key = "name")
    FIELD(CUtlVector<ModelLookAtBone_t>, m_Bones, {}, .key = "bones")
    END_FIELDS
};

struct ModelMovementSpeed_t {
    FIELDS(ModelMovementSpeed_t)
    FIELD(CUtlString, m_Name, {}, .key = "name")
    FIELD(float, m_flSpeed, 100, .key = "speed")
    END_FIELDS

    void LoadSpeed(CKV3TransferLoadContext& context); // 0 when it is missing
};

struct ModelMovementSettings_t {
    FIELDS(ModelMovementSettings_t)
    FIELD(CUtlString, m_Name, {}, .key = "name")
    FIELD(CUtlVector<ModelMovementSpeed_t>, m_Speeds, {}, .key = "speeds")
    FIELD(float, m_flRunSpeed, 150, .key = "runspeed")
    FIELD(float, m_flWalkSpeed, 75, .key = "walkspeed")
    FIELD(float, m_flMaxSpringTension, 100, .key = "maxSpringTension")
    FIELD(float, m_flSpringConstant, 10, .key = "springConstant")
    FIELD(bool, m_bUseSmoothPaths, true, .key = "useSmoothPaths")
    FIELD(bool, m_bUseMotionDamping, false, .key = "useMotionDamping")
    FIELD(float, m_flSharpStartAngle, 180, .key = "sharpStartAngle")
    END_FIELDS
};
