#pragma once
// Values that are painted by hand.

#include "mapdoc/terrain/layer.h"
#include "mapdoc/terrain/painting.h"
#include "mathlib/color.h"

// What a viewport shows of a painted value: a flat square, or a box for how large it is.
struct TerrainPaintMark_t {
    Vector position; // in the terrain's space
    float halfSize;
    Color color;
    bool isBox;
};

class CMapTerrainLayerPaintable : public CMapTerrainLayer {
public:
    CMapTerrainLayerPaintable() { m_Painting.SetForm(256, 256, 1); }

    FIELDS(CMapTerrainLayerPaintable)
    PROP(int32_t, "numSamplesX", GetWidth, SetWidth, .label = "Source Width", .notStored = true)
    PROP(int32_t, "numSamplesY", GetHeight, SetHeight, .label = "Source Height", .notStored = true)
    FIELD(bool, m_bDebugDrawValues, false, .key = "drawValues", .label = "Visualize Values", .group = "Debug",
          .notStored = true)
    FIELD(bool, m_bDebugDrawUpdateBoxes, false, .key = "drawUpdateBoxes", .label = "Draw Update Boxes",
          .group = "Debug", .notStored = true)
    END_FIELDS

    int GetWidth() const { return m_Painting.GetWidth(); }
    int GetHeight() const { return m_Painting.GetHeight(); }
    void SetWidth(const int& width) { SetForm(width, GetHeight(), m_Painting.GetChannels()); }
    void SetHeight(const int& height) { SetForm(GetWidth(), height, m_Painting.GetChannels()); }
    // Another form clears the painting.
    void SetForm(int width, int height, int channels);
    void SetCreateParameter(const char* channels) override;

    // --- For tools that paint -------------------------------------------------------------------------------

    const CTerrainPainting& GetPainting() const { return m_Painting; }
    // False, with nothing changed, unless there are exactly as many as the painting has.
    bool SetValues(std::span<const float> values);
    // At the nearest samples of positions in the world, with as many values for each as a sample has.
    bool SetSamplesAtPositions(std::span<const Vector> positions, std::span<const float> values);
    CUtlVector<Vector> GetSamplePositions() const; // in the world

    std::vector<TerrainPaintMark_t> GetPaintMarks() const;                   // for m_bDebugDrawValues
    std::span<const AABB_t> GetUpdateBoxes() const { return m_UpdateBoxes; } // of the last update

    void Update(TerrainUpdateRecord_t& record) override;
    void Render(CToolRenderContext& context) override;
    void KeepSamplesInPlace(const TerrainTransform_t& before) override;
    void CopyFrom(const CMapNode& source, uint32_t flags) override;
    void PreSaveToFile() override;
    void PostSaveToFile() override;
    void PostLoadFromFile() override;

private:
    void LoadPainting();
    CTerrainPainting m_Painting;
    CTerrainPainting m_Published; // what the samples hold
    std::vector<AABB_t> m_UpdateBoxes;
};
