// What editing elements costs. A change of a value must allocate nothing while undo is off.

#include "allocations.h"
#include "datamodel/element.h"

#include <benchmark/benchmark.h>

static CDmElement* MakeElement(DmFileId_t file) {
    return g_pDataModel->GetElement(g_pDataModel->CreateElement("Thing", "thing", file));
}

static void SetValues(benchmark::State& state, bool undo) {
    const DmFileId_t file = g_pDataModel->FindOrCreateFileId("z:/bench.dmx");
    // The element and its attribute are made without undo, whatever the benchmark asks for. The
    // wanted state is set after that.
    g_pDataModel->SetUndoEnabled(false);
    CDmAttribute* attribute = MakeElement(file)->CreateAttribute("value", DmAttributeType_t::Float);
    g_pDataModel->SetUndoEnabled(undo);
    // Taken after the preparation, so the counters below show only what the loop allocates.
    const int64_t allocations = s_nAllocations, bytes = s_nAllocatedBytes;
    for (auto _ : state) {
        const CUndoScope scope("set");
        // The numbers up to 1,000,000 are all exact as floats, so each call has a value different
        // from the last, also from one pass to the next. A repeated value might be no change at
        // all.
        for (int i = 0; i < 1'000'000; ++i) attribute->SetValue(float(i + 1));
    }
    state.SetItemsProcessed(state.iterations() * 1'000'000);
    // Allocations are given for a whole pass of a million changes, but the bytes for a single
    // change, hence the 1e6 below.
    state.counters["allocations"] = double(s_nAllocations - allocations) / double(state.iterations());
    state.counters["bytes/change"] = double(s_nAllocatedBytes - bytes) / double(state.iterations()) / 1e6;
    g_pDataModel->RemoveFileId(file);
    // Leaves no history and undo switched on for the benchmarks that follow.
    g_pDataModel->WipeUndo();
    g_pDataModel->SetUndoEnabled(true);
}
BENCHMARK_CAPTURE(SetValues, million_without_undo, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(SetValues, million_with_undo, true)->Unit(benchmark::kMillisecond);

static void CreateDocument(benchmark::State& state) {
    const CDisableUndo disableUndo;
    for (auto _ : state) {
        const DmFileId_t file = g_pDataModel->FindOrCreateFileId("z:/bench.dmx");
        CDmElement* root = MakeElement(file);
        CDmArrayRef<DmElementHandle_t> children(root, "children", true);
        for (int i = 0; i < 100'000; ++i) {
            CDmElement* element = MakeElement(file);
            children.AddToTail(element->GetHandle());
            // No attribute was created beforehand, unlike in SetValues, so each value is set on a
            // fresh element by its name.
            for (const char* name : {"a", "b", "c", "d", "e", "f", "g", "h"}) element->SetValue(name, float(i));
        }
        // Removing the 100,000 elements is part of the time, and lets the next pass begin with an
        // empty file.
        g_pDataModel->RemoveFileId(file);
    }
    state.SetItemsProcessed(state.iterations() * 100'000);
}
BENCHMARK(CreateDocument)->Unit(benchmark::kMillisecond);

// Many elements that refer to one, as the parts of a map do: each of them must find its own reference when it goes.
static void DestroyReferrersOfOneElement(benchmark::State& state) {
    const CDisableUndo disableUndo;
    const DmFileId_t file = g_pDataModel->FindOrCreateFileId("z:/bench.dmx");
    const DmElementHandle_t parent = MakeElement(file)->GetHandle();
    // One vector serves all passes, its handles being replaced in each.
    std::vector<DmElementHandle_t> children(state.range());
    for (auto _ : state) {
        for (DmElementHandle_t& child : children) {
            // Creation is timed together with destruction. The parent is made once and outlives
            // all its children.
            child = MakeElement(file)->GetHandle();
            g_pDataModel->GetElement(child)->SetValue("parent", parent);
        }
        // The children go in the order in which they came. If finding a reference took longer with
        // more referrers, the items per second would drop from the run with 10,000 to the one with
        // 100,000.
        for (const DmElementHandle_t child : children) g_pDataModel->DestroyElement(child);
    }
    g_pDataModel->RemoveFileId(file);
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(DestroyReferrersOfOneElement)->Unit(benchmark::kMillisecond)->Arg(10'000)->Arg(100'000);
