/*
 * Does the work on samples that terrain layers share. A layer's Update picks a grid by count or by
 * spacing, writes the values and hands the changed regions to MarkChanged. When the terrain's
 * transform changes, the sizes kept in the samples are renewed before an update is queued.
 */
#include "mapdoc/terrain/layer.h"

#include "mapdoc/terrain/blocks.h"
#include "mapdoc/terrain/terrain.h"

CLASS(CMapTerrainLayer, CMapTerrainElement)

void CMapTerrainLayer::PlaceOnSurface(std::span<Vector> points) const {
    for (Vector& point : points) point.z = m_Samples.GetHeight(point.x, point.y);
}

void CMapTerrainLayer::OnTerrainTransformChanged(const TerrainTransform_t&) {
    const CMapTerrain* terrain = GetTerrain();
    m_Samples.terrainSize = GetTerrainSize();
    m_Samples.halfHeight = terrain ? terrain->GetHalfHeight() : 1;
    QueueUpdate();
}

bool CMapTerrainLayer::SetSampleForm(int width, int height, int channels) {
    width = std::max(width, 1);
    height = std::max(height, 1);
    TerrainSamples_t& samples = m_Samples;
    if (samples.width == width && samples.height == height && samples.channels == channels) return false;
    samples.width = width, samples.height = height, samples.channels = channels;
    // Widening to size_t first keeps the product from overflowing an int.
    samples.values.assign(size_t(width) * height * channels, 0);
    return true;
}

float CMapTerrainLayer::LimitSpacing(float spacing) const {
    const float longest = std::max(GetTerrainSize().x, GetTerrainSize().y);
    // A positive spacing never gets finer than the longest side divided by kMostTerrainCells; 0 or
    // less passes through.
    return spacing > 0 ? std::max(spacing, longest / kMostTerrainCells) : spacing;
}

bool CMapTerrainLayer::SetSampleSpacing(float spacing, int channels) {
    const Vector2D size = GetTerrainSize();
    spacing = LimitSpacing(spacing);
    return SetSampleForm(CountTerrainCells(size.x, spacing), CountTerrainCells(size.y, spacing), channels);
}

AABB_t CMapTerrainLayer::GetWholeRegion() const {
    AABB_t box;
    // Centred on the terrain's origin: a size of 1024 spans -512 to 512.
    box.Init(GetTerrainTransform().size * -0.5f, GetTerrainTransform().size * 0.5f);
    return box;
}

void CMapTerrainLayer::MarkChanged(TerrainUpdateRecord_t& record, std::span<const AABB_t> regions) {
    record.dirtyRegions.insert(record.dirtyRegions.end(), regions.begin(), regions.end());
}
