#pragma once
// Compiled resources: a small header, a table of typed blocks, and the blocks.

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct ResourceBlock {
    std::string_view id; // four characters
    std::string data;
};

inline constexpr std::string_view RESOURCE_DATA = "DATA";
// The assets that it refers to: each name with a zero byte behind it.
inline constexpr std::string_view RESOURCE_REFERENCES = "REFS";

std::string WriteResourceFile(std::span<const ResourceBlock> blocks);
// The block's bytes inside the file; empty when the file is damaged or has no such block.
std::string_view FindBlock(std::string_view file, std::string_view id);
