#pragma once
// How an update moves the character.

#include "mathlib/positionandyaw.h"
#include "schemalib/decl.h"

FLOATS_TYPE(PositionAndYaw_t, 4)

struct CRootMotion {
    FIELDS(CRootMotion)
    FIELD(PositionAndYaw_t, m_deltaTransform) // of this update
    FIELD(Vector, m_vVelocityMS)              // in model space
    END_FIELDS

    bool operator==(const CRootMotion&) const = default;
    // This motion and then the other, which begins where this one ends.
    CRootMotion Then(const CRootMotion& next) const {
        return {ConcatPositionYaw(m_deltaTransform, next.m_deltaTransform),
                m_vVelocityMS + m_deltaTransform.RotateVector(next.m_vVelocityMS)};
    }
};

// Component by component.
inline CRootMotion operator+(const CRootMotion& a, const CRootMotion& b) {
    return {a.m_deltaTransform + b.m_deltaTransform, a.m_vVelocityMS + b.m_vVelocityMS};
}
inline CRootMotion operator-(const CRootMotion& a, const CRootMotion& b) {
    return {a.m_deltaTransform - b.m_deltaTransform, a.m_vVelocityMS - b.m_vVelocityMS};
}
inline CRootMotion operator*(const CRootMotion& a, float s) { return {a.m_deltaTransform * s, a.m_vVelocityMS * s}; }
inline CRootMotion& operator+=(CRootMotion& a, const CRootMotion& b) { return a = a + b; }
inline CRootMotion& operator-=(CRootMotion& a, const CRootMotion& b) { return a = a - b; }
inline CRootMotion& operator*=(CRootMotion& a, float s) { return a = a * s; }
