/*
 * Lets code that knows a variable just by its EConVarType and a raw pointer print, parse, compare
 * and limit the value. The enumerator picks a row of kTypes, whose schema type then drives the
 * general value functions of schemalib. Texts are compared here instead, and limits are applied
 * here on the plain numbers. The pointers must lead to storage of the given type, which for texts
 * is a CUtlString.
 */
#include "mathlib/color.h"
#include "mathlib/decl_types.h"
#include "morv0_perproject/convar.h"
#include "schemalib/member_types.h"
#include "schemalib/values.h"
#include "schemalib/valuetext.h"

// Indexed by EConVarType, so the rows keep the order of its enumerators. A row out of place would
// also give convar.cpp a wrong size for copying defaults and finding slots.
constexpr ConVarTypeInfo kTypes[EConVarType_Count] = {
    {"bool", &TypeOf<bool>::type, true, "false"},
    {"int16", &TypeOf<int16_t>::type, true, "0"},
    {"uint16", &TypeOf<uint16_t>::type, true, "0"},
    {"int32", &TypeOf<int32_t>::type, true, "0"},
    {"uint32", &TypeOf<uint32_t>::type, true, "0"},
    {"int64", &TypeOf<int64_t>::type, true, "0"},
    {"uint64", &TypeOf<uint64_t>::type, true, "0"},
    {"float32", &TypeOf<float>::type, true, "0"},
    {"float64", &TypeOf<double>::type, true, "0"},
    {"string", &TypeOf<CUtlString>::type, false, ""},
    {"color", &TypeOf<Color>::type, false, "0 0 0 255"},
    {"vector2", &TypeOf<Vector2D>::type, false, "0 0"},
    {"vector3", &TypeOf<Vector>::type, false, "0 0 0"},
    {"vector4", &TypeOf<Vector4D>::type, false, "0 0 0 0"},
    {"qangle", &TypeOf<QAngle>::type, false, "0 0 0"},
};

// The index isn't checked: the type has to be one of those in the table, not EConVarType_Invalid.
const ConVarTypeInfo& GetConVarTypeInfo(EConVarType type) { return kTypes[type]; }

std::string ConVarValueToText(EConVarType type, const void* value) {
    return ValueToText(*kTypes[type].type, value, {.floatFormat = "%f", .boolWords = true, .fullColors = false});
}

bool ConVarValueFromText(EConVarType type, void* value, std::string_view text) {
    return ValueFromText(*kTypes[type].type, value, text);
}

bool ConVarValuesAreEqual(EConVarType type, const void* value, const void* other) {
    // Both sides must be CUtlString. The defaultValue of a ConVarRow leads to a const char* and
    // can't be passed here.
    if (type == EConVarType_String)
        return NoCaseEqual()(*static_cast<const CUtlString*>(value), *static_cast<const CUtlString*>(other));
    return ValuesAreEqual(*kTypes[type].type, value, other);
}

// The maximum is applied last and wins when the limits cross: 5 with minimum 10 and maximum 3
// becomes 10 and then 3. A NaN stays, since its comparisons are false.
template <class T> static void Clamp(void* value, const void* minimum, const void* maximum, size_t count = 1) {
    for (size_t i = 0; i < count; ++i) {
        T& component = static_cast<T*>(value)[i];
        if (minimum) component = std::max(component, static_cast<const T*>(minimum)[i]);
        if (maximum) component = std::min(component, static_cast<const T*>(maximum)[i]);
    }
}

void ClampConVarValue(EConVarType type, void* value, const void* minimum, const void* maximum) {
    switch (type) {
    case EConVarType_Int16: return Clamp<int16_t>(value, minimum, maximum);
    case EConVarType_UInt16: return Clamp<uint16_t>(value, minimum, maximum);
    case EConVarType_Int32: return Clamp<int32_t>(value, minimum, maximum);
    case EConVarType_UInt32: return Clamp<uint32_t>(value, minimum, maximum);
    case EConVarType_Int64: return Clamp<int64_t>(value, minimum, maximum);
    case EConVarType_UInt64: return Clamp<uint64_t>(value, minimum, maximum);
    case EConVarType_Float32: return Clamp<float>(value, minimum, maximum);
    case EConVarType_Float64: return Clamp<double>(value, minimum, maximum);
    // Four bytes, each with its own limit: 200 10 0 255 under a maximum of 100 100 100 255 becomes
    // 100 10 0 255.
    case EConVarType_Color: return Clamp<uint8_t>(value, minimum, maximum, 4);
    // These are all plain runs of floats, so one case serves them and takes the number of
    // components from the schema type.
    case EConVarType_Vector2:
    case EConVarType_Vector3:
    case EConVarType_Vector4:
    case EConVarType_Qangle: return Clamp<float>(value, minimum, maximum, kTypes[type].type->count);
    default: return;
    }
}
