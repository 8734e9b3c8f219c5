// Keeps what these tests recycle out of the user's own trash.

#include <cstdlib>
#include <filesystem>

namespace {

struct TrashFolder {
    TrashFolder() {
        path = (std::filesystem::temp_directory_path() / "trash-XXXXXX").string();
        if (mkdtemp(path.data())) setenv("XDG_DATA_HOME", path.c_str(), 1);
    }
    ~TrashFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(path, ignored);
    }
    std::string path;
} const s_TrashFolder;

} // namespace
