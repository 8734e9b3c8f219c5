/*
 * Draws particles as soft spots in the translucent tool layer. SetSpots replaces the whole list;
 * RenderObjects later takes a copy with GetSpots, turns it into triangles and issues one draw for
 * each object that has spots. A mutex guards the list, so it can be replaced on one thread while
 * another draws. Each object makes its own picture, in its constructor.
 */
#include "iface/globals.h"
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
            // Axis 0 spreads the square over y and z, axis 1 over z and x, axis 2 over x and y.
            // That gives 18 vertices a spot.
            vertex.position[(axis + 1) % 3] += u * spot.radius;
            vertex.position[(axis + 2) % 3] += v * spot.radius;
            vertex.texcoord = {(u + 1) / 2, (v + 1) / 2, 0};
            vertex.color = spot.color;
        }
}

// A disc that fades towards its edge.
RenderTexturePtr MakeSpotPicture() {
    constexpr int kSize = 32;
    std::vector<Color> texels;
    for (int i = 0; i < kSize * kSize; ++i) {
        const Vector2D place(float(i % kSize) + 0.5f - kSize / 2, float(i / kSize) + 0.5f - kSize / 2);
        // With r from 0 in the middle to 1 at the edge, alpha below becomes 1 - r * r: halfway out
        // it is 255 * 0.75 = 191. The corners lie beyond the edge and are held at 0.
        const float left = std::max(0.0f, 1 - place.Length() * 2 / kSize);
        texels.push_back({255, 255, 255, uint8_t(255 * left * (2 - left))});
    }
    return g_pRenderDevice ? g_pRenderDevice->CreateTexture({.width = kSize, .height = kSize, .name = "Particle"},
                                                            std::as_bytes(std::span(texels)))
                           : nullptr;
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

ParticleSceneObject::ParticleSceneObject() {
    layer = GetToolLayerToken(TOOLLAYER_TRANSLUCENT);
    // Without a render device there is no picture, and the attribute stays unset.
    if (RenderTexturePtr picture = MakeSpotPicture())
        attributes->Set(RenderAttribute::IMAGE_TEXTURE, std::move(picture));
}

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
