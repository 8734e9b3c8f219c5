/*
 * Checks how mesh attributes are turned into a packed vertex layout: which fields survive, in what
 * format, at which offset and under whose names. Small helpers make attributes and shader inputs,
 * and the resulting layout is flattened into one line of text, so that a case can state all of it
 * in a single string. The later tests add what influences the choice from outside, namely the bone
 * indices stored in a mesh and the inputs that a shader declares.
 */
#include "meshutils/inputlayout.h"

#include <bit>
#include <gmock/gmock.h>

namespace {

MeshVertexAttribute_t Attribute(const char* name, int floats, int semanticIndex = 0, bool keepFloats = false) {
    return {name, "", semanticIndex, 0, floats, false, keepFloats};
}

ShaderVertexInput_t Input(const char* name, const char* semantic, int index) {
    ShaderVertexInput_t input;
    // Copies the characters without a terminator, so the name has to be shorter than the array,
    // and the array has to start out zeroed.
    std::ranges::copy(std::string_view(name), input.inputName);
    std::ranges::copy(std::string_view(semantic), input.semanticName);
    input.semanticIndex = index;
    return input;
}

// Writes each field as name, index, format and byte offset, then the stride: "normal0:28@12" is
// format 28 at byte 12. A layout without fields becomes just "0".
std::string Describe(const PackedInputLayout& layout) {
    std::string text;
    for (const PackedInputLayoutField_t& f : layout.fields)
        text += CUtlString::CreateFormatted("%s%d:%d@%d ", f.semanticName, f.semanticIndex, int(f.format), f.offset);
    return text + std::to_string(layout.stride);
}

} // namespace

TEST(InputLayout, PacksAttributes) {
    struct Case {
        const char* name;
        std::vector<MeshVertexAttribute_t> attributes;
        bool fullPrecision;
        const char* layout;
    };
    const std::vector<MeshVertexAttribute_t> usual = {
        Attribute("position", 3), Attribute("normal", 3), Attribute("tangent", 4), Attribute("texcoord", 2)};
    // Offsets show the sizes: in the usual case the position takes 12 bytes, the normal 4 and the
    // texture coordinate 4, which makes 20. The tangent gets no field there, nor beside a normal
    // that keeps its floats; only full precision brings it back, with 12 + 12 + 16 + 8 = 48. An
    // attribute of five floats is dropped, while its namesake of two stays.
    const Case cases[] = {
        {"usual", usual, false, "position0:6@0 normal0:28@12 texcoord0:34@16 20"},
        {"usual in full", usual, true, "position0:6@0 normal0:6@12 tangent0:2@24 texcoord0:16@40 48"},
        {"digit in the name", {Attribute("texcoord1", 2)}, false, "texcoord1:34@0 4"},
        {"normal kept", {Attribute("normal", 3, 0, true), Attribute("tangent", 4)}, false, "normal0:6@0 12"},
        {"second colour", {Attribute("color", 4, 1)}, false, "color1:28@0 4"},
        {"one blend weight", {Attribute("blendweights", 1)}, false, "0"},
        {"unknown, too large", {Attribute("mystery", 5), Attribute("mystery", 2)}, false, "mystery0:16@0 8"},
        {"light",
         {Attribute("PerVertexLighting", 3), Attribute("LightmapUV", 2)},
         false,
         "PerVertexLighting0:28@0 LightmapUV0:35@4 8"},
    };
    for (const Case& c : cases) {
        std::vector<MeshVertexAttribute_t> attributes = c.attributes;
        EXPECT_EQ(Describe(BuildPackedInputLayout(attributes, {.fullPrecision = c.fullPrecision})), c.layout) << c.name;
    }
    std::vector<MeshVertexAttribute_t> attributes = usual;
    EXPECT_TRUE(BuildPackedInputLayout(attributes).hasPackedNormals);
    EXPECT_FALSE(BuildPackedInputLayout(attributes, {.fullPrecision = true}).hasPackedNormals);
}

TEST(InputLayout, MakesRoomForTheLargestBone) {
    struct Case {
        uint32_t bone;
        int count;
        const char* layout;
    };
    // Four indices up to 255 fit in four bytes; 300 needs two bytes for each, so eight for four
    // indices and four for two. With 40000 the field is left out altogether.
    const Case cases[] = {{255, 4, "blendindices0:30@0 4"},
                          {300, 4, "blendindices0:14@0 8"},
                          {300, 2, "blendindices0:38@0 4"},
                          {40000, 4, "0"}};
    for (const Case& c : cases) {
        std::vector<MeshVertexAttribute_t> attributes = {Attribute("blendindices", c.count)};
        CMesh mesh;
        mesh.AllocateMesh(3, 0, 4, attributes);
        // The index is stored as integer bits in a float slot. It sits in the last vertex and not
        // in the first component, so a search that stops early would miss it.
        mesh.Vertex(2)[1] = std::bit_cast<float>(c.bone);
        EXPECT_EQ(Describe(BuildPackedInputLayout(attributes, {.mesh = &mesh})), c.layout) << c.bone;
    }
}

TEST(InputLayout, TakesTheNamesOfTheShader) {
    std::vector<MeshVertexAttribute_t> attributes = {Attribute("position", 3),
                                                     Attribute("texcoord", 2, 1),
                                                     Attribute("color", 4),
                                                     Attribute("LightmapUV", 2),
                                                     Attribute("special7", 1)};
    const ShaderVertexInput_t inputs[] = {
        Input("LowPrecisionUV1", "TEXCOORD", 5), Input("posxyz", "POSITION", 0), Input("special7", "SPECIAL", 7)};
    // Shader inputs are matched by input name, also through aliases: texcoord 1 finds
    // LowPrecisionUV1 and takes its semantic TEXCOORD5. The colour has no match and keeps its own
    // name, while LightmapUV becomes texcoord3.
    PackedInputLayout layout = BuildPackedInputLayout(attributes, {.shaderInputs = inputs});
    EXPECT_EQ(Describe(layout), "POSITION0:6@0 TEXCOORD5:34@12 color0:28@16 texcoord3:35@20 SPECIAL7:41@24 28");
    // Dropping the colour moves the later fields up by its four bytes. LightmapUV stays although
    // no input names it.
    layout = BuildPackedInputLayout(attributes, {.shaderInputs = inputs, .dropUnusedFields = true});
    EXPECT_EQ(Describe(layout), "POSITION0:6@0 TEXCOORD5:34@12 texcoord3:35@16 SPECIAL7:41@20 24");
    // For each field, the index of the attribute it came from; 2 is missing because the colour was
    // dropped.
    EXPECT_THAT(layout.attributes, testing::ElementsAre(0, 1, 3, 4));

    // The shader reads something else there already.
    const ShaderVertexInput_t taken[] = {Input("special7", "texcoord", 3)};
    layout = BuildPackedInputLayout(attributes, {.shaderInputs = taken, .dropUnusedFields = true});
    EXPECT_EQ(Describe(layout), "texcoord3:41@0 4");
}

TEST(InputLayout, KnowsBothNames) {
    const VertexSemanticAlias_t* alias = FindVertexSemanticAlias("UV1");
    ASSERT_TRUE(alias);
    EXPECT_EQ(std::pair(std::string(alias->semantic), alias->semanticIndex), std::pair(std::string("texcoord"), 1));
    // The lookup works from the semantic too, and then needs the index to tell the texcoords
    // apart.
    EXPECT_STREQ(FindVertexSemanticAlias("texcoord", 2)->inputName, "curvature");
    EXPECT_FALSE(FindVertexSemanticAlias("texcoord", 9));
}
