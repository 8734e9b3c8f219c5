/*
 * Turns a folder into a list of mods and walks through the files in it. ReadWorkspace first makes
 * c:/ stand for the folder, because the mods are then read through such paths: from gameinfo.gi
 * or, without that file, from the folders of content. DescribeMissingContent relies on the same
 * mapping, so it belongs after ReadWorkspace.
 */
#include "standin/workspace.h"

#include "morv0/files.h"
#include "morv0/text.h"

#include <algorithm>
#include <filesystem>
#include <set>

namespace fs = std::filesystem;

static bool ReadGameInfo(Workspace& workspace, CUtlString* error) {
    const std::string path = "c:/gameinfo.gi";
    if (!GetFileStatus(path).exists) return true;
    const std::string name = workspace.folder + "/gameinfo.gi";
    std::optional<std::string> text = ReadWholeFile(path, error);
    KeyValues file{""};
    if (!text || !file.LoadFromBuffer(name, *text, error)) return false;

    KeyValues* gameInfo = file.FindKey("GameInfo");
    KeyValues* mods = gameInfo ? gameInfo->FindKey("mods") : nullptr;
    if (!mods || mods->SubKeys().empty()) return *error = name + ": it lists no mods", false;
    for (const KeyValues& mod : mods->SubKeys()) {
        std::string folder = mod.GetName();
        if (!K_RemoveDotSlashes(folder) || folder.empty() || K_IsAbsolutePath(folder) || folder[0] == '/')
            return *error = name + ": \"" + mod.GetName() + "\" is no folder of content", false;
        workspace.mods.push_back({folder, K_stricmp_fast(mod.GetString(), "readonly") == 0});
    }
    // This moves the block out of the parsed file, so the pointers into it, such as mods, are of
    // no use afterwards.
    workspace.gameInfo = std::make_unique<KeyValues>(std::move(*gameInfo));
    return true;
}

static void FindMods(const std::string& parent, std::vector<WorkspaceMod>& mods) {
    for (const FolderEntry& entry : ListFolder("c:/content/" + parent)) {
        if (!entry.status.isFolder || entry.name[0] == '.') continue;
        // Looked for at the top only: content/my_addons/castle becomes "my_addons/castle", while a
        // folder other_addons inside my_addons is itself a mod.
        if (parent.empty() && EndsWithNoCase(entry.name, "_addons"))
            FindMods(entry.name + '/', mods);
        else
            mods.push_back({parent + entry.name, K_stricmp_fast(entry.name, "core") == 0});
    }
}

bool ReadWorkspace(const std::string& folder, Workspace* out, CUtlString* error) {
    std::error_code code;
    const fs::path path = fs::canonical(folder, code);
    // canonical also succeeds for a plain file. Opening an iterator fails for that, and for a
    // folder that can't be read.
    if (!code) fs::directory_iterator(path, code);
    if (code) return *error = "Can't open the workspace " + folder + ": " + code.message(), false;

    out->folder = path.string();
    SetWorkspaceFolder(out->folder);
    if (!ReadGameInfo(*out, error)) return false;
    if (!out->gameInfo) {
        FindMods("", out->mods);
        // The first mod is the active one, so those that can be changed move ahead and keep their
        // order: castle, core, village become castle, village, core.
        std::ranges::stable_partition(out->mods, [](const WorkspaceMod& mod) { return !mod.readOnly; });
    }
    for (WorkspaceMod& mod : out->mods) mod.name = LowerText(mod.name);
    return true;
}

std::string DescribeMissingContent(const Workspace& workspace) {
    if (GetFileStatus("c:/content").isFolder) return "";
    std::error_code ignored;
    // Goes up towards the root. For /work/content/castle the second round finds /work/content and
    // so names /work.
    for (fs::path folder = workspace.folder; folder.has_relative_path(); folder = folder.parent_path())
        if (fs::is_directory(folder.parent_path() / "content", ignored))
            return workspace.folder + " is a part of a workspace: open " + folder.parent_path().string();
    return workspace.folder + " is no workspace: it has no folder \"content\" with the mods";
}

namespace {

struct FileLister {
    const std::function<void(std::string_view)>& found;
    // Real paths of the folders entered through links. A link to its own parent is followed once;
    // when the walk meets it again inside, the path is already here and the walk turns back.
    std::set<fs::path> linkedFolders = {};

    // The whole walk shares the buffer path, which is cut back to its length before each entry.
    // The view given to found is therefore good only during the call.
    void List(const fs::path& folder, std::string& path) {
        std::error_code code;
        std::vector<fs::directory_entry> entries;
        for (fs::directory_iterator it(folder, code), end; !code && it != end; it.increment(code))
            entries.push_back(*it);
        // The iterator promises no order, so the entries are gathered and sorted before the first
        // is reported.
        std::ranges::sort(entries);
        const size_t length = path.size();
        for (const fs::directory_entry& entry : entries) {
            path.resize(length);
            path += std::string_view(entry.path().native()).substr(folder.native().size() + 1);
            if (!entry.is_directory(code)) {
                if (entry.is_regular_file(code)) found(path);
            } else if (!entry.is_symlink(code) || linkedFolders.insert(fs::canonical(entry.path(), code)).second) {
                path += '/';
                List(entry.path(), path);
            }
        }
        path.resize(length);
    }
};

} // namespace

void ListFilesBelow(std::string_view folder, const std::function<void(std::string_view)>& found) {
    const std::string native = ToNativePath(folder);
    std::string path;
    if (!native.empty()) FileLister{found}.List(native, path);
}
