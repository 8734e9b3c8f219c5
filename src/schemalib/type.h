#pragma once
// The types that members of declared classes can have, as data.
//
// A TypeInfo tells the code that saves, loads, copies, compares and shows values all it needs to know about one
// type. member_types.h makes them for bools, numbers, texts, pointers and containers. A type of your own joins with
// one line below its definition, outside every namespace:
//
//     FLOATS_TYPE(Vector, 3)           floats, one after the other
//     RESOURCE_TYPE(HModel, "kmdl")    refers to a resource of the host
//     CUSTOM_TYPE(CAnimVariant)        saves and loads itself
//
// Enumerations and classes are declared with the macros of decl.h instead.

#include <cstddef>
#include <cstdint>
#include <type_traits>

class CKV3TransferLoadContext;
class CKV3TransferSaveContext;
class CUtlString;
class KeyValues3;
enum class KV3SpecificType : uint8_t;
struct ClassInfo;
struct EnumInfo;

enum class TypeKind : uint8_t {
    Bool,
    Int8,
    Int16,
    Int32,
    Int64,
    UInt8,
    UInt16,
    UInt32,
    UInt64,
    Float32,
    Float64,
    Text,   // a CUtlString
    Floats, // a fixed number of floats: vectors, angles, matrices
    Color,
    Enum,
    Class,    // an object of a declared class, by value
    Pointer,  // an object that the member owns, or null
    Vector,   // grows
    Array,    // has a fixed size
    Map,      // from keys to values
    Resource, // refers to a resource of the host
    Custom,   // saves and loads itself
    Count
};

// Makes a new value of some type, calls `use` with it, and destroys it.
using WithValue = void (*)(void* context, void (*use)(void* context, void* value));

template <class Use> void WithNewValue(WithValue with, Use&& use) {
    with(&use, [](void* context, void* value) { (*static_cast<std::remove_reference_t<Use>*>(context))(value); });
}

// What can be done with a growing array, with the numbers that the schema system uses for it.
enum VectorOperation : int {
    VECTOR_COUNT,    // returns the count
    VECTOR_ELEMENT,  // returns the address of element i; so does 2
    VECTOR_SWAP = 3, // swaps elements i and j
    VECTOR_INSERT,   // j new elements before i
    VECTOR_REMOVE,   // j elements from i on
    VECTOR_RESIZE,   // to i elements
};
using VectorFunction = void* (*)(int operation, void* vector, intptr_t i, intptr_t j);

struct MapFunctions {
    size_t (*count)(const void* map);
    void (*clear)(void* map, size_t expectedCount);
    void* (*insert)(void* map, const void* key); // the value of that key, new or found
    void (*visit)(const void* map, void* context, void (*visitor)(void* context, const void* key, void* value));
    bool (*keyLess)(const void* key, const void* otherKey);
    WithValue withKey;
};

struct PointerFunctions { // objects are pointed to as the declared class, whatever they are
    void* (*get)(const void* pointer);
    void (*set)(void* pointer, void* object); // owns the object from now on, and deletes the former one
    bool isShared = false;                    // a copy points to the same object, else to one of its own
};

struct ResourceFunctions {
    uint64_t type; // the file extension, its first character in the lowest byte
    void (*getName)(const void* handle, CUtlString& name);
    void (*setName)(void* handle, const char* name); // null for handles that only the host can resolve
    void (*copy)(void* to, const void* from);
};

struct CustomFunctions {
    void (*save)(const void* value, KeyValues3& stored, CKV3TransferSaveContext& context);
    void (*load)(void* value, const KeyValues3& stored, CKV3TransferLoadContext& context);
    void (*copy)(void* to, const void* from);
    bool (*equal)(const void* value, const void* other);
    void (*change)(void* value); // to any other value, for tests; null when the type has no such function
};

struct TypeInfo {
    TypeKind kind;
    uint32_t size;
    uint32_t alignment;
    const char* name = nullptr;           // null for enumerations, classes and what is made of other types
    uint32_t count = 0;                   // components of Floats, elements of an Array
    KV3SpecificType storedAs{};           // how documents mark Floats
    bool isSigned = false;                // of an Enum's numbers
    const TypeInfo* element = nullptr;    // of a Vector or an Array; a Map's values
    const TypeInfo* key = nullptr;        // of a Map
    const EnumInfo* enumInfo = nullptr;   // of an Enum
    const ClassInfo* classInfo = nullptr; // of a Class, and of what a Pointer is declared to point to
    VectorFunction vector = nullptr;
    const MapFunctions* map = nullptr;
    const PointerFunctions* pointer = nullptr;
    const ResourceFunctions* resource = nullptr;
    const CustomFunctions* custom = nullptr;
    void* (*allocate)(void* old) = nullptr; // a new value, or null after deleting the old one; null for plain types
};

template <class T> void* AllocateValue(void* old) {
    struct Holder { // arrays can't be allocated by themselves
        T value{};
    };
    if (!old) return new Holder;
    delete static_cast<Holder*>(old);
    return nullptr;
}

// TypeOf<T>::type is the TypeInfo of T.
template <class T> struct TypeOf {
    static_assert(sizeof(T) == 0, "This type can't be a declared member yet: see schemalib/type.h. For vectors and "
                                  "angles include mathlib/decl_types.h");
};

// --- Floats ---------------------------------------------------------------------------------------------

// The specific types of KeyValues3 that such values are stored with; FLOATS_TYPE takes one as its third argument.
inline constexpr KV3SpecificType kStoredAsArray{9}, kStoredAsTransform{34};

template <class T>
constexpr TypeInfo FloatsType(const char* name, uint32_t count, KV3SpecificType storedAs = kStoredAsArray) {
    return {.kind = TypeKind::Floats,
            .size = sizeof(T),
            .alignment = alignof(T),
            .name = name,
            .count = count,
            .storedAs = storedAs};
}

#define FLOATS_TYPE(Type, ...)                                                                                         \
    template <> struct TypeOf<Type> { static constexpr TypeInfo type = FloatsType<Type>(#Type, __VA_ARGS__); };

// --- Resources ------------------------------------------------------------------------------------------

// Needs `void GetResourceName(const Type&, CUtlString& name)`, declared above it. A type that only keeps the name also
// has `void SetResourceName(Type&, const char* name)`; all others are resolved by the load context's "RESL" service.
// A family of handles is a partial specialisation of TypeOf instead, written like the macro's.
#define RESOURCE_TYPE(Type, extension)                                                                                 \
    template <> struct TypeOf<Type> {                                                                                  \
        static constexpr TypeInfo type = ResourceTypeOf<Type, ResourceTypeCode(extension)>::Named(#Type);              \
    };

consteval uint64_t ResourceTypeCode(const char* extension) {
    uint64_t code = 0;
    for (int i = 0; extension[i]; ++i) code |= uint64_t(uint8_t(extension[i])) << (8 * i);
    return code;
}

template <class T, uint64_t Code> struct ResourceTypeOf {
    static constexpr bool keepsName = requires(T & handle) { SetResourceName(handle, ""); };
    static void SetName(void* handle, const char* name) {
        if constexpr (keepsName) SetResourceName(*static_cast<T*>(handle), name);
    }
    static constexpr ResourceFunctions functions{
        .type = Code,
        .getName = [](const void* handle, CUtlString& name) { GetResourceName(*static_cast<const T*>(handle), name); },
        .setName = keepsName ? &SetName : nullptr,
        .copy = [](void* to, const void* from) { *static_cast<T*>(to) = *static_cast<const T*>(from); }};
    static constexpr TypeInfo Named(const char* name) {
        return {.kind = TypeKind::Resource,
                .size = sizeof(T),
                .alignment = alignof(T),
                .name = name,
                .resource = &functions,
                .allocate = &AllocateValue<T>};
    }
};

// --- Custom types ---------------------------------------------------------------------------------------

// Declares the two functions below, which you write in a source file. Values are copied with = and compared with ==,
// or with IsEqual where there is one. `void ChangeValue(Type&)`, declared above it, lets the test of all classes change
// such members too.
#define CUSTOM_TYPE(Type)                                                                                              \
    void SaveValue(const Type& value, KeyValues3& stored, CKV3TransferSaveContext& context);                           \
    void LoadValue(Type& value, const KeyValues3& stored, CKV3TransferLoadContext& context);                           \
    template <> struct TypeOf<Type> : CustomType<Type> {                                                               \
        static constexpr TypeInfo type = CustomType<Type>::Named(#Type);                                               \
    };

template <class T> struct CustomType {
    static void Change(void* value) {
        if constexpr (requires(T & v) { ChangeValue(v); }) ChangeValue(*static_cast<T*>(value));
    }
    static constexpr bool canChange = requires(T & v) { ChangeValue(v); };
    static constexpr CustomFunctions functions{
        .save = [](const void* value, KeyValues3& stored,
                   CKV3TransferSaveContext& context) { SaveValue(*static_cast<const T*>(value), stored, context); },
        .load = [](void* value, const KeyValues3& stored,
                   CKV3TransferLoadContext& context) { LoadValue(*static_cast<T*>(value), stored, context); },
        .copy = [](void* to, const void* from) { *static_cast<T*>(to) = *static_cast<const T*>(from); },
        .equal = [](const void* value, const void* other) -> bool {
            auto &a = *static_cast<const T*>(value), &b = *static_cast<const T*>(other);
            if constexpr (requires { a.IsEqual(b); })
                return a.IsEqual(b);
            else
                return a == b;
        },
        .change = canChange ? &Change : nullptr};
    static constexpr TypeInfo Named(const char* name) {
        return {.kind = TypeKind::Custom,
                .size = sizeof(T),
                .alignment = alignof(T),
                .name = name,
                .custom = &functions,
                .allocate = &AllocateValue<T>};
    }
};
