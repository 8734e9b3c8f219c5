/*
 * Fills the module's global interface pointers from the host's factories and clears them again at
 * disconnect. Connects can nest: a depth counter numbers them, and each row remembers the level at
 * which it first got an answer, so that a disconnect clears just what came with its own connect.
 * The last disconnect clears everything. Connect and reconnect both run the post-connect callbacks
 * at their end, when the globals are up to date.
 */
#include "iface/globals.h"
#include "iface/sharedobjects.h"
#include "iface/zephra2host.h"
#include "morv0_perproject/interfaces.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace {

// One interface: the versioned name that the factories are asked for, and where the answer goes.
struct InterfaceSingletonRow_t {
    const char* versionName;
    void* global = nullptr; // the address of a pointer in iface/globals.h; null: no part of the module uses it yet
};

// In the order in which the host is asked.
constexpr InterfaceSingletonRow_t kRows[] = {
    {"KApplication001", &g_pApplication},
    {"KEngineCvar007", &g_pCVar},
    {"KStringTokenSystem001"},
    {"TestScriptMgr001"},
    {"KProcessUtils002", &g_pProcessUtils},
    {"KFileSystem017", &g_pFullFileSystem},
    {"KAsyncFileSystem2_001"},
    {"ResourceSystem013", &g_pResourceSystem},
    {"ResourceManifestRegistry001", &g_pResourceManifestRegistry},
    {"ResourceHandleUtils001", &g_pResourceHandleUtils},
    {"SchemaSystem_001", &g_pSchemaSystem},
    {"ResourceCompilerSystem001", &g_pResourceCompilerSystem},
    {"KMaterialSystem2_001", &g_pMaterialSystem2},
    {"PostProcessingSystem_001"},
    {"InputSystemVersion001"},
    {"InputStackSystemVersion001"},
    {"RenderDeviceMgr001"},
    {"RenderUtils_001"},
    {"SoundSystem001"},
    {"SoundOpSystemEdit001"},
    {"SoundOpSystem001"},
    {"DriskAudio001"},
    {"KP4003", &g_pP4},
    {"Localize_001"},
    {"KMediaFoundation001"},
    {"KAvi001"},
    {"KBik001"},
    {"MeshSystem001", &g_pMeshSystem},
    {"MeshUtils001"},
    {"RenderDevice003", &g_pRenderDevice},
    {"KRenderDeviceSetupV001"},
    {"RenderHardwareConfig002"},
    {"SceneSystem_002", &g_pSceneSystem},
    {"IPulseSystem_001", &g_pPulseSystem},
    {"SceneUtils_001"},
    {"WorldRendererMgr001", &g_pWorldRendererMgr},
    {"AssetSystem001", &g_pAssetSystem},
    {"AssetSystemTest001"},
    {"ParticleSystemMgr003", &g_pParticleSystemMgr},
    {"KScriptManager010"},
    {"PropertyEditorSystem_001"},
    {"MATCHFRAMEWORK_001"},
    {"Zephra2V8System001"},
    {"OrrelaneUIEngine001"},
    {"OrrelaneUIClient001"},
    {"OrrelaneTextServices001"},
    {"ToolFramework2_002", &g_pToolFramework},
    {"PhysicsBuilderMgr001"},
    {"VisBuilder_001"},
    {"BakedLODBuilderMgr001"},
    {"HelpSystem_001", &g_pHelpSystem},
    {"ToolSceneNodeFactory_001"},
    {"EconItemToolModel_001"},
    {"SchemaTestExternal_Two_001"},
    {"SchemaTestExternal_One_001"},
    {"AnimationSystem_001", &g_pAnimationSystem},
    {"AnimationSystemUtils_001", &g_pAnimationSystemUtils},
    {"TolmerMapLoader001"},
    {"MaterialUtils_001"},
    {"FontManager_001"},
    {"TextLayout_001"},
    {"AssetPreviewSystem_001", &g_pAssetPreviewSystem},
    {"AssetBrowserSystem_001", &g_pAssetBrowserSystem},
    {"ShiftwellSystem_001"},
    {"KConComm001"},
    {"MODEL_PROCESSING_SERVICES_INTERFACE_001"},
    {"NetworkSystemVersion001"},
    {"NetworkMessagesVersion001"},
    {"FlattenedSerializersVersion001"},
    {"SerializedEntitiesVersion001"},
    {"DemoUpconverterVersion001"},
    {"Zephra2Client002"},
    {"Zephra2ClientUI001"},
    {"Zephra2ClientPrediction001"},
    {"Zephra2Server001"},
    {"Zephra2Host001", &g_pZephra2Host},
    {"Zephra2GameClients001"},
    {"Zephra2GameEntities001"},
    {"EngineServiceMgr001", &g_pSharedObjects},
    {"HostStateMgr001"},
    {"NetworkService_001"},
    {"NetworkClientService_001"},
    {"NetworkP2PService_001"},
    {"NetworkServerService_001"},
    {"ToolService_001", &g_pToolService},
    {"RenderService_001"},
    {"StatsService_001"},
    {"KProfService_001"},
    {"InputService_001"},
    {"MapListService_001"},
    {"GameUIService_001"},
    {"SoundService_001"},
    {"BenchmarkService001"},
    {"KeyValueCache001"},
    {"GameResourceServiceClientV001"},
    {"GameResourceServiceServerV001"},
    {"Zephra2EngineToClient001"},
    {"Zephra2EngineToServer001"},
    {"Zephra2EngineToServerStringTable001"},
    {"Zephra2EngineToClientStringTable001"},
    {"KPhysics2_Interface_001", &g_pPhysics},
    {"KPhysics2_Handle_Interface_001"},
    {"ModelDocUtils001", &g_pModelDocUtils},
    {"AnimGraphEditorUtils001"},
    {"MODEL_PROCESSING_SCRIPT_INTERFACE_001"},
    {"EXPORTSYSTEM_INTERFACE_VERSION_001"},
    {"ServerResourceCompilerInfo_001"},
    {"Krad3_001"},
    {"NavSystem001"},
};
// A row added or removed stops the build until this number follows. The test of the interfaces
// expects the same number of questions.
static_assert(std::size(kRows) == 109);

// Levels start at 0, so a negative number can't be mistaken for one.
constexpr int kNotRecorded = -1;

// The number of connects that are open, and so also the level of the next one.
constinit int s_ConnectDepth = 0;
// The connect that first filled each global, counted from 0 for the outermost one.
constinit auto s_RecordedAt = [] {
    // Zeros alone would claim that the outermost connect had filled each row, so the levels are
    // overwritten while the program is compiled.
    std::array<int, std::size(kRows)> levels{};
    levels.fill(kNotRecorded);
    return levels;
}();

// The globals are pointers to many different types. Copying the bytes avoids reading them through
// a void**, which the aliasing rules of the language forbid. A row without a global reads as null.
void* Get(const InterfaceSingletonRow_t& row) {
    void* value = nullptr;
    if (row.global) std::memcpy(&value, row.global, sizeof value);
    return value;
}

// Does nothing for a row without a global; the answer then leaves only its level behind.
void Set(const InterfaceSingletonRow_t& row, void* value) {
    if (row.global) std::memcpy(row.global, &value, sizeof value);
}

// The first answer counts; without any the global becomes null.
void Ask(std::span<const CreateInterfaceFn> factories, size_t index, int level) {
    // Once a factory has answered, the ones after it aren't called for this row.
    void* answer = nullptr;
    for (CreateInterfaceFn factory : factories)
        if (!answer) answer = factory(kRows[index].versionName, nullptr);
    Set(kRows[index], answer);
    // A later answer replaces the pointer but not the level. What the outermost connect filled
    // keeps level 0 when a nested connect asks again, and so outlives the nested disconnect. A
    // null answer leaves the level as it was.
    if (answer && s_RecordedAt[index] == kNotRecorded) s_RecordedAt[index] = level;
}

} // namespace

void ConnectInterfaceSingletons(std::span<const CreateInterfaceFn> factories) {
    // The first connect leaves alone what the host set before. Later ones follow a host that has changed.
    const bool first = std::ranges::count(s_RecordedAt, kNotRecorded) == std::ssize(s_RecordedAt);
    // Whether this is the first connect was settled before the loop, because the first answer
    // already changes the levels. Rows without a global read as null and are therefore asked for
    // even then.
    for (size_t i = 0; i < std::size(kRows); ++i)
        if (!first || !Get(kRows[i])) Ask(factories, i, s_ConnectDepth);
    // Raised after the loop, so that the outermost connect records level 0, and before the
    // callbacks, so that they see this connect counted.
    ++s_ConnectDepth;
    RunPostConnectCallbacks();
}

void DisconnectInterfaceSingletons() {
    if (s_ConnectDepth == 0) return; // a disconnect too many must not shift the levels of later connects
    // Lowered first, which makes it the level of the connect that ends. From depth 2 it becomes 1,
    // and the rows recorded at 1 are cleared. At 0 all rows are cleared, also those without a
    // level, such as globals that were set before the first connect and left alone by it.
    --s_ConnectDepth;
    for (size_t i = 0; i < std::size(kRows); ++i)
        if (s_ConnectDepth == 0 || s_RecordedAt[i] == s_ConnectDepth) {
            Set(kRows[i], nullptr);
            s_RecordedAt[i] = kNotRecorded;
        }
}

// Zero while no connect is open.
int GetConnectDepth() { return s_ConnectDepth; }

// A null name asks for all rows, otherwise only the row of that name is asked for. The answer
// replaces a pointer that is already set, and without an answer the pointer becomes null. A name
// that isn't in the table changes no global, but the callbacks still run.
void ReconnectInterfaceSingletons(CreateInterfaceFn factory, const char* versionName) {
    // What comes now goes with the connect that is open.
    const int level = std::max(0, s_ConnectDepth - 1);
    // The open connect has a level one below the depth: at depth 2 new answers get level 1 and go
    // with the inner disconnect. At depth 0 there is no open connect, and level 0 is used.
    for (size_t i = 0; i < std::size(kRows); ++i)
        if (!versionName || !std::strcmp(kRows[i].versionName, versionName)) Ask({&factory, 1}, i, level);
    RunPostConnectCallbacks();
}
