// The file that keeps the graph. All numbers are little-endian:
//
//   int32 version (3), int32 number of entries, then for each entry
//   uint8 1 when it can refer to others, int32 its index, uint8 1 when it is linked plus twice the number of the rules
//   by which its references were found, its name with a zero byte, int64 file time, and when it can refer to others:
//   int32 number of children, int32 index of each, int32 number of files that it refers to as soon as they are there,
//   uint32 hash of the name of each.
//
// At the end stands a uint64 hash of all before it: a wrong number among the children would hide who refers to a file.
// Version 2 has no hashes of names, and version 1 no indices of the entries either. What has no hash was written by
// older programs, and is examined again.

#include "copyrename/assetscache.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"
#include "morv0/hash.h"
#include "morv0/logging.h"
#include "morv0/platform.h"

#include <cstring>

static constexpr const char* kFileName = "{mod}dev/move_assetcache_temp.data";
// Raise it when handlers find other references than before: all files are examined once more then.
static constexpr uint8_t kListingRules = 8;

namespace {

class Reader {
public:
    explicit Reader(std::string_view data) : m_Data(data) {}
    bool IsValid() const { return m_bValid; }
    size_t GetSizeLeft() const { return m_Data.size(); }
    void Fail() { m_bValid = false; }

    template <class T> T Read() {
        T value{};
        if (const char* bytes = Take(sizeof(T))) std::memcpy(&value, bytes, sizeof(T));
        return value;
    }
    std::string_view ReadName() {
        const size_t length = m_Data.find('\0');
        if (length == std::string_view::npos) return Fail(), std::string_view();
        return {Take(length + 1), length};
    }
    // A count of things that take at least so many bytes each; what the file can't hold is an error.
    int ReadCount(size_t bytesEach) {
        const int count = Read<int32_t>();
        if (count < 0 || size_t(count) > m_Data.size() / bytesEach) return Fail(), 0;
        return count;
    }
    template <class T> CUtlVector<T> ReadList() {
        CUtlVector<T> list;
        list.resize(ReadCount(sizeof(T)));
        const char* bytes = Take(list.size() * sizeof(T));
        if (bytes && !list.empty()) std::memcpy(list.data(), bytes, list.size() * sizeof(T));
        return list;
    }
    const char* Take(size_t count) {
        if (!m_bValid || count > m_Data.size()) return Fail(), nullptr;
        const char* bytes = m_Data.data();
        m_Data.remove_prefix(count);
        return bytes;
    }

private:
    std::string_view m_Data;
    bool m_bValid = true;
};

template <class T> void Append(std::string& out, T value) {
    out.append(reinterpret_cast<const char*>(&value), sizeof(T));
}

template <class T> void AppendList(std::string& out, const CUtlVector<T>& list) {
    Append<int32_t>(out, list.Count());
    out.append(reinterpret_cast<const char*>(list.data()), list.size() * sizeof(T));
}

} // namespace

bool CAssetsCache::SaveCacheFile() const {
    std::string data;
    Append<int32_t>(data, 3);
    Append<int32_t>(data, m_Entries.Count());
    for (int i = 0; i < m_Entries.Count(); ++i) {
        const CacheFile_t& entry = m_Entries[i];
        Append<uint8_t>(data, entry.canRefer);
        Append<int32_t>(data, i);
        Append<uint8_t>(data, uint8_t(entry.isLinked | kListingRules << 1));
        data.append(entry.name.c_str(), entry.name.size() + 1);
        Append<int64_t>(data, entry.fileTime);
        if (!entry.canRefer) continue;
        AppendList(data, entry.children);
        AppendList(data, entry.missedFiles);
    }
    Append<uint64_t>(data, MurmurHash64B(data, 0));
    const bool isSaved = g_pFullFileSystem->WriteFile(kFileName, nullptr, CUtlBuffer::Reading(data));
    if (!isSaved) Warning("The dependencies of the content can't be written to %s\n", kFileName);
    return isSaved;
}

void CAssetsCache::LoadCacheFile() {
    const double start = Plat_FloatTime();
    CUtlBuffer file;
    if (g_pFullFileSystem->ReadFile(kFileName, nullptr, file) && !ReadEntries(file.View())) {
        // What was read so far is a start, but nobody knows what is wrong with it.
        Warning("The dependencies of the content are damaged in %s and are found anew\n", kFileName);
        for (CacheFile_t& entry : m_Entries) {
            entry.fileTime = -1;
            std::erase_if(entry.children, [&](int child) { return !m_Entries.IsValidIndex(child); });
        }
    }
    m_State = State::NeedsUpdate;
    Msg("ZURE (INFO) Load Cache %.2f\n", Plat_FloatTime() - start);
}

bool CAssetsCache::ReadEntries(std::string_view data) {
    Reader reader(data);
    const int version = reader.Read<int32_t>();
    if (version < 1 || version > 3) return false;
    const int count = reader.ReadCount(version == 1 ? 11 : 15);
    m_Entries.reserve(count);
    m_Names.reserve(count);
    for (int i = 0; i < count; ++i) {
        const bool hasChildren = reader.Read<uint8_t>();
        if (version >= 2 && reader.Read<int32_t>() != i) return false;
        const uint8_t bits = reader.Read<uint8_t>();
        const std::string_view name = reader.ReadName();
        const int64_t fileTime = reader.Read<int64_t>();
        CUtlVector<int> children;
        CUtlVector<uint32_t> missedFiles;
        if (hasChildren) children = reader.ReadList<int>();
        if (hasChildren && version >= 3) missedFiles = reader.ReadList<uint32_t>();
        if (!reader.IsValid()) return false;

        if (FindOrAddEntry(name) != i) return false;
        CacheFile_t& entry = m_Entries[i];
        entry.isLinked = bits & 1;
        // Kinds of files come and go with the program's versions.
        if (entry.canRefer != hasChildren) continue;
        if (bits >> 1 == kListingRules) entry.fileTime = fileTime;
        entry.children = std::move(children);
        entry.missedFiles = std::move(missedFiles);
        if (std::erase_if(entry.children, [&](int child) { return child < 0 || child >= count; }) > 0)
            entry.fileTime = -1;
    }
    m_bDirty = false;
    if (reader.GetSizeLeft() > 0) return reader.Read<uint64_t>() == MurmurHash64B(data.substr(0, data.size() - 8), 0);
    for (CacheFile_t& entry : m_Entries) entry.fileTime = -1;
    return true;
}
