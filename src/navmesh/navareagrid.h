#pragma once
// Tells which areas lie where, for each hull. The outer cells reach on without end.

#include "mathlib/vector.h"
#include "morv0/vector.h"

#include <cfloat>
#include <cstdint>
#include <unordered_map>

class CNavArea;

class CNavAreaGrid {
public:
    static constexpr float CELL_SIZE = 300;
    static constexpr int MAX_CELLS = 1024; // along each side

    void Clear() { *this = {}; }
    // Empties the grid, and places it below these points.
    void SetExtents(const Vector& mins, const Vector& maxs);
    void SetHullCount(int count); // never less than before

    void AddArea(CNavArea& area); // to all cells that its polygon overlaps
    void RemoveArea(CNavArea& area);

    int GetHullCount() const { return m_hullCells.Count(); }
    int GetWidth() const { return m_width; }
    int GetHeight() const { return m_height; }
    const CUtlVector<CNavArea*>& GetCell(int hull, int x, int y) const;
    // How many cells AddArea looks at.
    int64_t CountCells(const CNavArea& area) const;

private:
    using Cells = std::unordered_map<int, CUtlVector<CNavArea*>>; // only those with areas

    bool HasExtents() const { return m_width > 0; }
    int CellIndex(int x, int y) const { return y * m_width + x; }

    CUtlVector<Cells> m_hullCells;
    int m_width = 0, m_height = 0;
    Vector2D m_min;
};
