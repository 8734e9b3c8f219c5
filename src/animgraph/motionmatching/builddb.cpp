// Building a search database from the features of all samples.

#include "animgraph/convars.h"
#include "animgraph/motionmatching/searchdb.h"
#include "morv0/logging.h"
#include "morv0/random.h"

#include <algorithm>
#include <numeric>

// As many vectors as are worth learning from: 128 for each cluster that there can be.
static constexpr size_t kMaxTraining = 128 * 16 * 16 * 16;

// Some of the selectable samples, all different.
static std::vector<FeatureView> ChooseTraining(std::span<const FeatureView> rows,
                                               const std::vector<bool>& unselectable) {
    // Draws without replacement: a random entry is swapped to the back and popped, which moves no
    // others. Rejected samples are gone from the list too, so the loop ends even when few are
    // usable. The result is empty when no sample is selectable.
    std::vector<int> left(rows.size());
    std::iota(left.begin(), left.end(), 0);
    std::vector<FeatureView> training;
    CNearDuplicates chosen;
    while (!left.empty() && training.size() < kMaxTraining) {
        std::swap(left[RandomInt(0, int(left.size()) - 1)], left.back());
        const int sample = left.back();
        left.pop_back();
        if (unselectable[sample] || chosen.Contains(rows[sample])) continue;
        chosen.Add(rows[sample]);
        training.push_back(rows[sample]);
    }
    return training;
}

// Trains this node's quantizer, then recurses into each cluster with its own members. A child that
// stays null marks a leaf cluster, either because the levels are used up or because fewer than
// four members are left to split. Samples aren't stored here; AddSample does that once the whole
// tree exists.
void CMotionSearchNode::Build(int dimensions, int clusters, int level, std::span<const FeatureView> training) {
    const CUtlVector<KMeansCluster_t> members = m_quantizer.Train(dimensions, clusters, training);
    m_children.clear();
    m_children.SetCount(members.Count());
    bool hasLeaf = false;
    for (int i = 0; i < members.Count(); ++i) {
        const int count = members[i].m_Members.Count();
        if (level + 1 == MotionDBIndex::kMaxLevels || count < 4) {
            hasLeaf = true;
            continue;
        }
        std::vector<FeatureView> own;
        for (int member : members[i].m_Members) own.push_back(training[member]);
        m_children[i] = std::make_unique<CMotionSearchNode>();
        // Never more clusters than members, and a multiple of four when the members set the limit:
        // 10 members with 16 clusters allowed give 8.
        m_children[i]->Build(dimensions, std::min(clusters, count / 4 * 4), level + 1, own);
    }
    // One leaf is enough to size the lists for all clusters, so that a cluster's number indexes
    // them directly. A node without leaves keeps them empty.
    m_sampleCodes.SetCount(hasLeaf ? members.Count() : 0);
    m_sampleIndices.SetCount(m_sampleCodes.Count());
    m_selectableSamples.SetCount(m_sampleCodes.Count());
}

static std::vector<float> GetDifference(FeatureView a, FeatureView b) {
    std::vector<float> difference(a.size());
    std::ranges::transform(a, b, difference.begin(), std::minus());
    return difference;
}

bool CMotionSearchDB::AddSample(int sample, FeatureView features, bool selectable) {
    MotionDBIndex& index = m_codeIndices[sample];
    // Also writes the path to the leaf into the index; the place within the leaf is added to it
    // below.
    const Leaf leaf = FindNearestLeaf(features, &index);
    auto& node = const_cast<CMotionSearchNode&>(*leaf.node); // one of our own
    const int place = node.m_sampleCodes[leaf.cluster].Count();
    // Places run from 0 to kMaxPlaces - 1, so a full leaf refuses the sample before anything is
    // added to its lists.
    if (place == MotionDBIndex::kMaxPlaces) return false;
    index.m_nIndex |= uint32_t(place);
    // Encodes only what the leaf's centre leaves over, the same kind of difference that the
    // residual quantizer was trained on. The three lists of a leaf must grow together, because a
    // place counts in all of them.
    node.m_sampleCodes[leaf.cluster].push_back(m_residualQuantizer.Encode(GetDifference(features, leaf.GetCentre())));
    node.m_sampleIndices[leaf.cluster].push_back(sample);
    node.m_selectableSamples[leaf.cluster] += selectable;
    return true;
}

bool CMotionSearchDB::Build(std::span<const float> features, int dimensions, const std::vector<bool>& unselectable) {
    *this = {};
    // The database was emptied above, so a refusal leaves it empty. 100 samples of 12 dimensions
    // need exactly 1200 features.
    if (dimensions < 4 || dimensions > kMaxFeatures || dimensions % 4 != 0 ||
        features.size() != unselectable.size() * size_t(dimensions))
        return false;
    std::vector<FeatureView> rows;
    for (size_t begin = 0; begin < features.size(); begin += size_t(dimensions))
        rows.push_back(features.subspan(begin, size_t(dimensions)));

    const std::vector<FeatureView> training = ChooseTraining(rows, unselectable);
    // With nothing selectable the database stays empty, which counts as success.
    if (training.empty()) return true;
    m_rootNode.Build(dimensions, std::min(CMotionSearchNode::kMaxClusters, int(training.size())), 0, training);

    std::vector<std::vector<float>> residuals;
    // Needs the finished tree, since the residuals are measured from its leaf centres.
    for (FeatureView row : training) residuals.push_back(GetDifference(row, FindNearestLeaf(row).GetCentre()));
    // These are views into the residuals, which must stay alive and unchanged until training is
    // over.
    std::vector<FeatureView> distinct(residuals.begin(), residuals.end());
    RemoveDuplicateVectors(distinct);
    m_residualQuantizer.Train(dimensions, std::min(CProductQuantizer::kMaxCentroids, int(distinct.size())), distinct);

    // Selectable samples come first in every cluster, so that a search can stop after them.
    m_codeIndices.SetCount(int(rows.size()));
    // Each sample is added in exactly one of the two passes. Its code index is stored under its
    // own number, so the order affects only the places within leaves. One full leaf gives up the
    // whole database.
    for (bool isUnselectable : {false, true})
        for (int sample = 0; sample < int(rows.size()); ++sample)
            if (unselectable[sample] == isUnselectable && !AddSample(sample, rows[sample], !isUnselectable)) {
                *this = {};
                return false;
            }
    if (animgraph_motionmatching_print_compressionstats.Get()) PrintCompressionStats(features, unselectable);
    return true;
}

void CMotionSearchDB::PrintCompressionStats(std::span<const float> features,
                                            const std::vector<bool>& unselectable) const {
    struct {
        double sum = 0;
        float max = 0;
    } errors[2];
    // Taken from the trained root, so this works only after the tree is built.
    const int dimensions = m_rootNode.m_quantizer.m_nDimensions;
    std::vector<float> decoded(dimensions);
    for (int sample = 0; sample < m_codeIndices.Count(); ++sample) {
        DecodeSample(sample, decoded);
        // Unselectable samples count in the second entry, matching the order of the names below. A
        // value of 1.0 decoded as 1.5 adds 0.25 to the sum and 0.5 as a candidate for the maximum.
        auto& [sum, max] = errors[unselectable[sample]];
        for (int d = 0; d < dimensions; ++d) {
            const float error = decoded[d] - features[size_t(sample) * dimensions + d];
            sum += double(error) * error;
            max = std::max(max, std::abs(error));
        }
    }
    Msg("============================================\n");
    Msg("Quantized Data Results\n");
    Msg("Samples: %i  Dimensions: %i\n", m_codeIndices.Count(), dimensions);
    const char* const names[] = {"Selectable", "UnSelectable"};
    for (int i = 0; i < 2; ++i)
        Msg("%s:  MSE: %g  Max Error: %g\n", names[i], errors[i].sum / double(features.size()), errors[i].max);
    Msg("============================================\n");
}
