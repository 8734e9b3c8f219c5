#pragma once
// What is known of an entity by name, when it is handed from one part of the system to another.

#include "iface/saverestore.h"
#include "morv0/keyvalues3.h"

#include <cstdint>
#include <map>
#include <mutex>

// Plain keys and attributes, which are never mixed up.
class EntityKeyValueStore {
public:
    // The value of the key, a new null if need be. Null, with a warning, when the key is an attribute and no
    // attribute's name is given, or the other way round. Null for every key while the store is locked.
    KeyValues3* FindOrCreateKey(const CKV3MemberName& key, const char* attributeName = nullptr);

    void Lock() { ++m_nLocks; }
    void Unlock() { --m_nLocks; }

    const KeyValues3& GetKeys() const { return m_Keys; }
    const KeyValues3& GetAttributes() const { return m_Attributes; }

private:
    KeyValues3 m_Keys{KV3BasicType::Table}, m_Attributes{KV3BasicType::Table};
    int m_nLocks = 0;
};

// Numbers by number. All threads may use one side by side.
class CAttributeDict {
public:
    // Values of these keys are texts of a saved game.
    static constexpr bool IsTextKey(uint32_t key) { return (key & 0xF8000000) == 0x10000000; }

    // Keys are told apart by their low 27 bits. The two highest keys are not stored.
    void Insert(uint32_t key, uint32_t value);
    bool Find(uint32_t key, uint32_t* value) const;
    std::map<uint32_t, std::pair<uint32_t, uint32_t>> GetPairs() const; // keys and values by what tells them apart

private:
    mutable std::mutex m_Mutex;
    std::map<uint32_t, std::pair<uint32_t, uint32_t>> m_Pairs;
};

// Writes and reads a member of type std::unique_ptr<CAttributeDict>.
ISaveRestoreOps& GetAttributeDictSaveOps();
