/*
 * Serves file operations on "c:/" paths and on relative paths that are looked up in the folders of
 * a search path id. Candidates lists where a path may lead; Find takes the first that exists, for
 * reading, while Target picks one place for writing, whether or not anything is there. An opened
 * file has either a reader or a writer, and what is written counts as done only when Close commits
 * it. Finished writes, copies and removals pass through Written, which enters them in the host's
 * journal.
 */
#include "standin/filesystem.h"

#include "morv0/buffer.h"
#include "morv0/files.h"
#include "morv0/logging.h"
#include "morv0/nativepath.h"
#include "morv0/text.h"
#include "standin/host.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <map>
#include <set>

// Open for reading or for writing, never both.
struct OpenFile_t {
    FILE* reader = nullptr;
    std::unique_ptr<FileWriter> writer;
    std::string path;
    int64_t position = 0; // of the writer
    // Kept for the writer only; for a reader, Size asks the disk.
    int64_t size = 0;

    ~OpenFile_t() {
        if (reader) fclose(reader);
    }
};

namespace {

// In bytes: a path of 259 is still accepted by IsPathInvalid, one of 260 is not.
constexpr size_t kLongestPath = 259;

class FileSystem final : public IFileSystem {
public:
    explicit FileSystem(StandInHost& host)
        : m_bNamesFolder(host.GetOptions().namesFolder), m_Journal(host.GetJournal()) {
        auto& paths = m_SearchPaths;
        paths["CONTENTROOT"] = {"c:/content/"};
        paths["GAMEROOT"] = {"c:/game/"};
        paths["SHADER_SOURCE_ROOT"] = {"c:/shaders/"};
        // The order of the mods is the order of the search: a file in an earlier mod hides one of
        // the same relative path in a later mod.
        for (const WorkspaceMod& mod : host.GetWorkspace().mods) {
            paths["CONTENT"].push_back("c:/content/" + mod.name + '/');
            paths["GAME"].push_back("c:/game/" + mod.name + '/');
            paths["SHADER_SOURCE"].push_back("c:/shaders/" + mod.name + '/');
            // Needs both the mod's own mark and the host's option. The shader folders are not
            // covered.
            if (mod.readOnly && host.GetOptions().readOnlyMods)
                for (const char* root : {"c:/content/", "c:/game/"}) m_ReadOnlyFolders.push_back(root + mod.name);
        }
        // The first mod's game folder; without mods there is no element 0 to take, and "MOD" stays
        // unknown.
        if (!paths["GAME"].empty()) paths["MOD"] = {paths["GAME"][0]};
        // Runs after the loop, so the game folders of all mods come before the content folders.
        // Mods a and b give c:/game/a/, c:/game/b/, c:/content/a/, c:/content/b/.
        for (const char* id : {"GAME", "CONTENT"}) std::ranges::copy(paths[id], std::back_inserter(m_AllFolders));
    }

    int64_t Read(void* out, int64_t count, FileHandle_t file) override {
        if (!file->reader || count < 0) return -1;
        const size_t done = fread(out, 1, size_t(count), file->reader);
        // A short count means the end of the file, and 0 that nothing was left; only an error
        // gives -1.
        return ferror(file->reader) ? -1 : int64_t(done);
    }

    int64_t Write(const void* data, int64_t count, FileHandle_t file) override {
        if (count < 0) file->writer.reset(); // gives the file up
        if (!file->writer || !file->writer->Write({static_cast<const char*>(data), size_t(count)})) return -1;
        file->position += count;
        // Writing after a seek back may stay inside the file: with size 10 and position 2, three
        // bytes move the position to 5 and leave the size at 10.
        file->size = std::max(file->size, file->position);
        return count;
    }

    bool Close(FileHandle_t file) override {
        // Takes the handle over, so it is freed on every way out and must not be used again.
        std::unique_ptr<OpenFile_t> owned(file);
        if (!file || file->reader) return true;
        if (!file->writer) return false;
        const bool done = file->writer->Commit();
        return Written(done, "write", file->path, "", file->writer->Error());
    }

    void Seek(FileHandle_t file, int64_t position, FileSeek from) override {
        // Indexed by FileSeek, so the order has to follow that enum.
        constexpr int kOrigins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
        if (file->reader) {
            fseeko(file->reader, position, kOrigins[int(from)]);
        } else {
            // The writer's Seek gets a position from the start, so the other origins are converted
            // first: with size 10, -3 from the end becomes 7. A negative result leaves the
            // position as it was.
            if (from == FileSeek::Current) position += file->position;
            if (from == FileSeek::End) position += file->size;
            if (position >= 0 && file->writer->Seek(position)) file->position = position;
        }
    }

    int64_t Tell(FileHandle_t file) override { return file->reader ? ftello(file->reader) : file->position; }

    int64_t Size(FileHandle_t file) override { return file->reader ? GetFileStatus(file->path).size : file->size; }

    // Gives one line without its line end, "\n" or "\r\n". An empty line is true with empty text,
    // and a last line without a line end still counts: "a\r\nb" gives "a", then "b", then false.
    bool ReadLine(CBufferString* out, FileHandle_t file) override {
        out->clear();
        if (!file->reader) return false;
        int c = getc(file->reader);
        if (c == EOF) return false;
        for (; c != EOF && c != '\n'; c = getc(file->reader)) out->push_back(char(c));
        if (out->ends_with('\r')) out->pop_back();
        return true;
    }

    bool FileExists(const char* path, const char* pathID) override {
        // The test runs inside the search, so a folder of that name in an earlier place doesn't
        // hide a file in a later one.
        return !Find(path, pathID, [](const FileStatus& status) { return !status.isFolder; }).path.empty();
    }
    bool IsDirectory(const char* path, const char* pathID) override {
        return !Find(path, pathID, [](const FileStatus& status) { return status.isFolder; }).path.empty();
    }
    bool IsFileWritable(const char* path, const char* pathID) override { return Find(path, pathID).status.isWritable; }
    bool SetFileWritable(const char* path, bool writable, const char* pathID) override {
        return ::SetFileWritable(Find(path, pathID).path, writable);
    }
    int64_t GetFileTime(const char* path, const char* pathID) override { return Find(path, pathID).status.time; }
    bool IsSameFile(const char* pathA, const char* pathB) override {
        std::error_code error;
        // Compares what the paths lead to on the disk, not their spelling. With the error
        // argument, a failure gives false instead of an exception.
        return std::filesystem::equivalent(
            ToNativePath(Find(pathA, nullptr).path), ToNativePath(Find(pathB, nullptr).path), error);
    }

    bool ReadFile(const char* path, const char* pathID, CUtlBuffer& out, int64_t maxBytes, int64_t firstByte) override {
        const std::string found = K_IsAbsolutePath(path) ? path : Find(path, pathID).path;
        // Without limits the whole file is read at once; otherwise only the part asked for is read
        // through a handle.
        if (maxBytes <= 0 && firstByte <= 0) {
            std::optional<std::string> bytes = ReadWholeFile(found);
            if (bytes) out.Put(bytes->data(), int64_t(bytes->size()));
            return bytes.has_value();
        }
        FileHandle_t file = Open(found.c_str(), "rb", 0, nullptr);
        if (!file) return false;
        // Cut to what the file has: of 100 bytes, 20 from byte 90 on become 10. A start past the
        // end reads nothing and still succeeds.
        const int64_t left = std::max<int64_t>(Size(file) - firstByte, 0);
        std::string bytes(size_t(maxBytes > 0 ? std::min(maxBytes, left) : left), '\0');
        Seek(file, firstByte, FileSeek::Start);
        const int64_t count = Read(bytes.data(), int64_t(bytes.size()), file);
        Close(file);
        if (count > 0) out.Put(bytes.data(), count);
        return count >= 0;
    }

    bool WriteFile(const char* path, const char* pathID, const CUtlBuffer& data) override {
        const std::string target = Target(path, pathID);
        std::string error;
        // The folder comes first, and the first step that fails leaves its message in error.
        const bool done = MakeFolderFor(target, &error) && WriteWholeFile(target, data.View(), &error);
        return Written(done, "write", target, "", error);
    }

    bool CopyFile(const char* source, const char* pathID, const char* destination, bool failIfExists) override {
        // One id serves both paths, but differently: the source is searched for, while the
        // destination is a single place chosen without looking.
        const std::string from = Find(source, pathID).path, to = Target(destination, pathID);
        std::string error;
        const bool done = MakeFolderFor(to, &error) && CopyWholeFile(from, to, failIfExists, &error);
        return Written(done, "copy", to, from, error);
    }

    bool RemoveFile(const char* path, const char* pathID) override {
        const std::string found = Find(path, pathID).path;
        // Removes only the first match; a file of the same path in a later folder is found from
        // then on.
        const bool removed = !found.empty() && Plat_RemoveFile(found);
        // With nothing found the message is empty, so Written returns false without a warning.
        return Written(removed, "remove", found, "", found.empty() ? "" : "Cannot remove " + found);
    }

    bool CreateDirHierarchy(const char* folder, const char* pathID) override {
        return CreateFolders(Target(folder, pathID));
    }

    bool ListFolder(const char* folder, const char* pathID, CUtlVector<CUtlString>* out) override {
        // Merges the listings of all candidates, sorted. Names that differ only in letter case
        // appear once, as the earliest folder spells them; the slash keeps a folder apart from a
        // file of the same name.
        std::set<std::string, NoCaseLess> names;
        bool isFolder = false;
        for (const std::string& path : Candidates(folder, pathID)) {
            isFolder |= GetFileStatus(path).isFolder;
            for (const FolderEntry& entry : ::ListFolder(path))
                names.insert(entry.status.isFolder ? entry.name + '/' : entry.name);
        }
        out->assign(names.begin(), names.end());
        return isFolder;
    }

    bool IsFileInReadOnlySearchPath(const char* path, const char* pathID) override {
        std::string full = Find(path, pathID).path;
        // A file that doesn't exist yet is judged by the place where it would be written.
        if (full.empty()) full = Target(path, pathID);
        FixupPathName(full, '/');
        return std::ranges::any_of(m_ReadOnlyFolders, [&](auto& folder) { return K_PathContainsPath(folder, full); });
    }

    const char* RelativePathToFullPath(const char* name, const char* pathID, CBufferString* out, bool,
                                       bool* inPackage) override {
        if (inPackage) *inPackage = false; // there are no packages here
        const std::string found = Find(name, pathID).path;
        // When nothing is found, the buffer gets the name as given and the result is null, so
        // callers have to test the result, not the buffer.
        out->Set(found.empty() ? TextView(name) : found);
        return found.empty() ? nullptr : out->Get();
    }

    void GetSearchPath(const char* pathID, bool, CBufferString* out, int maxFolders) override {
        out->clear();
        for (const std::string& folder : Folders(pathID)) {
            // A limit of 0 gives no folder. A negative one counts down away from 0 and so doesn't
            // limit the list.
            if (maxFolders-- == 0) break;
            if (!out->empty()) out->Append(";");
            out->Append(folder);
        }
    }

    bool FullPathToRelativePath(const char* fullPath, const char* pathID, CBufferString* out) override {
        out->clear();
        for (const std::string& folder : Folders(pathID))
            if (auto relative = MakeRelativePath(fullPath, folder)) return out->Set(*relative);
        return false;
    }

    bool GetCurrentDirectory(CBufferString* out) override {
        std::error_code error;
        out->Set(FromNativePath(std::filesystem::current_path(error).native()));
        return !error;
    }

    bool GetBaseDirectory(CBufferString* out) override { return out->Set("c:/"); }

    FileHandle_t Open(const char* name, const char* mode, int, const char* pathID) override {
        const char kind = mode ? *mode : '\0';
        // A null mode became '\0' above and is refused before the string_view is built from it. A
        // '+' asks for both directions, which one handle can't serve.
        if ((kind != 'r' && kind != 'w' && kind != 'a') || std::string_view(mode).find('+') != std::string_view::npos)
            return nullptr;
        auto file = std::make_unique<OpenFile_t>();
        if (kind == 'r') {
            file->path = Find(name, pathID).path;
            // On POSIX systems a folder can be opened for reading and fails only at the first
            // read, so it is refused here.
            if (GetFileStatus(file->path).isFolder) return nullptr;
            const int descriptor = OpenToRead(file->path);
            // From here on the stream owns the descriptor, and fclose closes both.
            if (descriptor >= 0) file->reader = fdopen(descriptor, "rb");
            return file->reader ? file.release() : nullptr;
        }
        file->path = Target(name, pathID);
        CreateFolders(GetFileFolder(file->path));
        file->writer = std::make_unique<FileWriter>(file->path);
        // Appending starts by writing the old content again, which leaves the position behind it.
        // A missing file counts as empty.
        if (kind == 'a') {
            const std::string old = ReadWholeFile(file->path).value_or("");
            Write(old.data(), int64_t(old.size()), file.get());
        }
        if (file->writer->Error().empty()) return file.release();
        Written(false, "write", file->path, "", file->writer->Error());
        return nullptr;
    }

    bool IsPathInvalid(const char* path) override {
        std::string_view text = TextView(path);
        if (text.size() > kLongestPath) return true;
        // Skips the drive, such as "c:", whose colon would be refused anywhere else.
        if (K_IsAbsolutePath(text)) text.remove_prefix(2);
        return std::ranges::any_of(text, [](char c) {
            // Without the cast, bytes above 127 are negative where char is signed, and UTF-8 names
            // would count as control characters.
            return uint8_t(c) < ' ' || std::string_view("<>:\"|?*").find(c) != std::string_view::npos;
        });
    }

    bool GetWorkspaceFolder(CBufferString* out) override {
        out->Set(m_bNamesFolder ? ToNativePath("c:/") : "");
        return !out->empty();
    }
    void NotifyLoadFailed(bool missing, const char* path) override {
        Warning(missing ? "The file %s is missing\n" : "The file %s can't be used as it is\n", path);
    }

private:
    struct Found {
        std::string path; // empty: there is none
        FileStatus status;
    };

    const std::vector<std::string>& Folders(const char* pathID) const {
        // Static, because a reference to it is returned for an unknown id.
        static const std::vector<std::string> kNone;
        if (!pathID) return m_AllFolders;
        auto found = m_SearchPaths.find(std::string_view(pathID));
        return found == m_SearchPaths.end() ? kNone : found->second;
    }

    // Where the path may lead, best first. A relative one that leaves its folder leads nowhere.
    std::vector<std::string> Candidates(TextView path, const char* pathID) const {
        // An absolute path is the only candidate, whatever the id.
        if (K_IsAbsolutePath(path)) return {std::string(path)};
        // Cuts off the five characters of the prefix and replaces the caller's id with "MOD".
        if (path.starts_with("{mod}")) return Candidates(path.substr(5), "MOD");
        std::string clean(path);
        if (!K_RemoveDotSlashes(clean)) return {};
        std::vector<std::string> paths;
        for (const std::string& folder : Folders(pathID)) paths.push_back(ComposeFileName(folder, path));
        // The root comes last: Find tries it after all folders, and Target takes it when there is
        // no id.
        if (!pathID) paths.push_back(ComposeFileName("c:/", path));
        return paths;
    }

    // The default type is needed because a default argument takes no part in deduction; the lambda
    // below converts to this function pointer.
    template <class Test = bool (*)(const FileStatus&)>
    Found Find(
        TextView path, const char* pathID, Test&& isWanted = [](const FileStatus&) { return true; }) const {
        if (path.empty()) return {};
        for (std::string& candidate : Candidates(path, pathID))
            if (FileStatus status = GetFileStatus(candidate); status.exists && isWanted(status))
                return {std::move(candidate), status};
        return {};
    }

    // What is written there; empty when that isn't possible.
    std::string Target(TextView path, const char* pathID) const {
        const std::vector<std::string> paths = Candidates(path, pathID);
        // With "CONTENT", "maps/a.txt" goes to the first mod's content folder; with no id it goes
        // to c:/maps/a.txt.
        return paths.empty() ? "" : pathID ? paths.front() : paths.back();
    }

    // An invalid path has no folder: writing there says what is wrong.
    static bool MakeFolderFor(const std::string& path, std::string* error) {
        const std::string folder = GetFileFolder(path);
        if (path.empty() || CreateFolders(folder)) return true;
        *error = "Cannot create the folder " + folder;
        return false;
    }

    bool Written(bool done, const char* operation, const std::string& path, const std::string& from,
                 const std::string& error) {
        if (done)
            m_Journal.Add({operation, path, from, ""});
        else if (!error.empty())
            Warning("%s\n", error.c_str());
        return done;
    }

    const bool m_bNamesFolder;
    // Belongs to the host, which has to outlive this object.
    Journal& m_Journal;
    std::map<std::string, std::vector<std::string>, NoCaseLess> m_SearchPaths; // by id
    std::vector<std::string> m_AllFolders;                                     // for no id
    // Without a slash at the end, unlike the search folders.
    std::vector<std::string> m_ReadOnlyFolders;
};

} // namespace

std::shared_ptr<IFileSystem> MakeFileSystem(StandInHost& host) { return std::make_shared<FileSystem>(host); }
