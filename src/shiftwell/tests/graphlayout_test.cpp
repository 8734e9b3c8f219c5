/*
 * Checks the two steps that lay out a reference graph: FindGraphLevels gives each node a column,
 * and PlaceGraph turns these columns into positions. An edge leads from the file that refers to
 * the one it needs. References get positive columns to the right of the chosen files, and
 * referrers get negative ones to the left.
 */
#include "shiftwell/referencegraph/graphlayout.h"

#include <gtest/gtest.h>

namespace {

TEST(GraphLayout, ColumnIsTheLongestWay) {
    struct Case {
        const char* what;
        std::vector<GraphEdge_t> edges;
        std::vector<int> chosen, levels;
    };
    const Case cases[] = {
        {"alone", {}, {0}, {0}},
        {"both sides", {{0, 1}, {1, 2}, {3, 0}, {4, 3}}, {0}, {0, 1, 2, -1, -2}},
        {"a short cut", {{0, 1}, {1, 2}, {0, 2}}, {0}, {0, 1, 2}},
        {"who refers to a far one stands left", {{0, 1}, {1, 2}, {3, 2}}, {0}, {0, 1, 2, -1}},
        {"a chosen one that another chosen one needs", {{0, 1}}, {1, 0}, {0, 1}},
        {"a circle through the middle", {{0, 1}, {1, 0}, {2, 0}}, {0}, {0, 1, -1}},
        {"a circle on the left", {{1, 0}, {2, 1}, {1, 2}}, {0}, {0, -1, -2}},
    };
    for (const Case& c : cases) EXPECT_EQ(FindGraphLevels(int(c.levels.size()), c.edges, c.chosen), c.levels) << c.what;
}

// Walking every way through it would take years.
TEST(GraphLayout, DiamondsAndSharedFilesAreInstant) {
    // Both nodes of each layer point to both of the next: 0 and 1 to 2 and 3, and so on. The ways
    // double with each layer, while the edges grow by only four.
    std::vector<GraphEdge_t> edges;
    const int depth = 10'000;
    for (int i = 0; i < 2 * depth; i += 2)
        for (int to : {2, 3}) edges.insert(edges.end(), {{i, i + to}, {i + 1, i + to}});
    const std::vector<int> levels = FindGraphLevels(2 * depth + 2, edges, std::vector{0, 1});
    EXPECT_EQ(levels.back(), depth);
    const std::vector<int> chosen{0, 1};
    EXPECT_EQ(PlaceGraph(levels, edges, chosen, {}).back().x, depth * GraphSpacing_t().columnWidth);
}

TEST(GraphLayout, BoxesStandBesideTheirReferrerAndNeverOnEachOther) {
    const std::vector<GraphEdge_t> edges{{0, 2}, {0, 3}, {1, 4}, {5, 1}};
    const std::vector<int> chosen{0, 1}, levels = FindGraphLevels(6, edges, chosen);
    const GraphSpacing_t spacing{.rowHeight = 48, .leftRowHeight = 36, .middleTop = 48, .top = 96};
    std::vector<std::pair<int, int>> places;
    for (const GraphPosition_t& place : PlaceGraph(levels, edges, chosen, spacing))
        places.emplace_back(place.x, place.y);
    // The chosen ones stand in the middle from middleTop on, 48 apart. The three references start
    // at top: 96, 144, 192.
    EXPECT_EQ(places,
              (std::vector<std::pair<int, int>>{{0, 48}, {0, 96}, {550, 96}, {550, 144}, {550, 192}, {-550, 96}}));
}

} // namespace
