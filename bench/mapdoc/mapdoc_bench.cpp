/*
 * Times loading, saving, and moving with undo, for a map of 1,000 groups with 100 entities each.
 * Each benchmark builds its own Map, which also saves the file, and counts the 100,000 entities as
 * its items, without the groups.
 */
#include "mapdoc/mapdoc.h"
#include "mapdoc/tests/linkedtypes.h"
#include "mathlib/kmatrix.h"
#include "standin/testworkspace.h"

#include <benchmark/benchmark.h>

namespace {

constexpr int kGroups = 1000, kEntities = 100; // in each group

struct Map {
    Map() {
        // A static runs its initializer once, though each benchmark makes a Map.
        static const bool initialized = (InitMapDocLib(GetLinkedMapTypes()), true);
        (void)initialized;
        document.NewMap("maps/large.kmap");
        // Ends with the constructor, so undo is no longer held off when MoveAllAndUndo runs.
        const CDisableUndo disableUndo;
        for (int i = 0; i < kGroups; ++i) {
            CMapNode* group = document.CreateNodeOfType("CMapGroup", "group");
            for (int j = 0; j < kEntities; ++j) {
                auto* entity = document.CreateNode<CMapGameDataNode>("entity", group);
                entity->SetGameClassName("prop_static");
                entity->SetKeyValue("model", "models/crate.kmdl");
            }
        }
        document.SaveMapFile();
    }
    // Declared before the document, so that it is there first and goes last.
    const TestWorkspace workspace{{"content/village/maps/readme.txt", ""}};
    CMapDoc document;
};

void Load(benchmark::State& state) {
    Map map;
    map.document.ReleaseMapFile(); // an open one isn't read again
    for (auto _ : state) {
        // Only the load is timed, not making and destroying the document.
        state.PauseTiming();
        auto document = std::make_unique<CMapDoc>();
        state.ResumeTiming();
        document->LoadMapFile("maps/large.kmap");
        state.PauseTiming();
        document.reset();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * kGroups * kEntities);
}
BENCHMARK(Load)->Unit(benchmark::kMillisecond);

void Save(benchmark::State& state) {
    Map map;
    for (auto _ : state) map.document.SaveMapFile();
    state.SetItemsProcessed(state.iterations() * kGroups * kEntities);
}
BENCHMARK(Save)->Unit(benchmark::kMillisecond);

void MoveAllAndUndo(benchmark::State& state) {
    Map map;
    KMatrix matrix;
    matrix[0][3] = 1;
    for (auto _ : state) {
        {
            // One scope for all groups, closed by the block, so that a single Undo takes back the
            // whole move.
            const CUndoScope undo("Move");
            for (CMapNode* group : map.document.GetWorld()->GetChildNodes()) group->DoTransform(matrix);
        }
        g_pDataModel->Undo();
    }
    // The history belongs to the global data model and would outlive this map.
    g_pDataModel->WipeUndo();
    state.SetItemsProcessed(state.iterations() * kGroups * kEntities);
}
BENCHMARK(MoveAllAndUndo)->Unit(benchmark::kMillisecond);

} // namespace
