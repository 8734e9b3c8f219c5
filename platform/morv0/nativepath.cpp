/*
 * Translates between paths with a drive letter and those of the system: c: is the workspace
 * folder, z: the root of the file system. ToNativePath splits and normalises the text, then has
 * FindNoCase search the disk for the right spelling, or Join take the parts as they are.
 * FromNativePath goes the other way and prefers c: where the path lies in the workspace. The
 * current workspace is reached through one atomic pointer, which starts with the environment
 * variable's folder and moves on with SetWorkspaceFolder.
 */
#include "morv0/nativepath.h"

#include "morv0/files.h"
#include "morv0/foldernames.h"
#include "morv0/text.h"

#include <atomic>
#include <cstdlib>
#include <deque>
#include <filesystem>
#include <span>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

constexpr char kWorkspaceVariable[] = "SHIFTWELL_WORKSPACE"; // see GetWorkspaceVariable

// The folder as the host named it, and where it really is.
struct Workspace {
    std::string folder, realFolder;

    // An empty path leaves both empty, which stands for no workspace. If the links can't be
    // resolved, realFolder is empty and Below matches nothing against it.
    explicit Workspace(const fs::path& native) {
        if (native.empty()) return;
        folder = fs::absolute(native).lexically_normal().string();
        // Normalising keeps a final separator, but Below expects it after the folder and Join adds
        // its own: "/work/" has to become "/work".
        if (folder.size() > 1 && folder.back() == '/') folder.pop_back();
        std::error_code error;
        realFolder = fs::weakly_canonical(folder, error).string();
    }
};

// All that were set, the newest last: another thread may still be reading an older one.
std::deque<Workspace>& AllWorkspaces() {
    static auto& all = *new std::deque<Workspace>;
    return all;
}

std::atomic<const Workspace*>& CurrentWorkspace() {
    // Runs once, at the first use, so a later change of the environment variable has no effect.
    static std::atomic<const Workspace*> current = &AllWorkspaces().emplace_back([] {
        const char* inherited = std::getenv(kWorkspaceVariable);
        return inherited ? inherited : "";
    }());
    return current;
}

const Workspace& TheWorkspace() { return *CurrentWorkspace(); }

// The parts between the separators, without "." and "..". Nothing when ".." leads out.
std::optional<std::vector<std::string_view>> SplitPath(std::string_view path) {
    // These are views into `path`, whose text must outlive them. ".." is taken back on the text
    // alone, whatever links are on disk: a/./b\..\c gives a and c, a/../../b gives nothing.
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
    // A path that is spelled right costs a single look at the disk.
    std::string exact = Join(root, parts);
    if (Exists(exact)) return exact;
    static FolderNames& names = *new FolderNames;
    std::string path = root;
    // Corrects one folder after the other, as each name can only be looked up in a parent that is
    // already right. With Maps on disk, maps/new/a.txt becomes Maps/new/a.txt: "new" isn't found,
    // so the rest stays as given and can be created.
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
    // Keeps "/workshop/a" out of "/work". The folder itself is inside and gives an empty text.
    if (path.size() > folder.size() && path[folder.size()] != '/') return std::nullopt;
    return path.substr(std::min(folder.size() + 1, path.size()));
}

} // namespace

void SetWorkspaceFolder(std::string_view nativePath) {
    // In one assignment the right side would run first, and the inherited folder would be appended
    // after the new one.
    std::atomic<const Workspace*>& current = CurrentWorkspace(); // which comes first
    current = &AllWorkspaces().emplace_back(nativePath);
}

// In the form of an environment entry: a process started with it begins with the same workspace.
std::string GetWorkspaceVariable() { return std::string(kWorkspaceVariable) + '=' + TheWorkspace().folder; }

// `find` gets the workspace's folder and what follows it in the path.
template <class Find> static std::string ToNativePath(std::string_view path, Find find) {
    // "c:" and "c:/a" pass, "c:a" doesn't. A zero character is refused because system calls would
    // end the path there. Empty means that the path maps to nothing.
    if (path.size() < 2 || path[1] != ':' || path.find('\0') != path.npos) return {};
    if (path.size() > 2 && !IsPathSeparator(path[2])) return {};
    std::optional<std::vector<std::string_view>> parts = SplitPath(path.substr(2));
    if (!parts) return {};
    switch (LowerChar(path[0])) {
    // Letter case counts here, as `find` is not asked. Join gives an empty text for no parts, so
    // the root is named apart.
    case 'z': return parts->empty() ? "/" : Join("", *parts);
    case 'c': return TheWorkspace().folder.empty() ? "" : find(TheWorkspace().folder, *parts);
    default: return {};
    }
}
std::string ToNativePath(std::string_view path) { return ToNativePath(path, FindNoCase); }
std::string ToNativePathAsSpelled(std::string_view path) { return ToNativePath(path, Join); }

std::string FromNativePath(std::string_view nativePath) {
    std::error_code error;
    std::string path = fs::absolute(nativePath, error).lexically_normal().string();
    // The path as written comes first, so that a link inside the workspace keeps its own name.
    // Only then are links resolved, for a workspace reached by another way: if /work leads to
    // /data/w, then /data/w/a is c:/a too.
    if (std::optional<std::string> inside = Below(path, TheWorkspace().folder)) return "c:/" + *inside;
    std::string realPath = fs::weakly_canonical(path, error).string();
    if (std::optional<std::string> inside = Below(realPath, TheWorkspace().realFolder)) return "c:/" + *inside;
    return "z:" + path;
}

std::string ResolveLinks(std::string_view path) {
    const std::string native = ToNativePath(path);
    std::error_code error;
    std::string resolved = native.empty() ? "" : fs::weakly_canonical(native, error).string();
    // Parts that don't exist are no error and stay as they are. On a real failure, such as a loop
    // of links, the unresolved path is returned.
    return error ? native : resolved;
}
