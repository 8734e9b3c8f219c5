/*
 * Computes the MD5 that stands for a compiler's variable sources, to be compared with the one in a
 * compiled file. It covers raw bytes: the image of a new variable, a 1, and then the first
 * sourceCount entries of the table. Order, widths and values all go into it, so a change to any of
 * them gives another digest and stored ones no longer match.
 */
#include "kfx/shadersource.h"

#include <bit>

namespace {

// Where a shader's variables get their values from, by KfxVariableSourceType_t.
constexpr struct VariableSource {
    std::string_view name;
    int32_t type; // as that of variables, or 0 for any
    int32_t componentCount;
    bool flag;
} s_shaderVariableSource[] = {
    {"__SetByArtist__", 0, 4, true},
    {"__Attribute__", 0, 4, false},
    {"__FeatureToInt__", 5, 1, true},
    {"__FeatureToBool__", 9, 1, true},
    {"__FeatureToFloat__", 1, 1, true},
    {"__RenderStateLiteral__", 0, 1, true},
    {"__Expression__", 0, 1, true},
    {"__SetByArtistAndExpression__", 0, 1, true},
    {"Viewport", 4, 4, false},
    {"InvViewportSize", 2, 2, false},
    {"TextureDim", 4, 4, false},
    {"InvTextureDim", 4, 4, false},
    {"TextureDimLog2", 4, 4, false},
    {"TextureSheetData", 4, 4, false},
    {"ShadingComplexity", 4, 4, false},
    {"ShaderIDColor", 4, 4, true},
    {"ExternalDescSet", 4, 4, false},
    {"MaterialID", 5, 1, true},
};
constexpr std::string_view NameOf(KfxVariableSourceType_t source) { return s_shaderVariableSource[int(source)].name; }
// The enum's values index the table, so entries must keep its order; the build stops when one of
// these three has moved.
static_assert(NameOf(KfxVariableSourceType_t::SetByArtist) == "__SetByArtist__" &&
              NameOf(KfxVariableSourceType_t::Expression) == "__Expression__" &&
              NameOf(KfxVariableSourceType_t::SetByArtistAndExpression) == "__SetByArtistAndExpression__");

void Append(std::string& bytes, int32_t value) { bytes.append(reinterpret_cast<const char*>(&value), sizeof value); }

// A new variable, as it lies in the compiler's memory.
std::string DefaultVariable() {
    constexpr size_t kSize = 0x218;
    // Floats are kept as their bit patterns, so that the int32_t rows below can hold them too.
    constexpr int32_t kMaxInt = 999'999'999, kMaxFloat = std::bit_cast<int32_t>(1e9f),
                      kMinFloat = std::bit_cast<int32_t>(-1e9f);
    // Each row writes count values from offset on: four at 0x15c fill the 16 bytes up to 0x16c,
    // where the next row starts. Bytes without a row stay zero. On a little-endian machine 0x01ff
    // gives ff 01 00 00, the byte and then the bool.
    constexpr struct {
        size_t offset;
        int count;
        int32_t value;
    } kFields[] = {
        {0x0f0, 1, -1},        // the value behind the expressions
        {0x0fc, 1, -1},        // one that files don't have
        {0x108, 1, -1},        //
        {0x15c, 4, -kMaxInt},  // the limits of integers
        {0x16c, 4, kMaxInt},   //
        {0x18c, 4, kMinFloat}, // and of floats
        {0x19c, 4, kMaxFloat}, //
        {0x1ac, 1, -1},        //
        {0x1b4, 4, -1},        //
        {0x1c4, 1, 0x01ff},    // a byte and a bool
        {0x1cc, 1, -1},
    };
    std::string bytes(kSize, '\0');
    for (const auto& field : kFields)
        for (int i = 0; i < field.count; ++i)
            memcpy(&bytes[field.offset + i * sizeof field.value], &field.value, sizeof field.value);
    return bytes;
}

} // namespace

std::optional<MD5Value_t> GetKfxVariableSourceDigest(int sourceCount) {
    // A count of 0 is valid and hashes only the variable and the 1.
    if (sourceCount < 0 || sourceCount > std::ssize(s_shaderVariableSource)) return std::nullopt;
    std::string bytes = DefaultVariable();
    Append(bytes, 1);
    for (int i = 0; i < sourceCount; ++i) {
        const VariableSource& source = s_shaderVariableSource[i];
        // An entry takes 25 bytes and its name, which goes in without a length or a zero: Viewport
        // makes 4 + 8 + 12 + 1 + 8 = 33.
        Append(bytes, i);
        bytes.append(source.name);
        for (const int32_t value : {source.type, source.componentCount, 1}) Append(bytes, value);
        bytes.push_back(source.flag);
        for (const int32_t value : {-1, -1}) Append(bytes, value);
    }
    return MD5(bytes);
}
