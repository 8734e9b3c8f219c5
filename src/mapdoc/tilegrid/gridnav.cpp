/*
 * Keeps a raster of bytes together with its size, and a map node that carries a copy of it.
 * SetDimensions fixes the number of squares, which SetCells then has to match exactly. SetCells
 * and CopyFrom change the raster silently, while SetDimensions tells the owner's document of a new
 * size and Restore, at an unchanged size, of the part that differs.
 */
#include "mapdoc/tilegrid/gridnav.h"

#include "mapdoc/mapdoc.h"

CLASS(CMapTrelGridnavMarkup, CMapNode, .label = "Grid Nav Markup")

static void TellDocument(const CMapNode* owner, const ToolEventID& event, const void* data) {
    if (const CMapDoc* document = owner ? owner->GetMapDoc() : nullptr) document->FireEvent(event, data);
}

void CTrelGridNavData::Init(CMapNode* owner, float cellSize) {
    m_pOwner = owner;
    m_flCellSize = cellSize;
}

void CTrelGridNavData::SetDimensions(int width, int height) {
    if (width == m_nWidth && height == m_nHeight) return;
    m_nWidth = std::max(width, 0);
    m_nHeight = std::max(height, 0);
    m_Cells.assign(size_t(m_nWidth) * size_t(m_nHeight), 0);
    TellDocument(m_pOwner, kGridNavDimensionsChanged, m_pOwner);
}

bool CTrelGridNavData::SetCells(std::span<const uint8_t> cells) {
    if (cells.size() != m_Cells.size()) return false;
    std::ranges::copy(cells, m_Cells.begin());
    return true;
}

// The owner isn't copied, so events go on to the document of the raster's own owner.
void CTrelGridNavData::CopyFrom(const CTrelGridNavData& other) {
    m_flCellSize = other.m_flCellSize;
    m_nWidth = other.m_nWidth;
    m_nHeight = other.m_nHeight;
    m_Cells = other.m_Cells;
}

void CTrelGridNavData::Restore(const CTrelGridNavData& state) {
    if (state.m_nWidth != m_nWidth || state.m_nHeight != m_nHeight) {
        m_nWidth = state.m_nWidth;
        m_nHeight = state.m_nHeight;
        m_Cells = state.m_Cells;
        return;
    }
    // The bounds start inside out, so the first square that differs sets both ends, and without
    // any they still say none. With a width of 4, squares 5 and 8 give (0, 1) to (1, 2).
    EventGridNavMarkupDataChanged_t change{INT_MAX, INT_MAX, INT_MIN, INT_MIN};
    for (size_t i = 0; i < m_Cells.size(); ++i) {
        if (m_Cells[i] == state.m_Cells[i]) continue;
        m_Cells[i] = state.m_Cells[i];
        const int x = int(i) % m_nWidth, y = int(i) / m_nWidth;
        change = {
            std::min(change.minX, x), std::min(change.minY, y), std::max(change.maxX, x), std::max(change.maxY, y)};
    }
    TellDocument(m_pOwner, kGridNavDataChanged, &change);
}

void CMapTrelGridnavMarkup::SetGridNavData(const CTrelGridNavData& data) {
    MarkModified();
    m_Data.CopyFrom(data);
}

void CMapTrelGridnavMarkup::CopyFrom(const CMapNode& source, uint32_t flags) {
    CMapNode::CopyFrom(source, flags);
    if (const auto* markup = dynamic_cast<const CMapTrelGridnavMarkup*>(&source)) m_Data.CopyFrom(markup->m_Data);
}
