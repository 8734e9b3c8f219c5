#pragma once
// Simple shapes that follow the bones of a model, for shots and touches.

#include "mathlib/color.h"
#include "mathlib/decl_types.h"
#include "schemalib/decl.h"

struct CHitBox {
    FIELDS(CHitBox)
    FIELD(Vector, m_vMinBounds)
    FIELD(Vector, m_vMaxBounds)
    FIELD(CUtlString, m_name)
    FIELD(CUtlString, m_sSurfaceProperty)
    FIELD(CUtlString, m_sBoneName)
    FIELD(float, m_flShapeRadius)
    FIELD(uint32_t, m_nBoneNameHash) // the string token of the bone's name
    FIELD(int32_t, m_nGroupId)
    FIELD(Color, m_cRenderColor, Color(255, 255, 255, 255))
    FIELD(uint16_t, m_nHitBoxIndex) // its place in the set
    FIELD(uint8_t, m_nShapeType)
    FIELD(bool, m_bTranslationOnly) // it doesn't turn with the bone
    FIELD(bool, m_bVisible)
    FIELD(bool, m_bSelected)
    END_FIELDS
};

struct CHitBoxSet {
    FIELDS(CHitBoxSet)
    FIELD(CUtlString, m_name)
    FIELD(uint32_t, m_nNameHash)
    FIELD(CUtlVector<CHitBox>, m_HitBoxes)
    FIELD(CUtlString, m_SourceFilename)
    END_FIELDS
};

struct CHitBoxSetList {
    FIELDS(CHitBoxSetList)
    FIELD(CUtlVector<CHitBoxSet>, m_HitBoxSets)
    END_FIELDS
};
