/*
 * Times three things: updating 10,000 smart props after all have moved, updating a path of 1,000
 * nodes after it has moved, and sampling such a path. Each benchmark builds its own Map, a new
 * document in a workspace with one small smart prop file. The first two change origins and then
 * call FrameUpdate within the timed loop.
 */
#include "mapdoc/mapdoc.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/smartprops/smartprop.h"
#include "mapdoc/tests/linkedtypes.h"
#include "movieobjects/movieobjects.h"
#include "schemalib/class_list.h"
#include "standin/testworkspace.h"

#include <benchmark/benchmark.h>

extern const ClassList g_SmartPropClasses;

namespace {

struct Map {
    Map() {
        // The comma runs the three steps from left to right, once for all benchmarks; the last
        // value only initializes the flag.
        static const bool initialized = (InitMapDocLib(GetLinkedMapTypes()),
                                         g_pDataModel->AddElementClasses(g_MovieObjectClasses),
                                         RegisterClasses(g_SmartPropClasses),
                                         true);
        (void)initialized;
        document.NewMap("maps/props.kmap");
    }
    const TestWorkspace workspace{
        {"content/village/maps/readme.txt", ""},
        {"content/village/prop.ksmart",
         "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
         "format:smartprop2:version{4dddb66e-c6ed-4bd0-a4ef-afb45a02acc2} -->\n{ m_Children = ["
         "{ _class = \"CSmartPropElement_Model\" m_nElementID = 1 m_sModelName = \"a.kmdl\" },"
         "{ _class = \"CSmartPropElement_Model\" m_nElementID = 2 m_sModelName = \"b.kmdl\" }] }"}};
    CMapDoc document;
    // A member rather than a local of the constructor, so undo stays off for the whole benchmark
    // and the passes don't fill the history.
    const CDisableUndo disableUndo;
};

void MoveSmartProps(benchmark::State& state) {
    Map map;
    std::vector<CMapSmartProp*> props;
    CSmartPropResourceName name;
    name.Set("prop.ksmart");
    for (int i = 0; i < 10000; ++i) {
        props.push_back(map.document.CreateNode<CMapSmartProp>("prop"));
        props.back()->SetSmartPropFilename(name);
    }
    // Updates the new props before the clock starts, so that the loop times only moves.
    map.document.FrameUpdate();
    for (auto _ : state) {
        // The props aren't moved back, so the x of each grows by 1 a pass, and one update serves
        // all the moves.
        for (CMapSmartProp* prop : props) prop->SetOrigin(prop->GetOrigin() + Vector(1, 0, 0));
        map.document.FrameUpdate();
    }
    state.SetItemsProcessed(state.iterations() * int64_t(props.size()));
}
BENCHMARK(MoveSmartProps)->Unit(benchmark::kMillisecond);

void MovePath(benchmark::State& state) {
    Map map;
    auto* path = map.document.CreateNode<CMapPath>("path");
    for (int i = 0; i < 1000; ++i) path->AddPathNode()->SetOrigin({float(i), 0, 0});
    for (auto _ : state) {
        // Only the path itself is moved, while the items counted are its 1,000 nodes.
        path->SetOrigin(path->GetOrigin() + Vector(1, 0, 0));
        map.document.FrameUpdate();
    }
    state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(MovePath)->Unit(benchmark::kMillisecond);

void SamplePath(benchmark::State& state) {
    Map map;
    auto* path = map.document.CreateNode<CMapPath>("path");
    for (int i = 0; i < 1000; ++i) path->AddPathNode()->SetOrigin({float(i), 0, 0});
    // DoNotOptimize keeps the compiler from dropping the unused result.
    for (auto _ : state) benchmark::DoNotOptimize(path->SamplePath(true, 5));
    state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(SamplePath)->Unit(benchmark::kMillisecond);

} // namespace
