// The dependency cache on a large content: 50,000 KV3 files that are all new, the same at the next start and at the
// next operation, and reading a graph of 500,000 files with 5 million references, next to the same rows in SQLite.
//
// For a measure of the first, search the same files for a name: `rg -l NAME FOLDER`. The folder is printed, and kept
// when KEEP_CONTENT is set.

#include "copyrename/assetscache.h"
#include "iface/globals.h"
#include "morv0/logging.h"
#include "morv0/random.h"
#include "standin/testworkspace.h"

#include <sqlite3.h>

#include <cstdlib>
#include <iostream>

#include <benchmark/benchmark.h>

namespace {

// CAssetsCache is given no path below, so this must be the file that it opens itself. With another
// path, ReadCacheFile would fail its check of the count.
constexpr char kCacheFile[] = "game/village/dev/move_assetcache_temp.data";

// The log goes nowhere.
struct Silence {
    // The destructor pops what is pushed here, so the logging of before comes back at the end of
    // each benchmark, however it is left.
    Silence() { LoggingSystem_PushLoggingState(); }
    ~Silence() { LoggingSystem_PopLoggingState(); }
};

struct Content : TestWorkspace {
    static constexpr int kFiles = 50000;

    Content() : TestWorkspace{{"content/village/wood.tga", ""}} {
        // With a fixed seed, each benchmark that makes a Content works on the same files.
        CUniformRandomStreamImpl random(1);
        // The files are spread over a hundred folders of 500 each: number 12345 is
        // data/45/file_12345.kdata.
        const auto name = [](int i) { return CUtlString::CreateFormatted("data/%02d/file_%d.kdata", i % 100, i); };
        for (int i = 0; i < kFiles; ++i) {
            std::string text = "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                               "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n{\n\tm_Items = [\n";
            // Each of the five items refers to one random file, which makes 250,000 references in
            // all. A file may be named twice or name itself.
            for (int item = 0; item < 5; ++item)
                text += CUtlString::CreateFormatted(
                    "\t\t{\n\t\t\tm_sName = \"item %d\"\n\t\t\tm_sLabel = \"A thing that somebody may buy\"\n"
                    "\t\t\tm_nPrice = %d\n\t\t\tm_vOrigin = [%d.5, 0.25, 17.0]\n\t\t\tm_bOnSale = true\n"
                    "\t\t\tm_sModel = resource:\"%s\"\n\t\t},\n",
                    item,
                    random.RandomInt(1, 500),
                    item,
                    name(random.RandomInt(0, kFiles - 1)).c_str());
            // The references in the text leave out "content/village/", which is only the place on
            // the disk.
            Write("content/village/" + name(i), text + "\t]\n}\n");
        }
        Reopen();
        CUtlVector<IAsset*> assets;
        g_pAssetSystem->GetAllAssets(&assets); // the host has looked at its folders long before
        // The flush matters: ListNewContent may end the process with _Exit, which doesn't write
        // out what a stream still holds.
        std::cout << "Content: " << NativePath("content") << std::endl;
    }
};

void ListNewContent(benchmark::State& state) {
    const Content content;
    const Silence silence;
    for (auto _ : state) {
        // Emptying the cache file makes every file new again. Without it, only the first pass
        // would do the work that is measured.
        content.Write(kCacheFile, "");
        CAssetsCache cache;
        cache.UpdateCacheWithUI(nullptr);
        if (!cache.IsUpToDate()) state.SkipWithError("not up to date");
    }
    // Ends the whole process at once, so the destructor of the content doesn't run and its folder
    // stays. No later benchmark runs either.
    if (std::getenv("KEEP_CONTENT")) std::_Exit(0);
}
// The processor time is that of all threads together, while the wall time decides how many passes
// are run.
BENCHMARK(ListNewContent)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

void StartAgain(benchmark::State& state) {
    const Content content;
    const Silence silence;
    // One update before the timing deals with the new files. Each pass then has an object of its
    // own, which knows nothing from the last pass, as after a start of the program.
    CAssetsCache().UpdateCacheWithUI(nullptr);
    for (auto _ : state) CAssetsCache().UpdateCacheWithUI(nullptr);
}
BENCHMARK(StartAgain)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

// What every operation begins with.
void LookForChanges(benchmark::State& state) {
    const Content content;
    const Silence silence;
    // Here one object lives through all passes, unlike in StartAgain, so it begins each update
    // with what it has in memory.
    CAssetsCache cache;
    cache.UpdateCacheWithUI(nullptr);
    for (auto _ : state) cache.UpdateCacheWithUI(nullptr);
}
BENCHMARK(LookForChanges)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

// --- A large graph ---

constexpr int kEntries = 500000, kLinks = 10; // of each entry

// For example, 12345 gives materials/folder_345/material_12345.kmat.
std::string EntryName(int i) {
    return CUtlString::CreateFormatted("materials/folder_%d/material_%d.kmat", i % 1000, i);
}
// Depends on nothing but its arguments, so the cache file and the SQLite table get the same links.
// The ten links of an entry differ from each other, as their steps of 7919 add up to 71,271 at
// most, less than kEntries. Entry 499,999 with link 9 gives 15,571,240, which becomes 71,240.
int Child(int entry, int link) { return int((entry * 31LL + link * 7919LL) % kEntries); }

void ReadCacheFile(benchmark::State& state) {
    const TestWorkspace workspace{{"content/village/wood.tga", ""}};
    const Silence silence;
    std::string data;
    // Appends the bytes of the value as they lie in memory, without padding. The type of the
    // argument decides how many bytes that is, so the casts in the calls below are part of the
    // file format.
    const auto add = [&](auto value) { data.append(reinterpret_cast<const char*>(&value), sizeof(value)); };
    // The head of the file is two numbers of four bytes, the second being the count of the entries
    // that follow.
    add(int32_t(2)), add(int32_t(kEntries));
    for (int i = 0; i < kEntries; ++i) {
        // An entry takes 59 bytes beside its name: 6 here, 1 for the zero that ends the name, 12
        // for the time and the count of links, and 40 for the ten links.
        add(uint8_t(1)), add(int32_t(i)), add(uint8_t(0));
        data.append(EntryName(i)) += '\0';
        add(int64_t(1)), add(int32_t(kLinks));
        for (int link = 0; link < kLinks; ++link) add(int32_t(Child(i, link)));
    }
    workspace.Write(kCacheFile, data);
    for (auto _ : state) {
        CAssetsCache cache;
        cache.LoadCacheFile();
        // A file that was turned down would look like a very fast one, so the count is compared.
        if (cache.GetEntries().Count() != kEntries) state.SkipWithError("the file wasn't read");
    }
}
BENCHMARK(ReadCacheFile)->Unit(benchmark::kMillisecond);

void ReadSqlite(benchmark::State& state) {
    const TestWorkspace workspace{{"content/village/wood.tga", ""}};
    const std::string path = workspace.NativePath("graph.sqlite");
    sqlite3* database = nullptr;
    sqlite3_open(path.c_str(), &database);
    // Compiles one statement. Whoever calls it must finalize the result.
    const auto prepare = [&](const char* text) {
        sqlite3_stmt* statement = nullptr;
        sqlite3_prepare_v2(database, text, -1, &statement, nullptr);
        return statement;
    };
    // Without a journal and in one transaction, a million rows and more go in without work for the
    // disk after each. None of this is timed.
    sqlite3_exec(database,
                 "PRAGMA journal_mode=OFF; BEGIN; CREATE TABLE files(id INTEGER PRIMARY KEY, name TEXT, time INTEGER);"
                 "CREATE TABLE links(parent INTEGER, child INTEGER);",
                 nullptr,
                 nullptr,
                 nullptr);
    sqlite3_stmt *file = prepare("INSERT INTO files VALUES(?, ?, 1)"),
                 *link = prepare("INSERT INTO links VALUES(?, ?)");
    for (int i = 0; i < kEntries; ++i) {
        const std::string name = EntryName(i);
        sqlite3_bind_int(file, 1, i);
        // SQLite makes its own copy of the text, since the name is gone at the end of this pass.
        sqlite3_bind_text(file, 2, name.c_str(), -1, SQLITE_TRANSIENT);
        // A statement must be reset before new values can be bound to it and it can run again.
        sqlite3_step(file), sqlite3_reset(file);
        for (int j = 0; j < kLinks; ++j) {
            sqlite3_bind_int(link, 1, i);
            sqlite3_bind_int(link, 2, Child(i, j));
            sqlite3_step(link), sqlite3_reset(link);
        }
    }
    sqlite3_finalize(file), sqlite3_finalize(link);
    sqlite3_exec(database, "COMMIT", nullptr, nullptr, nullptr);

    for (auto _ : state) {
        std::vector<std::string> names;
        std::vector<std::pair<int, int>> links;
        sqlite3_stmt *files = prepare("SELECT name, time FROM files"),
                     *rows = prepare("SELECT parent, child FROM links");
        // The text of a column is valid only until the next step, so each name is copied into a
        // string.
        while (sqlite3_step(files) == SQLITE_ROW)
            names.emplace_back(reinterpret_cast<const char*>(sqlite3_column_text(files, 0)));
        while (sqlite3_step(rows) == SQLITE_ROW)
            links.emplace_back(sqlite3_column_int(rows, 0), sqlite3_column_int(rows, 1));
        // Every pass prepares its own statements, so that is timed as well. They must be finalized
        // before sqlite3_close, which refuses to close a database with open statements.
        sqlite3_finalize(files), sqlite3_finalize(rows);
        benchmark::DoNotOptimize(links.data());
    }
    sqlite3_close(database);
}
BENCHMARK(ReadSqlite)->Unit(benchmark::kMillisecond);

} // namespace
