#pragma once
// What becomes of a file when others move.

#include "standin/testworkspace.h"

#include <initializer_list>
#include <string>
#include <utility>

struct MoveResult {
    std::string references; // what the file refers to: "a.tga b.tga ?optional.tga +plain.lua "
    bool success = false;
    std::string content; // afterwards
    std::string report;
};

// `name` is a file of the mod "village", and `moves` are old and new names. The moved files themselves stay.
MoveResult MoveFiles(const TestWorkspace& workspace, const char* name,
                     std::initializer_list<std::pair<const char*, const char*>> moves, bool isPreview = false);
