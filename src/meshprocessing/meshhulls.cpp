/*
 * Builds convex hulls from loose points or from meshes, and weeds out lists of finished hulls.
 * BuildHullsFromMeshes gathers points for all meshes, for each mesh or for each connected piece,
 * and BuildHullFromPoints turns each set into a simplified hull. New hulls are appended to the
 * caller's list, so one that fails does not cost the others.
 */
#include "meshprocessing/meshhulls.h"

#include "hulllimits.h"
#include "meshprocessing/adjacency.h"

namespace {

using Simplify = std::optional<CQuickHull> (*)(const HullSimplificationParams_t&, const CQuickHull&);

// Replaces the hull only with a consistent result. When a pass fails, the hull of the pass before
// stays, so simplifying can't make a build fail.
void SimplifyHull(CQuickHull& hull, const HullSimplificationParams_t& settings) {
    Simplify simplify = nullptr;
    int passes = 1;
    switch (settings.m_nAlgorithm) {
    case HullSimplificationAlgorithm_t::QEM:
        simplify = CreateAgglomeratedHull;
        // The first pass is not counted as an iteration: 0 gives one pass, 2 give three, each
        // working on the result of the last.
        passes = settings.m_nMaxIterations + 1;
        break;
    case HullSimplificationAlgorithm_t::IVR: simplify = CreateVertexReducedHull; break;
    case HullSimplificationAlgorithm_t::IFR: simplify = CreateFaceMergedHull; break;
    default: return;
    }
    for (; passes > 0; --passes) {
        std::optional<CQuickHull> simplified = simplify(settings, hull);
        if (!simplified || !simplified->IsConsistent()) return;
        hull = std::move(*simplified);
    }
}

// Measured from the mean of the vertices, which lies nearer to where they are dense, so this is
// not the smallest enclosing sphere. A hull without vertices has radius 0.
float GetRadius(const CQuickHull& hull) {
    Vector mean;
    float radius = 0;
    for (const QuickHullVertex_t& vertex : hull.m_Vertices) mean += vertex.position / float(hull.m_Vertices.Count());
    for (const QuickHullVertex_t& vertex : hull.m_Vertices)
        radius = std::max(radius, (vertex.position - mean).Length());
    return radius;
}

} // namespace

std::optional<CQuickHull> BuildHullFromPoints(std::span<const Vector> points,
                                              const HullSimplificationParams_t& settings) {
    if (!std::ranges::all_of(points, &Vector::IsValid)) { // stored meshes may hold such points
        CUtlVector<Vector> valid;
        std::ranges::copy_if(points, std::back_inserter(valid), &Vector::IsValid);
        // Goes one level deep at most, as the copy holds only valid points. They are counted after
        // this: five points with two invalid ones give no hull.
        return BuildHullFromPoints(valid, settings);
    }
    // Also keeps GetWeldRatio from reading the first point of an empty span.
    if (points.size() < 4) return {};
    const float weldRatio = GetWeldRatio(points, settings.m_flDistanceTolerance);
    CQuickHull hull;
    if (!hull.Construct(points, weldRatio, false)) {
        // Points in one plane or on a line enclose no volume. Copies shifted by one unit along
        // each axis give them some, whichever way they lie; 4 points become 16.
        CUtlVector<Vector> thickened;
        for (const Vector& offset : {Vector{0, 0, 0}, Vector{1, 0, 0}, Vector{0, 1, 0}, Vector{0, 0, 1}})
            for (const Vector& p : points) thickened.push_back(p + offset);
        if (!hull.Construct(thickened, weldRatio)) return {};
    }
    SimplifyHull(hull, settings);
    return hull;
}

bool BuildHullsFromMeshes(CUtlVector<CQuickHull>& hulls, std::span<const CPolygonMeshData* const> meshes,
                          HullImportMode_t mode, const HullSimplificationParams_t& settings) {
    auto build = [&](std::span<const Vector> points) {
        std::optional<CQuickHull> hull = BuildHullFromPoints(points, settings);
        if (hull) hulls.push_back(std::move(*hull));
        return hull.has_value();
    };
    bool isComplete = true;
    CUtlVector<Vector> allPoints;
    for (const CPolygonMeshData* mesh : meshes) {
        if (!mesh) continue;
        const CMeshStreamSet& streams = mesh->m_Vertices.m_Streams;
        const int positions = streams.FindStreamByType(MeshStreamType::Position3D);
        if (positions < 0) {
            isComplete = false;
            continue;
        }
        const std::span<const Vector> points = streams.GetStream(positions).GetValues<Vector>();
        if (mode == HullImportMode_t::SingleHull) {
            allPoints.insert(allPoints.end(), points.begin(), points.end());
        } else if (mode == HullImportMode_t::HullPerMesh) {
            // `&=` still builds after an earlier failure, where `&&` with the flag first would
            // skip the mesh.
            isComplete &= build(points);
        } else {
            for (const CUtlVector<FaceHandle_t>& piece : FindAllFaceIslands(*mesh)) {
                CUtlVector<Vector> pointsOfPiece;
                // Takes just the vertices that the piece's faces use, while the other modes take
                // the whole stream.
                for (VertexHandle_t vertex : CollectVerticesOfFaces(*mesh, piece))
                    pointsOfPiece.push_back(mesh->m_Vertices.GetValue<Vector>(positions, vertex));
                isComplete &= build(pointsOfPiece);
            }
        }
    }
    return mode == HullImportMode_t::SingleHull ? build(allPoints) : isComplete;
}

void ScaleHullList(CUtlVector<CQuickHull>& hulls, float factor) {
    for (CQuickHull& hull : hulls) hull.Scale(factor);
}

void RemoveSmallHulls(CUtlVector<CQuickHull>& hulls, float minRadius) {
    // Zero, negative and NaN all turn the filter off, and then hulls with errors stay too.
    if (!(minRadius > 0)) return;
    std::erase_if(hulls, [&](const CQuickHull& hull) {
        return hull.m_nError != QuickHullError::None || GetRadius(hull) < minRadius;
    });
}

void RemoveThinHulls(CUtlVector<CQuickHull>& hulls, float minThickness) {
    if (!(minThickness > 0)) return;
    // Catches what the radius lets through: a plate of 100 by 100 by 0.5 has a radius of about 70,
    // but a width of 0.5.
    std::erase_if(hulls, [&](const CQuickHull& hull) {
        return hull.m_nError != QuickHullError::None || hull.ComputeMinimumWidth() < minThickness;
    });
}
