/*
 * Makes the small meshes of the tests from lists of places and of faces with four corners. The
 * shared helper creates the streams, adds the topology and then fills the corners with values that
 * can be worked out from their place and index. The cube is closed and centred on the origin. The
 * cross is flat and has a neighbour on each side of its first face.
 */
#include "testmeshes.h"

static CPolygonMesh MakeMesh(std::span<const Vector> positions, std::span<const std::array<int, 4>> faces) {
    CPolygonMesh mesh;
    mesh.m_VertexData.FindOrCreateStream(MeshSemantic::Position, MeshValueKind::Vector);
    mesh.m_FaceVertexData.FindOrCreateStream(MeshSemantic::Texcoord, MeshValueKind::Vector2D);
    mesh.m_FaceVertexData.FindOrCreateStream(MeshSemantic::Flags, MeshValueKind::Int);
    mesh.m_FaceData.FindOrCreateStream(MeshSemantic::MaterialIndex, MeshValueKind::Int);
    mesh.m_FaceData.FindOrCreateStream(MeshSemantic::Flags, MeshValueKind::Int);
    mesh.Topology().AddVertices(int(positions.size()));
    // Faces name their corners by place in positions, which relies on the new vertices being
    // listed in the order they were added.
    const CUtlVector<VertexHandle_t> vertices = mesh.GetAllVertices();
    std::ranges::copy(positions, MeshStreamWriter<Vector>(mesh.m_VertexData, MeshSemantic::Position).values.begin());
    for (const std::array<int, 4>& f : faces)
        mesh.Topology().AddFace(std::array{vertices[f[0]], vertices[f[1]], vertices[f[2]], vertices[f[3]]});

    MeshStreamWriter<Vector2D> texcoords(mesh.m_FaceVertexData, MeshSemantic::Texcoord);
    MeshStreamWriter<int> numbers(mesh.m_FaceVertexData, MeshSemantic::Flags);
    for (HalfEdgeHandle_t h : mesh.GetAllHalfEdges()) {
        const int index = mesh.GetFaceVertexDataIndex(h);
        const Vector position = mesh.GetPosition(mesh.GetHalfEdgeVertex(h));
        // The height is dropped, so only faces that lie flat in z have texture coordinates that
        // spread over an area.
        texcoords.values[index] = {position.x, position.y};
        numbers.values[index] = index;
    }
    return mesh;
}

CPolygonMesh MakeCube(float size) {
    Vector positions[8];
    // Bits 0, 1 and 2 of the number choose the side in x, y and z. With size 4, number 5 is (1, 0,
    // 1) * 4 - 2 = (2, -2, 2).
    for (int i = 0; i < 8; ++i)
        positions[i] = Vector(float(i & 1), float(i >> 1 & 1), float(i >> 2)) * size - Vector(size, size, size) * 0.5f;
    // Corners run counterclockwise seen from outside. The first face is the lower one and the
    // second the upper, which tests rely on.
    const std::array<int, 4> faces[] = {
        {0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}};
    return MakeMesh(positions, faces);
}

CPolygonMesh MakeCross(int level, const std::vector<int>& neighbourLevels) {
    const Vector positions[] = {{0, 0, 0},
                                {1, 0, 0},
                                {1, 1, 0},
                                {0, 1, 0},
                                {0, -1, 0},
                                {1, -1, 0},
                                {2, 0, 0},
                                {2, 1, 0},
                                {1, 2, 0},
                                {0, 2, 0},
                                {-1, 1, 0},
                                {-1, 0, 0}};
    // The last four each share one side with the first and run along it the other way, in the
    // order of its sides.
    const std::array<int, 4> faces[] = {{0, 1, 2, 3}, {1, 0, 4, 5}, {2, 1, 6, 7}, {3, 2, 8, 9}, {0, 3, 10, 11}};
    CPolygonMesh mesh = MakeMesh(positions, faces);
    const CUtlVector<FaceHandle_t> all = mesh.GetAllFaces();
    SetFaceSubdivisionLevel(mesh, all[0], level);
    // Needs at least four levels; number i belongs to the side that starts at corner i of the
    // first face.
    for (int i = 0; i < 4; ++i) SetFaceSubdivisionLevel(mesh, all[i + 1], neighbourLevels[i]);
    return mesh;
}
