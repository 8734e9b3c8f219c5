#pragma once
// The way that a character is going to take, and the last places that it came by. All in the world.
//
// Everybody who moves a character reads it: motors, nodes that follow paths, motion matching.

#include "animgraph/icomponents.h"
#include "animgraph/savedgames/instancedata.h"

struct NetworkedPathPoint {
    FIELDS(NetworkedPathPoint)
    FIELD(CAnimNetVar<Vector>, m_vPosition)
    FIELD(CAnimNetVar<float>, m_flRadius, -1.0f)
    END_FIELDS
};

// The latest fifteen points. Number 0 is the oldest.
class CPathPointRing {
public:
    static constexpr int kMaxCount = 15;
    FIELDS(CPathPointRing)
    FIELD(NetworkedPathPoint[kMaxCount], m_points)
    FIELD(CAnimNetVar<int32_t>, m_startIndex)
    FIELD(CAnimNetVar<int32_t>, m_count)
    END_FIELDS

    int Count() const;
    bool IsEmpty() const { return Count() == 0; }
    PathPoint operator[](int index) const;
    Vector First() const { return (*this)[0].position; }
    Vector Last() const { return (*this)[Count() - 1].position; }

    void PushBack(CAnimUpdateContext& context, const PathPoint& point);
    void PopFront(CAnimUpdateContext& context);
    void SetLast(CAnimUpdateContext& context, const PathPoint& point);
    void Truncate(CAnimUpdateContext& context, int count);

    static void AddNetVars(CAnimInstanceDataBuilder& builder, CAnimInstanceRecord<CPathPointRing> record);

private:
    int GetSlot(int index) const;
};

struct MovementPath_t {
    FIELDS(MovementPath_t)
    FIELD(CPathPointRing, m_ahead) // the last point is the goal
    FIELD(CPathPointRing, m_trail)
    END_FIELDS

    bool IsEmpty() const { return m_ahead.IsEmpty(); }
    Vector GetGoal() const { return IsEmpty() ? Vector() : m_ahead.Last(); }
    float GetLengthFrom(Vector position) const; // to the goal, through all points; 0 without a path

    // The first point ahead of the position. `flat` ignores heights, here and below.
    int FindNextPoint(const Vector& position, bool flat = false) const;
    // The place that far along the way, and where it leads there. Negative distances go back on the trail.
    PositionAndYaw_t Sample(const Vector& position, float yaw, float distance, bool flat = false) const;
    Vector GetPositionAt(const Vector& position, float distance) const {
        return Sample(position, 0, distance).Position();
    }

    // A new way to about the same goal keeps what it has in common with the old one. The goal stays when there are too
    // many points.
    void Set(CAnimUpdateContext& context, std::span<const PathPoint> points, const PathPoint& character);
    void Clear(CAnimUpdateContext& context) { m_ahead.Truncate(context, 0); } // the trail stays
    void ClearWithTrail(CAnimUpdateContext& context);

private:
    Vector GetPointOrTrail(int index) const; // -1 is the newest of the trail; the ends go on for ever
};
