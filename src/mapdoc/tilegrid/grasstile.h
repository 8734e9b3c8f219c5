#pragma once
// The grass on a square of the ground: up to four kinds, each with its own density at 16 by 16 places.

#include "mapdoc/mapworld.h"
#include "mathlib/matrix.h"

struct GrassRaster_t;

// For the map's builder. Texts end with 0.
struct TerrainGrassTileData_t {
    static constexpr int SAMPLES = 256;

    matrix3x4_t transform; // of the bottom of the tile's box
    char materialNames[4][260] = {};
    int sampleCount = SAMPLES;
    uint16_t heights[SAMPLES] = {}; // half floats
    uint8_t densities[SAMPLES][4] = {};
    uint8_t skewBrightness[SAMPLES][3] = {};
    uint8_t tints[SAMPLES][3] = {};
};

class CMapGrassTile : public CMapNode {
public:
    static constexpr float SIZE = 256;
    static constexpr float NO_GROUND = std::numeric_limits<float>::max();

    CMapGrassTile() { m_vecScales = Vector(SIZE, SIZE, 2048); } // the box in which there may be ground

    FIELDS(CMapGrassTile)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_MaterialNames, {}, .key = "materialNames")
    FIELD(CDmMemberArray<float>, m_Heights, {}, .key = "heightValues") // above the bottom of the box, or NO_GROUND
    FIELD(CDmMemberArray<Vector4D>, m_Densities, {}, .key = "densityValues") // of each material
    FIELD(CDmMemberArray<Vector4D>, m_SkewBrightness, {}, .key = "skewBrightnessValues")
    FIELD(CDmMemberArray<Vector4D>, m_Tints, {}, .key = "tintValues")
    FIELD(CDmMemberVar<bool>, m_bHasGround, false, .key = "validGrassTile")
    PROP(CUtlString, "Tile Name", GetNodeName, SetNodeName, .label = "Tile Name", .notStored = true)
    END_FIELDS

    CUtlString GetNodeName() const { return GetName(); }
    void SetNodeName(const CUtlString& name) { RenameNode(name.Get()); }

    void SetGrass(std::span<const CUtlString> materials, const GrassRaster_t& raster);
    // Looks for the ground of that world below the top of the box. With `fit`, the box shrinks to what it finds.
    void UpdateHeights(CMapWorld& world, bool fit);
    // Nothing when there is no grass or no ground.
    std::optional<TerrainGrassTileData_t> ExportCompileData() const;

    CUtlString GetDisplayName() const override { return "Grass Tile"; }
    bool UsesScale() const override { return false; }
    void DoTransform(const KMatrix& matrix, bool withChildren = true) override;
    void ProcessResources(IMapResourceReplacementTable& table) override;
};

class CMapGrassTileCollection : public CMapNode { // keeps them together
public:
    FIELDS(CMapGrassTileCollection)
    END_FIELDS
};
