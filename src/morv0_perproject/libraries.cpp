// Each library adds a line for its classes and for its console variables and commands here. What isn't linked into a
// program, such as a test, is left out.

#include "morv0_perproject/libraries.h"

// In the order in which the host sees them.
#define SCHEMA_LIBRARIES(ROW)                                                                                          \
    ROW("entity2", g_EntityClasses)                                                                                    \
    ROW("smartprops", g_SmartPropClasses)                                                                              \
    ROW("pulse_runtime_lib", g_PulseClasses)                                                                           \
    ROW("modellib", g_ModelDataClasses)                                                                                \
    ROW("animgraphlib", g_AnimGraphClasses)                                                                            \
    ROW("animgraphdoclib", g_AnimGraphDocClasses)

// A name here has to match its CONVAR_TABLE exactly. The declarations are weak, so a misspelled
// one still links and its variables are silently left out.
#define CONVAR_TABLES(ROW)                                                                                             \
    ROW(g_MapConVars)                                                                                                  \
    ROW(g_MeshUtilsConVars) ROW(g_HullConVars) ROW(g_EntityConVars) ROW(g_NavConVars) ROW(g_AnimGraphConVars)          \
        ROW(g_ModelDataConVars) ROW(g_TileConVars)
#define CONCOMMAND_TABLES(ROW) ROW(g_ModelDataCommands)

// The address of a weak symbol that nothing defines is null, where an ordinary extern would fail
// to link.
#define DECLARE_CLASSES(name, list) [[gnu::weak]] extern const ClassList list;
SCHEMA_LIBRARIES(DECLARE_CLASSES)
#define DECLARE_CONVARS(table) [[gnu::weak]] extern const std::span<const ConVarRow> table;
CONVAR_TABLES(DECLARE_CONVARS)
#define DECLARE_CONCOMMANDS(table) [[gnu::weak]] extern const std::span<ConCommandRow> table;
CONCOMMAND_TABLES(DECLARE_CONCOMMANDS)

std::span<const SchemaLibrary> GetSchemaLibraries() {
#define SCHEMA_LIBRARY(name, list) {name, &list},
    // Libraries that aren't linked keep their row, with a null list, so whoever walks the rows has
    // to test for it. The array is static because the returned span only views it.
    static constexpr SchemaLibrary libraries[] = {SCHEMA_LIBRARIES(SCHEMA_LIBRARY)};
    return libraries;
}

// Takes addresses because a missing table can only be told by its null address; copying its span
// first would read through null. With two of eight tables linked, the result has two spans, in the
// order of the list. The rows themselves stay in their libraries.
template <class Rows> static std::vector<Rows> Linked(std::initializer_list<const Rows*> tables) {
    std::vector<Rows> linked;
    for (const Rows* table : tables)
        if (table) linked.push_back(*table);
    return linked;
}

#define ADDRESS(table) &table,
// CONVAR_TABLE makes its spans constinit, so they are filled even if this is called during static
// initialization.
std::vector<std::span<const ConVarRow>> GetConVarTables() {
    return Linked<std::span<const ConVarRow>>({CONVAR_TABLES(ADDRESS)});
}
// The rows aren't const here, since registration writes each command's handle into its row.
std::vector<std::span<ConCommandRow>> GetConCommandTables() {
    return Linked<std::span<ConCommandRow>>({CONCOMMAND_TABLES(ADDRESS)});
}
