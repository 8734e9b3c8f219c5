#pragma once
// How trees of values lie in memory; only for the sources of KeyValues3.
//
// Everything that belongs to a context, values, texts and containers, lies in pages of its KV3Memory. That makes
// building a document a matter of moving a pointer, and freeing it one of dropping the pages.

#include "morv0/keyvalues3.h"
#include "morv0/kv3text.h"

#include <bit>
#include <cstring>
#include <new>
#include <unordered_map>

class KV3Memory {
public:
    KV3Memory() = default;
    KV3Memory(const KV3Memory&) = delete;
    ~KV3Memory() {
        while (m_blocks) FreeLarge(m_blocks + 1);
    }

    void* Allocate(size_t size) {
        if (size > kSmall) return AllocateLarge(size);
        size_t steps = (size + kStep - 1) / kStep;
        if (void* block = m_free[steps]) {
            std::memcpy(&m_free[steps], block, sizeof(void*));
            return block;
        }
        return Carve(steps * kStep);
    }
    void Free(void* block, size_t size) {
        if (size > kSmall) return FreeLarge(block);
        size_t steps = (size + kStep - 1) / kStep;
        std::memcpy(block, &m_free[steps], sizeof(void*));
        m_free[steps] = block;
    }
    // For what is never freed by itself.
    void* Carve(size_t size) {
        size = (size + kStep - 1) / kStep * kStep;
        if (size_t(m_end - m_next) < size) NewPage(size);
        return std::exchange(m_next, m_next + size);
    }

private:
    static constexpr size_t kStep = 8, kSmall = 512, kLargestPage = 64 * 1024;
    struct alignas(16) Block {
        Block *previous, *next;
    };

    void* AllocateLarge(size_t size) {
        auto* block = new (::operator new(sizeof(Block) + size)) Block{nullptr, m_blocks};
        if (m_blocks) m_blocks->previous = block;
        m_blocks = block;
        return block + 1;
    }
    void FreeLarge(void* memory) {
        Block* block = static_cast<Block*>(memory) - 1;
        (block->previous ? block->previous->next : m_blocks) = block->next;
        if (block->next) block->next->previous = block->previous;
        ::operator delete(block);
    }
    void NewPage(size_t size) {
        size_t page = std::max(size, m_pageSize);
        m_pageSize = std::min(m_pageSize * 2, kLargestPage);
        m_next = static_cast<char*>(AllocateLarge(page));
        m_end = m_next + page;
    }

    char *m_next = nullptr, *m_end = nullptr;
    size_t m_pageSize = 2048;
    Block* m_blocks = nullptr;             // pages, and blocks too large for them
    void* m_free[kSmall / kStep + 1] = {}; // lists of freed blocks, by size
};

struct KV3Array {
    int32_t count, capacity;

    static size_t Bytes(int capacity) { return sizeof(KV3Array) + capacity * sizeof(KeyValues3*); }
    KeyValues3** Elements() { return reinterpret_cast<KeyValues3**>(this + 1); }
};

// The names of a table's members and, behind them, their hashes. Tables of one context that were read with the same
// names share one list; it is copied before one of them changes it.
struct KV3Names {
    // From this size on, there is an index of the hashes.
    static constexpr uint32_t kIndexed = 128;

    uint32_t users;
    uint32_t count;
    uint32_t capacity : 31;
    uint32_t sameHashes : 1; // different names have the same hash: look-ups compare the names too
    uint32_t* index;         // position + 1 of each member, from the slot of its hash onwards

    static size_t Bytes(size_t capacity) { return sizeof(KV3Names) + capacity * (sizeof(char*) + sizeof(uint32_t)); }
    const char** Names() { return reinterpret_cast<const char**>(this + 1); }
    uint32_t* Hashes() { return reinterpret_cast<uint32_t*>(Names() + capacity); }
    // At most half of the slots are used.
    size_t IndexSlots() const { return std::bit_ceil(size_t(capacity)) * 2; }
};

struct KV3Table {
    KV3Names* names;
    uint32_t count, capacity;

    static size_t Bytes(size_t capacity) { return sizeof(KV3Table) + capacity * sizeof(KeyValues3*); }
    KeyValues3** Values() { return reinterpret_cast<KeyValues3**>(this + 1); }
};

// What lies before the values of a cluster; see KeyValues3::GetContext.
struct KV3Cluster {
    static constexpr int kValues = 63;
    CKeyValues3Context* context;
    uint64_t padding = 0; // the values follow
};
static_assert(sizeof(KV3Cluster) == sizeof(KeyValues3));

struct CKeyValues3Context::Storage {
    KV3Memory memory;
    KeyValues3* freeValues = nullptr; // linked through their data
    KeyValues3* cluster = nullptr;    // the first value of the newest cluster
    int clusterUsed = KV3Cluster::kValues;

    // The kept texts. Each has its hash in the four bytes before it, and lies in the slot of the hash or behind.
    std::vector<const char*> texts = std::vector<const char*>(32);
    size_t textCount = 0;

    std::unordered_map<const KeyValues3*, KV3Annotation> annotations;

    KeyValues3* NewValue(CKeyValues3Context* context) {
        if (freeValues) {
            KeyValues3* value = std::exchange(freeValues, freeValues->m_next);
            value->m_next = nullptr;
            return value;
        }
        if (clusterUsed == KV3Cluster::kValues) {
            void* block = memory.Carve(sizeof(KV3Cluster) + KV3Cluster::kValues * sizeof(KeyValues3));
            cluster = reinterpret_cast<KeyValues3*>(new (block) KV3Cluster{context} + 1);
            clusterUsed = 0;
        }
        auto* value = new (cluster + clusterUsed) KeyValues3;
        value->m_slot = uint8_t(clusterUsed++);
        return value;
    }
    void FreeValue(KeyValues3* value) {
        value->Reset(KeyValues3::Storage::Null, KV3SpecificType::Null);
        value->m_flags = 0;
        if (std::exchange(value->m_isAnnotated, false)) annotations.erase(value);
        value->m_next = std::exchange(freeValues, value);
    }

    // The one copy of the text that the context holds.
    const char* KeepText(uint32_t hash, std::string_view text);
};

// Puts values together for the readers of files, which know how many elements and members there are.
class KV3TreeBuilder {
public:
    struct Member {
        KeyValues3* value;
        const char* name;
        uint32_t hash;
        uint32_t position; // in the file, for the reader
    };

    explicit KV3TreeBuilder(CKeyValues3Context& context) : m_context(context), m_storage(*context.m_pStorage) {}

    KeyValues3* NewValue() { return m_storage.NewValue(&m_context); }
    // The text stays valid as long as the context.
    const char* KeepName(uint32_t hash, std::string_view name) { return m_storage.KeepText(hash, name); }

    // The values become the elements of `array`.
    void SetElements(KeyValues3& array, std::span<KeyValues3* const> values);
    // The same for a few numbers of one type, which are packed and freed. False, and nothing done, for others.
    bool PackNumbers(KeyValues3& array, std::span<KeyValues3* const> values);
    // Returns the position of the first member whose name has been there already, or -1.
    int SetMembers(KeyValues3& table, std::span<const Member> members);

private:
    CKeyValues3Context& m_context;
    CKeyValues3Context::Storage& m_storage;
    std::array<KV3Names*, 256> m_recentNames{}; // by a hash of all names
};
