/*
 * Answers which visibility clusters see each other, and gives them colours, bounds and hit tests
 * from the boxes they consist of. Clusters are children of one data node and hold flags indexed by
 * cluster number, so questions about other clusters go through that parent. The parent caches
 * which clusters are selected; a helper on each cluster makes it drop the cache and redraw when
 * the selection changes. Segments are shown only while exactly two clusters are selected.
 */
#include "mapdoc/visdata/visdata.h"

#include "mapdoc/hittest.h"
#include "mapdoc/mapconvars.h"
#include "mathlib/ray.h"
#include "morv0/hash.h"

CLASS(CMapVisCluster, CMapNode)
CLASS(CMapVisData, CMapNode)

namespace {

// Nobody moves these nodes, and a selected one changes the colours of all.
class CVisSelectionHelper final : public CBaseHelper {
    int GetTransformCapabilities() const override { return 0; }
    void OnSelectionChanged(int) override {
        // The data node has this helper too, but its own selection changes nothing here.
        const auto* cluster = ElementCast<CMapVisCluster>(GetOwnerNode());
        if (auto* data = cluster ? ElementCast<CMapVisData>(cluster->GetParent()) : nullptr) data->OnClustersChanged();
    }
};

} // namespace

void CMapVisCluster::CreateHelpers() { AttachHelper(std::make_unique<CVisSelectionHelper>()); }
void CMapVisData::CreateHelpers() { AttachHelper(std::make_unique<CVisSelectionHelper>()); }

// --- Clusters -------------------------------------------------------------------------------------------

CUtlVector<CMapVisCluster*> CMapVisCluster::GetVisibleClusters() const {
    CUtlVector<CMapVisCluster*> clusters;
    const auto* data = ElementCast<CMapVisData>(GetParent());
    if (!data) return clusters;
    data->ForEachChildNode([&](CMapNode& child) {
        auto* other = ElementCast<CMapVisCluster>(&child);
        // A number outside the flags counts as not visible, so short or empty flags are no error.
        if (other && other->m_nCluster >= 0 && size_t(other->m_nCluster) < m_Visible.size() &&
            m_Visible[size_t(other->m_nCluster)])
            clusters.push_back(other);
    });
    // Children may stand in any order; sorting by number makes the result independent of it.
    std::ranges::sort(clusters, {}, &CMapVisCluster::m_nCluster);
    return clusters;
}

CUtlVector<CMapNode*> CMapVisCluster::GetLinkedNodes() const {
    const CUtlVector<CMapVisCluster*> clusters = GetVisibleClusters();
    return {clusters.begin(), clusters.end()};
}

// This reads the cluster's own flags at each selected number, not the flags of the selected
// clusters.
bool CMapVisCluster::IsVisibleFromSelectedCluster() const {
    const auto* data = ElementCast<CMapVisData>(GetParent());
    return data && std::ranges::any_of(data->GetSelectedClusters(), [this](const CMapVisCluster* selected) {
               const int number = selected->m_nCluster;
               return number >= 0 && size_t(number) < m_Visible.size() && m_Visible[size_t(number)];
           });
}

static AABB_t GetBoxAround(std::span<const AABB_t> boxes) {
    AABB_t all;
    for (const AABB_t& box : boxes) all.AddBox(box);
    return all;
}

bool CMapVisCluster::SegmentTouches(const Vector& start, const Vector& delta) const {
    return std::ranges::any_of(m_Boxes, [&](const AABB_t& box) {
        return IsBoxIntersectingRay({box.m_vMinBounds, box.m_vMaxBounds}, start, delta);
    });
}

Color CMapVisCluster::GetRenderColor() const {
    // Hashing the number gives a cluster the same colour each time, while neighbouring numbers get
    // unrelated ones.
    const uint32_t hash = MurmurHash2({reinterpret_cast<const char*>(&m_nCluster), sizeof(m_nCluster)}, 0x3501A674);
    // Each channel takes 10 bits of the hash and maps them to a middle range from 51 up to about
    // 204: 512 gives 127. That avoids very dark and very bright colours.
    const auto channel = [&](int shift) { return uint8_t(51 + float(hash >> shift & 0x3ff) * (153.0f / 1023)); };
    return {channel(0), channel(10), channel(20), uint8_t(std::clamp(tolmer_vis_opacity.Get(), 0, 255))};
}

// The same box goes into both bounds, so the boxes are taken as world coordinates of a node that
// isn't moved. Without boxes both stay as they were.
void CMapVisCluster::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    if (m_Boxes.empty()) return;
    world.AddBox(GetBoxAround(m_Boxes));
    local.AddBox(GetBoxAround(m_Boxes));
}

void CMapVisCluster::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    if (m_Boxes.empty()) return;
    matrix3x4_t inverse;
    MatrixInverseGeneral(transform, inverse);
    // The query is taken into the space of the boxes and has to be taken back at the end, since
    // the caller goes on using it. Don't return in between.
    query.Transform(inverse);
    // One test against the box around all of them spares testing each when the rays miss the
    // cluster.
    if (query.RaysIntersectBox(GetBoxAround(m_Boxes)))
        for (const AABB_t& box : m_Boxes) query.HitTestBox(box, this);
    query.Transform(transform);
}

// --- All of them ----------------------------------------------------------------------------------------

CMapVisCluster* CMapVisData::GetCluster(int number) const {
    CMapVisCluster* found = nullptr;
    ForEachChildNode([&](CMapNode& child) {
        if (auto* cluster = ElementCast<CMapVisCluster>(&child); cluster && cluster->m_nCluster == number)
            found = cluster;
    });
    return found;
}

const std::vector<CMapVisCluster*>& CMapVisData::GetSelectedClusters() const {
    if (m_Selected) return *m_Selected;
    // An empty list is cached as well, which differs from having no list yet. The reference
    // returned is good only until OnClustersChanged drops the list.
    m_Selected.emplace();
    ForEachChildNode([&](CMapNode& child) {
        if (auto* cluster = ElementCast<CMapVisCluster>(&child); cluster && cluster->IsSelected())
            m_Selected->push_back(cluster);
    });
    return *m_Selected;
}

// Thousands may be selected one by one: all that is drawn has asked for the selected ones before.
void CMapVisData::OnClustersChanged() {
    if (!m_Selected) return;
    // The list goes first, so that whatever is drawn anew collects the selection afresh.
    m_Selected.reset();
    InvalidateRenderables();
    ForEachChildNode([](CMapNode& cluster) { cluster.InvalidateRenderables(); });
}

std::vector<CMapVisData::Segment_t> CMapVisData::GetShownSegments() const {
    const std::vector<CMapVisCluster*>& selected = GetSelectedClusters();
    std::vector<Segment_t> shown;
    // A segment belongs to a pair of clusters: it has to touch at least one box of both.
    if (selected.size() != 2) return shown;
    std::ranges::copy_if(m_Segments, std::back_inserter(shown), [&](const Segment_t& segment) {
        return std::ranges::all_of(selected, [&](const CMapVisCluster* cluster) {
            return cluster->SegmentTouches(segment.start, segment.end - segment.start);
        });
    });
    return shown;
}
