#pragma once
// Convex hulls with fewer faces, for physics shapes that are cheap to collide with.
//
// Each way returns a new hull, or nothing when it fails; keep the one you have then.

#include "meshprocessing/quickhull.h"

#include <cstdint>
#include <optional>

enum class HullSimplificationAlgorithm_t : int32_t {
    QEM = 0,   // CreateAgglomeratedHull
    IVR = 1,   // CreateVertexReducedHull
    Exact = 2, // the hull as it is
    IFR = 3,   // CreateFaceMergedHull
};

struct HullSimplificationParams_t {
    float m_flMergeAngle = 5;        // degrees; faces that meet at a smaller angle become one
    float m_flDistanceTolerance = 0; // inches that the surface may move by in any case
    // What the hull may have at most. Values outside of 4 to 255 mean 256. For QEM there is no upper end, and the hull
    // may have twice as many half-edges, from 6 on.
    int32_t m_nMaxFaces = 0, m_nMaxHalfEdges = 0, m_nMaxVertices = 0;
    HullSimplificationAlgorithm_t m_nAlgorithm = HullSimplificationAlgorithm_t::IFR; // for the caller
    int32_t m_nMaxIterations = 0;                                                    // for the caller of QEM
    // For IVR. A hull that is only looked at may have as much as the limits say, and any number where they say less
    // than 4.
    bool m_bIsForPhysics = true;
};

// Merges neighbouring faces, those first whose union is the flattest. The planes of the merged faces bound the new
// hull, so it may reach a little beyond the old one. Where so few planes would meet far away from it, the answer
// is that of CreateVertexReducedHull.
std::optional<CQuickHull> CreateFaceMergedHull(const HullSimplificationParams_t& params, const CQuickHull& hull);
// Removes vertices, those first that stand out least. The new hull lies within the old one.
std::optional<CQuickHull> CreateVertexReducedHull(const HullSimplificationParams_t& params, const CQuickHull& hull);
// Removes vertices and then merges planes, those first that tilt least. Where these would meet far away, it merges
// none.
std::optional<CQuickHull> CreateAgglomeratedHull(const HullSimplificationParams_t& params, const CQuickHull& hull);
