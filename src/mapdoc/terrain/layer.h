#pragma once
// Elements of a terrain that hold values for others: heights, densities, colours. Types fill the samples in Update.

#include "mapdoc/terrain/samples.h"
#include "mapdoc/terrain/terrainelement.h"

class CMapTerrainLayer : public CMapTerrainElement {
public:
    FIELDS(CMapTerrainLayer)
    END_FIELDS

    const TerrainSamples_t& GetSamples() const { return m_Samples; }
    void PlaceOnSurface(std::span<Vector> points) const;
    // The terrain was stretched. What users painted stays where it is in the world.
    virtual void KeepSamplesInPlace(const TerrainTransform_t& /*before*/) {}

    void GetOutputNames(CUtlVector<CUtlString>& names) const override { names.push_back("Out"); }
    CMapTerrainLayer* FindOutput(const char*, int = 0) const override { return const_cast<CMapTerrainLayer*>(this); }
    void OnTerrainTransformChanged(const TerrainTransform_t& before) override;

protected:
    // All values become 0. False when the samples had that form already, and keep their values.
    bool SetSampleForm(int width, int height, int channels);
    // One sample for each cell of that size.
    bool SetSampleSpacing(float spacing, int channels);
    float LimitSpacing(float spacing) const; // so that there aren't too many for such a terrain
    AABB_t GetWholeRegion() const;
    void MarkChanged(TerrainUpdateRecord_t& record, std::span<const AABB_t> regions);

    TerrainSamples_t m_Samples;
};
