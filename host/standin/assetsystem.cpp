/*
 * Keeps the list of the workspace's assets and answers which refers to which. The first lookup
 * scans the content and game folders of the mods; afterwards NotifyPathChanged turns a path into
 * names, brings each up to date through Refresh and tells the listeners in one call. Assets are
 * numbered by their place in a deque and stay there when their files vanish, so pointers and
 * numbers given out remain valid. AssetLinks calls ReadLinks with its own mutex locked, and that
 * takes m_Mutex: code that holds m_Mutex must not call AssetLinks.
 */
#include "standin/assetsystem.h"

#include "iface/filesystem.h"
#include "iface/resourcesystem.h"
#include "morv0/files.h"
#include "morv0/keyvalues.h"
#include "morv0/logging.h"
#include "morv0/text.h"
#include "standin/assetlinks.h"
#include "standin/assetnames.h"
#include "standin/assettypes.h"
#include "standin/host.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <set>
#include <shared_mutex>
#include <unordered_map>
#include <unordered_set>

namespace {

class AssetSystem;

// Its texts never change, so that callers may keep them: a file of the same name in another mod is another asset.
class Asset final : public IAsset {
public:
    Asset(AssetSystem& system, int number, int mod, const std::string& modName, std::string_view path);

    const char* GetName(bool normalized) const override {
        // The spelling with capitals is the tail of the source path, which works as long as lower
        // case has the same length: in c:/content/village/Materials/plaster.kmat it skips 41 - 22
        // = 19 characters.
        return normalized ? m_Name.c_str() : m_SourceFile.c_str() + (m_SourceFile.size() - m_Name.size());
    }
    // Without a slash rfind gives npos, and npos + 1 is 0: the whole name.
    const char* GetDisplayName() const override { return GetName(false) + (m_Name.rfind('/') + 1); }
    const char* GetFilePath(bool content, int mod) const override;
    const AssetType_t* GetAssetType() const override { return m_pKind ? m_pKind->type : nullptr; }
    const AssetCompileInfo_t* GetCompileInfo() const override { return IsCompiled() ? &m_CompileInfo : nullptr; }
    bool GetModIndex(int* out) const override { return *out = m_nMod, true; }
    const char* GetHierarchyPath(bool withMod) const override { return m_Folder.c_str() + (withMod ? 0 : m_nFolder); }
    ResourceBinding_t* GetResidentResource() const override;
    bool HasTag(AssetTag_t tag) const override { return std::ranges::find(m_Tags, tag) != m_Tags.end(); }
    void GetTags(CUtlVector<AssetTag_t>* out) const override { out->insert(out->end(), m_Tags.begin(), m_Tags.end()); }

    void GetReferences(CUtlVector<IAsset*>* out, bool recursive) const override;
    void GetExtraReferences(CUtlVector<IAsset*>* out, bool recursive) const override;
    void GetWeakReferences(CUtlVector<IAsset*>* out, bool recursive) const override;
    void GetReferencersA(CUtlVector<IAsset*>* out, bool recursive) const override;
    void GetReferencersB(CUtlVector<IAsset*>* out, bool recursive) const override;
    void GetWeakReferencers(CUtlVector<IAsset*>* out, bool recursive) const override;

    // Whether this kind of asset gets compiled at all, not whether the compiled file is there;
    // GetFilePath looks for that on disk.
    bool IsCompiled() const { return m_pKind && m_pKind->type->resourceType != 0; }

    AssetSystem& m_System;
    const int m_nNumber;
    const int m_nMod;
    const std::string m_SourceFile;   // "c:/content/village/Materials/plaster.kmat"
    const std::string m_CompiledFile; // "c:/game/village/Materials/plaster.kmat_c"
    const std::string m_Name;         // "materials/plaster.kmat"
    const std::string m_Folder;       // "village/Materials"
    const size_t m_nFolder;           // where it begins below the mod
    const AssetKind* const m_pKind;
    // Points into the two strings above, so they must be declared before it, and an asset must
    // never be copied or moved.
    const AssetCompileInfo_t m_CompileInfo{m_SourceFile.c_str(), m_CompiledFile.c_str()};
    std::vector<AssetTag_t> m_Tags;
    // Refresh changes these two while GetFilePath and FollowLinks may read them without m_Mutex,
    // hence atomic.
    std::atomic<bool> m_bHasSource = false;
    std::atomic<bool> m_bExists = true; // the source or the compiled file
};

class AssetSystem final : public IAssetSystem {
public:
    explicit AssetSystem(StandInHost& host)
        : m_Host(host), m_Mods(host.GetWorkspace().mods), m_Links([this](int asset) { return ReadLinks(asset); }) {}

    void NotifyPathChanged(const char* path) override;

    IAsset* FindAsset(const char* name) override {
        std::string normalized = LowerText(name);
        FixSlashes(normalized);
        return Find(normalized);
    }

    const AssetType_t* GetAssetTypeForExtension(const char* extension) override {
        const AssetKind* kind = FindAssetKind(TextView(extension));
        return kind ? kind->type : nullptr;
    }

    const char* GetModName(int modIndex) override {
        return modIndex >= 0 && modIndex < int(m_Mods.size()) ? m_Mods[modIndex].name.c_str() : "";
    }

    void GetAllAssets(CUtlVector<IAsset*>* out, bool withCompiledOnly) override {
        // Comes before the lock, since it may end in NotifyPathChanged, which takes m_Mutex itself
        // and calls the listeners.
        FindChangedFiles();
        const size_t first = out->size();
        {
            std::shared_lock lock(m_Mutex);
            out->reserve(first + m_ByName.size());
            for (auto [name, asset] : m_ByName)
                if (withCompiledOnly ? asset->m_bExists : asset->m_bHasSource) out->push_back(asset);
        }
        std::ranges::sort(out->begin() + first, out->end(), {}, [](IAsset* asset) -> std::string_view {
            return static_cast<Asset*>(asset)->m_Name;
        });
    }

    void AddAssetFileListener(IAssetFileListener* listener) override {
        std::unique_lock lock(m_Mutex);
        m_Listeners.push_back(listener);
    }
    void RemoveAssetFileListener(IAssetFileListener* listener) override {
        std::unique_lock lock(m_Mutex);
        std::erase(m_Listeners, listener);
    }

    AssetTag_t FindTag(const char* name) override {
        // Tags are only added during the scan, so after it they can be read without a lock.
        Scan();
        auto found = std::ranges::find_if(m_Tags, [&](auto& tag) { return K_stricmp_fast(tag, name) == 0; });
        return found == m_Tags.end() ? INVALID_ASSET_TAG : AssetTag_t(found - m_Tags.begin());
    }
    const char* GetTagName(AssetTag_t tag) override { return Scan(), tag < m_Tags.size() ? m_Tags[tag].c_str() : ""; }

    // The assets at one end of the links of a kind, and with `recursive` what the resources among them are linked with.
    void FollowLinks(const Asset& from, LinkKind kind, bool back, bool recursive, CUtlVector<IAsset*>* out) {
        // Goes breadth first, and only the first step follows the wanted kind. Asked for Weak with
        // recursion, a weak link from one asset to a second and a resource link from there to a
        // third give both, but nothing that the second names weakly.
        std::vector<bool> seen;
        auto isNew = [&](int asset) {
            if (asset >= int(seen.size())) seen.resize(asset + 1);
            return seen[asset] ? false : (seen[asset] = true);
        };
        // The start counts as seen, so circles end and an asset is never listed as its own
        // reference.
        isNew(from.m_nNumber);
        std::vector<int> open{from.m_nNumber};
        // By index, because the list grows, and may be reallocated, inside the loop.
        for (size_t i = 0; i < open.size() && (i == 0 || recursive); ++i)
            for (const AssetLink& link : back ? m_Links.Referencers(open[i]) : m_Links.References(open[i])) {
                if (link.kind != (i == 0 ? kind : LinkKind::Resource) || !isNew(link.asset)) continue;
                open.push_back(link.asset);
                Asset& asset = Get(link.asset);
                if (asset.m_bExists) out->push_back(&asset);
            }
    }

    StandInHost& m_Host;

private:
    Asset& Get(int number) {
        // The lock covers the indexing. The reference may outlive it, because a deque doesn't move
        // its elements when it grows at the end.
        std::shared_lock lock(m_Mutex);
        return m_Assets[number];
    }

    Asset* Find(std::string_view normalizedName) {
        Scan();
        std::shared_lock lock(m_Mutex);
        auto found = m_ByName.find(normalizedName);
        return found == m_ByName.end() || !found->second->m_bExists ? nullptr : found->second;
    }

    // The first call looks for all files.
    void Scan() {
        // The order decides which file an asset stands for: sources before compiled files, and
        // within each the mods in their order. With a source in mod 1 and only a compiled file in
        // mod 0, the asset belongs to mod 1.
        std::call_once(m_Scanned, [this] {
            for (int mod = 0; mod < int(m_Mods.size()); ++mod)
                ListFilesBelow("c:/content/" + m_Mods[mod].name, [&](std::string_view path) {
                    if (!IsHidden(path)) Add(mod, path)->m_bHasSource = true;
                });
            for (int mod = 0; mod < int(m_Mods.size()); ++mod)
                ListFilesBelow("c:/game/" + m_Mods[mod].name, [&](std::string_view path) {
                    if (path.ends_with("_c") && !IsHidden(path)) Add(mod, path.substr(0, path.size() - 2));
                });
            for (const WorkspaceMod& mod : m_Mods) ReadTags("c:/content/" + mod.name + "/asset_tags.txt");
        });
    }

    // Other programs don't tell which files they add and remove.
    void FindChangedFiles() {
        Scan();
        // Paths are collected first and reported at the end, when the lock is released, since
        // NotifyPathChanged takes it and changes m_ByName.
        std::vector<std::string> changed;
        std::unordered_set<const Asset*> seen;
        for (int mod = 0; mod < int(m_Mods.size()); ++mod) {
            const std::string folder = "c:/content/" + m_Mods[mod].name;
            ListFilesBelow(folder, [&](std::string_view path) {
                if (IsHidden(path)) return;
                const Asset* known = Find(LowerText(path));
                if (!known || !known->m_bHasSource)
                    changed.push_back(ComposeFileName(folder, path));
                else if (known->m_nMod == mod)
                    seen.insert(known);
            });
        }
        {
            std::shared_lock lock(m_Mutex);
            for (auto [name, asset] : m_ByName)
                if (asset->m_bHasSource && !seen.contains(asset) && !GetFileStatus(asset->m_SourceFile).exists)
                    changed.push_back(asset->m_SourceFile);
        }
        for (const std::string& path : changed) NotifyPathChanged(path.c_str());
    }

    // The path is relative to the mod and must not be empty. maps/.old/a.kmap is hidden,
    // maps/a.b.kmap is not.
    static bool IsHidden(std::string_view path) { return path[0] == '.' || path.find("/.") != path.npos; }

    // The asset of that name: a new one unless an earlier mod has it.
    Asset* Add(int mod, std::string_view path) {
        // Made before the lookup, because the key of m_ByName is a view into the asset's own name.
        // If the name is taken, the new asset is dropped again and its number goes to the next
        // one.
        Asset& added = m_Assets.emplace_back(*this, int(m_Assets.size()), mod, m_Mods[mod].name, path);
        auto [found, isNew] = m_ByName.emplace(added.m_Name, &added);
        if (isNew) {
            m_Links.MarkChanged(added.m_nNumber);
            NoteFolders(added.m_Name);
        } else {
            m_Assets.pop_back();
        }
        return found->second;
    }

    void NoteFolders(const std::string& name) {
        // Stops at the first known folder, whose parents were noted along with it.
        // materials/village/plaster.kmat gives materials/village and then materials.
        for (std::string folder = GetFileFolder(name); !folder.empty(); folder = GetFileFolder(folder))
            if (!m_Folders.insert(folder).second) return;
    }

    void ReadTags(const std::string& path);
    std::vector<AssetLink> ReadLinks(int number);
    Asset* Resolve(const Asset& from, std::string name);
    AssetFileChange_t Refresh(const std::string& name);
    std::set<std::string> NamesAt(const std::string& path);

    const std::vector<WorkspaceMod>& m_Mods;
    std::once_flag m_Scanned;
    std::shared_mutex m_Mutex;
    std::deque<Asset> m_Assets; // by number
    std::unordered_map<std::string_view, Asset*> m_ByName;
    std::unordered_set<std::string> m_Folders; // that hold assets, or held them; in lower case
    std::vector<IAssetFileListener*> m_Listeners;
    std::vector<std::string> m_Tags;
    AssetLinks m_Links;
    std::mutex m_MissingMutex;
    std::unordered_map<std::string, std::set<int>> m_Missing; // who names a file (without folders) that isn't there
};

// For a file directly in the mod village the folder is just "village", 7 characters, while the
// mod's name and a slash make 8. The minimum lets the path without the mod come out empty instead
// of starting behind the terminator.
Asset::Asset(AssetSystem& system, int number, int mod, const std::string& modName, std::string_view path)
    : m_System(system), m_nNumber(number), m_nMod(mod), m_SourceFile(ComposeFileName("c:/content/" + modName, path)),
      m_CompiledFile(ComposeFileName("c:/game/" + modName, path) + "_c"), m_Name(LowerText(path)),
      m_Folder(GetFileFolder(ComposeFileName(modName, path))), m_nFolder(std::min(modName.size() + 1, m_Folder.size())),
      m_pKind(FindAssetKind(GetFileExtension(path))) {}

const char* Asset::GetFilePath(bool content, int mod) const {
    if (mod != -2 && mod != m_nMod) return "";
    if (content) return m_bHasSource ? m_SourceFile.c_str() : "";
    return IsCompiled() && GetFileStatus(m_CompiledFile).exists ? m_CompiledFile.c_str() : "";
}

ResourceBinding_t* Asset::GetResidentResource() const {
    auto* resources = m_System.m_Host.Get<IResourceSystem>();
    ResourceBinding_t* resource = resources ? resources->FindResource(m_Name.c_str()) : nullptr;
    return resource && resource->data ? resource : nullptr;
}

void Asset::GetReferences(CUtlVector<IAsset*>* out, bool recursive) const {
    m_System.FollowLinks(*this, LinkKind::Resource, false, recursive, out);
}
void Asset::GetExtraReferences(CUtlVector<IAsset*>* out, bool recursive) const {
    m_System.FollowLinks(*this, LinkKind::Extra, false, recursive, out);
}
void Asset::GetWeakReferences(CUtlVector<IAsset*>* out, bool recursive) const {
    m_System.FollowLinks(*this, LinkKind::Weak, false, recursive, out);
}
void Asset::GetReferencersA(CUtlVector<IAsset*>* out, bool recursive) const {
    m_System.FollowLinks(*this, LinkKind::Resource, true, recursive, out);
}
void Asset::GetReferencersB(CUtlVector<IAsset*>* out, bool recursive) const {
    m_System.FollowLinks(*this, LinkKind::Extra, true, recursive, out);
}
void Asset::GetWeakReferencers(CUtlVector<IAsset*>* out, bool recursive) const {
    m_System.FollowLinks(*this, LinkKind::Weak, true, recursive, out);
}

void AssetSystem::ReadTags(const std::string& path) {
    if (!GetFileStatus(path).exists) return;
    std::string error;
    std::optional<std::string> text = ReadWholeFile(path, &error);
    if (!text) return Warning("%s\n", error.c_str());
    KeyValues file{""};
    if (!file.LoadFromBuffer(path, *text)) return;
    // The keys at the top are tags, and the keys below them names of assets; a name that matches
    // no asset is skipped.
    for (const KeyValues& tag : file.SubKeys()) {
        auto known = std::ranges::find(m_Tags, std::string_view(tag.GetName()));
        // For a new tag this is the old size, which is the index that push_back gives it next. A
        // tag that an earlier mod's file brought keeps its number.
        const AssetTag_t number = AssetTag_t(known - m_Tags.begin());
        if (known == m_Tags.end()) m_Tags.push_back(tag.GetName());
        // m_ByName is searched directly, since Find would call Scan, which is still running, and
        // wait for itself.
        for (const KeyValues& name : tag.SubKeys())
            if (auto found = m_ByName.find(LowerText(name.GetName())); found != m_ByName.end())
                found->second->m_Tags.push_back(number);
    }
}

std::vector<AssetLink> AssetSystem::ReadLinks(int number) {
    const Asset& asset = Get(number);
    if (!asset.m_pKind || !asset.m_pKind->namesAssets) return {};
    const std::string text = ReadWholeFile(asset.m_bHasSource ? asset.m_SourceFile : asset.m_CompiledFile).value_or("");
    std::vector<AssetLink> links;
    std::unordered_map<int, size_t> known;
    // The return value steers the search: after false, FindAssetNames tries the shorter run of
    // path characters, if the quoted text had more.
    FindAssetNames(text, [&](std::string_view name, bool onlyNamed) {
        const Asset* found = Resolve(asset, std::string(name));
        if (!found) return false;
        if (found == &asset) return true;
        // A text that only names something gives Weak. Otherwise the target decides: kinds that
        // get compiled are Resource, the rest Extra.
        const LinkKind kind = onlyNamed ? LinkKind::Weak : found->IsCompiled() ? LinkKind::Resource : LinkKind::Extra;
        // Each target gets one link, however often it is named. A firm mention replaces an earlier
        // weak one, and a weak one never replaces a firm one.
        auto [link, isNew] = known.emplace(found->m_nNumber, links.size());
        if (isNew)
            links.push_back({found->m_nNumber, kind});
        else if (kind != LinkKind::Weak)
            links[link->second].kind = kind;
        return true;
    });
    return links;
}

// Files name others by their whole name, by the name beside them, or with folders of another machine in front.
Asset* AssetSystem::Resolve(const Asset& from, std::string name) {
    name = LowerText(name);
    FixSlashes(name);
    if (Asset* found = Find(name)) return found;
    std::string neighbour = ComposeFileName(GetFileFolder(from.m_Name), name);
    if (K_RemoveDotSlashes(neighbour))
        if (Asset* found = Find(neighbour)) return found;
    // Drops one folder after another from the front, so the longest match wins:
    // d:/work/models/a.kmdl is tried as work/models/a.kmdl, models/a.kmdl and a.kmdl.
    for (size_t slash = name.find('/'); slash != name.npos; slash = name.find('/', slash + 1))
        if (Asset* found = Find(std::string_view(name).substr(slash + 1))) return found;
    // Only the last part of the name is noted, because any of the ways above might find the file
    // later. Refresh takes the entry out when a file of that name turns up, and has these assets
    // read again.
    std::lock_guard lock(m_MissingMutex);
    m_Missing[K_UnqualifiedFileName(name)].insert(from.m_nNumber);
    return nullptr;
}

// Looks for the file of a name in all mods, as the scan does.
AssetFileChange_t AssetSystem::Refresh(const std::string& name) {
    std::string path; // as it is spelled on disk
    // Gives the first mod that has the file, or -1, and leaves the path below the mod without the
    // suffix: Maps/a.kmap_c becomes Maps/a.kmap.
    auto findMod = [&](const std::string& root, const std::string& suffix) {
        for (int mod = 0; mod < int(m_Mods.size()); ++mod) {
            const std::string folder = root + m_Mods[mod].name, file = ComposeFileName(folder, name) + suffix;
            const FileStatus status = GetFileStatus(file);
            if (!status.exists || status.isFolder) continue;
            path = MakeRelativePath(FromNativePath(ToNativePath(file)), folder).value_or(name + suffix);
            path.resize(path.size() - suffix.size());
            return mod;
        }
        return -1;
    };
    const int sourceMod = findMod("c:/content/", "");
    const int mod = sourceMod >= 0 ? sourceMod : findMod("c:/game/", "_c");

    Asset *asset = nullptr, *former = nullptr;
    {
        std::unique_lock lock(m_Mutex);
        if (auto found = m_ByName.find(name); found != m_ByName.end()) asset = found->second;
        // Neither known nor on disk. NamesAt may give such names, for one that of a deleted
        // folder.
        if (!asset && mod < 0) return {nullptr, 0};
        // An asset keeps its mod for good. If the file is now found in another one, a new asset
        // takes over the name, and the former stays behind, marked as gone, for those who still
        // hold a pointer to it.
        if (!asset || (mod >= 0 && asset->m_nMod != mod)) {
            former =
                std::exchange(asset, &m_Assets.emplace_back(*this, int(m_Assets.size()), mod, m_Mods[mod].name, path));
            // For a known name the old key stays in place, a view into the former asset's name,
            // which is valid because that asset isn't destroyed.
            m_ByName.insert_or_assign(former ? std::string_view(former->m_Name) : asset->m_Name, asset);
            if (former) former->m_bExists = former->m_bHasSource = false;
            NoteFolders(name);
        }
        // It was gone already, so a second notice of the same deletion reports nothing.
        if (mod < 0 && !asset->m_bExists) return {nullptr, 0};
        asset->m_bHasSource = sourceMod >= 0;
        asset->m_bExists = mod >= 0;
    }
    // m_Mutex is released by now, and must be: AssetLinks locks its own mutex first and then
    // m_Mutex, through ReadLinks, so the opposite order here could deadlock.
    m_Links.MarkChanged(asset->m_nNumber);
    // Their links hold the former asset's number and have to be found anew.
    if (former) m_Links.MarkReferencersChanged(former->m_nNumber);
    std::set<int> waiting;
    {
        std::lock_guard lock(m_MissingMutex);
        if (auto found = m_Missing.find(K_UnqualifiedFileName(name)); mod >= 0 && found != m_Missing.end())
            waiting = std::move(m_Missing.extract(found).mapped());
    }
    // Those that still can't resolve the name put themselves into m_Missing again when they are
    // read.
    for (int number : waiting) m_Links.MarkChanged(number);
    // 1 says that the asset is there, new or changed, and 2 that it is gone. With the source
    // deleted but a compiled file left it is still 1.
    return {asset, mod >= 0 ? 1 : 2};
}

// The names of the assets that a path stands for: one file, or all that a folder holds or held.
std::set<std::string> AssetSystem::NamesAt(const std::string& path) {
    std::set<std::string> names;
    const FileStatus status = GetFileStatus(path);
    for (const WorkspaceMod& mod : m_Mods)
        for (const std::string root : {"c:/content/", "c:/game/"}) {
            const std::string folder = root + mod.name;
            const std::optional<std::string> below = MakeRelativePath(path, folder);
            // A path above the mod counts too; the start is then empty and stands for the whole
            // mod.
            if (!below && !K_PathContainsPath(path, folder)) continue;
            auto add = [&](std::string name) {
                const bool isCompiled = root == "c:/game/";
                if (isCompiled && !name.ends_with("_c")) return;
                if (isCompiled) name.resize(name.size() - 2);
                if (!name.empty() && !IsHidden(name)) names.insert(LowerText(name));
            };
            std::string start = below.value_or("");
            while (start.ends_with('/')) start.pop_back();
            // The disk yields what is there now, and the known assets further down yield what has
            // vanished. A deleted folder is no longer a folder, so its own name goes in like that
            // of a file, and Refresh finds nothing for it.
            if (status.isFolder)
                ListFilesBelow(folder + '/' + start, [&](std::string_view name) { add(ComposeFileName(start, name)); });
            else
                add(start);
            std::shared_lock lock(m_Mutex);
            // Thousands of files may go one after the other, and all assets are only looked through for a folder.
            if (!start.empty() && !m_Folders.contains(LowerText(start))) continue;
            for (auto [name, asset] : m_ByName)
                if (asset->m_bExists && (start.empty() || K_PathContainsPath(start, name))) names.emplace(name);
        }
    return names;
}

void AssetSystem::NotifyPathChanged(const char* changedPath) {
    Scan();
    std::string path(TextView{changedPath});
    FixupPathName(path, '/');
    CUtlVector<AssetFileChange_t> changes;
    for (const std::string& name : NamesAt(path))
        if (AssetFileChange_t change = Refresh(name); change.asset) changes.push_back(change);
    // Copied, so that listeners are called without the lock and may look up assets or remove
    // themselves.
    std::vector<IAssetFileListener*> listeners;
    {
        std::shared_lock lock(m_Mutex);
        listeners = m_Listeners;
    }
    if (!changes.empty())
        for (IAssetFileListener* listener : listeners) listener->OnAssetFilesChanged(changes);
}

} // namespace

// The host must outlive the system, which keeps references to it and to its list of mods.
std::shared_ptr<IAssetSystem> MakeAssetSystem(StandInHost& host) { return std::make_shared<AssetSystem>(host); }
