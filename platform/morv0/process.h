#pragma once
// Runs external tools.

#include <chrono>
#include <optional>
#include <span>
#include <string>

struct ProcessResult {
    int exitCode = -1;
    std::string output;  // what it wrote to its standard output
    std::string errors;  // the same for its standard error
    std::string failure; // why it could not be run or had to be stopped; empty when it ended by itself

    bool Succeeded() const { return failure.empty() && exitCode == 0; }
};

// Runs a program to its end. The first argument is its path, native or not, or a name to look for in PATH. No shell is
// involved: each argument arrives as it stands, so a file name is a file name whatever it holds. The tool finds the
// same workspace below c:/ as we do. One that runs longer than the time-out is stopped with all that it started.
ProcessResult RunProcess(std::span<const std::string> arguments,
                         std::optional<std::chrono::milliseconds> timeout = std::nullopt);
