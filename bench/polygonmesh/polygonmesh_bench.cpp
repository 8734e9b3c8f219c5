// A mesh of a million triangles, beside the same work done by OpenMesh, and edits of meshes that need more than most.

#include "polygonmesh/edits.h"
#include "polygonmesh/polygonmeshdata.h"
#include "polygonmesh/subdivisionbake.h"

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <OpenMesh/Core/Mesh/PolyMesh_ArrayKernelT.hh>

namespace {

// 709 x 709 = 502,681 vertices, and 708 x 708 x 2 = 1,002,528 triangles.
constexpr int kSide = 708, kWidth = kSide + 1, kVertices = kWidth * kWidth;

// The grid as flat arrays: three vertex numbers for each triangle, the number of corners of each
// face, and one entry of -1 for each corner. The AddFaces benchmarks use only the first.
struct Arrays {
    CUtlVector<int> corners, counts, cornerData;
    Arrays() {
        for (int y = 0; y < kSide; ++y)
            for (int x = 0; x < kSide; ++x) {
                // a, b, c, d go around the square. The two triangles run along their common
                // diagonal in opposite directions, c to a and a to c, as a half-edge mesh needs
                // for two faces at one edge.
                const int a = y * kWidth + x, b = a + 1, c = b + kWidth, d = a + kWidth;
                corners.insert(corners.end(), {a, b, c, a, c, d});
            }
        counts.assign(corners.size() / 3, 3);
        cornerData.assign(corners.size(), -1);
    }
};
const Arrays& GetArrays() {
    static const Arrays arrays;
    return arrays;
}

using Topology = CHalfEdgeMesh<int, EdgeDataPair_t, int>;
using OpenMeshMesh = OpenMesh::PolyMesh_ArrayKernelT<>;

// The handles are made from plain numbers, which relies on an empty mesh numbering its new
// vertices from 0.
void Build(Topology& mesh) {
    mesh.AddVertices(kVertices);
    for (size_t i = 0; i < GetArrays().corners.size(); i += 3) {
        const int* c = &GetArrays().corners[i];
        mesh.AddFace(
            std::array{VertexHandle_t{uint32_t(c[0])}, VertexHandle_t{uint32_t(c[1])}, VertexHandle_t{uint32_t(c[2])}});
    }
}

// Here the numbers of the grid only index the returned handles, so nothing is assumed about the
// handles' own values.
void Build(CPolygonMeshData& mesh) {
    const CUtlVector<VertexHandle_t> vertices = mesh.AddVertices(kVertices);
    for (size_t i = 0; i < GetArrays().corners.size(); i += 3) {
        const int* c = &GetArrays().corners[i];
        mesh.AddFace(std::array{vertices[c[0]], vertices[c[1]], vertices[c[2]]}, 0);
    }
}

// OpenMesh numbers vertices in the order they are added, so the grid's numbers serve as handles.
void Build(OpenMeshMesh& mesh) {
    for (int i = 0; i < kVertices; ++i) mesh.add_vertex({float(i % kWidth), float(i / kWidth), 0});
    for (size_t i = 0; i < GetArrays().corners.size(); i += 3) {
        const int* c = &GetArrays().corners[i];
        mesh.add_face(OpenMesh::VertexHandle(c[0]), OpenMesh::VertexHandle(c[1]), OpenMesh::VertexHandle(c[2]));
    }
}

// The type of the mesh picks the Build overload. The mesh lives inside the loop, so its
// destruction is timed along with its construction.
template <class Mesh> void AddFaces(benchmark::State& state) {
    for (auto _ : state) {
        Mesh mesh;
        Build(mesh);
        benchmark::DoNotOptimize(mesh);
    }
}
BENCHMARK(AddFaces<Topology>)->Unit(benchmark::kMillisecond);
BENCHMARK(AddFaces<CPolygonMeshData>)->Unit(benchmark::kMillisecond);
BENCHMARK(AddFaces<OpenMeshMesh>)->Unit(benchmark::kMillisecond);

// With the tables of element data, and the check of the result.
void BuildWholeMesh(benchmark::State& state) {
    // The tables get element counts where needed but no streams, so the time goes to the topology
    // and the handling of the tables, not to copying values.
    CPolygonMeshStreamTable vertices, faces;
    CPolygonMeshFaceVertexStreamTable corners;
    vertices.SetElementCount(kVertices);
    faces.SetElementCount(GetArrays().counts.Count());
    for (auto _ : state) {
        // Memory in use is the sum of ordinary heap blocks and of blocks that malloc maps on their
        // own. Large arrays are often of the second kind and would be missed by the first number
        // alone.
        const size_t before = mallinfo2().uordblks + mallinfo2().hblkhd;
        CPolygonMesh mesh;
        BuildFromData(mesh,
                      {vertices, corners, faces, GetArrays().counts, GetArrays().corners, GetArrays().cornerData, {}});
        // Taken while the mesh is still alive; the difference is what it holds, without the
        // temporaries already freed.
        const size_t after = mallinfo2().uordblks + mallinfo2().hblkhd;
        state.counters["bytes_per_half_edge"] = double(after - before) / mesh.GetHalfEdgeCount();
    }
}
BENCHMARK(BuildWholeMesh)->Unit(benchmark::kMillisecond);

void WalkRings(benchmark::State& state) {
    Topology mesh;
    Build(mesh);
    for (auto _ : state) {
        // The sum gives the walk a result that is used, so the compiler can't drop it.
        uint64_t sum = 0;
        for (int i = 0; i < kVertices; ++i)
            for (HalfEdgeHandle_t h : mesh.Ring(VertexHandle_t{uint32_t(i)})) sum += mesh.GetHalfEdgeVertex(h).Index();
        benchmark::DoNotOptimize(sum);
    }
}
BENCHMARK(WalkRings)->Unit(benchmark::kMillisecond);

void WalkRingsOpenMesh(benchmark::State& state) {
    OpenMeshMesh mesh;
    Build(mesh);
    for (auto _ : state) {
        uint64_t sum = 0;
        // The same visit in OpenMesh: the neighbours around each vertex, added up by number.
        for (OpenMesh::VertexHandle vertex : mesh.vertices())
            for (OpenMesh::VertexHandle neighbour : mesh.vv_range(vertex)) sum += uint64_t(neighbour.idx());
        benchmark::DoNotOptimize(sum);
    }
}
BENCHMARK(WalkRingsOpenMesh)->Unit(benchmark::kMillisecond);

// One edge in each field of 4 x 4 squares.
template <class Function> int CollapseMany(Function collapse) {
    int collapsed = 0;
    // Starting at 2 and stepping by 4 keeps the edges apart: the first joins columns 2 and 3,
    // whose neighbours reach column 4, and the next joins 6 and 7, whose neighbours begin at 5. So
    // one collapse doesn't change what another finds. There are 176 x 176 = 30,976 edges.
    for (int y = 2; y < kSide - 2; y += 4)
        for (int x = 2; x < kSide - 2; x += 4) collapsed += collapse(y * kWidth + x, y * kWidth + x + 1);
    return collapsed;
}

void Collapse(benchmark::State& state) {
    Topology original;
    Build(original);
    for (auto _ : state) {
        state.PauseTiming();
        // Collapsing uses the mesh up, so each pass gets a copy, made while the clock is stopped.
        auto mesh = std::make_unique<Topology>(original);
        state.ResumeTiming();
        const int collapsed = CollapseMany([&](int a, int b) {
            return bool(mesh->CollapseEdge(mesh->FindHalfEdgeBetweenVertices({uint32_t(a)}, {uint32_t(b)})));
        });
        state.PauseTiming();
        // The setter takes a total, so this pass is added to what was there.
        state.SetItemsProcessed(state.items_processed() + collapsed);
        // Freed by hand while the clock is stopped; at the end of the scope it would be timed.
        mesh.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(Collapse)->Unit(benchmark::kMillisecond);

void CollapseOpenMesh(benchmark::State& state) {
    OpenMeshMesh original;
    // OpenMesh marks removed elements in their status instead of erasing them at once, so
    // vertices, edges and faces all need one before anything is collapsed. The copies made below
    // inherit them.
    original.request_vertex_status();
    original.request_edge_status();
    original.request_face_status();
    Build(original);
    for (auto _ : state) {
        state.PauseTiming();
        auto mesh = std::make_unique<OpenMeshMesh>(original);
        state.ResumeTiming();
        const int collapsed = CollapseMany([&](int a, int b) {
            const auto edge = mesh->find_halfedge(OpenMesh::VertexHandle(a), OpenMesh::VertexHandle(b));
            // In OpenMesh the caller has to make this check; collapse itself relies on it.
            if (!mesh->is_collapse_ok(edge)) return false;
            mesh->collapse(edge);
            return true;
        });
        state.PauseTiming();
        state.SetItemsProcessed(state.items_processed() + collapsed);
        mesh.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(CollapseOpenMesh)->Unit(benchmark::kMillisecond);

// Vertices go row by row, columns + 1 in each, and lie one unit apart at height 0.
CPolygonMesh MakeSquares(int columns, int rows) {
    CPolygonMesh mesh;
    const auto stream = mesh.m_VertexData.FindOrCreateStream(MeshSemantic::Position, MeshValueKind::Vector);
    const int width = columns + 1;
    mesh.Topology().AddVertices(width * (rows + 1));
    const CUtlVector<VertexHandle_t> v = mesh.GetAllVertices();
    // The writer is made after the vertices, so that it has a value for each of them.
    MeshStreamWriter<Vector> positions(mesh.m_VertexData, stream);
    for (int i = 0; i < v.Count(); ++i) positions.values[i] = Vector(float(i % width), float(i / width), 0);
    // The last row of vertices starts no squares, and neither does the last vertex of a row. With
    // 16 columns the width is 17: vertex 16 is skipped, and 17 starts the square 17, 18, 35, 34.
    for (int i = 0; i + width < v.Count(); ++i)
        if (i % width < columns) mesh.Topology().AddFace(std::array{v[i], v[i + 1], v[i + width + 1], v[i + width]});
    return mesh;
}

// The boundary is as long as the mesh.
void SplitOpenEdgesOfStrip(benchmark::State& state) {
    // One row of 20,000 squares has all of its 40,002 vertices on the boundary, and as many open
    // edges.
    const CPolygonMesh strip = MakeSquares(20000, 1);
    for (auto _ : state) {
        CPolygonMesh mesh = strip;
        for (HalfEdgeHandle_t edge : mesh.GetOpenEdges()) {
            // The split takes the two end vertices and puts the new one halfway between them.
            const auto [start, end] = mesh.GetEdgeVertices(edge);
            AddVertexToEdge(mesh, start, end, 0.5f);
        }
    }
}
BENCHMARK(SplitOpenEdgesOfStrip)->Unit(benchmark::kMillisecond);

// The faces that stay subdivided get many new corners, and keep their surface.
void BakeEveryOtherFace(benchmark::State& state) {
    CPolygonMesh original = MakeSquares(16, 16);
    original.m_FaceVertexData.FindOrCreateSubdivisionStream(SubdivisionSemantic::Displacement, MeshValueKind::Vector);
    CUtlVector<FaceHandle_t> everyOther;
    for (FaceHandle_t face : original.GetAllFaces()) {
        // All faces are subdivided, but only those with an even index are baked, so baked faces
        // lie beside faces that keep their subdivision.
        SetFaceSubdivisionLevel(original, face, 5);
        if (face.Index() % 2 == 0) everyOther.push_back(face);
    }
    for (auto _ : state) {
        // Baking changes the mesh, so each pass works on a copy, which is timed as well.
        CPolygonMesh mesh = original;
        BakeSubdivisionFaces(mesh, everyOther, false);
    }
}
BENCHMARK(BakeEveryOtherFace)->Unit(benchmark::kMillisecond);

} // namespace
