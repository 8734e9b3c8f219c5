// Hulls of 10,000 points, beside the same work done by Qhull.

#include "meshprocessing/quickhull.h"

#include <benchmark/benchmark.h>
#include <libqhull_r/qhull_ra.h>
#include <random>

namespace {

// All on the hull, or most of them inside.
std::vector<Vector> MakePoints(bool onSphere) {
    // The seed is fixed, so each call gives the same points and both libraries work on equal
    // input.
    std::mt19937 random(1);
    std::normal_distribution<float> normal;
    std::vector<Vector> points(10000);
    for (Vector& p : points) {
        p = Vector(normal(random), normal(random), normal(random)) * 100;
        // Scaling by 100 / Length moves a point to radius 100: one at distance 250 is multiplied
        // by 0.4.
        if (onSphere) p *= 100 / p.Length();
    }
    return points;
}

void Hull(benchmark::State& state, bool onSphere) {
    auto points = MakePoints(onSphere);
    CQuickHull hull;
    for (auto _ : state) hull.Construct(points);
    state.counters["vertices"] = hull.m_Vertices.Count();
}
BENCHMARK_CAPTURE(Hull, Sphere, true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Hull, Cloud, false)->Unit(benchmark::kMillisecond);

void HullWithQhull(benchmark::State& state, bool onSphere) {
    std::vector<double> coordinates;
    for (const Vector& p : MakePoints(onSphere)) coordinates.insert(coordinates.end(), {p.x, p.y, p.z});
    // Qhull takes its command as a writable string, so this is an array and not a pointer to a
    // literal.
    char command[] = "qhull";
    for (auto _ : state) {
        qhT qhull;
        // The state must be zeroed before its first use by qh_new_qhull.
        qh_zero(&qhull, stderr);
        // False says that the coordinates stay ours, so Qhull doesn't free the vector's memory.
        qh_new_qhull(&qhull, 3, int(coordinates.size() / 3), coordinates.data(), False, command, nullptr, stderr);
        // Read before the state is freed below.
        state.counters["vertices"] = qhull.num_vertices;
        // This frees the long blocks only. The short ones and the allocator itself go with
        // qh_memfreeshort, which has to come last.
        qh_freeqhull(&qhull, !qh_ALL);
        int size, count;
        qh_memfreeshort(&qhull, &size, &count);
    }
}
BENCHMARK_CAPTURE(HullWithQhull, Sphere, true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(HullWithQhull, Cloud, false)->Unit(benchmark::kMillisecond);

} // namespace
