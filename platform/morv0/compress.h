#pragma once
// Compressed blocks whose unpacked size is known from elsewhere.

#include <optional>
#include <string>
#include <string_view>

std::string CompressLZ4(std::string_view bytes);

// Nothing when the block is damaged or unpacks to another size.
std::optional<std::string> DecompressLZ4(std::string_view block, size_t size);
std::optional<std::string> DecompressZSTD(std::string_view block, size_t size);
