/*
 * Turns a grass tile into one scene object with a draw for each material that grows something. The
 * densities of a sample decide how many blades it gets, and a hash of sample and blade decides
 * where they stand and how they look, so no state is kept between calls. Blades are built in the
 * tile's own space, and its transform goes to the object.
 */
#include "standin_render/models/grass.h"

#include "iface/globals.h"
#include "iface/scenesystem.h"
#include "toolrender/toolmaterials.h"

StandInGrass::StandInGrass() { g_pWorldRendererMgr = this; }
StandInGrass::~StandInGrass() { g_pWorldRendererMgr = nullptr; }

namespace {

constexpr int kSide = 16, kMostBlades = 6; // at a sample, of each material
constexpr float kDistance = 16;            // between samples

// The same number from 0 to 1 for the same blade in every picture.
float GetChance(uint32_t sample, uint32_t blade, uint32_t what) {
    uint32_t hash = (sample * 73856093u) ^ (blade * 19349663u) ^ (what * 83492791u);
    hash = (hash ^ hash >> 13) * 0x5bd1e995u;
    // Only the lowest 16 bits are used, divided by the greatest they can hold, so both 0 and 1 can
    // come out.
    return float((hash ^ hash >> 15) & 0xFFFF) / 0xFFFF;
}

// The side is half the width at the root. Texture coordinates run from 1 at the root to 0 at the
// tip.
void AddBlade(std::vector<ToolVertex_t>& vertices, const Vector& root, const Vector& tip, const Vector& side,
              const Color& color) {
    const ToolVertex_t corners[] = {{.position = root - side, .texcoord = {0, 1, 0}, .color = color},
                                    {.position = root + side, .texcoord = {1, 1, 0}, .color = color},
                                    {.position = tip, .texcoord = {0.5f, 0, 0}, .color = color}};
    for (const int corner : {0, 1, 2, 2, 1, 0}) vertices.push_back(corners[corner]); // from both sides
}

std::vector<ToolVertex_t> GrowBlades(const GrassTile_t& tile, size_t material) {
    std::vector<ToolVertex_t> vertices;
    for (uint32_t sample = 0; sample < GrassTile_t::SAMPLE_COUNT; ++sample) {
        const Color& density = tile.densities[sample];
        // Each material has its own channel of the density, so its number must be below 4.
        const uint8_t ofMaterial[] = {density.r, density.g, density.b, density.a};
        const Color &tint = tile.tints[sample], &skew = tile.skewBrightness[sample];
        // Centres the samples on the origin: columns 0 and 15 lie at -120 and 120.
        const Vector place((float(sample % kSide) + 0.5f - kSide / 2) * kDistance,
                           (float(sample / kSide) + 0.5f - kSide / 2) * kDistance,
                           tile.heights[sample]);
        // Computed as int before it is narrowed: 200 at a brightness of 128 gives 100.
        const auto brighten = [&](uint8_t channel) { return uint8_t(channel * skew.b / 255); };
        // Rounds down: a density of 255 grows 6 blades, 128 grows 3, and below 43 there are none.
        for (int blade = 0; blade < ofMaterial[material] * kMostBlades / 255; ++blade) {
            const auto chance = [&](uint32_t what) { return GetChance(sample, uint32_t(blade), what); };
            // Moves a root by at most half the distance between samples, so it stays in its own
            // cell. Each use of chance has its own number, or place, height and turn would go
            // together.
            const Vector root = place + Vector(chance(0) - 0.5f, chance(1) - 0.5f, 0) * kDistance;
            // Half a turn is enough, since a blade looks the same with its sides swapped.
            const float height = 8 + 8 * chance(2), turn = chance(3) * 3.14159265f;
            // 127 stands upright and 254 leans by as much as the blade is high.
            const Vector lean(float(skew.r - 127) / 127, float(skew.g - 127) / 127, 1);
            AddBlade(vertices,
                     root,
                     root + lean * height,
                     {std::cos(turn), std::sin(turn), 0},
                     {brighten(tint.r), brighten(tint.g), brighten(tint.b), 255});
        }
    }
    return vertices;
}

} // namespace

CSceneObject* StandInGrass::CreateGrassTile(const GrassTile_t& tile, ISceneWorld* world) {
    auto object = std::make_shared<CSceneObject>();
    // Materials that are null are skipped but still counted, as the number also picks the density
    // channel.
    for (size_t i = 0; i < tile.materials.size(); ++i) {
        const std::vector<ToolVertex_t> vertices =
            tile.materials[i] ? GrowBlades(tile, i) : std::vector<ToolVertex_t>();
        if (vertices.empty() || !g_pRenderDevice) continue;
        for (const ToolVertex_t& vertex : vertices) object->localBounds.AddPoint(vertex.position);
        const RenderBufferDesc_t desc{
            .count = int32_t(vertices.size()), .stride = sizeof(ToolVertex_t), .name = "Grass"};
        object->draws.push_back({.layout = GetColoredVertexLayout(),
                                 .vertices = g_pRenderDevice->CreateBuffer(desc, std::as_bytes(std::span(vertices))),
                                 .count = desc.count,
                                 .material = tile.materials[i]});
    }
    if (object->draws.empty() || !g_pSceneSystem) return nullptr;
    object->transform = tile.transform;
    return g_pSceneSystem->AddObject(std::move(object), world);
}
