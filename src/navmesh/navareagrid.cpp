/*
 * Sorts areas into square cells, separately for each hull, so that those near a point can be found
 * without going through all. SetExtents fixes origin and size and must come before the areas,
 * because it empties the grid. AddArea notes the range of cells in the area itself, and RemoveArea
 * relies on that note rather than on the bounds.
 */
#include "navmesh/navareagrid.h"

#include "mathlib/clamp.h"
#include "morv0/logging.h"
#include "navmesh/navarea.h"

// Positions from files may be anything, and only what fits an int can be turned into one.
static int CellAt(float position, float start, int count) {
    // Clamped while still a float. With a start of 0, position 650 gives 2.17 and so cell 2.
    return int(ClampFloat((position - start) / CNavAreaGrid::CELL_SIZE, 0, float(count - 1)));
}

void CNavAreaGrid::SetExtents(const Vector& mins, const Vector& maxs) {
    Clear();
    // Bounds that are inside out or NaN leave a width of 0, which HasExtents takes as no grid.
    if (!(mins.x <= maxs.x && mins.y <= maxs.y)) return; // there are no areas
    m_min = {mins.x, mins.y};
    m_width = CellAt(maxs.x, mins.x, MAX_CELLS) + 1;
    m_height = CellAt(maxs.y, mins.y, MAX_CELLS) + 1;
}

void CNavAreaGrid::SetHullCount(int count) {
    if (count > m_hullCells.Count()) m_hullCells.resize(count);
}

static CNavArea::CellRange FindCells(const CNavArea& area, const Vector2D& start, int width, int height) {
    return {CellAt(area.m_mins.x, start.x, width),
            CellAt(area.m_mins.y, start.y, height),
            CellAt(area.m_maxs.x, start.x, width),
            CellAt(area.m_maxs.y, start.y, height)};
}

int64_t CNavAreaGrid::CountCells(const CNavArea& area) const {
    const CNavArea::CellRange cells = FindCells(area, m_min, m_width, m_height);
    // An area without a polygon has its bounds inside out.
    return int64_t(std::max(cells.maxX - cells.minX + 1, 0)) * std::max(cells.maxY - cells.minY + 1, 0);
}

void CNavAreaGrid::AddArea(CNavArea& area) {
    if (!HasExtents()) {
        Warning("CNavMesh::AddNavArea - Adding nav area to mesh with no grid extents defined.");
        // Makes a single cell that reaches on in all directions. It must come before SetHullCount,
        // as it clears the hulls.
        SetExtents({}, {});
    }
    SetHullCount(area.m_hullIndex + 1);
    area.m_cells = FindCells(area, m_min, m_width, m_height);
    for (int y = area.m_cells.minY; y <= area.m_cells.maxY; ++y) {
        for (int x = area.m_cells.minX; x <= area.m_cells.maxX; ++x) {
            Vector2D mins = m_min + Vector2D{float(x), float(y)} * CELL_SIZE;
            Vector2D maxs = mins + Vector2D{CELL_SIZE, CELL_SIZE};
            // Positions outside were clamped into the outer cells, so these must also overlap what
            // lies out there.
            if (x == 0) mins.x = -FLT_MAX;
            if (y == 0) mins.y = -FLT_MAX;
            if (x == m_width - 1) maxs.x = FLT_MAX;
            if (y == m_height - 1) maxs.y = FLT_MAX;
            if (area.OverlapsRectXY(mins, maxs)) m_hullCells[area.m_hullIndex][CellIndex(x, y)].push_back(&area);
        }
    }
}

void CNavAreaGrid::RemoveArea(CNavArea& area) {
    // The hull must still be the one the area was added with, or its entries stay behind.
    if (area.m_hullIndex >= m_hullCells.Count()) return;
    Cells& cells = m_hullCells[area.m_hullIndex];
    for (int y = area.m_cells.minY; y <= area.m_cells.maxY; ++y)
        for (int x = area.m_cells.minX; x <= area.m_cells.maxX; ++x)
            if (const auto cell = cells.find(CellIndex(x, y)); cell != cells.end()) cell->second.FindAndRemove(&area);
    // The default range is empty, so removing the area again does nothing.
    area.m_cells = {};
}

const CUtlVector<CNavArea*>& CNavAreaGrid::GetCell(int hull, int x, int y) const {
    static const CUtlVector<CNavArea*> none;
    // An x out of range would hit another row: at a width of 10, (10, 0) has the key of (0, 1). A
    // y out of range just finds no cell.
    if (!m_hullCells.IsValidIndex(hull) || x < 0 || x >= m_width) return none;
    const auto cell = m_hullCells[hull].find(CellIndex(x, y));
    return cell == m_hullCells[hull].end() ? none : cell->second;
}
