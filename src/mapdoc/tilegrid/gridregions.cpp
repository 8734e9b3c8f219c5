/*
 * Two searches group the places of a grid by flood fill, one over vertices with water and one over
 * cells with ids, and both run on the same breadth-first helper. The `joins` callback does two
 * jobs: it tests a neighbour and marks it as used, so a place enters a group once and the fill
 * comes to an end. Starting places are tried in ascending order, which also orders the groups.
 */
#include "mapdoc/tilegrid/gridregions.h"

// Everything that is connected with `first`, nearest first. `joins` decides about a neighbour once for each way to it.
template <class Neighbors, class Joins>
static std::vector<int> Fill(int first, const Neighbors& neighbors, const Joins& joins) {
    std::vector<int> found{first};
    // The list is also the queue and grows while it is read, so it is walked by index, which
    // outlives a reallocation.
    for (size_t i = 0; i < found.size(); ++i)
        for (const int neighbor : neighbors(found[i]))
            if (neighbor >= 0 && joins(found[i], neighbor)) found.push_back(neighbor);
    return found;
}

std::vector<std::vector<int>> FindWaterBodies(const TileGridLayer_t& layer) {
    const CTileGridDimensions grid = layer.GetGrid();
    std::vector<std::vector<int>> bodies;
    std::vector<bool> isTaken(layer.vertices.size());
    for (size_t vertex = 0; vertex < layer.vertices.size(); ++vertex) {
        if (!layer.vertices[vertex].hasWater || isTaken[vertex]) continue;
        // `Fill` doesn't test its start, so it is marked here, or a neighbour would add it again.
        isTaken[vertex] = true;
        const std::vector<int> body = Fill(
            int(vertex),
            [&](int from) { return grid.GetVertexNeighbors(from); },
            [&](int from, int to) {
                const bool joins = !isTaken[size_t(to)] && layer.vertices[size_t(to)] == layer.vertices[size_t(from)];
                if (joins) isTaken[size_t(to)] = true;
                return joins;
            });
        bodies.push_back(grid.GetCellsAroundVertices(body));
    }
    return bodies;
}

std::vector<GridFadeGroup_t> FindFadeGroups(const CTileGridDimensions& grid, std::span<const std::vector<int>> ids) {
    std::vector<GridFadeGroup_t> groups;
    std::vector<std::vector<int>> left(ids.begin(), ids.end()); // those that are in no group yet
    // Removes repeated ids too, so {3, 3} in a cell starts one group. In a row of three cells with
    // {1, 2}, {1}, {2}, id 1 gives cells 0 and 1, while id 2 gives two groups, since cell 1 lacks
    // it.
    const auto take = [&](int cell, int id) { return std::erase(left[size_t(cell)], id) > 0; };
    for (int cell = 0; cell < int(ids.size()); ++cell)
        for (const int id : ids[size_t(cell)]) {
            if (!take(cell, id)) continue;
            groups.push_back({id,
                              Fill(
                                  cell,
                                  [&](int from) { return grid.GetCellNeighbors(from); },
                                  [&](int, int to) { return take(to, id); })});
        }
    return groups;
}
