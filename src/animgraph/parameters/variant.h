#pragma once
// The value of a parameter, of whatever type it has.

#include "mathlib/decl_types.h"
#include "morv0/stringtoken.h"
#include "schemalib/decl.h"

#include <concepts>
#include <cstring>

#define ANIM_PARAM_TYPES(ROW)                                                                                          \
    ROW(ANIMPARAM_NONE, 0)                                                                                             \
    ROW(ANIMPARAM_BOOL, 1)                                                                                             \
    ROW(ANIMPARAM_ENUM, 2) /* the index of an option */                                                                \
    ROW(ANIMPARAM_INT, 3)                                                                                              \
    ROW(ANIMPARAM_FLOAT, 4)                                                                                            \
    ROW(ANIMPARAM_VECTOR, 5)                                                                                           \
    ROW(ANIMPARAM_QUATERNION, 6)                                                                                       \
    ROW(ANIMPARAM_STRINGTOKEN, 7) /* of no parameter: names an option by its text */
ENUM(AnimParamType_t, uint8_t, ANIM_PARAM_TYPES)

inline constexpr int kAnimParamTypeCount = 8;
inline constexpr uint8_t kAnimParamSizes[kAnimParamTypeCount] = {0, 1, 1, 4, 4, 12, 16, 4};
// "bool", "Vector"; "Unknown" for a type without values.
const char* GetAnimParamTypeName(AnimParamType_t type);

template <class T> inline constexpr AnimParamType_t kAnimParamType = AnimParamType_t::ANIMPARAM_NONE;
template <> inline constexpr AnimParamType_t kAnimParamType<bool> = AnimParamType_t::ANIMPARAM_BOOL;
template <> inline constexpr AnimParamType_t kAnimParamType<uint8_t> = AnimParamType_t::ANIMPARAM_ENUM;
template <> inline constexpr AnimParamType_t kAnimParamType<int32_t> = AnimParamType_t::ANIMPARAM_INT;
template <> inline constexpr AnimParamType_t kAnimParamType<float> = AnimParamType_t::ANIMPARAM_FLOAT;
template <> inline constexpr AnimParamType_t kAnimParamType<Vector> = AnimParamType_t::ANIMPARAM_VECTOR;
template <> inline constexpr AnimParamType_t kAnimParamType<Quaternion> = AnimParamType_t::ANIMPARAM_QUATERNION;
template <> inline constexpr AnimParamType_t kAnimParamType<CUtlStringToken> = AnimParamType_t::ANIMPARAM_STRINGTOKEN;

template <class T>
concept AnimParamValue = kAnimParamType<T>
!= AnimParamType_t::ANIMPARAM_NONE;

// CAnimVariant speed(1.5f); speed.Get<float>() is 1.5, speed.Get<bool>(true) is true.
class CAnimVariant {
public:
    CAnimVariant() = default; // no value
    template <AnimParamValue T> CAnimVariant(const T& value) : m_nType(kAnimParamType<T>) {
        std::memcpy(m_data, &value, sizeof(T));
    }
    // The value of that type which lies there; none for a type without values.
    CAnimVariant(AnimParamType_t type, const void* value);

    AnimParamType_t GetType() const { return m_nType; }
    int GetSize() const { return int(m_nType) < kAnimParamTypeCount ? kAnimParamSizes[int(m_nType)] : 0; }
    const void* GetData() const { return m_data; }

    template <AnimParamValue T> bool Is() const { return m_nType == kAnimParamType<T>; }
    // The fallback when the value has another type.
    template <AnimParamValue T> T Get(T fallback = {}) const {
        if (Is<T>()) std::memcpy(static_cast<void*>(&fallback), m_data, sizeof(T));
        return fallback;
    }
    bool operator==(const CAnimVariant& other) const {
        return m_nType == other.m_nType && std::memcmp(m_data, other.m_data, GetSize()) == 0;
    }

private:
    friend void LoadValue(CAnimVariant&, const KeyValues3&, CKV3TransferLoadContext&);
    alignas(4) uint8_t m_data[16] = {};
    AnimParamType_t m_nType = AnimParamType_t::ANIMPARAM_NONE;
};
void ChangeValue(CAnimVariant& value);
CUSTOM_TYPE(CAnimVariant)

// From a (t = 0) to b (t = 1). Bools, options and integers are a until t is 1.
CAnimVariant BlendVariants(const CAnimVariant& a, const CAnimVariant& b, float t);
// A value of a parameter's type from the result of an expression.
CAnimVariant MakeVariantFromFloat(AnimParamType_t type, float value);

// Where a graph instance keeps the value of a parameter: its place among the values of its type.
struct CAnimParamHandle {
    FIELDS(CAnimParamHandle)
    FIELD(AnimParamType_t, m_type)
    FIELD(uint8_t, m_index, 255)
    END_FIELDS

    constexpr bool IsValid() const { return m_type != AnimParamType_t::ANIMPARAM_NONE && m_index != 255; }
    constexpr auto operator<=>(const CAnimParamHandle&) const = default;
};
inline uint32_t HashKey(CAnimParamHandle handle) { return uint32_t(handle.m_type) << 8 | handle.m_index; }
