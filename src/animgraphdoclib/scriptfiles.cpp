/*
 * Reads script files from the content folders and shares one text among those who hold it. The
 * manager keeps only weak pointers, so a text lives as long as its last holder.
 */
#include "animgraphdoclib/scriptfiles.h"

#include "contentfile.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"
#include "morv0/text.h"

std::optional<std::string> ReadContentFile(const CUtlString& path, CUtlVector<CUtlString>& errors,
                                           const char* unreadable) {
    // Adds one message and gives the empty result. The reason is a format with one %s for the
    // file, which holds for `unreadable` too.
    auto fail = [&](const char* reason, const char* file) {
        errors.push_back(CUtlString::CreateFormatted(reason, file));
        return std::nullopt;
    };
    // Starts as the given path, which is already right when it is absolute.
    CBufferString fullPath(path.Get());
    CUtlBuffer buffer;
    if (!K_IsAbsolutePath(path) && !g_pFullFileSystem->RelativePathToFullPath(path.Get(), "CONTENT", &fullPath))
        return fail("Failed to convert relative path to full path.  Relative path: %s", path.Get());
    if (!g_pFullFileSystem->FileExists(fullPath.Get()))
        return fail("File does not exist.  Filename: %s", fullPath.Get());
    if (!g_pFullFileSystem->ReadFile(fullPath.Get(), nullptr, buffer)) return fail(unreadable, fullPath.Get());
    return std::string(buffer.View());
}

std::shared_ptr<const CUtlString> CAnimGraphDoc_ScriptEditManager::GetScriptFile(const CUtlString& path,
                                                                                 CUtlVector<CUtlString>& errors) {
    if (path.IsEmpty()) return nullptr;
    if (auto found = m_Files.find(path); found != m_Files.end())
        if (auto text = found->second.lock()) return text;
    // Failures aren't remembered, so the next request tries the file again.
    const std::optional<std::string> content = ReadContentFile(path, errors);
    if (!content) return nullptr;
    auto text = std::make_shared<const CUtlString>(*content);
    m_Files[path] = text;
    return text;
}
