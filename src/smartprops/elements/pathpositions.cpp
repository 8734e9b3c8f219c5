/*
 * Turns a Bezier path into transforms, either at a regular spacing or at its nodes. For the
 * spacing, the path is sampled in steps of a tenth of it, moved sideways if wanted, and thinned to
 * places that lie the spacing apart in a straight line. Frames are then computed from those
 * places, which keep their path parameters. Samples go through pathTransform as soon as they are
 * taken, so offsets and spacing apply in the space it leads to.
 */
#include "smartprops/elements/pathpositions.h"

#include "mathlib/bezierpath.h"
#include "mathlib/ray.h"
#include "smartprops/frames.h"

#include <limits>

namespace {

constexpr float kEpsilon = std::numeric_limits<float>::epsilon();
constexpr int kMostSamples = 1 << 20; // a path is followed no further than this

// Points of the path with how far along it they lie.
struct Walk {
    std::vector<Vector> points;
    std::vector<float> parameters;

    // Fills both lists together, since they are read by the same index.
    void Add(const Vector& point, float parameter) {
        points.push_back(point);
        parameters.push_back(parameter);
    }
};

struct Frames {
    std::vector<Vector> ups, forwards;
    Frames(const std::vector<Vector>& points, const Vector& up) : ups(points.size()), forwards(points.size()) {
        // Writes through bare pointers, so both lists must have their full size by now.
        ComputePathFrames(up, points, ups.data(), forwards.data());
    }
};

CTransform MakeTransform(const Vector& position, const Vector& forward, const Vector& up,
                         const PathSampling_t& sampling) {
    if (!sampling.isUpFixed) return TransformFromBasis(forward, CrossProduct(up, forward), up, position);
    // With a fixed up, forward gives way instead, so a child on a slope stays upright.
    const Vector level = MakePerpendicular(forward, sampling.up);
    return TransformFromBasis(level, CrossProduct(sampling.up, level), sampling.up, position);
}

float GetStep(const PathSampling_t& sampling) { return 0.1f * sampling.spacing; }

Walk WalkPath(const CBezierPath& path, const PathSampling_t& sampling) {
    const int count = CountPathSamples(path, sampling);
    const float step = GetStep(sampling) / path.TotalLength();
    Walk walk;
    for (int i = 0; i < count; ++i) {
        // A path shorter than one step has just 2 samples, both at its start. Otherwise parameters
        // that overshoot are clamped to the end.
        const float parameter = count > 2 ? std::min(float(i) * step, 1.0f) : 0;
        Vector position;
        path.Evaluate(parameter, &position, nullptr);
        walk.Add(sampling.pathTransform.TransformPoint(position), parameter);
    }
    return walk;
}

void MoveSideways(Walk& walk, const PathSampling_t& sampling) {
    // Taken before any point moves, so that the offsets follow the original line.
    const Frames frames(walk.points, sampling.up);
    for (size_t i = 0; i < walk.points.size(); ++i) {
        const Vector up = sampling.isUpFixed ? sampling.up : frames.ups[i];
        const Vector forward =
            sampling.isUpFixed ? MakePerpendicular(frames.forwards[i], sampling.up) : frames.forwards[i];
        // The same side axis as in MakeTransform. Parameters stay those of the unmoved path.
        walk.points[i] += CrossProduct(up, forward) * sampling.sideOffset.x + up * sampling.sideOffset.y;
    }
}

// Adds the place at a distance from the start to `places`, and returns the point of the walk before it.
size_t FindStart(const Walk& walk, float distance, Walk& places) {
    float walked = 0;
    for (size_t i = 1; i < walk.points.size() && distance > 0; ++i) {
        const float step = (walk.points[i] - walk.points[i - 1]).Length();
        if (distance > walked + step) {
            walked += step;
            continue;
        }
        // With points 2 apart and a distance of 5, two steps are walked, part is 0.5 in the third,
        // and 2 is returned.
        const float part = step > 0 ? std::clamp((distance - walked) / step, 0.0f, 1.0f) : 0;
        places.Add(VectorLerp(walk.points[i - 1], walk.points[i], part),
                   std::lerp(walk.parameters[i - 1], walk.parameters[i], part));
        return i - 1;
    }
    places.Add(walk.points[0], 0); // also when the path is shorter
    return 0;
}

Walk PlaceAtSpacing(const Walk& walk, const PathSampling_t& sampling) {
    auto flatten = [&](const Vector& v) {
        // Drops the part along up, so climbs don't count as spacing. This needs an up of length 1.
        return sampling.isSpacingLevel ? v - sampling.up * DotProduct(v, sampling.up) : v;
    };
    Walk places;
    const size_t start = FindStart(walk, sampling.startOffset, places);
    for (size_t i = start + 1; i < walk.points.size(); ++i) {
        const Vector last = flatten(places.points.back()), point = flatten(walk.points[i]);
        const float distance = (point - last).LengthSqr(), wanted = sampling.spacing * sampling.spacing;
        // Wherever the path stands, rounding takes no place at its very end.
        const bool isJustAtEnd = distance < wanted && i + 1 == walk.points.size() && distance > 0.9998f * wanted;
        // The 0.9998 applies to squares: with a spacing of 20, the end counts from about 19.998.
        if (distance < wanted && !isJustAtEnd) continue;
        // Back to where the spacing was reached.
        float enter, leave;
        // The segment runs backwards from the new point. With the last place at 0, samples at 19.5
        // and 21.5 and a spacing of 20, enter is 0.75, which leads back to 20.
        if (isJustAtEnd)
            enter = 0;
        else if (!IntersectSegmentWithSphere(
                     point, flatten(walk.points[i - 1]) - point, last, sampling.spacing, enter, leave))
            enter = 1; // rounding hides it where the step begins
        // The share is applied to the unflattened points, so places keep their height under level
        // spacing.
        places.Add(VectorLerp(walk.points[i], walk.points[i - 1], enter),
                   std::lerp(walk.parameters[i], walk.parameters[i - 1], enter));
    }
    return places;
}

} // namespace

int CountPathSamples(const CBezierPath& path, const PathSampling_t& sampling) {
    // Negated comparisons refuse NaN as well.
    if (!(sampling.spacing > kEpsilon) || !(path.TotalLength() > kEpsilon)) return 0;
    const float steps = path.TotalLength() / GetStep(sampling);
    // Compared as float first, since a huge count would not fit an int. Length 101 with spacing 20
    // has 50.5 steps and gets 52 samples: the start, 50 whole steps and the end.
    return (steps < float(kMostSamples) ? int(steps) : kMostSamples) + 2;
}

std::vector<PathPlacement_t> SamplePathPositions(const CBezierPath& path, const PathSampling_t& sampling) {
    if (!CountPathSamples(path, sampling)) return {};
    Walk walk = WalkPath(path, sampling);
    // Comes before the spacing, so that the spacing holds on the moved line.
    if (sampling.sideOffset != Vector2D()) MoveSideways(walk, sampling);
    const Walk places = PlaceAtSpacing(walk, sampling);

    Frames frames(places.points, sampling.up);
    // A single place has no neighbour to give it a direction, so it takes the given up and a
    // forward made from that alone.
    if (places.points.size() == 1) {
        frames.ups[0] = sampling.up;
        frames.forwards[0] = MakePerpendicular({}, sampling.up);
    }
    // The last place has no next one to face, but the path goes on.
    Vector tangent;
    path.Evaluate(places.parameters.back(), nullptr, &tangent);
    frames.ups.back() =
        MakePerpendicular(frames.ups.back(), QuaternionRotate(sampling.pathTransform.orientation, tangent));

    std::vector<PathPlacement_t> placements;
    for (size_t i = 0; i < places.points.size(); ++i)
        placements.push_back(
            {MakeTransform(places.points[i], frames.forwards[i], frames.ups[i], sampling), places.parameters[i]});
    return placements;
}

// Gives one placement per node; spacing, start offset and side offset play no part.
std::vector<PathPlacement_t> GetPathNodePositions(const CBezierPath& path, const PathSampling_t& sampling) {
    std::vector<PathPlacement_t> placements;
    for (int i = 0; i < path.Nodes().Count(); ++i) {
        const BezierPathNode_t& node = path.Nodes()[i];
        const bool isLast = i + 1 == path.Nodes().Count();
        // The last node has no curve ahead, so it faces against its in-tangent: (-5, 0, 0) gives a
        // forward of (1, 0, 0) before the rotation.
        const Vector forward = QuaternionRotate(sampling.pathTransform.orientation,
                                                VectorNormalized(isLast ? -node.inTangent : node.outTangent));
        placements.push_back({MakeTransform(sampling.pathTransform.TransformPoint(node.position),
                                            forward,
                                            MakePerpendicular(sampling.up, forward),
                                            sampling),
                              path.Distances()[i]});
    }
    return placements;
}
