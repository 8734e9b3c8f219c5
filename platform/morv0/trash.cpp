// The desktop's trash, as freedesktop.org specifies it.

#include "morv0/files.h"

#include <cerrno>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <optional>
#include <random>
#include <sys/stat.h>
#include <system_error>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

std::string PercentEncoded(const std::string& path) {
    constexpr std::string_view kPlain = "-_.~/";
    std::string text;
    for (char c : path) {
        bool isPlain =
            (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || kPlain.find(c) != kPlain.npos;
        if (isPlain)
            text += c;
        else
            text.append({'%', "0123456789ABCDEF"[uint8_t(c) >> 4], "0123456789ABCDEF"[uint8_t(c) & 15]});
    }
    return text;
}

std::string InfoText(const std::string& path) {
    char date[32];
    std::time_t now = std::time(nullptr);
    std::tm local{};
    std::strftime(date, sizeof date, "%Y-%m-%dT%H:%M:%S", localtime_r(&now, &local));
    return "[Trash Info]\nPath=" + PercentEncoded(path) + "\nDeletionDate=" + date + "\n";
}

// These return 0 or an error code.

int WriteNewFile(const fs::path& path, std::string_view text) {
    const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (file < 0) return errno;
    int code = 0;
    while (code == 0 && !text.empty()) {
        const ssize_t written = write(file, text.data(), text.size());
        if (written > 0)
            text.remove_prefix(written);
        else
            code = written == 0 ? ENOSPC : errno;
    }
    if (close(file) != 0 && code == 0) code = errno;
    if (code != 0) unlink(path.c_str()); // not one that was there before
    return code;
}

int Move(const std::string& native, const fs::path& target, const std::string* content) {
    if (!content) return rename(native.c_str(), target.c_str()) == 0 ? 0 : errno;
    if (const int code = WriteNewFile(target, *content)) return code;
    // Whoever could read the file can do so again when it is restored.
    struct stat status;
    if (stat(native.c_str(), &status) == 0) chmod(target.c_str(), status.st_mode & 0777); // some disks have no modes
    if (unlink(native.c_str()) == 0) return 0;
    const int code = errno;
    unlink(target.c_str());
    return code;
}

// `path` is where the file can be restored to.
int MoveToTrash(const std::string& native, const fs::path& trash, const std::string& path, const std::string* content) {
    // Another user may have made this folder on a shared disk to get at our files.
    struct stat status;
    mkdir(trash.c_str(), 0700);
    if (lstat(trash.c_str(), &status) != 0) return errno;
    if (!S_ISDIR(status.st_mode) || status.st_uid != geteuid()) return EACCES;
    mkdir((trash / "files").c_str(), 0700);
    mkdir((trash / "info").c_str(), 0700);

    std::string name = fs::path(native).filename().string().substr(0, 200); // leaves room for what is added
    // Thousands of folders may each have lost a file of this name: then not every number is tried.
    for (uint32_t number = 1;; number = number < 10 ? number + 1 : std::random_device()()) {
        std::string unique = number == 1 ? name : name + '.' + std::to_string(number);
        // Creating this file reserves the name.
        fs::path info = trash / "info" / (unique + ".trashinfo"), target = trash / "files" / unique;
        int code = WriteNewFile(info, InfoText(path));
        if (code == EEXIST) continue;
        bool isTaken = lstat(target.c_str(), &status) == 0; // left over by something else
        if (code == 0 && !isTaken) {
            code = Move(native, target, content);
            if (code == 0) return 0;
        }
        unlink(info.c_str());
        if (!isTaken) return code;
    }
}

// The uppermost folder on the same disk.
fs::path MountPoint(fs::path folder) {
    struct stat here, above;
    while (folder.has_relative_path() && stat(folder.c_str(), &here) == 0 &&
           stat(folder.parent_path().c_str(), &above) == 0 && here.st_dev == above.st_dev)
        folder = folder.parent_path();
    return folder;
}

int Recycle(std::string_view path, const std::string* content) {
    const std::string native = ToNativePath(path);
    struct stat status;
    if (native.empty() || lstat(native.c_str(), &status) != 0) return ENOENT;
    const char* data = std::getenv("XDG_DATA_HOME");
    const char* home = std::getenv("HOME");
    if ((!data || !*data) && (!home || !*home)) return ENOENT;
    fs::path share = data && *data ? fs::path(data) : fs::path(home) / ".local/share";
    std::error_code error;
    fs::create_directories(share, error);
    int code = MoveToTrash(native, share / "Trash", native, content);
    if (code != EXDEV) return code;
    // A file on another disk stays there.
    fs::path folder = fs::canonical(fs::path(native).parent_path(), error);
    fs::path top = MountPoint(folder);
    std::string place = (folder / fs::path(native).filename()).lexically_relative(top).string();
    code = MoveToTrash(native, top / (".Trash-" + std::to_string(geteuid())), place, content);
    if (code == 0) return 0;
    // Not everybody may have a trash there.
    const std::optional<std::string> copy = ReadWholeFile(path);
    return copy ? MoveToTrash(native, share / "Trash", native, &*copy) : code;
}

} // namespace

bool Plat_SafeRemoveFile(std::string_view path, std::string* error, const std::string* content) {
    int code = Recycle(path, content);
    if (code && error)
        *error = "Cannot move " + std::string(path) + " to the trash: " + std::generic_category().message(code);
    return code == 0;
}
