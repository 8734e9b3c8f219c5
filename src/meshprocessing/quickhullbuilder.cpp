#include "quickhullbuilder.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

using V3d = CQuickHullBuilder::V3d;

CQuickHullBuilder::CQuickHullBuilder(std::span<const V3d> points, double tolerance)
    : m_Points(points), m_flTolerance(tolerance), m_flVisible(4 * tolerance), m_flOutside(8 * tolerance),
      m_NextWaiting(points.size(), -1) {}

bool CQuickHullBuilder::Build() {
    if (!MakeTetrahedron()) return false;
    while (!m_Queue.IsEmpty() && !m_bFailed) AddPoint(m_Queue.Top());
    return !m_bFailed;
}

// --- Faces and the points outside of them ----------------------------------------------------------------------

int CQuickHullBuilder::AddTriangle(int a, int b, int c) {
    const auto take = [](std::vector<int>& unused, auto& all) {
        if (unused.empty()) {
            all.emplace_back();
            return int(all.size()) - 1;
        }
        const int index = unused.back();
        unused.pop_back();
        return index;
    };
    const int face = take(m_UnusedFaces, m_Faces);
    const int first = take(m_UnusedHalfEdges, m_HalfEdges), second = take(m_UnusedHalfEdges, m_HalfEdges),
              third = take(m_UnusedHalfEdges, m_HalfEdges);
    m_HalfEdges[first] = {a, face, second, third, -1};
    m_HalfEdges[second] = {b, face, third, first, -1};
    m_HalfEdges[third] = {c, face, first, second, -1};
    m_Faces[face] = {first};
    m_Farthest.resize(m_Faces.size());
    m_Farthest[face] = -1;
    ++m_nNewFaces;
    FitPlane(face);
    m_Faces[face].isFlipped = Above(m_Faces[face], m_Interior) > 0;
    return face;
}

// Most faces are replaced while the hull grows.
void CQuickHullBuilder::FindUnused() {
    m_nNewFaces = 0;
    m_UnusedFaces.clear(), m_UnusedHalfEdges.clear();
    std::vector<bool> isUsed(m_HalfEdges.size());
    for (int face = 0; face < int(m_Faces.size()); ++face) {
        if (m_Faces[face].isGone) {
            m_UnusedFaces.push_back(face);
            continue;
        }
        int edge = m_Faces[face].edge;
        do isUsed[edge] = true, edge = m_HalfEdges[edge].next;
        while (edge != m_Faces[face].edge);
    }
    for (int edge = 0; edge < int(isUsed.size()); ++edge)
        if (!isUsed[edge]) m_UnusedHalfEdges.push_back(edge);
}

// The plane that the corners come closest to. Without an area it has no normal; no edge is convex there then, so the
// face is merged with a neighbour.
void CQuickHullBuilder::FitPlane(int index) {
    Face& face = m_Faces[index];
    V3d sum(0), across(0), first = m_Points[m_HalfEdges[face.edge].origin];
    int count = 0, edge = face.edge;
    do {
        int next = m_HalfEdges[edge].next;
        V3d p = m_Points[m_HalfEdges[edge].origin] - first, q = m_Points[m_HalfEdges[next].origin] - first;
        sum += p, across += p.cross(q), ++count;
        edge = next;
    } while (edge != face.edge);
    double length = across.length();
    face.centroid = first + sum / count;
    face.normal = length > 0 ? across / length : V3d(0);
    face.d = face.normal.dot(face.centroid);
    face.area = length / 2;
}

void CQuickHullBuilder::Wait(int face, int point) {
    m_NextWaiting[point] = std::exchange(m_Faces[face].waiting, point);
}

void CQuickHullBuilder::Remove(int face) {
    m_Faces[face].isGone = true;
    m_Queue.Remove(face);
    for (int point = m_Faces[face].waiting; point >= 0; point = m_NextWaiting[point]) m_Orphans.push_back(point);
    m_Faces[face].waiting = -1;
}

void CQuickHullBuilder::FindFarthest(int face) {
    double best = m_flOutside;
    m_Farthest[face] = -1;
    for (int point = m_Faces[face].waiting; point >= 0; point = m_NextWaiting[point]) {
        double distance = Above(m_Faces[face], m_Points[point]);
        if (distance > best) best = distance, m_Farthest[face] = point;
    }
    if (m_Farthest[face] >= 0)
        m_Queue.Update(face, -best);
    else
        m_Queue.Remove(face);
}

// Gives each orphan to the face that it lies highest above. The others are inside.
void CQuickHullBuilder::AssignOrphans(std::span<const int> faces) {
    for (int point : m_Orphans) {
        double best = m_flOutside;
        int owner = -1;
        for (int face : faces) {
            double distance = Above(m_Faces[face], m_Points[point]);
            if (!m_Faces[face].isGone && distance > best) best = distance, owner = face;
        }
        if (owner >= 0) Wait(owner, point);
    }
    m_Orphans.clear();
    for (int face : faces)
        if (!m_Faces[face].isGone) FindFarthest(face);
}

// --- Beginning and growing -------------------------------------------------------------------------------------

// Four points that are far from each other. False when all lie on a point, a line or a plane.
bool CQuickHullBuilder::MakeTetrahedron() {
    int count = int(m_Points.size());
    auto farthest = [&](auto distance) {
        int best = -1;
        double most = 100 * m_flTolerance;
        for (int i = 0; i < count; ++i)
            if (double d = distance(m_Points[i]); d > most) most = d, best = i;
        return best;
    };
    std::array<int, 3> lowest{}, highest{};
    int axis = 0;
    for (int i = 0; i < 3; ++i) {
        auto [low, high] = std::ranges::minmax_element(m_Points, {}, [i](const V3d& p) { return p[i]; });
        lowest[i] = int(low - m_Points.begin()), highest[i] = int(high - m_Points.begin());
        auto extent = [&](int j) { return m_Points[highest[j]][j] - m_Points[lowest[j]][j]; };
        if (extent(i) > extent(axis)) axis = i;
    }
    int a = lowest[axis], b = highest[axis];
    V3d origin = m_Points[a], along = (m_Points[b] - origin).normalized();
    int c = farthest([&](const V3d& p) { return (p - origin).cross(along).length(); });
    if (c < 0) return false;
    V3d normal = along.cross(m_Points[c] - origin).normalized();
    int d = farthest([&](const V3d& p) { return std::abs(normal.dot(p - origin)); });
    if (d < 0) return false;
    if (normal.dot(m_Points[d] - origin) > 0) std::swap(b, c);

    m_Interior = (m_Points[a] + m_Points[b] + m_Points[c] + m_Points[d]) / 4;
    std::array faces{AddTriangle(a, b, c), AddTriangle(d, b, a), AddTriangle(d, c, b), AddTriangle(d, a, c)};
    // Each edge of the first triangle meets the second one of another; those meet each other at d.
    for (int i = 0; i < 3; ++i) {
        Link(i, 3 * (i + 1) + 1);
        Link(3 * (i + 1), 3 * ((i + 1) % 3 + 1) + 2);
    }
    for (int i = 0; i < count; ++i)
        if (i != a && i != b && i != c && i != d) m_Orphans.push_back(i);
    AssignOrphans(faces);
    return true;
}

// Replaces all faces that the point sees by a cone of new ones.
void CQuickHullBuilder::AddPoint(int seenFrom) {
    constexpr int MANY = 1 << 16; // for fewer, new memory costs less than looking for the old
    if (m_nNewFaces > std::max(MANY, int(m_Faces.size()) / 2)) FindUnused();
    int eye = m_Farthest[seenFrom];
    std::vector<int> cone;
    int before = -1;
    for (int edge : FindHorizon(m_Points[eye], seenFrom)) {
        int twin = m_HalfEdges[edge].twin, from = m_HalfEdges[edge].origin, to = m_HalfEdges[twin].origin;
        if (before >= 0 && m_HalfEdges[before].origin != from) m_bFailed = true;
        int face = AddTriangle(eye, from, to), first = m_Faces[face].edge;
        cone.push_back(face);
        Link(m_HalfEdges[first].next, twin);
        if (before >= 0) Link(before, first);
        before = m_HalfEdges[first].prev;
    }
    if (cone.size() < 3 || m_HalfEdges[before].origin != m_HalfEdges[m_HalfEdges[m_Faces[cone[0]].edge].next].origin)
        m_bFailed = true;
    if (m_bFailed) return;
    Link(before, m_Faces[cone[0]].edge);

    std::erase(m_Orphans, eye);
    MergeFlat(cone);
    AssignOrphans(cone);
    for (int face : m_Refitted)
        if (!m_Faces[face].isGone) FindFarthest(face);
    m_Refitted.clear();
}

// The edges around all faces that the eye sees, one after the other. These faces go.
std::vector<int> CQuickHullBuilder::FindHorizon(const V3d& eye, int face) {
    struct Visit {
        int edge, end; // looks at the edges of a face from one to the other
    };
    int first = m_Faces[face].edge, second = m_HalfEdges[first].next;
    std::vector<Visit> visits{{first, second}, {second, first}};
    std::vector<int> horizon;
    Remove(face);
    while (!visits.empty()) {
        int edge = visits.back().edge;
        if (edge == visits.back().end) {
            visits.pop_back();
            continue;
        }
        visits.back().edge = m_HalfEdges[edge].next;
        int across = FaceAcross(edge), twin = m_HalfEdges[edge].twin;
        if (m_Faces[across].isGone) continue;
        if (Above(m_Faces[across], eye) > m_flVisible) {
            Remove(across);
            visits.push_back({m_HalfEdges[twin].next, twin});
        } else {
            horizon.push_back(edge);
        }
    }
    return horizon;
}

// --- Merging ---------------------------------------------------------------------------------------------------

// The neighbour lies clearly behind the plane of the edge's face.
bool CQuickHullBuilder::IsConvex(int edge) const {
    return Above(m_Faces[m_HalfEdges[edge].face], m_Faces[FaceAcross(edge)].centroid) < -m_flVisible;
}

// Merges the face with its neighbours until no edge is left for which `isFlat` holds.
template <class IsFlat> void CQuickHullBuilder::MergeEdgesOf(int face, IsFlat isFlat) {
    for (bool isMerged = true; isMerged && !m_bFailed;) {
        isMerged = false;
        int edge = m_Faces[face].edge;
        do {
            isMerged = isFlat(edge);
            if (isMerged) MergeAcross(edge);
            edge = m_HalfEdges[edge].next;
        } while (!isMerged && edge != m_Faces[face].edge);
    }
}

// Merges new faces with what they lie in one plane with, and where the hull would have a dent.
void CQuickHullBuilder::MergeFlat(std::span<const int> cone) {
    for (int face : cone) {
        if (m_Faces[face].isGone || !m_Faces[face].isFlipped) continue;
        int widest = -1, edge = m_Faces[face].edge;
        double area = 0;
        do {
            if (double other = m_Faces[FaceAcross(edge)].area; other > area) area = other, widest = edge;
            edge = m_HalfEdges[edge].next;
        } while (edge != m_Faces[face].edge);
        if (widest >= 0) MergeAcross(widest);
        m_Faces[face].isFlipped = false;
    }
    // First by the planes of the larger faces, which are more certain.
    for (int face : cone)
        if (!m_Faces[face].isGone)
            MergeEdgesOf(face, [&](int edge) {
                bool isNeighbourLarger = m_Faces[FaceAcross(edge)].area >= m_Faces[face].area;
                return !IsConvex(isNeighbourLarger ? m_HalfEdges[edge].twin : edge);
            });
    for (int face : cone)
        if (!m_Faces[face].isGone)
            MergeEdgesOf(face, [&](int edge) { return !IsConvex(edge) || !IsConvex(m_HalfEdges[edge].twin); });
}

// The edge's face takes over the neighbour there.
void CQuickHullBuilder::MergeAcross(int edge) {
    int face = m_HalfEdges[edge].face, neighbour = FaceAcross(edge);
    // The border between the two may be several edges long.
    int before = m_HalfEdges[edge].prev, after = m_HalfEdges[edge].next;
    while (before != edge && FaceAcross(before) == neighbour) before = m_HalfEdges[before].prev;
    while (after != edge && FaceAcross(after) == neighbour) after = m_HalfEdges[after].next;
    if (before == edge || neighbour == face) { // nothing would be left, or the face has grown around others
        m_bFailed = true;
        return;
    }
    int first = m_HalfEdges[m_HalfEdges[m_HalfEdges[before].next].twin].next; // of the neighbour's other edges
    int last = m_HalfEdges[m_HalfEdges[m_HalfEdges[after].prev].twin].prev;
    for (int e = first; e != m_HalfEdges[last].next; e = m_HalfEdges[e].next) m_HalfEdges[e].face = face;
    m_HalfEdges[before].next = first, m_HalfEdges[first].prev = before;
    m_HalfEdges[last].next = after, m_HalfEdges[after].prev = last;

    size_t orphans = m_Orphans.size();
    Remove(neighbour);
    if (JoinWithNext(before) && first == last) last = before;
    if (JoinWithNext(last)) before = last;
    m_Faces[face].edge = before;
    if (m_HalfEdges[m_HalfEdges[before].next].next == before) { // an edge, not a face
        m_bFailed = true;
        return;
    }
    FitPlane(face);
    for (size_t i = orphans; i < m_Orphans.size();) {
        if (Above(m_Faces[face], m_Points[m_Orphans[i]]) > m_flOutside) {
            Wait(face, m_Orphans[i]);
            m_Orphans[i] = m_Orphans.back();
            m_Orphans.pop_back();
        } else {
            ++i;
        }
    }
}

// When the edge and the next one border on the same face, they become one, and the vertex between them goes.
bool CQuickHullBuilder::JoinWithNext(int edge) {
    HalfEdge &e = m_HalfEdges[edge], &next = m_HalfEdges[e.next];
    int across = FaceAcross(edge), twin = next.twin, third = m_HalfEdges[twin].prev;
    if (across != FaceAcross(e.next) || across == e.face) return false;
    if (m_HalfEdges[e.twin].next == third) { // a triangle, of which only the third edge is left
        twin = m_HalfEdges[third].twin;
        Remove(across);
    } else {
        m_Faces[across].edge = twin;
        m_HalfEdges[twin].next = m_HalfEdges[e.twin].next;
        m_HalfEdges[m_HalfEdges[twin].next].prev = twin;
    }
    e.next = next.next;
    m_HalfEdges[e.next].prev = edge;
    Link(edge, twin);
    FitPlane(m_HalfEdges[twin].face);
    m_Refitted.push_back(m_HalfEdges[twin].face);
    return true;
}
