/*
 * Keeps a character's way in two rings, one of points ahead and one of places behind, and finds
 * positions and headings along it. Set merges a new list of points into the ring ahead and moves
 * passed ones to the trail. Sample asks FindNextPoint where to start, then walks from point to
 * point; GetPointOrTrail joins both rings under one index, from 0 up for points ahead and below 0
 * for the trail. The rings are changed through the context, which gets each write to a networked
 * field.
 */
#include "animgraph/movement/movementpath.h"

#include "animgraph/headings.h"
#include "animgraph/updatecontext.h"
#include "mathlib/splines.h"

CLASS(NetworkedPathPoint, void)
CLASS(CPathPointRing, void)
CLASS(MovementPath_t, void, .name = "Path")

// --- The points -----------------------------------------------------------------------------------------

// Both numbers may come from another machine.
int CPathPointRing::Count() const { return std::clamp<int>(m_count, 0, kMaxCount); }
// Unsigned arithmetic keeps the slot within 0 to 14 even for a bad start index. From start 13,
// index 4 is slot 17 % 15 = 2.
int CPathPointRing::GetSlot(int index) const {
    return int((uint32_t(m_startIndex) % kMaxCount + uint32_t(index)) % kMaxCount);
}
PathPoint CPathPointRing::operator[](int index) const {
    const NetworkedPathPoint& point = m_points[GetSlot(index)];
    return {point.m_vPosition, point.m_flRadius};
}

void CPathPointRing::PushBack(CAnimUpdateContext& context, const PathPoint& point) {
    if (Count() == kMaxCount) PopFront(context);
    // The count has to grow first, because SetLast writes to the slot of number Count() - 1.
    context.Set(m_count, Count() + 1);
    SetLast(context, point);
}
// Moves the start and leaves the points in place. The ring must not be empty; both callers make
// sure of that.
void CPathPointRing::PopFront(CAnimUpdateContext& context) {
    context.Set(m_startIndex, GetSlot(1));
    context.Set(m_count, Count() - 1);
}
void CPathPointRing::SetLast(CAnimUpdateContext& context, const PathPoint& point) {
    NetworkedPathPoint& last = m_points[GetSlot(Count() - 1)];
    context.Set(last.m_vPosition, point.position);
    context.Set(last.m_flRadius, point.radius);
}
// Drops the newest points. The start stays, so those that remain keep their numbers; `count` must
// not exceed Count().
void CPathPointRing::Truncate(CAnimUpdateContext& context, int count) { context.Set(m_count, count); }

void CPathPointRing::AddNetVars(CAnimInstanceDataBuilder& builder, CAnimInstanceRecord<CPathPointRing> record) {
    const uint32_t first = PartOf(record, &CPathPointRing::m_points).m_nOffset;
    for (uint32_t i = 0; i < kMaxCount; ++i) {
        // All fifteen slots are registered, used or not, because the ring may start at any of
        // them.
        const CAnimInstanceRecord<NetworkedPathPoint> point{first + i * uint32_t(sizeof(NetworkedPathPoint))};
        builder.AddNetVar(point, &NetworkedPathPoint::m_vPosition, "AnimPathData:Pos");
        builder.AddNetVar(point, &NetworkedPathPoint::m_flRadius, "AnimPathData:BoundaryRadius");
    }
    builder.AddNetVar(record, &CPathPointRing::m_startIndex, "AnimPathData:m_startIndex");
    builder.AddNetVar(record, &CPathPointRing::m_count, "AnimPathData:m_count");
}

// --- Along the way --------------------------------------------------------------------------------------

Vector MovementPath_t::GetPointOrTrail(int index) const {
    const int trail = m_trail.Count();
    if (index >= 0 && !IsEmpty()) return m_ahead[std::min(index, m_ahead.Count() - 1)].position;
    // With four places on the trail, -1 gives number 3, the newest, and -9 is clamped to number 0.
    if (trail > 0) return m_trail[std::clamp(trail + index, 0, trail - 1)].position;
    return IsEmpty() ? Vector() : m_ahead.First();
}

// Behind such a corner, the way leads back beside the piece to it. Who is still on that one hasn't passed the corner.
static bool IsBeforeSharpCorner(const Vector& position, const Vector& start, const Vector& corner, const Vector& next) {
    Vector direction = corner - start;
    const float length = VectorNormalize(direction), along = DotProduct(position - start, direction);
    // A turn of up to 90 degrees isn't sharp. With a start at (0, 0), a corner at (100, 0) and the
    // next point at (50, 5), a character at (60, 3) is 60 along and 3 beside, so it is still
    // before the corner.
    if (DotProduct(next - corner, direction) >= 0 || along < 0 || along >= length) return false;
    constexpr float kBeside = 10;
    return (start + direction * along - position).Length() < kBeside;
}

int MovementPath_t::FindNextPoint(const Vector& position, bool flat) const {
    const Vector axes(1, 1, flat ? 0.0f : 1.0f);
    const Vector from = position * axes;
    if (m_ahead.Count() > 1 && !m_trail.IsEmpty() &&
        IsBeforeSharpCorner(from, m_trail.Last() * axes, m_ahead[0].position * axes, m_ahead[1].position * axes))
        return 0;
    int next = 0;
    for (int i = 1; i < m_ahead.Count(); ++i) {
        const Vector start = m_ahead[i - 1].position * axes, end = m_ahead[i].position * axes;
        Vector direction = end - start;
        const float length = VectorNormalize(direction);
        const bool isBeyond = DotProduct(from - start, direction) >= length;
        // Between the ends of a piece they lie in opposite directions, and the product is
        // negative. For a piece from (0, 0) to (100, 0), a position at (50, 20) goes on to the
        // end, while (-10, 0) returns the start.
        if (!isBeyond && DotProduct(VectorNormalized(end - from), VectorNormalized(start - from)) > -4e-8f)
            return i - 1; // still in front of this piece
        next = i;
    }
    return next;
}

// The way from one point to another; along the ground it is as long as in space.
static Vector GetPiece(const Vector& from, const Vector& to, bool flat) {
    const Vector piece = to - from;
    // A piece of (30, 0, 40) becomes (50, 0, 0), so a distance means the same with and without
    // heights.
    return flat ? VectorNormalized(Vector(piece.x, piece.y, 0)) * piece.Length() : piece;
}

// Far points would bend the curve too much.
static Vector PullNear(const Vector& point, const Vector& neighbour) {
    constexpr float kFarthest = 60;
    Vector offset = point - neighbour;
    const float length = VectorNormalize(offset);
    return neighbour + offset * std::min(length, kFarthest);
}

PositionAndYaw_t MovementPath_t::Sample(const Vector& position, float yaw, float distance, bool flat) const {
    const int step = distance >= 0 ? 1 : -1;
    // Going back starts one point earlier: if the next point is 0, the first target is -1, the
    // newest of the trail.
    int next = FindNextPoint(position, flat) - (step < 0);
    if (next == 0 && m_ahead.Count() == 1 && !m_trail.IsEmpty()) {
        const Vector goal = GetGoal();
        Vector fromGoal = position - goal;
        constexpr float kArrived = 0.2f;
        // At the goal, or past it as seen from the trail, the character stays there and keeps its
        // yaw instead of turning round.
        if (VectorNormalize(fromGoal) <= kArrived || DotProduct(fromGoal, m_trail.Last() - goal) <= 0)
            return {goal, yaw};
    }

    Vector place = position;
    float left = std::abs(distance);
    // Ends after the goal or the oldest place of the trail, so a longer distance gives that end.
    for (; next < m_ahead.Count() && -next <= m_trail.Count(); next += step) {
        const Vector piece = GetPiece(place, GetPointOrTrail(next), flat);
        const float length = piece.Length();
        // A piece without length has no heading, and the division below would be by 0.
        if (length == 0) continue;
        yaw = YawNearReference(GetHeading(piece), yaw);
        if (left > length) {
            place += piece;
            left -= length;
            continue;
        }
        place += piece * (left / length);
        // Only pieces between two points ahead get a curved heading; elsewhere that of the
        // straight piece stays.
        if (next <= 0 || m_ahead.Count() + m_trail.Count() <= 2) break;
        const Vector end = GetPointOrTrail(next), start = PullNear(GetPointOrTrail(next - 1), end);
        const Vector before = PullNear(GetPointOrTrail(next - 2), start),
                     after = PullNear(GetPointOrTrail(next + 1), end);
        // `start` may have been pulled to 60 from the end while 90 are left; the larger length
        // keeps the spline's fraction at 1 or below.
        const float longest = std::max((end - start).Length(), left);
        Vector tangent;
        CatmullRomSplineTangent(before, start, end, after, longest > 0 ? left / longest : 0, tangent);
        if (tangent.LengthSqr() > 0.001f) yaw = YawNearReference(GetHeading(tangent), yaw);
        break;
    }
    return {place, yaw};
}

// --- Another way ----------------------------------------------------------------------------------------

static bool AreEqual(const Vector& a, const Vector& b) {
    const Vector distance = a - b;
    return std::abs(distance.x) <= 0.001f && std::abs(distance.y) <= 0.001f && std::abs(distance.z) <= 0.001f;
}

// Not those that were left out to cut a corner.
static bool LiesBetween(const Vector& point, const Vector& start, const Vector& end) {
    constexpr float kTolerance = 2.5f;
    Vector direction = end - start;
    const float length = VectorNormalize(direction), along = DotProduct(point - start, direction);
    return along >= 0 && along <= length + kTolerance;
}

void MovementPath_t::Set(CAnimUpdateContext& context, std::span<const PathPoint> points, const PathPoint& character) {
    if (points.empty()) {
        ClearWithTrail(context);
        return;
    }
    constexpr float kSameGoal = 2;
    const Vector toGoal = points.back().position - GetGoal();
    // Heights don't count here. With another goal the old points go, but the trail stays.
    if (std::abs(toGoal.x) > kSameGoal || std::abs(toGoal.y) > kSameGoal) Clear(context);
    const Vector& start = points.front().position;
    while (!IsEmpty() && !AreEqual(m_ahead.First(), start)) {
        if (!m_trail.IsEmpty() && LiesBetween(m_ahead.First(), m_trail.Last(), start))
            m_trail.PushBack(context, m_ahead[0]);
        m_ahead.PopFront(context);
    }

    int common = 0;
    while (common < m_ahead.Count() && common < int(points.size()) &&
           AreEqual(m_ahead[common].position, points[common].position))
        ++common;
    // From A, B, C to A, B, D, two points are common: C is cut off and D added, while A and B
    // aren't written again.
    m_ahead.Truncate(context, common);
    for (size_t i = common; i < std::min(points.size(), size_t(CPathPointRing::kMaxCount)); ++i)
        m_ahead.PushBack(context, points[i]);
    // Of 20 points, the loop leaves 0 to 14 in the ring; this replaces number 14 with 19, the
    // goal.
    if (common < int(points.size())) m_ahead.SetLast(context, points.back());

    constexpr float kStride = 40; // between two places on the trail
    // An empty trail gets a place at once, so there is a start for the piece to the first point.
    if (m_trail.IsEmpty() || (m_trail.Last() - character.position).Length() >= kStride)
        m_trail.PushBack(context, character);
}

float MovementPath_t::GetLengthFrom(Vector position) const {
    float length = 0;
    // `position` moves along as the start of each piece: from (0, 0) through (30, 0) to (30, 40)
    // it is 30 + 40 = 70.
    for (int i = 0; i < m_ahead.Count(); ++i) {
        const Vector next = m_ahead[i].position;
        length += (next - position).Length();
        position = next;
    }
    return length;
}

void MovementPath_t::ClearWithTrail(CAnimUpdateContext& context) {
    Clear(context);
    m_trail.Truncate(context, 0);
}
