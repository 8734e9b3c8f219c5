#pragma once
// The number of this build, which documents keep to tell which version of the tools has saved them.

#include <cstdint>
#include <string_view>

// The days from 24 October 1996 to the day on which the module was compiled.
int32_t GetBuildNumber();

// The same for a date as compilers write it, such as "Jun  5 2023".
int32_t BuildNumberOfDate(std::string_view date);
