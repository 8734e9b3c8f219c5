/*
 * Records where parallel rays through a volume enter and leave the shapes put into it. AddShape
 * traces a shape along the rays of the grid and combines the result with what they already hold,
 * by union or by subtraction, so the order of the calls matters: a shape added after a subtraction
 * can fill the hole again. The combining functions work on one ray at a time and track how many
 * pieces they are inside of, which needs crossings sorted by t.
 */
#include "isosurface_rays.h"

#include "convars.h"
#include "raytrace/raytrace.h"

#include <algorithm>

// As many entries as exits: a ray that begins and ends outside.
static bool AreBalanced(int axis, const IsosurfaceCrossings& crossings) {
    int depth = 0;
    for (const IsosurfaceCrossing_t& crossing : crossings) depth += crossing.IsExit(axis) ? -1 : 1;
    return depth == 0;
}

// Entries are measured from the first one kept, exits from the latest, which takes the place of
// the one before. With a tolerance of 0.01, exits at 0.5, 0.508 and 0.516 become one at 0.516,
// while entries there leave 0.5 and 0.516.
void MergeCloseCrossings(int axis, float tolerance, IsosurfaceCrossings& crossings) {
    size_t kept = 0;
    for (const IsosurfaceCrossing_t& crossing : crossings) {
        bool isExit = crossing.IsExit(axis);
        if (kept == 0 || crossing.t - crossings[kept - 1].t > tolerance || isExit != crossings[kept - 1].IsExit(axis))
            crossings[kept++] = crossing;
        else if (isExit)
            crossings[kept - 1] = crossing;
    }
    crossings.resize(kept);
}

void RemoveInteriorCrossings(int axis, IsosurfaceCrossings& crossings) {
    if (!GetValueOrDefault(tolmer_isosurface_remove_interior) || !AreBalanced(axis, crossings)) return;

    // An outermost crossing is one that leads from or to the outside, seen from either end of the ray.
    std::vector<bool> isOuter(crossings.size());
    auto Visit = [&](size_t i, bool entersHere, int& depth) {
        // Entries at 0.1 and 0.3 with exits at 0.5 and 0.8 give depths 1, 2, 1, 0, so 0.1 and 0.8
        // are marked.
        if (entersHere ? depth++ == 0 : --depth == 0) isOuter[i] = true;
    };
    int depth = 0;
    for (size_t i = 0; i < crossings.size(); ++i) Visit(i, !crossings[i].IsExit(axis), depth);
    depth = 0;
    for (size_t i = crossings.size(); i-- > 0;) Visit(i, crossings[i].IsExit(axis), depth);

    size_t kept = 0;
    for (size_t i = 0; i < crossings.size(); ++i)
        if (isOuter[i]) crossings[kept++] = crossings[i];
    crossings.resize(kept);
}

IsosurfaceCrossings UniteCrossings(int axis, std::span<const IsosurfaceCrossing_t> solid,
                                   std::span<const IsosurfaceCrossing_t> added) {
    IsosurfaceCrossings united;
    // At equal t the crossings of the added shape come first. If it enters where the solid ends,
    // the depth stays above 0 and the shared wall goes. If it ends where the solid begins, both
    // crossings stay, but they fall into one cell, where FindSignChanges sees no change.
    std::ranges::merge(
        added, solid, std::back_inserter(united), {}, &IsosurfaceCrossing_t::t, &IsosurfaceCrossing_t::t);
    RemoveInteriorCrossings(axis, united);
    return united;
}

IsosurfaceCrossings SubtractCrossings(int axis, std::span<const IsosurfaceCrossing_t> solid,
                                      std::span<const IsosurfaceCrossing_t> removed) {
    IsosurfaceCrossings left;
    int solidDepth = 0, removedDepth = 0;
    size_t a = 0, b = 0;
    while (a < solid.size() || b < removed.size()) {
        // For a solid from 0.2 to 0.8 and a removed piece from 0.5 to 0.9, the cut at 0.5 becomes
        // an exit, and the solid's own exit at 0.8 is dropped as it lies in the hole; 0.2 to 0.5
        // is left. On a tie the removed piece goes first, so a common start leaves no thin layer.
        if (b < removed.size() && (a == solid.size() || removed[b].t <= solid[a].t)) {
            IsosurfaceCrossing_t cut = removed[b++];
            // Has to come before the normal is turned, since IsExit reads it.
            bool isBoundary = cut.IsExit(axis) ? --removedDepth == 0 : removedDepth++ == 0;
            cut.normal = -cut.normal; // the new surface looks into the hole
            if (isBoundary && solidDepth > 0) left.push_back(cut);
        } else {
            solidDepth += solid[a].IsExit(axis) ? -1 : 1;
            if (removedDepth <= 0) left.push_back(solid[a]);
            ++a;
        }
    }
    return left;
}

// The starts are all 0, so GetRay gives empty rays until a shape is added. A resolution of 2 has 9
// rays and 10 starts.
CIsosurfaceRayGrid::CIsosurfaceRayGrid(int axis, int resolution, const Vector& mins, const Vector& cellSize)
    : m_nAxis(axis), m_nResolution(resolution), m_vMins(mins), m_vCellSize(cellSize),
      m_RayStarts(size_t(resolution + 1) * (resolution + 1) + 1) {}

Vector CIsosurfaceRayGrid::GetRayStart(int u, int v) const {
    Vector start = m_vMins;
    start[kSideAxes[m_nAxis][0]] += float(u) * m_vCellSize[kSideAxes[m_nAxis][0]];
    start[kSideAxes[m_nAxis][1]] += float(v) * m_vCellSize[kSideAxes[m_nAxis][1]];
    return start;
}

void CIsosurfaceRayGrid::AddShape(const RayTracingEnvironment& shape, bool subtract) {
    // Built aside, because GetRay still reads the old crossings and starts until the last ray is
    // done.
    IsosurfaceCrossings combined;
    std::vector<size_t> starts{0};
    for (int v = 0; v <= m_nResolution; ++v)
        for (int u = 0; u <= m_nResolution; ++u) {
            IsosurfaceCrossings traced = TraceRay(shape, u, v);
            IsosurfaceCrossings ray = subtract ? SubtractCrossings(m_nAxis, GetRay(u, v), traced)
                                               : UniteCrossings(m_nAxis, GetRay(u, v), traced);
            combined.insert(combined.end(), ray.begin(), ray.end());
            starts.push_back(combined.size());
        }
    m_Crossings = std::move(combined);
    m_RayStarts = std::move(starts);
}

// Four rays around the place that is meant, since a single one may slip through between two triangles.
IsosurfaceCrossings CIsosurfaceRayGrid::TraceRay(const RayTracingEnvironment& shape, int u, int v) const {
    int sideU = kSideAxes[m_nAxis][0], sideV = kSideAxes[m_nAxis][1];
    float offset =
        GetValueOrDefault(tolmer_isosurface_sample_offset) * std::min(m_vCellSize[sideU], m_vCellSize[sideV]);
    float length = m_vCellSize[m_nAxis] * float(m_nResolution);
    Vector direction;
    direction[m_nAxis] = 1;

    RayPacket4 rays;
    RayQuery query;
    for (int i = 0; i < 4; ++i) {
        Vector start = GetRayStart(u, v);
        start[sideU] += i < 2 ? offset : -offset;
        start[sideV] += i % 2 == 0 ? offset : -offset;
        rays.SetRay(i, start, direction);
        query.tmax[i] = length;
    }
    RayPacketHitList hits;
    shape.TraceRayPacketAllHits(rays, hits, query);
    hits.BuildLaneLists();

    float tolerance = GetValueOrDefault(tolmer_isosurface_merge_tolerance) * m_vCellSize[m_nAxis];
    IsosurfaceCrossings crossings;
    for (const CUtlVector<RayHit>& lane : hits.m_Lanes) {
        IsosurfaceCrossings laneCrossings;
        for (const RayHit& hit : lane)
            if (hit.distance >= 0 && hit.distance <= length)
                laneCrossings.push_back({hit.distance / length, hit.normal});
        // A ray through the edge between two triangles may hit both. But where pieces of the shape share a plane, each
        // has to be counted.
        if (!AreBalanced(m_nAxis, laneCrossings)) MergeCloseCrossings(m_nAxis, tolerance, laneCrossings);
        RemoveInteriorCrossings(m_nAxis, laneCrossings);
        crossings.insert(crossings.end(), laneCrossings.begin(), laneCrossings.end());
    }
    // Sorted together, the four lanes overlap like pieces of a shape, so the earliest entry and
    // the latest exit are what stays, even if one lane missed. Should the sum of entries and exits
    // not match, the crossings of the four lanes are kept as they are.
    std::ranges::stable_sort(crossings, {}, &IsosurfaceCrossing_t::t);
    RemoveInteriorCrossings(m_nAxis, crossings);
    return crossings;
}
