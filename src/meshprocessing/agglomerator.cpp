/*
 * Builds a binary tree by repeatedly merging the two clusters joined by the cheapest link. The
 * queue holds indexes into m_AllLinks, which only grows, so they stay valid.
 */
#include "agglomerator.h"

#include <algorithm>

void CFeAgglomerator::AddLink(int a, int b) {
    auto isThere = [&](int link) { return m_AllLinks[link].Other(a) == b; };
    // A link to itself or a repeated one is ignored, in either direction.
    if (a == b || std::ranges::any_of(m_Links[a], isThere)) return;
    int link = int(m_AllLinks.size());
    m_AllLinks.push_back({a, b});
    m_Links[a].push_back(link);
    m_Links[b].push_back(link);
    m_Queue.Update(link, GetMergeCost(a, b));
}

void CFeAgglomerator::Merge(int a, int b) {
    std::vector<int> neighbours;
    // Each list is emptied before it is walked, so the erase below cannot change it.
    for (int cluster : {a, b})
        for (int link : std::exchange(m_Links[cluster], {})) {
            int other = m_AllLinks[link].Other(cluster);
            m_Queue.Remove(link);
            std::erase(m_Links[other], link);
            if (other != a && other != b && std::ranges::find(neighbours, other) == neighbours.end())
                neighbours.push_back(other);
        }
    int merged = ClusterCount();
    m_Links.emplace_back();
    m_Children.push_back({a, b});
    // Must come before AddLink, which asks for the costs of the new cluster.
    OnMerged(merged, a, b, neighbours);
    for (int neighbour : neighbours) AddLink(neighbour, merged);
}

void CFeAgglomerator::Run() {
    std::vector<int> roots;
    do {
        while (!m_Queue.IsEmpty()) {
            Link cheapest = m_AllLinks[m_Queue.Top()];
            Merge(cheapest.a, cheapest.b);
        }
        std::vector<bool> isMerged(ClusterCount());
        for (auto [a, b] : m_Children) isMerged[a] = isMerged[b] = true;
        roots.clear();
        for (int i = 0; i < ClusterCount(); ++i)
            if (!isMerged[i]) roots.push_back(i);
        // Clusters without links between them are linked pairwise, so the next round can join
        // them.
        for (int a : roots)
            for (int b : roots) AddLink(a, b);
    } while (roots.size() > 1);
}
