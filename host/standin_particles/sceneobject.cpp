#include "standin_particles/collection.h"
#include "toolrender/layers.h"
#include "toolrender/toolmaterials.h"

namespace {

// Three squares that cross each other, so that a particle looks the same from all sides.
void AddSpot(const ParticleSceneObject::Spot& spot, std::vector<ToolVertex_t>& vertices) {
    constexpr float kCorners[][2] = {{-1, -1}, {1, -1}, {1, 1}, {-1, -1}, {1, 1}, {-1, 1}};
    for (int axis = 0; axis < 3; ++axis)
        for (const auto& [u, v] : kCorners) {
            ToolVertex_t& vertex = vertices.emplace_back();
            vertex.position = spot.position;
            vertex.position[(axis + 1) % 3] += u * spot.radius;
            vertex.position[(axis + 2) % 3] += v * spot.radius;
            vertex.color = spot.color;
        }
}

struct ParticleDesc final : ISceneObjectDesc {
    void RenderObjects(IRenderContext& context, std::span<const CSceneObject* const> objects) const override {
        for (const CSceneObject* object : objects) {
            std::vector<ToolVertex_t> vertices;
            for (const auto& spot : static_cast<const ParticleSceneObject*>(object)->GetSpots())
                AddSpot(spot, vertices);
            if (vertices.empty()) continue;
            context.Draw({.primitive = RENDER_TRIANGLES,
                          .layout = GetColoredVertexLayout(),
                          .stride = sizeof(ToolVertex_t),
                          .vertices = std::as_bytes(std::span(vertices)),
                          .material = {},
                          .state = object});
        }
    }
};

} // namespace

ParticleSceneObject::ParticleSceneObject() { layer = GetToolLayerToken(TOOLLAYER_TRANSLUCENT); }

const ISceneObjectDesc* ParticleSceneObject::GetDesc() const {
    static const ParticleDesc s_Desc;
    return &s_Desc;
}

void ParticleSceneObject::SetSpots(std::vector<Spot> spots) {
    const std::scoped_lock lock(m_Mutex);
    m_Spots = std::move(spots);
}

std::vector<ParticleSceneObject::Spot> ParticleSceneObject::GetSpots() const {
    const std::scoped_lock lock(m_Mutex);
    return m_Spots;
}
