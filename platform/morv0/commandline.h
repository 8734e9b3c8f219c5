#pragma once
// The switches that the process was started with.

#include <string>
#include <string_view>
#include <vector>

class CCommandLine {
public:
    explicit CCommandLine(std::vector<std::string> arguments) : m_Arguments(std::move(arguments)) {}

    // A switch is given with its dash, and in any letter case.
    bool HasParm(std::string_view name) const;
    // The word after the switch, or `fallback` when there is none or another switch follows.
    std::string ParmValue(std::string_view name, std::string_view fallback = "") const;

private:
    std::vector<std::string> m_Arguments;
};

const CCommandLine& CommandLine();
