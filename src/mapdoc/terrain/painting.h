#pragma once
// Values that a user paints: a grid of tiles, which copies share until one of them changes. So undo keeps a whole
// painting for the price of what a stroke has touched.

#include "mathlib/aabb.h"

#include <algorithm>
#include <memory>
#include <span>
#include <vector>

class CTerrainPainting {
public:
    static constexpr int kTileSize = 64; // samples along each side

    // All values become 0, unless it is of that form already.
    void SetForm(int width, int height, int channels);
    int GetWidth() const { return m_nWidth; }
    int GetHeight() const { return m_nHeight; }
    int GetChannels() const { return m_nChannels; }
    bool IsBlank() const { return std::ranges::count(m_Tiles, nullptr) == GetTileCount(); } // all are 0
    size_t GetValueCount() const { return size_t(m_nWidth) * m_nHeight * m_nChannels; }

    // Row by row, all channels of a sample side by side.
    std::vector<float> GetValues() const;
    void SetValues(std::span<const float> values); // exactly as many as there are
    void SetSample(int x, int y, std::span<const float> values);

    // The samples that are not the same in the other painting, which is of the same form: one area for each tile.
    struct Area {
        int minX, minY, maxX, maxY; // all of them belong to it
    };
    std::vector<Area> FindChanges(const CTerrainPainting& other) const;
    void CopyArea(const Area& area, std::span<float> values) const; // to their places among all values
    int GetTileCount() const { return int(m_Tiles.size()); }

private:
    using Tile = std::vector<float>;
    int GetTileColumns() const { return (m_nWidth + kTileSize - 1) / kTileSize; }
    int FindTile(int x, int y) const { return y / kTileSize * GetTileColumns() + x / kTileSize; }
    size_t FindPlace(int x, int y) const { return (size_t(y % kTileSize) * kTileSize + x % kTileSize) * m_nChannels; }
    const float* Find(int x, int y) const; // null: all are 0

    int m_nWidth = 0, m_nHeight = 0, m_nChannels = 1;
    std::vector<std::shared_ptr<const Tile>> m_Tiles; // null: all are 0
};
