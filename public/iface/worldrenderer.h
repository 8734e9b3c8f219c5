#pragma once
// Grass, in tiles of 16 by 16 samples that are 16 units apart.

#include "iface/sceneobject.h"

#include <array>

struct GrassTile_t {
    static constexpr int SAMPLE_COUNT = 256;
    template <class T> using Samples = std::array<T, SAMPLE_COUNT>;

    std::array<CResourceHandle, 4> materials;
    matrix3x4_t transform;           // from the middle of the tile
    Samples<Color> densities{};      // one channel for each material
    Samples<float> heights{};        // along the transform's z axis
    Samples<Color> skewBrightness{}; // 127, 127: upright
    Samples<Color> tints{};
};

class IWorldRendererMgr {
public:
    static constexpr const char* VERSION = "WorldRendererMgr001";

    // In the world's list already. Null when there is nothing to draw.
    virtual CSceneObject* CreateGrassTile(const GrassTile_t& tile, ISceneWorld* world) = 0;

protected:
    ~IWorldRendererMgr() = default;
};
