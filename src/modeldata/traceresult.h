#pragma once
// What a ray through a map or a model has hit.

#include "mathlib/transform.h"
#include "modeldata/hitboxes.h"

// Stands for no hitbox where there has to be one: "invalid_hitbox" on "invalid_bone".
const CHitBox* GetInvalidHitBox();

struct TraceResult_t {
    const CHitBox* m_pHitBox = GetInvalidHitBox(); // never null
    CTransform m_Transform;                        // of what was hit
    Vector m_vStart, m_vEnd;                       // of the ray
    Vector m_vHitPosition, m_vHitNormal;
    float m_flFraction = 1; // of the way from start to end; 1: nothing was hit
};
