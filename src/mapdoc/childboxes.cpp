/*
 * Keeps the boxes of many children so that a change to one of them costs little. Set marks the
 * child's group of 64 as old, and GetSum adds up only the marked groups anew before it joins all
 * groups. Find walks a tree of cells that it builds when there is none. Children whose reach
 * changes later go to a loose list that is tested one by one, until it grows so long that Set
 * drops the tree.
 */
#include "mapdoc/childboxes.h"

#include <algorithm>

static constexpr int kSummed = 64, kInCell = 8;

void MapBoxes_t::Add(const MapBoxes_t& other) {
    seen.AddBox(other.seen);
    world.AddBox(other.world);
    local.AddBox(other.local);
    content.AddBox(other.content);
    reachWholeMap |= other.reachWholeMap;
}

// Rounded up, so that a last group that isn't full has a sum too: 130 children make (130 + 63) /
// 64 = 3 groups.
CMapChildBoxes::CMapChildBoxes(std::vector<Child_t> children)
    : m_Children(std::move(children)), m_Sums((m_Children.size() + kSummed - 1) / kSummed),
      m_IsSumOld(m_Sums.size(), true) {}

DmElementHandle_t CMapChildBoxes::GetNode(int index) const {
    return index >= 0 && size_t(index) < m_Children.size() ? m_Children[size_t(index)].node : DmElementHandle_t();
}

void CMapChildBoxes::Set(int index, const MapBoxes_t& counted, const AABB_t& reach) {
    Child_t& child = m_Children[size_t(index)];
    child.counted = counted;
    m_IsSumOld[size_t(index / kSummed)] = true;
    // The exchange comes first, so the reach is stored even when there is no tree. A child joins
    // the loose list once; its old place in the cells stays, and Find skips it there.
    if (std::exchange(child.reach, reach) == reach || m_Cells.empty() || m_IsLoose[size_t(index)]) return;
    m_IsLoose[size_t(index)] = true;
    m_Loose.push_back(index);
    if (m_Loose.size() > 1000 + m_Children.size() / 16) m_Cells.clear(); // new ones are faster then
}

MapBoxes_t CMapChildBoxes::GetSum() {
    MapBoxes_t sum;
    for (size_t i = 0; i < m_Sums.size(); ++i) {
        if (m_IsSumOld[i]) {
            m_Sums[i] = {};
            const size_t end = std::min((i + 1) * kSummed, m_Children.size());
            for (size_t child = i * kSummed; child < end; ++child) m_Sums[i].Add(m_Children[child].counted);
            m_IsSumOld[i] = false;
        }
        sum.Add(m_Sums[i]);
    }
    return sum;
}

// Halves them along the longest side, by their centers.
void CMapChildBoxes::AddCells(int first, int count) {
    const size_t cell = m_Cells.size();
    AABB_t box, centers;
    const auto getCenter = [this](int child) {
        Vector center;
        m_Children[size_t(child)].reach.GetCenter(center);
        return center;
    };
    const auto begin = m_InCells.begin() + first, end = begin + count;
    for (auto child = begin; child != end; ++child) {
        box.AddBox(m_Children[size_t(*child)].reach);
        centers.AddPoint(getCenter(*child));
    }
    // The cell goes in before its halves and is reached by index afterwards, since the recursion
    // may move the vector's memory.
    m_Cells.push_back({box, first, count, 0});
    if (count > kInCell) {
        const Vector size = centers.m_vMaxBounds - centers.m_vMinBounds;
        const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
        std::nth_element(
            begin, begin + count / 2, end, [&](int a, int b) { return getCenter(a)[axis] < getCenter(b)[axis]; });
        // Only leaves list children, so that Find doesn't meet a child once more in each cell
        // around it.
        m_Cells[cell].count = 0;
        AddCells(first, count / 2);
        AddCells(first + count / 2, count - count / 2);
    }
    m_Cells[cell].next = int(m_Cells.size());
}

std::vector<int> CMapChildBoxes::Find(const AABB_t& box) {
    if (m_Cells.empty()) {
        m_InCells.clear();
        m_Loose.clear();
        m_IsLoose.assign(m_Children.size(), false);
        for (int i = 0; i < int(m_Children.size()); ++i) {
            m_IsLoose[size_t(i)] = !m_Children[size_t(i)].reach.IsValid();
            (m_IsLoose[size_t(i)] ? m_Loose : m_InCells).push_back(i);
        }
        // Without children this still makes one cell, so the tree doesn't count as missing at the
        // next call.
        AddCells(0, int(m_InCells.size()));
    }
    const auto touches = [&box](const AABB_t& other) {
        for (int axis = 0; axis < 3; ++axis)
            if (other.m_vMinBounds[axis] > box.m_vMaxBounds[axis] || other.m_vMaxBounds[axis] < box.m_vMinBounds[axis])
                return false;
        return true;
    };
    std::vector<int> found;
    for (size_t i = 0; i < m_Cells.size();) {
        const Cell_t& cell = m_Cells[i];
        const bool isNear = touches(cell.box);
        for (int k = cell.first; isNear && k < cell.first + cell.count; ++k)
            if (const int child = m_InCells[size_t(k)];
                !m_IsLoose[size_t(child)] && touches(m_Children[size_t(child)].reach))
                found.push_back(child);
        // A near cell leads to the one behind it, which is its first half if it was split. Any
        // other is left together with all that is within it.
        i = isNear ? i + 1 : size_t(cell.next);
    }
    for (const int child : m_Loose)
        if (const AABB_t& reach = m_Children[size_t(child)].reach; !reach.IsValid() || touches(reach))
            found.push_back(child);
    std::ranges::sort(found);
    return found;
}
