#include "hulllimits.h"
#include "indexedheap.h"

#include "mathlib/angles.h"

#include <algorithm>
#include <cmath>
#include <compare>
#include <vector>

namespace {

// Where a piece of surface lies, how large it is and where it looks on average.
struct Moments {
    Vector areaVector, centroid;
    float area = 0;

    void Add(const Moments& other) {
        float share = area + other.area > 0 ? other.area / (area + other.area) : 0;
        centroid = VectorLerp(centroid, other.centroid, share);
        areaVector += other.areaVector;
        area += other.area;
    }
};

// Faces of the source hull that have become one. All positions are relative to the hull's centre.
struct Patch {
    Moments moments;
    Plane_t plane;
    std::vector<Vector> corners; // of all its source faces
    std::vector<int> borders;
};

struct MergeCost {
    bool isBeyondAngle;
    float cost;
    auto operator<=>(const MergeCost&) const = default;
};

// Two patches side by side, and what would come of merging them.
struct Border {
    int patches[2];
    Plane_t plane{};
    float error = 0; // how far the farthest corner lies from the plane

    int Other(int patch) const { return patches[0] + patches[1] - patch; }
};

class FaceMerger {
public:
    FaceMerger(const HullSimplificationParams_t& params, const CQuickHull& hull);
    std::optional<CQuickHull> Run();

private:
    void AddPatch(const CQuickHull& hull, const QuickHullFace_t& face);
    MergeCost Evaluate(Border& border) const;
    void Merge(int border);
    bool UpdateResult();

    const HullSimplificationParams_t& m_Params;
    const float m_flSineLimit, m_flWeldRatio;
    const Vector m_vCenter;
    std::vector<Patch> m_Patches; // merged ones have no corners
    int m_nPatches;
    std::vector<Border> m_Borders;
    CIndexedHeap<MergeCost> m_Queue;
    std::optional<CQuickHull> m_Result;
    bool m_bIsCurrent = false;
};

FaceMerger::FaceMerger(const HullSimplificationParams_t& params, const CQuickHull& hull)
    : m_Params(params), m_flSineLimit(std::sin(params.m_flMergeAngle * kDegreesToRadians)),
      m_flWeldRatio(GetWeldRatio(hull, params)), m_vCenter(CenterOf(hull)), m_nPatches(hull.m_Faces.Count()) {
    for (const QuickHullFace_t& face : hull.m_Faces) AddPatch(hull, face);
    for (const QuickHullHalfEdge_t& edge : hull.m_HalfEdges) {
        int neighbour = hull.m_HalfEdges[edge.twin].face, index = int(m_Borders.size());
        if (edge.face > neighbour) continue;
        m_Borders.push_back({{edge.face, neighbour}});
        m_Patches[edge.face].borders.push_back(index);
        m_Patches[neighbour].borders.push_back(index);
        m_Queue.Update(index, Evaluate(m_Borders[index]));
    }
}

void FaceMerger::AddPatch(const CQuickHull& hull, const QuickHullFace_t& face) {
    Patch& patch = m_Patches.emplace_back();
    for (int edge : hull.EdgesOf(face))
        patch.corners.push_back(hull.m_Vertices[hull.m_HalfEdges[edge].origin].position - m_vCenter);
    for (size_t i = 2; i < patch.corners.size(); ++i) {
        const Vector &a = patch.corners[0], &b = patch.corners[i - 1], &c = patch.corners[i];
        Vector areaVector = CrossProduct(b - a, c - a) * 0.5f;
        patch.moments.Add({areaVector, (a + b + c) / 3, areaVector.Length()});
    }
    patch.plane = {face.plane.normal, DotProduct(face.plane.normal, patch.moments.centroid)};
}

MergeCost FaceMerger::Evaluate(Border& border) const {
    const Patch &a = m_Patches[border.patches[0]], &b = m_Patches[border.patches[1]];
    Moments moments = a.moments;
    moments.Add(b.moments);
    border.plane.normal = VectorNormalized(moments.areaVector);
    border.plane.distance = DotProduct(border.plane.normal, moments.centroid);

    float lowest = 0, highest = 0; // the plane goes through the middle, so there are corners on both sides
    for (const Patch* patch : {&a, &b})
        for (const Vector& corner : patch->corners) {
            float distance = border.plane.DistanceTo(corner);
            lowest = std::min(lowest, distance), highest = std::max(highest, distance);
        }
    border.error = std::max(highest, -lowest);
    // At a sharp edge the faces lie back to back, where the sine is small again.
    float sine = CrossProduct(a.plane.normal, b.plane.normal).Length();
    bool isFlat = m_flSineLimit > 0 && sine <= m_flSineLimit && DotProduct(a.plane.normal, b.plane.normal) > 0;
    return {!isFlat, (highest - lowest) * moments.area};
}

void FaceMerger::Merge(int index) {
    auto [kept, gone] = m_Borders[index].patches;
    Patch &patch = m_Patches[kept], &other = m_Patches[gone];
    patch.plane = m_Borders[index].plane;
    patch.moments.Add(other.moments);
    patch.corners.insert(patch.corners.end(), other.corners.begin(), other.corners.end());

    // One border to each neighbour is enough.
    std::vector<int> borders;
    for (int border : other.borders) std::ranges::replace(m_Borders[border].patches, gone, kept);
    patch.borders.insert(patch.borders.end(), other.borders.begin(), other.borders.end());
    for (int border : patch.borders) {
        int neighbour = m_Borders[border].Other(kept);
        bool isDouble = neighbour == kept || std::ranges::any_of(borders, [&](int earlier) {
                            return m_Borders[earlier].Other(kept) == neighbour;
                        });
        if (isDouble) {
            m_Queue.Remove(border);
            if (neighbour != kept) std::erase(m_Patches[neighbour].borders, border);
        } else {
            borders.push_back(border);
        }
    }
    patch.borders = std::move(borders);
    other = {};
    --m_nPatches;
    m_bIsCurrent = false;
    for (int border : patch.borders) m_Queue.Update(border, Evaluate(m_Borders[border]));
}

// Makes the hull between the patches' planes. Where there is none, the last one stays.
bool FaceMerger::UpdateResult() {
    if (m_bIsCurrent) return true;
    std::vector<Plane_t> planes;
    for (const Patch& patch : m_Patches) {
        if (patch.corners.empty()) continue;
        const Vector& normal = patch.plane.normal;
        float center = DotProduct(normal, m_vCenter); // no plane may pass behind it
        planes.push_back({normal, center + std::max(0.0f, DotProduct(normal, patch.moments.centroid))});
    }
    CQuickHull hull;
    if (!hull.ConstructFromPlanes(planes, m_flWeldRatio, m_vCenter)) return false;
    m_Result = std::move(hull);
    return m_bIsCurrent = true;
}

std::optional<CQuickHull> FaceMerger::Run() {
    while (!m_Queue.IsEmpty() && m_nPatches > 4) {
        bool mustMerge = m_nPatches > HullLimit(m_Params.m_nMaxFaces) || !m_Queue.TopKey().isBeyondAngle ||
                         m_Params.m_flDistanceTolerance > m_Borders[m_Queue.Top()].error;
        if (!mustMerge && (!UpdateResult() || !ExceedsLimits(*m_Result, m_Params))) break;
        Merge(m_Queue.Top());
    }
    UpdateResult();
    return std::move(m_Result);
}

} // namespace

std::optional<CQuickHull> CreateFaceMergedHull(const HullSimplificationParams_t& params, const CQuickHull& hull) {
    HullSimplificationParams_t careful = params;
    for (;;) {
        std::optional<CQuickHull> result = FaceMerger(careful, hull).Run();
        if (result && !ReachesFarBeyond(*result, hull)) return result;
        // Only the limits and the tolerance ask for it now: so few planes meet far away from the shape.
        if (!(careful.m_flMergeAngle > 0)) return CreateVertexReducedHull(params, hull);
        careful.m_flMergeAngle = careful.m_flMergeAngle > 0.5f ? careful.m_flMergeAngle / 2 : 0;
    }
}
