/*
 * Cuts faces into triangles, either as indexed triangles that remember where they came from or as
 * loose positions and normals for baking. In the first form each triangle corner carries its face
 * corner and a sample, which is two indices and a weight in a numbering that
 * GetCornerSampleOffsets lays over the subdivision points of all corners. FaceTriangulator treats
 * flat and subdivided faces differently, collects both in one list and welds equal positions at
 * the end. Both forms are empty when the mesh has no positions.
 */
#include "polygonmesh/meshtriangles.h"

#include "polygonmesh/facepolygons.h"
#include "polygonmesh/subdivisionnormals.h"
#include "polygonmesh/triangulation.h"

CUtlVector<int> GetCornerSampleOffsets(const CPolygonMesh& mesh) {
    // Running totals, with one entry more than there are corners, so the last is the number of
    // samples. A corner without subdivision points still takes one: point counts of 0, 9 and 0
    // give the offsets 0, 1, 10 and 11.
    CUtlVector<int> offsets{0};
    for (uint8_t level : mesh.m_FaceVertexData.GetSubdivisionLevels())
        offsets.push_back(offsets.back() + std::max(SubdivisionPointCount(level), 1));
    return offsets;
}

namespace {

class FaceTriangulator {
public:
    // m_FlatPositions is passed on while m_Positions is being set, so it must be declared before
    // it. The sample offsets follow the mesh's levels even with ignoreSubdivision, which only
    // leaves m_Levels empty: all faces are then cut flat, but their samples keep the same
    // numbering.
    FaceTriangulator(const CPolygonMesh& mesh, bool ignoreSubdivision)
        : m_Mesh(mesh), m_Positions(GetPositionArray(mesh, m_FlatPositions)),
          m_SampleOffsets(GetCornerSampleOffsets(mesh)),
          m_Materials(mesh.m_FaceData.GetValues<int>(MeshSemantic::MaterialIndex)) {
        if (!ignoreSubdivision) m_Levels = mesh.m_FaceVertexData.GetSubdivisionLevels();
    }

    // To be called once for each object, as the result is moved out at the end.
    MeshTriangles Run(std::span<const FaceHandle_t> faces) {
        if (m_Positions.empty()) return {};
        const int expected = CountTriangles(m_Mesh, faces, m_Levels.empty()).triangles;
        m_Corners.reserve(size_t(expected) * 3);
        m_Result.faces.reserve(size_t(expected));
        m_Result.corners.reserve(size_t(expected) * 3);
        m_Result.samples.reserve(size_t(expected) * 3);
        for (FaceHandle_t face : faces) {
            if (!m_Levels.empty() && m_Mesh.GetFaceSubdivisionLevel(face) > 0)
                AddSubdivided(face);
            else
                AddFlat(face);
            // This is the total so far, so each resize fills only the new entries: when a face
            // adds 1 triangle to 2, the size becomes 3 and one entry gets this face. A face
            // without triangles adds none.
            const int triangles = m_Corners.Count() / 3;
            m_Result.faces.resize(size_t(triangles), face);
            if (!m_Materials.empty())
                m_Result.materials.resize(size_t(triangles), m_Materials[m_Mesh.GetFaceDataIndex(face)]);
        }
        // Only positions are welded. The corners and samples keep one entry for each triangle
        // corner, so other data can still differ where triangles share a position.
        WeldedPositions welded = WeldIdenticalPositions(m_Corners);
        m_Result.positions = std::move(welded.positions);
        m_Result.indices = std::move(welded.indices);
        return std::move(m_Result);
    }

private:
    int GetSample(HalfEdgeHandle_t corner) const { return m_SampleOffsets[m_Mesh.GetFaceVertexDataIndex(corner)]; }
    // The three lists share one index, so they must grow together.
    void Add(const Vector& position, HalfEdgeHandle_t corner, const SubdivisionStitchVertex_t& sample) {
        m_Corners.push_back(position);
        m_Result.corners.push_back(corner);
        m_Result.samples.push_back(sample);
    }

    // The face also gets the points that a subdivided neighbour has on the edge between them.
    void AddFlat(FaceHandle_t face) {
        m_Polygon.clear();
        m_PolygonCorners.clear();
        m_PolygonSamples.clear();
        for (HalfEdgeHandle_t corner : m_Mesh.Loop(face)) {
            const HalfEdgeHandle_t next = m_Mesh.GetNextHalfEdge(corner);
            const Vector& from = m_Positions[m_Mesh.GetVertexDataIndex(m_Mesh.GetHalfEdgeVertex(corner))];
            const Vector& to = m_Positions[m_Mesh.GetVertexDataIndex(m_Mesh.GetHalfEdgeVertex(next))];
            // next leads from this corner's vertex to the following one, so its opposite belongs
            // to the neighbour across that edge. Level 2 there gives 4 segments, with t at 0,
            // 0.25, 0.5 and 0.75; the end point comes in as the next corner's t of 0. Without
            // these points, gaps could open along the edge.
            const int segments = 1 << GetOppositeSubdivisionLevel(m_Mesh, next, m_Levels);
            for (int i = 0; i < segments; ++i) {
                const float t = float(i) / float(segments);
                m_Polygon.push_back(VectorLerp(from, to, t));
                m_PolygonCorners.push_back(corner);
                m_PolygonSamples.push_back({GetSample(corner), GetSample(next), t});
            }
        }
        m_Indices.resize(size_t(MaxTriangulationSize(m_Polygon.size())));
        const int count = TriangulatePolygonWithOwnNormal(m_Polygon, m_Indices);
        for (int point : std::span(m_Indices).first(size_t(count)))
            Add(m_Polygon[point], m_PolygonCorners[point], m_PolygonSamples[point]);
    }

    void AddSubdivided(FaceHandle_t face) {
        int ratioBefore = 1; // at the edge that leads to the corner
        for (HalfEdgeHandle_t corner : m_Mesh.Loop(face)) {
            // The first corner has no predecessor in the loop, so the ratio of the edge before it
            // is worked out here; later corners take over the one just used.
            if (corner == m_Mesh.GetFirstHalfEdgeOfFace(face))
                ratioBefore = GetSubdivisionStitchRatio(m_Mesh, m_Mesh.GetPrevHalfEdge(corner), m_Levels);
            const int ratio = GetSubdivisionStitchRatio(m_Mesh, corner, m_Levels);
            const SubdivisionGrid<Vector> points = GetDisplacedPatchPositions(m_Mesh, corner);
            // Grid indices start at 0 for each corner, and this offset turns them into sample
            // numbers for the whole mesh.
            const int sample = GetSample(corner);
            if (!points.IsEmpty())
                for (const auto& [a, b, t] :
                     GetSubdivisionStitchIndices(GetSubdivisionLevel(m_Mesh, corner), ratio, ratioBefore))
                    Add(VectorLerp(points[a], points[b], t), corner, {a + sample, b + sample, t});
            // Passed on even when the corner had no points, or the next one would be stitched with
            // the ratio of a different edge.
            ratioBefore = ratio;
        }
    }

    const CPolygonMesh& m_Mesh;
    CUtlVector<Vector> m_FlatPositions;
    std::span<const Vector> m_Positions;
    CUtlVector<int> m_SampleOffsets;
    std::span<const int> m_Materials;
    std::span<const uint8_t> m_Levels;

    CUtlVector<Vector> m_Corners; // of all triangles
    MeshTriangles m_Result;

    // The flat face at hand.
    CUtlVector<Vector> m_Polygon;
    CUtlVector<HalfEdgeHandle_t> m_PolygonCorners;
    CUtlVector<SubdivisionStitchVertex_t> m_PolygonSamples;
    CUtlVector<int> m_Indices;
};

} // namespace

MeshTriangles TriangulateFaces(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces, bool ignoreSubdivision) {
    return FaceTriangulator(mesh, ignoreSubdivision).Run(faces);
}

BakingTriangles TriangulateFacesForBaking(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces) {
    BakingTriangles triangles;
    CUtlVector<Vector> flatPositions;
    const std::span<const Vector> positions = GetPositionArray(mesh, flatPositions);
    const std::span<const Vector> cornerNormals = mesh.m_FaceVertexData.GetValues<Vector>(MeshSemantic::Normal);
    if (positions.empty()) return triangles;

    // Points and normals are read with the same indices, so they must run in parallel. When the
    // mesh has no corner normals, the normals passed in are empty and must not be read.
    auto add = [&](std::span<const int> indices, std::span<const Vector> points, std::span<const Vector> normals) {
        for (int i : indices) triangles.positions.push_back(points[i]);
        for (int i : indices)
            if (!cornerNormals.empty()) triangles.normals.push_back(normals[i]);
    };
    CUtlVector<Vector> polygon, normals;
    CUtlVector<int> indices;
    for (FaceHandle_t face : faces) {
        // The levels of neighbours play no part here, so edges are not stitched as they are in
        // FaceTriangulator.
        if (const int level = mesh.GetFaceSubdivisionLevel(face); level > 0) {
            for (HalfEdgeHandle_t corner : mesh.Loop(face)) {
                const SubdivisionGrid<Vector> points = GetDisplacedPatchPositions(mesh, corner);
                SubdivisionGrid<Vector> patchNormals;
                if (!cornerNormals.empty()) patchNormals = ComputeDisplacedPatchNormals(mesh, corner);
                if (!points.IsEmpty()) add(GetSubdivisionGridIndices(level), points, patchNormals);
            }
            continue;
        }
        polygon.clear();
        normals.clear();
        for (HalfEdgeHandle_t corner : mesh.Loop(face)) {
            polygon.push_back(positions[mesh.GetVertexDataIndex(mesh.GetHalfEdgeVertex(corner))]);
            if (!cornerNormals.empty()) normals.push_back(cornerNormals[mesh.GetFaceVertexDataIndex(corner)]);
        }
        indices.resize(size_t(MaxTriangulationSize(polygon.size())));
        // Cut down to the number of indices in use, since add goes through the whole list.
        indices.resize(size_t(TriangulatePolygonWithOwnNormal(polygon, indices)));
        add(indices, polygon, normals);
    }
    return triangles;
}
