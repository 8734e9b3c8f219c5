// A million triangles simplified to a tenth, beside the same work done by meshoptimizer.

#include "meshprocessing/quadricsimplifier.h"

#include <benchmark/benchmark.h>
#include <meshoptimizer.h>

namespace {

// Hills of 1,000,000 triangles.
QuadricMesh_t MakeHills() {
    // 708 points a side make 707 x 707 squares, or 999,698 triangles.
    constexpr int SIZE = 708;
    QuadricMesh_t mesh;
    for (int y = 0; y < SIZE; ++y)
        for (int x = 0; x < SIZE; ++x)
            mesh.positions.push_back(
                {float(x), float(y), 40 * std::sin(float(x) * 0.03f) * std::cos(float(y) * 0.02f)});
    for (int y = 1; y < SIZE; ++y)
        for (int x = 1; x < SIZE; ++x) {
            // d is the current point and the others lie before it, which is why both loops start
            // at 1. At x = 1, y = 1 this gives a = 0, b = 1, c = 708, d = 709, and the triangles
            // (0, 1, 709) and (0, 709, 708).
            int d = y * SIZE + x, c = d - 1, b = d - SIZE, a = b - 1;
            mesh.indices.insert(mesh.indices.end(), {a, b, d, a, d, c});
        }
    return mesh;
}

void Simplify(benchmark::State& state) {
    QuadricMesh_t hills = MakeHills(), result;
    for (auto _ : state) result = SimplifyTriangles(hills.positions, hills.indices, 0.00034);
    state.counters["triangles"] = result.indices.Count() / 3;
}
BENCHMARK(Simplify)->Unit(benchmark::kMillisecond);

void SimplifyWithMeshoptimizer(benchmark::State& state) {
    QuadricMesh_t hills = MakeHills();
    // The indices are converted to unsigned outside the timed loop. The result has room for as
    // many as went in, because meshoptimizer may write that many when it can't simplify.
    std::vector<unsigned> indices(hills.indices.begin(), hills.indices.end()), result(indices.size());
    size_t count = 0;
    // The target is 299,909 indices, about 99,970 triangles. An error limit of 1 is relative to
    // the size of the mesh, so it hardly holds the simplifier back.
    for (auto _ : state)
        count = meshopt_simplify(result.data(),
                                 indices.data(),
                                 indices.size(),
                                 &hills.positions[0].x,
                                 hills.positions.size(),
                                 sizeof(Vector),
                                 indices.size() / 10,
                                 1,
                                 0,
                                 nullptr);
    // The count is of indices, three to a triangle.
    state.counters["triangles"] = double(count / 3);
}
BENCHMARK(SimplifyWithMeshoptimizer)->Unit(benchmark::kMillisecond);

} // namespace
