#pragma once
// Memory beside new and delete: the allocator for raw blocks, pools of equal blocks, and scratch memory.

#include <cstddef>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

// malloc and its family. Null when there is no memory left.
class CMemAlloc {
public:
    void* Alloc(size_t size);
    void* Realloc(void* block, size_t size);
    void Free(void* block);
    size_t GetSize(void* block); // at least what was asked for
};
inline constinit CMemAlloc g_MemAlloc;
inline constexpr CMemAlloc* g_pMemAlloc = &g_MemAlloc;

// Blocks of one size, many to an allocation. May be used by several threads at once.
class CUtlMemoryPoolBase {
public:
    // The name says whose blocks these are, as in "CMapPrefab CUtlMemoryPool".
    CUtlMemoryPoolBase(size_t blockSize, int blocksPerBlob, size_t alignment, const char* name);
    ~CUtlMemoryPoolBase();
    CUtlMemoryPoolBase(const CUtlMemoryPoolBase&) = delete;
    CUtlMemoryPoolBase& operator=(const CUtlMemoryPoolBase&) = delete;

    void* Alloc();
    void* AllocZero();
    void Free(void* block); // null is nothing
    void Clear();           // takes every block back at once; no destructor runs

    const std::string& Name() const { return m_Name; }
    size_t BlockSize() const { return m_nBlockSize; }
    int Count() const;     // blocks in use
    int PeakCount() const; // the most that ever were

private:
    struct FreeBlock {
        FreeBlock* next;
    };
    const std::string m_Name;
    const size_t m_nAlignment, m_nBlockSize;
    const int m_nBlocksPerBlob;
    mutable std::mutex m_Mutex;
    std::vector<void*> m_Blobs;
    FreeBlock* m_pFree = nullptr;
    int m_nCount = 0, m_nPeak = 0;
};

// One allocation that is given out piece by piece and freed as a whole, for data that lives and dies together.
class CUtlScratchMemoryPool {
public:
    explicit CUtlScratchMemoryPool(size_t size) : m_pMemory(new std::byte[size]), m_nLeft(size) {}

    // Null when there is too little left.
    void* Alloc(size_t size, size_t alignment = 16);
    size_t BytesLeft() const { return m_nLeft; }

private:
    std::unique_ptr<std::byte[]> m_pMemory;
    size_t m_nUsed = 0, m_nLeft;
};
