#pragma once
// Groups vectors of any dimension into clusters of neighbours.
//
// Which vectors the clusters start from is drawn from the shared random stream; everything else repeats.

#include "morv0/vector.h"

#include <cstdint>

// A vector of the caller's; component d is m_pBase[d * m_nStride]. All vectors have the same number of components.
struct KMeansVector_t {
    const float* m_pBase = nullptr;
    int32_t m_nCount = 0;
    int32_t m_nStride = 1;
};

struct KMeansCluster_t {
    CUtlVector<float> m_Centroid;
    CUtlVector<int> m_Members; // which of the vectors, in ascending order
};

class CKMeansClustering {
public:
    // There are never more clusters than vectors; with as many, each vector is one of its own.
    void Run(int numClusters, const CUtlVector<KMeansVector_t>& vectors);

    int32_t m_nMaxIterations = -1;          // -1: until no cluster moves, which equal vectors may never allow
    CUtlVector<KMeansCluster_t> m_Clusters; // the result

private:
    void SeedClusters(int numClusters);
    bool AssignVectorsToClusters(); // whether any vector changed its cluster
    bool FixEmptyClusters();
    bool UpdateCentroids();
    bool HasEmptyCluster() const;
    void CopyToCentroid(int vector, KMeansCluster_t& cluster) const;

    CUtlVector<int> m_Nearest; // cluster of each vector
    const KMeansVector_t* m_pVectors = nullptr;
    int32_t m_nVectors = 0;
    int32_t m_nDimensions = 0;
};
