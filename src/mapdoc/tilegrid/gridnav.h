#pragma once
// Where units of the game can walk: a byte of flags for each square of a raster.

#include "mapdoc/events.h"
#include "mapdoc/mapnode.h"

class CTrelGridNavData {
public:
    void Init(CMapNode* owner, float cellSize); // whose document hears of changes

    int GetWidth() const { return m_nWidth; }
    int GetHeight() const { return m_nHeight; }
    float GetCellSize() const { return m_flCellSize; }
    std::span<const uint8_t> GetCells() const { return m_Cells; } // row by row

    void SetDimensions(int width, int height);     // another size clears it
    bool SetCells(std::span<const uint8_t> cells); // false: that isn't one for each square
    void CopyFrom(const CTrelGridNavData& other);  // with its size
    // Takes what undo has kept, and tells which part of the raster that changes.
    void Restore(const CTrelGridNavData& state);

private:
    CMapNode* m_pOwner = nullptr;
    float m_flCellSize = 0;
    int m_nWidth = 0, m_nHeight = 0;
    std::vector<uint8_t> m_Cells;
};

// Brings a raster into the map that is built.
class CMapTrelGridnavMarkup : public CMapNode {
public:
    FIELDS(CMapTrelGridnavMarkup)
    END_FIELDS

    const CTrelGridNavData& GetGridNavData() const { return m_Data; }
    void SetGridNavData(const CTrelGridNavData& data);
    void CopyFrom(const CMapNode& source, uint32_t flags) override;

private:
    CTrelGridNavData m_Data;
};

inline constexpr ToolEventID kGridNavDimensionsChanged("EventGridNavMarkupDimensionsChanged_t"); // the CMapNode
struct EventGridNavMarkupDataChanged_t { // the squares from the one to the other; when min is larger, none
    int minX, minY, maxX, maxY;
};
inline constexpr ToolEventID kGridNavDataChanged("EventGridNavMarkupDataChanged_t");
