#pragma once
// Compiles source files of the content into the game folder.

#include <cstddef>

struct ResourceCompileOptions_t {
    int reserved0 = 0;
    bool force = true;       // also when the compiled file is newer than its source
    bool logProblems = true; // what is wrong with the source goes to the log
    char reserved1[34] = {};
    const char* changelistDescription = ""; // takes the compiled file when version control knows it
    char reserved2[24] = {};
};
static_assert(sizeof(ResourceCompileOptions_t) == 72 && offsetof(ResourceCompileOptions_t, force) == 4 &&
              offsetof(ResourceCompileOptions_t, changelistDescription) == 40);

class IResourceCompilerSystem {
public:
    static constexpr const char* VERSION = "ResourceCompilerSystem001";

    // `path` is the source's full path. False when it can't be compiled; an old compiled file then stays.
    virtual bool CompileFile(const char* path, const ResourceCompileOptions_t& options) = 0;

protected:
    ~IResourceCompilerSystem() = default;
};
