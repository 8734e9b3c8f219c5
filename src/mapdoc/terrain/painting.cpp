/*
 * Stores samples in square tiles that paintings share until one of them writes. A missing tile
 * stands for zeros, so reads go through Find and treat null as 0. SetSample is the one place that
 * writes values, and it makes a tile its own first; FindChanges can therefore take equal pointers
 * as equal content.
 */
#include "mapdoc/terrain/painting.h"

#include <algorithm>

void CTerrainPainting::SetForm(int width, int height, int channels) {
    if (width == m_nWidth && height == m_nHeight && channels == m_nChannels) return;
    m_nWidth = width, m_nHeight = height, m_nChannels = channels;
    // Rounds up on both sides: 100 x 70 samples need 2 x 2 tiles. Tiles at the edge have full size
    // too.
    m_Tiles.assign(size_t(GetTileColumns()) * ((height + kTileSize - 1) / kTileSize), nullptr);
}

const float* CTerrainPainting::Find(int x, int y) const {
    // With a width of 256, sample (70, 130) lies in tile 9, at column 6 of row 2 there.
    const Tile* tile = m_Tiles[FindTile(x, y)].get();
    return tile ? &(*tile)[FindPlace(x, y)] : nullptr;
}

void CTerrainPainting::SetSample(int x, int y, std::span<const float> values) {
    const float* old = Find(x, y);
    // Writing what is there already neither makes a tile for zeros nor ends the sharing of one.
    if (old ? std::ranges::equal(values, std::span(old, size_t(m_nChannels)))
            : std::ranges::all_of(values, [](float value) { return value == 0; }))
        return;
    std::shared_ptr<const Tile>& tile = m_Tiles[FindTile(x, y)];
    if (!tile)
        tile = std::make_shared<Tile>(size_t(kTileSize) * kTileSize * m_nChannels);
    else if (tile.use_count() > 1)
        tile = std::make_shared<Tile>(*tile);
    std::ranges::copy(values, const_cast<Tile&>(*tile).begin() + ptrdiff_t(FindPlace(x, y))); // nobody else has it
}

std::vector<float> CTerrainPainting::GetValues() const {
    std::vector<float> values(GetValueCount());
    if (!values.empty()) CopyArea({0, 0, m_nWidth - 1, m_nHeight - 1}, values);
    return values;
}

void CTerrainPainting::SetValues(std::span<const float> values) {
    for (int y = 0; y < m_nHeight; ++y)
        for (int x = 0; x < m_nWidth; ++x)
            SetSample(x, y, values.subspan((size_t(y) * m_nWidth + x) * m_nChannels, m_nChannels));
}

void CTerrainPainting::CopyArea(const Area& area, std::span<float> values) const {
    for (int y = area.minY; y <= area.maxY; ++y)
        for (int x = area.minX; x <= area.maxX; ++x) {
            const float* from = Find(x, y);
            float* to = &values[(size_t(y) * m_nWidth + x) * m_nChannels];
            from ? std::copy_n(from, m_nChannels, to) : std::fill_n(to, m_nChannels, 0.0f);
        }
}

std::vector<CTerrainPainting::Area> CTerrainPainting::FindChanges(const CTerrainPainting& other) const {
    std::vector<Area> areas;
    for (int tile = 0; tile < GetTileCount(); ++tile) {
        // Different pointers prove nothing yet: a tile may have been copied and painted back, so
        // its samples are compared below.
        if (m_Tiles[tile] == other.m_Tiles[tile]) continue;
        const int startX = tile % GetTileColumns() * kTileSize, startY = tile / GetTileColumns() * kTileSize;
        // Starts inside out, so that the first difference sets all four sides; maxX stays -1 if
        // there is none.
        Area area{m_nWidth, m_nHeight, -1, -1};
        for (int y = startY; y < std::min(startY + kTileSize, m_nHeight); ++y)
            for (int x = startX; x < std::min(startX + kTileSize, m_nWidth); ++x) {
                const float *a = Find(x, y), *b = other.Find(x, y);
                bool same = true;
                for (int k = 0; k < m_nChannels; ++k) same &= (a ? a[k] : 0) == (b ? b[k] : 0);
                if (same) continue;
                area = {std::min(area.minX, x), std::min(area.minY, y), std::max(area.maxX, x), std::max(area.maxY, y)};
            }
        if (area.maxX >= 0) areas.push_back(area);
    }
    return areas;
}
