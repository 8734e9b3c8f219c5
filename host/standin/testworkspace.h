#pragma once
// A temporary workspace with an open host, for tests:
//
//     TestWorkspace workspace{{"content/village/materials/plaster.kmat", "Layer0 { … }"}};
//     g_pFullFileSystem->FileExists("materials/plaster.kmat", "CONTENT");
//
// The mods are the folders of the files' names; `core` is read-only.

#include "standin/host.h"

#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

class TestWorkspace {
public:
    using File = std::pair<std::string, std::string>; // path below the workspace, content
    TestWorkspace(std::initializer_list<File> files, bool withDepot = false, const StandInOptions& options = {});
    ~TestWorkspace(); // removes the folder

    StandInHost& Host() const { return *m_pHost; }
    std::string NativePath(std::string_view path) const; // of a path below the workspace
    // A file's content; "" when there is none.
    std::string Read(std::string_view path) const;
    void Write(std::string_view path, std::string_view content) const;
    // Opens the same folder again, as the next start of the program does.
    void Reopen(const StandInOptions& options = {});

private:
    std::string m_Folder;
    std::unique_ptr<StandInHost> m_pHost;
};
