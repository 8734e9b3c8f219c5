#pragma once
// How the vertices of a mesh are packed for a shader.
//
//   PackedInputLayout layout = BuildPackedInputLayout(mesh.m_Attributes, {.mesh = &mesh, .shaderInputs = inputs});
//
// Meshes and shaders have names of their own for the same data: what a mesh calls "texcoord" 1 is "uv1" in a shader.

#include "iface/vertexformat.h"
#include "meshutils/mesh.h"
#include "morv0/text.h"

#include <optional>

struct VertexSemanticAlias_t {
    const char* inputName; // in shaders
    const char* semantic;  // in meshes
    int semanticIndex;
    int nameIndex; // the digit behind the input name, or 0
    VertexFormat_t defaultFormat;
};
// Takes either name, in any letter case; -1 stands for any index. Null when there is none.
const VertexSemanticAlias_t* FindVertexSemanticAlias(TextView name, int index = -1);

struct PackedInputLayout {
    CUtlVector<PackedInputLayoutField_t> fields;
    CUtlVector<int> attributes; // where each field comes from
    int stride = 0;             // bytes of a vertex

    // How the shader has to read some of them.
    bool hasPackedNormals = false; // with the tangent
    bool hasPackedVertexLighting = false, hasFloatVertexLighting = false;
    bool hasLightmap = false;
};

struct PackedInputLayoutOptions {
    const CMesh* mesh = nullptr; // its largest bone index decides on the format
    bool fullPrecision = false;
    // Fields take the semantic names of the shader that reads them.
    std::optional<std::span<const ShaderVertexInput_t>> shaderInputs = {};
    bool dropUnusedFields = false;
};

// A digit behind an attribute's name moves into its semantic index. No fields, after a warning, when there are more
// bones than a vertex can tell apart.
PackedInputLayout BuildPackedInputLayout(std::span<MeshVertexAttribute_t> attributes,
                                         const PackedInputLayoutOptions& options = {});

// The fields that the shader reads, under its names, and then those that any shader may read. `source` is the index of
// the field that each was made from.
struct MatchedInputField {
    PackedInputLayoutField_t field;
    int source;
};
CUtlVector<MatchedInputField> MatchInputLayoutToShaderInputs(std::span<const PackedInputLayoutField_t> fields,
                                                             std::span<const ShaderVertexInput_t> shaderInputs);
