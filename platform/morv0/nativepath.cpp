#include "morv0/files.h"
#include "morv0/platform.h"
#include "morv0/text.h"

#include <cstdlib>
#include <dirent.h>
#include <filesystem>
#include <memory>
#include <mutex>
#include <span>
#include <sys/stat.h>
#include <unistd.h>
#include <unordered_map>

namespace fs = std::filesystem;

namespace {

constexpr char kWorkspaceVariable[] = "SHIFTWELL_WORKSPACE"; // how started tools learn the folder

// The folder as the host named it, and where it really is.
struct Workspace {
    std::string folder, realFolder;

    explicit Workspace(const fs::path& native) {
        if (native.empty()) return;
        folder = fs::absolute(native).lexically_normal().string();
        if (folder.size() > 1 && folder.back() == '/') folder.pop_back();
        std::error_code error;
        realFolder = fs::weakly_canonical(folder, error).string();
    }
};

Workspace& TheWorkspace() {
    static Workspace& workspace = *new Workspace([] {
        const char* inherited = std::getenv(kWorkspaceVariable);
        return inherited ? inherited : "";
    }());
    return workspace;
}

// Calls `visit` with each name in the folder.
template <class Visit> void VisitNames(const std::string& folder, Visit visit) {
    std::unique_ptr<DIR, decltype([](DIR* d) { closedir(d); })> entries(opendir(folder.c_str()));
    while (const dirent* entry = entries ? readdir(entries.get()) : nullptr) visit(std::string_view(entry->d_name));
}

// Where names differ in case only, it is always the same one that is found.
void KeepFirst(std::string& known, std::string_view name) {
    if (known.empty() || name < known) known = name;
}

// Finds names of the workspace whatever their case. Remembers the folders that it has read.
class FolderNames {
public:
    // The spelling on disk, or an empty text.
    std::string Find(const std::string& folder, std::string_view name) {
        struct stat status;
        if (stat(folder.c_str(), &status) != 0) return {};
        int64_t changed = status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec;

        // A folder's time moves on in steps of some milliseconds, so a change that comes right after another may not
        // show. And where many files are written, remembering the names is not worth it.
        constexpr int64_t kTimeStep = 50'000'000;
        if (Plat_GetTime() < changed + kTimeStep) {
            std::string found;
            VisitNames(folder, [&](std::string_view entry) {
                if (entry.size() == name.size() && K_stricmp_fast(entry, name) == 0) KeepFirst(found, entry);
            });
            return found;
        }

        std::lock_guard lock(m_Mutex);
        Listing& listing = m_Listings[folder];
        if (listing.changed != changed) {
            listing = {changed, {}};
            VisitNames(folder, [&](std::string_view entry) { KeepFirst(listing.names[LowerText(entry)], entry); });
        }
        auto found = listing.names.find(LowerText(name));
        return found == listing.names.end() ? std::string() : found->second;
    }

private:
    struct Listing {
        int64_t changed = -1;
        std::unordered_map<std::string, std::string> names;
    };
    std::mutex m_Mutex;
    std::unordered_map<std::string, Listing> m_Listings;
};

// The parts between the separators, without "." and "..". Nothing when ".." leads out.
std::optional<std::vector<std::string_view>> SplitPath(std::string_view path) {
    std::vector<std::string_view> parts;
    while (!path.empty()) {
        size_t end = std::min(path.find_first_of("/\\"), path.size());
        std::string_view part = path.substr(0, end);
        path.remove_prefix(std::min(end + 1, path.size()));
        if (part == "..") {
            if (parts.empty()) return std::nullopt;
            parts.pop_back();
        } else if (!part.empty() && part != ".") {
            parts.push_back(part);
        }
    }
    return parts;
}

std::string Join(std::string path, std::span<const std::string_view> parts) {
    for (std::string_view part : parts) path.append("/").append(part);
    return path;
}

bool Exists(const std::string& path) { return access(path.c_str(), F_OK) == 0; }

std::string FindNoCase(const std::string& root, const std::vector<std::string_view>& parts) {
    std::string exact = Join(root, parts);
    if (Exists(exact)) return exact;
    static FolderNames& names = *new FolderNames;
    std::string path = root;
    for (size_t i = 0; i < parts.size(); ++i) {
        std::string next = Join(path, {&parts[i], 1});
        if (!Exists(next)) {
            std::string spelled = names.Find(path, parts[i]);
            if (spelled.empty()) return Join(path, std::span(parts).subspan(i)); // a name that is new
            next = path + '/' + spelled;
        }
        path = next;
    }
    return path;
}

// What follows the folder in a path below it.
std::optional<std::string> Below(const std::string& path, const std::string& folder) {
    if (folder.empty() || !path.starts_with(folder)) return std::nullopt;
    if (path.size() > folder.size() && path[folder.size()] != '/') return std::nullopt;
    return path.substr(std::min(folder.size() + 1, path.size()));
}

} // namespace

void SetWorkspaceFolder(std::string_view nativePath) {
    TheWorkspace() = Workspace(nativePath);
    setenv(kWorkspaceVariable, TheWorkspace().folder.c_str(), 1);
}

std::string ToNativePath(std::string_view path) {
    if (path.size() < 2 || path[1] != ':' || path.find('\0') != path.npos) return {};
    if (path.size() > 2 && !IsPathSeparator(path[2])) return {};
    std::optional<std::vector<std::string_view>> parts = SplitPath(path.substr(2));
    if (!parts) return {};
    switch (LowerChar(path[0])) {
    case 'z': return parts->empty() ? "/" : Join("", *parts);
    case 'c': return TheWorkspace().folder.empty() ? "" : FindNoCase(TheWorkspace().folder, *parts);
    default: return {};
    }
}

std::string FromNativePath(std::string_view nativePath) {
    std::error_code error;
    std::string path = fs::absolute(nativePath, error).lexically_normal().string();
    if (std::optional<std::string> inside = Below(path, TheWorkspace().folder)) return "c:/" + *inside;
    std::string realPath = fs::weakly_canonical(path, error).string();
    if (std::optional<std::string> inside = Below(realPath, TheWorkspace().realFolder)) return "c:/" + *inside;
    return "z:" + path;
}

std::string ResolveLinks(std::string_view path) {
    const std::string native = ToNativePath(path);
    std::error_code error;
    std::string resolved = native.empty() ? "" : fs::weakly_canonical(native, error).string();
    return error ? native : resolved;
}
