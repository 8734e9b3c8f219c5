/*
 * Keeps point indices in an order that is itself a balanced tree, so no nodes or links are stored.
 * Building puts the median of each range in its middle and does the same in both halves, on the
 * next axis; a search walks the same ranges and skips halves that the box can't reach.
 */
#include "morv0/kdtree.h"

#include <algorithm>
#include <cmath>
#include <numeric>

void CVertexKDTree::BuildMidpoint(const float* points, int count, int stride) {
    std::vector<int> all(count);
    std::iota(all.begin(), all.end(), 0);
    BuildMidpointFromVertexSubSet(points, stride, all);
}

void CVertexKDTree::BuildMidpointFromVertexSubSet(const float* points, int stride, std::span<const int> indices) {
    m_pPoints = points;
    m_nStride = stride;
    m_Indices.assign(indices.begin(), indices.end());
    // What is not a number lies in no box, and would upset the order.
    std::erase_if(m_Indices, [this](int i) {
        const float* p = Point(i);
        return std::isnan(p[0]) || std::isnan(p[1]) || std::isnan(p[2]);
    });
    Sort(m_Indices, 0);
}

void CVertexKDTree::Sort(std::span<int> indices, int axis) {
    if (indices.size() < 2) return;
    // Find must split in just this way, with the same axis order. Of 7 indices, number 3 is the
    // node, 0 to 2 lie before it and 4 to 6 after it.
    size_t middle = indices.size() / 2;
    std::nth_element(indices.begin(), indices.begin() + middle, indices.end(), [this, axis](int a, int b) {
        return Point(a)[axis] < Point(b)[axis];
    });
    Sort(indices.first(middle), (axis + 1) % 3);
    Sort(indices.subspan(middle + 1), (axis + 1) % 3);
}

std::vector<int> CVertexKDTree::FindVertsInBox(const float mins[3], const float maxs[3]) const {
    std::vector<int> found;
    Find(m_Indices, 0, mins, maxs, found);
    // The walk meets points in tree order, so the promised ascending order has to be made here.
    std::ranges::sort(found);
    return found;
}

void CVertexKDTree::Find(std::span<const int> indices, int axis, const float* mins, const float* maxs,
                         std::vector<int>& found) const {
    if (indices.empty()) return;
    size_t middle = indices.size() / 2;
    const float* point = Point(indices[middle]);
    bool isInside = true;
    for (int i = 0; i < 3; ++i) isInside &= point[i] >= mins[i] && point[i] <= maxs[i];
    if (isInside) found.push_back(indices[middle]);
    // Points with the same coordinate as the middle one may lie on both sides.
    int next = (axis + 1) % 3;
    // With a box from 2 to 5 on this axis, a middle point at 7 leads only into the first half, one
    // at 1 only into the second, and one at 3 into both.
    if (point[axis] >= mins[axis]) Find(indices.first(middle), next, mins, maxs, found);
    if (point[axis] <= maxs[axis]) Find(indices.subspan(middle + 1), next, mins, maxs, found);
}
