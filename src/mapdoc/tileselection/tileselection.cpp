/*
 * Decides which tile items exist and carries changes of the selection over to the grids, which
 * keep a mark for each cell and object, before listeners hear of them.
 */
#include "mapdoc/tileselection/tileselection.h"

#include "mapdoc/mapdoc.h"

bool TileItem_t::Exists() const {
    const CMapTrelTileGrid* tiles = GetGrid();
    // A grid that is still found but belongs to no document counts as gone.
    if (!tiles || !tiles->GetMapDoc() || index < 0) return false;
    return isObject ? tiles->GetObjectTiles(index) != nullptr : index < tiles->GetGridWidth() * tiles->GetGridHeight();
}

CUtlString CTileSelectionSet::GetDescription() const {
    const int count = int(GetItems().size());
    return count == 1 ? CUtlString("1 tile") : CUtlString::CreateFormatted("%d tiles", count);
}

void CTileSelectionSet::OnItemsChanged(std::span<const TileItem_t> added, std::span<const TileItem_t> removed) {
    const auto mark = [](std::span<const TileItem_t> items, int state) {
        for (const TileItem_t& item : items)
            if (item.Exists())
                item.isObject ? item.GetGrid()->SetObjectSelectionState(item.index, state)
                              : item.GetGrid()->SetCellSelectionState(item.index, state);
    };
    // In this order an item in both lists would end up marked.
    mark(removed, 0);
    mark(added, 1);
    m_Document.FireEvent(kTileSelectionChanged, this);
}
