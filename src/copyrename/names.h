#pragma once
// The names of content files, as references use them: "materials/village/plaster.kmat".

#include "common/contentpaths.h"

#include <functional>
#include <optional>
#include <string>

// No name leads to a file that is hidden by another mod's file of the same name. So it is called by its path.
bool IsNameOfHiddenFile(TextView name);
// The folder below the mod that relative names in a file count from.
std::string GetNameFolder(TextView fileName);

// Whether two names, or two paths below mods, mean the same asset.
bool IsSameAssetName(TextView a, TextView b);
// Equal for two names exactly when these mean the same asset: the key for tables.
std::string GetAssetNameKey(TextView name);

// The same for all files that are called alike, whatever their folders and letter case. Stored in files.
uint32_t HashFileName(TextView name);

// Asks for all that looks like the name of a file, in bytes of any kind. Names may hold blanks: where `isFile` answers
// false, it is asked for the same without its first word.
void FindFileNames(std::string_view data, const std::function<bool(std::string_view name)>& isFile);

// For the slices of a volume texture, "smoke_z000.tga", "smoke_z001.tga" …: the name without its number, and how many
// digits that has.
struct SliceName {
    std::string base; // "smoke"
    int digits = 0;

    std::string Format(int slice, TextView extension) const;
};
// Nothing for a name that isn't the first slice.
std::optional<SliceName> ParseFirstSliceName(TextView name);
