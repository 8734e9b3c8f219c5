#pragma once
// What the user has selected of the tile grid: cells, and the objects that stand on it.

#include "mapdoc/selectionset.h"
#include "mapdoc/tilegrid/treltilegrid.h"

struct TileItem_t {
    DmElementHandle_t grid{};
    bool isObject = false;
    int index = -1; // of the cell, or of the object's point

    CMapTrelTileGrid* GetGrid() const { return g_pDataModel->GetElement<CMapTrelTileGrid>(grid); } // null: it is gone
    bool Exists() const;
    bool operator==(const TileItem_t&) const = default;
};
template <> struct std::hash<TileItem_t> {
    size_t operator()(const TileItem_t& item) const {
        return std::hash<DmElementHandle_t>()(item.grid) + size_t(item.index) * 2 + item.isObject;
    }
};

inline constexpr ToolEventID kTileSelectionChanged("EventTileSelectionChange_t"); // the CTileSelectionSet

class CTileSelectionSet final : public CSelectionSet<TileItem_t> {
public:
    explicit CTileSelectionSet(const CMapDoc& document) : m_Document(document) {} // which must live longer

    CUtlString GetDescription() const;

private:
    bool CanSelectItem(const TileItem_t& item) const override { return item.Exists(); }
    void OnItemsChanged(std::span<const TileItem_t> added, std::span<const TileItem_t> removed) override;
    const CMapDoc& m_Document;
};
