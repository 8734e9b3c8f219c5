#pragma once
// The boxes of a node's children, where there are many: what they add up to when single ones change, and which of them
// reach into a region.

#include "datamodel/handles.h"
#include "mathlib/aabb.h"

#include <span>
#include <vector>

struct MapBoxes_t { // as a node has them
    AABB_t seen, world, local, content;
    bool reachWholeMap = false;
    void Add(const MapBoxes_t& other);
};

class CMapChildBoxes {
public:
    struct Child_t {
        DmElementHandle_t node;
        MapBoxes_t counted; // what it adds to its parent's
        AABB_t reach;       // also where it adds nothing; without a size, it may be anywhere
    };
    explicit CMapChildBoxes(std::vector<Child_t> children);

    DmElementHandle_t GetNode(int index) const; // invalid when there is none
    void Set(int index, const MapBoxes_t& counted, const AABB_t& reach);
    MapBoxes_t GetSum();
    std::vector<int> Find(const AABB_t& box); // in their order

    // By their indexes: children whose boxes have to be computed, and those where that was done since they were set.
    std::vector<int> outOfDate, computed;

private:
    struct Cell_t { // of a tree, each before those within
        AABB_t box;
        int first, count; // in m_InCells
        int next;         // behind all that is within
    };
    void AddCells(int first, int count);

    std::vector<Child_t> m_Children;
    std::vector<MapBoxes_t> m_Sums; // of as many children each
    std::vector<bool> m_IsSumOld;
    std::vector<Cell_t> m_Cells; // empty until somebody asks
    std::vector<int> m_InCells;
    std::vector<int> m_Loose; // no longer where the cells have them, or without a size
    std::vector<bool> m_IsLoose;
};
