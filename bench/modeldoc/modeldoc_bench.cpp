/*
 * Times loading, saving, and deleting with undo on a document of 20,000 bones. Each benchmark
 * makes its own model, which sets up the library, fills a document and saves it as text before
 * timing starts. Speed is reported in bones.
 */
#include "modeldoc/modeldoc.h"

#include <benchmark/benchmark.h>

namespace {

constexpr int kBones = 20000;

struct Model {
    Model() {
        // A static, so the library is initialized once although each benchmark makes a model.
        static const bool initialized = (InitModelDocLib(), true);
        (void)initialized;
        document = std::make_unique<CModelDoc>();
        for (int i = 0; i < kBones; ++i) document->CreateNode("Bone", ("bone" + std::to_string(i)).c_str());
        document->SaveToText(&text);
    }
    std::unique_ptr<CModelDoc> document;
    std::string text;
};

void Load(benchmark::State& state) {
    Model model;
    for (auto _ : state) model.document->LoadFromText(model.text);
    state.SetItemsProcessed(state.iterations() * kBones);
}
BENCHMARK(Load)->Unit(benchmark::kMillisecond);

void Save(benchmark::State& state) {
    Model model;
    model.document->LoadFromText(model.text); // compares with what the file said
    for (auto _ : state) model.document->SaveToText(&model.text);
    state.SetItemsProcessed(state.iterations() * kBones);
}
BENCHMARK(Save)->Unit(benchmark::kMillisecond);

void DeleteAndUndo(benchmark::State& state) {
    Model model;
    for (auto _ : state) {
        // The undo at the end of a pass brings the bones back for the next one to delete.
        model.document->BeginUndoGroup("Delete");
        const CUtlVector<CModelDocNode*> bones = model.document->FindSingletonNode("Skeleton")->GetChildren();
        model.document->DeleteNodes(bones);
        model.document->Undo();
    }
    state.SetItemsProcessed(state.iterations() * kBones);
}
BENCHMARK(DeleteAndUndo)->Unit(benchmark::kMillisecond);

} // namespace
