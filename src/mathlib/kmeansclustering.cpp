/*
 * Sorts vectors into clusters around their means. Run seeds the centroids with randomly drawn
 * vectors, then repeats three steps until nothing moves: fill empty clusters, recompute the
 * centroids, and assign each vector to the nearest one. The steps share m_Clusters, whose members
 * are indices into the caller's vectors, and m_Nearest, which holds the last assignment.
 */
#include "mathlib/kmeansclustering.h"

#include "morv0/random.h"
#include "morv0/threads.h"

#include <algorithm>
#include <cmath>
#include <limits>

// The centroid has as many elements as the first vector passed to Run, so the vectors must agree
// in m_nCount.
static float DistanceSqrToCentre(const KMeansCluster_t& cluster, const KMeansVector_t& vector) {
    float sum = 0;
    for (int d = 0; d < vector.m_nCount; ++d) {
        const float difference = cluster.m_Centroid[d] - vector.m_pBase[d * vector.m_nStride];
        sum += difference * difference;
    }
    return sum;
}

void CKMeansClustering::CopyToCentroid(int vector, KMeansCluster_t& cluster) const {
    cluster.m_Centroid.SetCount(m_nDimensions);
    const KMeansVector_t& source = m_pVectors[vector];
    for (int d = 0; d < m_nDimensions; ++d) cluster.m_Centroid[d] = source.m_pBase[d * source.m_nStride];
}

void CKMeansClustering::Run(int numClusters, const CUtlVector<KMeansVector_t>& vectors) {
    // Only the pointer is kept, so the vectors must stay in place while the steps run.
    m_pVectors = vectors.data();
    m_nVectors = vectors.Count();
    m_nDimensions = m_nVectors > 0 ? m_pVectors[0].m_nCount : 0;
    numClusters = std::clamp(numClusters, 0, m_nVectors);
    m_Clusters.RemoveAll();
    m_Clusters.SetCount(numClusters);
    if (numClusters == 0) return;
    if (numClusters == m_nVectors) {
        for (int i = 0; i < numClusters; ++i) {
            CopyToCentroid(i, m_Clusters[i]);
            m_Clusters[i].m_Members = {i};
        }
        return;
    }

    SeedClusters(numClusters);
    AssignVectorsToClusters();
    for (int iteration = 1;; ++iteration) {
        // Comes before UpdateCentroids, so that donors and receivers both get centroids that match
        // their new members.
        const bool fixed = FixEmptyClusters();
        const bool moved = UpdateCentroids();
        const bool changed = AssignVectorsToClusters();
        if (!fixed && !moved && !HasEmptyCluster()) return;
        if (!changed && !moved) return; // equal vectors, of which one cluster gets all, however often it shares them
        // A limit of -1 means none.
        if (m_nMaxIterations != -1 && iteration >= m_nMaxIterations) return;
    }
}

// Needs numClusters to be at most m_nVectors, or the inner loop would never end; Run ensures it.
// The indices drawn are distinct, but the vectors may still be equal.
void CKMeansClustering::SeedClusters(int numClusters) {
    CUtlVector<bool> drawn(m_nVectors);
    for (int i = 0; i < numClusters; ++i) {
        int vector;
        do vector = RandomInt(0, m_nVectors - 1);
        while (drawn[vector]);
        drawn[vector] = true;
        CopyToCentroid(vector, m_Clusters[i]);
    }
}

bool CKMeansClustering::AssignVectorsToClusters() {
    constexpr int batch = 64;
    CUtlVector<int> nearest(m_nVectors);
    auto assign = [&](int first) {
        // Batches write separate elements of nearest and only read the clusters, so they need no
        // lock. 130 vectors make (130 + 63) / 64 = 3 batches, the last with two vectors.
        for (int i = first * batch; i < std::min(m_nVectors, (first + 1) * batch); ++i) {
            float smallest = std::numeric_limits<float>::max();
            for (int c = 0; c < m_Clusters.Count(); ++c) {
                const float distance = DistanceSqrToCentre(m_Clusters[c], m_pVectors[i]);
                // On a tie the cluster with the lower index wins.
                if (!(distance < smallest)) continue;
                smallest = distance;
                nearest[i] = c;
            }
        }
    };
    ParallelFor((m_nVectors + batch - 1) / batch, assign, "CKMeansClustering::AssignVectorsToClusters()");

    for (KMeansCluster_t& cluster : m_Clusters) cluster.m_Members.RemoveAll();
    for (int i = 0; i < m_nVectors; ++i) m_Clusters[nearest[i]].m_Members.AddToTail(i);
    // After the swap nearest holds the previous assignment. Vectors that FixEmptyClusters moved in
    // between aren't recorded there, so they don't count as changes by themselves.
    m_Nearest.swap(nearest);
    return m_Nearest != nearest;
}

// An empty cluster takes a vector from the largest one.
bool CKMeansClustering::FixEmptyClusters() {
    auto smaller = [](const KMeansCluster_t& a, const KMeansCluster_t& b) {
        return a.m_Members.size() < b.m_Members.size();
    };
    bool anyEmpty = false;
    for (KMeansCluster_t& cluster : m_Clusters) {
        if (!cluster.m_Members.IsEmpty()) continue;
        anyEmpty = true;
        // Run gets here only with more vectors than clusters, so while one is empty the largest
        // has at least two members and never runs dry. Five vectors in four clusters go from 5, 0,
        // 0, 0 through 4, 1, 0, 0 and 3, 1, 1, 0 to 2, 1, 1, 1.
        CUtlVector<int>& donor = std::ranges::max_element(m_Clusters, smaller)->m_Members;
        CopyToCentroid(donor.back(), cluster);
        cluster.m_Members.AddToTail(donor.back());
        donor.pop_back();
    }
    return anyEmpty;
}

bool CKMeansClustering::UpdateCentroids() {
    bool moved = false;
    CUtlVector<float> mean;
    for (KMeansCluster_t& cluster : m_Clusters) {
        // Keeps its old centroid and avoids a division by 0.
        if (cluster.m_Members.IsEmpty()) continue;
        mean.assign(m_nDimensions, 0.0f);
        for (int member : cluster.m_Members) {
            const KMeansVector_t& vector = m_pVectors[member];
            for (int d = 0; d < m_nDimensions; ++d) mean[d] += vector.m_pBase[d * vector.m_nStride];
        }
        const float share = 1.0f / float(cluster.m_Members.size());
        for (int d = 0; d < m_nDimensions; ++d) {
            mean[d] *= share;
            // One element that moves by more than 0.001 is enough. Smaller steps are stored as
            // well, but don't keep Run going.
            moved |= std::abs(cluster.m_Centroid[d] - mean[d]) > 0.001f;
        }
        // Hands the old storage to mean, which assign overwrites for the next cluster.
        cluster.m_Centroid.swap(mean);
    }
    return moved;
}

// Looks at the members as the latest assignment left them, which may have emptied a cluster again.
bool CKMeansClustering::HasEmptyCluster() const {
    return std::ranges::any_of(m_Clusters, [](const KMeansCluster_t& c) { return c.m_Members.IsEmpty(); });
}
