#pragma once
// Who refers to whom in the whole content. The graph is kept in a file from one start of the program to the next, and
// only files that have changed since are opened again. For the user-interface thread.

#include "copyrename/openreferences.h"
#include "iface/assetsystem.h"
#include "morv0/strings.h"
#include "morv0/text.h"
#include "morv0/vector.h"

#include <atomic>
#include <functional>
#include <memory>
#include <span>
#include <unordered_set>

class CCopyRename_Base;
class CCopyRename_LoadContext;
class QWidget;

struct CacheFile_t {
    CUtlString name;        // as in names.h; the path of a file that is hidden by another one
    int64_t fileTime = -1;  // 0: the file doesn't exist; -1: it must be examined again
    uint32_t flags = 0;     // marks of the views; not kept in the file
    bool isLinked = false;  // it belongs to another file, such as a mip image
    bool canRefer = false;  // files of this kind can refer to others
    bool isContent = false; // the asset system lists it
    bool isBroken = false;  // it couldn't be read: `children` are what it named before, and what it seems to name
    int contentChange = 0;  // the last one that may have changed what it refers to; not kept in the file
    CUtlVector<uint32_t> missedFiles; // HashFileName of those that it refers to as soon as they are there, ascending
    CUtlVector<int> children;         // indices of the files that it names, ascending
    CUtlVector<int> parents;          // indices of those that name it, ascending

    bool IsValid() const { return fileTime != -1 || !canRefer; }
};

class CAssetsCache final : IAssetFileListener {
public:
    CAssetsCache() = default;
    ~CAssetsCache();
    CAssetsCache(const CAssetsCache&) = delete;

    // Examines what has changed, and asks for patience first when that is much. Without `parent` it never asks. The
    // user may stop it: see IsUpToDate afterwards. Call it when an operation begins, and again before its first change:
    // other programs save files at any time, and looking for them takes a moment for the whole content.
    void UpdateCacheWithUI(QWidget* parent);
    bool IsUpToDate() const { return m_State == State::UpToDate; }
    // The files that may refer to others and were saved or added since GetFileTimes answered `before`, with their
    // times: a window may have updated the cache meanwhile. Opens none.
    CUtlVector<std::pair<CUtlString, int64_t>> FindSavedFiles(std::span<const int64_t> before);
    std::vector<int64_t> GetFileTimes() const; // at the last update, by entry
    // Reads the graph as the last update left it, which UpdateCacheWithUI does by itself. Who is named by whom is only
    // known after that.
    void LoadCacheFile();

    // An entry never changes its index.
    const CUtlVector<CacheFile_t>& GetEntries() const { return m_Entries; }
    CacheFile_t* GetEntry(int index) { return m_Entries.IsValidIndex(index) ? &m_Entries[index] : nullptr; }
    CacheFile_t* FindEntryOrNull(TextView name) { return GetEntry(FindIndex(name)); }
    // The names of the files that refer to this one.
    CUtlVector<CUtlString> GetReferrers(TextView name) const;
    // The documents in editors that named it at the last update, whatever their files say.
    const CUtlVector<COpenReferences::Referrer_t>& GetOpenReferrers(TextView name) const {
        return m_OpenReferences.GetReferrers(name);
    }
    // The names of the files that it refers to.
    CUtlVector<CUtlString> GetReferences(TextView name) const;
    // How often files have come or gone. Others may refer to them, or to others instead, without having changed.
    static int GetContentChange() { return s_nContentChange; }
    // Files that can't even be opened, and of which nothing is known from before: they may refer to any other.
    CUtlVector<CUtlString> GetUnknownFiles() const;

    // A cache of its own with the names and flags of some entries.
    std::unique_ptr<CAssetsCache> CreateFilteredCopy(const std::function<bool(const CacheFile_t&)>& filter) const;
    int FindOrAddEntry(TextView name);

private:
    enum class State { NotLoaded, NeedsUpdate, UpToDate };

    void OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) override;
    int FindIndex(TextView name) const; // or -1
    // Their paths in lower case.
    std::unordered_set<std::string> AddHiddenFiles(const CUtlVector<IAsset*>& assets);
    void AddContentFile(TextView name);
    void Invalidate(int index);
    void NoteNewFile(int index);
    void InvalidateWhoMayMeanOthers();
    void RebuildParents();

    // Each answers false when the user stopped it.
    bool CheckTimestamps(CCopyRename_LoadContext& context, const std::unordered_set<std::string>& hiddenFiles);
    bool UpdateEntries(CCopyRename_LoadContext& context);
    using HandlerIndices = std::vector<std::pair<const CCopyRename_Base*, int>>; // their entries, sorted
    void UpdateFromHandler(const CCopyRename_Base& handler, int index, const HandlerIndices& indices);

    bool ReadEntries(std::string_view data);
    bool SaveCacheFile() const;

    // The names are kept once, in the entries.
    struct NameHash {
        using is_transparent = void;
        const CAssetsCache* cache;
        size_t operator()(std::string_view name) const { return std::hash<std::string_view>()(name); }
        size_t operator()(int index) const { return (*this)(std::string_view(cache->m_Entries[index].name)); }
    };
    struct NameEqual {
        using is_transparent = void;
        const CAssetsCache* cache;
        std::string_view Name(int index) const { return cache->m_Entries[index].name; }
        std::string_view Name(std::string_view name) const { return name; }
        bool operator()(auto a, auto b) const { return Name(a) == Name(b); }
    };

    inline static std::atomic<int> s_nContentChange = 0;

    State m_State = State::NotLoaded;
    bool m_bDirty = false; // the file doesn't hold all of it
    bool m_bListening = false;
    CUtlVector<CacheFile_t> m_Entries;
    COpenReferences m_OpenReferences;
    // What came and went since the last update that wasn't stopped.
    std::unordered_set<uint32_t> m_NewFiles; // HashFileName
    std::vector<int> m_GoneFiles;            // indices
    std::unordered_set<int, NameHash, NameEqual> m_Names{0, NameHash{this}, NameEqual{this}};
};

// The one of the open workspace, made when it is first asked for.
CAssetsCache& GetAssetsCache();
void ForgetAssetsCache();
