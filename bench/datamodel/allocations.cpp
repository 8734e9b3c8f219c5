/*
 * Replaces the global operators new and delete, so that the program's use of them shows in the
 * counters. Each new passes through Count and each delete through Free. Both take the usable size
 * of the block, so what was added is taken off again, while s_nAllocatedBytes sums the sizes asked
 * for. Memory taken directly from malloc isn't counted.
 */
#include "allocations.h"

#include "morv0/memory.h"

#include <cstdlib>
#include <malloc.h>
#include <new>

static void* Count(void* memory, size_t size) {
    if (!memory) throw std::bad_alloc();
    ++s_nAllocations;
    s_nAllocatedBytes += size;
    const int64_t inUse = s_nBytesInUse += malloc_usable_size(memory);
    if (inUse > s_nPeakBytes) s_nPeakBytes = inUse; // the benchmarks have one thread
    return memory;
}
static void Free(void* memory) {
    s_nBytesInUse -= malloc_usable_size(memory);
    free(memory);
}

void* operator new(size_t size) { return Count(g_pMemAlloc->Alloc(size), size); }
void* operator new(size_t size, std::align_val_t alignment) {
    const size_t bytes = size_t(alignment);
    // The size is rounded up to a multiple of the alignment, as aligned_alloc wants it: 100 bytes
    // aligned to 64 become 128.
    return Count(aligned_alloc(bytes, (size + bytes - 1) / bytes * bytes), size);
}
void operator delete(void* memory) noexcept { Free(memory); }
void operator delete(void* memory, size_t) noexcept { Free(memory); }
void operator delete(void* memory, std::align_val_t) noexcept { Free(memory); }
void operator delete(void* memory, size_t, std::align_val_t) noexcept { Free(memory); }
