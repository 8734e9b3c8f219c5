#pragma once
// Where the cells of a tile grid are, with the vertices at their corners and the edges along their sides.
//
// All are numbered from 0, row by row, from the grid's origin along X and then along Y. -1 stands for what would lie
// outside of the grid.
//
//     3 cells by 2:      vertices 8 … 11, edges 14 … 16
//                        cells    3 4 5,  edges  7 … 13 (sides and bottoms in turn)
//                        vertices 4 … 7
//                        cells    0 1 2,  edges  0 … 6
//                        vertices 0 … 3

#include "mathlib/vector.h"

#include <array>
#include <span>
#include <vector>

// What a grid keeps for its cells, vertices and edges.
class IGridData {
public:
    virtual void ClearInstances() = 0; // what was placed for it; it is about to change
    virtual void SetCellCount(int count) = 0;
    virtual void SetVertexCount(int count) = 0;
    virtual void SetEdgeCount(int count) = 0;
    virtual void SetDimensions(int width, int height) = 0; // for what lies in between
    virtual void CopyGridDataFrom(IGridData* source, bool isOtherSize) = 0;

protected:
    ~IGridData() = default;
};

struct GridPoint_t {
    int x, y;
    bool operator==(const GridPoint_t&) const = default;
};

// An edge as a side of a cell. The sides are 0 bottom, 1 right, 2 top, 3 left.
struct TileGridEdgeCoord_t {
    int x, y, side;
    bool operator==(const TileGridEdgeCoord_t&) const = default;
};

class CTileGridDimensions {
public:
    // A grid's width and height stay within this, whatever a file says.
    static constexpr int MAX_SIZE = 256;

    CTileGridDimensions() = default;
    CTileGridDimensions(int width, int height, const Vector2D& cellSize = {})
        : m_nWidth(width), m_nHeight(height), m_vCellSize(cellSize) {}
    CTileGridDimensions(const CTileGridDimensions&) = delete;
    // Copies the source's grid data as well, but stays with its own.
    CTileGridDimensions& operator=(const CTileGridDimensions& source);

    int GetWidth() const { return m_nWidth; }
    int GetHeight() const { return m_nHeight; }
    const Vector2D& GetCellSize() const { return m_vCellSize; }
    int GetCellCount() const { return m_nWidth * m_nHeight; }
    int GetVertexCount() const { return (m_nWidth + 1) * (m_nHeight + 1); }
    int GetEdgeCount() const { return (2 * m_nHeight + 1) * m_nWidth + m_nHeight; }

    bool IsValidCell(int cell) const { return cell >= 0 && cell < GetCellCount(); }
    bool IsValidVertex(int vertex) const { return vertex >= 0 && vertex < GetVertexCount(); }
    bool IsValidEdge(int edge) const { return edge >= 0 && edge < GetEdgeCount(); }
    GridPoint_t GetCellCoords(int cell) const { return {cell % m_nWidth, cell / m_nWidth}; }
    GridPoint_t GetVertexCoords(int vertex) const { return {vertex % (m_nWidth + 1), vertex / (m_nWidth + 1)}; }
    int GetCellIndex(int x, int y) const {
        return x >= 0 && x < m_nWidth && y >= 0 && y < m_nHeight ? y * m_nWidth + x : -1;
    }
    int GetVertexIndex(int x, int y) const {
        return x >= 0 && x <= m_nWidth && y >= 0 && y <= m_nHeight ? y * (m_nWidth + 1) + x : -1;
    }
    int GetEdgeIndex(const TileGridEdgeCoord_t& edge) const;
    TileGridEdgeCoord_t GetEdgeCoords(int edge) const; // as a side of a cell in the grid

    Vector2D GetCellCenter(int cell) const; // in the grid's own space
    Vector2D GetVertexPosition(int vertex) const;

    // Around a cell: by its sides from the bottom left corner on, and from the bottom side on.
    std::array<int, 4> GetCellVertices(int cell) const;
    std::array<int, 4> GetCellEdges(int cell) const;
    // All neighbours begin with the right one and go on around to the one below it on the right.
    std::array<int, 8> GetCellNeighbors(int cell) const;
    std::array<int, 8> GetVertexNeighbors(int vertex) const;
    std::array<int, 4> GetVertexCells(int vertex) const; // above right, above left, below left, below right
    std::array<int, 4> GetVertexEdges(int vertex) const; // right, up, left, down
    std::array<int, 2> GetEdgeCells(int edge) const;
    std::array<int, 2> GetEdgeVertices(int edge) const;
    std::vector<int> GetCellsAroundVertices(std::span<const int> vertices) const; // each once, in their order

    // Where something goes when the grid gets another size. What is there stays in the middle, and what doesn't fit any
    // more goes to the border.
    static int RemapCell(int cell, const CTileGridDimensions& from, const CTileGridDimensions& to);
    static int RemapVertex(int vertex, const CTileGridDimensions& from, const CTileGridDimensions& to);
    static int RemapEdge(int edge, const CTileGridDimensions& from, const CTileGridDimensions& to);

    bool SetSize(int width, int height); // false: it has that size
    void SetCellSize(const Vector2D& size) { m_vCellSize = size; }
    void ResizeGridData(); // as if the size had changed
    void SetGridData(IGridData* data);

private:
    int m_nWidth = 0, m_nHeight = 0;
    Vector2D m_vCellSize{};
    IGridData* m_pGridData = nullptr;
};
