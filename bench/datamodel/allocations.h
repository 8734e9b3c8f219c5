#pragma once
// What the program has allocated, which the operators of allocations.cpp count.

#include <atomic>
#include <cstdint>

inline std::atomic<int64_t> s_nAllocations, s_nAllocatedBytes; // since the start
inline std::atomic<int64_t> s_nBytesInUse, s_nPeakBytes;
