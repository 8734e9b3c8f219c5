/*
 * Checks four sources of memory: a pool of equal blocks, a scratch area that is handed out piece
 * by piece, counted references and the general allocator. Results are judged by addresses,
 * counters and contents, and in one test by asking the kernel which pages are resident.
 */
#include "morv0/memory.h"
#include "morv0/refcount.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <set>
#include <sys/mman.h>

TEST(MemoryPool, CountsItsBlocksAndReusesThem) {
    CUtlMemoryPoolBase pool(20, 4, 16, "CTest CUtlMemoryPool");
    std::set<void*> blocks;
    for (int i = 0; i < 10; ++i) {
        void* block = pool.Alloc();
        EXPECT_EQ(uintptr_t(block) % 16, 0u);
        // The block that is reused later is full of ones, so the zeros found in it must come from
        // AllocZero.
        std::memset(block, 0xff, 20);
        blocks.insert(block);
    }
    EXPECT_EQ(blocks.size(), 10u);
    pool.Free(*blocks.begin());
    // Freeing null does not change the count: 10 blocks less one gives 9.
    pool.Free(nullptr);
    EXPECT_EQ(pool.Count(), 9);
    auto* reused = static_cast<unsigned char*>(pool.AllocZero());
    EXPECT_EQ(reused, *blocks.begin());
    EXPECT_TRUE(std::all_of(reused, reused + 20, [](int byte) { return byte == 0; }));
    pool.Clear();
    EXPECT_EQ(pool.Count(), 0);
    // Clear resets the count but keeps the peak.
    EXPECT_EQ(pool.PeakCount(), 10);
    EXPECT_EQ(pool.Name(), "CTest CUtlMemoryPool");
}

TEST(MemoryPool, BlocksTakeRoomOnceTheyAreUsed) {
    constexpr size_t blockSize = 4 << 20; // above the system's largest pages
    CUtlMemoryPoolBase pool(blockSize, 4, 4096, "CTest CUtlMemoryPool");
    auto* first = static_cast<char*>(pool.Alloc());
    // mincore wants an address at a page boundary, which the alignment of 4096 provides, and
    // reports residency in the lowest bit. Asking for block 2 before it is allocated works because
    // the pool has already reserved its address range behind the first block.
    const auto isResident = [&](int block) {
        unsigned char state = 0;
        EXPECT_EQ(mincore(first + block * blockSize, 1, &state), 0);
        return (state & 1) != 0;
    };
    EXPECT_FALSE(isResident(2));
    pool.Alloc();
    EXPECT_EQ(pool.AllocZero(), first + 2 * blockSize);
    EXPECT_TRUE(isResident(2));
}

TEST(ScratchMemory, GivesAlignedPiecesUntilItIsUsedUp) {
    CUtlScratchMemoryPool pool(64);
    auto* first = static_cast<char*>(pool.Alloc(5));
    auto* second = static_cast<char*>(pool.Alloc(16));
    // The 5 bytes are followed by padding up to 16. After the second piece 32 of the 64 bytes
    // remain, so 40 fails without taking anything and 32 fits exactly.
    EXPECT_EQ(second - first, 16);
    EXPECT_EQ(pool.Alloc(40), nullptr);
    EXPECT_NE(pool.Alloc(32, 1), nullptr);
    EXPECT_EQ(pool.BytesLeft(), 0u);
}

TEST(SmartPtr, TheLastReferenceDeletes) {
    // Static, because the member functions of a local class cannot use the automatic variables
    // around it.
    static int alive;
    struct Node : CRefMT {
        Node() { ++alive; }
        Node(const Node& other) : CRefMT(other), next(other.next) { ++alive; }
        ~Node() override { --alive; }
        CSmartPtr<Node> next;
    };
    CSmartPtr<Node> head(new Node);
    head->next = new Node;
    EXPECT_EQ(head->next->GetRefCount(), 1);
    // A copied node starts with a count of its own at 0, whatever the count of its source. The
    // temporary also gives back its reference to next when it dies.
    EXPECT_EQ(Node(*head).GetRefCount(), 0);
    head = head->next; // the old head holds the new one until then
    EXPECT_EQ(alive, 1);
    // The pointer to the base shares the count with head and deletes the whole Node through the
    // virtual destructor.
    CSmartPtr<CRefMT> base = head;
    head = nullptr;
    EXPECT_EQ(alive, 1);
    base = nullptr;
    EXPECT_EQ(alive, 0);
}

TEST(MemAlloc, LargeBlocksBeginAtLargePages) {
    constexpr size_t size = 5 << 20, largePage = 2 << 20;
    auto* block = static_cast<char*>(g_MemAlloc.Alloc(size));
    ASSERT_TRUE(block);
    EXPECT_EQ(uintptr_t(block) % largePage, 0u);
    EXPECT_GE(g_MemAlloc.GetSize(block), size);
    // Marks both ends of the old size, to show that Realloc carries over all of it and not just
    // the first part.
    block[0] = 'a', block[size - 1] = 'z';
    block = static_cast<char*>(g_MemAlloc.Realloc(block, 2 * size));
    EXPECT_EQ(block[0], 'a');
    EXPECT_EQ(block[size - 1], 'z');
    g_MemAlloc.Free(block);
}
