/*
 * Presents one value, described by a TypeInfo, as an attribute that editors can read, write, show
 * as text, compare with a snapshot and take apart into elements or members. Reads and writes go
 * through GetAccess(): Read hands out a shared pointer, and Change runs a callback on the value in
 * place. An element is an attribute and its own access at once and passes both calls on to its
 * array's access, so nested arrays work level by level. For a structure's members, GetMemberPath
 * comes first and GetAttributes takes the path it made.
 */
#include "mathlib/decl_types.h"
#include "schemalib/platform_types.h"
#include "schemalib/valuetext.h"
#include "toolattr/memberattr.h"
#include "toolattr/walk.h"

#include <cmath>
#include <mutex>

// --- Every value ---------------------------------------------------------------------------------------

ToolAttrType_t CValueToolAttr::GetType() {
    switch (m_Type.kind) {
    case TypeKind::Bool: return TOOLATTR_BOOL;
    case TypeKind::UInt64: return TOOLATTR_UINT64;
    case TypeKind::Float32:
    case TypeKind::Float64: return TOOLATTR_FLOAT;
    case TypeKind::Color: return TOOLATTR_COLOR;
    case TypeKind::Enum: return IsEditedByName() ? TOOLATTR_STRING : TOOLATTR_INT;
    case TypeKind::Vector:
    case TypeKind::Array: return TOOLATTR_ARRAY;
    case TypeKind::Class: return TOOLATTR_TABLE;
    case TypeKind::Floats:
        // Several types have the kind Floats, so the address of the TypeInfo tells them apart. A
        // copy of one of these objects would match none of the four and be edited as text.
        if (&m_Type == &TypeOf<Vector>::type) return TOOLATTR_VECTOR;
        if (&m_Type == &TypeOf<Vector2D>::type) return TOOLATTR_VECTOR2D;
        if (&m_Type == &TypeOf<Vector4D>::type) return TOOLATTR_VECTOR4D;
        if (&m_Type == &TypeOf<QAngle>::type) return TOOLATTR_ANGLES;
        return TOOLATTR_STRING;
    case TypeKind::Custom: return &m_Type == &TypeOf<KeyValues3>::type ? TOOLATTR_KV3 : TOOLATTR_STRING;
    // The comparison relies on the order of TypeKind: kinds not named above count as integers when
    // they stand before Float32, and as text otherwise. Moving or inserting an enumerator can
    // change what an editor shows.
    default: return m_Type.kind < TypeKind::Float32 ? TOOLATTR_INT : TOOLATTR_STRING;
    }
}

IToolAttr_Value* CValueToolAttr::AsValue() { return HasValueText(m_Type) ? this : nullptr; }
IToolAttr_Array* CValueToolAttr::AsArray() { return GetType() == TOOLATTR_ARRAY ? this : nullptr; }
IToolAttr_Table* CValueToolAttr::AsTable() { return GetType() == TOOLATTR_TABLE ? this : nullptr; }

// An access may answer null, as an element past the end of its array does. Callers then work with
// a fresh value of the type and need no check of their own.
std::shared_ptr<const void> CValueToolAttr::ReadOrZero(const ToolAttrPath& path) const {
    std::shared_ptr<const void> value = GetAccess().Read(path);
    return value ? value : MakeValue(m_Type);
}

// --- Snapshots and copies ------------------------------------------------------------------------------

bool CValueToolAttr::MatchesSnapshot(const ToolAttrPath& path, bool* valid) {
    if (valid) *valid = true;
    std::shared_ptr<void> expected = MakeValue(m_Type);
    // What GetDefault supplies goes before the snapshot; with neither, the value is compared with
    // a fresh one. The snapshot is shared here, not copied, as it is only compared.
    if (!GetDefault(path, expected.get()) && m_Snapshot) expected = m_Snapshot;
    return ValuesAreEqual(m_Type, ReadOrZero(path).get(), expected.get());
}

bool CValueToolAttr::CaptureSnapshot(const ToolAttrPath& path) {
    std::shared_ptr<void> snapshot = MakeValue(m_Type);
    if (!GetDefault(path, snapshot.get())) ::CopyValue(m_Type, snapshot.get(), ReadOrZero(path).get());
    m_Snapshot = snapshot;
    IToolAttr_Table* table = AsTable();
    return !table || CaptureTableMemberDefaults(path, *table);
}

bool CValueToolAttr::RestoreSnapshot(const ToolAttrPath& path) {
    std::shared_ptr<void> snapshot = MakeValue(m_Type);
    if (!GetDefault(path, snapshot.get()) && m_Snapshot) snapshot = m_Snapshot;
    return SetValue(path, snapshot.get());
}

bool CValueToolAttr::CopyValue(const ToolAttrPath& source, const ToolAttrPath& target) {
    // The two may be one object, and setting a value may change what was read.
    std::shared_ptr<void> value = MakeValue(m_Type);
    GetValue(source, value.get());
    return SetValue(target, value.get());
}

// --- The value by itself -------------------------------------------------------------------------------

bool CValueToolAttr::SetValue(const ToolAttrPath& path, const void* value) {
    // Change decides whether the callback runs. For an element that its array no longer has, it
    // doesn't, and the answer is still true.
    GetAccess().Change(path, this, [&](void* target) { ::CopyValue(m_Type, target, value); });
    return true;
}

void CValueToolAttr::GetValue(const ToolAttrPath& path, void* value) {
    ::CopyValue(m_Type, value, ReadOrZero(path).get());
}

std::string CValueToolAttr::ToText(const void* value) const {
    if (m_Type.kind != TypeKind::Enum) return ValueToText(m_Type, value);
    const int64_t number = GetEnumValue(m_Type, value);
    if (!IsEditedByName()) return std::to_string(number);
    // With two names for one number, the first row gives the text. A number without a row becomes
    // an empty text.
    for (const EnumRow& row : GetNames()->rows)
        if (row.value == number) return row.name;
    return "";
}

void CValueToolAttr::GetValueAsString(const ToolAttrPath& path, CUtlString* text) {
    *text = ToText(ReadOrZero(path).get());
}

// "nan" and "1e999" can be read, too.
static bool IsFinite(const TypeInfo& type, const void* value) {
    const auto isFinite = [](auto number) { return std::isfinite(number); };
    switch (type.kind) {
    case TypeKind::Float32: return isFinite(*static_cast<const float*>(value));
    case TypeKind::Float64: return isFinite(*static_cast<const double*>(value));
    case TypeKind::Floats:
        return std::ranges::all_of(std::span(static_cast<const float*>(value), type.count), isFinite);
    default: return true;
    }
}

bool CValueToolAttr::SetValueFromString(const ToolAttrPath& path, const char* text) {
    // This also keeps an enumeration's number that has no row: it is shown as an empty text, and
    // when that comes back, the fallback below would otherwise replace it.
    if (ToText(ReadOrZero(path).get()) == text) return true; // the value may have more digits
    std::shared_ptr<void> value = MakeValue(m_Type);
    if (m_Type.kind != TypeKind::Enum) {
        ValueFromText(m_Type, value.get(), text);        // what can't be read becomes 0
        if (!IsFinite(m_Type, value.get())) return true; // and the value stays as it is
    } else if (!IsEditedByName()) {
        SetEnumValue(m_Type, value.get(), K_atoi(text));
    } else {
        SetEnumValue(m_Type, value.get(), GetNames()->options.fallback);
        for (const EnumRow& row : GetNames()->rows)
            if (!K_stricmp_fast(row.name, text)) {
                SetEnumValue(m_Type, value.get(), row.value);
                break;
            }
    }
    return SetValue(path, value.get());
}

// --- Choices -------------------------------------------------------------------------------------------

bool CValueToolAttr::GetChoices(const ToolAttrPath& path, CUtlVector<ToolAttrIntChoice_t>& choices) {
    return ListChoices(path, choices);
}

bool CValueToolAttr::GetStringChoices(void*, const ToolAttrPath& path, CUtlVector<ToolAttrStringChoice_t>& choices) {
    CUtlVector<ToolAttrIntChoice_t> numbers;
    if (!ListChoices(path, numbers)) return false;
    for (const ToolAttrIntChoice_t& choice : numbers) {
        CUtlString value = std::to_string(choice.value);
        if (IsEditedByName()) {
            value.clear();
            for (const EnumRow& row : GetNames()->rows)
                if (row.value == choice.value) value = row.name;
        }
        choices.push_back({value, choice.text, choice.secondText, choice.userData});
    }
    return true;
}

bool CValueToolAttr::GetElementStringChoices(void* context, const ToolAttrPath& path,
                                             CUtlVector<ToolAttrStringChoice_t>& choices) {
    return GetStringChoices(context, path, choices);
}

// --- The elements of an array --------------------------------------------------------------------------

namespace {

// One element of an array. It keeps the index instead of a pointer to the element, because the
// array's storage can move or shrink between two calls; Read and Change look the element up anew.
// The list owns these objects in m_Elements, so references to the list and its access are enough.
class CElementToolAttr final : public CValueToolAttr, public IValueAccess {
public:
    CElementToolAttr(const TypeInfo& arrayType, const ToolAttrFamily& family, const IValueAccess& array,
                     IBaseToolAttr& list, int index)
        : CValueToolAttr(*arrayType.element, family), m_ArrayType(arrayType), m_Array(array), m_List(list),
          m_nIndex(index) {}

    const char* GetName() override { return m_List.GetMetadata()->GetMemberString("element_name"); }
    const char* GetDisplayName(const ToolAttrPath&) override { return GetName(); }
    int GetEditKind() override { return *GetName() ? m_List.GetEditKind() : CValueToolAttr::GetEditKind(); }
    const char* GetEditSubType() override { return *GetName() ? m_List.GetEditSubType() : ""; }

    std::shared_ptr<const void> Read(const ToolAttrPath& path) const override {
        std::shared_ptr<const void> array = m_Array.Read(path);
        if (!array || m_nIndex >= ElementCount(m_ArrayType, array.get())) return nullptr;
        // The result shares ownership of the array while it points at the element, so an array
        // that was read as a copy lives as long as the element is in use. Where the array pointer
        // owns nothing, neither does this one, and GetMemberPath relies on that.
        return {array, ElementAt(m_ArrayType, array.get(), m_nIndex)};
    }
    void Change(const ToolAttrPath& path, IBaseToolAttr* attribute, const Edit& edit) const override {
        m_Array.Change(path, attribute, [&](void* array) {
            // The length is checked again inside the change, where the array is the one being
            // edited; if the element is gone, nothing is written.
            if (m_nIndex < ElementCount(m_ArrayType, array)) edit(ElementAt(m_ArrayType, array, m_nIndex));
        });
    }

private:
    const IValueAccess& GetAccess() const override { return *this; }

    const TypeInfo& m_ArrayType;
    const IValueAccess& m_Array;
    IBaseToolAttr& m_List;
    const size_t m_nIndex;
};

} // namespace

int CValueToolAttr::GetCount(const ToolAttrPath& path) { return int(ElementCount(m_Type, ReadOrZero(path).get())); }

IBaseToolAttr* CValueToolAttr::GetElement(const ToolAttrPath&, int index) {
    if (index < 0) return nullptr;
    static std::mutex mutex; // documents on other threads have the same attributes
    const std::lock_guard lock(mutex);
    // Makes what is missing up to the index, so asking for 3 when only element 0 exists adds 1, 2
    // and 3. The array's length isn't checked. The pointers handed out stay valid as the vector
    // grows, since it holds the elements by unique_ptr.
    while (int(m_Elements.size()) <= index)
        m_Elements.push_back(
            std::make_unique<CElementToolAttr>(m_Type, m_Family, GetAccess(), *this, int(m_Elements.size())));
    return m_Elements[index].get();
}

IBaseToolAttr* CValueToolAttr::InsertElement(const ToolAttrPath& path, int index) {
    return InsertElement(path, index, [](void*) {});
}

IBaseToolAttr* CValueToolAttr::InsertElement(const ToolAttrPath& path, int index, const IValueAccess::Edit& fill) {
    if (!IsEditable()) return nullptr;
    bool inserted = false;
    GetAccess().Change(path, this, [&](void* array) {
        // In an array of three, index 10 becomes 3 and appends, and -1 becomes 0. The lambda has
        // `index` by reference, so GetElement below gets the corrected one.
        index = std::clamp(index, 0, int(ElementCount(m_Type, array)));
        m_Type.vector(VECTOR_INSERT, array, index, 1);
        fill(ElementAt(m_Type, array, index));
        inserted = true;
    });
    return inserted ? GetElement(path, index) : nullptr;
}

void CValueToolAttr::RemoveElements(const ToolAttrPath& path, int index, int count) {
    // Of five elements, index 3 and count 4 leave 2 to remove; index 7 gives -2, and nothing
    // happens.
    count = std::min(count, GetCount(path) - index);
    if (!IsEditable() || index < 0 || count <= 0) return;
    GetAccess().Change(path, this, [&](void* array) { m_Type.vector(VECTOR_REMOVE, array, index, count); });
}

void CValueToolAttr::SwapElements(const ToolAttrPath& path, int a, int b) {
    const int count = GetCount(path);
    if (!IsEditable() || std::min(a, b) < 0 || std::max(a, b) >= count) return;
    GetAccess().Change(path, this, [&](void* array) { m_Type.vector(VECTOR_SWAP, array, a, b); });
}

// --- The members of a structure ------------------------------------------------------------------------

void CValueToolAttr::GetMemberPath(const ToolAttrPath& path, ToolAttrPath* memberPath) {
    const std::shared_ptr<const void> structure = GetAccess().Read(path);
    // A pointer into an object has no owner here, though it isn't null. A copy may die when this
    // method returns, so its address mustn't get into the path.
    const bool isInObject = structure.use_count() == 0; // else a copy, which a function has made
    *memberPath = {path.m_pRoot, m_Type.classInfo->cppName, isInObject ? const_cast<void*>(structure.get()) : nullptr};
}

bool CValueToolAttr::GetElementName(const ToolAttrPath& path, CUtlString* name) {
    const auto getLabel = m_Type.classInfo ? m_Type.classInfo->options.elementLabel : nullptr;
    if (getLabel) getLabel(GetAccess().Read(path).get(), *name);
    return getLabel && !name->IsEmpty();
}

void CValueToolAttr::GetAttributes(const ToolAttrPath& memberPath, CUtlVector<IBaseToolAttr*>& attributes) {
    // The path must come from GetMemberPath for this very class, or the members would be applied
    // to an object of another. The attributes are appended to what the list already holds.
    if (memberPath.m_ClassToken != CUtlStringToken(m_Type.classInfo->cppName)) return;
    const std::span<IBaseToolAttr* const> members = GetToolAttributes(*m_Type.classInfo, m_Family);
    attributes.insert(attributes.end(), members.begin(), members.end());
}
