/*
 * Turns faces of a half-edge mesh into plain lists of positions, together with the values stored
 * at their corners. A face is read from its first half-edge onwards, so entry i of each filled
 * list belongs to the same corner. GetFacePolygons picks and sorts the faces and calls
 * GetFaceVertexPositions for each, which transforms what GetHalfEdgeLoopPositions collects.
 */
#include "polygonmesh/facepolygons.h"

#include "polygonmesh/materialfaces.h"
#include "polygonmesh/triangulation.h"

CUtlVector<Vector> GetFaceVertexPositions(const CPolygonMesh& mesh, FaceHandle_t face, const matrix3x4_t& transform) {
    CUtlVector<Vector> positions = GetHalfEdgeLoopPositions(mesh, mesh.GetFirstHalfEdgeOfFace(face));
    for (Vector& position : positions) position = transform.TransformVector(position);
    return positions;
}

CUtlVector<Vector> GetHalfEdgeLoopPositions(const CPolygonMesh& mesh, HalfEdgeHandle_t start) {
    CUtlVector<Vector> positions;
    const std::span<const Vector> all = mesh.GetPositions();
    if (all.empty()) return positions;
    positions.reserve(4); // as most faces have
    for (HalfEdgeHandle_t corner : mesh.Cycle(start)) {
        // A negative index becomes a huge size_t, so the one comparison below catches both ends of
        // the range.
        const auto index = size_t(mesh.GetVertexDataIndex(mesh.GetHalfEdgeVertex(corner)));
        positions.push_back(index < all.size() ? all[index] : Vector()); // broken faces may lack a vertex
    }
    return positions;
}

std::span<const Vector> GetPositionArray(const CPolygonMesh& mesh, CUtlVector<Vector>& scratch) {
    const std::span<const Vector2D> flat = mesh.m_VertexData.GetValues<Vector2D>(MeshSemantic::Position);
    // Positions of three dimensions are returned in place. Otherwise the result is a view of
    // `scratch`, which must outlive it and stay unchanged.
    if (flat.empty()) return mesh.GetPositions();
    scratch.clear();
    for (const Vector2D& position : flat) scratch.push_back({position.x, position.y, 0});
    return scratch;
}

bool CanTriangulateFace(const CPolygonMesh& mesh, FaceHandle_t face) {
    const CUtlVector<Vector> positions = GetFaceVertexPositions(mesh, face);
    if (positions.Count() < 2) return false;
    CUtlVector<int> corners;
    corners.resize(MaxTriangulationSize(positions.size()));
    // The face passes when the triangulation fills all the indices that its corner count allows
    // for.
    return TriangulatePolygonWithOwnNormal(positions, corners) == corners.Count();
}

CUtlVector<CMeshFacePolygon> GetFacePolygons(const CPolygonMesh& mesh, const FacePolygonOptions& options) {
    CUtlVector<CMeshFacePolygon> polygons;
    if (mesh.GetPositions().empty()) return polygons;
    CUtlVector<FaceHandle_t> faces =
        options.visibleOnly ? GetFilteredFaces(mesh, MeshFaceFilter::Visible) : mesh.GetAllFaces();
    // The order of the result depends on handle indices, not on how the list was gathered.
    std::ranges::sort(faces, [](FaceHandle_t a, FaceHandle_t b) { return a.Index() < b.Index(); });
    const std::span<const int> materials = mesh.m_FaceData.GetValues<int>(MeshSemantic::MaterialIndex);

    const auto& corners = mesh.m_FaceVertexData;
    const PolygonMeshStreamId_t first = options.firstAttribute.IsValid()
                                            ? options.firstAttribute
                                            : corners.GetLayout().GetStreamBySemantic(MeshSemantic::Color);
    for (FaceHandle_t face : faces) {
        // If a material is asked for, a mesh without a material stream yields no polygons; the
        // empty test also guards the index.
        if (options.material >= 0 && (materials.empty() || materials[mesh.GetFaceDataIndex(face)] != options.material))
            continue;
        auto valuesOfCorners = [&]<class T>(std::span<const T> stream) {
            CUtlVector<T> values;
            // A missing stream gives an empty list rather than default values.
            for (HalfEdgeHandle_t corner : mesh.Loop(face))
                if (!stream.empty()) values.push_back(stream[mesh.GetFaceVertexDataIndex(corner)]);
            return values;
        };
        polygons.emplace_back(GetFaceVertexPositions(mesh, face, options.transform),
                              valuesOfCorners(corners.GetValues<Vector2D>(MeshSemantic::Texcoord)),
                              valuesOfCorners(corners.GetValues<Vector4D>(first)),
                              valuesOfCorners(corners.GetValues<Vector4D>(options.secondAttribute)));
    }
    return polygons;
}
