/*
 * Gives each box a column, then a row. FindGraphLevels() sorts the boxes that can be reached by a
 * depth-first search and hands distances on in that order, first to the right and then to the
 * left. PlaceGraph() takes these levels and walks the same edges again to stack the boxes of each
 * column. Box numbers are used as indices without a check, so edges and chosen boxes must lie
 * below the box count. The searches keep their own stacks, so long chains of files don't deepen
 * the call stack.
 */
#include "shiftwell/referencegraph/graphlayout.h"

#include <algorithm>
#include <map>
#include <ranges>

namespace {

using Neighbours = std::vector<std::vector<int>>; // of each box

// The two member pointers set the direction: from/to lists what a box refers to, to/from who
// refers to it.
Neighbours FindNeighbours(size_t boxCount, std::span<const GraphEdge_t> edges, int GraphEdge_t::*box,
                          int GraphEdge_t::*neighbour) {
    Neighbours neighbours(boxCount);
    for (const GraphEdge_t& edge : edges) neighbours[edge.*box].push_back(edge.*neighbour);
    return neighbours;
}

// All boxes that can be reached, each before its neighbours. Only a way that closes a circle leads back.
std::vector<int> SortFrom(std::span<const int> starts, const Neighbours& neighbours) {
    // Stands for one call of a recursive search: the box, and which of its neighbours is next.
    struct Step {
        int box;
        size_t next = 0;
    };
    std::vector<int> finished;
    std::vector<bool> visited(neighbours.size());
    for (int start : starts) {
        if (visited[start]) continue;
        visited[start] = true;
        std::vector<Step> path{{start}};
        while (!path.empty()) {
            Step& step = path.back();
            // A box is finished after all that it leads to, so the reversed list has it in front.
            // With 0-1, 0-2 and 1-2, the boxes finish as 2, 1, 0 and the result is 0, 1, 2.
            if (step.next == neighbours[step.box].size()) {
                finished.push_back(step.box);
                path.pop_back();
            } else if (const int box = neighbours[step.box][step.next++]; !visited[box]) {
                // `step` must not be used after the push below, which may move the elements of the
                // path.
                visited[box] = true;
                path.push_back({box});
            }
        }
    }
    std::ranges::reverse(finished);
    return finished;
}

// The length of the longest way to each box, or -1.
std::vector<int> FindDistances(std::span<const int> starts, const Neighbours& neighbours) {
    // With edges 0-1, 0-2 and 1-2, box 2 first gets 1 from box 0 and then 2 from box 1. Edges that
    // lead back in the order are skipped, else a circle would raise its own boxes. A start that
    // another start leads to moves out from 0 as well.
    const std::vector<int> order = SortFrom(starts, neighbours);
    std::vector<int> place(neighbours.size(), -1), distances(neighbours.size(), -1);
    for (size_t i = 0; i < order.size(); ++i) place[order[i]] = int(i);
    for (int start : starts) distances[start] = 0;
    for (int box : order)
        for (int neighbour : neighbours[box])
            if (place[neighbour] > place[box])
                distances[neighbour] = std::max(distances[neighbour], distances[box] + 1);
    return distances;
}

} // namespace

std::vector<int> FindGraphLevels(int boxCount, std::span<const GraphEdge_t> edges, std::span<const int> chosen) {
    std::vector<int> levels =
        FindDistances(chosen, FindNeighbours(boxCount, edges, &GraphEdge_t::from, &GraphEdge_t::to));
    std::vector<int> right;
    for (int box = 0; box < boxCount; ++box)
        if (levels[box] >= 0) right.push_back(box);

    // The second search starts from all boxes on the right, each at distance 0. So a file that
    // refers only to a box in column 3 still stands in column -1. Boxes on the right are struck
    // from the lists so that they can't be given a distance here.
    Neighbours referrers = FindNeighbours(boxCount, edges, &GraphEdge_t::to, &GraphEdge_t::from);
    for (std::vector<int>& boxes : referrers) std::erase_if(boxes, [&](int box) { return levels[box] >= 0; });
    const std::vector<int> distances = FindDistances(right, referrers);
    // What neither search has reached goes to the middle.
    for (int box = 0; box < boxCount; ++box)
        if (levels[box] < 0) levels[box] = distances[box] < 0 ? 0 : -distances[box];
    return levels;
}

std::vector<GraphPosition_t> PlaceGraph(std::span<const int> levels, std::span<const GraphEdge_t> edges,
                                        std::span<const int> chosen, const GraphSpacing_t& spacing) {
    const Neighbours right = FindNeighbours(levels.size(), edges, &GraphEdge_t::from, &GraphEdge_t::to);
    const Neighbours left = FindNeighbours(levels.size(), edges, &GraphEdge_t::to, &GraphEdge_t::from);
    std::vector<GraphPosition_t> positions(levels.size());
    std::vector<bool> placed(levels.size());
    std::map<int, int> nextRow; // by column

    struct Step {
        int box, beside;
    };
    // Boxes still to be placed, with the height of the one that led there. A box may be in it
    // several times; the first one taken counts.
    std::vector<Step> open;
    const auto placeFrom = [&](int start) {
        open.push_back({start, 0});
        while (!open.empty()) {
            const auto [box, beside] = open.back();
            open.pop_back();
            if (placed[box]) continue;
            placed[box] = true;
            const int level = levels[box];
            // A column gets its starting height when its first box arrives. With the default
            // spacing, a box at 60 that refers to two others puts them at 60 and 120 in the next
            // column.
            int& next = nextRow.try_emplace(level, level == 0 ? spacing.middleTop : spacing.top).first->second;
            const int y = std::max(next, beside);
            next = y + (level < 0 ? spacing.leftRowHeight : spacing.rowHeight);
            positions[box] = {level * spacing.columnWidth, y};
            // The last one is taken first. To the left only those follow that stand there, else a file that many share
            // would pull them out of their place beside their own referrer.
            for (int other : std::views::reverse(right[box])) open.push_back({other, y});
            for (int other : std::views::reverse(left[box]))
                if (levels[other] < 0) open.push_back({other, y});
        }
    };
    for (int box : chosen) placeFrom(box);
    // Picks up boxes that no chosen one leads to; those already placed are skipped.
    for (int box = 0; box < int(levels.size()); ++box) placeFrom(box);
    return positions;
}
