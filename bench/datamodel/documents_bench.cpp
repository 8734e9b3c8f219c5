// Large documents, beside the same data as protocol buffers with a message for each attribute: loading and saving may
// take twice the time and half as much memory again.

#include "allocations.h"
#include "datamodel/element.h"

#include <benchmark/benchmark.h>
#include <google/protobuf/struct.pb.h>

namespace {

// The root is one of them, which leaves 999,999 children with eight numbers each.
constexpr int kElements = 1'000'000;
constexpr const char* kNames[] = {
    "origin_x", "origin_y", "origin_z", "angle", "radius", "brightness", "falloff", "fade"};

// What a benchmark holds at most, beyond what was there before.
class PeakMemory {
public:
    // The default argument is read at the moment of the call, so the base is what is in use just
    // then. A caller can give a lower base to include memory that was there already.
    explicit PeakMemory(benchmark::State& state, int64_t before = s_nBytesInUse) : m_State(state), m_nBefore(before) {
        // Forgets earlier peaks, which would otherwise hide a smaller one.
        s_nPeakBytes = s_nBytesInUse.load();
    }
    // The result is written when the object goes, so its scope decides what is measured.
    ~PeakMemory() { m_State.counters["peak MB"] = double(s_nPeakBytes - m_nBefore) / 1e6; }

private:
    benchmark::State& m_State;
    const int64_t m_nBefore;
};

DmElementHandle_t MakeDocument(DmFileId_t file) {
    const auto make = [&] { return g_pDataModel->GetElement(g_pDataModel->CreateElement("Thing", "thing", file)); };
    CDmElement* root = make();
    CUtlVector<DmElementHandle_t> children;
    for (int i = 1; i < kElements; ++i) {
        CDmElement* element = make();
        children.push_back(element->GetHandle());
        for (const char* name : kNames) element->SetValue(name, float(i));
    }
    // The handles are gathered first and handed to the attribute in one call, not one by one.
    CDmArrayRef<DmElementHandle_t>(root, "children", true).SwapArray(children);
    g_pDataModel->SetFileRoot(file, root->GetHandle());
    return root->GetHandle();
}

// The document as text or bytes, made once.
std::map<std::string, std::string> s_Documents;
const std::string& GetDocument(const char* encoding) {
    // The lookup adds an empty string for a new encoding, and empty means not made yet. References
    // into a map stay valid when others are added, so callers may keep the result.
    std::string& document = s_Documents[encoding];
    if (!document.empty()) return document;
    const CDisableUndo disableUndo;
    g_pDataModel->Init();
    static constexpr DmFormat_t kFormats[] = {{"bench", "", "dmx", "binary", {}}};
    // Each encoding comes through here once, but the format may be added only the first time.
    if (!g_pDataModel->FindFormat("bench")) g_pDataModel->AddFormats(kFormats);
    const DmFileId_t file = g_pDataModel->FindOrCreateFileId("z:/bench.dmx");
    CUtlBuffer buffer;
    g_pDataModel->Serialize(buffer, encoding, "bench", MakeDocument(file));
    // The elements go as soon as they are written, since Load uses the same file name for its own.
    g_pDataModel->RemoveFileId(file);
    return document = buffer.View();
}

// All loads share one file name, so Close must come before the next Load.
DmElementHandle_t Load(const char* encoding) {
    CUtlBuffer buffer = CUtlBuffer::Reading(GetDocument(encoding));
    DmElementHandle_t root;
    g_pDataModel->Unserialize(buffer, encoding, "bench", "z:/bench.dmx", DmIdConflictPolicy_t::KeepExisting, &root);
    return root;
}
void Close() { g_pDataModel->RemoveFileId(g_pDataModel->FindFileId("z:/bench.dmx")); }

void LoadDocument(benchmark::State& state, const char* encoding) {
    // Makes the document before the clock and the measure of memory start. Load then finds it
    // ready.
    GetDocument(encoding);
    int64_t documentBytes = 0;
    // The documents of other encodings made earlier are still in memory, so all of them are taken
    // off.
    for (const auto& [name, document] : s_Documents) documentBytes += int64_t(document.size());
    const PeakMemory peak(state, documentBytes); // elements keep their memory for the next ones, which counts too
    for (auto _ : state) {
        Load(encoding);
        // Removing the elements isn't part of loading, but must happen before the next pass.
        state.PauseTiming();
        Close();
        state.ResumeTiming();
    }
}
BENCHMARK_CAPTURE(LoadDocument, binary, "binary")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadDocument, keyvalues2, "keyvalues2")->Unit(benchmark::kMillisecond);

void SaveDocument(benchmark::State& state, const char* encoding) {
    const DmElementHandle_t root = Load(encoding);
    {
        // The inner block ends the measure before Close. The loaded document was there before it
        // and so doesn't count, only what saving takes on top.
        const PeakMemory peak(state);
        for (auto _ : state) {
            // A new buffer in each pass, so its growth counts in time and memory.
            CUtlBuffer buffer;
            g_pDataModel->Serialize(buffer, encoding, "bench", root);
        }
    }
    Close();
}
BENCHMARK_CAPTURE(SaveDocument, binary, "binary")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(SaveDocument, keyvalues2, "keyvalues2")->Unit(benchmark::kMillisecond);

// Follows every edit after which an element may be unreachable.
void SearchOrphans(benchmark::State& state) {
    // One load serves all passes, which search the same million elements each time.
    Load("binary");
    for (auto _ : state) g_pDataModel->FindAndDeleteOrphanedElements();
    Close();
}
BENCHMARK(SearchOrphans)->Unit(benchmark::kMillisecond);

// --- The same as protocol buffers -----------------------------------------------------------------------

google::protobuf::ListValue MakeProtobuf() {
    google::protobuf::ListValue list;
    for (int i = 0; i < kElements; ++i) {
        // The fields are a map from names to values. Each message gets eleven: type, name and id,
        // which an element has too, and the eight numbers.
        auto& fields = *list.add_values()->mutable_struct_value()->mutable_fields();
        fields["type"].set_string_value("Thing");
        fields["name"].set_string_value("thing");
        fields["id"].set_string_value("0123456789abcdef");
        for (const char* name : kNames) fields[name].set_number_value(i);
    }
    return list;
}

void LoadProtobuf(benchmark::State& state) {
    // The messages are gone at the end of this line. Only the bytes remain, and they belong to the
    // base of the peak.
    const std::string bytes = MakeProtobuf().SerializeAsString();
    const PeakMemory peak(state);
    for (auto _ : state) {
        google::protobuf::ListValue list;
        list.ParseFromString(bytes);
        state.PauseTiming();
        list.Clear();
        state.ResumeTiming();
    }
}
BENCHMARK(LoadProtobuf)->Unit(benchmark::kMillisecond);

void SaveProtobuf(benchmark::State& state) {
    // The messages exist before the measure begins, so the peak shows only what the written string
    // takes, as in SaveDocument.
    const google::protobuf::ListValue list = MakeProtobuf();
    const PeakMemory peak(state);
    for (auto _ : state) benchmark::DoNotOptimize(list.SerializeAsString());
}
BENCHMARK(SaveProtobuf)->Unit(benchmark::kMillisecond);

} // namespace
