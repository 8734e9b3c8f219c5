/*
 * Defines, for each column of the statistics list, the text of a cell and the number that it is
 * sorted by, and sorts nodes by one such column. The table holds plain function pointers, so the
 * small templates below turn a field or a number into a function of the right signature. SortStats
 * takes the number of the chosen column or, where there is none, its text, works out the key of a
 * node once and writes the nodes back in their new order.
 */
#include "shiftwell/statistics/statscolumns.h"

#include "morv0/text.h"

#include <algorithm>
#include <cmath>

namespace {

// The kind is the shift count, so its value has to stay below 32 to have a bit in the mask.
constexpr uint32_t Bit(StatsKind kind) { return 1u << int(kind); }
constexpr uint32_t kAlways = ~0u, kTexture = Bit(StatsKind::Texture), kMaterial = Bit(StatsKind::Material),
                   kMesh = Bit(StatsKind::Mesh), kProp = kMaterial | Bit(StatsKind::Model);

// Empty for a hidden node, whose size GetNote shows instead, and for one without memory.
std::string GetMemoryText(const CStats_Base& stats) {
    return stats.isHidden || stats.memory < 1 ? "" : K_PrettifyMem(double(stats.memory));
}
// Hidden ones come after all others.
double GetMemory(const CStats_Base& stats) {
    // Taking 1e15 off puts hidden nodes below zero but keeps their order: 2000000 hidden bytes
    // still come out above 1000000. A double holds whole numbers exactly up to about 9e15, so the
    // bytes aren't lost.
    constexpr double kMuch = 1e15;
    return stats.isHidden ? double(SumTextureMemory({{const_cast<CStats_Base*>(&stats)}}, true)) - kMuch
                          : double(stats.memory);
}

std::string GetNote(const CStats_Base& stats) {
    // The note of a hidden node gives way to the same sum that GetMemory sorts it by.
    if (!stats.isHidden) return stats.note;
    return K_PrettifyMem(double(SumTextureMemory({{const_cast<CStats_Base*>(&stats)}}, true)), 1);
}

std::string GetCoverage(const CStats_Base& stats) {
    if (stats.kind != StatsKind::Mesh) return "";
    // An area of 1 is 100 percent. The limit of 1e9 keeps the cast within the range of int. Up to
    // 500 it stays a percentage; beyond that whole tiles are shown and the rest is cut: 7.5 gives
    // 750 and so "7 X Tiled".
    const int percent = int(std::min(stats.texcoordArea * 100, 1e9));
    return percent > 500 ? std::to_string(percent / 100) + " X Tiled" : std::to_string(percent) + '%';
}

// The field is a template argument, so each one yields a function of its own that the table can
// point to.
template <auto member> std::string Text(const CStats_Base& stats) { return stats.*member; }
template <auto member> double Number(const CStats_Base& stats) { return double(stats.*member); }
template <int kind> double Placed(const CStats_Base& stats) { return double(stats.instancesOf[kind]); }
double CountUsers(const CStats_Base& stats) { return double(stats.parents.size()); }
double GetDensity(const CStats_Base& stats) { return double(stats.GetTexelDensity()); }
template <double (*number)(const CStats_Base&)> std::string Plain(const CStats_Base& stats) {
    return std::to_string(int64_t(number(stats)));
}
template <double (*number)(const CStats_Base&)> std::string Pretty(const CStats_Base& stats) {
    return K_PrettifyNum(int64_t(number(stats)));
}
// The test is made before the number is cut to an integer, so just a true zero leaves the cell
// blank.
template <double (*number)(const CStats_Base&)> std::string PrettyOrNothing(const CStats_Base& stats) {
    return number(stats) == 0 ? "" : Pretty<number>(stats);
}

} // namespace

constexpr auto kInstances = Number<&CStats_Base::instances>, kTriangles = Number<&CStats_Base::triangles>,
               kArea = Number<&CStats_Base::area>;

// A column is known by its position here. kStatsMemoryColumn is 4 and means "Tex Size", so a row
// put in before that one has to move the constant too. With fewer rows than kStatsColumnCount the
// rest would be null functions.
const StatsColumn_t g_StatsColumns[kStatsColumnCount] = {
    {"Asset Name",
     "Name",
     300,
     kAlways,
     [](const CStats_Base& stats) { return std::string(stats.GetShortName()); },
     nullptr,
     true},
    {"Format", "Fmt", 90, kTexture, Text<&CStats_Base::format>, nullptr, true},
    {"Dimension",
     "Dim",
     90,
     kTexture,
     Text<&CStats_Base::dimensions>,
     [](const CStats_Base& stats) { return stats.kind == StatsKind::Texture ? double(stats.texels) : -1; },
     true},
    {"Shader", "Shdr", 50, kMaterial, Text<&CStats_Base::shader>, nullptr, true},
    {"Tex Size", "Size", 90, kAlways, GetMemoryText, GetMemory},
    {"Notes", "Notes", 50, kAlways, GetNote},
    {"Depend", "Depend", 60, kAlways, Plain<CountUsers>, CountUsers},
    {"Tolmer\nInst.", "Tlm\nInst", 50, kMaterial, Plain<Placed<0>>, Placed<0>},
    {"Static\nInst.", "Stc\nInst", 50, kProp, Plain<Placed<1>>, Placed<1>},
    {"Dynamic\nInst.", "Dynm\nInst.", 60, kProp, Plain<Placed<2>>, Placed<2>},
    {"Total\nInst.", "Tt.\nInst.", 50, kAlways, Plain<kInstances>, kInstances},
    {"Triangles", "Tris", 65, kAlways, Pretty<kTriangles>, kTriangles},
    {"Area", "Area", 50, kMesh, PrettyOrNothing<kArea>, kArea},
    {"UV\nCoverage",
     "UV ",
     90,
     kMesh,
     GetCoverage,
     Number<&CStats_Base::texcoordArea>,
     false,
     "UV Mapping (or tiling) coverage."},
    {"Texel\nDensity",
     "Tex\nDen",
     90,
     kAlways,
     PrettyOrNothing<GetDensity>,
     GetDensity,
     false,
     "Texels per square foot."},
    {"Full Path", "Path", 250, kAlways, Text<&CStats_Base::name>, nullptr, true},
};

void SortStats(std::vector<CStats_Base*>& list, int column, bool isAscending) {
    // The column must be a valid index of the table; it isn't checked.
    const StatsColumn_t& by = g_StatsColumns[column];
    struct Entry {
        double number;
        std::string text;
        CStats_Base* stats;
    };
    std::vector<Entry> entries;
    // With a number the text stays empty, so nodes with equal numbers count as equal and the
    // stable sort keeps the order they had.
    for (CStats_Base* stats : list)
        entries.push_back(
            {by.getNumber ? by.getNumber(*stats) : 0, by.getNumber ? "" : LowerText(by.getText(*stats)), stats});
    std::ranges::stable_sort(entries, [&](const Entry& a, const Entry& b) {
        const auto isLess = [](const Entry& x, const Entry& y) {
            return x.number != y.number ? x.number < y.number : x.text < y.text;
        };
        // To turn the order round, the operands are swapped. Negating the result would call equal
        // entries less than each other, which a sort doesn't allow.
        return isAscending ? isLess(a, b) : isLess(b, a);
    });
    std::ranges::transform(entries, list.begin(), &Entry::stats);
}
