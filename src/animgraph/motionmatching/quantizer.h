#pragma once
// Features of many samples in little memory: a vector is stored as the number of the most similar one of a few, which
// were learnt from all of them.
//
//     CProductQuantizer quantizer;
//     quantizer.Train(dimensions, 32, vectors);
//     SampleCode code = quantizer.Encode(vector); // eight bytes

#include "mathlib/kmeansclustering.h"
#include "schemalib/decl.h"
#include "schemalib/member_types.h"

#include <array>
#include <span>
#include <unordered_map>
#include <vector>

using FeatureView = std::span<const float>;

// Finds vectors that are almost the same as one that it has.
class CNearDuplicates {
public:
    bool Contains(FeatureView vector) const;
    void Add(FeatureView vector); // which must stay where it is

private:
    struct Entry {
        std::array<double, 4> place; // where the vector lies in a few directions
        FeatureView vector;
    };
    std::unordered_map<uint64_t, std::vector<Entry>> m_Cells; // of a grid
};
// Keeps the first of each set of duplicates.
void RemoveDuplicateVectors(std::vector<FeatureView>& vectors);

class CVectorQuantizer {
public:
    FIELDS(CVectorQuantizer)
    FIELD(CUtlVector<float>, m_centroidVectors) // one after the other
    FIELD(int32_t, m_nCentroids)
    FIELD(int32_t, m_nDimensions)
    END_FIELDS

    FeatureView GetCentroid(int index) const {
        return {m_centroidVectors.data() + size_t(index) * m_nDimensions, size_t(m_nDimensions)};
    }
    // Returns the clusters: which vectors belong to each centroid. There must be `centroids` vectors or more.
    CUtlVector<KMeansCluster_t> Train(int dimensions, int centroids, std::span<const FeatureView> vectors);
    int FindNearestCentroid(FeatureView vector) const; // -1 without centroids
    // Only centroids whose every component lies in the bounds count; -1 when there is none.
    int FindNearestCentroidInBounds(FeatureView query, FeatureView weights, FeatureView lower, FeatureView upper) const;
    bool IsValid(int maxCentroids) const; // a file may hold anything
};

struct SampleSubCodes {
    static constexpr int kCount = 8;
    uint8_t m_Centroids[kCount] = {};
    bool operator==(const SampleSubCodes&) const = default;
};
void ChangeValue(SampleSubCodes& codes);
CUSTOM_TYPE(SampleSubCodes)

struct SampleCode {
    FIELDS(SampleCode)
    FIELD(SampleSubCodes, m_subCode) // a centroid of each sub-quantizer
    END_FIELDS
};

// Cuts vectors into up to eight pieces, each with a quantizer of its own.
class CProductQuantizer {
public:
    static constexpr int kMaxCentroids = 32; // of each piece

    FIELDS(CProductQuantizer)
    FIELD(CUtlVector<CVectorQuantizer>, m_subQuantizers)
    FIELD(int32_t, m_nDimensions)
    END_FIELDS

    // `dimensions` is a multiple of 4.
    void Train(int dimensions, int maxCentroids, std::span<const FeatureView> vectors);
    SampleCode Encode(FeatureView vector) const;
    void AddDecoded(const SampleCode& code, std::span<float> out) const;
    bool IsValid() const;
};
