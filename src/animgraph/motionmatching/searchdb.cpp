/*
 * Looks up the stored sample whose weighted features lie closest to a query, within lower and
 * upper bounds. Samples sit in a tree of clusters, each kept as a short code for its offset from
 * the centre of its last cluster. A search follows one path down to a leaf and scores the codes
 * there from a small table; if nothing passes, it goes through the leaves that can still meet the
 * bounds. These methods rely on the sizes and ranges that IsValid tests.
 */
#include "animgraph/motionmatching/searchdb.h"

#include <algorithm>

CLASS(MotionDBIndex, void)
CLASS(CMotionSearchNode, void)
CLASS(CMotionSearchDB, void)

CMotionSearchNode& CMotionSearchNode::operator=(const CMotionSearchNode& other) {
    if (this == &other) return *this;
    // Each child is cloned through the copy constructor, which comes back here, so the whole
    // subtree is duplicated and the two trees share no nodes. Null entries stay null to keep
    // positions in line with the clusters.
    CUtlVector<std::unique_ptr<CMotionSearchNode>> children;
    for (const std::unique_ptr<CMotionSearchNode>& child : other.m_children)
        children.push_back(child ? std::make_unique<CMotionSearchNode>(*child) : nullptr);
    m_children = std::move(children);
    m_quantizer = other.m_quantizer;
    m_sampleCodes = other.m_sampleCodes;
    m_sampleIndices = other.m_sampleIndices;
    m_selectableSamples = other.m_selectableSamples;
    return *this;
}

// --- Searching ------------------------------------------------------------------------------------------

template <class Choose> CMotionSearchDB::Leaf CMotionSearchDB::Descend(Choose choose, MotionDBIndex* path) const {
    // A negative answer from choose ends the descent and is handed back as the cluster, so a
    // caller whose choose can refuse has to test it before using the leaf. A given path must start
    // without levels, as clusters are appended to it.
    Leaf leaf{&m_rootNode, -1};
    for (int level = 0;; ++level) {
        leaf.cluster = choose(leaf.node->m_quantizer);
        if (leaf.cluster < 0) return leaf;
        if (path) path->AppendCluster(leaf.cluster);
        const CMotionSearchNode* child = leaf.node->m_children[leaf.cluster].get();
        // The node returned is the one that holds the last cluster, because samples are stored
        // there by cluster. An index has room for three clusters, so level 2 is the last even
        // where a child exists.
        if (!child || level + 1 == MotionDBIndex::kMaxLevels) return leaf;
        leaf.node = child;
    }
}

CMotionSearchDB::Leaf CMotionSearchDB::FindNearestLeaf(FeatureView features, MotionDBIndex* path) const {
    auto choose = [&](const CVectorQuantizer& quantizer) {
        return std::max(0, quantizer.FindNearestCentroid(features)); // nothing is near what isn't a number
    };
    return Descend(choose, path);
}

CMotionSearchDB::Leaf CMotionSearchDB::FindLeaf(MotionDBIndex index) const {
    // The index needs at least one level. With 0x25020007, two levels, the loop runs once and
    // enters child 2 of the root; the leaf is cluster 5 of that node, and 7 is the place in it.
    Leaf leaf{&m_rootNode, index.GetLastCluster()};
    for (int level = 0; level + 1 < index.GetLevelCount(); ++level) {
        const CMotionSearchNode* child = leaf.node->m_children[index.GetCluster(level)].get();
        if (!child) break;
        leaf.node = child;
    }
    return leaf;
}

MotionSearchResult_t CMotionSearchDB::FindNearestSample(FeatureView query, FeatureView weights, FeatureView lower,
                                                        FeatureView upper,
                                                        const std::function<bool(int)>& isLeftOut) const {
    const Wanted wanted{query, weights, lower, upper, isLeftOut};
    // The descent doesn't turn back: it may end in a cluster where each sample is out of bounds or
    // left out, or find no cluster at all. Both cases lead to the wider search.
    const Leaf nearest = Descend([&](const CVectorQuantizer& quantizer) {
        return quantizer.FindNearestCentroidInBounds(query, weights, lower, upper);
    });
    const MotionSearchResult_t found = nearest.cluster < 0 ? MotionSearchResult_t() : FindInLeaf(nearest, wanted);
    return found.m_nSample < 0 ? FindInOtherLeaves(wanted) : found;
}

MotionSearchResult_t CMotionSearchDB::FindInLeaf(const Leaf& leaf, const Wanted& wanted) const {
    // What each part of a code adds to the distance.
    float distances[SampleSubCodes::kCount][CProductQuantizer::kMaxCentroids];
    // The weighted squared distance is a sum over features, so each piece's share can be worked
    // out once per centroid, and a sample then costs one lookup per piece. With centre 1, residual
    // 0.5, wanted 2 and weight 2, the feature is 1.5 and adds (2 * 0.5)² = 1.
    const FeatureView centre = leaf.GetCentre();
    const int pieces = m_residualQuantizer.m_subQuantizers.Count();
    int begin = 0;
    for (int piece = 0; piece < pieces; ++piece) {
        const CVectorQuantizer& quantizer = m_residualQuantizer.m_subQuantizers[piece];
        for (int i = 0; i < quantizer.m_nCentroids; ++i) {
            float& distance = distances[piece][i] = 0;
            int d = begin;
            for (float value : quantizer.GetCentroid(i)) {
                const float feature = centre[d] + value;
                if (feature < wanted.lower[d] || feature > wanted.upper[d]) {
                    // One feature out of bounds rules out every sample with this centroid: a sum
                    // that includes FLT_MAX can't be less than the initial best distance.
                    distance = FLT_MAX;
                    break;
                }
                const float difference = wanted.weights[d] * (wanted.features[d] - feature);
                distance += difference * difference;
                ++d;
            }
        }
        begin += quantizer.m_nDimensions;
    }

    MotionSearchResult_t best;
    const CUtlVector<SampleCode>& codes = leaf.node->m_sampleCodes[leaf.cluster];
    // Selectable samples must come first in the leaf; those behind them are never scored but can
    // still be decoded.
    for (int i = 0; i < leaf.node->m_selectableSamples[leaf.cluster]; ++i) {
        float distance = 0;
        for (int piece = 0; piece < pieces; ++piece)
            distance += distances[piece][codes[i].m_subCode.m_Centroids[piece]];
        const int32_t sample = leaf.node->m_sampleIndices[leaf.cluster][i];
        // The distance is compared first, so the callback runs only for samples that would become
        // the best. On a tie the earlier sample stays.
        if (distance < best.m_flDistance && !(wanted.isLeftOut && wanted.isLeftOut(sample))) best = {distance, sample};
    }
    return best;
}

// The nearest first. Most are left out at a glance: what their samples add to the centre can't reach the bounds.
MotionSearchResult_t CMotionSearchDB::FindInOtherLeaves(const Wanted& wanted) const {
    // The range of residuals in each dimension, over all centroids. If they run from -0.5 to 0.5,
    // a centre of 2 covers 1.5 to 2.5, and an upper bound of 1.4 excludes the leaf.
    MotionFeatures least, most;
    least.fill(FLT_MAX), most.fill(-FLT_MAX);
    int begin = 0;
    for (const CVectorQuantizer& quantizer : m_residualQuantizer.m_subQuantizers) {
        for (int i = 0; i < quantizer.m_nCentroids; ++i) {
            int d = begin;
            for (float value : quantizer.GetCentroid(i)) {
                least[d] = std::min(least[d], value);
                most[d] = std::max(most[d], value);
                ++d;
            }
        }
        begin += quantizer.m_nDimensions;
    }

    std::vector<std::pair<float, Leaf>> leaves;
    const auto collect = [&](const auto& self, const CMotionSearchNode& node, int level) -> void {
        for (int cluster = 0; cluster < node.m_quantizer.m_nCentroids; ++cluster) {
            const CMotionSearchNode* child = node.m_children[cluster].get();
            // The same depth limit as in Descend, so both see the same leaves.
            if (child && level + 1 < MotionDBIndex::kMaxLevels) {
                self(self, *child, level + 1);
                continue;
            }
            const Leaf leaf{&node, cluster};
            const FeatureView centre = leaf.GetCentre();
            float distance = 0;
            bool canPass = true;
            for (size_t d = 0; d < centre.size() && canPass; ++d) {
                // Passing means only that some combination of residuals might fit; FindInLeaf
                // makes the exact test.
                canPass = centre[d] + least[d] <= wanted.upper[d] && centre[d] + most[d] >= wanted.lower[d];
                const float difference = wanted.weights[d] * (wanted.features[d] - centre[d]);
                distance += difference * difference;
            }
            if (canPass) leaves.emplace_back(distance, leaf);
        }
    };
    collect(collect, m_rootNode, 0);
    std::ranges::stable_sort(leaves, {}, &std::pair<float, Leaf>::first);
    // Leaves are ordered by the distance of their centres, so the first hit ends the search
    // although a later leaf could hold a closer sample.
    for (const auto& [distance, leaf] : leaves)
        if (const MotionSearchResult_t found = FindInLeaf(leaf, wanted); found.m_nSample >= 0) return found;
    return {};
}

void CMotionSearchDB::DecodeSample(int sample, std::span<float> out) const {
    const MotionDBIndex index = m_codeIndices[sample];
    const Leaf leaf = FindLeaf(index);
    // The centre has to be written first, since the decoded residual is added on top of it. The
    // output needs room for all features.
    std::ranges::copy(leaf.GetCentre(), out.begin());
    m_residualQuantizer.AddDecoded(leaf.node->m_sampleCodes[leaf.cluster][index.GetPlace()], out);
}

// --- Checking -------------------------------------------------------------------------------------------

bool CMotionSearchDB::IsValid(int dimensions) const {
    if (IsEmpty()) return true;
    // FindInOtherLeaves keeps its ranges in arrays of kMaxFeatures, so more dimensions would write
    // past their end.
    if (dimensions < 1 || dimensions > kMaxFeatures || m_residualQuantizer.m_nDimensions != dimensions ||
        !m_residualQuantizer.IsValid())
        return false;
    // FindInLeaf uses these numbers as positions in its distance table, which is filled only up to
    // the centroid count.
    auto isCodeValid = [&](const SampleCode& code) {
        for (int i = 0; i < m_residualQuantizer.m_subQuantizers.Count(); ++i)
            if (code.m_subCode.m_Centroids[i] >= m_residualQuantizer.m_subQuantizers[i].m_nCentroids) return false;
        return true;
    };
    auto isLeafValid = [&](const CMotionSearchNode& node, int cluster) {
        if (!node.m_sampleCodes.IsValidIndex(cluster) || !node.m_sampleIndices.IsValidIndex(cluster) ||
            !node.m_selectableSamples.IsValidIndex(cluster))
            return false;
        const CUtlVector<SampleCode>& codes = node.m_sampleCodes[cluster];
        const CUtlVector<int32_t>& samples = node.m_sampleIndices[cluster];
        return codes.Count() == samples.Count() && node.m_selectableSamples[cluster] <= codes.Count() &&
               std::ranges::all_of(codes, isCodeValid) &&
               std::ranges::all_of(samples, [&](int sample) { return m_codeIndices.IsValidIndex(sample); });
    };
    // The level test also bounds the recursion. One child entry per centroid is required because a
    // chosen centroid is used directly as a position in m_children.
    auto isNodeValid = [&](const auto& self, const CMotionSearchNode& node, int level) -> bool {
        const CVectorQuantizer& quantizer = node.m_quantizer;
        if (level == MotionDBIndex::kMaxLevels || !quantizer.IsValid(CMotionSearchNode::kMaxClusters) ||
            quantizer.m_nDimensions != dimensions || node.m_children.Count() != quantizer.m_nCentroids)
            return false;
        for (int i = 0; i < quantizer.m_nCentroids; ++i)
            if (node.m_children[i] ? !self(self, *node.m_children[i], level + 1) : !isLeafValid(node, i)) return false;
        return true;
    };
    if (!isNodeValid(isNodeValid, m_rootNode, 0)) return false;
    // This must follow the check of the tree, as it reads the sample codes of a leaf without
    // testing that they exist. Clusters before the last need a child, and the last must have none.
    return std::ranges::all_of(m_codeIndices, [&](MotionDBIndex index) {
        const CMotionSearchNode* node = &m_rootNode;
        for (int level = 0; level < index.GetLevelCount(); ++level) {
            const int cluster = index.GetCluster(level);
            if (!node->m_children.IsValidIndex(cluster)) return false;
            const CMotionSearchNode* child = node->m_children[cluster].get();
            const bool isLast = level + 1 == index.GetLevelCount();
            if (isLast) return !child && index.GetPlace() < node->m_sampleCodes[cluster].Count();
            if (!child) return false;
            node = child;
        }
        // Only an index without levels gets here.
        return false;
    });
}
