#pragma once
// What the program is asked to do on its command line.

#include <span>
#include <string>
#include <vector>

struct Command {
    enum Kind { Help, OpenWindow, WriteSample, Copy, Move } kind = Help;
    std::string folder;             // the workspace
    std::vector<std::string> names; // of the assets to copy or move
    std::string destination;        // a folder below the content, or the new name of a single asset
    bool preview = false;
    bool versionControl = true;
    bool overwrite = false;
    bool readOnlyMods = true;

    std::string error; // what is wrong with the command line, else ""
};

Command ParseCommand(std::span<const char* const> arguments); // without the program's name
extern const char* const kUsage;
