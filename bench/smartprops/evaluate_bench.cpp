// Evaluations run again with every step of a drag in the map, so thousands of models must take milliseconds.

#include "morv0/kv3text.h"
#include "schemalib/class_list.h"
#include "schemalib/serialize.h"
#include "smartprops/evaluate.h"

#include <benchmark/benchmark.h>

extern const ClassList g_SmartPropClasses;

// 4096 models, each with the modifiers given.
static void EvaluateGrid(benchmark::State& state, const std::string& modifiers) {
    RegisterClasses(g_SmartPropClasses);
    // The 4096 is 64 × 64, the counts of this grid; whoever changes them must change the factor at
    // SetItemsProcessed too.
    const std::string text =
        "{ m_Variables = [{ _class = \"CSmartPropVariable_Float\" m_VariableName = \"Height\" }] "
        "m_Children = [{ _class = \"CSmartPropElement_Layout2DGrid\" m_nCountW = 64 m_nCountL = 64 m_Children = ["
        "{ _class = \"CSmartPropElement_Model\" m_sModelName = \"models/village/crate.kmdl\" m_Modifiers = [" +
        modifiers + "] }] }] }";
    KeyValues3 stored;
    auto root = std::make_unique<CSmartPropRoot>();
    CUtlString error;
    // The object is loaded only if the text could be parsed. Either step leaves its explanation in
    // error, and the benchmark then reports that instead of a time.
    if (!LoadKV3Text_NoHeader(&stored, &error, text) || !LoadObject(*root, stored, &error))
        return state.SkipWithError(error.c_str());
    CSmartPropLibrary library;
    // The root is handed over here and is empty afterwards; only the definition is used from now
    // on.
    const auto definition = library.MakeDefinition("smartprops/bench.ksmart", std::move(root));
    for (auto _ : state) benchmark::DoNotOptimize(EvaluateSmartProp(*definition));
    // Makes the rate count models, not evaluations: 10 passes are 40,960 items.
    state.SetItemsProcessed(state.iterations() * 4096);
}

BENCHMARK_CAPTURE(EvaluateGrid, plain, "");
BENCHMARK_CAPTURE(EvaluateGrid, random,
                  "{ _class = \"CSmartPropOperation_RandomRotation\" m_vRandomRotationMax = [0, 360, 0] }");
// Height is the variable that EvaluateGrid declares in m_Variables, so the two names must stay the
// same.
BENCHMARK_CAPTURE(EvaluateGrid, expressions,
                  "{ _class = \"CSmartPropOperation_Translate\" m_vPosition = { m_Components = [0, 0, "
                  "{ m_Expression = \"Height + InstanceIndex() / InstanceCount()\" }] } }");
