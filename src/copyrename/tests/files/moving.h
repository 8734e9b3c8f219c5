#pragma once
// What becomes of a file when others move.

#include "copyrename/tests/moves.h"
#include "standin/testworkspace.h"

struct MoveResult : RewriteResult {
    std::string references; // what the file refers to: "a.tga b.tga ?optional.tga +plain.lua "
    std::string content;    // afterwards
};

// Loads a file of the mod "village" and moves those that it refers to, or itself.
MoveResult MoveFiles(const TestWorkspace& workspace, const char* name,
                     std::initializer_list<std::pair<const char*, const char*>> moves, bool isPreview = false);
