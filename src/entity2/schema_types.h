/*
 * Gives the schema a description of types that it can't take apart field by field.
 * MEMORY_ONLY_TYPE and Reference both fill a TypeInfo with the functions of kMemoryOnly, which
 * copy and compare a value in memory but write and read nothing. The FIELD lines in entity.h pick
 * these descriptions up through TypeOf.
 */
#pragma once
// The types that members of entities have and documents don't know: they are described to the host, and not saved.

#include "entity2/variant.h"
#include "morv0/symbols.h"
#include "schemalib/decl.h"

// Has no declared fields, so it needs its row at the end of this header.
struct WorldGroupId_t {
    uint32_t m_nValue = 0;
    bool operator==(const WorldGroupId_t&) const = default;
};
struct ChangeAccessorFieldPathIndex_t { // a class of the host's
    FIELDS(ChangeAccessorFieldPathIndex_t)
    FIELD(uint16_t, m_Value, 0xFFFF) // none
    END_FIELDS
};
struct CVariantDefaultAllocator {
    FIELDS(CVariantDefaultAllocator)
    END_FIELDS
};

// Copying uses the type's own assignment, so a type that owns memory can make its own copy.
// Comparing goes by bytes: values that hold pointers are equal only if the pointers are, whatever
// they point to.
template <class T>
inline constexpr CustomFunctions kMemoryOnly{
    .save = [](const void*, KeyValues3&, CKV3TransferSaveContext&) {},
    .load = [](void*, const KeyValues3&, CKV3TransferLoadContext&) {},
    .copy = [](void* to, const void* from) { *static_cast<T*>(to) = *static_cast<const T*>(from); },
    .equal = [](const void* value, const void* other) { return !std::memcmp(value, other, sizeof(T)); },
    .change = nullptr};

// `hostArgument` is the class info of a template argument, or null for a type without one.
#define MEMORY_ONLY_TYPE(Type, hostName, hostArgument)                                                                 \
    template <> struct TypeOf<Type> {                                                                                  \
        static constexpr TypeInfo type{.kind = TypeKind::Custom,                                                       \
                                       .size = sizeof(Type),                                                           \
                                       .alignment = alignof(Type),                                                     \
                                       .name = hostName,                                                               \
                                       .classInfo = hostArgument,                                                      \
                                       .custom = &kMemoryOnly<Type>,                                                   \
                                       .allocate = &AllocateValue<Type>};                                              \
    };

// Points to an object of a declared class, or to a text, and owns nothing: copies point to the same. The host sees a
// plain pointer.
template <class T> struct Reference {
    // Converts both ways without a cast, so fields can be used like plain pointers. A const
    // Reference still gives access to a target that can be changed.
    constexpr Reference(T* target = nullptr) : target(target) {}
    constexpr operator T*() const { return target; }
    constexpr T* operator->() const { return target; }

    T* target;
};
// `element` describes the target, which lets a host go on from a pointer field to the class behind
// it.
template <class T> struct TypeOf<Reference<T>> {
    static constexpr TypeInfo type{.kind = TypeKind::Custom,
                                   .size = sizeof(Reference<T>),
                                   .alignment = alignof(Reference<T>),
                                   .element = &TypeOf<T>::type,
                                   .custom = &kMemoryOnly<Reference<T>>,
                                   .allocate = &AllocateValue<Reference<T>>};
};
// Needed for Reference<const char>, whose element it is.
template <> struct TypeOf<const char> {
    static constexpr TypeInfo type{.kind = TypeKind::Int8, .size = 1, .alignment = 1, .name = "char"};
};

// With its argument the last of these rows reaches the host as "CVariantBase<
// CVariantDefaultAllocator >".
MEMORY_ONLY_TYPE(CUtlSymbolLarge, "CUtlSymbolLarge", nullptr)
MEMORY_ONLY_TYPE(WorldGroupId_t, "WorldGroupId_t", nullptr)
MEMORY_ONLY_TYPE(CVariant, "CVariantBase", &CVariantDefaultAllocator::s_classInfo)
#undef MEMORY_ONLY_TYPE
