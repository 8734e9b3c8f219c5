// Which game-data files a game has.

#include "fgdparser.h"

#include "iface/application.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"

bool LoadFGDFiles(CFGDGameData& gameData, std::span<const CUtlString> paths, FGDErrors_t& errors) {
    // Marks where the classes of this call begin, so that only those after it get their bases
    // resolved.
    const size_t first = gameData.GetClasses().size();
    // Stops at the first file that fails and remembers its name. The files share `gameData` and
    // `errors`, so later ones can refer to classes of earlier ones. Bases are resolved even after
    // a failure.
    const bool parsed = std::ranges::all_of(paths, [&](const CUtlString& path) {
        if (CFGDParser(gameData, errors).ParseFile(path.c_str())) return true;
        errors.failedFile = path;
        return false;
    });
    // Bases are declared before the classes that derive from them.
    for (size_t i = first; i < gameData.GetClasses().size(); ++i) gameData.GetClasses()[i]->ResolveBases();
    return parsed;
}

// "a.txt; b.txt": what stands between two names is a semicolon with a blank.
static void LoadEach(CFGDGameData& gameData, std::string_view paths, bool (*load)(CFGDGameData&, const char*)) {
    while (!paths.empty()) {
        // For "a.txt; b.txt" the first `end` is 5, and 7 characters go away. The last name has no
        // separator, so both mins stop at the end of the text. The result of `load` is ignored: a
        // file that fails doesn't hold up the rest.
        const size_t end = std::min(paths.find("; "), paths.size());
        load(gameData, std::string(paths.substr(0, end)).c_str());
        paths.remove_prefix(std::min(end + 2, paths.size()));
    }
}

// Works on a copy, so the game info itself stays unchanged. Empty only if the block is absent; the
// additional file is optional.
std::optional<KeyValues> ReadEditorSection(const KeyValues* gameInfo) {
    const KeyValues* present = gameInfo ? gameInfo->FindKey("Tolmer") : nullptr;
    if (!present) return std::nullopt;
    // `file` is a nameless holder: the document's root becomes its first subkey, which is what
    // gets merged.
    KeyValues section(*present), file("");
    constexpr const char* kFile = "scripts/tolmerinfo.txt";
    if (g_pFullFileSystem && g_pFullFileSystem->FileExists(kFile, "GAME") &&
        file.LoadFromFile(g_pFullFileSystem, kFile, "GAME") && !file.SubKeys().empty())
        section.MergeFrom(file.SubKeys().front());
    return section;
}

bool LoadEditorFGDFiles(CFGDGameData& gameData, CUtlString* error) {
    // The comma sets the message first and then returns false, so a failing step needs just one
    // return.
    const auto fail = [error](const char* message) { return *error = message, false; };
    const KeyValues* config = g_pApplication ? g_pApplication->GetGameConfig() : nullptr;
    if (!config) return fail("The gameinfo.gi file is missing or incomplete!\n");
    const std::optional<KeyValues> section = ReadEditorSection(config);
    if (!section) return fail("Failed to find the Tolmer block in the gameinfo.gi file!\n");

    std::vector<CUtlString> paths;
    // The main file isn't checked for existence, so a wrong path fails later with a parse error.
    // Those under fgd_files are given by the names of the keys and are skipped without a message
    // if absent.
    if (const char* path = section->GetString("fgd"); *path) paths.push_back(path);
    if (const KeyValues* files = section->FindKey("fgd_files"))
        for (const KeyValues& file : files->SubKeys())
            if (g_pFullFileSystem->FileExists(file.GetName())) paths.push_back(file.GetName());
    if (paths.empty()) return fail("Failed to find mod fgd file from the gameinfo.gi file!\n");

    // Before the classes, since keys copy the names as their choices.
    LoadEach(gameData, section->GetString("UnitsFiles"), LoadFGDUnits);
    LoadEach(gameData, section->GetString("ItemsFiles"), LoadFGDItems);
    FGDErrors_t errors;
    if (LoadFGDFiles(gameData, paths, errors)) {
        // Loading can succeed with errors collected, for example from a class that was skipped.
        // These are only warnings then.
        for (const CUtlString& line : errors.lines) Warning("%s\n", line.c_str());
        return true;
    }
    *error =
        CUtlString::CreateFormatted("Failed to load FGD file '%s'. Encountered errors:\n\n", errors.failedFile.c_str());
    for (const CUtlString& line : errors.lines) *error += line + "\n";
    return false;
}

// --- Items and units ------------------------------------------------------------------------------------

static void AddMissing(KeyValues& target, const KeyValues& source) {
    // What the target has wins, and subkeys are completed recursively. A target with a=1 and
    // s{x=1} and a source with a=2, b=3 and s{x=5, y=6} give a=1, b=3 and s{x=1, y=6}.
    for (const KeyValues& key : source.SubKeys())
        if (KeyValues* present = target.FindKey(key.GetName()))
            AddMissing(*present, key);
        else
            target.AddSubKey(key);
}

static bool LoadThings(KeyValues& things, const char* path, const char* baseKey) {
    // A path to a file is a list of one; for a folder its .txt files take the place of that entry.
    CUtlVector<CUtlString> files{path};
    if (g_pFullFileSystem->IsDirectory(path)) {
        CUtlVector<CUtlString> names;
        g_pFullFileSystem->ListFolder(path, "GAME", &names);
        files.clear();
        for (const CUtlString& name : names)
            if (!K_stricmp_fast(GetFileExtension(name), "txt")) files.push_back(ComposeFileName(path, name));
    }
    bool loaded = false;
    for (const CUtlString& file : files) {
        KeyValues document("");
        loaded = document.LoadFromFile(g_pFullFileSystem, file.c_str(), "GAME") && !document.SubKeys().empty();
        if (!loaded) continue;
        KeyValues& root = document.SubKeys().front();
        // Otherwise the version entry would become a thing of its own.
        root.SubKeys().remove_if([](const KeyValues& key) { return !K_stricmp_fast(key.GetName(), "Version"); });
        things.MergeFrom(root);
    }
    // What a thing lacks comes from its base, then from the base's base.
    for (KeyValues& thing : things.SubKeys()) {
        // Nearest bases come first, and since AddMissing doesn't overwrite, they win over farther
        // ones. The name is a copy, because AddMissing changes `thing` while the chain is
        // followed.
        std::string baseName = thing.GetString(baseKey);
        // The limit ends chains that run in a circle, such as A based on B and B based on A.
        for (int steps = 0; !baseName.empty() && steps < 100; ++steps) {
            const KeyValues* base = things.FindKey(baseName);
            if (!base) {
                Warning("%s \"%s\" in \"%s\" not found.\n", baseKey, baseName.c_str(), thing.GetName());
                break;
            }
            // In a circle the chain comes back to the thing itself, which has nothing to add.
            if (base != &thing) AddMissing(thing, *base);
            baseName = base->GetString(baseKey);
        }
    }
    return loaded;
}

bool LoadFGDItems(CFGDGameData& gameData, const char* path) { return LoadThings(gameData.m_Items, path, "BaseItem"); }
bool LoadFGDUnits(CFGDGameData& gameData, const char* path) { return LoadThings(gameData.m_Units, path, "BaseUnit"); }
