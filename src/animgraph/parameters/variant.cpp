/*
 * Converts parameter values that carry their type with them: to and from KeyValues3, from plain
 * floats, and between two values by blending. The type picks the row in one table, and the row
 * says which schema type reads and writes the bytes; string tokens have no such row and take their
 * own way. A type without bytes has size 0, and saving and loading stop there before they use the
 * table.
 */
#include "animgraph/parameters/variant.h"

#include "mathlib/quaternion.h"
#include "schemalib/transfer.h"
#include "schemalib/values.h"

#include <cmath>

ENUM_ROWS(AnimParamType_t, ANIM_PARAM_TYPES)
CLASS(CAnimParamHandle, void)

namespace {

// Indexed by the number of AnimParamType_t, so the rows have to stay in the order of the
// enumeration.
constexpr struct {
    const char* name;
    const TypeInfo* stored; // null: there is no value, or it isn't kept as it is
} kTypes[kAnimParamTypeCount] = {
    {"Unknown", nullptr},
    {"bool", &TypeOf<bool>::type},
    {"enum", &TypeOf<uint8_t>::type},
    {"int", &TypeOf<int32_t>::type},
    {"float", &TypeOf<float>::type},
    {"Vector", &TypeOf<Vector>::type},
    {"Quaternion", &TypeOf<Quaternion>::type},
    {"StringToken", nullptr},
};

// Documents have the text of a token, or its number where the reader says so by the service "RSTT".
CUtlStringToken TokenFromValue(const KeyValues3& stored, CKV3TransferLoadContext& context) {
    const bool isNumber = stored.GetType() == KV3BasicType::Int || stored.GetType() == KV3BasicType::UInt;
    if (stored.IsString()) return CUtlStringToken(stored.GetString());
    // A number of the specific type Pointer becomes token 0 instead of its own value. Without the
    // service, numbers end in the error below like other types that aren't text.
    if (isNumber && context.FindInterface(TransferInterfaceID("RSTT")))
        return CUtlStringToken(stored.GetSpecificType() == KV3SpecificType::Pointer ? 0 : uint32_t(stored.GetUInt64()));
    K_StringParseError(&context,
                       "Cannot convert KV3 type '%s' (%u) to a string token",
                       KeyValues3::GetBasicTypeName(stored.GetType()),
                       unsigned(stored.GetType()));
    return {};
}

} // namespace

const char* GetAnimParamTypeName(AnimParamType_t type) {
    return kTypes[int(type) < kAnimParamTypeCount ? int(type) : 0].name;
}

CAnimVariant::CAnimVariant(AnimParamType_t type, const void* value) : m_nType(type) {
    // GetSize() relies on m_nType, which the initializer list has set by now. The source needs
    // that many bytes, 16 for a quaternion; bytes beyond the size stay zero.
    std::memcpy(m_data, value, GetSize());
}

void SaveValue(const CAnimVariant& value, KeyValues3& stored, CKV3TransferSaveContext& context) {
    stored.SetToEmptyTable();
    stored.FindOrCreateMember("m_nType")->SetUInt(uint8_t(value.GetType()), KV3SpecificType::UInt32);
    // Out-of-range types have size 0 too, so this also keeps the table lookup below within its
    // rows.
    if (value.GetSize() == 0) return;
    KeyValues3& data = *stored.FindOrCreateMember("m_data");
    if (const TypeInfo* type = kTypes[int(value.GetType())].stored)
        SaveValue(*type, value.GetData(), data, context);
    else
        data.SetString(""); // nobody keeps the text of a token
}

void LoadValue(CAnimVariant& value, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    static const KeyValues3 missing;
    value = {};
    // A member that isn't there is read as a default KeyValues3, and no name is pushed, so pushes
    // and pops stay paired.
    auto load = [&](const char* name, auto read) {
        const CKV3MemberName key(name);
        const KeyValues3* member = stored.FindMember(key);
        if (member) context.PushMemberName(key);
        read(member ? *member : missing);
        if (member) context.PopMemberPath();
    };
    // The type has to come first, as it decides whether there is data and how to read it. A stored
    // type of 9 has size 0 and ends the loading on the next line.
    load("m_nType", [&](const KeyValues3& type) { LoadValue(TypeOf<uint8_t>::type, &value.m_nType, type, context); });
    if (value.GetSize() == 0) return;
    load("m_data", [&](const KeyValues3& data) {
        if (const TypeInfo* type = kTypes[int(value.m_nType)].stored)
            LoadValue(*type, value.m_data, data, context);
        else
            value = TokenFromValue(data, context);
    });
}

void ChangeValue(CAnimVariant& value) {
    // The result has another type than the input, so the two never compare equal.
    value = value.Is<float>() ? CAnimVariant(Vector(1, 2, 3)) : CAnimVariant(0.5f);
}

CAnimVariant BlendVariants(const CAnimVariant& a, const CAnimVariant& b, float t) {
    // The type of a decides. If b has another type, its Get() yields zero: float 4 towards a bool
    // at t = 0.5 gives 2.
    switch (a.GetType()) {
    case AnimParamType_t::ANIMPARAM_BOOL:
    case AnimParamType_t::ANIMPARAM_ENUM:
    case AnimParamType_t::ANIMPARAM_INT: return t == 1 ? b : a;
    case AnimParamType_t::ANIMPARAM_FLOAT: {
        const float from = a.Get<float>();
        return from + (b.Get<float>() - from) * t;
    }
    case AnimParamType_t::ANIMPARAM_VECTOR: {
        const Vector from = a.Get<Vector>();
        return from + (b.Get<Vector>() - from) * t;
    }
    case AnimParamType_t::ANIMPARAM_QUATERNION: {
        CTransform result;
        // The slerp works on whole transforms, so both rotations are wrapped in one with the same
        // position and scale, and just the orientation is kept.
        CTransformSlerpApprox(result, {{}, 1, a.Get<Quaternion>()}, {{}, 1, b.Get<Quaternion>()}, t);
        return result.orientation;
    }
    default: return {};
    }
}

CAnimVariant MakeVariantFromFloat(AnimParamType_t type, float value) {
    // Casts of what doesn't fit an integer are undefined.
    const auto integer = [&] { return std::abs(value) < 2147483648.0f ? int32_t(value) : 0; };
    // Integers are cut towards zero, so 2.9 gives 2, and NaN fails the range test and gives 0. An
    // enum keeps the low 8 bits: 300 becomes 44.
    switch (type) {
    case AnimParamType_t::ANIMPARAM_BOOL: return std::abs(value) > 0.001f;
    case AnimParamType_t::ANIMPARAM_ENUM: return uint8_t(integer());
    case AnimParamType_t::ANIMPARAM_INT: return integer();
    case AnimParamType_t::ANIMPARAM_FLOAT: return value;
    case AnimParamType_t::ANIMPARAM_VECTOR: return Vector(value, value, value);
    case AnimParamType_t::ANIMPARAM_QUATERNION: return Quaternion{value, value, value, value};
    default: return {};
    }
}
