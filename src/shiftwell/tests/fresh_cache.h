#pragma once
// Each test has a workspace of its own.

#include "copyrename/assetscache.h"

inline void BuildFreshCache() {
    ForgetAssetsCache();
    GetAssetsCache().UpdateCacheWithUI(nullptr);
}
