#include "animgraph/motionmatching/quantizer.h"

#include "morv0/keyvalues3.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstring>
#include <optional>

CLASS(CVectorQuantizer, void)
CLASS(SampleCode, void)
CLASS(CProductQuantizer, void)

static float GetDistanceSqr(FeatureView a, FeatureView b) {
    float sum = 0;
    for (size_t i = 0; i < a.size(); ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
    return sum;
}

// --- Duplicates -----------------------------------------------------------------------------------------

static constexpr float kDuplicateDistanceSqr = 0.001f;

// Vectors are put on a plane, where they are never farther apart than before, and the plane has a grid. So duplicates
// are in the same cell or in one beside it.
struct GridCell {
    int64_t x = 0, y = 0;
    uint64_t GetKey() const { return uint64_t(x) * 0x100000001b3 + uint64_t(y); } // two cells may share one
};

static std::optional<GridCell> FindCell(FeatureView vector) { // none for what isn't finite, which has no duplicates
    double x = 0, y = 0;
    for (size_t i = 0; i < vector.size(); ++i) {
        x += vector[i];
        y += i % 2 ? -vector[i] : vector[i];
    }
    if (!std::isfinite(x)) return std::nullopt;
    const double cells = 1 / (0.032 * std::sqrt(double(vector.size())));
    auto round = [cells](double place) { return int64_t(std::floor(std::clamp(place * cells, -1e9, 1e9))); };
    return GridCell{round(x), round(y)};
}

bool CNearDuplicates::Contains(FeatureView vector) const {
    const std::optional<GridCell> cell = FindCell(vector);
    if (!cell) return false;
    for (int64_t x = cell->x - 1; x <= cell->x + 1; ++x)
        for (int64_t y = cell->y - 1; y <= cell->y + 1; ++y) {
            const auto [begin, end] = m_Vectors.equal_range(GridCell{x, y}.GetKey());
            if (std::any_of(begin, end, [&](const auto& other) {
                    return GetDistanceSqr(vector, other.second) <= kDuplicateDistanceSqr;
                }))
                return true;
        }
    return false;
}

void CNearDuplicates::Add(FeatureView vector) {
    if (const std::optional<GridCell> cell = FindCell(vector)) m_Vectors.emplace(cell->GetKey(), vector);
}

void RemoveDuplicateVectors(std::vector<FeatureView>& vectors) {
    CNearDuplicates earlier;
    std::erase_if(vectors, [&](FeatureView vector) {
        const bool isDuplicate = earlier.Contains(vector);
        earlier.Add(vector);
        return isDuplicate;
    });
}

// --- Whole vectors --------------------------------------------------------------------------------------

CUtlVector<KMeansCluster_t> CVectorQuantizer::Train(int dimensions, int centroids,
                                                    std::span<const FeatureView> vectors) {
    CUtlVector<KMeansVector_t> points;
    for (FeatureView vector : vectors) points.push_back({vector.data(), int32_t(vector.size())});
    CKMeansClustering clustering;
    clustering.m_nMaxIterations = 100;
    clustering.Run(centroids, points);

    m_nDimensions = dimensions;
    m_nCentroids = clustering.m_Clusters.Count();
    m_centroidVectors.clear();
    for (const KMeansCluster_t& cluster : clustering.m_Clusters)
        m_centroidVectors.insert(m_centroidVectors.end(), cluster.m_Centroid.begin(), cluster.m_Centroid.end());
    return std::move(clustering.m_Clusters);
}

int CVectorQuantizer::FindNearestCentroid(FeatureView vector) const {
    float best = FLT_MAX;
    int nearest = -1;
    for (int i = 0; i < m_nCentroids; ++i) {
        const float distance = GetDistanceSqr(GetCentroid(i), vector);
        if (distance < best) best = distance, nearest = i;
    }
    return nearest;
}

int CVectorQuantizer::FindNearestCentroidInBounds(FeatureView query, FeatureView weights, FeatureView lower,
                                                  FeatureView upper) const {
    float best = FLT_MAX;
    int nearest = -1;
    for (int i = 0; i < m_nCentroids; ++i) {
        const FeatureView centroid = GetCentroid(i);
        float distance = 0;
        for (int d = 0; d < m_nDimensions && distance < best; ++d) {
            if (centroid[d] < lower[d] || centroid[d] > upper[d]) distance = FLT_MAX;
            const float difference = weights[d] * (centroid[d] - query[d]);
            distance += difference * difference;
        }
        if (distance < best) best = distance, nearest = i;
    }
    return nearest;
}

bool CVectorQuantizer::IsValid(int maxCentroids) const {
    return m_nCentroids >= 1 && m_nCentroids <= maxCentroids && m_nDimensions >= 1 &&
           m_centroidVectors.size() == uint64_t(m_nCentroids) * uint64_t(m_nDimensions);
}

// --- Pieces ---------------------------------------------------------------------------------------------

void CProductQuantizer::Train(int dimensions, int maxCentroids, std::span<const FeatureView> vectors) {
    constexpr int blockSize = 4;
    const int blocks = dimensions / blockSize;
    const int pieces = std::min(blocks, SampleSubCodes::kCount);
    m_nDimensions = dimensions;
    m_subQuantizers.clear();
    int begin = 0;
    for (int i = 0; i < pieces; ++i) {
        const int width = blockSize * (blocks / pieces + (i < blocks % pieces));
        std::vector<FeatureView> parts;
        for (FeatureView vector : vectors) parts.push_back(vector.subspan(begin, width));
        RemoveDuplicateVectors(parts);
        m_subQuantizers.emplace_back().Train(width, std::min(maxCentroids, int(parts.size())), parts);
        begin += width;
    }
}

SampleCode CProductQuantizer::Encode(FeatureView vector) const {
    SampleCode code;
    size_t begin = 0;
    for (int i = 0; i < m_subQuantizers.Count(); ++i) {
        const size_t width = m_subQuantizers[i].m_nDimensions;
        const int centroid = m_subQuantizers[i].FindNearestCentroid(vector.subspan(begin, width));
        code.m_subCode.m_Centroids[i] = uint8_t(std::max(centroid, 0)); // none is near what isn't a number
        begin += width;
    }
    return code;
}

void CProductQuantizer::AddDecoded(const SampleCode& code, std::span<float> out) const {
    float* value = out.data();
    for (int i = 0; i < m_subQuantizers.Count(); ++i)
        for (float component : m_subQuantizers[i].GetCentroid(code.m_subCode.m_Centroids[i])) *value++ += component;
}

bool CProductQuantizer::IsValid() const {
    int64_t width = 0;
    for (const CVectorQuantizer& quantizer : m_subQuantizers) {
        if (!quantizer.IsValid(kMaxCentroids)) return false;
        width += quantizer.m_nDimensions;
    }
    return m_subQuantizers.Count() <= SampleSubCodes::kCount && width == m_nDimensions;
}

// --- Codes in documents ---------------------------------------------------------------------------------

void ChangeValue(SampleSubCodes& codes) { ++codes.m_Centroids[1]; }
void SaveValue(const SampleSubCodes& codes, KeyValues3& stored, CKV3TransferSaveContext&) {
    stored.SetBinaryBlob(codes.m_Centroids, sizeof codes.m_Centroids);
}
void LoadValue(SampleSubCodes& codes, const KeyValues3& stored, CKV3TransferLoadContext&) {
    codes = {};
    if (const uint8_t* bytes = stored.GetBinaryBlob())
        std::memcpy(codes.m_Centroids, bytes, std::min<size_t>(stored.GetBinaryBlobSize(), sizeof codes.m_Centroids));
    KeyValues3 scratch;
    for (int i = 0; i < std::min<int>(stored.GetArrayElementCount(), SampleSubCodes::kCount); ++i)
        codes.m_Centroids[i] = uint8_t(stored.ReadArrayElement(i, scratch).GetInt());
}
