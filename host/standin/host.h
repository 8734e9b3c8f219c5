#pragma once
// A host for the module without the editor suite: all services on any workspace folder, for tests, tools and the host
// program alike.
//
//     CUtlString error;
//     std::unique_ptr<StandInHost> host = StandInHost::Open("/home/ann/castle", {}, &error);
//     system->Connect(&StandInHost::CreateInterface);
//
// One host is open at a time, since `c:/` means its workspace everywhere in the process.

#include "morv0/strings.h"
#include "standin/journal.h"
#include "standin/workspace.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class IAsset;

struct StandInOptions {
    bool readOnlyMods = true;                                // -noreadonlyassets makes it false
    bool namesFolder = true;                                 // IFileSystem::GetWorkspaceFolder answers
    bool versionControl = true;                              // used when the workspace has a depot, see standin/p4.h
    std::function<void(const std::string& text)> tellUser{}; // what would happen in an editor suite
};

class StandInHost {
public:
    // Null with the reason when the folder can't be opened.
    static std::unique_ptr<StandInHost> Open(const std::string& folder, const StandInOptions& options,
                                             CUtlString* error);
    ~StandInHost();

    // The services of the host that is open, in the form in which a module asks for them.
    static void* CreateInterface(const char* versionName, int* returnCode);

    // host.Get<IFileSystem>(); null for a service that there is none of.
    template <class Interface> Interface* Get() const { return static_cast<Interface*>(Find(Interface::VERSION)); }
    // Lets code that is linked into this program reach the services through iface/globals.h, for as long as the host
    // is open. A module that is connected fills its own.
    void FillGlobals();

    // The asset of this name. It may also be a path to its source file, as a shell completes it. Null when there is
    // none.
    IAsset* FindAsset(const std::string& nameOrPath) const;

    const Workspace& GetWorkspace() const { return m_Workspace; }
    const StandInOptions& GetOptions() const { return m_Options; }
    Journal& GetJournal() { return m_Journal; }

private:
    StandInHost(Workspace workspace, const StandInOptions& options);
    void* Find(std::string_view versionName) const;

    Workspace m_Workspace;
    StandInOptions m_Options;
    Journal m_Journal;
    std::vector<std::pair<std::string_view, std::shared_ptr<void>>> m_Services; // with their version names
    bool m_bGlobalsFilled = false;
};
