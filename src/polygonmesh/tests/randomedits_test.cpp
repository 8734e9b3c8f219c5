/*
 * Runs long chains of random edits on a small grid and checks the mesh after each one. The corners
 * of the grid carry their own position in several streams, so data that lands at the wrong corner
 * can be told from the vertex beneath it. RandomEdits owns the generator and the mesh and makes
 * one edit per call; the tests look at the mesh in between. One test draws from all edits and asks
 * only for a sound mesh, the other draws from those that keep data in place and checks the data
 * too.
 */
#include "testmesh.h"

#include <random>

namespace {

// MakeGrid gives corners their place as texture coordinates. Here streams of the other kinds have it too.
CPolygonMesh MakeGridWithPlaces(bool triangles) {
    CPolygonMesh mesh = MakeGrid(6, 6, triangles);
    CPolygonMeshStreamTable& data = mesh.m_FaceVertexData;
    MeshStreamWriter<float> weights(data, data.FindOrCreateStream(MeshSemantic::BlendWeight0, MeshValueKind::Float));
    MeshStreamWriter<Vector> normals(data, data.FindOrCreateStream(MeshSemantic::Normal, MeshValueKind::Vector));
    MeshStreamWriter<Vector4D> colors(data, data.FindOrCreateStream(MeshSemantic::Color, MeshValueKind::Vector4D));
    // No values are written here and FindMisplacedData does not read them; the stream is there so
    // that the edits have integers to carry as well.
    data.FindOrCreateStream(MeshSemantic::BlendIndex0, MeshValueKind::Int);
    const auto places = data.GetValues<Vector2D>(MeshSemantic::Texcoord);
    for (size_t i = 0; i < places.size(); ++i) {
        weights.values[i] = places[i].x;
        normals.values[i] = {places[i].x, places[i].y, 0};
        // The place sits in the last two components, so a copy that carries only the first ones is
        // noticed.
        colors.values[i] = {0, 0, places[i].x, places[i].y};
    }
    return mesh;
}

// Returns an empty string when all is well, so that it can be joined to the result of FindFault.
// Only corners of faces are visited, not the open sides of edges. A weight holds just x, so y is
// taken from the vertex and x alone is compared.
std::string FindMisplacedData(const CPolygonMesh& mesh) {
    const CPolygonMeshStreamTable& data = mesh.m_FaceVertexData;
    const auto texcoords = data.GetValues<Vector2D>(MeshSemantic::Texcoord);
    const auto weights = data.GetValues<float>(MeshSemantic::BlendWeight0);
    const auto normals = data.GetValues<Vector>(MeshSemantic::Normal);
    const auto colors = data.GetValues<Vector4D>(MeshSemantic::Color);
    for (FaceHandle_t face : mesh.GetAllFaces())
        for (HalfEdgeHandle_t h : mesh.Loop(face)) {
            const Vector place = mesh.GetPosition(mesh.GetHalfEdgeVertex(h));
            const int i = mesh.GetFaceVertexDataIndex(h);
            for (const Vector& own : {Vector(texcoords[i].x, texcoords[i].y, 0),
                                      Vector(weights[i], place.y, 0),
                                      normals[i],
                                      Vector(colors[i].z, colors[i].w, 0)})
                if ((own - place).Length() > 1e-4f) return "a corner has another one's data";
        }
    return {};
}

class RandomEdits {
public:
    // Odd seeds start from triangles, even ones from the faces that MakeGrid makes without them.
    explicit RandomEdits(uint32_t seed) : m_Random(seed), m_Mesh(MakeGridWithPlaces(seed % 2 == 1)) {}

    const CPolygonMesh& Mesh() const { return m_Mesh; }
    const std::string& LastEdit() const { return m_LastEdit; }

    // Edits after which every corner still has the data of its place.
    void EditKeepingPlaces() {
        // Of eight draws, three remove something, one flips, two split an edge and two (6 and 7)
        // cut a face, so that the mesh is also built up and not just eaten away.
        switch (Number(8)) {
        case 0: m_LastEdit = "RemoveVertex", RemoveVertex(m_Mesh, Any(m_Mesh.GetAllVertices()), Number(2)); break;
        case 1: m_LastEdit = "RemoveEdge", RemoveEdge(m_Mesh, Edge(), Number(2)); break;
        case 2: m_LastEdit = "RemoveFace", RemoveFace(m_Mesh, Any(m_Mesh.GetAllFaces()), Number(2)); break;
        case 3: m_LastEdit = "FlipAllFaces", FlipAllFaces(m_Mesh); break;
        case 4:
        case 5: SplitAnEdge(); break;
        default: CutAFace();
        }
    }

    // Half of the draws (5 to 9) go to the edits above. The others may move vertices or make
    // corners that were never given a place, so FindMisplacedData cannot be asked after them.
    void Edit() {
        switch (Number(10)) {
        case 0: m_LastEdit = "CollapseEdge", CollapseEdge(m_Mesh, Edge(), 0.5f); break;
        case 1: m_LastEdit = "CollapseFace", CollapseFace(m_Mesh, Any(m_Mesh.GetAllFaces())); break;
        case 2: m_LastEdit = "MergeVertices", MergeVertices(m_Mesh, Vertex(), Vertex(), 0.5f); break;
        // The three vertices are drawn one by one and may repeat or already be surrounded by
        // faces. The result is ignored: a refused face must leave the mesh as sound as an added
        // one.
        case 3: m_LastEdit = "AddFace", m_Mesh.Topology().AddFace(std::array{Vertex(), Vertex(), Vertex()}); break;
        case 4: AddDeadEnd(); break;
        default: EditKeepingPlaces();
        }
    }

private:
    // Gives 0 to count - 1. The count must not be zero, which is why Any looks for an empty list
    // first.
    int Number(int count) { return int(m_Random() % uint32_t(count)); }
    template <class Handle> Handle Any(const CUtlVector<Handle>& handles) {
        // When a mesh has run out of elements, the edits get a default handle and have to cope
        // with it.
        return handles.IsEmpty() ? Handle() : handles[Number(handles.Count())];
    }
    VertexHandle_t Vertex() { return Any(m_Mesh.GetAllVertices()); }
    HalfEdgeHandle_t Edge() { return Any(m_Mesh.GetAllHalfEdges()); }

    void SplitAnEdge() {
        m_LastEdit = "AddVertexToEdge";
        const auto [start, end] = m_Mesh.GetEdgeVertices(Edge());
        // A quarter rather than the middle, so that mixing up the two ends shows as misplaced
        // data.
        AddVertexToEdge(m_Mesh, start, end, 0.25f);
    }
    void CutAFace() {
        m_LastEdit = "AddEdgeToFace";
        const FaceHandle_t face = Any(m_Mesh.GetAllFaces());
        const CUtlVector<HalfEdgeHandle_t> corners = m_Mesh.Loop(face).ToVector();
        // Both ends are drawn from the same corners, so they may be equal or neighbours, with
        // nothing to cut between them.
        AddEdgeToFace(m_Mesh, face, m_Mesh.GetHalfEdgeVertex(Any(corners)), m_Mesh.GetHalfEdgeVertex(Any(corners)));
    }
    // Makes a face anew, with an edge that begins at one of its corners and ends inside it.
    void AddDeadEnd() {
        m_LastEdit = "AddFace with a dead end";
        const FaceHandle_t face = Any(m_Mesh.GetAllFaces());
        CUtlVector<VertexHandle_t> corners;
        // The corners are collected first because the loop is gone once the face is removed.
        for (HalfEdgeHandle_t h : m_Mesh.Loop(face)) corners.push_back(m_Mesh.GetHalfEdgeVertex(h));
        if (corners.IsEmpty()) return;
        RemoveFace(m_Mesh, face, false);
        const int at = Number(corners.Count());
        corners.InsertBefore(at, m_Mesh.Topology().AddVertex());
        // The corner now stands on both sides of the new vertex. With corners a b c d and at = 1,
        // the first insertion gives a n b c d and this one a b n b c d: the loop goes from b to n
        // and back.
        corners.InsertBefore(at, corners[at + 1]);
        m_Mesh.Topology().AddFace(corners);
    }

    std::mt19937 m_Random;
    CPolygonMesh m_Mesh;
    // Set before the edit is made, and also when the edit then finds nothing to do.
    std::string m_LastEdit;
};

} // namespace

TEST(RandomEdits, LeaveASoundMesh) {
    for (uint32_t seed = 0; seed < 100; ++seed) {
        RandomEdits edits(seed);
        for (int step = 0; step < 60; ++step) {
            edits.Edit();
            // Checked after every step, so that the message names the edit that did the damage and
            // not a later one.
            ASSERT_EQ(FindFault(edits.Mesh()), "") << edits.LastEdit() << ", seed " << seed << ", step " << step;
        }
    }
}

TEST(RandomEdits, KeepDataAtItsPlace) {
    for (uint32_t seed = 0; seed < 100; ++seed) {
        RandomEdits edits(seed);
        for (int step = 0; step < 60; ++step) {
            edits.EditKeepingPlaces();
            // The joined strings are empty only if neither check has found anything.
            ASSERT_EQ(FindFault(edits.Mesh()) + FindMisplacedData(edits.Mesh()), "")
                << edits.LastEdit() << ", seed " << seed << ", step " << step;
        }
    }
}
