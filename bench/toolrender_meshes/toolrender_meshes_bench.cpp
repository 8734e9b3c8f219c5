// The buffers of a mesh of a million triangles, beside copying its data out of the mesh.

#include "iface/resourcesystem.h"
#include "standin_render/renderer.h"
#include "toolrender/meshes/renderdata.h"
#include "toolrender/meshes/samples.h"

#include <benchmark/benchmark.h>

namespace {

// Squares with positions, normals, tangents and texture coordinates.
const CPolygonMesh& GetMesh() {
    // Built at the first call; later calls, from either benchmark, get the same mesh.
    static const CPolygonMesh mesh = [] {
        // 708 × 708 squares are 501,264, or 1,002,528 triangles. A row has one vertex more than
        // squares, which makes 709 × 709 = 502,681 vertices.
        constexpr int kSide = 708, kWidth = kSide + 1;
        CPolygonMesh made;
        made.m_VertexData.FindOrCreateStream(MeshSemantic::Position, MeshValueKind::Vector);
        made.m_FaceVertexData.FindOrCreateStream(MeshSemantic::Normal, MeshValueKind::Vector);
        made.m_FaceVertexData.FindOrCreateStream(MeshSemantic::Tangent, MeshValueKind::Vector4D);
        made.m_FaceVertexData.FindOrCreateStream(MeshSemantic::Texcoord, MeshValueKind::Vector2D);
        made.Topology().AddVertices(kWidth * kWidth);
        const CUtlVector<VertexHandle_t> vertices = made.GetAllVertices();
        // Vertex i lies in column i % 709 of row i / 709: 709 is at (0, 1, 0), 710 at (1, 1, 0).
        MeshStreamWriter<Vector> positions(made.m_VertexData, MeshSemantic::Position);
        for (int i = 0; i < vertices.Count(); ++i)
            positions.values[size_t(i)] = Vector(float(i % kWidth), float(i / kWidth), 0);
        for (int y = 0; y < kSide; ++y)
            for (int x = 0; x < kSide; ++x) {
                // The first corner of a square. Rows are counted in vertices, so the factor is
                // kWidth; the last square ends at vertex 502,680, the last there is.
                const int a = y * kWidth + x;
                // The corners go around the square: for x = 0, y = 1 they are 709, 710, 1419,
                // 1418. Taken row by row, the outline would cross itself.
                made.Topology().AddFace(
                    std::array{vertices[a], vertices[a + 1], vertices[a + 1 + kWidth], vertices[a + kWidth]});
            }
        return made;
    }();
    return mesh;
}

void CopyMeshData(benchmark::State& state) {
    const CPolygonMesh& mesh = GetMesh();
    for (auto _ : state)
        for (SubdivisionPatchData data : {SubdivisionPatchData::OfVertices, SubdivisionPatchData::OfCorners}) {
            const bool isOfVertices = data == SubdivisionPatchData::OfVertices;
            // The ids must come from the same side of the mesh, vertices or face corners, that
            // GetStreamSamples is told to read.
            const auto& layout = isOfVertices ? mesh.m_VertexData.GetLayout() : mesh.m_FaceVertexData.GetLayout();
            for (PolygonMeshStreamId_t id : layout.GetUsedStreamIds())
                benchmark::DoNotOptimize(GetStreamSamples(mesh, data, id));
        }
}
BENCHMARK(CopyMeshData)->Unit(benchmark::kMillisecond);

void BuildMeshBuffers(benchmark::State& state) {
    const StandInRenderer renderer;
    ResourceBinding_t resource;
    const MeshRenderMaterial_t material{&resource};
    for (auto _ : state) {
        // New in every pass, so that Update has no buffers from the pass before to build on.
        CPolygonMeshRenderData data;
        benchmark::DoNotOptimize(data.Update(GetMesh(), {&material, 1}));
    }
}
BENCHMARK(BuildMeshBuffers)->Unit(benchmark::kMillisecond);

} // namespace
