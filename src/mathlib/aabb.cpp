/*
 * Tests, scales and grows boxes through their two corners. The comparisons are put so that a
 * coordinate that is not a number makes each test answer false. AddBox is the step by which a box
 * grows, and AddPoint goes through it too.
 */
#include "mathlib/aabb.h"

#include <cmath>

CLASS(AABB_t, void, .missingMembersAreNull = true)

bool AABB_t::IsValid() const {
    return m_vMaxBounds.x >= m_vMinBounds.x && m_vMaxBounds.y >= m_vMinBounds.y && m_vMaxBounds.z >= m_vMinBounds.z;
}

bool AABB_t::IsEqualWithinTolerance(const AABB_t& other, float tolerance) const {
    for (int i = 0; i < 3; ++i) {
        // Equal infinite bounds fail as well, as their difference is not a number.
        if (!(std::abs(m_vMinBounds[i] - other.m_vMinBounds[i]) <= tolerance)) return false;
        if (!(std::abs(m_vMaxBounds[i] - other.m_vMaxBounds[i]) <= tolerance)) return false;
    }
    return true;
}

bool AABB_t::ContainsPoint(const Vector& p) const {
    for (int i = 0; i < 3; ++i)
        if (!(m_vMinBounds[i] <= p[i] && p[i] <= m_vMaxBounds[i])) return false;
    return true;
}

bool AABB_t::IntersectsBox(const Vector& mins, const Vector& maxs) const {
    for (int i = 0; i < 3; ++i)
        if (!(maxs[i] > m_vMinBounds[i] && mins[i] < m_vMaxBounds[i])) return false;
    return true;
}

void AABB_t::Scale(const Vector& scale) {
    // A negative factor leaves the bounds in the wrong order: 1 to 2 times -1 becomes -1 to -2.
    // ScaleOrMirrorBox swaps them back.
    m_vMinBounds *= scale;
    m_vMaxBounds *= scale;
}

// The order of the arguments counts: what is not a number becomes the minimum and leaves the maximum.
void AABB_t::AddBox(const Vector& mins, const Vector& maxs) {
    m_vMinBounds = VectorMin(mins, m_vMinBounds);
    m_vMaxBounds = VectorMax(m_vMaxBounds, maxs);
}
