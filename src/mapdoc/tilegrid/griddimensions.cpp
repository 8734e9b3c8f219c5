/*
 * Converts between flat numbers and positions for the cells, vertices and edges of a grid, and
 * finds which of them touch. Most queries check the number, turn it into x and y, step from there
 * and let the index functions turn whatever falls outside into -1. Remapping to another size
 * shifts by half the difference and clamps to the border. SetSize also passes the new counts to
 * the attached grid data, which assignment then asks to copy the contents.
 */
#include "mapdoc/tilegrid/griddimensions.h"

#include <set>

static constexpr GridPoint_t kAround[8] = {{1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}, {0, -1}, {1, -1}};

// --- Edges ----------------------------------------------------------------------------------------------
// A row of edges holds the left side and the bottom of each cell in turn, and then the right border. Above the last row
// of cells there are only their tops.

int CTileGridDimensions::GetEdgeIndex(const TileGridEdgeCoord_t& edge) const {
    const auto [x, y, side] = edge;
    // The column and the row beyond the last cell have one side each.
    if (side < 0 || side > 3 || x < 0 || x > m_nWidth || y < 0 || y > m_nHeight || (x == m_nWidth && side != 3) ||
        (y == m_nHeight && side != 0))
        return -1;
    // The right side of a cell is the left side of the next one, and its top is the bottom of the
    // one above, so an edge gets the same number from both cells. In a grid of 3 by 2, side 1 of
    // cell (0, 0) and side 3 of cell (1, 0) are both edge 2.
    const int column = x + (side == 1), row = y + (side == 2);
    const bool isHorizontal = side == 0 || side == 2;
    // The topmost row has no left sides, so its columns aren't doubled. In a grid of 3 by 2, the
    // top of cell (1, 1) is 7 * 2 + 1 = 15.
    return (2 * m_nWidth + 1) * row + (row == m_nHeight ? column : 2 * column + isHorizontal);
}

TileGridEdgeCoord_t CTileGridDimensions::GetEdgeCoords(int edge) const {
    // Nothing is checked here, so callers test the number with IsValidEdge first. In a grid of 3
    // by 2, edge 15 gives row 2 and place 1, the top of cell (1, 1).
    const int row = edge / (2 * m_nWidth + 1), place = edge % (2 * m_nWidth + 1);
    if (row == m_nHeight) return {place, m_nHeight - 1, 2};
    // No cell lies to the right of the last place in a row, so that edge is told as the right side
    // of the last cell.
    if (place == 2 * m_nWidth) return {m_nWidth - 1, row, 1};
    return {place / 2, row, place % 2 ? 0 : 3};
}

std::array<int, 2> CTileGridDimensions::GetEdgeCells(int edge) const {
    if (!IsValidEdge(edge)) return {-1, -1};
    const auto [x, y, side] = GetEdgeCoords(edge);
    constexpr GridPoint_t across[4] = {{0, -1}, {1, 0}, {0, 1}, {-1, 0}};
    // The cell that names the edge comes first. The one across it is -1 when the edge is on the
    // border.
    return {GetCellIndex(x, y), GetCellIndex(x + across[side].x, y + across[side].y)};
}

std::array<int, 2> CTileGridDimensions::GetEdgeVertices(int edge) const {
    if (!IsValidEdge(edge)) return {-1, -1};
    const auto [x, y, side] = GetEdgeCoords(edge);
    // The ends go from left to right, or from bottom to top.
    const int left = x + (side == 1), bottom = y + (side == 2);
    const bool isHorizontal = side == 0 || side == 2;
    return {GetVertexIndex(left, bottom), GetVertexIndex(left + isHorizontal, bottom + !isHorizontal)};
}

// --- Cells and vertices ---------------------------------------------------------------------------------

Vector2D CTileGridDimensions::GetCellCenter(int cell) const {
    // GetCellCoords divides by the width, which an empty grid has as 0.
    if (m_nWidth <= 0) return {};
    const auto [x, y] = GetCellCoords(cell);
    return {(float(x) + 0.5f) * m_vCellSize.x, (float(y) + 0.5f) * m_vCellSize.y};
}

Vector2D CTileGridDimensions::GetVertexPosition(int vertex) const {
    const auto [x, y] = GetVertexCoords(vertex);
    return {float(x) * m_vCellSize.x, float(y) * m_vCellSize.y};
}

std::array<int, 4> CTileGridDimensions::GetCellVertices(int cell) const {
    if (!IsValidCell(cell)) return {-1, -1, -1, -1};
    const auto [x, y] = GetCellCoords(cell);
    // A row has one vertex more than it has cells. In a grid of 3 by 2, cell 4 has the vertices 5,
    // 6, 10 and 9.
    const int first = GetVertexIndex(x, y), above = first + m_nWidth + 1;
    return {first, first + 1, above + 1, above};
}

std::array<int, 4> CTileGridDimensions::GetCellEdges(int cell) const {
    if (!IsValidCell(cell)) return {-1, -1, -1, -1};
    const auto [x, y] = GetCellCoords(cell);
    return {GetEdgeIndex({x, y, 0}), GetEdgeIndex({x, y, 1}), GetEdgeIndex({x, y, 2}), GetEdgeIndex({x, y, 3})};
}

std::array<int, 8> CTileGridDimensions::GetCellNeighbors(int cell) const {
    std::array<int, 8> neighbors;
    neighbors.fill(-1);
    if (!IsValidCell(cell)) return neighbors;
    const auto [x, y] = GetCellCoords(cell);
    for (size_t i = 0; i < 8; ++i) neighbors[i] = GetCellIndex(x + kAround[i].x, y + kAround[i].y);
    return neighbors;
}

std::array<int, 8> CTileGridDimensions::GetVertexNeighbors(int vertex) const {
    std::array<int, 8> neighbors;
    neighbors.fill(-1);
    if (!IsValidVertex(vertex)) return neighbors;
    const auto [x, y] = GetVertexCoords(vertex);
    for (size_t i = 0; i < 8; ++i) neighbors[i] = GetVertexIndex(x + kAround[i].x, y + kAround[i].y);
    return neighbors;
}

std::array<int, 4> CTileGridDimensions::GetVertexCells(int vertex) const {
    if (!IsValidVertex(vertex)) return {-1, -1, -1, -1};
    const auto [x, y] = GetVertexCoords(vertex);
    return {GetCellIndex(x, y), GetCellIndex(x - 1, y), GetCellIndex(x - 1, y - 1), GetCellIndex(x, y - 1)};
}

std::array<int, 4> CTileGridDimensions::GetVertexEdges(int vertex) const {
    if (!IsValidVertex(vertex)) return {-1, -1, -1, -1};
    const auto [x, y] = GetVertexCoords(vertex);
    // GetEdgeIndex takes the column and the row just beyond the cells too, which is how vertices
    // on the right and top borders find their edges. In a grid of 3 by 2, vertex 3 gets -1, 6, 5
    // and -1.
    return {GetEdgeIndex({x, y, 0}), GetEdgeIndex({x, y, 3}), GetEdgeIndex({x - 1, y, 0}), GetEdgeIndex({x, y - 1, 3})};
}

std::vector<int> CTileGridDimensions::GetCellsAroundVertices(std::span<const int> vertices) const {
    // The set drops cells that several vertices share and sorts the rest by number.
    std::set<int> cells;
    for (const int vertex : vertices)
        for (const int cell : GetVertexCells(vertex))
            if (cell >= 0) cells.insert(cell);
    return {cells.begin(), cells.end()};
}

// --- Another size ---------------------------------------------------------------------------------------

static GridPoint_t GetShift(const CTileGridDimensions& from, const CTileGridDimensions& to) {
    // The division rounds toward zero. From 3 to 6 columns the shift is 1, so one new column lies
    // on the left and two on the right.
    return {(to.GetWidth() - from.GetWidth()) / 2, (to.GetHeight() - from.GetHeight()) / 2};
}

int CTileGridDimensions::RemapCell(int cell, const CTileGridDimensions& from, const CTileGridDimensions& to) {
    if (!from.IsValidCell(cell) || to.GetCellCount() == 0) return -1;
    const auto [x, y] = from.GetCellCoords(cell);
    const auto [dx, dy] = GetShift(from, to);
    return to.GetCellIndex(std::clamp(x + dx, 0, to.m_nWidth - 1), std::clamp(y + dy, 0, to.m_nHeight - 1));
}

int CTileGridDimensions::RemapVertex(int vertex, const CTileGridDimensions& from, const CTileGridDimensions& to) {
    if (!from.IsValidVertex(vertex)) return -1;
    const auto [x, y] = from.GetVertexCoords(vertex);
    const auto [dx, dy] = GetShift(from, to);
    // Even a grid without cells has the vertex (0, 0), so this needs no check for an empty target
    // as the other two do.
    return to.GetVertexIndex(std::clamp(x + dx, 0, to.m_nWidth), std::clamp(y + dy, 0, to.m_nHeight));
}

int CTileGridDimensions::RemapEdge(int edge, const CTileGridDimensions& from, const CTileGridDimensions& to) {
    if (!from.IsValidEdge(edge) || to.GetCellCount() == 0) return -1;
    auto [x, y, side] = from.GetEdgeCoords(edge);
    const auto [dx, dy] = GetShift(from, to);
    // What lies beyond the border belongs to the border, which is the other side of its cells.
    const auto clampTo = [&side](int place, int count, int lowSide, int highSide) {
        // From 4 columns to 2 the shift is -1, so a left side in column 3 comes to 2, which is
        // past the end. It becomes the right side of column 1 and so lies on the border, where
        // clamping alone would leave it inside.
        if (place < 0 && side == highSide) side = lowSide;
        if (place >= count && side == lowSide) side = highSide;
        return std::clamp(place, 0, count - 1);
    };
    x = clampTo(x + dx, to.m_nWidth, 3, 1);
    y = clampTo(y + dy, to.m_nHeight, 0, 2);
    return to.GetEdgeIndex({x, y, side});
}

// --- Grid data ------------------------------------------------------------------------------------------

static void TellSize(IGridData& data, int cells, int vertices, int edges, int width, int height) {
    data.SetCellCount(cells);
    data.SetVertexCount(vertices);
    data.SetEdgeCount(edges);
    data.SetDimensions(width, height);
}

void CTileGridDimensions::ResizeGridData() {
    if (!m_pGridData) return;
    // This comes before the new counts, while the data still has its old size.
    m_pGridData->ClearInstances();
    TellSize(*m_pGridData, GetCellCount(), GetVertexCount(), GetEdgeCount(), m_nWidth, m_nHeight);
}

bool CTileGridDimensions::SetSize(int width, int height) {
    width = std::clamp(width, 0, MAX_SIZE);
    height = std::clamp(height, 0, MAX_SIZE);
    // Compared after clamping, so asking for more than MAX_SIZE again changes nothing.
    if (width == m_nWidth && height == m_nHeight) return false;
    m_nWidth = width;
    m_nHeight = height;
    ResizeGridData();
    return true;
}

void CTileGridDimensions::SetGridData(IGridData* data) {
    if (data == m_pGridData) return;
    // Data that is let go is told a size of zero. The check above keeps the same data from being
    // emptied when it is set again.
    if (m_pGridData) TellSize(*m_pGridData, 0, 0, 0, 0, 0);
    m_pGridData = data;
    if (data) TellSize(*data, GetCellCount(), GetVertexCount(), GetEdgeCount(), m_nWidth, m_nHeight);
}

CTileGridDimensions& CTileGridDimensions::operator=(const CTileGridDimensions& source) {
    // The size comes first, so that the grid's own data has the right counts before it copies.
    const bool isOtherSize = SetSize(source.m_nWidth, source.m_nHeight);
    m_vCellSize = source.m_vCellSize;
    if (m_pGridData && source.m_pGridData) m_pGridData->CopyGridDataFrom(source.m_pGridData, isOtherSize);
    return *this;
}
