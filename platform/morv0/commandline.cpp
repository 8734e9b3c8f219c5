#include "morv0/commandline.h"

#include "morv0/text.h"

#include <algorithm>
#include <fstream>

static std::vector<std::string>::const_iterator FindSwitch(const std::vector<std::string>& arguments,
                                                           std::string_view name) {
    return std::ranges::find_if(arguments, [&](const std::string& a) { return K_stricmp_fast(a, name) == 0; });
}

bool CCommandLine::HasParm(std::string_view name) const { return FindSwitch(m_Arguments, name) != m_Arguments.end(); }

std::string CCommandLine::ParmValue(std::string_view name, std::string_view fallback) const {
    auto found = FindSwitch(m_Arguments, name);
    if (found == m_Arguments.end() || ++found == m_Arguments.end() || found->starts_with('-'))
        return std::string(fallback);
    return *found;
}

// We are a library: the program's own main never tells us.
const CCommandLine& CommandLine() {
    static const CCommandLine& commandLine = *new CCommandLine([] {
        std::vector<std::string> arguments;
        std::ifstream file("/proc/self/cmdline", std::ios::binary);
        for (std::string argument; std::getline(file, argument, '\0');) arguments.push_back(argument);
        return arguments;
    }());
    return commandLine;
}
