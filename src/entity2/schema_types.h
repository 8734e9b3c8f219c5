#pragma once
// The types that members of entities have and documents don't know: they are described to the host, and not saved.

#include "entity2/variant.h"
#include "morv0/symbols.h"
#include "schemalib/decl.h"

class CEntityIdentity;
struct CEntityComponentHelper;
struct CScriptComponent;
struct EntComponentInfo_t;

struct WorldGroupId_t {
    uint32_t m_nValue = 0;
    bool operator==(const WorldGroupId_t&) const = default;
};
struct ChangeAccessorFieldPathIndex_t {
    uint16_t m_Value = 0xFFFF; // none
    bool operator==(const ChangeAccessorFieldPathIndex_t&) const = default;
};

template <class T>
inline constexpr CustomFunctions kMemoryOnly{
    .save = [](const void*, KeyValues3&, CKV3TransferSaveContext&) {},
    .load = [](void*, const KeyValues3&, CKV3TransferLoadContext&) {},
    .copy = [](void* to, const void* from) { *static_cast<T*>(to) = *static_cast<const T*>(from); },
    .equal = [](const void* value, const void* other) { return !std::memcmp(value, other, sizeof(T)); },
    .change = nullptr};

#define MEMORY_ONLY_TYPE(Type, hostName)                                                                               \
    template <> struct TypeOf<Type> {                                                                                  \
        static constexpr TypeInfo type{.kind = TypeKind::Custom,                                                       \
                                       .size = sizeof(Type),                                                           \
                                       .alignment = alignof(Type),                                                     \
                                       .name = hostName,                                                               \
                                       .custom = &kMemoryOnly<Type>,                                                   \
                                       .allocate = &AllocateValue<Type>};                                              \
    };
MEMORY_ONLY_TYPE(const char*, "char*")
MEMORY_ONLY_TYPE(CUtlSymbolLarge, "CUtlSymbolLarge")
MEMORY_ONLY_TYPE(WorldGroupId_t, "WorldGroupId_t")
MEMORY_ONLY_TYPE(ChangeAccessorFieldPathIndex_t, "ChangeAccessorFieldPathIndex_t")
MEMORY_ONLY_TYPE(CVariant, "CVariantBase< CVariantDefaultAllocator >")
// These own nothing, unlike pointers in documents.
MEMORY_ONLY_TYPE(CEntityIdentity*, "CEntityIdentity*")
MEMORY_ONLY_TYPE(CEntityComponentHelper*, "CEntityComponentHelper*")
MEMORY_ONLY_TYPE(CScriptComponent*, "CScriptComponent*")
MEMORY_ONLY_TYPE(EntComponentInfo_t*, "EntComponentInfo_t*")
#undef MEMORY_ONLY_TYPE
