/*
 * Converts Pulse value types to and from their text and applies a type's rules to values as they
 * are made, saved and loaded. The text form is also what is stored: SaveValue and LoadValue go
 * through ToString and FromString. For values, two kinds get special treatment, single ints and,
 * when a service is given, entity handles; the rest are copied as they are.
 */
#include "pulse/valuetype.h"

#include "pulse/savedstate.h"

ENUM_ROWS(PulseValueType_t, PULSE_VALUE_TYPES)

using enum PulseValueType_t;

// --- Types ----------------------------------------------------------------------------------------------

bool CPulseValueFullType::operator==(const CPulseValueFullType& other) const {
    return m_nType == other.m_nType && m_bIsArray == other.m_bIsArray &&
           K_stricmp_fast(m_Subtype, other.m_Subtype) == 0;
}

CUtlString CPulseValueFullType::ToString() const {
    std::string text;
    for (const EnumRow& row : enumInfo_PulseValueType_t.rows)
        if (row.value == int64_t(m_nType)) text = row.name;
    // For other types a subtype is left out of the text.
    const bool hasSubtype = m_nType == PVAL_STRING || m_nType == PVAL_EHANDLE || m_nType == PVAL_RESOURCE;
    if (hasSubtype && !m_Subtype.empty()) text += ":" + m_Subtype;
    if (m_bIsArray) text += "[]";
    return text;
}

bool CPulseValueFullType::FromString(TextView text) {
    *this = {};
    std::string_view rest = text;
    // The brackets come last in the text, so they are cut off before the subtype is read.
    // "PVAL_RESOURCE:kmdl[]" becomes "PVAL_RESOURCE:kmdl" and an array flag; the colon at 13 then
    // splits it into name and "kmdl". Without a colon, the whole rest is the name.
    const bool isArray = rest.ends_with("[]");
    if (isArray) rest.remove_suffix(2);
    const size_t colon = rest.find(':');
    for (const EnumRow& row : enumInfo_PulseValueType_t.rows) {
        if (row.name != rest.substr(0, colon)) continue;
        *this = {PulseValueType_t(row.value), colon == rest.npos ? "" : rest.substr(colon + 1), isArray};
        return true;
    }
    return false;
}

void SaveValue(const CPulseValueFullType& type, KeyValues3& stored, CKV3TransferSaveContext&) {
    stored.SetString(type.ToString());
}
void LoadValue(CPulseValueFullType& type, const KeyValues3& stored, CKV3TransferLoadContext&) {
    type.FromString(stored.GetString());
}
void ChangeValue(CPulseValueFullType& type) {
    // The array flag flips either way, so the result differs from whatever type came in.
    type = type.m_bIsArray ? CPulseValueFullType(PVAL_VEC3) : CPulseValueFullType(PVAL_EHANDLE, "prop", true);
}

// --- Values ---------------------------------------------------------------------------------------------

static bool IsInt(const CPulseValueFullType& type) { return type.m_nType == PVAL_INT && !type.m_bIsArray; }

KeyValues3 CPulseValueFullType::MakeValue() const {
    KeyValues3 value;
    // Other types, int arrays included, start as a default KeyValues3.
    if (IsInt(*this)) value.SetInt(0, KV3SpecificType::Int32);
    return value;
}

template <class Transfer>
static void TransferEntityHandles(bool isList, KeyValues3& to, const KeyValues3& from, const Transfer& transfer) {
    if (!isList) return transfer(to, from);
    // Empties the target before reading the source, so the two must be different values. Elements
    // keep their order.
    to.SetToEmptyArray();
    for (int i = 0; i < from.GetArrayElementCount(); ++i) transfer(*to.ArrayAddToTail(), *from.GetArrayElement(i));
}

void CPulseValueFullType::SaveValueToKV3(const KeyValues3& value, KeyValues3& stored,
                                         IPulseInstanceSaveAPI* api) const {
    if (api && m_nType == PVAL_EHANDLE)
        TransferEntityHandles(m_bIsArray, stored, value, [&](KeyValues3& to, const KeyValues3& from) {
            api->TransferEntityHandle(to, from);
        });
    else
        stored = value;
}

void CPulseValueFullType::LoadValueFromKV3(KeyValues3& value, const KeyValues3& stored,
                                           IPulseInstanceLoadAPI* api) const {
    // Whatever number was stored, the variable gets an int32 again. Saving needs no such step.
    if (IsInt(*this))
        value.SetInt(stored.GetInt(), KV3SpecificType::Int32);
    else if (api && m_nType == PVAL_EHANDLE)
        TransferEntityHandles(m_bIsArray, value, stored, [&](KeyValues3& to, const KeyValues3& from) {
            api->TransferEntityHandle(to, from, m_Subtype.c_str());
        });
    else
        value = stored;
}

// Differs from a new handle out of MakeValue, which holds no number yet.
void SetInvalidEntityHandle(KeyValues3& value) { value.SetInt(-1, KV3SpecificType::Int32); }
