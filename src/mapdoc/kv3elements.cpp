/*
 * Turns KeyValues3 values into attributes of data model elements and back. Storing picks a plain
 * or typed array attribute where one can hold the value; tables, mixed arrays, references and
 * large negative integers become elements of their own, which the attribute refers to. Loading
 * walks these elements and tells by their names and attributes what they stood for, so a layout
 * made by Store needs its counterpart in Load. Some detail is lost on the way: fractions are kept
 * as floats, and a positive integer too large for an int comes back unsigned.
 */
#include "mapdoc/kv3elements.h"

#include "datamodel/graph.h"
#include "mathlib/vector.h"
#include "schemalib/platform_types.h"

#include <algorithm>
#include <climits>

namespace {

// A reference stands as the "value" of an element whose "flags" say what it refers to: the number of its type.
constexpr bool IsReference(uint64_t type) {
    // Rests on the order of the enum: all types between these two count as references.
    return type >= uint64_t(KV3SpecificType::Resource) && type <= uint64_t(KV3SpecificType::SubClass);
}
bool IsReference(const KeyValues3& value) { return IsReference(uint64_t(value.GetSpecificType())); }
static_assert(int(KV3SpecificType::ResourceName) == 2); // as maps have it
constexpr uint64_t kNegativeFlags = uint64_t(1) << 63;  // of a number below those that an int attribute can have
constexpr const char* kHolderName = "value_with_flags";
// Every element has an attribute "name", which is that of the table it stands for. A member of that name takes its
// place if it can be told from it.
constexpr const char* kNameMember = "$name";

CDmElement* MakeElement(TextView name, const CDmElement& owner) {
    // The file of the owner is taken over, so that new elements belong to the same one.
    return g_pDataModel->CreateElement<CDmElement>(name, owner.GetFileId());
}

template <class T, class Get> void StoreArray(const KeyValues3& array, CDmElement& element, TextView name, Get&& get) {
    CUtlVector<T> values;
    KeyValues3 scratch;
    // What ReadArrayElement returns may lie in scratch, so each value is converted before the next
    // one is read.
    for (int i = 0; i < array.GetArrayElementCount(); ++i) values.push_back(get(array.ReadArrayElement(i, scratch)));
    element.CreateAttribute(name, ArrayTypeOf(DmValueType<T>::type));
    CDmArrayRef<T>(&element, name).CopyArray(values);
}

// The type that all elements have, if there is one. Integers that don't fit an int attribute have none.
KV3BasicType FindElementType(const KeyValues3& array) {
    // An empty array has none either. [1, 2] gives Int, while [1, 2.5] gives Invalid, as does [1,
    // 3000000000], whose second number doesn't survive the way through int.
    KV3BasicType type = KV3BasicType::Invalid;
    KeyValues3 scratch;
    for (int i = 0; i < array.GetArrayElementCount(); ++i) {
        const KeyValues3& value = array.ReadArrayElement(i, scratch);
        const bool isSpecial =
            IsReference(value) || (value.GetType() == KV3BasicType::Int && value.GetInt64() != value.GetInt());
        if (isSpecial || (i > 0 && value.GetType() != type)) return KV3BasicType::Invalid;
        type = value.GetType();
    }
    return type;
}

// 2, 3 or 4 when all elements are arrays of so many fractions, else 0.
int FindVectorSize(const KeyValues3& array) {
    // [[1.0, 2.0], [3.0, 4.0]] gives 2. A row of another length, one with integers, or one of one
    // or five numbers gives 0, and the array is then stored item by item.
    int size = 0;
    KeyValues3 scratch;
    for (int i = 0; i < array.GetArrayElementCount(); ++i) {
        const KeyValues3& value = array.ReadArrayElement(i, scratch);
        if (!value.IsArray() || FindElementType(value) != KV3BasicType::Double) return 0;
        const int count = value.GetArrayElementCount();
        if (count < 2 || count > 4 || (i > 0 && count != size)) return 0;
        size = count;
    }
    return size;
}

template <class Vector> Vector ReadVector(const KeyValues3& value) {
    Vector vector;
    // FindVectorSize has made sure that the array has just as many numbers as the vector has
    // members.
    value.GetFloatArray({&vector.x, sizeof(Vector) / sizeof(float)});
    return vector;
}

// True when the array became one attribute.
bool StoreTypedArray(const KeyValues3& array, TextView name, CDmElement& element) {
    // The comma makes a call return true once the array is stored.
    const auto store = [&]<class T>(auto&& get) { return StoreArray<T>(array, element, name, get), true; };
    switch (FindElementType(array)) {
    case KV3BasicType::Bool: return store.operator()<bool>([](const KeyValues3& v) { return v.GetBool(); });
    case KV3BasicType::Int: return store.operator()<int>([](const KeyValues3& v) { return v.GetInt(); });
    case KV3BasicType::UInt: return store.operator()<uint64_t>([](const KeyValues3& v) { return v.GetUInt64(); });
    case KV3BasicType::Double: return store.operator()<float>([](const KeyValues3& v) { return v.GetFloat(); });
    case KV3BasicType::String:
        return store.operator()<CUtlSymbolLarge>(
            [](const KeyValues3& v) { return g_pDataModel->GetSymbol(v.GetString()); });
    // May still be a list of vectors, which FindVectorSize finds out below.
    case KV3BasicType::Array: break;
    default: return false;
    }
    switch (FindVectorSize(array)) {
    case 2: return store.operator()<Vector2D>(ReadVector<Vector2D>);
    case 3: return store.operator()<Vector>(ReadVector<Vector>);
    case 4: return store.operator()<Vector4D>(ReadVector<Vector4D>);
    default: return false;
    }
}

// An element for a "value", which the new attribute refers to.
CDmElement& MakeHolder(uint64_t flags, TextView name, CDmElement& element) {
    // The caller still has to set "value"; without it LoadElement would read the holder as a
    // table.
    CDmElement* holder = MakeElement(kHolderName, element);
    holder->SetValue("flags", flags);
    element.SetValue(name, holder->GetHandle());
    return *holder;
}

void StorePlain(const KeyValues3& value, TextView name, CDmElement& element);

// The element has no attribute of that name.
void Store(const KeyValues3& value, TextView name, CDmElement& element) {
    // Only the kind of reference goes into the holder's flags; what it refers to is stored like
    // any other value, under "value".
    if (IsReference(value))
        StorePlain(value, "value", MakeHolder(uint64_t(value.GetSpecificType()), name, element));
    else
        StorePlain(value, name, element);
}

void StorePlain(const KeyValues3& value, TextView name, CDmElement& element) {
    switch (value.GetType()) {
    case KV3BasicType::Bool: return element.SetValue(name, value.GetBool());
    case KV3BasicType::Int:
        // GetInt narrows the number to 32 bits, so equality means that it fits. 3000000000 becomes
        // an unsigned attribute; -3000000000 is stored as 18446744070709551616 in a holder whose
        // flags tell LoadElement to turn it back.
        if (value.GetInt64() == value.GetInt()) return element.SetValue(name, value.GetInt());
        if (value.GetInt64() < 0)
            return MakeHolder(kNegativeFlags, name, element).SetValue("value", uint64_t(value.GetInt64()));
        return element.SetValue(name, uint64_t(value.GetInt64()));
    case KV3BasicType::UInt: return element.SetValue(name, value.GetUInt64());
    case KV3BasicType::Double: return element.SetValue(name, value.GetFloat());
    case KV3BasicType::String: return element.SetValue(name, value.GetString());
    case KV3BasicType::BinaryBlob: {
        CUtlBinaryBlock bytes;
        bytes.Set(value.GetBinaryBlob(), int(value.GetBinaryBlobSize()));
        return element.SetValue(name, bytes);
    }
    case KV3BasicType::Table: {
        CDmElement* table = MakeElement(name, element);
        for (int i = 0; i < value.GetMemberCount(); ++i) {
            const KeyValues3& member = *value.GetMember(i);
            const TextView memberName = value.GetMemberName(i);
            if (memberName != "name")
                Store(member, memberName, *table);
            else if (member.IsString() && !IsReference(member) && *member.GetString() && name != member.GetString() &&
                     TextView(member.GetString()) != kHolderName)
                table->SetName(member.GetString());
            else
                Store(member, kNameMember, *table);
        }
        return element.SetValue(name, table->GetHandle());
    }
    case KV3BasicType::Array: {
        // An empty array fails here too and becomes an empty list of elements.
        if (StoreTypedArray(value, name, element)) return;
        CUtlVector<DmElementHandle_t> items;
        KeyValues3 scratch;
        for (int i = 0; i < value.GetArrayElementCount(); ++i) {
            CDmElement* item = MakeElement(CUtlString::CreateFormatted("array_%i", i), element);
            // A value of a type without a case in StorePlain leaves its item without "value". The
            // item is listed all the same, so those after it keep their places.
            Store(value.ReadArrayElement(i, scratch), "value", *item);
            items.push_back(item->GetHandle());
        }
        element.CreateAttribute(name, DmAttributeType_t::ElementArray);
        return CDmArrayRef<DmElementHandle_t>(&element, name).CopyArray(items);
    }
    default: return;
    }
}

// The elements that the one being read is in. Damaged files have some that hold themselves.
using Path = std::vector<const CDmElement*>;
void Load(const CDmAttribute& attribute, KeyValues3& value, Path& path);

struct PathScope {
    Path& path;
    bool isNew;
    // An element that is already in the path, or that has 64 others around it, isn't new. It is
    // pushed even so, because the destructor pops in either case. As the path holds only what
    // encloses the current element, one that is referred to twice side by side is read both times.
    PathScope(Path& path, const CDmElement& element)
        : path(path), isNew(path.size() < 64 && std::ranges::find(path, &element) == path.end()) {
        path.push_back(&element);
    }
    ~PathScope() { path.pop_back(); }
};

void LoadElement(const CDmElement& element, TextView name, KeyValues3& value, Path& path) {
    const PathScope scope(path, element);
    // Leaves the value as it was, which ends a cycle.
    if (!scope.isNew) return;
    const CDmAttribute* inner = element.GetAttribute("value");
    // All three are asked for, so a table with members "value" and "flags" is still read as a
    // table.
    if (inner && element.HasAttribute("flags", DmAttributeType_t::UInt64) &&
        element.GetName() == TextView(kHolderName)) {
        // Comes before the flags are applied, since they are checked against the type that was
        // read.
        Load(*inner, value, path);
        const uint64_t flags = element.GetValue<uint64_t>("flags");
        // Flags that don't suit the type are passed over and the plain value stays.
        if (IsReference(flags) && KeyValues3::ValidateSpecificType(value.GetType(), KV3SpecificType(flags)))
            value.ConvertTo(value.GetType(), KV3SpecificType(flags));
        // The cast brings back the sign: 18446744070709551616 becomes -3000000000.
        if (flags == kNegativeFlags && value.GetType() == KV3BasicType::UInt) value.SetInt(int64_t(value.GetUInt64()));
        return;
    }
    std::vector<const CDmAttribute*> attributes; // the newest comes first
    for (const CDmAttribute* a = element.FirstAttribute(); a; a = a->NextAttribute())
        if (!element.IsNameAttribute(a)) attributes.push_back(a);
    value.SetToEmptyTable();
    // StorePlain names a table's element after the attribute unless a member gave it another name,
    // so an equal one is no member.
    if (*element.GetName() && name != element.GetName()) value.SetMemberString("name", element.GetName());
    // Walked from the back, so members come in the order in which they were added.
    for (auto a = attributes.rbegin(); a != attributes.rend(); ++a) {
        const char* member = (*a)->GetName();
        Load(**a, *value.AddMember(TextView(member) == kNameMember ? "name" : member), path);
    }
}

template <class T, class Set> void LoadArray(const CDmAttribute& attribute, KeyValues3& value, Set&& set) {
    value.SetToEmptyArray();
    for (const auto& item : attribute.GetValue<CUtlVector<T>>()) set(*value.ArrayAddToTail(), item);
}

void Load(const CDmAttribute& attribute, KeyValues3& value, Path& path) {
    switch (attribute.GetType()) {
    case DmAttributeType_t::Element:
        // A reference to nothing leaves the value alone.
        if (const CDmElement* element = attribute.GetValueElement())
            LoadElement(*element, attribute.GetName(), value, path);
        return;
    case DmAttributeType_t::ElementArray: {
        const std::span<const DmElementHandle_t> items = attribute.GetReferences();
        // All places are made first, so an item that is gone or has no "value" doesn't shift those
        // behind it.
        value.SetArrayElementCount(int(items.size()));
        for (size_t i = 0; i < items.size(); ++i)
            if (const CDmElement* item = g_pDataModel->GetElement(items[i]))
                if (const CDmAttribute* inner = item->GetAttribute("value"))
                    if (const PathScope scope(path, *item); scope.isNew)
                        Load(*inner, *value.GetArrayElement(int(i)), path);
        return;
    }
    case DmAttributeType_t::Int: return value.SetInt(attribute.GetValue<int>(), KV3SpecificType::Int32);
    case DmAttributeType_t::Float: return value.SetFloat(attribute.GetValue<float>());
    case DmAttributeType_t::Bool: return value.SetBool(attribute.GetValue<bool>());
    case DmAttributeType_t::String: return value.SetString(attribute.GetValue<CUtlSymbolLarge>().String());
    case DmAttributeType_t::UInt64: return value.SetUInt(attribute.GetValue<uint64_t>());
    case DmAttributeType_t::Binary: {
        const CUtlBinaryBlock& bytes = attribute.GetValue<CUtlBinaryBlock>();
        return value.SetBinaryBlob(bytes.Get(), bytes.Length());
    }
    case DmAttributeType_t::IntArray: {
        const CUtlVector<int>& values = attribute.GetValue<CUtlVector<int>>();
        return value.SetInt32Array(values);
    }
    case DmAttributeType_t::FloatArray: {
        const CUtlVector<float>& values = attribute.GetValue<CUtlVector<float>>();
        return value.SetFloatArray(values);
    }
    case DmAttributeType_t::BoolArray:
        return LoadArray<bool>(attribute, value, [](KeyValues3& v, bool item) { v.SetBool(item); });
    case DmAttributeType_t::StringArray:
        return LoadArray<CUtlSymbolLarge>(
            attribute, value, [](KeyValues3& v, CUtlSymbolLarge item) { v.SetString(item.String()); });
    case DmAttributeType_t::UInt64Array:
        return LoadArray<uint64_t>(attribute, value, [](KeyValues3& v, uint64_t item) { v.SetUInt(item); });
    case DmAttributeType_t::Vector2Array:
        return LoadArray<Vector2D>(attribute, value, [](KeyValues3& v, const Vector2D& item) {
            v.SetFloatArray({&item.x, 2}, KV3SpecificType::Vector2D);
        });
    case DmAttributeType_t::Vector3Array:
        return LoadArray<Vector>(attribute, value, [](KeyValues3& v, const Vector& item) {
            v.SetFloatArray({&item.x, 3}, KV3SpecificType::Vector);
        });
    case DmAttributeType_t::Vector4Array:
        return LoadArray<Vector4D>(attribute, value, [](KeyValues3& v, const Vector4D& item) {
            v.SetFloatArray({&item.x, 4}, KV3SpecificType::Vector4D);
        });
    default: return;
    }
}

} // namespace

void StoreKV3ToAttribute(const KeyValues3& value, TextView name, CDmElement& element) {
    // Store expects the name to be free, and the elements of the earlier value would otherwise
    // stay behind.
    RemoveAttributeWithElements(element, name);
    Store(value, name, element);
}

bool LoadAttributeToKV3(const CDmElement& element, TextView name, KeyValues3& value) {
    const CDmAttribute* attribute = element.GetAttribute(name);
    Path path;
    if (attribute) Load(*attribute, value, path);
    // True when there is such an attribute, even if nothing could be read from it.
    return attribute;
}

void RemoveAttributeWithElements(CDmElement& element, TextView name) {
    CDmAttribute* attribute = element.GetAttribute(name);
    if (!attribute) return;
    const std::span<const DmElementHandle_t> references = attribute->GetReferences();
    // Copied, because the span looks into the attribute that the next line removes.
    const std::vector<DmElementHandle_t> owned(references.begin(), references.end());
    element.RemoveAttributeByPtr(attribute);
    // The attribute counts as the owner of what it referred to. An element may be gone already,
    // when it was listed twice or lay below an earlier one.
    for (const DmElementHandle_t handle : owned)
        if (CDmElement* child = g_pDataModel->GetElement(handle)) DestroyElementRecursive(child);
}
