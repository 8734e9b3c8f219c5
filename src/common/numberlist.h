#pragma once
// Lists of numbers as text: "3 -1 12".

#include "morv0/text.h"
#include "morv0/vector.h"

#include <span>

std::string FormatIntList(std::span<const int32_t> values);

// What isn't a number leaves its element as it was, as do numbers that are missing.
void ParseFloatList(TextView text, std::span<float> out);
// What isn't a number is 0.
CUtlVector<int32_t> ParseIntList(TextView text);
