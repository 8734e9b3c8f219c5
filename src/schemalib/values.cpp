/*
 * Saves, loads, copies and compares values of any described type by looking up TypeInfo::kind in
 * one table of functions. SaveValue, LoadValue, CopyValue and ValuesAreEqual pick a row, and the
 * rows for arrays, maps, objects and pointers come back through those four or the object functions
 * for what they contain, so nested data is walked by recursion. Memory is reached through untyped
 * pointers, so the TypeInfo must describe what is really there. Loading also keeps a member path
 * in the context, pushed and popped around each element, so that errors can say where they arose.
 */
#include "schemalib/values.h"

#include "iface/globals.h"
#include "mathlib/color.h"
#include "mathlib/transform.h"
#include "morv0/kv3text.h"
#include "schemalib/class_list.h"
#include "schemalib/classinfo.h"
#include "schemalib/hostenum.h"
#include "schemalib/numbers.h"
#include "schemalib/serialize.h"
#include "schemalib/unknownclass.h"

#include <algorithm>
#include <bit>
#include <cstring>

// SaveFloats hands type.storedAs on as the specific type of the stored array, so these constants
// have to keep the same values as the KV3 ones.
static_assert(kStoredAsArray == KV3SpecificType::Array && kStoredAsTransform == KV3SpecificType::Transform);

namespace {

// What can be done with the values of one kind of type.
struct KindFunctions {
    // The TypeInfo comes first in all four, since one function serves many types: CopyFloats, for
    // example, learns from it how many floats there are.
    void (*save)(const TypeInfo&, const void* value, KeyValues3& stored, CKV3TransferSaveContext&);
    void (*load)(const TypeInfo&, void* value, const KeyValues3& stored, CKV3TransferLoadContext&);
    void (*copy)(const TypeInfo&, void* to, const void* from);
    bool (*equal)(const TypeInfo&, const void* value, const void* other);
};

// The cast is unchecked. It holds only because kKinds pairs T with the kind that the TypeInfo
// states.
template <class T> T& As(void* value) { return *static_cast<T*>(value); }
template <class T> const T& As(const void* value) { return *static_cast<const T*>(value); }

// Stands in for elements that a document lacks, so that LoadElements can load them like any other.
const KeyValues3 g_NullValue;

// --- Bools, numbers, texts and colours ------------------------------------------------------------------

template <class T> void Copy(const TypeInfo&, void* to, const void* from) { As<T>(to) = As<T>(from); }
// Two NaNs count as equal here, though == says otherwise. Without that, a value holding NaN would
// differ even from its own copy.
template <class T> bool Equal(const TypeInfo&, const void* value, const void* other) {
    if constexpr (std::is_floating_point_v<T>)
        if (As<T>(value) != As<T>(value)) return As<T>(other) != As<T>(other); // neither is a number
    return As<T>(value) == As<T>(other);
}

// The lambdas capture nothing, which is what lets them convert to the plain function pointers of
// KindFunctions.
template <class T> constexpr KindFunctions Number() {
    return {[](const TypeInfo&, const void* value, KeyValues3& stored, CKV3TransferSaveContext&) {
                NumberToValue(As<T>(value), stored);
            },
            [](const TypeInfo&, void* value, const KeyValues3& stored, CKV3TransferLoadContext& context) {
                As<T>(value) = NumberFromValue<T>(stored, context);
            },
            &Copy<T>,
            &Equal<T>};
}

void SaveBool(const TypeInfo&, const void* value, KeyValues3& stored, CKV3TransferSaveContext&) {
    stored.SetBool(As<bool>(value));
}
void LoadBool(const TypeInfo&, void* value, const KeyValues3& stored, CKV3TransferLoadContext&) {
    As<bool>(value) = stored.GetBool();
}

void SaveText(const TypeInfo&, const void* value, KeyValues3& stored, CKV3TransferSaveContext&) {
    stored.SetString(As<CUtlString>(value));
}
// A value that isn't a text is turned into one, so a stored number 5 loads as "5" and isn't
// dropped.
void LoadText(const TypeInfo&, void* value, const KeyValues3& stored, CKV3TransferLoadContext&) {
    if (stored.IsString())
        As<CUtlString>(value) = stored.GetString();
    else
        stored.ToUtlString(&As<CUtlString>(value));
}

void SaveColor(const TypeInfo&, const void* value, KeyValues3& stored, CKV3TransferSaveContext&) {
    stored.SetColor(As<Color>(value));
}
// Opaque black is the default handed to GetColor.
void LoadColor(const TypeInfo&, void* value, const KeyValues3& stored, CKV3TransferLoadContext&) {
    As<Color>(value) = stored.GetColor(Color{0, 0, 0, 255});
}

void SaveFloats(const TypeInfo& type, const void* value, KeyValues3& stored, CKV3TransferSaveContext&) {
    stored.SetFloatArray({static_cast<const float*>(value), type.count}, type.storedAs);
}
void LoadFloats(const TypeInfo& type, void* value, const KeyValues3& stored, CKV3TransferLoadContext&) {
    // A transform is more than a row of floats to fill in: it needs a sensible value even when
    // nothing usable is stored, so it is read apart from the other float types.
    if (type.storedAs == kStoredAsTransform) {
        if (stored.IsArray())
            stored.GetTransform(static_cast<CTransform*>(value)); // older ones have no scale, or 0
        else
            *static_cast<CTransform*>(value) = CTransform(); // null, or a text: nothing is moved
        return;
    }
    stored.GetFloatArray({static_cast<float*>(value), type.count});
}
// Counts floats and doesn't use type.size, so padding after the last float is left alone.
void CopyFloats(const TypeInfo& type, void* to, const void* from) { memcpy(to, from, type.count * sizeof(float)); }
// Goes float by float and not by bytes, so that NaN matches NaN and 0 matches -0.
bool FloatsAreEqual(const TypeInfo& type, const void* value, const void* other) {
    for (uint32_t i = 0; i < type.count; ++i)
        if (!Equal<float>(type, static_cast<const float*>(value) + i, static_cast<const float*>(other) + i))
            return false;
    return true;
}

// --- Enumerations ---------------------------------------------------------------------------------------

void SaveEnum(const TypeInfo& type, const void* value, KeyValues3& stored, CKV3TransferSaveContext&) {
    // The number comes back widened to 64 bits with its sign, the form in which the lookup
    // compares it. A value without a name, such as a mix of flags, is stored as a number and so
    // isn't lost.
    int64_t number = GetEnumValue(type, value);
    if (const char* name = FindEnumName(*type.enumInfo, number))
        stored.SetString(name);
    else
        stored.SetInt(number, KV3SpecificType::Int32);
}

// Reads with a number type as wide as the enumeration, so the result fits the bytes that
// SetEnumValue will write. A text may get here too, when LoadEnum found no enumerator of that
// name.
int64_t EnumNumberFromValue(const TypeInfo& type, const KeyValues3& stored, IErrorListener& listener) {
    switch (type.size) {
    case 1:
        return type.isSigned ? NumberFromValue<int8_t>(stored, listener, PARSE_ENUMERATOR)
                             : NumberFromValue<uint8_t>(stored, listener, PARSE_ENUMERATOR);
    case 2:
        return type.isSigned ? NumberFromValue<int16_t>(stored, listener, PARSE_ENUMERATOR)
                             : NumberFromValue<uint16_t>(stored, listener, PARSE_ENUMERATOR);
    case 4: return NumberFromValue<int32_t>(stored, listener, PARSE_ENUMERATOR);
    default: return NumberFromValue<int64_t>(stored, listener, PARSE_ENUMERATOR);
    }
}

// Tries the text as a name first. An unknown name gives the fallback if the enumeration ignores
// letter case; otherwise it is read as a number, as are values that aren't texts.
void LoadEnum(const TypeInfo& type, void* value, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    const EnumOptions& options = type.enumInfo->options;
    if (stored.IsString()) {
        if (const auto number = FindEnumNumber(*type.enumInfo, stored.GetString()))
            return SetEnumValue(type, value, *number);
        if (options.anyCase) return SetEnumValue(type, value, options.fallback);
    }
    SetEnumValue(type, value, EnumNumberFromValue(type, stored, context));
}

void CopyBytes(const TypeInfo& type, void* to, const void* from) { memcpy(to, from, type.size); }
bool BytesAreEqual(const TypeInfo& type, const void* value, const void* other) {
    return memcmp(value, other, type.size) == 0;
}

// --- Objects --------------------------------------------------------------------------------------------

void SaveObjectMember(const TypeInfo& type, const void* value, KeyValues3& stored, CKV3TransferSaveContext& context) {
    // The flag is false because the declaration already fixes the class of a member. SavePointer
    // passes isPolymorphic there, as loading a polymorphic pointer depends on a stored "_class".
    SaveObjectValue({const_cast<void*>(value), *type.classInfo}, false, stored, context);
}
void LoadObjectMember(const TypeInfo& type, void* value, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    LoadObjectValue({value, *type.classInfo}, stored, context);
}

void SavePointer(const TypeInfo& type, const void* value, KeyValues3& stored, CKV3TransferSaveContext& context) {
    // The getter yields the object as its declared class, which may be just a base part of it.
    // FindWholeObject goes from there to the whole object, so that the fields of the derived class
    // are saved as well.
    void* object = type.pointer->get(value);
    if (!object) return stored.SetToNull();
    SaveObjectValue(FindWholeObject(*type.classInfo, object), type.classInfo->isPolymorphic, stored, context);
}

// The class of a new object for a pointer; null, with an error, when the document names none that will do.
const ClassInfo* FindStoredClass(const ClassInfo& declaredClass, const KeyValues3& stored,
                                 CKV3TransferLoadContext& context) {
    // Without polymorphism the object can only be of the declared class, so the document needs no
    // "_class".
    if (!declaredClass.isPolymorphic) return &declaredClass;
    const char* name = stored.GetMemberString("_class");
    if (!*name) {
        DebugPrintKV3(&stored);
        context.ReportFormattedError("Tried to load a polymorphic pointer with no '%s' key", "_class");
        return nullptr;
    }
    // The declared class is passed along to limit the search. The substitute service is asked only
    // when this finds nothing, and its answer must pass the same test for abstract classes, which
    // can't be allocated.
    const ClassInfo* info = FindClass(name, declaredClass);
    if (!info)
        if (void* service = context.FindInterface(IKV3TransferInterface_UnknownClass::kID))
            info = static_cast<IKV3TransferInterface_UnknownClass*>(service)->FindSubstitute(declaredClass);
    if (!info || info->isAbstract) {
        context.ReportFormattedError("Failed to allocate an instance of class '%s'", name);
        return nullptr;
    }
    return info;
}

// The two sorts of pointer differ in what they accept. A polymorphic one tries anything but null,
// so a stray number ends in an error about "_class"; a plain one makes an object from a table only
// and quietly becomes null for the rest.
void LoadPointer(const TypeInfo& type, void* value, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    const ClassInfo* info = nullptr;
    if (type.classInfo->isPolymorphic ? !stored.IsNull() : stored.IsTable())
        info = FindStoredClass(*type.classInfo, stored, context);
    if (!info) return type.pointer->set(value, nullptr);
    // The object is filled before the pointer gets it, so the pointer isn't set to a half-loaded
    // one.
    void* object = info->operate(ClassOperation::Allocate, nullptr);
    LoadObjectValue({object, *info}, stored, context);
    // With several bases, the declared base may lie at an offset inside the new object, so the
    // address has to be converted before it is stored.
    type.pointer->set(value, CastToBase(object, *info, *type.classInfo));
}

// Shared pointers end up at the same object. Others get a clone, since two owners of one object
// would both delete it.
void CopyPointer(const TypeInfo& type, void* to, const void* from) {
    void* object = type.pointer->get(from);
    type.pointer->set(to, object && !type.pointer->isShared ? CloneObject(*type.classInfo, object) : object);
}

// Compares what the objects hold and not their addresses, for shared pointers too. Two nulls are
// equal; a null and an object aren't.
bool PointersAreEqual(const TypeInfo& type, const void* value, const void* other) {
    void *object = type.pointer->get(value), *otherObject = type.pointer->get(other);
    if (!object || !otherObject) return object == otherObject;
    return ObjectsAreEqual(FindWholeObject(*type.classInfo, object), FindWholeObject(*type.classInfo, otherObject));
}

// --- Arrays ---------------------------------------------------------------------------------------------

// Arrays of these are stored packed, in one go.
template <class T> std::span<T> Numbers(const TypeInfo& type, const void* container) {
    // An empty vector has no element 0 to ask for, so the span is then null with a count of 0.
    size_t count = ElementCount(type, container);
    return {static_cast<T*>(count ? ElementAt(type, container, 0) : nullptr), count};
}

// Floats and 32-bit and 16-bit integers are written as one block. Other elements get a stored
// value each, made up front by setting the count, and are saved into it by their own kind.
void SaveElements(const TypeInfo& type, const void* value, KeyValues3& stored, CKV3TransferSaveContext& context) {
    size_t count = ElementCount(type, value);
    switch (type.element->kind) {
    case TypeKind::Float32: return stored.SetFloatArray(Numbers<const float>(type, value));
    case TypeKind::Int32: return stored.SetInt32Array(Numbers<const int32_t>(type, value));
    case TypeKind::Int16: return stored.SetInt16Array(Numbers<const int16_t>(type, value));
    default: break;
    }
    stored.SetToEmptyArray();
    stored.SetArrayElementCount(int(count));
    for (size_t i = 0; i < count; ++i)
        SaveValue(*type.element, ElementAt(type, value, i), *stored.GetArrayElement(int(i)), context);
}

// A vector takes on the stored length, but a fixed array keeps its own. With 4 elements and 2
// stored, the last two load from null; with 6 stored, the last two of those are ignored.
void LoadElements(const TypeInfo& type, void* value, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    size_t storedCount = stored.GetArrayElementCount();
    if (type.kind == TypeKind::Vector) type.vector(VECTOR_RESIZE, value, storedCount, 0);
    // The spans are taken after the resize, which may move the elements. 16-bit integers have no
    // case here and go through the loop below.
    switch (type.element->kind) {
    case TypeKind::Float32: return void(stored.GetFloatArray(Numbers<float>(type, value)));
    case TypeKind::Int32: return void(stored.GetInt32Array(Numbers<int32_t>(type, value)));
    default: break;
    }
    for (size_t i = 0, count = ElementCount(type, value); i < count; ++i) {
        // Must be matched by the pop at the end of each round, or later errors would name the
        // wrong place.
        context.PushArrayIndex(int(i));
        const KeyValues3* element = i < storedCount ? stored.GetArrayElement(int(i)) : &g_NullValue;
        LoadValue(*type.element, ElementAt(type, value, i), *element, context);
        context.PopMemberPath();
    }
}

// Resizing first makes the old length of the target irrelevant. A fixed array needs none, as both
// sides share type.count.
void CopyElements(const TypeInfo& type, void* to, const void* from) {
    size_t count = ElementCount(type, from);
    if (type.kind == TypeKind::Vector) type.vector(VECTOR_RESIZE, to, count, 0);
    for (size_t i = 0; i < count; ++i) CopyValue(*type.element, ElementAt(type, to, i), ElementAt(type, from, i));
}

bool ElementsAreEqual(const TypeInfo& type, const void* value, const void* other) {
    size_t count = ElementCount(type, value);
    if (count != ElementCount(type, other)) return false;
    for (size_t i = 0; i < count; ++i)
        if (!ValuesAreEqual(*type.element, ElementAt(type, value, i), ElementAt(type, other, i))) return false;
    return true;
}

// --- Maps -----------------------------------------------------------------------------------------------

struct MapEntry {
    // Both point into the map itself, so an entry is good only until the map is changed or
    // destroyed.
    const void* key;
    void* value;
};

// Ascending, so that what is written doesn't depend on the order inside the map.
std::vector<MapEntry> SortedEntries(const TypeInfo& type, const void* map) {
    // The callback is a plain function and can't capture, so the vector travels through the
    // context pointer.
    std::vector<MapEntry> entries;
    entries.reserve(type.map->count(map));
    type.map->visit(map, &entries, [](void* context, const void* key, void* value) {
        static_cast<std::vector<MapEntry>*>(context)->push_back({key, value});
    });
    std::ranges::sort(entries, type.map->keyLess, &MapEntry::key);
    return entries;
}

// Maps with such keys are tables, all others arrays of tables with "key" and "value".
bool KeyHasText(const TypeInfo& key) { return key.kind == TypeKind::Text || key.kind == TypeKind::UInt16; }

// Works in two passes for keys with text: first it makes a member for each key, then it fills them
// if no two keys met in one member. With "Door" and "door", the second finds the first's member,
// giving 1 member for 2 entries, and the map becomes an array.
void SaveMap(const TypeInfo& type, const void* value, KeyValues3& stored, CKV3TransferSaveContext& context) {
    std::vector<MapEntry> entries = SortedEntries(type, value);
    if (KeyHasText(*type.key)) {
        std::vector<KeyValues3*> places;
        // Room is reserved at the start because places holds pointers to members while further
        // ones are added.
        stored.SetToEmptyTableReserved(int(entries.size()));
        for (const MapEntry& entry : entries) {
            // The key takes the same way as any value and is then turned into text, so a 16-bit
            // key 7 becomes the member name "7".
            KeyValues3 key;
            SaveValue(*type.key, entry.key, key, context);
            CUtlString name;
            key.ToUtlString(&name);
            places.push_back(stored.FindOrCreateMember(name));
        }
        // Tables can't hold keys that differ in letter case only, but arrays can.
        if (stored.GetMemberCount() == int(entries.size())) {
            for (size_t i = 0; i < entries.size(); ++i) SaveValue(*type.element, entries[i].value, *places[i], context);
            return;
        }
    }
    // Reached also after a failed try as a table; this discards the members made there.
    stored.SetToEmptyArray();
    stored.SetArrayElementCount(int(entries.size()));
    for (size_t i = 0; i < entries.size(); ++i) {
        KeyValues3& entry = *stored.GetArrayElement(int(i));
        SaveValue(*type.key, entries[i].key, *entry.AddMember("key"), context);
        SaveValue(*type.element, entries[i].value, *entry.AddMember("value"), context);
    }
}

// An id in the name of a member stands for the object with that id.
void MakeStoredKey(const TypeInfo& type, const char* name, KeyValues3& key) {
    // A class may have no fields of its own, so the search goes up its bases to the first that has
    // some. If that one's first field has the key "id", the name "7" gives a table with id = "7",
    // which then loads like any stored key. Keys that aren't such classes get the name as a text.
    const ClassInfo* info = type.kind == TypeKind::Class ? type.classInfo : nullptr;
    while (info && info->fields.empty()) info = info->base;
    if (!info) return key.SetStringExternal(name);
    key.SetToEmptyTable();
    key.FindOrCreateMember(info->fields[0].Key())->SetString(name);
}

void LoadMapEntry(const TypeInfo& type, void* map, const KeyValues3& storedKey, const KeyValues3& storedValue,
                  CKV3TransferLoadContext& context) {
    // The key is loaded into a temporary first, since its place in the map depends on its finished
    // value. The map's value is then loaded directly where insert put it.
    WithNewValue(type.map->withKey, [&](void* key) {
        context.PushMemberText("<map_key>");
        LoadValue(*type.key, key, storedKey, context);
        context.PopMemberPath();
        context.PushMemberText("<map_value>");
        LoadValue(*type.element, type.map->insert(map, key), storedValue, context);
        context.PopMemberPath();
    });
}

void LoadMap(const TypeInfo& type, void* value, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    // Old entries go even if nothing is stored. Both forms are accepted whatever the key type: an
    // array fills the first loop, a table the second.
    type.map->clear(value, stored.GetArrayElementCount() + stored.GetMemberCount());
    for (int i = 0; i < stored.GetArrayElementCount(); ++i) {
        const KeyValues3& entry = *stored.GetArrayElement(i);
        const KeyValues3 *key = entry.FindMember("key"), *entryValue = entry.FindMember("value");
        // An entry needs both parts. An empty table, or one with only a key, is skipped silently:
        // 1 member isn't more than the 1 found. A key plus some other member gives 2 > 1 and so an
        // error about the missing "value".
        if (key && entryValue)
            LoadMapEntry(type, value, *key, *entryValue, context);
        else if (entry.GetMemberCount() > (key || entryValue)) // it says something, which saving would lose
            context.ReportFormattedError("Entry %d of a map has no '%s'", i, key ? "value" : "key");
    }
    for (int i = 0; i < stored.GetMemberCount(); ++i) {
        KeyValues3 key;
        MakeStoredKey(*type.key, stored.GetMemberName(i), key);
        LoadMapEntry(type, value, key, *stored.GetMember(i), context);
    }
}

// Each value is copied into the place that insert returns for its key.
void CopyMap(const TypeInfo& type, void* to, const void* from) {
    type.map->clear(to, type.map->count(from));
    for (const MapEntry& entry : SortedEntries(type, from))
        CopyValue(*type.element, type.map->insert(to, entry.key), entry.value);
}

// Sorting both sides first means that maps filled in a different order still compare equal. Maps
// of different size can't.
bool MapsAreEqual(const TypeInfo& type, const void* value, const void* other) {
    return std::ranges::equal(
        SortedEntries(type, value), SortedEntries(type, other), [&](const MapEntry& a, const MapEntry& b) {
            return ValuesAreEqual(*type.key, a.key, b.key) && ValuesAreEqual(*type.element, a.value, b.value);
        });
}

// --- Resources and types of their own -------------------------------------------------------------------

void SaveResource(const TypeInfo& type, const void* value, KeyValues3& stored, CKV3TransferSaveContext&) {
    CUtlString name;
    type.resource->getName(value, name);
    // The presence of setName tells the two sorts of resource apart: those that keep just a name,
    // and those that refer to a loaded resource. LoadResource splits on the same test.
    stored.SetString(name, type.resource->setName ? KV3SpecificType::ResourceName : KV3SpecificType::Resource);
}

// A resource that isn't kept by name can be loaded only through the service of the context. If
// there is none, the value stays as it was.
void LoadResource(const TypeInfo& type, void* value, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    if (type.resource->setName) {
        type.resource->setName(value, stored.GetString());
    } else if (void* service = context.FindInterface(TransferInterfaceID("RESL"))) {
        static_cast<IKV3TransferInterface_ResourceLoad*>(service)->LoadResource(
            context, &stored, type.resource->type, value);
    }
}

void CopyResource(const TypeInfo& type, void* to, const void* from) { type.resource->copy(to, from); }
// Goes by name, so two references to a resource are equal whatever else they hold.
bool ResourcesAreEqual(const TypeInfo& type, const void* value, const void* other) {
    CUtlString name, otherName;
    type.resource->getName(value, name);
    type.resource->getName(other, otherName);
    return name == otherName;
}

void SaveCustom(const TypeInfo& type, const void* value, KeyValues3& stored, CKV3TransferSaveContext& context) {
    type.custom->save(value, stored, context);
}
void LoadCustom(const TypeInfo& type, void* value, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    type.custom->load(value, stored, context);
}
void CopyCustom(const TypeInfo& type, void* to, const void* from) { type.custom->copy(to, from); }
bool CustomAreEqual(const TypeInfo& type, const void* value, const void* other) {
    return type.custom->equal(value, other);
}

// The kind is used as the index, so a new TypeKind needs its row at the same position. Fixed
// arrays and vectors share their functions, which look at type.kind where the two differ.
constexpr KindFunctions kKinds[] = {
    // in the order of TypeKind
    {&SaveBool, &LoadBool, &Copy<bool>, &Equal<bool>},
    Number<int8_t>(),
    Number<int16_t>(),
    Number<int32_t>(),
    Number<int64_t>(),
    Number<uint8_t>(),
    Number<uint16_t>(),
    Number<uint32_t>(),
    Number<uint64_t>(),
    Number<float>(),
    Number<double>(),
    {&SaveText, &LoadText, &Copy<CUtlString>, &Equal<CUtlString>},
    {&SaveFloats, &LoadFloats, &CopyFloats, &FloatsAreEqual},
    {&SaveColor, &LoadColor, &Copy<Color>, &Equal<Color>},
    {&SaveEnum, &LoadEnum, &CopyBytes, &BytesAreEqual},
    {&SaveObjectMember,
     &LoadObjectMember,
     [](const TypeInfo& type, void* to, const void* from) { CopyClass(to, from, *type.classInfo); },
     [](const TypeInfo& type, const void* a, const void* b) { return ClassesAreEqual(a, b, *type.classInfo); }},
    {&SavePointer, &LoadPointer, &CopyPointer, &PointersAreEqual},
    {&SaveElements, &LoadElements, &CopyElements, &ElementsAreEqual},
    {&SaveElements, &LoadElements, &CopyElements, &ElementsAreEqual},
    {&SaveMap, &LoadMap, &CopyMap, &MapsAreEqual},
    {&SaveResource, &LoadResource, &CopyResource, &ResourcesAreEqual},
    {&SaveCustom, &LoadCustom, &CopyCustom, &CustomAreEqual},
};
// Catches a missing or surplus row, but not two rows in the wrong order.
static_assert(std::size(kKinds) == size_t(TypeKind::Count));

} // namespace

// The kind isn't checked against the table, so it must be a real one, below TypeKind::Count.
void SaveValue(const TypeInfo& type, const void* value, KeyValues3& stored, CKV3TransferSaveContext& context) {
    kKinds[size_t(type.kind)].save(type, value, stored, context);
}
void LoadValue(const TypeInfo& type, void* value, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    kKinds[size_t(type.kind)].load(type, value, stored, context);
}
// The deleter kept in the shared pointer matches the way the value was made. For a class it refers
// to the ClassInfo, which therefore has to outlive the value.
std::shared_ptr<void> MakeValue(const TypeInfo& type) {
    if (type.kind == TypeKind::Class) {
        const ClassInfo& info = *type.classInfo;
        return {info.operate(ClassOperation::Allocate, nullptr),
                [&info](void* object) { info.operate(ClassOperation::Delete, object); }};
    }
    // One function does both jobs: called with null it makes a value, and called with that value,
    // as the deleter, it frees it.
    if (type.allocate) return {type.allocate(nullptr), type.allocate};
    // At least 16, so an alignment of 4 becomes 16 while 32 stays. The deleter keeps the number,
    // because aligned memory must be freed with the alignment it was allocated with.
    const std::align_val_t alignment{std::max<size_t>(type.alignment, 16)};
    void* memory = ::operator new(type.size, alignment);
    // No constructor or destructor runs on this path. It suits types for which zeroed bytes are a
    // valid value; others need type.allocate.
    std::memset(memory, 0, type.size);
    return {memory, [alignment](void* old) { ::operator delete(old, alignment); }};
}

void CopyValue(const TypeInfo& type, void* to, const void* from) { kKinds[size_t(type.kind)].copy(type, to, from); }
bool ValuesAreEqual(const TypeInfo& type, const void* value, const void* other) {
    return kKinds[size_t(type.kind)].equal(type, value, other);
}

// Shifting up and back copies the sign bit into the unused ones. The single byte 0xFF has 56
// unused bits and gives -1 when signed, but 255 when not. The size must be 1 to 8 bytes.
int64_t GetEnumValue(const TypeInfo& type, const void* value) {
    uint64_t bits = 0;
    memcpy(&bits, value, type.size); // little-endian
    int unused = 64 - 8 * int(type.size);
    return type.isSigned ? int64_t(bits << unused) >> unused : int64_t(bits);
}
// Writes the low bytes only, relying on little-endian order as GetEnumValue does. A number too
// large is cut: 300 in one byte becomes 44.
void SetEnumValue(const TypeInfo& type, void* value, int64_t number) { memcpy(value, &number, type.size); }

const CSchemaEnumInfo* FindHostEnum(const EnumInfo& info) {
    // Compares the address of the rows and not their contents: kRowsOfTheHost is a marker meaning
    // that the host's own list applies. Null sends the callers to info.rows.
    if (info.options.published.data() != kRowsOfTheHost || !g_pSchemaSystem) return nullptr;
    return g_pSchemaSystem->GetTypeScope("")->FindEnum(info.Name());
}

const char* FindEnumName(const EnumInfo& info, int64_t number) {
    if (const CSchemaEnumInfo* host = FindHostEnum(info)) {
        const SchemaEnumerator_t* found = host->FindEnumeratorByValue(number);
        return found ? found->m_pName : nullptr;
    }
    // If several rows share a number, the first one gives the name.
    const auto found = std::ranges::find(info.rows, number, &EnumRow::value);
    return found == info.rows.end() ? nullptr : found->name;
}

std::optional<int64_t> FindEnumNumber(const EnumInfo& info, std::string_view name) {
    if (const CSchemaEnumInfo* host = FindHostEnum(info)) {
        // A string_view needn't end in a zero, so both ends of the name are passed.
        const SchemaEnumerator_t* found = host->FindEnumeratorByNameRange(name.data(), name.data() + name.size());
        return found ? std::optional(found->m_nValue) : std::nullopt;
    }
    for (const EnumRow& row : info.rows)
        if (info.options.anyCase ? K_stricmp_fast(row.name, name) == 0 : row.name == name) return row.value;
    return {};
}

// A fixed array has its count in the type, while a vector has to be asked. VectorFunction returns
// a pointer for all its operations, so the count comes back as one and is converted.
size_t ElementCount(const TypeInfo& type, const void* container) {
    if (type.kind == TypeKind::Array) return type.count;
    return reinterpret_cast<size_t>(type.vector(VECTOR_COUNT, const_cast<void*>(container), 0, 0));
}
// Relies on elements lying side by side, type.element->size bytes apart. The index isn't checked,
// and resizing a vector can make the result stale.
void* ElementAt(const TypeInfo& type, const void* container, size_t index) {
    void* first = const_cast<void*>(container);
    if (type.kind == TypeKind::Vector) first = type.vector(VECTOR_ELEMENT, first, 0, 0);
    return static_cast<char*>(first) + index * type.element->size;
}

// Grows the vector at its end, then swaps the new elements down into the gap. It runs from the
// back so that no element is overwritten before it has moved: A B C with 2 inserted before 1 grows
// to 5, swaps 2 with 4 and 1 with 3, and gives A, two new ones, B C. The position must lie between
// 0 and the old count.
void* InsertElements(VectorFunction function, void* vector, intptr_t before, intptr_t count) {
    intptr_t oldCount = reinterpret_cast<intptr_t>(function(VECTOR_COUNT, vector, 0, 0));
    function(VECTOR_RESIZE, vector, oldCount + count, 0);
    for (intptr_t i = oldCount; i-- > before;) function(VECTOR_SWAP, vector, i, i + count);
    return vector;
}
// Swaps the elements to be removed to the end, then cuts them off. Removing 2 from position 1 of A
// B C D E swaps 1 with 3 and 2 with 4, giving A D E B C, and the resize to 3 leaves A D E. The
// order of the rest is kept; first + count mustn't pass the old count.
void* RemoveElements(VectorFunction function, void* vector, intptr_t first, intptr_t count) {
    intptr_t newCount = reinterpret_cast<intptr_t>(function(VECTOR_COUNT, vector, 0, 0)) - count;
    for (intptr_t i = first; i < newCount; ++i) function(VECTOR_SWAP, vector, i, i + count);
    function(VECTOR_RESIZE, vector, newCount, 0);
    return vector;
}
