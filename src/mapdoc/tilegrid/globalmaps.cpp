/*
 * Collects the opacity and flow images of the tile grids and hands them out as images for the
 * whole map. Each merge checks the size, compares the new values one by one with the stored ones
 * if there are equally many, and stores the result. All three images share one width and height,
 * so grids should merge theirs at the same size.
 */
#include "mapdoc/tilegrid/globalmaps.h"

#include "mapdoc/gamedata/gameconfig.h"

CLASS(CMapGlobalTileGridMaps, CMapNode)

bool CMapGlobalTileGridMaps::SetSize(int width, int height, size_t valueCount, int valuesPerPlace) {
    // The signs are checked first, because a negative size would turn into a huge one in size_t.
    // An image of 4 by 4 needs 16 opacities or 48 flow values.
    if (width < 0 || height < 0 || valueCount != size_t(width) * size_t(height) * size_t(valuesPerPlace)) return false;
    m_nWidth = width;
    m_nHeight = height;
    return true;
}

void CMapGlobalTileGridMaps::MergeOpacity(int width, int height, std::span<const uint8_t> values) {
    if (!SetSize(width, height, values.size(), 1)) return;
    std::vector<uint8_t> merged(values.begin(), values.end());
    if (size_t(m_Opacities.Count()) == merged.size())
        for (size_t i = 0; i < merged.size(); ++i) merged[i] = std::min(merged[i], m_Opacities[int(i)]);
    m_Opacities.CopyArray(merged);
}

void CMapGlobalTileGridMaps::MergeFlow(CDmMemberArray<uint8_t>& stored, int width, int height,
                                       std::span<const uint8_t> values) {
    if (!SetSize(width, height, values.size(), 3)) return;
    std::vector<uint8_t> merged(values.begin(), values.end());
    if (size_t(stored.Count()) == merged.size())
        for (size_t i = 0; i < merged.size(); ++i) {
            const uint8_t old = stored[int(i)];
            const bool isStrength = i % 3 == 2;
            // X and Y are each judged by their distance from 128: 90 beats 150, as 38 is more than
            // 22. Equal values keep the old one.
            const bool wins = isStrength ? merged[i] > old : std::abs(merged[i] - 128) > std::abs(old - 128);
            if (!wins) merged[i] = old;
        }
    stored.CopyArray(merged);
}
void CMapGlobalTileGridMaps::MergeFlowMap(int width, int height, std::span<const uint8_t> values) {
    MergeFlow(m_Flow, width, height, values);
}
void CMapGlobalTileGridMaps::MergeFogFlowMap(int width, int height, std::span<const uint8_t> values) {
    MergeFlow(m_FogFlow, width, height, values);
}

std::optional<GlobalMapImages_t> CMapGlobalTileGridMaps::GetGlobalMapImages() const {
    constexpr uint32_t kGames = 1 << 2 | 1 << 6 | 1 << 7;
    constexpr int64_t kMaxPlaces = 1 << 26;
    // Multiplied in 64 bits, so that large sizes can't overflow before they are compared with the
    // limit.
    const int64_t places = int64_t(m_nWidth) * m_nHeight;
    if (m_nWidth <= 0 || m_nHeight <= 0 || places > kMaxPlaces || !GetEditorGameConfig().IsFeatureAvailable(kGames))
        return {};
    // Files may hold less than their size says: the rest is 0.
    const auto expand = [&](std::span<const uint8_t> values) {
        std::vector<uint8_t> expanded(size_t(places) * 4);
        // Three bytes per place become four, the last of which stays 0. Value 5, the strength of
        // the second place, goes to byte 6.
        for (size_t i = 0; i < std::min(values.size(), size_t(places) * 3); ++i)
            expanded[i / 3 * 4 + i % 3] = values[i];
        return expanded;
    };
    GlobalMapImages_t result{
        m_nWidth, m_nHeight, {m_Opacities.begin(), m_Opacities.end()}, expand(m_Flow), expand(m_FogFlow)};
    result.opacity.resize(size_t(places));
    return result;
}
