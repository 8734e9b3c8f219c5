/*
 * Each row of one table becomes a small struct around a single number, with the row's last column
 * as its default, so an index nobody has set is recognisable. The structs convert implicitly from
 * their number and to int, which lets them stand wherever plain numbers do. Their IndexNumber
 * alias marks them for the shared save, load and change templates, and a TypeOf specialisation
 * beside each struct describes it to the schema code.
 */
#pragma once
// Numbers that refer to an element of a graph's lists. Documents hold them as plain numbers.

#include "morv0/keyvalues3.h"
#include "schemalib/decl.h"
#include "schemalib/values.h"

// The none value is given in the width of its own row. PulseRuntimeStateOffset_t is unsigned, so
// its default converts to the int 65535 and a comparison with -1 fails, while the signed rows do
// give -1.
#define PULSE_INDEX_TYPES(ROW) /* name, number, none */                                                                \
    ROW(PulseRuntimeChunkIndex_t, int32_t, -1)                                                                         \
    ROW(PulseRuntimeCallInfoIndex_t, int32_t, -1)                                                                      \
    ROW(PulseRuntimeVarIndex_t, int32_t, -1)                                                                           \
    ROW(PulseRuntimeOutputIndex_t, int32_t, -1)                                                                        \
    ROW(PulseRuntimeStateOffset_t, uint16_t, 0xFFFF)                                                                   \
    ROW(PulseRuntimeRegisterIndex_t, int16_t, -1)                                                                      \
    ROW(PulseRuntimeCellIndex_t, int32_t, -1)                                                                          \
    ROW(PulseRuntimeInvokeIndex_t, int32_t, -1)                                                                        \
    ROW(PulseDocNodeID_t, int32_t, -1)                                                                                 \
    ROW(PulseRuntimeEntrypointIndex_t, int32_t, -1)

// Having an IndexNumber alias is the whole test. It keeps the three templates below from taking
// part in overload resolution for types without that alias.
template <class T>
concept PulseIndex = requires {
    typename T::IndexNumber;
};

// Written as Int32 whatever the width of the member, so an unset state offset is stored as 65535
// and an unset register as -1.
template <PulseIndex Index> void SaveValue(const Index& index, KeyValues3& stored, CKV3TransferSaveContext&) {
    stored.SetInt(index.m_Value, KV3SpecificType::Int32);
}
// Reading goes through the type of the wrapped number, so it follows the same path as a plain
// int32_t, int16_t or uint16_t member.
template <PulseIndex Index> void LoadValue(Index& index, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    LoadValue(TypeOf<typename Index::IndexNumber>::type, &index.m_Value, stored, context);
}
// One step is enough to get a different number: -1 becomes 0, and an unsigned 0xFFFF wraps round
// to 0.
template <PulseIndex Index> void ChangeValue(Index& index) { ++index.m_Value; }

// Only the address of s_classInfo is taken, so this can be evaluated at compile time although the
// object is defined elsewhere.
template <class Index> constexpr TypeInfo PulseIndexType() {
    TypeInfo type = CustomType<Index>::Named(nullptr);
    type.classInfo = &Index::s_classInfo;
    return type;
}

// The whole class stands in one line, where END_FIELDS would find no members.
#define DECLARE_PULSE_INDEX(Name, Number, none)                                                                        \
    struct Name {                                                                                                      \
        constexpr Name(Number value = none) : m_Value(value) {}                                                        \
        constexpr operator int() const { return m_Value; }                                                             \
        using IndexNumber = Number;                                                                                    \
        FIELDS(Name)                                                                                                   \
        FIELD(Number, m_Value)                                                                                         \
        enum : int { LAST_FIELD_LINE = __LINE__ + 1 };                                                                 \
        static const ClassInfo s_classInfo;                                                                            \
        const ClassInfo& GetClassInfo() const;                                                                         \
    };                                                                                                                 \
    template <> struct TypeOf<Name> : CustomType<Name> { static constexpr TypeInfo type = PulseIndexType<Name>(); };
// Takes and drops the number and none columns, so that it can be handed to PULSE_INDEX_TYPES just
// as DECLARE_PULSE_INDEX is.
#define PULSE_INDEX_CLASS(Name, ...) CLASS(Name, void, .metadata = {{"MIsBoxedIntegerType"}})

PULSE_INDEX_TYPES(DECLARE_PULSE_INDEX)
