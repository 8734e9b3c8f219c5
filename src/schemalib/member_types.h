/*
 * Maps each C++ member type to a constant TypeInfo at compile time, by specializing TypeOf.
 * Containers and pointers refer to the TypeInfo of what they hold, so a nested type such as a
 * vector of arrays becomes a chain that code can walk without templates. Simple values and fixed
 * arrays need no more than kind, size and count. Pointers, vectors and maps add functions that
 * take void*, and these cast straight back to the real type, so a TypeInfo must always be used
 * with an object of exactly its type.
 */
#pragma once
// The TypeInfo of everything that isn't declared itself: bools, numbers, texts, colours, owned pointers, arrays, maps.
//
// Owned pointers are T*, std::unique_ptr<T>, COwnedPtr<T> and CSmartPtr<T>, whose copies share the object; a class
// deletes what its plain pointers own in its destructor, so prefer the others. Arrays are CUtlVector, std::vector, T[N]
// and std::array; maps are std::map and CUtlHashtable. Vectors and angles: mathlib/decl_types.h. Documents, bytes,
// tokens and symbols: platform_types.h.

#include "morv0/strings.h"
#include "morv0/vector.h"
#include "schemalib/type.h"

#include <array>
#include <concepts>
#include <map>
#include <memory>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

// --- Bools, numbers and texts ---------------------------------------------------------------------------

template <class T, TypeKind Kind> struct SimpleType {
    static constexpr TypeInfo type{.kind = Kind, .size = sizeof(T), .alignment = alignof(T)};
};
template <> struct TypeOf<bool> : SimpleType<bool, TypeKind::Bool> {};
// Size and alignment are those of bool, so ByteBool has to keep the same layout.
template <> struct TypeOf<ByteBool> : SimpleType<bool, TypeKind::Bool> {}; // an element of CUtlVector<bool>
template <> struct TypeOf<int8_t> : SimpleType<int8_t, TypeKind::Int8> {};
template <> struct TypeOf<int16_t> : SimpleType<int16_t, TypeKind::Int16> {};
template <> struct TypeOf<int32_t> : SimpleType<int32_t, TypeKind::Int32> {};
// int64_t is either long or long long, depending on the platform; a member declared as the other
// one doesn't match this row.
template <> struct TypeOf<int64_t> : SimpleType<int64_t, TypeKind::Int64> {};
template <> struct TypeOf<uint8_t> : SimpleType<uint8_t, TypeKind::UInt8> {};
template <> struct TypeOf<uint16_t> : SimpleType<uint16_t, TypeKind::UInt16> {};
template <> struct TypeOf<uint32_t> : SimpleType<uint32_t, TypeKind::UInt32> {};
template <> struct TypeOf<uint64_t> : SimpleType<uint64_t, TypeKind::UInt64> {};
template <> struct TypeOf<float> : SimpleType<float, TypeKind::Float32> {};
template <> struct TypeOf<double> : SimpleType<double, TypeKind::Float64> {};
template <> struct TypeOf<CUtlString> {
    static constexpr TypeInfo type{.kind = TypeKind::Text,
                                   .size = sizeof(CUtlString),
                                   .alignment = alignof(CUtlString),
                                   .name = "CUtlString",
                                   .allocate = &AllocateValue<CUtlString>};
};

struct Color;
// A plain TypeOf<Color> would need the size of Color right here, where it is incomplete. With T as
// a parameter, sizeof(T) waits until a member asks for it.
template <class T>
requires std::is_same_v<T, Color> // whose header is only needed where there are such members
struct TypeOf<T> {
    static constexpr TypeInfo type{
        .kind = TypeKind::Color, .size = sizeof(T), .alignment = alignof(T), .name = "Color"};
};

// --- Owned pointers -------------------------------------------------------------------------------------

// Deletes an object whose class is the given one or derives from it, also without a virtual destructor.
void DeleteObject(const ClassInfo& declaredClass, void* object);

template <class Pointer, class T, bool isShared = false> struct PointerType {
    // Gives the address as a T*, which is what Set expects back. An empty owner is tested first,
    // since &*owner would dereference null.
    static void* Get(const void* pointer) {
        auto& owner = *static_cast<const Pointer*>(pointer);
        return owner ? static_cast<T*>(&*owner) : nullptr;
    }
    // Takes over `object`; null empties the pointer. The cast from void* adjusts nothing, so the
    // address has to be that of the object's T part, which differs from the whole object's where T
    // isn't its first base.
    static void Set(void* pointer, void* object) {
        auto& owner = *static_cast<Pointer*>(pointer);
        if constexpr (std::is_pointer_v<Pointer>) {
            // A plain pointer deletes nothing by itself, so the old object goes before it is
            // overwritten. Passing the object that is already held would leave the pointer
            // dangling.
            if (owner) DeleteObject(T::s_classInfo, owner);
            owner = static_cast<T*>(object);
        } else {
            owner = Pointer(static_cast<T*>(object));
        }
    }
    static constexpr PointerFunctions functions{&Get, &Set, isShared};
    static constexpr TypeInfo type{.kind = TypeKind::Pointer,
                                   .size = sizeof(Pointer),
                                   .alignment = alignof(Pointer),
                                   .classInfo = &T::s_classInfo,
                                   .pointer = &functions,
                                   .allocate = &AllocateValue<Pointer>};
};
template <class T> class CSmartPtr;
// Matches any plain pointer, but compiles just for complete classes with an s_classInfo. A const
// char* member therefore fails to build rather than counting as owned.
template <class T> struct TypeOf<T*> : PointerType<T*, T> {};
template <class T> struct TypeOf<std::unique_ptr<T>> : PointerType<std::unique_ptr<T>, T> {};
template <class T> struct TypeOf<CSmartPtr<T>> : PointerType<CSmartPtr<T>, T, true> {};

// --- Arrays ---------------------------------------------------------------------------------------------

void* InsertElements(VectorFunction function, void* vector, intptr_t before, intptr_t count);
void* RemoveElements(VectorFunction function, void* vector, intptr_t first, intptr_t count);

// One function for all operations, with i and j read differently by each: an index for an element,
// two indices for a swap, position and number for insertion and removal, the new size for a
// resize. Indices aren't checked.
template <class Vector> void* OperateOnVector(int operation, void* vector, intptr_t i, intptr_t j) {
    auto& elements = *static_cast<Vector*>(vector);
    switch (operation) {
    // The number itself travels in the pointer: 3 elements return the address 3, and null means an
    // empty vector, not a failure.
    case VECTOR_COUNT: return reinterpret_cast<void*>(elements.size());
    case VECTOR_ELEMENT:
    case VECTOR_ELEMENT + 1: return elements.data() + i;
    case VECTOR_SWAP: return std::swap(elements[i], elements[j]), vector;
    // The helper isn't a template. It gets this function along with the vector, and so can reach
    // elements of a type it doesn't know.
    case VECTOR_INSERT: return InsertElements(&OperateOnVector<Vector>, vector, i, j);
    case VECTOR_REMOVE: return RemoveElements(&OperateOnVector<Vector>, vector, i, j);
    case VECTOR_RESIZE: return elements.resize(i), vector;
    }
    // An unknown operation gives -1, as null is already the count of an empty vector.
    return reinterpret_cast<void*>(-1);
}

template <class Vector> struct VectorType {
    static constexpr TypeInfo type{.kind = TypeKind::Vector,
                                   .size = sizeof(Vector),
                                   .alignment = alignof(Vector),
                                   .element = &TypeOf<typename Vector::value_type>::type,
                                   .vector = &OperateOnVector<Vector>,
                                   .allocate = &AllocateValue<Vector>};
};
template <class T> struct TypeOf<std::vector<T>> : VectorType<std::vector<T>> {};
template <class T> struct TypeOf<CUtlVector<T>> : VectorType<CUtlVector<T>> {};

// Elements lie in a row, so no functions are needed: element n starts at n times the element's
// size. A float[3] has size 12, count 3 and elements of size 4.
template <class Array, class T, size_t Count> struct ArrayType {
    static constexpr TypeInfo type{.kind = TypeKind::Array,
                                   .size = sizeof(Array),
                                   .alignment = alignof(Array),
                                   .count = Count,
                                   .element = &TypeOf<T>::type,
                                   .allocate = &AllocateValue<Array>};
};
// Nested arrays unfold from the outside: float[2][3] is 2 elements of type float[3], each of them
// 3 floats.
template <class T, size_t N> struct TypeOf<T[N]> : ArrayType<T[N], T, N> {};
template <class T, size_t N> struct TypeOf<std::array<T, N>> : ArrayType<std::array<T, N>, T, N> {};

// --- Maps -----------------------------------------------------------------------------------------------

template <class Key> struct KeyFunctions {
    static bool Less(const void* key, const void* other) {
        return *static_cast<const Key*>(key) < *static_cast<const Key*>(other);
    }
    // Lends a default key to callers that don't know its type. It lives on the stack until `use`
    // returns, so whatever should last must be copied or inserted before then.
    static void WithKey(void* context, void (*use)(void* context, void* key)) {
        Key key{};
        use(context, &key);
    }
};

template <class Map, class Key, class Value> struct MapType {
    // A missing key is added with a default value; for one that is present, the value it already
    // has comes back, unreset.
    static void* Insert(void* map, const void* key) {
        return &(*static_cast<Map*>(map))[*static_cast<const Key*>(key)];
    }
    // Runs in key order. The const_cast lets the visitor change values, but it must not erase the
    // entry it is given, which the loop still stands on.
    static void Visit(const void* map, void* context, void (*visitor)(void*, const void*, void*)) {
        for (auto& [key, value] : *const_cast<Map*>(static_cast<const Map*>(map))) visitor(context, &key, &value);
    }
    static constexpr MapFunctions functions{
        .count = [](const void* map) { return static_cast<const Map*>(map)->size(); },
        .clear = [](void* map, size_t) { static_cast<Map*>(map)->clear(); },
        .insert = &Insert,
        .visit = &Visit,
        .keyLess = &KeyFunctions<Key>::Less,
        .withKey = &KeyFunctions<Key>::WithKey};
    static constexpr TypeInfo type{.kind = TypeKind::Map,
                                   .size = sizeof(Map),
                                   .alignment = alignof(Map),
                                   .element = &TypeOf<Value>::type,
                                   .key = &TypeOf<Key>::type,
                                   .map = &functions,
                                   .allocate = &AllocateValue<Map>};
};
// Matches maps with the default comparison, whose order agrees with KeyFunctions::Less.
template <class K, class V> struct TypeOf<std::map<K, V>> : MapType<std::map<K, V>, K, V> {};

// What hash tables with such keys are filled by. A class that serves as key has a HashKey of its own beside it.
uint32_t HashInt(uint32_t value);
uint32_t HashString(std::string_view text);
// Wider keys lose their upper half: 1 and 0x100000001 get the same hash and are told apart by
// comparing the keys. Enumerations aren't std::integral and need a HashKey of their own.
inline uint32_t HashKey(std::integral auto key) { return HashInt(uint32_t(key)); }
inline uint32_t HashKey(const CUtlString& key) { return HashString(key); }

template <class Table, class Key, class Value> struct HashtableType {
    static void Clear(void* map, size_t expectedCount) {
        auto& table = *static_cast<Table*>(map);
        table.RemoveAll();
        // Asks for a third more slots than entries, so that about a quarter stays free: 300
        // entries give 400 slots, 10 give 13. With 0, the size isn't known and the table is left
        // to grow.
        if (expectedCount) table.Rehash(int(expectedCount * 4 / 3));
    }
    static void* Insert(void* map, const void* key) {
        auto& table = *static_cast<Table*>(map);
        auto& wanted = *static_cast<const Key*>(key);
        // HashKey is also looked up beside the key's own class when this is instantiated, which is
        // how classes declared later can serve as keys.
        return &table.Value(table.FindOrInsert(wanted, HashKey(wanted)));
    }
    // Runs in slot order, which depends on hashes and table size. Callers that need a steady order
    // have to sort the keys, for which keyLess is there.
    static void Visit(const void* map, void* context, void (*visitor)(void*, const void*, void*)) {
        auto& table = *const_cast<Table*>(static_cast<const Table*>(map));
        for (int slot = 0; slot < table.SlotCount(); ++slot)
            if (table.IsOccupied(slot)) visitor(context, &table.Key(slot), &table.Value(slot));
    }
    // Taking these addresses instantiates KeyFunctions, so keys of hash tables need operator< and
    // a default constructor as well as a HashKey.
    static constexpr MapFunctions functions{
        .count = [](const void* map) { return size_t(static_cast<const Table*>(map)->Count()); },
        .clear = &Clear,
        .insert = &Insert,
        .visit = &Visit,
        .keyLess = &KeyFunctions<Key>::Less,
        .withKey = &KeyFunctions<Key>::WithKey};
    static constexpr TypeInfo type{.kind = TypeKind::Map,
                                   .size = sizeof(Table),
                                   .alignment = alignof(Table),
                                   .element = &TypeOf<Value>::type,
                                   .key = &TypeOf<Key>::type,
                                   .map = &functions,
                                   .allocate = &AllocateValue<Table>};
};
template <class K, class V> class CUtlHashtable;
template <class K, class V> struct TypeOf<CUtlHashtable<K, V>> : HashtableType<CUtlHashtable<K, V>, K, V> {};
