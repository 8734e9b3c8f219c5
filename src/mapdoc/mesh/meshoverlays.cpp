/*
 * Turns a mesh into things to draw or to emit from. BuildMeshOverlays collects world-space points
 * and lines, with the node's display flags choosing vertices, normals and smoothing, while
 * highlighted faces are outlined whatever the flags say. CollectSnapshotPoints instead gathers
 * vertices in the mesh's own space, with normals and colors from a face corner that ends there.
 */
#include "mapdoc/mesh/meshoverlays.h"

#include "mapdoc/editoroptions.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshpositions.h"
#include "polygonmesh/facepolygons.h"
#include "polygonmesh/islands.h"
#include "polygonmesh/materialfaces.h"
#include "polygonmesh/queries.h"

#include <unordered_set>

MeshOverlays_t BuildMeshOverlays(const CMapMeshBase& node) {
    constexpr Color kWhite(255, 255, 255, 255), kRed(255, 0, 0, 255), kNormal(32, 32, 255, 255),
        kTangent(255, 32, 32, 255);
    constexpr float kNormalLength = 8;
    const CTolmerPolyMesh& mesh = node.GetPolyMesh();
    const matrix3x4_t toWorld = node.GetTransformMatrix();
    const EditorColorSet_t& colors = GetEditorOptions().m_Colors;
    const uint32_t flags = node.GetDisplayFlags();
    MeshOverlays_t overlays;

    if (flags & MESHDISPLAY_VERTICES)
        for (const VertexHandle_t vertex : mesh.GetAllVertices())
            if (IsVertexVisible(mesh, vertex))
                overlays.points.push_back(
                    {toWorld.TransformVector(mesh.GetPosition(vertex)), colors.SelectionWireframe});
    if (flags & MESHDISPLAY_NORMALS) {
        // Filtered before sampling, so that hidden faces show no normals.
        const CUtlVector<FaceHandle_t> visible = GetFilteredFaces(mesh, MeshFaceFilter::Visible);
        for (const MeshSample_t& sample :
             CollectFaceVertexSamples(mesh, FindHalfEdgesOfFaces(mesh, visible), toWorld)) {
            // Only the first three components are the direction; the fourth is left out.
            const Vector tangent(sample.tangent.x, sample.tangent.y, sample.tangent.z);
            const auto add = [&](const Vector& direction, const Color& color) {
                // The line fades from white at the surface to its own color at the tip. A normal
                // of (0, 0, 1) at the origin ends at (0, 0, 8).
                overlays.lines.push_back({sample.position, sample.position + direction * kNormalLength, kWhite, color});
            };
            add(sample.normal, kNormal);
            add(tangent, kTangent);
        }
    }
    if (flags & MESHDISPLAY_SMOOTHING)
        for (const HalfEdgeHandle_t edge : mesh.GetAllEdges()) {
            const uint32_t mode = GetEdgeSmoothingMode(mesh, edge);
            // These edges follow the smoothing angle and have no choice of their own to show.
            if (mode == 0) continue;
            const EdgeEndPositions_t ends = GetEdgeEndPositions(mesh, edge, toWorld);
            const Color color = mode == MESH_EDGE_HARD ? colors.MeshHardEdges : colors.MeshSoftEdges;
            overlays.lines.push_back({ends.start, ends.end, color, color});
        }
    for (const FaceHandle_t face : node.GetHighlightedFaces()) {
        const CUtlVector<Vector> corners = GetFaceVertexPositions(mesh, face, toWorld);
        // The remainder closes the outline: with 4 corners, the last line runs from corner 3 to
        // corner 0. Without corners the loop doesn't run, so there is no division by 0.
        for (int i = 0; i < corners.Count(); ++i)
            overlays.lines.push_back({corners[i], corners[(i + 1) % corners.Count()], kRed, kRed});
    }
    return overlays;
}

ParticleSnapshot_t CollectSnapshotPoints(const CPolygonMesh& mesh) {
    const std::span<const Vector> normals = mesh.m_FaceVertexData.GetValues<Vector>(MeshSemantic::Normal);
    const std::span<const Vector4D> colors = mesh.m_FaceVertexData.GetValues<Vector4D>(MeshSemantic::Color);
    ParticleSnapshot_t points;
    // Vertices already taken. Neighboring edges share their ends, and a closed chain comes back to
    // its beginning.
    std::unordered_set<VertexHandle_t> known;
    for (const CUtlVector<HalfEdgeHandle_t>& chain : GroupEdgesIntoChains(mesh, mesh.GetAllEdges()))
        for (const HalfEdgeHandle_t edge : chain)
            for (const HalfEdgeHandle_t end : {mesh.GetOppositeHalfEdge(edge), edge}) {
                // A half edge leads to its end vertex, so the opposite one gives the edge's start.
                // Taking that first keeps the points in order along the edge.
                const VertexHandle_t vertex = mesh.GetHalfEdgeVertex(end);
                // The first half edge to reach a vertex also decides which corner's normal and
                // color it gets.
                if (!known.insert(vertex).second) continue;
                // A negative index becomes a huge number here and fails both size tests below, as
                // it does when a stream is missing and its span is empty.
                const auto corner = size_t(mesh.GetFaceVertexDataIndex(end));
                points.positions.push_back(mesh.GetPosition(vertex));
                if (corner < normals.size()) points.normals.push_back(normals[corner]);
                if (corner < colors.size())
                    points.colors.push_back({colors[corner].x, colors[corner].y, colors[corner].z});
            }
    return points;
}
