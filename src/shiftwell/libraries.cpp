/*
 * Gathers class lists and tables of console variables and commands that are defined elsewhere, and
 * hands them out as spans over static arrays. The two macro lists are each expanded twice, once
 * for the declarations and once for the rows, so that these can't drift apart.
 * InstallSchemaBindings passes the class lists on to the schema system; either the host calls it
 * or the callback object at the end does.
 */
#include "shiftwell/libraries.h"

#include "iface/globals.h"
#include "morv0_perproject/interfaces.h"

#include <limits>

// The first row becomes "extern const ClassList g_EntityClasses;" and later {"entity2",
// &g_EntityClasses}. A new library needs one row here and a list of that name defined in another
// source.
#define SCHEMA_LIBRARIES(ROW)                                                                                          \
    ROW("entity2", g_EntityClasses)                                                                                    \
    ROW("smartprops", g_SmartPropClasses)                                                                              \
    ROW("pulse_runtime_lib", g_PulseClasses)                                                                           \
    ROW("modellib", g_ModelDataClasses)                                                                                \
    ROW("modelloadlib", g_ModelLoadClasses)                                                                            \
    ROW("animgraphlib", g_AnimGraphClasses)                                                                            \
    ROW("animgraphdoclib", g_AnimGraphDocClasses)

#define CONVAR_TABLES(ROW)                                                                                             \
    ROW(g_MapConVars)                                                                                                  \
    ROW(g_MeshUtilsConVars)                                                                                            \
    ROW(g_HullConVars)                                                                                                 \
    ROW(g_EntityConVars)                                                                                               \
    ROW(g_NavConVars)                                                                                                  \
    ROW(g_AnimGraphConVars)                                                                                            \
    ROW(g_ModelDataConVars)                                                                                            \
    ROW(g_ParticleConVars)                                                                                             \
    ROW(g_TileConVars)

// Constants at namespace scope are local to their source by default, so the definitions need
// external linkage, too, or linking fails.
#define DECLARE_CLASSES(name, list) extern const ClassList list;
SCHEMA_LIBRARIES(DECLARE_CLASSES)
#define DECLARE_CONVARS(table) extern const std::span<const ConVarRow> table;
CONVAR_TABLES(DECLARE_CONVARS)
extern const std::span<ConCommandRow> g_AnimGraphCommands, g_ModelDataCommands, g_ParticleCommands;

// Only addresses of the lists are stored, which are known without their contents, so the array can
// be constexpr. Being static, it outlives the returned span.
std::span<const SchemaLibrary> GetSchemaLibraries() {
#define SCHEMA_LIBRARY(name, list) {name, &list},
    static constexpr SchemaLibrary libraries[] = {SCHEMA_LIBRARIES(SCHEMA_LIBRARY)};
    return libraries;
}

// The values of the spans can't be known here at compile time, so this array is const rather than
// constexpr.
std::span<const ConVarTable> GetConVarTables() {
#define CONVAR_TABLE_ROW(table) {table, {}},
    // Each row fills one half and leaves the other empty: three rows with commands come first,
    // then nine with variables, twelve in all.
    static const ConVarTable tables[] = {{{}, g_AnimGraphCommands},
                                         {{}, g_ModelDataCommands},
                                         {{}, g_ParticleCommands},
                                         CONVAR_TABLES(CONVAR_TABLE_ROW)};
    return tables;
}

// Exported with C linkage so that a host can find it by its plain name. The interface name is
// passed on unchecked to InstallSchemaLibraries, together with all the libraries above.
extern "C" [[gnu::visibility("default")]] bool InstallSchemaBindings(const char* interfaceName, ISchemaSystem* system) {
    return InstallSchemaLibraries(interfaceName, system, GetSchemaLibraries());
}

namespace {

// For hosts that don't call InstallSchemaBindings.
struct CSchemaInstallCallback final : CPostConnectCallback {
    // Nothing else here names the static object below; its construction when the library is loaded
    // is what brings this constructor into play.
    CSchemaInstallCallback() : CPostConnectCallback(std::numeric_limits<int>::max()) {}
    int OnPostConnect() override {
        // Without a schema system that is ready, nothing is installed and the answer is 1. After
        // the call below it is 0, whatever that call has answered.
        if (!g_pSchemaSystem || !g_pSchemaSystem->IsReady()) return 1;
        InstallSchemaBindings(ISchemaSystem::VERSION, g_pSchemaSystem);
        return 0;
    }
} s_InstallCallback;

} // namespace
