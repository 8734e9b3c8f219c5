#pragma once
// Files, as the host sees them.
//
// A path is absolute ("c:/content/sample/materials/a.kmat"), or relative and then looked for in the folders of a
// search path id; '\' and '/' mean the same, and letter case doesn't matter. `c:/` is the opened workspace.
//
//   CONTENTROOT  GAMEROOT    the folders that hold the mods' sources and compiled files
//   CONTENT      GAME        the mods' own folders below them, the active mod first
//   MOD                      the active mod's folder below GAMEROOT. "{mod}dev/a.data" is dev/a.data there, with any id
//   SHADER_SOURCE_ROOT       the folder that holds the mods' shader sources
//   SHADER_SOURCE            the mods' own folders below it
//
// Without an id (null) a relative path is looked for in GAME, then in CONTENT. What is written to a relative path
// goes to the first folder of the id. No path leaves its folder through "..". Every operation may be called from any
// thread; an open file belongs to one thread at a time.

#include "morv0/vector.h"

#include <cstdint>

class CBufferString;
class CUtlBuffer;
class CUtlString;

struct OpenFile_t;
using FileHandle_t = OpenFile_t*;

enum class FileSeek : int { Start, Current, End };

class IFileSystem {
public:
    static constexpr const char* VERSION = "KFileSystem017";

    // Open files. Counts are in bytes; -1 is an error.
    virtual int64_t Read(void* out, int64_t count, FileHandle_t file) = 0;
    virtual int64_t Write(const void* data, int64_t count, FileHandle_t file) = 0;
    // A file that was written to is only replaced now. False when that fails, or when a write did: the old file is then
    // as it was.
    virtual bool Close(FileHandle_t file) = 0;
    virtual void Seek(FileHandle_t file, int64_t position, FileSeek from = FileSeek::Start) = 0;
    virtual int64_t Tell(FileHandle_t file) = 0;
    virtual int64_t Size(FileHandle_t file) = 0;
    // The next line without its line end; false at the end of the file.
    virtual bool ReadLine(CBufferString* out, FileHandle_t file) = 0;

    // False for a folder.
    virtual bool FileExists(const char* path, const char* pathID = nullptr) = 0;
    virtual bool IsDirectory(const char* path, const char* pathID = nullptr) = 0;
    // Whether the file's owner may write it. False when there is no such file.
    virtual bool IsFileWritable(const char* path, const char* pathID = nullptr) = 0;
    virtual bool SetFileWritable(const char* path, bool writable, const char* pathID = nullptr) = 0;
    // When the file was last changed, in nanoseconds; 0 when there is no such file.
    virtual int64_t GetFileTime(const char* path, const char* pathID = nullptr) = 0;
    // Whether two paths lead to one file, by links or another spelling too. False when one of them doesn't exist.
    virtual bool IsSameFile(const char* pathA, const char* pathB) = 0;

    // Appends the file to the buffer, or `maxBytes` of it.
    virtual bool ReadFile(const char* path, const char* pathID, CUtlBuffer& out, int64_t maxBytes = 0,
                          int64_t firstByte = 0) = 0;
    // Writes all of the buffer, or leaves the old file as it was. A read-only file is refused.
    virtual bool WriteFile(const char* path, const char* pathID, const CUtlBuffer& data) = 0;
    // `failIfExists` never replaces a file. A read-only destination is refused. Like WriteFile, it makes the folder.
    virtual bool CopyFile(const char* source, const char* pathID, const char* destination, bool failIfExists) = 0;
    // Removes a file or an empty folder, read-only or not.
    virtual bool RemoveFile(const char* path, const char* pathID = nullptr) = 0;
    // Makes a folder and those above it. True when it is there at the end.
    virtual bool CreateDirHierarchy(const char* folder, const char* pathID = nullptr) = 0;
    // The names in a folder, sorted; with an id those of all its folders, each name once. Folders end in '/'.
    virtual bool ListFolder(const char* folder, const char* pathID, CUtlVector<CUtlString>* out) = 0;

    // Whether the path lies in a mod that the tools must not change.
    virtual bool IsFileInReadOnlySearchPath(const char* path, const char* pathID = nullptr) = 0;
    // The path of an existing file or folder: the search folder and the name as asked for. Null when there is none, and
    // `out` is then the name alone.
    virtual const char* RelativePathToFullPath(const char* name, const char* pathID, CBufferString* out,
                                               bool packages = false, bool* inPackage = nullptr) = 0;
    // The folders of an id, each with a '/' at its end, joined by ';'. `maxFolders` -1 gives all.
    virtual void GetSearchPath(const char* pathID, bool packages, CBufferString* out, int maxFolders = -1) = 0;
    virtual bool FullPathToRelativePath(const char* fullPath, const char* pathID, CBufferString* out) = 0;
    virtual bool GetCurrentDirectory(CBufferString* out) = 0;
    // The folder against which file names without a folder are taken when no search path is meant.
    virtual bool GetBaseDirectory(CBufferString* out) = 0;

    // Modes are those of fopen without '+'. Null when the file can't be opened.
    virtual FileHandle_t Open(const char* name, const char* mode, int flags = 0, const char* pathID = nullptr) = 0;
    // A path that no file can have: a character that isn't allowed, or too long.
    virtual bool IsPathInvalid(const char* path) = 0;
    // Tells the host that a file it may want to fetch or make is missing, or of no use as it is.
    virtual void NotifyLoadFailed(bool missing, const char* path) = 0;

    // The folder of this machine that c:/ is, such as "/home/ann/castle". Files can only go to the desktop's trash
    // where it is known. False when the workspace is no such folder. A host that opens another workspace answers with
    // that one from then on; windows that are open close, and runs end.
    virtual bool GetWorkspaceFolder(CBufferString* out) = 0;

protected:
    ~IFileSystem() = default;
};
