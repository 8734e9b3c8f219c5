/*
 * Estimates what elements cost in bytes, and lists the texts of the symbol table with their uses.
 * GetUsage measures one element; EstimateMemoryUsage adds that up over a walk, DisplayMemoryStats
 * by type, for PrintRow to print. What one kind of bytes already holds is subtracted from the
 * other, so that Total can simply add them.
 */
#include "datamodel/diagnostics.h"

#include "datamodel/graph.h"
#include "datamodel/values.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/files.h"
#include "morv0/logging.h"

#include <algorithm>
#include <cstring>

// --- Memory ---------------------------------------------------------------------------------------------

DmMemoryUsage_t& DmMemoryUsage_t::operator+=(const DmMemoryUsage_t& other) {
    outer += other.outer;
    inner += other.inner;
    datamodel += other.datamodel;
    refs += other.refs;
    atts += other.atts;
    data += other.data;
    attributeCount += other.attributeCount;
    return *this;
}

// What the value has allocated for itself.
template <class T> static int64_t AllocatedBytes(const T& value) {
    // Stays 0 for types that are neither arrays nor binary blocks. Sizes count, not capacities: an
    // array of three values of 4 bytes gives 12, whatever room it has to spare.
    int64_t bytes = 0;
    if constexpr (kIsDmArray<T>) {
        bytes = int64_t(value.size() * sizeof(value[0]));
        if constexpr (std::is_same_v<T, CUtlVector<CUtlBinaryBlock>>)
            for (const CUtlBinaryBlock& block : value) bytes += block.Length();
    } else if constexpr (std::is_same_v<T, CUtlBinaryBlock>)
        bytes = value.Length();
    return bytes;
}

static DmMemoryUsage_t GetUsage(const CDmElement& element) {
    constexpr int kHandleBytes = 16, kIdBytes = 48; // an entry of each table
    // The outer part starts as everything beyond CDmElement, and shrinks below by each member that
    // is an attribute, since its storage counts as data.
    DmMemoryUsage_t usage{.outer = element.GetAllocatedSize() - int64_t(sizeof(CDmElement)),
                          .inner = sizeof(CDmElement),
                          .datamodel = kHandleBytes + kIdBytes};
    // The range is walked only for its length. With three referrers, two handles are counted; with
    // one or none, nothing.
    int referrers = 0;
    for ([[maybe_unused]] const CDmAttribute& referrer : g_pDataModel->GetReferringAttributes(element.GetHandle()))
        ++referrers;
    if (referrers > 1) usage.refs = (referrers - 1) * int64_t(sizeof(DmAttributeHandle_t)); // one has its place

    for (const CDmAttribute* attribute = element.FirstAttribute(); attribute; attribute = attribute->NextAttribute()) {
        ++usage.attributeCount;
        usage.atts += sizeof(CDmAttribute);
        // The lambda gets the C++ type that belongs to the attribute's type, so that sizeof
        // measures the real storage.
        WithDmType(attribute->GetType(), [&]<class T>(std::type_identity<T>) {
            usage.data += int64_t(sizeof(DmStorage<T>)) + AllocatedBytes<T>(attribute->GetValue<T>());
            // Values that are members, or stand in the attribute, were counted there.
            const auto* storage = static_cast<const std::byte*>(attribute->GetStorage());
            // An address within the attribute object means that the value stands in it. A storage
            // of 4 bytes there adds 4 to data and takes 4 from atts, so the sum is still
            // sizeof(CDmAttribute). Storage elsewhere takes nothing away.
            const auto* begin = reinterpret_cast<const std::byte*>(attribute);
            if (attribute->IsFlagSet(DMATTRIBUTE_EXTERNAL))
                usage.outer -= sizeof(DmStorage<T>);
            else if (storage >= begin && storage < begin + sizeof(CDmAttribute))
                usage.atts -= sizeof(DmStorage<T>);
        });
    }
    return usage;
}

DmMemoryUsage_t EstimateMemoryUsage(CDmElement* element, DmTraversalDepth_t depth) {
    DmMemoryUsage_t usage;
    DmWalk walk(element, {.depth = depth});
    while (const CDmElement* next = walk.Next()) usage += GetUsage(*next);
    return usage;
}

namespace {
struct TypeRow {
    std::string type;
    int count = 0;
    DmMemoryUsage_t usage = {};
};
} // namespace

static void PrintRow(const TypeRow& row) {
    const DmMemoryUsage_t& usage = row.usage;
    const int64_t total = usage.Total();
    // The wastage is the share that isn't values: 400 bytes of data in a total of 1000 give 60. A
    // total of 0 is shown as 100, which avoids the division.
    Msg("%-40s\t%6d\t%9lld\t\t%5.2f",
        row.type.c_str(),
        row.count,
        (long long)total,
        total ? (1 - double(usage.data) / double(total)) * 100 : 100);
    // The order has to be that of the heading in DisplayMemoryStats, with the empty tree column in
    // its place.
    std::string columns;
    constexpr int64_t kTree = 0; // attributes are a plain list
    for (const int64_t bytes : {usage.outer, usage.inner, usage.datamodel, usage.refs, kTree, usage.atts, usage.data})
        columns += CUtlString::CreateFormatted("\t%8lld", (long long)bytes);
    constexpr uint32_t kOrange = 0xff00c0ff;
    LoggingSystem_Log({.color = kOrange}, "%s\t%8d", columns.c_str(), usage.attributeCount);
    Msg("\n");
}

static int64_t GetSymbolBytes() {
    int64_t bytes = 0;
    // Each text counts with its closing zero; what the table itself takes up isn't included.
    for (int i = 0; i < g_pDataModel->GetSymbolCount(); ++i) bytes += strlen(g_pDataModel->GetSymbol(i).String()) + 1;
    return bytes;
}

void DisplayMemoryStats(DmElementHandle_t handle) {
    CDmElement* root = g_pDataModel->GetElement(handle);
    // An empty handle asks for all elements, so only one that is set and leads nowhere is refused.
    if (handle && !root) return Msg("CDataModel::DisplayMemoryStats with invalid handle %u\n", handle.value);
    std::unordered_map<CUtlSymbolLarge, TypeRow> types;
    // Both ways through the elements end here. The rows get the text of their type later, once for
    // each type.
    const auto add = [&](const CDmElement& element) {
        TypeRow& row = types[element.GetType()];
        ++row.count;
        row.usage += GetUsage(element);
    };
    if (root) {
        DmWalk walk(root);
        while (const CDmElement* element = walk.Next()) add(*element);
    } else {
        g_pDataModel->ForEachElement(add);
    }

    std::vector<TypeRow> rows;
    for (auto& [type, row] : types) {
        row.type = type.String();
        rows.push_back(row);
    }
    // Rows of equal size go by name, since the map has no order of its own and the table could
    // differ from run to run.
    std::ranges::sort(rows, {}, [](const TypeRow& row) { return std::pair(row.usage.Total(), row.type); });
    Msg("Dm Memory usage: type\t\t\t\tcount\ttotalsize\twastage "
        "%%\touter\t\tinner\t\tdatamodel\trefs\t\ttree\t\tatts\t\tdata\t(att count)\n");
    TypeRow totals{.type = "Totals"};
    int64_t largestTwo = 0;
    for (size_t i = 0; i < rows.size(); ++i) {
        PrintRow(rows[i]);
        totals.count += rows[i].count;
        totals.usage += rows[i].usage;
        // True for the last two rows, which are the largest after sorting: 3 and 4 of five. With a
        // single row, 0 + 2 >= 1 counts it alone, whereas size() - 2 would wrap around.
        if (i + 2 >= rows.size()) largestTwo += rows[i].usage.Total();
    }
    PrintRow(totals);
    const int64_t total = totals.usage.Total();
    Msg("Last two rows as percentage of total size %f %%:\n", total ? 100 * double(largestTwo) / double(total) : 0);
    Msg("Symbol table:  %d entries %lld bytes\n", g_pDataModel->GetSymbolCount(), (long long)GetSymbolBytes());
}

// --- Texts ----------------------------------------------------------------------------------------------

void DumpSymbolStatistics() {
    // Counts types of elements, names of attributes and values of type String. Texts in values of
    // another type add nothing here.
    std::unordered_map<CUtlSymbolLarge, int> uses;
    g_pDataModel->ForEachElement([&](const CDmElement& element) {
        ++uses[element.GetType()];
        for (const CDmAttribute* a = element.FirstAttribute(); a; a = a->NextAttribute()) {
            ++uses[a->GetNameSymbol()];
            if (a->GetType() == DmAttributeType_t::String) ++uses[a->GetValue<CUtlSymbolLarge>()];
        }
    });
    std::vector<CUtlSymbolLarge> symbols;
    for (int i = 0; i < g_pDataModel->GetSymbolCount(); ++i) symbols.push_back(g_pDataModel->GetSymbol(i));
    // The index in the report is the place in this sorted list, not in the symbol table. Texts
    // that compare as equal keep the order of the table.
    std::ranges::stable_sort(
        symbols, [](CUtlSymbolLarge a, CUtlSymbolLarge b) { return K_stricmp_fast(a.String(), b.String()) < 0; });

    std::string report = CUtlString::CreateFormatted(
        "Datamodel symbol table: %d entries %lld bytes\n", int(symbols.size()), (long long)GetSymbolBytes());
    Msg("%s", report.c_str());
    report += "Index      Address       References   String\n";
    // Looking up a symbol without any counted use enters it with 0, so it is still listed.
    for (size_t i = 0; i < symbols.size(); ++i)
        report += CUtlString::CreateFormatted("%05d,     0x%016llX,     %5d,      '%s'\n",
                                              int(i),
                                              (unsigned long long)uintptr_t(symbols[i].m_pText),
                                              uses[symbols[i]],
                                              symbols[i].String());

    CBufferString folder;
    g_pFullFileSystem->GetCurrentDirectory(&folder);
    // Takes the first number without a file, so earlier reports stay. There is one attempt at
    // writing, even if it fails, and none when all 1000 names are taken.
    for (int i = 0; i < 1000; ++i) {
        const std::string path = ComposeFileName(folder, CUtlString::CreateFormatted("DatamodelSymbols%i.txt", i));
        if (GetFileStatus(path).exists) continue;
        FileWriter file(path);
        if (file.Write(report) && file.Commit(true))
            Msg("Wrote symbol stats to file: %s\n", path.c_str());
        else
            Warning("%s\n", file.Error().c_str());
        return;
    }
}
