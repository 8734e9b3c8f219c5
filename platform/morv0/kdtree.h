#pragma once
// Finds the points in a box, fast when the same points are asked about many times.

#include <span>
#include <vector>

class CVertexKDTree {
public:
    // A point is the first three of every `stride` floats. The tree reads them until it is built anew.
    void BuildMidpoint(const float* points, int count, int stride = 3);
    void BuildMidpointFromVertexSubSet(const float* points, int stride, std::span<const int> indices);

    // The indices of all points in the box, ascending. Points on its surface are inside.
    std::vector<int> FindVertsInBox(const float mins[3], const float maxs[3]) const;

private:
    void Sort(std::span<int> indices, int axis);
    void Find(std::span<const int> indices, int axis, const float* mins, const float* maxs,
              std::vector<int>& out) const;
    const float* Point(int index) const { return m_pPoints + size_t(index) * m_nStride; }

    const float* m_pPoints = nullptr;
    int m_nStride = 3;
    std::vector<int> m_Indices; // the middle one splits the others, and so on in each half
};
