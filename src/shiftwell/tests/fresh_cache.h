#pragma once
// The process keeps one dependency cache for good, but each test has a workspace of its own.

#include "copyrename/assetscache.h"

#include <memory>

inline void BuildFreshCache() {
    CAssetsCache& cache = GetAssetsCache();
    std::destroy_at(&cache);
    std::construct_at(&cache);
    cache.UpdateCacheWithUI(nullptr);
}
