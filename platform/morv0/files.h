#pragma once
// Files, by the paths that the rest of the system uses.
//
// Every path is absolute and begins with a drive: c:/ is the workspace, the folder with all content and game files
// that the host opened; z:/ is the machine's root, for tools and temporary files. Names below c:/ are found whatever
// their letter case. `\` is as good as `/`. A path that would leave its drive through ".." names nothing.
//
// Where a function takes `error`, it receives one line for a person when the function fails.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Where c:/ is, or "" when there is no workspace: its paths then name nothing. For one thread; what others begin with a
// file meanwhile may still mean the old folder.
void SetWorkspaceFolder(std::string_view nativePath);
// Tools that we start learn the folder from this entry of their environment, "SHIFTWELL_WORKSPACE=/home/ann/castle".
std::string GetWorkspaceVariable();

// Empty when the path names nothing that may exist.
std::string ToNativePath(std::string_view path);
// Anything in the workspace comes back as c:/…, however it was reached. A relative path counts from the current folder.
std::string FromNativePath(std::string_view nativePath);
// The native path of the file to which the path leads through all links. It need not exist yet.
std::string ResolveLinks(std::string_view path);

struct FileStatus {
    bool exists = false;
    bool isFolder = false;
    bool isWritable = false; // its owner may write it, which is what version control switches
    int64_t size = 0;
    int64_t time = 0; // of the last change, in nanoseconds since 1970; 0 when there is no file
};
FileStatus GetFileStatus(std::string_view path);

struct FolderEntry {
    std::string name;
    FileStatus status;
};
std::vector<FolderEntry> ListFolder(std::string_view path); // sorted by name

std::optional<std::string> ReadWholeFile(std::string_view path, std::string* error = nullptr);

// All or nothing: whatever goes wrong, the old file is still there, whole. A file that its owner may not write is
// refused.
bool WriteWholeFile(std::string_view path, std::string_view bytes, std::string* error = nullptr);
bool CopyWholeFile(std::string_view from, std::string_view to, bool failIfExists, std::string* error = nullptr);

// The same for a file that is written piece by piece. Without a Commit that succeeds, nothing has happened.
class FileWriter {
public:
    explicit FileWriter(std::string_view path);
    ~FileWriter();
    FileWriter(const FileWriter&) = delete;
    FileWriter& operator=(const FileWriter&) = delete;

    bool Write(std::string_view bytes);
    bool Seek(int64_t position); // where the next piece goes, counted from the start
    bool Commit(bool failIfExists = false);
    const std::string& Error() const { return m_Error; } // empty while all is well

private:
    bool Fail(const char* what, int code);
    bool NameFile(bool failIfExists);

    // As asked; native: the file, and the one beside it, which mostly has no name before the end.
    std::string m_Path, m_Target, m_Temporary, m_Error;
    int m_nFile = -1;
};

bool SetFileWritable(std::string_view path, bool isWritable);

// Whether the owners and modes on this machine allow it; nothing is tried.
bool CanWriteFile(std::string_view path, std::string* error = nullptr); // after SetFileWritable; also a new one
bool CanRemoveFile(std::string_view path, std::string* error = nullptr);

bool CreateFolders(std::string_view path); // with those above it

bool Plat_RemoveFile(std::string_view path); // a file or an empty folder, for good
// Moves it to the desktop's trash, where the user can get it back. Fails when that fails. `content`: what the user gets
// then instead of what the file says now.
bool Plat_SafeRemoveFile(std::string_view path, std::string* error = nullptr, const std::string* content = nullptr);
