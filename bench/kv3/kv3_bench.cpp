// A document of 50,000 values as KV3 and, for comparison, the same tree as JSON in RapidJSON's document.
//
// The counter "bytes/value" is what the tree takes in memory.

#include "morv0/kv3text.h"
#include "morv0/random.h"

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <rapidjson/document.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

namespace {

constexpr int kValues = 50000;

// Nodes as model and map documents have them: a few members each, with texts, numbers and vectors.
struct Documents {
    // The tree is the source of the KV3 text, while the JSON is written beside it from the same
    // numbers and names.
    CKeyValues3Context tree;
    std::string kv3, json;
    int values = 0;

    Documents() {
        // The fixed seed gives the same document in each run of the program.
        CUniformRandomStreamImpl random(1);
        KeyValues3* nodes = tree.Root()->AddMember("m_nodes");
        json = "{\"m_nodes\":[";
        // The count starts at 2 for the root and the array. A node adds 13: itself, six plain
        // members, the vector with its three numbers, and the table with its one. After 3846 nodes
        // the count is exactly 50,000.
        for (values = 2; values < kValues;) {
            int id = random.RandomInt(0, 100000);
            float weight = random.RandomFloat();
            // The third number is whole, from 0 to 63, while the other two have fractions.
            float origin[3] = {random.RandomFloat(-500, 500), random.RandomFloat(-500, 500), float(id % 64)};
            std::string name = "node_" + std::to_string(id),
                        model = "models/props/crate_" + std::to_string(id % 50) + ".kmdl";

            KeyValues3* node = nodes->ArrayAddToTail();
            node->SetMemberString("_class", "CModelNode");
            node->SetMemberInt("m_nNodeID", id);
            node->SetMemberString("m_sName", name);
            node->SetMemberString("m_sModel", model);
            node->SetMemberFloat("m_flWeight", weight);
            node->SetMemberBool("m_bEnabled", id % 2);
            node->SetMemberFloatArray("m_vOrigin", origin);
            node->SetMemberEmptyTable("m_attributes")->SetMemberInt("m_nFlags", id % 8);
            values += 13;

            // The length is what snprintf wanted to write, even when the text is cut, so a node
            // must stay below 512 characters for the append further down. Nine digits are enough
            // to get the same float back. The comma goes before a node, except for the first,
            // which is known by the bracket at the end of the text so far.
            char text[512];
            int length =
                std::snprintf(text,
                              sizeof(text),
                              "%s{\"_class\":\"CModelNode\",\"m_nNodeID\":%d,\"m_sName\":\"%s\",\"m_sModel\":\"%s\","
                              "\"m_flWeight\":%.9g,\"m_bEnabled\":%s,\"m_vOrigin\":[%.9g,%.9g,%.1f],"
                              "\"m_attributes\":{\"m_nFlags\":%d}}",
                              json.back() == '[' ? "" : ",",
                              id,
                              name.c_str(),
                              model.c_str(),
                              weight,
                              id % 2 ? "true" : "false",
                              origin[0],
                              origin[1],
                              origin[2],
                              id % 8);
            json.append(text, length);
        }
        json += "]}";
        // The KV3 text comes without its header, so the benchmarks read and write it with the
        // functions for that.
        SaveKV3Text_NoHeader(*tree.Root(), nullptr, &kv3);
    }
};
const Documents& Sample() {
    // Made at the first call and shared by all benchmarks. Each of them calls this before its
    // loop, which keeps the making out of the time.
    static const Documents documents;
    return documents;
}

size_t HeapInUse() {
    // Large blocks that malloc maps on their own are missing from uordblks and stand in hblkhd, so
    // both are needed.
    struct mallinfo2 info = mallinfo2();
    return info.uordblks + info.hblkhd;
}

void Report(benchmark::State& state, size_t text, size_t memory) {
    state.SetBytesProcessed(int64_t(state.iterations() * text));
    // The benchmarks that write pass no memory, and their counter shows 0.
    state.counters["bytes/value"] = double(memory) / Sample().values;
}

void ParseKV3(benchmark::State& state) {
    const std::string& text = Sample().kv3;
    size_t memory = 0;
    for (auto _ : state) {
        // The difference is taken while the context is still alive, so it holds the whole tree.
        // The context itself is on the stack and is added by its size. Every pass measures, and
        // the last one is reported.
        size_t before = HeapInUse();
        CKeyValues3Context context;
        if (!LoadKV3Text_NoHeader(context.Root(), nullptr, text)) state.SkipWithError("not loaded");
        memory = HeapInUse() - before + sizeof(context);
    }
    Report(state, text.size(), memory);
}

void ParseRapidJson(benchmark::State& state) {
    const std::string& text = Sample().json;
    size_t memory = 0;
    for (auto _ : state) {
        size_t before = HeapInUse();
        rapidjson::Document document;
        // Parse leaves the text as it is and keeps its strings in the document, so each pass can
        // read the same text.
        if (document.Parse(text.c_str(), text.size()).HasParseError()) state.SkipWithError("not loaded");
        memory = HeapInUse() - before + sizeof(document);
    }
    Report(state, text.size(), memory);
}

void WriteKV3(benchmark::State& state) {
    CKeyValues3Context context;
    // The tree is read once, and the loop only writes it. The size of the text is known after the
    // loop, from the last pass.
    LoadKV3Text_NoHeader(context.Root(), nullptr, Sample().kv3);
    std::string text;
    for (auto _ : state) benchmark::DoNotOptimize(SaveKV3Text_NoHeader(*context.Root(), nullptr, &text));
    Report(state, text.size(), 0);
}

void WriteRapidJson(benchmark::State& state) {
    rapidjson::Document document;
    document.Parse(Sample().json.c_str());
    size_t size = 0;
    for (auto _ : state) {
        rapidjson::StringBuffer buffer;
        rapidjson::Writer<rapidjson::StringBuffer> writer(buffer);
        document.Accept(writer);
        // The copy gives the result as a std::string, as WriteKV3 does, and is part of the time.
        std::string text(buffer.GetString(), buffer.GetSize());
        size = text.size();
    }
    Report(state, size, 0);
}

BENCHMARK(ParseKV3)->Unit(benchmark::kMicrosecond);
BENCHMARK(ParseRapidJson)->Unit(benchmark::kMicrosecond);
BENCHMARK(WriteKV3)->Unit(benchmark::kMicrosecond);
BENCHMARK(WriteRapidJson)->Unit(benchmark::kMicrosecond);

} // namespace
