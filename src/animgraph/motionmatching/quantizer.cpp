/*
 * Learns a few typical vectors from many and stores each vector as numbers of the nearest ones.
 * The product quantizer cuts vectors into pieces, drops near duplicates of each piece, and trains
 * a vector quantizer on what is left. Encode and AddDecoded walk the pieces in that same order, so
 * a code has meaning only with the quantizers that made it. The duplicates are found through a
 * grid over projections, which spares comparing every pair. The last functions store codes in
 * documents and read them back.
 */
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
    // The length of the first view counts, so the second must be at least as long.
    float sum = 0;
    for (size_t i = 0; i < a.size(); ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
    return sum;
}

// --- Duplicates -----------------------------------------------------------------------------------------

static constexpr float kDuplicateDistanceSqr = 0.001f;
static constexpr double kDuplicateDistance = 0.032; // a little more than the root, for what is rounded

// Where a vector lies in four directions. In none are two vectors farther apart than they are, so that duplicates are
// close in each, and in the same cell of a grid over the first two or in one beside it.
using Place = std::array<double, 4>;

static std::optional<Place> FindPlace(FeatureView vector) { // none for what isn't finite, which has no duplicates
    Place place{};
    for (size_t i = 0; i < vector.size(); ++i) {
        // Each direction adds the components with its own pattern of signs. For 1, 2, 3, 4 the
        // sums are 10, -2, -4 and 0, and after the division by the root of 4 they are 5, -1, -2
        // and 0.
        const double x = vector[i];
        place[0] += x;
        place[1] += i % 2 ? -x : x;
        place[2] += i / 2 % 2 ? -x : x;
        place[3] += (i + 1) / 2 % 2 ? -x : x;
    }
    // One sum is enough to check: a component that isn't finite spoils it, while finite floats
    // can't overflow a double.
    if (!std::isfinite(place[0])) return std::nullopt;
    // Makes the directions unit vectors. Without this, projections could differ by more than the
    // vectors do, and duplicates would be missed.
    for (double& x : place) x /= std::sqrt(double(vector.size()));
    return place;
}

static int64_t FindCell(double x) { return int64_t(std::floor(std::clamp(x / kDuplicateDistance, -1e9, 1e9))); }
// Two cells may share a key.
static uint64_t GetCellKey(int64_t x, int64_t y) { return uint64_t(x) * 0x100000001b3 + uint64_t(y); }

static bool AreClose(const Place& a, const Place& b) {
    // A cheap test before the full distance. It may let through vectors that aren't duplicates,
    // but rejects none that are.
    for (size_t i = 0; i < a.size(); ++i)
        if (std::abs(a[i] - b[i]) > kDuplicateDistance) return false;
    return true;
}

bool CNearDuplicates::Contains(FeatureView vector) const {
    const std::optional<Place> place = FindPlace(vector);
    if (!place) return false;
    // Cells are as wide as the largest distance between duplicates, so the nine around the vector
    // hold every candidate.
    const int64_t column = FindCell((*place)[0]), row = FindCell((*place)[1]);
    for (int64_t x = column - 1; x <= column + 1; ++x)
        for (int64_t y = row - 1; y <= row + 1; ++y) {
            const auto cell = m_Cells.find(GetCellKey(x, y));
            if (cell != m_Cells.end() && std::ranges::any_of(cell->second, [&](const Entry& other) {
                    return AreClose(other.place, *place) &&
                           GetDistanceSqr(vector, other.vector) <= kDuplicateDistanceSqr;
                }))
                return true;
        }
    return false;
}

void CNearDuplicates::Add(FeatureView vector) {
    // A vector that isn't finite is left out, in line with Contains, which finds no duplicate for
    // it.
    if (const std::optional<Place> place = FindPlace(vector))
        m_Cells[GetCellKey(FindCell((*place)[0]), FindCell((*place)[1]))].push_back({*place, vector});
}

void RemoveDuplicateVectors(std::vector<FeatureView>& vectors) {
    CNearDuplicates earlier;
    std::erase_if(vectors, [&](FeatureView vector) {
        const bool isDuplicate = earlier.Contains(vector);
        // Duplicates are added too. So in a chain where b is close to a, and c to b but not to a,
        // both b and c go. What is stored is the view, whose floats don't move when the list is
        // compacted.
        earlier.Add(vector);
        return isDuplicate;
    });
}

// --- Whole vectors --------------------------------------------------------------------------------------

CUtlVector<KMeansCluster_t> CVectorQuantizer::Train(int dimensions, int centroids,
                                                    std::span<const FeatureView> vectors) {
    CUtlVector<KMeansVector_t> points;
    // The points refer to the callers' floats, which must stay until the clustering has run.
    for (FeatureView vector : vectors) points.push_back({vector.data(), int32_t(vector.size())});
    CKMeansClustering clustering;
    clustering.m_nMaxIterations = 100;
    clustering.Run(centroids, points);

    m_nDimensions = dimensions;
    // Taken from the result and not from the request, so that the count agrees with the centroids
    // copied below.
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
        // Of equally near centroids the first wins. A distance that isn't a number is less than
        // nothing, so such a vector yields -1.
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
        // Stops as soon as this centroid can't win any more, as the sum doesn't shrink.
        for (int d = 0; d < m_nDimensions && distance < best; ++d) {
            // A component out of bounds makes the distance so large that the loop ends and the
            // comparison below fails, even while no centroid has been found.
            if (centroid[d] < lower[d] || centroid[d] > upper[d]) distance = FLT_MAX;
            const float difference = weights[d] * (centroid[d] - query[d]);
            distance += difference * difference;
        }
        if (distance < best) best = distance, nearest = i;
    }
    return nearest;
}

bool CVectorQuantizer::IsValid(int maxCentroids) const {
    // Multiplied in 64 bits, so that large counts can't wrap around to the size that is there.
    return m_nCentroids >= 1 && m_nCentroids <= maxCentroids && m_nDimensions >= 1 &&
           m_centroidVectors.size() == uint64_t(m_nCentroids) * uint64_t(m_nDimensions);
}

// --- Pieces ---------------------------------------------------------------------------------------------

void CProductQuantizer::Train(int dimensions, int maxCentroids, std::span<const FeatureView> vectors) {
    constexpr int blockSize = 4;
    const int blocks = dimensions / blockSize;
    // There are never more pieces than a code has bytes.
    const int pieces = std::min(blocks, SampleSubCodes::kCount);
    m_nDimensions = dimensions;
    m_subQuantizers.clear();
    int begin = 0;
    for (int i = 0; i < pieces; ++i) {
        // The first pieces take the blocks that are left over. With 40 dimensions there are 10
        // blocks for 8 pieces: two are 8 wide and six are 4 wide, which makes 40 again.
        const int width = blockSize * (blocks / pieces + (i < blocks % pieces));
        std::vector<FeatureView> parts;
        for (FeatureView vector : vectors) parts.push_back(vector.subspan(begin, width));
        RemoveDuplicateVectors(parts);
        // Pieces can have fewer distinct values than whole vectors have, and the clustering needs
        // at least as many vectors as centroids.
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
        // Such a piece gets the first centroid, as -1 would become 255 in a byte.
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
    // The pieces must cover the dimensions exactly, since Encode and AddDecoded find each one by
    // the widths before it.
    return m_subQuantizers.Count() <= SampleSubCodes::kCount && width == m_nDimensions;
}

// --- Codes in documents ---------------------------------------------------------------------------------

void ChangeValue(SampleSubCodes& codes) { ++codes.m_Centroids[1]; }
void SaveValue(const SampleSubCodes& codes, KeyValues3& stored, CKV3TransferSaveContext&) {
    stored.SetBinaryBlob(codes.m_Centroids, sizeof codes.m_Centroids);
}
void LoadValue(SampleSubCodes& codes, const KeyValues3& stored, CKV3TransferLoadContext&) {
    // Bytes that the document doesn't give stay 0.
    codes = {};
    if (const uint8_t* bytes = stored.GetBinaryBlob())
        std::memcpy(codes.m_Centroids, bytes, std::min<size_t>(stored.GetBinaryBlobSize(), sizeof codes.m_Centroids));
    KeyValues3 scratch;
    // Codes may also be written as an array of numbers. What goes beyond eight is ignored, as with
    // a blob.
    for (int i = 0; i < std::min<int>(stored.GetArrayElementCount(), SampleSubCodes::kCount); ++i)
        codes.m_Centroids[i] = uint8_t(stored.ReadArrayElement(i, scratch).GetInt());
}
