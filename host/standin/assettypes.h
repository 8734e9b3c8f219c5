#pragma once
// The kinds of files that the host knows.

#include "iface/assetsystem.h"

#include <string_view>

struct AssetKind {
    std::string_view extension; // without the dot, lower case
    const AssetType_t* type;
    bool namesAssets; // its files hold the names of others
};

// Letter case doesn't matter. Null for an unknown kind.
const AssetKind* FindAssetKind(std::string_view extension);

// The extension as a number, its first character lowest. "kmat_c", the compiled form, has the number of "kmat".
constexpr uint64_t ResourceTypeNumber(std::string_view extension) {
    uint64_t number = 0;
    extension = extension.substr(0, extension.find('_'));
    for (size_t i = 0; i < extension.size() && i < 8; ++i) number |= uint64_t(uint8_t(extension[i])) << 8 * i;
    return number;
}
