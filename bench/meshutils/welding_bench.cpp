// A million corners of triangles, and the same work done by meshoptimizer.

#include "meshutils/mesh.h"
#include "polygonmesh/triangulation.h"

#include <benchmark/benchmark.h>
#include <meshoptimizer.h>

namespace {

// 408 x 408 squares with six corners each are 998,784 corners.
constexpr int kSide = 408; // about a million corners

const CUtlVector<Vector>& GetCorners() {
    // Built on the first call and then returned by reference, so the benchmarks share one array
    // and mustn't change it.
    static const CUtlVector<Vector> corners = [] {
        CUtlVector<Vector> all;
        // A grid point is computed from the same integers wherever it is used, so its copies are
        // equal bit for bit and an exact comparison finds them. The 998,784 corners come down to
        // 409 x 409 = 167,281 positions.
        auto At = [](int x, int y) { return Vector(float(x) * 3.7f, float(y) * 1.3f, std::sin(float(x * y))); };
        for (int y = 0; y < kSide; ++y)
            for (int x = 0; x < kSide; ++x)
                all.insert(all.end(),
                           {At(x, y), At(x + 1, y), At(x + 1, y + 1), At(x, y), At(x + 1, y + 1), At(x, y + 1)});
        return all;
    }();
    return corners;
}

void WeldPositions(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(WeldIdenticalPositions(GetCorners()));
}
BENCHMARK(WeldPositions)->Unit(benchmark::kMillisecond);

void WeldPositionsMeshoptimizer(benchmark::State& state) {
    const CUtlVector<Vector>& corners = GetCorners();
    for (auto _ : state) {
        std::vector<unsigned> remap(corners.size());
        // Without an index buffer each corner counts as its own vertex. The call returns the
        // number of distinct ones and fills remap with the new place of each corner; the copying
        // below needs both.
        const size_t count = meshopt_generateVertexRemap(
            remap.data(), nullptr, corners.size(), corners.data(), corners.size(), sizeof(Vector));
        std::vector<Vector> positions(count);
        meshopt_remapVertexBuffer(positions.data(), corners.data(), corners.size(), sizeof(Vector), remap.data());
        benchmark::DoNotOptimize(positions);
    }
}
BENCHMARK(WeldPositionsMeshoptimizer)->Unit(benchmark::kMillisecond);

void WeldMesh(benchmark::State& state) {
    const CUtlVector<Vector>& corners = GetCorners();
    CMesh mesh;
    mesh.AllocateMesh(corners.Count(), corners.Count(), 3);
    // Each corner starts as a vertex of its own, so nothing is shared before welding.
    for (int i = 0; i < corners.Count(); ++i) mesh.SetPosition(i, corners[i]), mesh.m_Indices[i] = i;
    for (auto _ : state) {
        // Welding changes the mesh, so each pass starts from a fresh copy, and the copy is part of
        // the time.
        CMesh welded = mesh;
        welded.WeldVertices(0.001f);
        benchmark::DoNotOptimize(welded);
    }
}
BENCHMARK(WeldMesh)->Unit(benchmark::kMillisecond);

} // namespace
