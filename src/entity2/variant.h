#pragma once
// A value of any of the types that entities send each other and that scripts know.

#include "iface/saverestore.h"
#include "mathlib/vector.h"
#include "morv0/strings.h"

#include <cstring>
#include <utility>

class CVariant {
public:
    CVariant() = default;
    // Vectors, angles and C texts are copied; a FIELDTYPE_STRING text is kept by the caller. `value` points to the
    // value, and is the text itself for texts.
    CVariant(FieldType_t type, const void* value);
    CVariant(const CVariant& other) : CVariant() { CopyFrom(other); }
    CVariant(CVariant&& other) noexcept { Swap(other); }
    CVariant& operator=(CVariant other) noexcept { return Swap(other), *this; }
    ~CVariant() { Free(); }

    FieldType_t GetType() const { return m_nType; }
    // The value, or what a constructor takes.
    const void* GetValue() const;
    bool OwnsMemory() const { return m_nFlags & OWNS_MEMORY; }

    void CopyFrom(const CVariant& other);
    // False, with a warning, for types that have no text.
    bool ToString(CBufferString& text) const;
    // Texts are parsed. Types that are no vector leave it as it is, with a warning.
    void ToVector(Vector& vector) const;

private:
    static constexpr uint16_t OWNS_MEMORY = 1;
    void Free();
    void Swap(CVariant& other) {
        std::swap(m_Data, other.m_Data);
        std::swap(m_nType, other.m_nType);
        std::swap(m_nFlags, other.m_nFlags);
    }

    union {
        uint64_t bits = 0;
        const void* pointer;
    } m_Data;
    FieldType_t m_nType = FIELDTYPE_VOID;
    uint16_t m_nFlags = 0;
};
static_assert(sizeof(CVariant) == 16); // entities of the host hold them

const char* GetVariantTypeName(FieldType_t type);

// Writes and reads the variants of a saved object.
ISaveRestoreOps& GetVariantSaveOps();
