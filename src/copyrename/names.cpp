/*
 * Brings the names of content files into forms that can be compared, hashed or taken apart, and
 * finds such names in raw bytes. Comparison rests on a key: a path into a mod loses the mod's
 * part, another name is only normalized. The search proposes candidates and leaves it to the
 * caller's function to accept one.
 */
#include "copyrename/names.h"

#include "morv0/hash.h"

#include <algorithm>

bool IsNameOfHiddenFile(TextView name) { return FindModInWorkspace(name).has_value(); }

std::string GetNameFolder(TextView fileName) { return GetFileFolder(ToModRelativeName(fileName)); }

std::string GetAssetNameKey(TextView name) {
    if (const std::optional<ModPath_t> mod = FindMod(name); mod && !mod->rest.empty())
        return '/' + NormalizeFileName(mod->rest); // no other name begins with a separator
    return NormalizeFileName(name);
}

// Two different paths on disk still match when they lead to the same place below their mods. A
// path and a relative name match only if both normalize to the same text.
bool IsSameAssetName(TextView a, TextView b) {
    const std::string nameA = NormalizeFileName(a), nameB = NormalizeFileName(b);
    return nameA == nameB || (K_IsAbsolutePath(a) && K_IsAbsolutePath(b) && GetAssetNameKey(a) == GetAssetNameKey(b));
}

uint32_t HashFileName(TextView name) { return uint32_t(MurmurHash64B(LowerText(K_UnqualifiedFileName(name)), 0)); }

void FindFileNames(std::string_view data, const std::function<bool(std::string_view)>& isFile) {
    constexpr size_t kLongest = 256;
    const auto isLetter = [](char c) { return LowerChar(c) >= 'a' && LowerChar(c) <= 'z'; };
    const auto isInExtension = [&](char c) { return isLetter(c) || (c >= '0' && c <= '9'); };
    // The cast lets bytes above 127 through, so names in UTF-8 stay whole.
    const auto isInName = [](char c) {
        return uint8_t(c) >= ' ' && std::string_view("\"<>|*?:").find(c) == std::string_view::npos;
    };
    size_t used = 0; // the end of the last name
    for (size_t dot = data.find('.'); dot != data.npos; dot = data.find('.', dot + 1)) {
        size_t begin = dot, end = dot + 1;
        while (end < data.size() && isInExtension(data[end])) ++end;
        // Numbers have a dot, too.
        if (std::ranges::none_of(data.substr(dot, end - dot), isLetter)) continue;
        while (begin > used && dot - begin < kLongest && isInName(data[begin - 1])) --begin;
        // Names may hold blanks, and so may what stands before them.
        for (std::string_view name = data.substr(begin, end - begin); !name.empty();) {
            if (isFile(name)) {
                // The walk back from the next dot stops here and can't take in this name again.
                used = end;
                break;
            }
            // After "see a/b.kmat" comes "a/b.kmat". Without a separator the whole rest is
            // removed, which ends the loop.
            name.remove_prefix(std::min(name.find_first_of(" =,;([{'"), name.size() - 1) + 1);
        }
    }
}

std::optional<SliceName> ParseFirstSliceName(TextView name) {
    const std::string stem = StripExtension(name);
    const size_t last = stem.find_last_not_of('0');
    if (last == std::string::npos || last < 1 || last + 1 == stem.size()) return std::nullopt;
    if (stem[last - 1] != '_' || LowerChar(stem[last]) != 'z') return std::nullopt;
    // "smoke_z000" has 10 characters with the z at 6: the base is the first 5, and 3 digits
    // remain.
    return SliceName{stem.substr(0, last - 1), int(stem.size() - last - 1)};
}

std::string SliceName::Format(int slice, TextView extension) const {
    std::string number = std::to_string(slice);
    // With 3 digits, slice 7 becomes "007", while 1000 keeps its four.
    number.insert(0, std::max(0, digits - int(number.size())), '0');
    return base + "_z" + number + '.' + std::string(extension);
}
