/*
 * Keeps one tagged value in eight bytes, or a pointer there when the value is a text or made of
 * floats, and turns it into text, into a Vector and into saved data. A table row for each type
 * says how it prints, how large it is and whether it may be saved, and nearly every method picks
 * its case from that row. The constructor and GetValue mirror each other: what GetValue returns
 * can be handed back to the constructor with the same type, and copying and saving both rest on
 * this. One flag records whether the memory behind the pointer belongs to the variant.
 */
#include "entity2/variant.h"

#include "entity2/names.h"
#include "mathlib/color.h"
#include "mathlib/decl_types.h"
#include "morv0/logging.h"
#include "morv0/parse.h"
#include "schemalib/member_types.h"
#include "schemalib/valuetext.h"

#include <algorithm>

namespace {

struct VariantType {
    FieldType_t type;
    const char* name;
    // The constructor also takes the number of bytes to copy from here, and FloatCount the number
    // of floats. Types with null here need a case of their own in ToString, or have no text.
    const TypeInfo* text = nullptr; // prints the value
    bool isSaved = false;
};

// What is larger than 8 bytes is kept outside the variant.
constexpr VariantType kTypes[] = {
    {FIELDTYPE_VOID, "void", nullptr, true},
    {FIELDTYPE_FLOAT, "float", &TypeOf<float>::type, true},
    {FIELDTYPE_STRING, "string_t", nullptr, true},
    {FIELDTYPE_VECTOR, "vector", &TypeOf<Vector>::type, true},
    {FIELDTYPE_QUATERNION, "quaternion", &TypeOf<Quaternion>::type},
    {FIELDTYPE_INTEGER, "integer", &TypeOf<int32_t>::type, true},
    {FIELDTYPE_BOOLEAN, "boolean", &TypeOf<bool>::type, true},
    {FIELDTYPE_CHARACTER, "character", &TypeOf<int8_t>::type},
    {FIELDTYPE_COLOR, "color", &TypeOf<Color>::type, true},
    {FIELDTYPE_EHANDLE, "ehandle", nullptr, true},
    {FIELDTYPE_POSITION_VECTOR, "unknown_variant_type", &TypeOf<Vector>::type, true},
    {FIELDTYPE_VECTOR2D, "vector2d", &TypeOf<Vector2D>::type},
    {FIELDTYPE_INT64, "int64", &TypeOf<int64_t>::type},
    {FIELDTYPE_VECTOR4D, "vector4d", &TypeOf<Vector4D>::type},
    {FIELDTYPE_RESOURCE, "resourcehandle"},
    {FIELDTYPE_CSTRING, "cstring", nullptr, true},
    {FIELDTYPE_HSCRIPT, "hscript"},
    {FIELDTYPE_VARIANT, "variant"},
    {FIELDTYPE_UINT64, "uint64", &TypeOf<uint64_t>::type, true},
    {FIELDTYPE_FLOAT64, "float64", &TypeOf<double>::type},
    {FIELDTYPE_UINT32, "unsigned", &TypeOf<uint32_t>::type},
    {FIELDTYPE_STRINGTOKEN, "utlstringtoken", &TypeOf<uint32_t>::type},
    {FIELDTYPE_QANGLE, "qangle", &TypeOf<QAngle>::type},
    {FIELDTYPE_HSCRIPT_LIGHTBINDING, "hscript_lightbinding"},
    {FIELDTYPE_JS_VALUE, "js_value"},
    {FIELDTYPE_JS_OBJECT, "js_object"},
    {FIELDTYPE_JS_ARRAY, "js_array"},
    {FIELDTYPE_JS_RAW_ARGS, "js_raw_args"},
};

const VariantType& GetRow(FieldType_t type) {
    // This row isn't marked as saved, so testing isSaved also turns down numbers that the table
    // doesn't hold.
    static constexpr VariantType unknown{FIELDTYPE_VOID, "unknown_variant_type"};
    auto found = std::ranges::find(kTypes, type, &VariantType::type);
    return found == std::end(kTypes) ? unknown : *found;
}

bool IsText(FieldType_t type) { return type == FIELDTYPE_STRING || type == FIELDTYPE_CSTRING; }
// How many floats stand outside the variant.
size_t FloatCount(FieldType_t type) {
    const TypeInfo* info = GetRow(type).text;
    // Zero means that the value isn't kept as floats, so callers use the count as a yes or no as
    // well. A vector gives 3, which makes 12 bytes to copy.
    return info && info->kind == TypeKind::Floats ? info->count : 0;
}

// The result belongs to the caller. It comes from new char[], and Free must delete it as the same
// kind of array.
void* Duplicate(const void* memory, size_t size) { return std::memcpy(new char[size], memory, size); }

} // namespace

const char* GetVariantTypeName(FieldType_t type) { return GetRow(type).name; }

// Only texts and FIELDTYPE_VOID may come with a null value, as the other cases read from it at
// once. A null C text fails the second test and falls through to the third, which stores the null
// without owning anything. The copy of "abc" takes 4 bytes, its end included.
CVariant::CVariant(FieldType_t type, const void* value) : m_nType(type) {
    if (const size_t floats = FloatCount(type)) {
        m_Data.pointer = Duplicate(value, floats * sizeof(float));
        m_nFlags = OWNS_MEMORY;
    } else if (type == FIELDTYPE_CSTRING && value) {
        m_Data.pointer = Duplicate(value, std::strlen(static_cast<const char*>(value)) + 1);
        m_nFlags = OWNS_MEMORY;
    } else if (IsText(type)) {
        m_Data.pointer = value;
    } else if (type != FIELDTYPE_VOID) {
        const TypeInfo* info = GetRow(type).text;
        // Types without a row text take 8 bytes, except the handle with 4. m_Data starts as zero,
        // so the bytes that a smaller value doesn't fill stay zero.
        std::memcpy(&m_Data, value, info ? info->size : type == FIELDTYPE_EHANDLE ? 4 : 8);
    }
}

// The pointer leads into the variant or to memory it may own, so it mustn't be used after the
// variant is changed or destroyed.
const void* CVariant::GetValue() const { return IsText(m_nType) || FloatCount(m_nType) ? m_Data.pointer : &m_Data; }

void CVariant::Free() {
    if (OwnsMemory()) delete[] static_cast<const char*>(m_Data.pointer);
    m_nFlags = 0;
}

// The new value is complete before the swap, and the old one is freed with the temporary
// afterwards, so copying a variant onto itself works. Owned memory is duplicated, while a
// FIELDTYPE_STRING goes on sharing its pointer.
void CVariant::CopyFrom(const CVariant& other) { *this = CVariant(other.m_nType, other.GetValue()); }

// The text is cleared first, so it is empty whenever this returns false. An empty variant returns
// false without a warning.
bool CVariant::ToString(CBufferString& text) const {
    text.clear();
    if (m_nType == FIELDTYPE_VOID) return false;
    if (IsText(m_nType)) {
        text.Set(m_Data.pointer ? static_cast<const char*>(m_Data.pointer) : "(null)");
    } else if (m_nType == FIELDTYPE_CHARACTER) {
        // This has to come before the table lookup, because the character's row has a text type
        // too and would take the value over. A stored 65 becomes "A".
        text.push_back(char(m_Data.bits));
    } else if (const TypeInfo* info = GetRow(m_nType).text) {
        text.Set(ValueToText(*info, GetValue(), {.boolWords = true}));
    } else {
        Warning("No conversion from %s to string at the moment!\n", GetVariantTypeName(m_nType));
        return false;
    }
    return true;
}

void CVariant::ToVector(Vector& vector) const {
    if (m_nType == FIELDTYPE_VOID || IsText(m_nType)) {
        // An empty variant gives the zero vector, since nothing is scanned into these floats.
        float floats[3] = {};
        if (IsText(m_nType)) ScanFloats(static_cast<const char*>(m_Data.pointer), floats);
        vector = {floats[0], floats[1], floats[2]};
    } else if (FloatCount(m_nType) == 3) {
        // Three floats are copied as they are, whatever they mean, so a QAngle passes for a
        // Vector. Values with two or four floats end in the warning.
        std::memcpy(&vector, m_Data.pointer, sizeof vector);
    } else {
        Warning("No free conversion of %s variant to Vector right now\n", GetVariantTypeName(m_nType));
    }
}

// --- Saved games ----------------------------------------------------------------------------------------

namespace {

struct CVariantSaveDataOps final : ISaveRestoreOps {
    void Save(const SaveRestoreFieldInfo_t& info, ISave& save) override {
        const CVariant& variant = *static_cast<const CVariant*>(info.field);
        const FieldType_t type = variant.GetType();
        // The number goes out before the type is checked. For a bad type no value follows it, and
        // Restore, meeting the same number, reads no value either, so both stay in step.
        save.WriteInt(type);
        if (!GetRow(type).isSaved) {
            Warning("Bad type %d in saved CVariant\n", type);
        } else if (IsText(type)) {
            // Both text types are written as FIELDTYPE_STRING, and the field is the address of the
            // pointer, not the text. A C text therefore comes back as a FIELDTYPE_STRING, which
            // doesn't own its memory.
            const char* text = InternEntityText(static_cast<const char*>(variant.GetValue())).String();
            save.WriteField(info.name, FIELDTYPE_STRING, &text);
        } else if (type != FIELDTYPE_VOID) {
            save.WriteField(info.name, type, variant.GetValue());
        }
    }

    void Restore(const SaveRestoreFieldInfo_t& info, IRestore& restore) override {
        CVariant& variant = *static_cast<CVariant*>(info.field);
        const int32_t stored = restore.ReadInt();
        const auto type = FieldType_t(stored);
        // Whatever the variant held is released first, so a bad type leaves it empty.
        variant = {};
        // Comparing with the cast finds numbers that FieldType_t can't hold: in an 8-bit type, 257
        // would turn into 1 and be read as that type.
        if (stored != type || !GetRow(type).isSaved || (stored && GetRow(type).type != type)) {
            Warning("Bad type %d in saved CVariant\n", stored);
        } else if (IsText(type)) {
            const char* text = nullptr;
            restore.ReadField(info.name, FIELDTYPE_STRING, &text);
            variant = CVariant(FIELDTYPE_STRING, text);
        } else if (type != FIELDTYPE_VOID) {
            // A type that is newly marked as saved must fit into these 16 bytes.
            uint64_t value[2] = {}; // the largest that is saved is a vector
            restore.ReadField(info.name, type, value);
            variant = CVariant(type, value);
        }
    }

    // Only the type counts: an integer variant holding 0 is not empty. With a count of zero the
    // answer is true.
    bool IsEmpty(const SaveRestoreFieldInfo_t& info) override {
        return std::ranges::all_of(std::span(static_cast<const CVariant*>(info.field), size_t(info.count)),
                                   [](const CVariant& variant) { return variant.GetType() == FIELDTYPE_VOID; });
    }
} s_VariantSaveOps;

} // namespace

ISaveRestoreOps& GetVariantSaveOps() { return s_VariantSaveOps; }
