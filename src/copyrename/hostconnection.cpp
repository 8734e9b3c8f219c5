/*
 * Keeps the workspace folder that the host last reported and compares it with a fresh answer,
 * which is how a switch gets noticed.
 */
#include "copyrename/hostconnection.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/files.h"
#include "morv0/strings.h"

#include <optional>

static std::optional<std::string> s_Folder; // as the host said it; none while we follow no host

static std::string AskForFolder() {
    CBufferString folder;
    if (!g_pFullFileSystem || !g_pFullFileSystem->GetWorkspaceFolder(&folder)) return "";
    return folder;
}

void OpenHostWorkspace() {
    s_Folder = AskForFolder();
    SetWorkspaceFolder(*s_Folder);
}

void CloseHostWorkspace() {
    s_Folder.reset();
    SetWorkspaceFolder("");
}

// Without a stored folder the test ends at once, so nothing counts as changed after
// CloseHostWorkspace.
bool HasHostChangedWorkspace() { return s_Folder && g_pFullFileSystem && AskForFolder() != *s_Folder; }

bool UsesHost::HasHostLeft() const { return !g_pAssetSystem || m_nConnection != s_nConnection; }
