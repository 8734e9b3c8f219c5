/*
 * Keeps a graph of which content file names which, as a list of entries that point to each other
 * by index. The children are what was found in the files, and the parents are derived from them by
 * RebuildParents. A name leads to its index through m_Names, which stores indices and reads the
 * names from the entries. Reports of changed files open nothing: they mark entries with a file
 * time of -1 and note new names, so that a later update knows what to examine again.
 */
#include "copyrename/assetscache.h"

#include "copyrename/filekinds.h"
#include "copyrename/names.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"

#include <algorithm>

static CAssetsCache* s_pCache = nullptr; // not destroyed when the program ends: the host may be gone by then

CAssetsCache& GetAssetsCache() {
    if (!s_pCache) s_pCache = new CAssetsCache;
    return *s_pCache;
}

// References from GetAssetsCache end here. The next call makes a new cache, which is empty and not
// loaded.
void ForgetAssetsCache() { delete std::exchange(s_pCache, nullptr); }

CAssetsCache::~CAssetsCache() {
    if (m_bListening && g_pAssetSystem) g_pAssetSystem->RemoveAssetFileListener(this);
}

// --- Entries ---

int CAssetsCache::FindIndex(TextView name) const {
    const std::string normalName = NormalizeFileName(name);
    const auto found = m_Names.find(std::string_view(normalName));
    return found == m_Names.end() ? -1 : *found;
}

int CAssetsCache::FindOrAddEntry(TextView name) {
    // The entry has to stand in the list before its index goes into m_Names, because hashing and
    // comparing an index read the entry's name. With 5 entries and a name that entry 2 has, a
    // sixth is added at index 5, the set answers 2, and the sixth is taken away again. Growth can
    // move the entries, so pointers to them don't outlast this call, but indices do.
    const int index = m_Entries.AddToTail();
    CacheFile_t& entry = m_Entries[index];
    entry.name = NormalizeFileName(name);
    const auto [known, isNew] = m_Names.insert(index);
    if (!isNew) {
        const int first = *known;
        m_Entries.pop_back();
        return first;
    }
    const std::string extension = GetFileExtension(entry.name);
    entry.canRefer = IsHandledExtension(extension) && !IsAdditionalExtension(extension);
    m_bDirty = true;
    return index;
}

CUtlVector<CUtlString> CAssetsCache::GetReferrers(TextView name) const {
    CUtlVector<CUtlString> names;
    if (const int index = FindIndex(name); index >= 0)
        for (int parent : m_Entries[index].parents) names.push_back(m_Entries[parent].name);
    return names;
}

CUtlVector<CUtlString> CAssetsCache::GetReferences(TextView name) const {
    CUtlVector<CUtlString> names;
    if (const int index = FindIndex(name); index >= 0)
        for (int child : m_Entries[index].children) names.push_back(m_Entries[child].name);
    return names;
}

CUtlVector<CUtlString> CAssetsCache::GetUnknownFiles() const {
    CUtlVector<CUtlString> names;
    // Reading comes last in the condition, so the disk is touched just for broken files without
    // known children. A broken file that can still be read is left out.
    for (const CacheFile_t& entry : m_Entries)
        if (CUtlBuffer file; entry.isBroken && entry.children.empty() &&
                             !g_pFullFileSystem->ReadFile(entry.name.c_str(), "CONTENT", file, 1))
            names.push_back(entry.name);
    return names;
}

void CAssetsCache::RebuildParents() {
    // Indexed by child, so every child must be a valid index. The counts let each list be reserved
    // at its full size.
    std::vector<int> counts(m_Entries.size());
    for (const CacheFile_t& entry : m_Entries)
        for (int child : entry.children) ++counts[child];
    for (int i = 0; i < m_Entries.Count(); ++i) {
        m_Entries[i].parents.clear();
        m_Entries[i].parents.reserve(counts[i]);
    }
    // Going through the entries in order keeps the parents ascending: if 0 and 1 both name 2, the
    // parents of 2 become 0, 1.
    for (int i = 0; i < m_Entries.Count(); ++i)
        for (int child : m_Entries[i].children) m_Entries[child].parents.push_back(i);
}

std::unique_ptr<CAssetsCache>
CAssetsCache::CreateFilteredCopy(const std::function<bool(const CacheFile_t&)>& filter) const {
    auto copy = std::make_unique<CAssetsCache>();
    // The copy numbers its entries anew and has no children or parents, so indices of this cache
    // mean nothing in it.
    for (const CacheFile_t& entry : m_Entries)
        if (filter(entry)) copy->m_Entries[copy->FindOrAddEntry(entry.name)].flags = entry.flags;
    return copy;
}

// --- Changes of the content ---

void CAssetsCache::Invalidate(int index) {
    if (index < 0) return;
    if (m_Entries[index].fileTime != 0) m_Entries[index].fileTime = -1; // else the next update sees that it has come
    // NotLoaded has to stay, or it would be forgotten that the cache file hasn't been read yet.
    if (m_State == State::UpToDate) m_State = State::NeedsUpdate;
}

void CAssetsCache::AddContentFile(TextView name) {
    // The count is taken before the call: a new entry gets exactly that index, and a known one a
    // smaller index.
    const int known = m_Entries.Count(), index = FindOrAddEntry(name);
    m_Entries[index].isContent = true;
    if (index == known) NoteNewFile(index);
}

// What was examined without it may refer to it now. Most mip images, slices and text files aren't there, so images note
// none of those that they look for.
void CAssetsCache::NoteNewFile(int index) {
    const CUtlString name = m_Entries[index].name;
    m_NewFiles.insert(HashFileName(name));
    const std::string stem = StripExtension(name), extension = GetFileExtension(name);
    // `mark` is the last underscore and `digits` the start of the digits at the end. "a/rock_mip3"
    // gives 6 and 10, so the kind is "_mip" and "a/rock" is examined again with the same
    // extension. "a/fog_z012" has the kind "_z" and leads to "a/fog_z000", with as many zeros as
    // there were digits.
    const size_t mark = stem.rfind('_'), digits = stem.find_last_not_of("0123456789") + 1;
    if (K_stricmp_fast(extension, "txt") == 0) {
        for (const CUtlString& image : K_SplitString(g_BitmapExtensions, " "))
            Invalidate(FindIndex(stem + '.' + image));
    } else if (mark != std::string::npos && digits < stem.size()) {
        const std::string kind = stem.substr(mark, digits - mark);
        if (kind == "_mip") Invalidate(FindIndex(stem.substr(0, mark) + '.' + extension));
        if (kind == "_z")
            Invalidate(FindIndex(stem.substr(0, digits) + std::string(stem.size() - digits, '0') + '.' + extension));
    }
}

void CAssetsCache::InvalidateWhoMayMeanOthers() {
    if (m_GoneFiles.empty() && m_NewFiles.empty()) return;
    // All entries marked in one round share this number. Without files that came or went it isn't
    // raised.
    const int change = ++s_nContentChange;
    const auto examineAgain = [&](CacheFile_t& entry) {
        if (!entry.canRefer || entry.fileTime == 0) return;
        entry.fileTime = -1;
        entry.contentChange = change;
    };
    // Relies on the parents, which must match the children by now.
    for (const int gone : m_GoneFiles)
        for (const int parent : m_Entries[gone].parents) examineAgain(m_Entries[parent]);
    // Hashes are compared, not names, so two names with the same hash cost at most a needless
    // examination.
    for (CacheFile_t& entry : m_Entries)
        if (std::ranges::any_of(entry.missedFiles, [&](uint32_t name) { return m_NewFiles.contains(name); }))
            examineAgain(entry);
    m_NewFiles.clear();
    m_GoneFiles.clear();
}

void CAssetsCache::OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) {
    for (const AssetFileChange_t& change : changes) {
        AddContentFile(change.asset->GetName());
        // A new entry has the time -1 already, but this also turns an up-to-date cache into one
        // that needs an update.
        Invalidate(FindIndex(change.asset->GetName()));
    }
}
