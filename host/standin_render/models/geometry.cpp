/*
 * Flattens a polygon mesh into triangles, one part for each material that has faces. Each corner
 * of the triangulation is written twice, as a vertex with bones for tools and as one to be drawn,
 * along with the moves that shapes give it. These lists grow in step, so one list of indices fits
 * both kinds of vertices, and the same number finds a part, its drawn vertices and its moves.
 */
#include "standin_render/models/geometry.h"

#include "meshprocessing/facetriangles.h"
#include "meshprocessing/skinning.h"

namespace {

// The strongest four, which are as many as a vertex has room for.
void SetBones(const CPolygonMeshData& mesh, const CRenderSkeleton& skeleton, int vertexIndex,
              MeshGeometryVertex_t& vertex) {
    std::vector<BoneWeight_t> bones;
    for (const std::span<const BoneWeight_t> slot : GetBoneWeights(mesh)) {
        const BoneWeight_t& value = slot[size_t(vertexIndex)];
        // Slots without weight, or whose bone has no name, are left out before the strongest are
        // chosen.
        const char* name = value.weight > 0 ? mesh.GetString(value.bone) : nullptr;
        if (name) bones.push_back({skeleton.FindBone(name), value.weight});
    }
    // Stable, so that bones of equal weight keep the order of their slots and the same four win
    // each time.
    std::ranges::stable_sort(bones, std::greater(), &BoneWeight_t::weight);
    bones.resize(std::min<size_t>(bones.size(), 4));
    // Weights are scaled after the cut so that they add up to 1 again: of 0.4, 0.3, 0.2, 0.05 and
    // 0.05 the last goes, the sum is 0.95 and the first becomes about 0.42. Without bones the loop
    // doesn't run, so nothing is divided by 0.
    float sum = 0;
    for (const BoneWeight_t& bone : bones) sum += bone.weight;
    for (size_t i = 0; i < bones.size(); ++i) {
        vertex.bones[i] = bones[i].bone;
        vertex.weights[i] = bones[i].weight / sum;
    }
}

// The index is that of the flattened vertex, not of the mesh's, so a vertex shared by several
// corners gets its moves once for each of them.
void AddMoves(const CMeshMorphList& morphs, VertexHandle_t vertex, int index, std::vector<ShapeMove_t>& moves) {
    for (int i = 0; i < morphs.GetCount(); ++i) {
        const CMeshStreamSet& values = morphs[i].m_Values;
        const int entry = morphs[i].FindEntry(vertex.id), stream = values.FindStreamByType(MeshStreamType::Position3D);
        if (entry >= 0 && stream >= 0)
            moves.push_back({i, index, values.GetStream(stream).GetValues<Vector>()[size_t(entry)]});
    }
}

// What is the same at all corners of a vertex may stand with the vertex.
struct CornerValues_t {
    CornerValues_t(const CPolygonMeshData& mesh, MeshStreamType type)
        : mesh(mesh), ofCorners(mesh.m_FaceVertices.m_Streams.FindStreamByType(type)),
          ofVertices(mesh.m_Vertices.m_Streams.FindStreamByType(type)) {}

    // Values at corners win over those at vertices; with neither stream the caller's default comes
    // back.
    template <class T> T Get(HalfEdgeHandle_t corner, VertexHandle_t vertex, const T& otherwise) const {
        if (ofCorners >= 0) return mesh.m_FaceVertices.GetValue<T>(ofCorners, corner);
        return ofVertices >= 0 ? mesh.m_Vertices.GetValue<T>(ofVertices, vertex) : otherwise;
    }

    const CPolygonMeshData& mesh;
    const int ofCorners, ofVertices;
};

} // namespace

ModelGeometry_t MakeModelGeometry(const CPolygonMeshData& mesh, const CRenderMesh& renderMesh) {
    ModelGeometry_t geometry;
    for (const CMeshMorph& morph : mesh.m_Vertices.m_Morphs) geometry.shapes.push_back(morph.GetName());
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    const CornerValues_t normals(mesh, MeshStreamType::Normal3D), texcoords(mesh, MeshStreamType::Texcoord2D),
        tangents(mesh, MeshStreamType::TangentAndFlip);
    for (int material = 0; material < mesh.GetMaterialCount(); ++material) {
        const CUtlVector<FaceHandle_t> faces = mesh.GetFacesWithMaterial(material);
        const auto triangles = TriangulatePolygonMeshFaces(mesh, faces, positions);
        if (faces.empty() || !triangles) continue; // the model has no draw call for it
        // Counts only the materials that were kept: if material 1 of three has no faces, material
        // 2 is draw call 1.
        const int drawCall = int(geometry.parts.size());
        MeshGeometry_t& part = geometry.parts.emplace_back();
        std::vector<ToolVertex_t>& vertices = geometry.vertices.emplace_back();
        std::vector<ShapeMove_t>& moves = geometry.moves.emplace_back();
        if (!renderMesh.m_sceneObjects.empty() && renderMesh.m_sceneObjects[0].m_drawCalls.IsValidIndex(drawCall))
            part.material = renderMesh.m_sceneObjects[0].m_drawCalls[drawCall].m_material;
        for (const HalfEdgeHandle_t corner : triangles->corners) {
            const VertexHandle_t vertex = mesh.GetHalfEdgeVertex(corner);
            MeshGeometryVertex_t& point = part.vertices.emplace_back();
            point.position = mesh.m_Vertices.GetValue<Vector>(positions, vertex);
            point.normal = normals.Get(corner, vertex, point.normal);
            // Bone weights lie in plain arrays by data index, so the handle has to be translated
            // first.
            SetBones(mesh, renderMesh.m_skeleton, mesh.m_Vertices.GetElementDataIndex(vertex), point);

            // Must come before the vertex is added, as the size is then the index it will get.
            AddMoves(mesh.m_Vertices.m_Morphs, vertex, int(vertices.size()), moves);

            ToolVertex_t& drawn = vertices.emplace_back();
            drawn.position = point.position;
            drawn.normal = point.normal;
            point.texcoord = texcoords.Get(corner, vertex, point.texcoord);
            drawn.texcoord = {point.texcoord.x, point.texcoord.y, 0};
            drawn.tangent = tangents.Get(corner, vertex, drawn.tangent);
        }
        // These count within triangles->corners, and the vertices were added in that order, so
        // they fit unchanged.
        part.indices.assign(triangles->cornerIndices.begin(), triangles->cornerIndices.end());
    }
    return geometry;
}
