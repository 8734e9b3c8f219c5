#include "morv0/memory.h"

#include "morv0/fatal.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <malloc.h>
#include <new>
#include <sys/mman.h>
#include <utility>

// The first touch of each small page costs more than most of what is done with a large block, so these ask for large
// pages. free takes them back like all others.
static constexpr size_t kLargeBlock = 4 << 20, kLargePage = 2 << 20;

void* CMemAlloc::Alloc(size_t size) {
    if (size < kLargeBlock) return std::malloc(size);
    void* block = nullptr;
    if (posix_memalign(&block, kLargePage, size) != 0) return nullptr;
    madvise(block, size, MADV_HUGEPAGE); // a system without them has small ones
    return block;
}
void* CMemAlloc::Realloc(void* block, size_t size) { return std::realloc(block, size); }
void CMemAlloc::Free(void* block) { std::free(block); }
size_t CMemAlloc::GetSize(void* block) { return malloc_usable_size(block); }

// For all of the program or library. Only `new` is replaced: blocks may be deleted by Qt and the host, who use free.
// The sanitizers have operators of their own, and so may programs that count.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
[[gnu::weak]] void* operator new(size_t size) {
    while (true) {
        if (void* block = g_MemAlloc.Alloc(size ? size : 1)) return block;
        const std::new_handler handler = std::get_new_handler();
        if (!handler) throw std::bad_alloc();
        handler();
    }
}
#endif

static size_t RoundUp(size_t size, size_t alignment) { return (size + alignment - 1) / alignment * alignment; }

CUtlMemoryPoolBase::CUtlMemoryPoolBase(size_t blockSize, int blocksPerBlob, size_t alignment, const char* name)
    : m_Name(name), m_nAlignment(std::max(alignment, alignof(FreeBlock))),
      m_nBlockSize(RoundUp(std::max(blockSize, sizeof(FreeBlock)), m_nAlignment)), m_nBlocksPerBlob(blocksPerBlob) {}

CUtlMemoryPoolBase::~CUtlMemoryPoolBase() { Clear(); }

void* CUtlMemoryPoolBase::Alloc() {
    std::lock_guard lock(m_Mutex);
    void* block = m_pFree;
    if (m_pFree) {
        m_pFree = m_pFree->next;
    } else {
        // All that were ever given out are in use: the next one is new. Nobody writes to those after it, as memory that
        // was never written to takes no room.
        if (m_nCount % m_nBlocksPerBlob == 0)
            m_Blobs.push_back(operator new(m_nBlockSize* m_nBlocksPerBlob, std::align_val_t(m_nAlignment)));
        block = static_cast<char*>(m_Blobs.back()) + m_nCount % m_nBlocksPerBlob * m_nBlockSize;
    }
    m_nPeak = std::max(m_nPeak, ++m_nCount);
    return block;
}

void* CUtlMemoryPoolBase::AllocZero() { return std::memset(Alloc(), 0, m_nBlockSize); }

void CUtlMemoryPoolBase::Free(void* block) {
    if (!block) return;
    std::lock_guard lock(m_Mutex);
    m_pFree = new (block) FreeBlock{m_pFree};
    --m_nCount;
}

void CUtlMemoryPoolBase::Clear() {
    std::lock_guard lock(m_Mutex);
    for (void* blob : m_Blobs) operator delete(blob, std::align_val_t(m_nAlignment));
    m_Blobs.clear();
    m_pFree = nullptr;
    m_nCount = 0;
}

int CUtlMemoryPoolBase::Count() const {
    std::lock_guard lock(m_Mutex);
    return m_nCount;
}

int CUtlMemoryPoolBase::PeakCount() const {
    std::lock_guard lock(m_Mutex);
    return m_nPeak;
}

void* CUtlScratchMemoryPool::Alloc(size_t size, size_t alignment) {
    void* block = m_pMemory.get() + m_nUsed;
    if (!std::align(alignment, size, block, m_nLeft)) return nullptr;
    m_nUsed = size_t(static_cast<std::byte*>(block) - m_pMemory.get()) + size;
    m_nLeft -= size;
    return block;
}
