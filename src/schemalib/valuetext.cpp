/*
 * Converts a single value to text and back, choosing the conversion by the kind in its TypeInfo.
 * Both directions first offer the kind to WithNumber, which covers the eight integer kinds, and
 * leave the others to a switch. Enumerations go by name, with the plain number as a substitute.
 * Reading writes straight into the caller's value and reports separately whether the text fitted,
 * so the value may have changed even when the answer is false.
 */
#include "schemalib/valuetext.h"

#include "morv0/parse.h"
#include "schemalib/decl.h"
#include "schemalib/values.h"

namespace {

// The whole numbers of all sizes share these.
template <class Use> bool WithNumber(TypeKind kind, Use&& use) {
    // The zero passed to use carries nothing but its type: the callers' lambdas take decltype of
    // it to cast their untyped pointer. The result says that the kind was an integer, not that a
    // conversion worked.
    switch (kind) {
    case TypeKind::Int8: return use(int8_t()), true;
    case TypeKind::Int16: return use(int16_t()), true;
    case TypeKind::Int32: return use(int32_t()), true;
    case TypeKind::Int64: return use(int64_t()), true;
    case TypeKind::UInt8: return use(uint8_t()), true;
    case TypeKind::UInt16: return use(uint16_t()), true;
    case TypeKind::UInt32: return use(uint32_t()), true;
    case TypeKind::UInt64: return use(uint64_t()), true;
    default: return false;
    }
}

std::string EnumToText(const TypeInfo& type, const void* value) {
    const int64_t number = GetEnumValue(type, value);
    const char* name = FindEnumName(*type.enumInfo, number);
    return name ? name : NumberToString(number);
}

bool EnumFromText(const TypeInfo& type, void* value, TextView text) {
    // Names are tried before numbers. A number that no name belongs to is accepted as well,
    // because EnumToText writes such values as numbers and they must be readable again.
    if (const auto named = FindEnumNumber(*type.enumInfo, text)) return SetEnumValue(type, value, *named), true;
    bool isNumber = false;
    const int64_t number = K_StringToInt64(text, type.enumInfo->options.fallback, &isNumber);
    SetEnumValue(type, value, number);
    return isNumber;
}

} // namespace

bool HasValueText(const TypeInfo& type) {
    // Depends on the order of TypeKind: every kind up to Enum counts as having text. A resource
    // needs setName, since without it the name could be shown but not read back.
    return type.kind <= TypeKind::Enum || (type.kind == TypeKind::Resource && type.resource->setName);
}

std::string ValueToText(const TypeInfo& type, const void* value, const ValueTextStyle& style) {
    std::string text;
    if (WithNumber(type.kind,
                   [&](auto number) { text = NumberToString(*static_cast<const decltype(number)*>(value)); }))
        return text;
    switch (type.kind) {
    case TypeKind::Bool: {
        const bool on = *static_cast<const bool*>(value);
        return style.boolWords ? (on ? "true" : "false") : (on ? "1" : "0");
    }
    case TypeKind::Float32:
        return CUtlString::CreateFormatted(style.floatFormat, double(*static_cast<const float*>(value)));
    case TypeKind::Float64: return CUtlString::CreateFormatted(style.floatFormat, *static_cast<const double*>(value));
    case TypeKind::Text: return *static_cast<const CUtlString*>(value);
    case TypeKind::Floats:
        for (uint32_t i = 0; i < type.count; ++i)
            text += (i ? " " : "") +
                    CUtlString::CreateFormatted(style.floatFormat, double(static_cast<const float*>(value)[i]));
        return text;
    case TypeKind::Color: {
        auto* channels = static_cast<const uint8_t*>(value);
        // Without fullColors, 255 0 0 255 becomes "255 0 0", but an alpha of 128 is still written.
        // ValueFromText fills a missing alpha with 255, so the short form loses nothing.
        const int count = style.fullColors || channels[3] != 255 ? 4 : 3;
        for (int i = 0; i < count; ++i) text += (i ? " " : "") + NumberToString(int(channels[i]));
        return text;
    }
    case TypeKind::Enum: return EnumToText(type, value);
    case TypeKind::Resource: {
        CUtlString name;
        type.resource->getName(value, name);
        return name;
    }
    default: return {};
    }
}

bool ValueFromText(const TypeInfo& type, void* value, TextView text) {
    bool ok = true;
    // Two answers are at work here: WithNumber tells whether the kind was an integer, and ok, set
    // by the parser, whether the text was one.
    if (WithNumber(type.kind, [&](auto number) {
            using T = decltype(number);
            *static_cast<T*>(value) = StringToNumber<T>()(text, 0, &ok);
        }))
        return ok;
    switch (type.kind) {
    case TypeKind::Bool: *static_cast<bool*>(value) = K_StringToBool(text, false, &ok); return ok;
    case TypeKind::Float32: *static_cast<float*>(value) = K_StringToFloat32(text, 0, &ok); return ok;
    case TypeKind::Float64: *static_cast<double*>(value) = K_StringToFloat64(text, 0, &ok); return ok;
    case TypeKind::Text: static_cast<CUtlString*>(value)->assign(text); return true;
    case TypeKind::Floats: {
        std::span floats(static_cast<float*>(value), type.count);
        // Cleared first because the text may hold fewer numbers than the type: "1 2" for three
        // floats leaves 1 2 0 and gives false.
        std::ranges::fill(floats, 0.f);
        return ScanFloats(text, floats) == int(type.count);
    }
    case TypeKind::Color: {
        // Scanned as wide integers so that they can be clamped rather than wrap around in a byte:
        // "300 -5 10" becomes 255 0 10 with the preset alpha of 255.
        int32_t channels[4] = {0, 0, 0, 255};
        ok = ScanInts(text, channels) >= 3;
        for (int i = 0; i < 4; ++i) static_cast<uint8_t*>(value)[i] = uint8_t(std::clamp(channels[i], 0, 255));
        return ok;
    }
    case TypeKind::Enum: return EnumFromText(type, value, text);
    case TypeKind::Resource:
        // The temporary string ends with this statement, so the pointer is good for the duration
        // of the call alone. Without setName the value stays untouched and the answer is false.
        if (type.resource->setName) type.resource->setName(value, std::string(text).c_str());
        return type.resource->setName;
    default: return false;
    }
}
