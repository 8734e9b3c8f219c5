#include "morv0/files.h"

#include "morv0/nativepath.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <mutex>
#include <sys/stat.h>
#include <system_error>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

std::string Describe(std::string_view what, std::string_view path, int code) {
    // A path that maps to nothing is told apart from a file that isn't there.
    std::string reason = code ? std::generic_category().message(code) : "not a path in the workspace or on z:/";
    return std::string("Cannot ").append(what).append(" ").append(path).append(": ").append(reason);
}

bool Failed(std::string* error, std::string_view what, std::string_view path, int code) {
    if (error) *error = Describe(what, path, code);
    return false;
}

FileStatus StatusOf(const std::string& native) {
    struct stat status;
    if (native.empty() || stat(native.c_str(), &status) != 0) return {};
    return {.exists = true,
            .isFolder = S_ISDIR(status.st_mode),
            .isWritable = (status.st_mode & S_IWUSR) != 0,
            .size = status.st_size,
            .time = status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

struct Reader {
    explicit Reader(std::string_view path) : file(OpenToRead(path)) {}
    ~Reader() {
        if (file >= 0) close(file);
    }
    // Appends up to `size` bytes. The number read, 0 at the end, or -1.
    ssize_t Read(std::string& bytes, size_t size) {
        size_t before = bytes.size();
        bytes.resize(before + size);
        ssize_t count;
        do count = read(file, bytes.data() + before, size);
        while (count < 0 && errno == EINTR);
        bytes.resize(before + std::max<ssize_t>(count, 0));
        return count;
    }
    const int file;
};

constexpr size_t kPiece = 1 << 20;

// Where a link leads, also when there is nothing there yet.
std::string FollowLinks(std::string native) {
    std::error_code error;
    for (int i = 0; i < 40 && fs::is_symlink(native, error); ++i)
        native = (fs::path(native).parent_path() / fs::read_symlink(native, error)).string();
    return native;
}

bool MayWrite(const std::string& native) { return faccessat(AT_FDCWD, native.c_str(), W_OK, AT_EACCESS) == 0; }

} // namespace

int OpenToRead(std::string_view path) {
    const auto tryOpen = [](const std::string& native) {
        errno = 0;
        const int file = native.empty() ? -1 : open(native.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
        struct stat status;
        if (file < 0 || (fstat(file, &status) == 0 && (S_ISREG(status.st_mode) || S_ISDIR(status.st_mode))))
            return file;
        close(file);
        errno = EINVAL;
        return -1;
    };
    const int file = tryOpen(ToNativePathAsSpelled(path));
    return file < 0 && errno != 0 ? tryOpen(ToNativePath(path)) : file;
}

FileStatus GetFileStatus(std::string_view path) {
    const std::string spelled = ToNativePathAsSpelled(path);
    const FileStatus status = StatusOf(spelled);
    if (status.exists) return status;
    const std::string native = ToNativePath(path);
    return native == spelled ? status : StatusOf(native);
}

std::vector<FolderEntry> ListFolder(std::string_view path) {
    std::vector<FolderEntry> entries;
    std::error_code error;
    for (fs::directory_iterator i(ToNativePath(path), error), end; !error && i != end; i.increment(error)) {
        FileStatus status = StatusOf(i->path().string());
        if (status.exists) entries.push_back({i->path().filename().string(), status}); // else a link to nothing
    }
    std::ranges::sort(entries, {}, &FolderEntry::name);
    return entries;
}

std::optional<std::string> ReadWholeFile(std::string_view path, std::string* error) {
    Reader reader(path);
    if (reader.file < 0) return Failed(error, "read", path, errno), std::nullopt;
    std::string bytes;
    struct stat status;
    size_t next = fstat(reader.file, &status) == 0 ? size_t(status.st_size) + 1 : 1;
    ssize_t count = 1;
    while (count > 0) {
        count = reader.Read(bytes, next);
        next = count < ssize_t(next) ? 1 : kPiece; // less than was asked for: most likely the end
    }
    if (count == 0) return bytes;
    Failed(error, "read", path, errno);
    return std::nullopt;
}

bool WriteWholeFile(std::string_view path, std::string_view bytes, std::string* error) {
    FileWriter writer(path);
    bool isDone = writer.Write(bytes) && writer.Commit();
    if (!isDone && error) *error = writer.Error();
    return isDone;
}

bool CopyWholeFile(std::string_view from, std::string_view to, bool failIfExists, std::string* error) {
    if (failIfExists && GetFileStatus(to).exists) return Failed(error, "write", to, EEXIST);
    Reader reader(from);
    if (reader.file < 0) return Failed(error, "read", from, errno);
    FileWriter writer(to);
    std::string piece;
    ssize_t count;
    while ((count = reader.Read(piece, kPiece)) > 0 && writer.Write(piece)) piece.clear();
    if (count < 0) return Failed(error, "read", from, errno);
    bool isDone = writer.Commit(failIfExists);
    if (!isDone && error) *error = writer.Error();
    return isDone;
}

FileWriter::FileWriter(std::string_view path) : m_Path(path), m_Target(FollowLinks(ToNativePath(path))) {
    if (m_Target.empty()) {
        Fail("write", 0);
        return;
    }
    struct stat old;
    bool exists = stat(m_Target.c_str(), &old) == 0;
    // The mode is asked and not access(): root may write anything, but a file that is not opened for edit stays.
    if (exists && S_ISDIR(old.st_mode))
        Fail("write", EISDIR);
    else if (exists && !S_ISREG(old.st_mode))
        Fail("write", EINVAL);
    else if (exists && !(old.st_mode & S_IWUSR))
        Fail("write", EACCES);
    if (!m_Error.empty()) return;

    // A file without a name leaves nothing behind when the program is killed. Not all file systems know that, and
    // without /proc it could get no name later.
    static const bool canNameLater = access("/proc/self/fd", F_OK) == 0;
    const std::string folder = m_Target.substr(0, m_Target.rfind('/') + 1);
    if (canNameLater) m_nFile = open(folder.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0666);
    if (m_nFile < 0) {
        static std::atomic<int> counter;
        const std::string start = folder + ".write-" + std::to_string(getpid()) + '-';
        do {
            m_Temporary = start + std::to_string(++counter) + ".tmp";
            m_nFile = open(m_Temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
        } while (m_nFile < 0 && errno == EEXIST);
    }
    if (m_nFile < 0) {
        m_Temporary.clear();
        Fail("write", errno);
    } else if (exists && fchmod(m_nFile, old.st_mode & 07777) != 0) {
        Fail("write", errno);
    }
}

FileWriter::~FileWriter() {
    if (m_nFile >= 0) close(m_nFile);
    if (!m_Temporary.empty()) unlink(m_Temporary.c_str());
}

bool FileWriter::Fail(const char* what, int code) {
    if (m_Error.empty()) m_Error = Describe(what, m_Path, code);
    return false;
}

bool FileWriter::Write(std::string_view bytes) {
    while (m_Error.empty() && !bytes.empty()) {
        ssize_t count = write(m_nFile, bytes.data(), bytes.size());
        if (count >= 0)
            bytes.remove_prefix(size_t(count));
        else if (errno != EINTR)
            Fail("write", errno);
    }
    return m_Error.empty();
}

bool FileWriter::Seek(int64_t position) {
    if (m_Error.empty() && lseek(m_nFile, position, SEEK_SET) < 0) Fail("write", errno);
    return m_Error.empty();
}

bool FileWriter::Commit(bool failIfExists) {
    if (!m_Error.empty()) return false;
    // Network disks only say here that something wasn't written.
    if (close(dup(m_nFile)) != 0) return Fail("write", errno);
    if (m_Temporary.empty()) return NameFile(failIfExists);
    int result =
        renameat2(AT_FDCWD, m_Temporary.c_str(), AT_FDCWD, m_Target.c_str(), failIfExists ? RENAME_NOREPLACE : 0);
    // Some file systems don't know the flag.
    if (result != 0 && failIfExists && errno == EINVAL && access(m_Target.c_str(), F_OK) != 0)
        result = rename(m_Temporary.c_str(), m_Target.c_str());
    if (result != 0) return Fail("write", errno);
    m_Temporary.clear();
    return true;
}

// For a file that has no name yet.
bool FileWriter::NameFile(bool failIfExists) {
    const std::string unnamed = "/proc/self/fd/" + std::to_string(m_nFile);
    const auto link = [&](const std::string& name) {
        return linkat(AT_FDCWD, unnamed.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) == 0;
    };
    if (link(m_Target)) return true;
    if (errno != EEXIST || failIfExists) return Fail("write", errno);
    // Only a rename replaces a file, and that needs a name for a moment. Each file always gets the same one, so that it
    // takes away what a program left that was killed in this moment.
    const size_t slash = m_Target.rfind('/') + 1;
    const std::string name = m_Target.substr(0, slash) + ".write-" +
                             std::to_string(std::hash<std::string>()(m_Target.substr(slash))) + ".tmp";
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    unlink(name.c_str());
    if (link(name) && rename(name.c_str(), m_Target.c_str()) == 0) return true;
    Fail("write", errno);
    unlink(name.c_str());
    return false;
}

bool SetFileWritable(std::string_view path, bool isWritable) {
    std::string native = ToNativePath(path);
    struct stat status;
    if (native.empty() || stat(native.c_str(), &status) != 0) return false;
    mode_t mode = isWritable ? status.st_mode | S_IWUSR : status.st_mode & ~mode_t(S_IWUSR | S_IWGRP | S_IWOTH);
    if (mode == status.st_mode && MayWrite(native)) return true; // as a colleague's file in a shared folder
    return chmod(native.c_str(), mode & 07777) == 0;
}

// Files are replaced and removed by their folder. One that isn't there yet is made in the next one above it. The file
// itself only has a say when it is locked (chattr +i), which holds for the administrator, too.
static int CheckPlace(std::string path) {
    struct statx status;
    if (statx(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW, STATX_TYPE, &status) == 0 &&
        (status.stx_attributes & (STATX_ATTR_IMMUTABLE | STATX_ATTR_APPEND)))
        return EPERM;
    int code = path.empty() ? 0 : ENOENT;
    while (code == ENOENT && !path.empty()) {
        path.resize(path.rfind('/'));
        code = faccessat(AT_FDCWD, (path + '/').c_str(), W_OK | X_OK, AT_EACCESS) == 0 ? 0 : errno;
    }
    return code;
}

bool CanWriteFile(std::string_view path, std::string* error) {
    const std::string native = FollowLinks(ToNativePath(path));
    int code = CheckPlace(native);
    struct stat status;
    const uid_t user = geteuid();
    if (code == 0 && user != 0 && stat(native.c_str(), &status) == 0 && user != status.st_uid && !MayWrite(native))
        code = EPERM;
    return (code == 0 && !native.empty()) || Failed(error, "write", path, code);
}

bool CanRemoveFile(std::string_view path, std::string* error) {
    const std::string native = ToNativePath(path);
    const int code = CheckPlace(native);
    return (code == 0 && !native.empty()) || Failed(error, "remove", path, code);
}

bool CreateFolders(std::string_view path) {
    std::string native = ToNativePath(path);
    std::error_code error;
    fs::create_directories(native, error);
    return !native.empty() && fs::is_directory(native, error);
}

bool Plat_RemoveFile(std::string_view path) { return remove(ToNativePath(path).c_str()) == 0; }
