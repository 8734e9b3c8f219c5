#pragma once
// The tables in which cloth is set up joint by joint: a row for each joint, and columns that say what can be set.

#include "morv0/keyvalues3.h"
#include "morv0/vector.h"
#include "schemalib/type.h"

// What the compile has to say about parts of a table. The keys mean something to whoever adds the entries.
class IClothChainLogSource {
public:
    virtual ~IClothChainLogSource() = default;
    // Appends the texts with these keys, a line each, and returns how many there are.
    virtual int GetLog(uint32_t /*kind*/, uint64_t /*id*/, int32_t /*index*/, CBufferString* /*out*/) const {
        return 0;
    }
};

// Copies of a table begin without a log, and keep their own.
struct AuthClothLog_t {
    struct Entry_t {
        uint32_t kind = 0;
        uint64_t id = 0;
        int32_t index = 0;
        CUtlString text;
    };
    CUtlVector<Entry_t> m_Entries;

    AuthClothLog_t() = default;
    AuthClothLog_t(const AuthClothLog_t&) {}
    AuthClothLog_t& operator=(const AuthClothLog_t&) { return *this; }
};

class CAuthClothDataTable : public IClothChainLogSource {
public:
    KeyValues3 m_Joints{KV3BasicType::Array};     // a table each: values by the names of the columns
    KeyValues3 m_Attributes{KV3BasicType::Table}; // the columns: "display", "show", "ui_order", "default", limits
    KeyValues3 m_Selection{KV3BasicType::Array};
    int32_t m_nVersion = 0;
    AuthClothLog_t m_Log;

    int GetLog(uint32_t kind, uint64_t id, int32_t index, CBufferString* out) const override;
    bool IsEqual(const CAuthClothDataTable& other) const;

protected:
    // `columns` is a text with a table of them. Those that are there keep what they say of themselves, except limits.
    void AddColumns(const char* columns);
};

struct CAuthClothChain : CAuthClothDataTable {
    CAuthClothChain();
    void Upgrade(); // from any older version
};
void ChangeValue(CAuthClothChain& table);
CUSTOM_TYPE(CAuthClothChain)

struct CAuthClothSelfCollisionCluster : CAuthClothDataTable {
    CAuthClothSelfCollisionCluster();
};
void ChangeValue(CAuthClothSelfCollisionCluster& table);
CUSTOM_TYPE(CAuthClothSelfCollisionCluster)
