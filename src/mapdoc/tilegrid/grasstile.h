#pragma once
// The grass on a square of the ground: up to four kinds, each with its own density at 16 by 16 places.

#include "mapdoc/mapworld.h"
#include "mathlib/matrix.h"

struct GrassRaster_t;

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
    void HideFrame() { m_bShowsFrame = false; } // of a tile that belongs to a grid, which nobody edits by itself
    // Looks for ground below the top of the box. With `fit`, the box shrinks to what it finds.
    void UpdateHeights(const RayTracingEnvironment& world, bool fit);
    void CollectGrass(std::vector<TerrainGrassTileData_t>& tiles) const override; // nothing without ground

    CUtlString GetDisplayName() const override { return "Grass Tile"; }
    bool UsesScale() const override { return false; }
    void DoTransform(const KMatrix& matrix, bool withChildren = true) override;
    void ProcessResources(IMapResourceReplacementTable& table) override;
    void CreateHelpers() override;
    void Render(CToolRenderContext& context) override;

private:
    bool m_bShowsFrame = true;
};

class CMapGrassTileCollection : public CMapNode { // keeps them together
public:
    FIELDS(CMapGrassTileCollection)
    END_FIELDS
};
