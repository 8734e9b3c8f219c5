#pragma once
// Merges things two by two, always the two neighbours that it costs least to merge, until one is left.
//
// Derive from it to say what merging costs. What comes out is a tree that can be cut anywhere: m_Children lists the
// merged clusters in the order in which they were made.

#include "indexedheap.h"

#include <array>
#include <span>
#include <vector>

class CFeAgglomerator {
public:
    // Clusters 0 to leafCount - 1 are the things themselves.
    explicit CFeAgglomerator(int leafCount) : m_nLeaves(leafCount), m_Links(leafCount) {}
    virtual ~CFeAgglomerator() = default;

    void AddLink(int a, int b); // these are neighbours
    // Merges all clusters that are linked in any way, and then what is left of them.
    void Run();

    int LeafCount() const { return m_nLeaves; }
    int ClusterCount() const { return int(m_Links.size()); }
    std::vector<std::array<int, 2>> m_Children; // of cluster leafCount, leafCount + 1 and so on

protected:
    virtual float GetMergeCost(int a, int b) const = 0;
    // Cluster `merged` has come to be. It takes over the links to these neighbours, whose costs are asked for next.
    virtual void OnMerged(int merged, int a, int b, std::span<const int> neighbours) = 0;

private:
    struct Link {
        int a, b;
        int Other(int cluster) const { return a + b - cluster; }
    };
    void Merge(int a, int b);

    int m_nLeaves;
    std::vector<Link> m_AllLinks;
    std::vector<std::vector<int>> m_Links; // of each cluster; merged ones have none
    CIndexedHeap<float> m_Queue;           // links by their cost
};
