#pragma once
// Where the boxes of a reference graph go: the chosen assets in the middle column, what they refer to in columns to the
// right, and who refers to them to the left. A box stands as far out as the longest way to it; one that can be reached
// on both sides stands on the right. Files may refer to each other in circles.

#include <span>
#include <vector>

// Boxes are numbered from 0. The referring one comes first.
struct GraphEdge_t {
    int from, to;
};

// The distances are those from box to box, in pixels.
struct GraphSpacing_t {
    int columnWidth = 550;
    int rowHeight = 60;
    int leftRowHeight = 60; // in the columns of the referring files
    int middleTop = 60;     // where the first of the chosen ones stands
    int top = 60;           // and the first of every other column
};

// The column of each box: 0 for the middle, negative to the left of it.
std::vector<int> FindGraphLevels(int boxCount, std::span<const GraphEdge_t> edges, std::span<const int> chosen);

struct GraphPosition_t {
    int x = 0, y = 0;
};
// A box stands beside the one from which it is reached, or as close below as there is room.
std::vector<GraphPosition_t> PlaceGraph(std::span<const int> levels, std::span<const GraphEdge_t> edges,
                                        std::span<const int> chosen, const GraphSpacing_t& spacing);
