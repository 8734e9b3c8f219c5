/*
 * Gives the draws of a scene object a further vertex buffer with the fields that name their mesh
 * and draw call. ApplyVertexFields gathers the fields of one draw, extends a copy of its layout
 * through MakeLayoutField, and interleaves their values. A field's place in the gathered list sets
 * both its offset in the layout and where its values go, so the two have to keep the same order.
 */
#include "mapdoc/rendering/modelinstance/vertexfields.h"

#include "iface/globals.h"
#include "morv0/parse.h"
#include "morv0/text.h"
#include "toolrender/meshes/renderlayout.h"

static PackedInputLayoutField_t MakeLayoutField(std::string_view name, int offset) {
    PackedInputLayoutField_t field{.format = VERTEX_FORMAT_FLOAT4, .offset = offset, .slot = 1};
    // The name is cut at the '$', at its end or where the array is full, whichever comes first,
    // which leaves the last char 0. "color$1" becomes "color" with index 1; plain "color" keeps
    // the default index.
    const size_t end = std::min({name.find('$'), name.size(), sizeof field.semanticName - 1});
    std::ranges::copy(name.substr(0, end), field.semanticName);
    if (end < name.size() && name[end] == '$') field.semanticIndex = K_atoi(CUtlString(name.substr(end + 1)));
    return field;
}

void ApplyVertexFields(std::span<const ModelVertexField_t> all, std::span<const std::pair<int, int>> drawCalls,
                       CSceneObject& object) {
    if (all.empty() || !g_pRenderDevice) return;
    for (size_t i = 0; i < std::min(drawCalls.size(), object.draws.size()); ++i) {
        std::vector<const ModelVertexField_t*> fields;
        for (const ModelVertexField_t& field : all)
            if (std::pair(field.mesh, field.drawCall) == drawCalls[i] &&
                std::ranges::none_of(fields,
                                     [&](const ModelVertexField_t* other) { return other->name == field.name; }))
                fields.push_back(&field);
        SceneObjectDraw_t& draw = object.draws[i];
        if (fields.empty() || !draw.layout || !draw.vertices) continue;

        const size_t count = size_t(draw.vertices->GetDesc().count);
        std::vector<PackedInputLayoutField_t> layout = draw.layout->fields;
        // One row for each vertex: with two fields the stride is 32 bytes, and the second field of
        // vertex 3 is at 3 * 2 + 1 = 7. Values beyond the vertex count are dropped.
        std::vector<Vector4D> values(count * fields.size());
        for (size_t field = 0; field < fields.size(); ++field) {
            layout.push_back(MakeLayoutField(fields[field]->name.Get(), int(field * sizeof(Vector4D))));
            for (size_t vertex = 0; vertex < std::min(count, fields[field]->values.size()); ++vertex)
                values[vertex * fields.size() + field] = fields[field]->values[vertex];
        }
        draw.layout = GetMeshInputLayout(layout);
        draw.moreVertices = g_pRenderDevice->CreateBuffer({.count = int32_t(count),
                                                           .stride = int32_t(fields.size() * sizeof(Vector4D)),
                                                           .name = "AdditionalVertexData"},
                                                          std::as_bytes(std::span(values)));
    }
}
