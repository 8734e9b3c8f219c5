/*
 * Opens a workspace as the one host of the process, starts its services from a fixed table and
 * hands them out by version name. Open refuses a second host and reads the workspace before it
 * builds anything; the constructor then walks the table, so a service can look up those already
 * running. Lookups by template, by CreateInterface and through the globals all end in the same
 * search of the started services. Closing runs the other way round, from the last service to the
 * first.
 */
#include "standin/host.h"

#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/files.h"
#include "standin/application.h"
#include "standin/assetbrowser.h"
#include "standin/assetpreview.h"
#include "standin/assetsystem.h"
#include "standin/cvar.h"
#include "standin/filesystem.h"
#include "standin/p4.h"
#include "standin/physics.h"
#include "standin/processutils.h"
#include "standin/pulsesystem.h"
#include "standin/resourcecompiler.h"
#include "standin/resourcemanifest.h"
#include "standin/resourcesystem.h"
#include "standin/schemasystem.h"
#include "standin/toolframework.h"

namespace {

template <auto Make> std::shared_ptr<void> Start(StandInHost& host) { return Make(host); }

// A weak function that isn't linked in has a null address, as MakePhysics may have. Testing it
// here gives a null service in place of a call through null.
template <auto Make> std::shared_ptr<void> StartIfLinked(StandInHost& host) { return Make ? Make(host) : nullptr; }

// In the order in which they start; each may use those before it.
constexpr struct {
    std::string_view version;
    std::shared_ptr<void> (*start)(StandInHost&);
} kServices[] = {
    {IFileSystem::VERSION, Start<MakeFileSystem>},
    {IApplication::VERSION, Start<MakeApplication>},
    {IProcessUtils::VERSION, Start<MakeProcessUtils>},
    {IEngineCVar::VERSION, Start<MakeEngineCVar>},
    {IPulseSystem::VERSION, Start<MakePulseSystem>},
    {IP4::VERSION, Start<MakeP4>},
    {ISchemaSystem::VERSION, Start<MakeSchemaSystem>},
    {IAssetSystem::VERSION, Start<MakeAssetSystem>},
    {IResourceCompilerSystem::VERSION, Start<MakeResourceCompiler>},
    {IResourceSystem::VERSION, Start<MakeResourceSystem>},
    {IResourceHandleUtils::VERSION, Start<MakeResourceHandleUtils>},
    {IResourceManifestRegistry::VERSION, Start<MakeResourceManifestRegistry>},
    {IAssetBrowserSystem::VERSION, StartIfLinked<MakeAssetBrowserSystem>},
    {IAssetPreviewSystem::VERSION, StartIfLinked<MakeAssetPreviewSystem>},
    {IToolFramework2::VERSION, Start<MakeToolFramework>},
    {IPhysics2Interface::VERSION, StartIfLinked<MakePhysics>},
};

StandInHost* s_pOpenHost = nullptr;

// Sets every global to the host's service, or to null.
void SetGlobals(const StandInHost* host) {
    // The interface is deduced from the type of each global, so its VERSION picks the service. One
    // that wasn't started leaves its global null.
    auto set = [&]<class Interface>(Interface*& global) { global = host ? host->Get<Interface>() : nullptr; };
    set(g_pApplication);
    set(g_pAssetBrowserSystem);
    set(g_pAssetPreviewSystem);
    set(g_pAssetSystem);
    set(g_pCVar);
    set(g_pFullFileSystem);
    set(g_pP4);
    set(g_pPhysics);
    set(g_pProcessUtils);
    set(g_pPulseSystem);
    set(g_pResourceCompilerSystem);
    set(g_pResourceHandleUtils);
    set(g_pResourceManifestRegistry);
    set(g_pResourceSystem);
    set(g_pSchemaSystem);
    set(g_pToolFramework);
}

} // namespace

std::unique_ptr<StandInHost> StandInHost::Open(const std::string& folder, const StandInOptions& options,
                                               CUtlString* error) {
    if (s_pOpenHost) {
        *error = "Can't open the workspace " + folder + ": " + s_pOpenHost->m_Workspace.folder + " is open";
        return nullptr;
    }
    // A folder that can't be read fails here, before s_pOpenHost is set, so another Open can
    // follow.
    Workspace workspace;
    if (!ReadWorkspace(folder, &workspace, error)) return nullptr;
    return std::unique_ptr<StandInHost>(new StandInHost(std::move(workspace), options));
}

StandInHost::StandInHost(Workspace workspace, const StandInOptions& options)
    : m_Workspace(std::move(workspace)), m_Options(options) {
    // Set before the first service starts, since CreateInterface answers through it.
    s_pOpenHost = this;
    // A null service gets no entry, so looking it up later gives null as for an unknown name.
    for (auto [version, start] : kServices)
        if (std::shared_ptr<void> service = start(*this)) m_Services.emplace_back(version, std::move(service));
}

// The globals go first, so that they don't point to destroyed services. The services are popped
// one by one because a vector doesn't promise an order of destruction, and later ones may use
// earlier ones. CreateInterface works until the last is gone.
StandInHost::~StandInHost() {
    if (m_bGlobalsFilled) SetGlobals(nullptr);
    while (!m_Services.empty()) m_Services.pop_back();
    s_pOpenHost = nullptr;
}

IAsset* StandInHost::FindAsset(const std::string& nameOrPath) const {
    auto* assets = Get<IAssetSystem>();
    if (IAsset* asset = assets->FindAsset(nameOrPath.c_str())) return asset;
    const std::string path = FromNativePath(nameOrPath);
    CBufferString name;
    if (!Get<IFileSystem>()->FullPathToRelativePath(path.c_str(), "CONTENT", &name)) return nullptr;
    IAsset* asset = assets->FindAsset(name.c_str());
    // Another mod's file of this name may hide it.
    return asset && Get<IFileSystem>()->IsSameFile(asset->GetFilePath(true), path.c_str()) ? asset : nullptr;
}

void* StandInHost::Find(std::string_view versionName) const {
    for (const auto& [version, service] : m_Services)
        if (version == versionName) return service.get();
    return nullptr;
}

void* StandInHost::CreateInterface(const char* versionName, int* returnCode) {
    void* service = s_pOpenHost ? s_pOpenHost->Find(versionName) : nullptr;
    // 0 means found and 1 not found; the caller may pass null when it doesn't need the code.
    if (returnCode) *returnCode = service ? 0 : 1;
    return service;
}

void StandInHost::FillGlobals() {
    SetGlobals(this);
    // Tells the destructor to null the globals; a host that never filled them leaves them alone.
    m_bGlobalsFilled = true;
}
