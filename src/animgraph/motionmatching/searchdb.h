#pragma once
// Finds the moment, in hours of motion, whose features are nearest to wanted ones.
//
// A sample is one moment of a motion, described by a row of numbers, its features. Building the database sorts the
// samples into a tree of clusters and keeps eight bytes of each. A search looks through the nearest cluster that has
// what passes, so it finds a sample that is near, but not always the nearest.
//
//     CMotionSearchDB database;
//     database.Build(features, dimensions, unselectable);
//     MotionSearchResult_t best = database.FindNearestSample(query, weights, lower, upper);

#include "animgraph/motionmatching/quantizer.h"

#include <array>
#include <cfloat>
#include <functional>
#include <memory>

inline constexpr int kMaxFeatures = 64;                 // that a sample can have
using MotionFeatures = std::array<float, kMaxFeatures>; // those that it doesn't have are 0

// Where the code of a sample lies. From the highest bits on: the cluster in each of up to three levels, 4 bits each; 4
// unused bits; the number of levels in 4 bits; the place in the last cluster in 16 bits.
struct MotionDBIndex {
    FIELDS(MotionDBIndex)
    FIELD(uint32_t, m_nIndex)
    END_FIELDS

    static constexpr int kMaxLevels = 3;
    static constexpr int kMaxPlaces = 0x10000;
    int GetLevelCount() const { return m_nIndex >> 16 & 15; }
    int GetCluster(int level) const { return m_nIndex >> (28 - 4 * level) & 15; }
    int GetLastCluster() const { return GetCluster(GetLevelCount() - 1); }
    int GetPlace() const { return m_nIndex & 0xffff; }
    void AppendCluster(int cluster) {
        m_nIndex |= uint32_t(cluster) << (28 - 4 * GetLevelCount());
        m_nIndex += 1 << 16;
    }
};

// Vectors have one element for each cluster. Those with samples are empty where every cluster has a child.
class CMotionSearchNode {
public:
    static constexpr int kMaxClusters = 16;

    CMotionSearchNode() = default;
    CMotionSearchNode(const CMotionSearchNode& other) { *this = other; }
    CMotionSearchNode(CMotionSearchNode&&) = default;
    CMotionSearchNode& operator=(const CMotionSearchNode& other); // with all below it
    CMotionSearchNode& operator=(CMotionSearchNode&&) = default;

    FIELDS(CMotionSearchNode)
    FIELD(CUtlVector<std::unique_ptr<CMotionSearchNode>>, m_children) // null: the cluster isn't divided further
    FIELD(CVectorQuantizer, m_quantizer)
    FIELD(CUtlVector<CUtlVector<SampleCode>>, m_sampleCodes)
    FIELD(CUtlVector<CUtlVector<int32_t>>, m_sampleIndices)
    FIELD(CUtlVector<int32_t>, m_selectableSamples) // how many of the first ones a search may return
    END_FIELDS

    void Build(int dimensions, int clusters, int level, std::span<const FeatureView> training);
};

struct MotionSearchResult_t {
    float m_flDistance = FLT_MAX; // squared
    int32_t m_nSample = -1;       // -1: none
};

struct SampleRange {
    int32_t m_nBegin = 0, m_nEnd = 0; // behind the last one
    bool Contains(int32_t sample) const { return sample >= m_nBegin && sample < m_nEnd; }
};

class CMotionSearchDB {
public:
    FIELDS(CMotionSearchDB)
    FIELD(CMotionSearchNode, m_rootNode)
    FIELD(CProductQuantizer, m_residualQuantizer) // for what remains of a sample without its cluster's centre
    FIELD(CUtlVector<MotionDBIndex>, m_codeIndices)
    END_FIELDS

    bool IsEmpty() const { return m_codeIndices.IsEmpty(); }
    // Each view has a number for every feature. Only samples within the bounds are found, and none that is left out.
    MotionSearchResult_t FindNearestSample(FeatureView query, FeatureView weights, FeatureView lower, FeatureView upper,
                                           const std::function<bool(int)>& isLeftOut = {}) const;
    void DecodeSample(int sample, std::span<float> out) const; // about what it was built from

    // The features of all samples, one row after the other, and which of them a search never returns. Without any that
    // it may return, the database stays empty. False, and empty, when the numbers are beyond what it can hold: features
    // come in fours and up to kMaxFeatures.
    bool Build(std::span<const float> features, int dimensions, const std::vector<bool>& unselectable);

    // Whether searches are safe: a file may hold anything.
    bool IsValid(int dimensions) const;

private:
    struct Leaf {
        const CMotionSearchNode* node;
        int cluster;
        FeatureView GetCentre() const { return node->m_quantizer.GetCentroid(cluster); }
    };
    struct Wanted {
        FeatureView features, weights, lower, upper;
        const std::function<bool(int)>& isLeftOut;
    };
    MotionSearchResult_t FindInLeaf(const Leaf& leaf, const Wanted& wanted) const;
    MotionSearchResult_t FindInOtherLeaves(const Wanted& wanted) const;
    Leaf FindLeaf(MotionDBIndex index) const;
    template <class Choose> Leaf Descend(Choose chooseCluster, MotionDBIndex* path = nullptr) const;
    Leaf FindNearestLeaf(FeatureView features, MotionDBIndex* path = nullptr) const;
    bool AddSample(int sample, FeatureView features, bool selectable);
    void PrintCompressionStats(std::span<const float> features, const std::vector<bool>& unselectable) const;
};
