#pragma once
// The types of values in Pulse graphs.
//
// Registers and variables are KeyValues3 values. A type says what such a value looks like when it is new, and what it
// makes of a value that is assigned: an int stays an int32, all others take whatever they get.

#include "morv0/keyvalues3.h"
#include "schemalib/decl.h"

#define PULSE_VALUE_TYPES(ROW)                                                                                         \
    ROW(PVAL_INVALID, -1)                                                                                              \
    ROW(PVAL_BOOL, 0, "Boolean")                                                                                       \
    ROW(PVAL_INT, 1, "Int")                                                                                            \
    ROW(PVAL_FLOAT, 2, "Float")                                                                                        \
    ROW(PVAL_STRING, 3, "String")                                                                                      \
    ROW(PVAL_VEC3, 4, "Vec3")                                                                                          \
    ROW(PVAL_TRANSFORM, 5, "Transform")                                                                                \
    ROW(PVAL_EHANDLE, 6, "Entity")                                                                                     \
    ROW(PVAL_RESOURCE, 7, "Resource")                                                                                  \
    ROW(PVAL_SNDEVT_GUID, 8, "SoundEvent GUID")                                                                        \
    ROW(PVAL_CURSOR_FLOW, 9)                                                                                           \
    ROW(PVAL_ANY, 10)                                                                                                  \
    ROW(PVAL_COUNT, 11, nullptr, nullptr, true)
ENUM(PulseValueType_t, int32_t, PULSE_VALUE_TYPES)

class IPulseInstanceLoadAPI;
class IPulseInstanceSaveAPI;

struct CPulseValueFullType {
    CPulseValueFullType() = default;
    CPulseValueFullType(PulseValueType_t type, TextView subtype = {}, bool isArray = false)
        : m_bIsArray(isArray), m_nType(type), m_Subtype(subtype) {}

    // Letter case of the subtype makes no difference.
    bool operator==(const CPulseValueFullType& other) const;

    // "PVAL_FLOAT", "PVAL_EHANDLE:prop", "PVAL_RESOURCE:kmdl[]". An unknown text gives the invalid type and false.
    CUtlString ToString() const;
    bool FromString(TextView text);

    KeyValues3 MakeValue() const;
    // The services translate entity handles when a running graph is saved or loaded; without one, they are copied.
    void SaveValueToKV3(const KeyValues3& value, KeyValues3& stored, IPulseInstanceSaveAPI* api = nullptr) const;
    void LoadValueFromKV3(KeyValues3& value, const KeyValues3& stored, IPulseInstanceLoadAPI* api = nullptr) const;

    bool m_bIsArray = false;
    PulseValueType_t m_nType = PulseValueType_t::PVAL_INVALID;
    CUtlString m_Subtype; // the class of an entity, the extension of a resource, the kind of a text
};
void ChangeValue(CPulseValueFullType& type);
CUSTOM_TYPE(CPulseValueFullType)

// The value of a handle that refers to no entity.
void SetInvalidEntityHandle(KeyValues3& value);
