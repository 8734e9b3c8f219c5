#pragma once
// What the tile grids of a map say about fog, flow and grass, as images for the whole map. Grids merge theirs into it
// when the map is built.

#include "mapdoc/buildrecords.h"
#include "mapdoc/mapnode.h"

class CMapGlobalTileGridMaps : public CMapNode {
public:
    FIELDS(CMapGlobalTileGridMaps)
    FIELD(CDmMemberVar<int>, m_nWidth, 0, .key = "width")
    FIELD(CDmMemberVar<int>, m_nHeight, 0, .key = "height")
    FIELD(CDmMemberArray<uint8_t>, m_Opacities, {}, .key = "opacityValues")
    FIELD(CDmMemberArray<uint8_t>, m_Flow, {}, .key = "flowMapValues") // X, Y, strength; 128 is no flow
    FIELD(CDmMemberArray<uint8_t>, m_FogFlow, {}, .key = "fogFlowMapValues")
    END_FIELDS

    // Row by row. Images of another size than before take the place of all that was there.
    void MergeOpacity(int width, int height, std::span<const uint8_t> values); // the lower ones win
    void MergeFlowMap(int width, int height, std::span<const uint8_t> values); // the stronger ones win
    void MergeFogFlowMap(int width, int height, std::span<const uint8_t> values);

    // Nothing when the map has no such images, or the game doesn't use them.
    std::optional<GlobalMapImages_t> GetGlobalMapImages() const override;

private:
    bool SetSize(int width, int height, size_t valueCount, int valuesPerPlace);
    void MergeFlow(CDmMemberArray<uint8_t>& stored, int width, int height, std::span<const uint8_t> values);
};
