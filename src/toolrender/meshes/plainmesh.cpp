/*
 * Lays out the vertices of generated meshes and puts them into buffers. MakeVertexAttributes gives
 * each part its place in a vertex; MakeMeshBuffers picks the attributes to keep, packs their
 * floats anew and returns buffers, layout and bounds in one description.
 */
#include "toolrender/meshes/plainmesh.h"

#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "meshutils/inputlayout.h"
#include "toolrender/meshes/renderlayout.h"

CUtlVector<MeshVertexAttribute_t> MakeVertexAttributes(std::initializer_list<VertexPart_t> parts) {
    CUtlVector<MeshVertexAttribute_t> attributes;
    int offset = 0;
    for (const VertexPart_t& part : parts) {
        MeshVertexAttribute_t& attribute = attributes.emplace_back();
        attribute.m_Name = part.name;
        attribute.m_nSemanticIndex = part.semanticIndex;
        // Counts floats, not bytes: parts of 3, 3 and 2 floats begin at 0, 3 and 6.
        attribute.m_nOffset = std::exchange(offset, offset + part.floats);
        attribute.m_nFloatCount = part.floats;
    }
    return attributes;
}

MeshSceneObjectDesc_t MakeMeshBuffers(const CMesh& mesh, const CResourceHandle& material) {
    MeshSceneObjectDesc_t result;
    if (!g_pRenderDevice || mesh.m_Indices.empty() || mesh.m_Vertices.empty()) return result;
    PackedInputLayoutOptions options{.fullPrecision = true};
    const IMaterial2* shader = WaitForMaterial(material);
    if (shader && !shader->GetShaderInputs().empty()) {
        options.shaderInputs = shader->GetShaderInputs();
        options.dropUnusedFields = true;
    }
    CUtlVector<MeshVertexAttribute_t> attributes = mesh.m_Attributes;
    PackedInputLayout packed = BuildPackedInputLayout(attributes, options);

    // Floats stay floats, whatever compiled meshes do with them. A colour in a single one has a byte for each channel.
    static constexpr VertexFormat_t kFormats[] = {
        VERTEX_FORMAT_NONE, VERTEX_FORMAT_FLOAT1, VERTEX_FORMAT_FLOAT2, VERTEX_FORMAT_FLOAT3, VERTEX_FORMAT_FLOAT4};
    int floats = 0;
    // Fields and attributes of the packed layout run side by side. Formats and offsets are set
    // anew, in the order in which the floats are copied below: attributes of 3, 1 and 2 floats get
    // the offsets 0, 12 and 16 and a stride of 24.
    for (int i = 0; i < packed.fields.Count(); ++i) {
        const int count = attributes[packed.attributes[i]].m_nFloatCount;
        // Four bytes take as much room as one float, so the offsets stay the same.
        const bool isPackedColor = count == 1 && attributes[packed.attributes[i]].m_Name == "color";
        // A format holds four floats at most; further ones take up room in the vertex but aren't
        // read.
        packed.fields[i].format = isPackedColor ? VERTEX_FORMAT_UNORM8X4 : kFormats[std::clamp(count, 0, 4)];
        packed.fields[i].offset = floats * 4;
        floats += count;
    }
    // Nothing is left to put into a vertex, and a stride of 0 makes no buffer.
    if (floats == 0) return result;
    std::vector<float> vertices;
    vertices.reserve(size_t(mesh.VertexCount()) * size_t(floats));
    for (int i = 0; i < mesh.VertexCount(); ++i) {
        // The bounds need positions even where the material doesn't read them.
        result.bounds.AddPoint(mesh.Position(i));
        for (const int source : packed.attributes) {
            const std::span<const float> values =
                mesh.Vertex(i).subspan(size_t(attributes[source].m_nOffset), size_t(attributes[source].m_nFloatCount));
            vertices.insert(vertices.end(), values.begin(), values.end());
        }
    }
    result.draw = {.layout = GetMeshInputLayout(packed.fields),
                   .vertices = g_pRenderDevice->CreateBuffer(
                       {.count = mesh.VertexCount(), .stride = floats * 4, .name = "Generated vertices"},
                       std::as_bytes(std::span(vertices))),
                   .indices = g_pRenderDevice->CreateBuffer({.kind = RenderBufferKind::Indices,
                                                             .count = mesh.m_Indices.Count(),
                                                             .stride = 4,
                                                             .name = "Generated indices"},
                                                            std::as_bytes(std::span(mesh.m_Indices))),
                   .count = mesh.m_Indices.Count(),
                   .material = material};
    return result;
}
