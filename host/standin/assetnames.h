#pragma once
// Finds what looks like asset names in the bytes of any file, text or binary.

#include <functional>
#include <string_view>

// Asks for every run of path characters that ends in the extension of a known kind of asset, in order. In quotation
// marks a name may hold all else, too: so the whole text between them comes first, and the run only after "false". What
// a document notes (`note = "…"`) or says in a comment (`// …`) is no reference. `onlyNamed`: the text marks it as a
// resource_name, which is not loaded along. `missing` gets what wasn't known.
using AssetNameFn = std::function<bool(std::string_view name, bool onlyNamed)>;
void FindAssetNames(std::string_view data, const AssetNameFn& isAsset, const AssetNameFn& missing = {});
