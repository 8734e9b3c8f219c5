// The path functions of text.h.

#include "morv0/text.h"

#include <algorithm>

// The reverse search's base() is the position just after the last separator, or 0 when there is
// none. "c:/a/b.txt" gives 5; a path that ends in a separator gives its size, so its name is
// empty.
static size_t NameStart(std::string_view path) {
    return std::find_if(path.rbegin(), path.rend(), IsPathSeparator).base() - path.begin();
}

// Where the extension's dot is, or the path's length.
static size_t ExtensionDot(std::string_view path) {
    const std::string_view name = path.substr(NameStart(path));
    // Only the name is searched, so the dot in "a.b/c" doesn't count. "." and ".." are whole names
    // of folders and would otherwise be cut at their last dot.
    const size_t dot = name == "." || name == ".." ? std::string_view::npos : name.rfind('.');
    return dot == std::string_view::npos ? path.size() : path.size() - name.size() + dot;
}

bool K_IsAbsolutePath(TextView path) {
    return path.size() >= 2 && path[1] == ':' && LowerChar(path[0]) >= 'a' && LowerChar(path[0]) <= 'z';
}

std::string K_UnqualifiedFileName(TextView path) { return std::string(path.substr(NameStart(path))); }

std::string K_FileBase(TextView path) { return K_UnqualifiedFileName(path.substr(0, ExtensionDot(path))); }

std::string GetFileExtension(TextView path) {
    // Without a dot, ExtensionDot gives the path's length and one more would make substr throw,
    // hence the limit.
    return std::string(path.substr(std::min(ExtensionDot(path) + 1, path.size())));
}

std::string GetFileFolder(TextView path) {
    const size_t name = NameStart(path);
    // Drops the separator before the name, unless it is the path's first character: "a/b" gives
    // "a", but "/a" gives "/".
    return std::string(path.substr(0, name > 1 ? name - 1 : name));
}

std::string StripExtension(TextView path) { return std::string(path.substr(0, ExtensionDot(path))); }

std::string SetExtension(TextView path, TextView extension) {
    if (extension.starts_with('.')) extension.remove_prefix(1);
    return StripExtension(path).append(".").append(extension);
}

void FixSlashes(std::string& path, char separator) {
    std::replace_if(path.begin(), path.end(), IsPathSeparator, separator);
}

// Keeps a stack of folders from which each ".." takes the last: "a/./b/../d" becomes "a/d". A ".."
// with nothing left to take returns false, and the path is still as it was, since it is assigned
// only at the end.
bool K_RemoveDotSlashes(std::string& path, char separator) {
    const size_t rootLength = K_IsAbsolutePath(path) ? 2 : 0;
    const bool fromRoot = path.size() > rootLength && IsPathSeparator(path[rootLength]);
    std::vector<CUtlString> folders;
    for (CUtlString& folder : K_SplitString(std::string_view(path).substr(rootLength), "/\\")) {
        if (folder == ".") continue;
        if (folder != "..") {
            folders.push_back(std::move(folder));
        } else if (folders.empty()) {
            return false;
        } else {
            folders.pop_back();
        }
    }
    std::string result = path.substr(0, rootLength);
    if (fromRoot) result += separator;
    for (const CUtlString& folder : folders) result.append(folder) += separator;
    // The loop put a separator after every folder. The last one stays only if the path came with
    // one. With no folders left, the result ends in the root's own separator or drive, which must
    // not be cut.
    if (!folders.empty() && !IsPathSeparator(path.back())) result.pop_back();
    path = std::move(result);
    return true;
}

void FixupPathName(std::string& path, char separator) {
    FixSlashes(path, separator);
    // The result is ignored: a path that climbs above its start keeps its dots and only gets its
    // slashes changed.
    K_RemoveDotSlashes(path, separator);
}

std::string ComposeFileName(TextView folder, TextView name, char separator) {
    std::string path(folder);
    // An empty folder adds no separator, which would turn a relative name into a rooted one. "a/"
    // and "/b" make "a/b".
    if (!path.empty() && !IsPathSeparator(path.back())) path += separator;
    while (!path.empty() && !name.empty() && IsPathSeparator(name.front())) name.remove_prefix(1);
    return path.append(name);
}

// The length of the path's beginning that is the root, or 0.
static size_t RootLength(std::string_view path, std::string_view root) {
    while (!root.empty() && IsPathSeparator(root.back())) root.remove_suffix(1);
    const auto same = [](char a, char b) {
        return LowerChar(a) == LowerChar(b) || (IsPathSeparator(a) && IsPathSeparator(b));
    };
    // The size is compared first because std::equal reads as many characters of the path as the
    // root has. The last condition wants a whole folder name: "c:/a" contains "C:\a\b" but not
    // "c:/ab".
    const bool contained = path.size() >= root.size() && std::equal(root.begin(), root.end(), path.begin(), same) &&
                           (path.size() == root.size() || IsPathSeparator(path[root.size()]));
    return contained ? root.size() : 0;
}

bool K_PathContainsPath(TextView root, TextView path) { return RootLength(path, root) > 0; }

std::optional<std::string> MakeRelativePath(TextView path, TextView root) {
    size_t begin = RootLength(path, root);
    // No value means that the path lies outside the root; the root itself gives an empty text.
    if (begin == 0) return {};
    while (begin < path.size() && IsPathSeparator(path[begin])) ++begin;
    return std::string(path.substr(begin));
}
