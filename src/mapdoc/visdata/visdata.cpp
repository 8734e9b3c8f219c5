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
        const auto* cluster = ElementCast<CMapVisCluster>(GetOwnerNode());
        CMapNode* data = cluster ? cluster->GetParent() : nullptr;
        if (!data) return;
        data->InvalidateRenderables();
        data->ForEachChildNode([](CMapNode& other) { other.InvalidateRenderables(); });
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
        if (other && other->m_nCluster >= 0 && size_t(other->m_nCluster) < m_Visible.size() &&
            m_Visible[size_t(other->m_nCluster)])
            clusters.push_back(other);
    });
    std::ranges::sort(clusters, {}, &CMapVisCluster::m_nCluster);
    return clusters;
}

bool CMapVisCluster::IsVisibleFromSelectedCluster() const {
    return std::ranges::any_of(GetVisibleClusters(), &CMapVisCluster::IsSelected);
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
    const uint32_t hash = MurmurHash2({reinterpret_cast<const char*>(&m_nCluster), sizeof(m_nCluster)}, 0x3501A674);
    const auto channel = [&](int shift) { return uint8_t(51 + float(hash >> shift & 0x3ff) * (153.0f / 1023)); };
    return {channel(0), channel(10), channel(20), uint8_t(std::clamp(tolmer_vis_opacity.Get(), 0, 255))};
}

void CMapVisCluster::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    if (m_Boxes.empty()) return;
    world.AddBox(GetBoxAround(m_Boxes));
    local.AddBox(GetBoxAround(m_Boxes));
}

void CMapVisCluster::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    if (m_Boxes.empty()) return;
    matrix3x4_t inverse;
    MatrixInverseGeneral(transform, inverse);
    query.Transform(inverse);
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

CUtlVector<CMapVisCluster*> CMapVisData::GetSelectedClusters() const {
    CUtlVector<CMapVisCluster*> selected;
    ForEachChildNode([&](CMapNode& child) {
        if (auto* cluster = ElementCast<CMapVisCluster>(&child); cluster && cluster->IsSelected())
            selected.push_back(cluster);
    });
    return selected;
}

std::vector<CMapVisData::Segment_t> CMapVisData::GetShownSegments() const {
    const CUtlVector<CMapVisCluster*> selected = GetSelectedClusters();
    std::vector<Segment_t> shown;
    if (selected.Count() != 2) return shown;
    std::ranges::copy_if(m_Segments, std::back_inserter(shown), [&](const Segment_t& segment) {
        return std::ranges::all_of(selected, [&](const CMapVisCluster* cluster) {
            return cluster->SegmentTouches(segment.start, segment.end - segment.start);
        });
    });
    return shown;
}
