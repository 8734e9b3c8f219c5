#include "agglomerator.h"
#include "hulllimits.h"
#include "meshprocessing/quadricsimplifier.h"

#include "mathlib/angles.h"
#include "morv0/mathfn.h"

#include <algorithm>
#include <vector>

namespace {

constexpr float STEEP = 1e12f; // a tangent that is as good as infinite

// Merges the planes of a hull into fewer ones.
class CDualHullAgglomerator : public CFeAgglomerator {
public:
    CDualHullAgglomerator(const CQuickHull& hull, float tanMaxAngle);
    // At most `target` planes, relative to m_vCenter, where merging allows it.
    std::vector<Plane_t> GetPlanes(int target) const;

    const Vector m_vCenter;

private:
    struct Cluster {
        Vector normal; // the sum of the faces' normals times their areas
        float offset;  // the sum of the faces' distances times their areas
        float weight;
        float sharpness = 1; // more where neighbours meet at an acute angle: tilting moves the edge far there
    };
    float GetMergeCost(int a, int b) const override;
    void OnMerged(int merged, int a, int b, std::span<const int> neighbours) override;
    float Sharpness(const Cluster& a, const Cluster& b) const;
    void MergeNearlyCoplanar(std::vector<bool>& isChosen, int& count) const;

    std::vector<Cluster> m_Clusters;
    const float m_flTanMaxAngle;
};

CDualHullAgglomerator::CDualHullAgglomerator(const CQuickHull& hull, float tanMaxAngle)
    : CFeAgglomerator(hull.m_Faces.Count()), m_vCenter(CenterOf(hull)), m_flTanMaxAngle(tanMaxAngle) {
    for (const QuickHullFace_t& face : hull.m_Faces)
        m_Clusters.push_back({face.plane.normal * face.area, -face.plane.DistanceTo(m_vCenter) * face.area, face.area});
    for (const QuickHullHalfEdge_t& edge : hull.m_HalfEdges) {
        Cluster &a = m_Clusters[edge.face], &b = m_Clusters[hull.m_HalfEdges[edge.twin].face];
        a.sharpness = std::max(a.sharpness, Sharpness(a, b));
    }
    for (const QuickHullHalfEdge_t& edge : hull.m_HalfEdges) AddLink(edge.face, hull.m_HalfEdges[edge.twin].face);
    Run();
}

// 1 unless the faces look away from each other.
float CDualHullAgglomerator::Sharpness(const Cluster& a, const Cluster& b) const {
    Vector u = VectorNormalized(a.normal), w = VectorNormalized(b.normal);
    float away = -DotProduct(u, w) * m_flTanMaxAngle, sine = CrossProduct(u, w).Length();
    if (!(away > 0)) return 1;
    return away + 1e-8f < sine ? 1 / (sine - away) : STEEP;
}

float CDualHullAgglomerator::GetMergeCost(int i, int j) const {
    const Cluster &a = m_Clusters[i], &b = m_Clusters[j];
    Vector merged = a.normal + b.normal;
    auto tilt = [&](const Cluster& cluster) { // the tangent of the angle that its plane turns by
        float sine = CrossProduct(cluster.normal, merged).Length(), cosine = DotProduct(cluster.normal, merged);
        return (sine * 1e-12f + 1e-18f < cosine ? sine / cosine : STEEP) * cluster.sharpness;
    };
    float tiltA = tilt(a), tiltB = tilt(b);
    bool isTooMuch = tiltA > m_flTanMaxAngle || tiltB > m_flTanMaxAngle;
    return K_logf(a.weight * tiltA + b.weight * tiltB) + (isTooMuch ? 90 : 0);
}

void CDualHullAgglomerator::OnMerged(int, int i, int j, std::span<const int> neighbours) {
    const Cluster &a = m_Clusters[i], &b = m_Clusters[j];
    Cluster merged{a.normal + b.normal, a.offset + b.offset, a.weight + b.weight, std::max(a.sharpness, b.sharpness)};
    for (int neighbour : neighbours) {
        Cluster& other = m_Clusters[neighbour];
        float sharpness = Sharpness(other, merged);
        other.sharpness = std::max(other.sharpness, sharpness);
        merged.sharpness = std::max(merged.sharpness, sharpness);
    }
    m_Clusters.push_back(merged);
}

void CDualHullAgglomerator::MergeNearlyCoplanar(std::vector<bool>& isChosen, int& count) const {
    for (size_t i = 0; i < m_Children.size() && count > 4; ++i) {
        auto [first, second] = m_Children[i];
        if (!isChosen[first] || !isChosen[second]) continue;
        const Cluster &a = m_Clusters[first], &b = m_Clusters[second];
        float tangent = m_flTanMaxAngle / (std::max(a.sharpness, b.sharpness) * (m_flTanMaxAngle + 1));
        if (CrossProduct(a.normal, b.normal).Length() >= tangent * DotProduct(a.normal, b.normal)) continue;
        isChosen[first] = isChosen[second] = false, isChosen[LeafCount() + i] = true, --count;
    }
}

std::vector<Plane_t> CDualHullAgglomerator::GetPlanes(int target) const {
    std::vector<bool> isChosen(ClusterCount());
    std::fill_n(isChosen.begin(), LeafCount(), true);
    int count = LeafCount();
    MergeNearlyCoplanar(isChosen, count);
    for (size_t i = 0; i < m_Children.size() && count > target; ++i) {
        auto [a, b] = m_Children[i];
        if (isChosen[a] && isChosen[b]) isChosen[a] = isChosen[b] = false, isChosen[LeafCount() + i] = true, --count;
    }
    MergeNearlyCoplanar(isChosen, count);

    std::vector<Plane_t> planes;
    for (int i = 0; i < ClusterCount(); ++i) {
        const Cluster& cluster = m_Clusters[i];
        float length = cluster.normal.Length();
        if (isChosen[i] && length >= 1e-6f)
            planes.push_back({cluster.normal / length, cluster.offset / cluster.weight});
    }
    return planes;
}

// Splits the faces into triangles and joins vertices, so that few enough planes are left to choose from.
std::optional<CQuickHull> ReduceVertices(const HullSimplificationParams_t& params, const CQuickHull& hull) {
    CUtlVector<int> indices;
    for (const QuickHullFace_t& face : hull.m_Faces) {
        CUtlVector<int> edges = hull.EdgesOf(face);
        for (int i = 2; i < edges.Count(); ++i)
            for (int edge : {edges[0], edges[i - 1], edges[i]}) indices.push_back(hull.m_HalfEdges[edge].origin);
    }
    constexpr int MAX_TRIANGLES = 85;
    double tolerance = params.m_flDistanceTolerance;
    QuadricMesh_t mesh = SimplifyTriangles(hull.Positions(),
                                           indices,
                                           tolerance * tolerance,
                                           HullLimit(params.m_nMaxVertices),
                                           MAX_TRIANGLES,
                                           QuadricMeasure::Sum);
    CQuickHull reduced;
    if (!reduced.Construct(mesh.positions, 1e-6f)) return {};
    return reduced;
}

// The limits mean something else here than for the other algorithms: they have no upper end, and half-edges are counted
// in pairs.
bool IsWithinLimits(const CQuickHull& hull, const HullSimplificationParams_t& params) {
    const auto limit = [](int value, int least, int factor) { return value >= least ? int64_t(value) * factor : 256; };
    return hull.m_Faces.Count() <= limit(params.m_nMaxFaces, 4, 1) &&
           hull.m_HalfEdges.Count() <= limit(params.m_nMaxHalfEdges, 6, 2) &&
           hull.m_Vertices.Count() <= limit(params.m_nMaxVertices, 4, 1);
}

} // namespace

std::optional<CQuickHull> CreateAgglomeratedHull(const HullSimplificationParams_t& params, const CQuickHull& hull) {
    std::optional<CQuickHull> reduced = ReduceVertices(params, hull);
    if (!reduced) return CreateVertexReducedHull(params, hull);
    CDualHullAgglomerator agglomerator(*reduced, K_tanf(params.m_flMergeAngle * kDegreesToRadians));
    CQuickHull result;
    for (int target = HullLimit(params.m_nMaxFaces);
         result.ConstructFromPlanes(agglomerator.GetPlanes(target), 1e-6f, {});) {
        int faces = result.m_Faces.Count();
        if (target <= 4 || faces <= 4 || IsWithinLimits(result, params)) {
            result.Translate(agglomerator.m_vCenter);
            if (!ReachesFarBeyond(result, hull)) return result;
            break;
        }
        const int fewer = target - target / 16;
        target = (fewer - 1 <= faces ? fewer : faces) - 1;
    }
    // So few planes meet far away from a thin shape, or nowhere. These hulls stay within the old one, or close to it.
    return IsWithinLimits(*reduced, params) ? reduced : CreateVertexReducedHull(params, hull);
}
