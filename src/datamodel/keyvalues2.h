#pragma once

#include "datamodel/encodings.h"

#include <span>
#include <string>
#include <string_view>

// From version 3 on a prefix element may come first; before version 4 a type could be "type:linked type".
inline constexpr int KEYVALUES2_VERSION = 4;

// For errors of readers: the types of the elements that are open, and in brackets those of the last ones below them.
std::string DescribeTypeTrail(std::span<const std::string_view> types, size_t openCount);

bool WriteKeyValues2Document(CUtlBuffer& buffer, CDmElement* root, KeyValues2Mode mode);
bool ReadKeyValues2Document(CUtlBuffer& buffer, int version, const DmReadOptions_t& options, CDmElement** root);
