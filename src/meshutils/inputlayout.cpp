/*
 * Chooses a vertex format for each mesh attribute and lays the fields out one after another.
 * BuildPackedInputLayout splits digits off names, asks ChooseBoneIndexFormat or ChooseFormat for a
 * format, lets TakeShaderNames rename or drop fields, and assigns offsets last. kAliases serves
 * both directions: from a mesh semantic to its default format, and from a shader input's name to
 * the mesh semantic that feeds it. The layout's fields and attributes stay parallel throughout,
 * and its flags gather what ChooseFormat decided.
 */
#include "meshutils/inputlayout.h"

#include "morv0/logging.h"
#include "morv0/text.h"

#include <atomic>
#include <bit>

namespace {

// The first match counts.
constexpr VertexSemanticAlias_t kAliases[] = {
    {"posxyz", "position", 0, 0, VERTEX_FORMAT_FLOAT3},
    {"normal", "normal", 0, 0, VERTEX_FORMAT_NONE},
    {"optionallycompressedtangentframe", "normal", 0, 0, VERTEX_FORMAT_NONE},
    {"lowprecisionuv", "texcoord", 0, 0, VERTEX_FORMAT_HALF2},
    {"lowprecisionuv1", "texcoord", 1, 1, VERTEX_FORMAT_HALF2},
    {"uv", "texcoord", 0, 0, VERTEX_FORMAT_HALF2},
    {"uv1", "texcoord", 1, 1, VERTEX_FORMAT_HALF2},
    {"tangentu_signv", "tangent", 0, 0, VERTEX_FORMAT_NONE},
    {"color", "color", 0, 0, VERTEX_FORMAT_UNORM8X4},
    {"blendweight", "blendweights", 0, 0, VERTEX_FORMAT_NONE},
    {"blendindices", "blendindices", 0, 0, VERTEX_FORMAT_NONE},
    {"VertexPaintBlendParams", "VertexPaintBlendParams", 0, 0, VERTEX_FORMAT_UNORM8X4},
    {"VertexPaintBlendParams1", "VertexPaintBlendParams", 1, 1, VERTEX_FORMAT_UNORM8X4},
    {"VertexPaintTintColor", "VertexPaintTintColor", 0, 0, VERTEX_FORMAT_UNORM8X4},
    {"PerVertexLighting", "color", 1, 0, VERTEX_FORMAT_UNORM8X4},
    {"curvature", "texcoord", 2, 0, VERTEX_FORMAT_FLOAT1},
    {"LightmapUV", "texcoord", 3, 0, VERTEX_FORMAT_UNORM16X2},
    {"LightmapUVW", "texcoord", 3, 0, VERTEX_FORMAT_UNORM16X2},
    {"bentnormal", "texcoord", 3, 0, VERTEX_FORMAT_FLOAT3},
    {"PropWorldOrigin", "texcoord", 6, 0, VERTEX_FORMAT_FLOAT3},
    {"VertexElementAnnotation", "texcoord", 4, 0, VERTEX_FORMAT_HALF4},
};

// The default covers the 32-bit formats such as HALF2, UNORM8X4 and BYTE4. A new format of another
// size needs a case here, or the offsets behind it go wrong.
int SizeOf(VertexFormat_t format) {
    switch (format) {
    case VERTEX_FORMAT_NONE: return 0;
    case VERTEX_FORMAT_FLOAT4: return 16;
    case VERTEX_FORMAT_FLOAT3: return 12;
    case VERTEX_FORMAT_HALF4:
    case VERTEX_FORMAT_SHORT4:
    case VERTEX_FORMAT_FLOAT2: return 8;
    default: return 4;
    }
}

VertexFormat_t FloatFormat(int count) {
    static constexpr VertexFormat_t kFormats[] = {
        VERTEX_FORMAT_NONE, VERTEX_FORMAT_FLOAT1, VERTEX_FORMAT_FLOAT2, VERTEX_FORMAT_FLOAT3, VERTEX_FORMAT_FLOAT4};
    // Counts outside 0 to 4 give NONE, which makes BuildPackedInputLayout leave the attribute out.
    return count >= 0 && count <= 4 ? kFormats[count] : VERTEX_FORMAT_NONE;
}

bool IsNamed(TextView name, TextView expected) { return K_stricmp_fast(name, expected) == 0; }

// The digit behind a name, which loses it; -1 without one.
int SplitOffDigit(std::string_view& name) {
    // Takes one digit only: "uv12" becomes "uv1" and 2.
    if (name.empty() || name.back() < '0' || name.back() > '9') return -1;
    int digit = name.back() - '0';
    name.remove_suffix(1);
    return digit;
}

template <size_t N> void SetText(char (&out)[N], std::string_view text) {
    // Cuts the text to leave room for a terminator, then zeroes the rest of the array, so TextOf
    // finds the end.
    text = text.substr(0, N - 1);
    std::fill(std::copy(text.begin(), text.end(), out), std::end(out), '\0');
}

template <size_t N> std::string_view TextOf(const char (&text)[N]) { return {text, strnlen(text, N)}; }

// The bits of all indices that the vertices hold: whole numbers in place of floats.
uint32_t GetBoneIndexBits(const CMesh& mesh, const MeshVertexAttribute_t& attribute) {
    // An OR does the work of a maximum, because the limits it is compared with have all their low
    // bits set: 0x03 | 0x100 = 0x103 is above 0xff just as 0x100 is.
    uint32_t bits = 0;
    if (attribute.m_nOffset < 0 || attribute.m_nOffset + attribute.m_nFloatCount > mesh.m_nFloatsPerVertex) return 0;
    for (int i = 0; i < mesh.VertexCount(); ++i)
        for (float value : mesh.Vertex(i).subspan(attribute.m_nOffset, attribute.m_nFloatCount))
            bits |= std::bit_cast<uint32_t>(value);
    return bits;
}

// Nothing when an index is too large for any format.
std::optional<VertexFormat_t> ChooseBoneIndexFormat(const CMesh* mesh, const MeshVertexAttribute_t& attribute) {
    if (attribute.m_nFloatCount > 4)
        Warning("Mesh contains %d blend weights per vertex;  truncating to %d\n", attribute.m_nFloatCount, 4);
    // Without a mesh, bits is 0 and the byte format is chosen unchecked, so pass one when indices
    // may exceed 255.
    uint32_t bits = mesh ? GetBoneIndexBits(*mesh, attribute) : 0;
    if (bits > 0x7fff) {
        Warning("CMesh Cannot create packed input layout, because the bone indices are out of range (0x%X)\n", bits);
        return {};
    }
    if (bits <= 0xff) return VERTEX_FORMAT_BYTE4;
    static std::atomic_flag isKnown;
    if (!isKnown.test_and_set()) Msg("Using 16-bit blend indices\n");
    return attribute.m_nFloatCount <= 2 ? VERTEX_FORMAT_SHORT2 : VERTEX_FORMAT_SHORT4;
}

VertexFormat_t ChooseFormat(const MeshVertexAttribute_t& attribute, bool fullPrecision, PackedInputLayout& layout) {
    const CUtlString& name = attribute.m_Name;
    VertexFormat_t floatFormat = FloatFormat(attribute.m_nFloatCount);
    if (IsNamed(name, "blendweight") || IsNamed(name, "blendweights"))
        return attribute.m_nFloatCount > 1 ? VERTEX_FORMAT_UNORM8X4 : VERTEX_FORMAT_NONE;
    if (IsNamed(name, "pervertexlighting")) {
        (fullPrecision ? layout.hasFloatVertexLighting : layout.hasPackedVertexLighting) = true;
        return fullPrecision ? floatFormat : VERTEX_FORMAT_UNORM8X4;
    }
    if (IsNamed(name, "lightmapuv")) {
        layout.hasLightmap = true;
        return VERTEX_FORMAT_UNORM16X2;
    }
    bool isNormal = IsNamed(name, "normal");
    // The packed normal holds the tangent too.
    if (IsNamed(name, "tangent") && layout.hasPackedNormals) return VERTEX_FORMAT_NONE;
    // Set when the normal is handled, so the tangent test above only knows of normals that come
    // earlier in the attribute list.
    if (isNormal && !fullPrecision) layout.hasPackedNormals = true;
    // Weights, lighting and lightmap coordinates have returned above, so m_bKeepFloats has no
    // effect on them.
    if (fullPrecision || attribute.m_bKeepFloats) return floatFormat;
    // The first row with this semantic and index decides: texcoord 3 finds LightmapUV and gets
    // UNORM16X2, although bentnormal shares the index. The normal's row says NONE, which would
    // drop the field, hence the exception. Attributes without a row keep their floats.
    for (const VertexSemanticAlias_t& alias : kAliases)
        if (IsNamed(name, alias.semantic) && alias.semanticIndex == attribute.m_nSemanticIndex)
            return isNormal ? VERTEX_FORMAT_UNORM8X4 : alias.defaultFormat;
    return floatFormat;
}

void TakeShaderNames(PackedInputLayout& layout, std::span<const ShaderVertexInput_t> shaderInputs, bool dropUnused) {
    std::vector<bool> isUsed(layout.fields.size());
    // The matches hold copies; writing them back through `source` keeps the order of the fields
    // and their tie to the attributes.
    for (const MatchedInputField& matched : MatchInputLayoutToShaderInputs(layout.fields, shaderInputs)) {
        layout.fields[matched.source] = matched.field;
        isUsed[matched.source] = true;
    }
    if (!dropUnused) return;
    // Backward, so that a removal doesn't shift the indices still to be tested against isUsed.
    // Both arrays lose the same entry to stay parallel.
    for (int i = layout.fields.Count(); i-- > 0;) {
        if (isUsed[i]) continue;
        layout.fields.Remove(i);
        layout.attributes.Remove(i);
    }
}

} // namespace

const VertexSemanticAlias_t* FindVertexSemanticAlias(TextView name, int index) {
    for (const VertexSemanticAlias_t& alias : kAliases) {
        // Rows are tried in order and either name can hit: "texcoord" with index 1 returns the
        // lowprecisionuv1 row, not the uv1 row further down.
        if (IsNamed(name, alias.inputName) && (index == -1 || index == alias.nameIndex)) return &alias;
        if (IsNamed(name, alias.semantic) && index == alias.semanticIndex) return &alias;
    }
    return nullptr;
}

PackedInputLayout BuildPackedInputLayout(std::span<MeshVertexAttribute_t> attributes,
                                         const PackedInputLayoutOptions& options) {
    PackedInputLayout layout;
    for (size_t i = 0; i < attributes.size(); ++i) {
        MeshVertexAttribute_t& attribute = attributes[i];
        std::string_view name = attribute.m_Name;
        if (int digit = SplitOffDigit(name); digit >= 0) {
            // The caller's attribute itself changes: "texcoord1" becomes "texcoord" with semantic
            // index 1. Without a digit, the index it came with stays.
            attribute.m_nSemanticIndex = digit;
            attribute.m_Name.resize(name.size());
        }
        PackedInputLayoutField_t field;
        if (IsNamed(attribute.m_Name, "blendindices")) {
            std::optional<VertexFormat_t> format = ChooseBoneIndexFormat(options.mesh, attribute);
            // Discards the fields gathered so far too, so the caller gets an empty layout with
            // stride 0.
            if (!format) return {};
            field.format = *format;
        } else {
            field.format = ChooseFormat(attribute, options.fullPrecision, layout);
        }
        if (field.format == VERTEX_FORMAT_NONE) continue;
        SetText(field.semanticName, attribute.m_Name);
        field.semanticIndex = attribute.m_nSemanticIndex;
        layout.fields.push_back(field);
        layout.attributes.push_back(int(i));
    }
    // dropUnusedFields counts only along with shaderInputs. This has to precede the offsets, since
    // dropped fields must leave no gaps.
    if (options.shaderInputs) TakeShaderNames(layout, *options.shaderInputs, options.dropUnusedFields);
    for (PackedInputLayoutField_t& field : layout.fields) {
        // Position as FLOAT3, a packed normal and a HALF2 texcoord land at 0, 12 and 16, with a
        // stride of 20.
        field.offset = layout.stride;
        layout.stride += SizeOf(field.format);
    }
    return layout;
}

CUtlVector<MatchedInputField> MatchInputLayoutToShaderInputs(std::span<const PackedInputLayoutField_t> fields,
                                                             std::span<const ShaderVertexInput_t> shaderInputs) {
    CUtlVector<MatchedInputField> matched;
    auto Add = [&](int source, std::string_view semantic, int semanticIndex) {
        // The copy keeps its format and offset and takes only the semantic from the shader.
        MatchedInputField& added = matched.emplace_back(fields[source], source);
        SetText(added.field.semanticName, semantic);
        added.field.semanticIndex = semanticIndex;
    };
    for (const ShaderVertexInput_t& input : shaderInputs) {
        std::string_view name = TextOf(input.inputName);
        int index = 0;
        // The whole name is looked up first, digit included: "uv1" becomes texcoord 1. Only a name
        // without a row has its digit split off, and index 0 stands in when there is none.
        auto alias = std::ranges::find_if(kAliases, [&](const auto& row) { return IsNamed(name, row.inputName); });
        if (alias != std::end(kAliases)) {
            name = alias->semantic;
            index = alias->semanticIndex;
        } else {
            index = std::max(SplitOffDigit(name), 0);
        }
        for (int i = 0; i < int(fields.size()); ++i) {
            if (!IsNamed(TextOf(fields[i].semanticName), name) || fields[i].semanticIndex != index) continue;
            Add(i, TextOf(input.semanticName), input.semanticIndex);
            break;
        }
    }

    static constexpr std::string_view kAlwaysKept[] = {
        "PerVertexLighting", "LightmapUV", "PropWorldOrigin", "curvature", "bentnormal"};
    for (int i = 0; i < int(fields.size()); ++i) {
        std::string_view name = TextOf(fields[i].semanticName);
        if (std::ranges::find(kAlwaysKept, name) == std::end(kAlwaysKept)) continue;
        auto alias = std::ranges::find_if(kAliases, [&](const auto& row) {
            return IsNamed(name, row.inputName) &&
                   (fields[i].semanticIndex == -1 || fields[i].semanticIndex == row.nameIndex);
        });
        if (alias == std::end(kAliases)) continue;
        // Two fields mustn't claim one semantic: LightmapUV and bentnormal both map to texcoord 3,
        // so the first one present takes it, unless a shader input already did.
        bool isTaken = std::ranges::any_of(matched, [&](const MatchedInputField& other) {
            return IsNamed(TextOf(other.field.semanticName), alias->semantic) &&
                   other.field.semanticIndex == alias->semanticIndex;
        });
        if (!isTaken) Add(i, alias->semantic, alias->semanticIndex);
    }
    return matched;
}
