// Saving and loading 10,000 small objects, and how many allocations loading takes beyond the members' own.

#include "schemalib/serialize.h"

#include <atomic>
#include <benchmark/benchmark.h>
#include <cstdlib>
#include <new>

// Atomic, because any thread may allocate.
static std::atomic<int64_t> g_Allocations;
// Replaces the operator for the whole program, so allocations by standard containers are counted
// too. Direct calls of malloc are not.
void* operator new(size_t size) {
    ++g_Allocations;
    if (void* block = malloc(size)) return block;
    throw std::bad_alloc();
}
// Blocks come from malloc, so both forms of delete must hand them to free.
void operator delete(void* block) noexcept { free(block); }
void operator delete(void* block, size_t) noexcept { free(block); }

namespace {

struct CWaypoint {
    FIELDS(CWaypoint)
    FIELD(CUtlString, m_Name, "a name that needs memory of its own")
    FIELD(int, m_nId)
    FIELD(bool, m_bEnabled, true)
    FIELD(float, m_flRadius, 16)
    FIELD(CUtlVector<float>, m_Weights)
    END_FIELDS
};
struct CRoute {
    FIELDS(CRoute)
    FIELD(CUtlVector<CWaypoint>, m_Waypoints)
    END_FIELDS
};
CLASS(CWaypoint, void)
CLASS(CRoute, void)

constexpr int kCount = 10000;

CRoute MakeRoute() {
    CRoute route;
    route.m_Waypoints.resize(kCount);
    // The id and three weights are set, and the other members keep their defaults.
    for (int i = 0; i < kCount; ++i) route.m_Waypoints[i].m_nId = i, route.m_Waypoints[i].m_Weights = {1, 2, 3};
    return route;
}

void SaveObjects(benchmark::State& state) {
    CRoute route = MakeRoute();
    for (auto _ : state) {
        // A new document for each pass, so its creation and release are timed as well.
        CKeyValues3Context document;
        SaveObject(route, *document.Root());
    }
    state.SetItemsProcessed(state.iterations() * kCount);
}
BENCHMARK(SaveObjects)->Unit(benchmark::kMillisecond);

void LoadObjects(benchmark::State& state) {
    CKeyValues3Context document;
    SaveObject(MakeRoute(), *document.Root());
    int64_t before = 0;
    for (auto _ : state) {
        // A fresh route, so that no memory from the pass before is reused.
        CRoute route;
        // Read after the route is made, so that only loading is counted. Two lines down the
        // variable turns from a reading into a difference, and the last pass's difference is what
        // the counter divides: 30,000 allocations would show as 3 per object.
        before = g_Allocations;
        LoadObject(route, *document.Root());
        before = g_Allocations - before;
    }
    // Each has a text and an array; the default text is needed as soon as an object is made.
    state.counters["allocations per object"] = double(before) / kCount;
    state.SetItemsProcessed(state.iterations() * kCount);
}
BENCHMARK(LoadObjects)->Unit(benchmark::kMillisecond);

} // namespace
