#pragma once
// Finds what looks like asset names in the bytes of any file, text or binary.

#include <functional>
#include <string_view>

// Calls `found` for every run of path characters that ends in the extension of a known kind of asset, in order.
// `onlyNamed`: the text marks it as a resource_name, which is not loaded along.
void FindAssetNames(std::string_view data, const std::function<void(std::string_view name, bool onlyNamed)>& found);
