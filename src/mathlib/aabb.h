#pragma once
// Boxes whose sides follow the axes.

#include "mathlib/decl_types.h"
#include "mathlib/vector.h"
#include "schemalib/decl.h"

// Starts empty: turned inside out, so that it is no valid box and takes the size of whatever is added first.
struct AABB_t {
    FIELDS(AABB_t)
    FIELD(Vector, m_vMinBounds, Vector(99999, 99999, 99999))
    FIELD(Vector, m_vMaxBounds, Vector(-99999, -99999, -99999))
    END_FIELDS

    constexpr bool operator==(const AABB_t&) const = default;
    void Init(const Vector& mins, const Vector& maxs) { m_vMinBounds = mins, m_vMaxBounds = maxs; }
    void Clear() { *this = {}; }

    bool IsValid() const;
    bool IsEqualWithinTolerance(const AABB_t& other, float tolerance) const;
    bool ContainsPoint(const Vector& p) const;                        // its sides belong to it
    bool IntersectsBox(const Vector& mins, const Vector& maxs) const; // touching is not enough
    void GetCenter(Vector& out) const { out = (m_vMinBounds + m_vMaxBounds) * 0.5f; }

    void Scale(const Vector& scale);
    void AddPoint(const Vector& p) { AddBox(p, p); }
    void AddBox(const Vector& mins, const Vector& maxs);
    void AddBox(const AABB_t& other) { AddBox(other.m_vMinBounds, other.m_vMaxBounds); }
};
