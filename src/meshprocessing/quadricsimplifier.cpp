#include "meshprocessing/quadricsimplifier.h"

#include "indexedheap.h"

#include "mathlib/lanes.h"

#include <Imath/ImathVec.h>

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>
#include <memory>
#include <optional>

namespace {

using Imath::V3d;
using Imath::V3f;

constexpr double TINY = DBL_MIN * 1000; // below this a square has no direction any more
// How much worse it is to move an open border than a surface.
constexpr double BorderWeight(QuadricMeasure measure) { return measure == QuadricMeasure::Sum ? 2 : 1000; }
constexpr double PENALTY = 0.05; // of the largest error, for ugly triangles
constexpr int GOOD_VALENCE = 6;

V3d Normalized(const V3d& v) { return v.length2() > TINY ? v / std::sqrt(v.length2()) : V3d(0); }

// How far a point lies from a number of planes: the weighted sum of the squared distances, as a function of the point.
struct Quadric {
    double xx = 0, xy = 0, xz = 0, yy = 0, yz = 0, zz = 0;
    V3d linear{0};
    double constant = 0;
    double weight = 0;

    void AddPlane(const V3d& normal, const V3d& point, double planeWeight) {
        double d = -normal.dot(point);
        V3d n = normal * planeWeight;
        xx += n.x * normal.x, xy += n.x * normal.y, xz += n.x * normal.z;
        yy += n.y * normal.y, yz += n.y * normal.z, zz += n.z * normal.z;
        linear += n * d;
        constant += planeWeight * d * d;
    }
    Quadric& operator+=(const Quadric& q) {
        xx += q.xx, xy += q.xy, xz += q.xz, yy += q.yy, yz += q.yz, zz += q.zz;
        linear += q.linear, constant += q.constant, weight += q.weight;
        return *this;
    }
    double At(const V3d& p) const {
        V3d m(xx * p.x + xy * p.y + xz * p.z, xy * p.x + yy * p.y + yz * p.z, xz * p.x + yz * p.y + zz * p.z);
        return m.dot(p) + 2 * linear.dot(p) + constant;
    }
    // The point with the smallest value, where there is a single one.
    std::optional<V3d> Minimum() const {
        V3d a(yy * zz - yz * yz, xz * yz - xy * zz, xy * yz - xz * yy);
        V3d b(a.y, xx * zz - xz * xz, xy * xz - xx * yz), c(a.z, b.z, xx * yy - xy * xy);
        double determinant = xx * a.x + xy * a.y + xz * a.z;
        if (!(determinant > TINY)) return {};
        return V3d(a.dot(linear), b.dot(linear), c.dot(linear)) / -determinant;
    }
};

// 1 for an equilateral triangle, more for a thinner one: the circle around it over twice the circle within. Half of
// the time goes into this, so all roots are taken at once.
float Thinness(const std::array<V3d, 3>& p, const V3d& across) {
    Float4 sides = SquareRoot(
        Float4{float((p[1] - p[0]).length2()), float((p[2] - p[1]).length2()), float((p[0] - p[2]).length2()), 0});
    return sides[0] * sides[1] * sides[2] * (sides[0] + sides[1] + sides[2]) / (4 * float(across.length2()));
}

// Nearly all vertices have few neighbours: these lie in the vertex itself, where they come along with it.
template <class T> class ShortList {
public:
    T* begin() { return m_pMore ? m_pMore->data() : m_Few; }
    T* end() { return begin() + m_nCount; }
    const T* begin() const { return m_pMore ? m_pMore->data() : m_Few; }
    const T* end() const { return begin() + m_nCount; }
    int size() const { return m_nCount; }
    bool empty() const { return m_nCount == 0; }

    void push_back(const T& entry) {
        if (m_nCount == kFew && !m_pMore) m_pMore = std::make_unique<std::vector<T>>(m_Few, m_Few + kFew);
        if (m_pMore) m_pMore->resize(std::max<size_t>(m_pMore->size(), m_nCount + 1));
        begin()[m_nCount++] = entry;
    }
    // The last entry fills the gap: sums depend on the order.
    void Erase(const T& entry) {
        T* found = std::find(begin(), end(), entry);
        if (found != end()) *found = begin()[--m_nCount];
    }
    void Clear() { m_nCount = 0, m_pMore = nullptr; }

private:
    static constexpr int kFew = 8;
    std::unique_ptr<std::vector<T>> m_pMore; // all of them, once there were more
    int m_nCount = 0;
    T m_Few[kFew];
};

// Memory that will be read soon: waiting for it takes most of the time in large meshes.
template <class T> void Prefetch(const T& value) {
    const char* first = reinterpret_cast<const char*>(&value);
    for (size_t i = 0; i < sizeof(T); i += 64) __builtin_prefetch(first + i);
    __builtin_prefetch(first + sizeof(T) - 1);
}

class Simplifier {
public:
    Simplifier(std::span<const Vector> positions, std::span<const int> indices, double maxError, int maxVertices,
               int maxTriangles, QuadricMeasure measure);
    void Run();
    QuadricMesh_t Result() const;

private:
    struct Spoke {
        int edge, vertex; // the one that it leads to
        bool operator==(const Spoke&) const = default;
    };
    struct Vertex {
        ShortList<Spoke> spokes;
        ShortList<int> faces;
        bool isOnBorder = false;
    };
    struct Edge {
        std::array<int, 2> vertices; // ascending
        int faceCount = 0;
        V3d target{0};
        double error = 0;

        int Other(int vertex) const { return vertices[0] + vertices[1] - vertex; }
    };
    struct Face {
        std::array<int, 3> vertices;
        V3f normal{0}; // these two are only compared
        float thinness = 0;
        bool isLive = true;
        bool Has(int v) const { return vertices[0] == v || vertices[1] == v || vertices[2] == v; }
        int Corner(int v) const { return vertices[0] == v ? 0 : vertices[1] == v ? 1 : 2; }
    };

    std::array<V3d, 3> Corners(const Face& face) const {
        return {m_Positions[face.vertices[0]], m_Positions[face.vertices[1]], m_Positions[face.vertices[2]]};
    }
    static V3d Across(const std::array<V3d, 3>& p) { return (p[1] - p[0]).cross(p[2] - p[0]); }

    void AddFace(const std::array<int, 3>& vertices);
    int FindEdge(int a, int b) const; // -1 when there is none
    void HoldBorder(const Edge& edge);
    void FindBorder(int vertex);
    int CountCommonNeighbours(int a, int b);
    bool MovesWell(const Edge& edge, int vertex, double& cost) const;
    // What is not wanted now never will be: costs only matter once the mesh is small enough, and it doesn't grow.
    bool IsWanted(double cost) const {
        return cost <= m_flMaxError || m_nVertices > m_nMaxVertices || m_nTriangles > m_nMaxTriangles;
    }
    void FindTarget(Edge& edge) const;
    double FindLeastCost(const Edge& edge) const;
    double FindCost(const Edge& edge);
    void Collapse(int edge);
    void PrefetchNext() const;

    std::vector<V3d> m_Positions; // of the vertices; most of the time goes into reading them
    QuadricMeasure m_Measure;
    std::vector<Quadric> m_Quadrics;
    std::vector<Vertex> m_Vertices;
    std::vector<Edge> m_Edges;            // the living ones are in the queue
    std::vector<uint8_t> m_AreCostsKnown; // of the edges; else the queue has the least that they may be
    std::vector<Face> m_Faces;
    std::vector<int> m_VertexMarks;
    int m_nMark = 0;
    double m_flMaxError;
    int m_nMaxVertices, m_nMaxTriangles, m_nVertices, m_nTriangles;

    CIndexedHeap<double> m_Queue; // edges by what their collapse costs
};

Simplifier::Simplifier(std::span<const Vector> positions, std::span<const int> indices, double maxError,
                       int maxVertices, int maxTriangles, QuadricMeasure measure)
    : m_Measure(measure), m_Quadrics(positions.size()), m_Vertices(positions.size()), m_flMaxError(maxError),
      m_nMaxVertices(maxVertices), m_nMaxTriangles(maxTriangles) {
    for (const Vector& p : positions) m_Positions.emplace_back(p.x, p.y, p.z);
    m_Faces.reserve(indices.size() / 3);
    m_Edges.reserve(indices.size() / 2 + 1);
    for (size_t i = 0; i + 2 < indices.size(); i += 3) {
        std::array<int, 3> v{indices[i], indices[i + 1], indices[i + 2]};
        bool isThere = std::ranges::all_of(v, [&](int j) { return j >= 0 && j < int(positions.size()); });
        if (isThere && v[0] != v[1] && v[1] != v[2] && v[2] != v[0]) AddFace(v);
    }
    for (const Edge& edge : m_Edges)
        if (edge.faceCount == 1) HoldBorder(edge);

    m_VertexMarks.resize(m_Vertices.size());
    for (int i = 0; i < int(m_Vertices.size()); ++i) FindBorder(i);
    m_nTriangles = int(m_Faces.size());
    m_nVertices = int(std::ranges::count_if(m_Vertices, [](const Vertex& vertex) { return !vertex.faces.empty(); }));

    m_AreCostsKnown.resize(m_Edges.size());
    for (int i = 0; i < int(m_Edges.size()); ++i) {
        FindTarget(m_Edges[i]);
        m_Queue.Update(i, FindLeastCost(m_Edges[i]));
    }
}

void Simplifier::AddFace(const std::array<int, 3>& vertices) {
    int index = int(m_Faces.size());
    Face& face = m_Faces.emplace_back(Face{vertices});
    V3d across = Across(Corners(face));
    V3d normal = Normalized(across);
    face.normal = V3f(normal);
    face.thinness = Thinness(Corners(face), across);
    double area = across.length() / 2;
    for (int i = 0; i < 3; ++i) {
        int a = vertices[i], b = vertices[(i + 1) % 3];
        m_Vertices[a].faces.push_back(index);
        if (normal != V3d(0)) {
            m_Quadrics[a].AddPlane(normal, m_Positions[vertices[0]], area);
            m_Quadrics[a].weight += area;
        }
        int edge = FindEdge(a, b);
        if (edge < 0) {
            edge = int(m_Edges.size());
            m_Edges.push_back({{std::min(a, b), std::max(a, b)}});
            m_Vertices[a].spokes.push_back({edge, b});
            m_Vertices[b].spokes.push_back({edge, a});
        }
        ++m_Edges[edge].faceCount;
    }
}

int Simplifier::FindEdge(int a, int b) const {
    if (m_Vertices[a].spokes.size() > m_Vertices[b].spokes.size()) std::swap(a, b);
    for (const Spoke& spoke : m_Vertices[a].spokes)
        if (spoke.vertex == b) return spoke.edge;
    return -1;
}

// An upright plane along the border makes it costly to leave it.
void Simplifier::HoldBorder(const Edge& edge) {
    auto [a, b] = edge.vertices;
    V3d along = m_Positions[b] - m_Positions[a];
    for (int face : m_Vertices[a].faces) {
        if (!m_Faces[face].Has(b)) continue;
        V3d normal = Normalized(along.cross(Normalized(Across(Corners(m_Faces[face])))));
        if (normal == V3d(0)) return;
        for (int vertex : {a, b}) {
            m_Quadrics[vertex].AddPlane(normal, m_Positions[a], BorderWeight(m_Measure) * along.length2());
            m_Quadrics[vertex].weight += along.length2();
        }
    }
}

// Marks the vertex when that has changed.
void Simplifier::FindBorder(int vertex) {
    const bool isOnBorder = std::ranges::any_of(
        m_Vertices[vertex].spokes, [this](const Spoke& spoke) { return m_Edges[spoke.edge].faceCount == 1; });
    if (std::exchange(m_Vertices[vertex].isOnBorder, isOnBorder) != isOnBorder) m_VertexMarks[vertex] = m_nMark;
}

int Simplifier::CountCommonNeighbours(int a, int b) {
    ++m_nMark;
    for (const Spoke& spoke : m_Vertices[b].spokes) m_VertexMarks[spoke.vertex] = m_nMark;
    return int(std::ranges::count_if(m_Vertices[a].spokes,
                                     [this](const Spoke& spoke) { return m_VertexMarks[spoke.vertex] == m_nMark; }));
}

// Finds out what it costs that triangles get thinner. False when one that stays would vanish or turn over.
bool Simplifier::MovesWell(const Edge& edge, int vertex, double& cost) const {
    for (int index : m_Vertices[vertex].faces) {
        const Face& face = m_Faces[index];
        if (face.Has(edge.Other(vertex))) continue;
        int corner = face.Corner(vertex);
        std::array<V3d, 3> after{
            edge.target, m_Positions[face.vertices[(corner + 1) % 3]], m_Positions[face.vertices[(corner + 2) % 3]]};
        V3d across = Across(after);
        double square = across.length2(), turn = across.dot(V3d(face.normal));
        if (square < 5e-5 * 5e-5 || turn < 0 || turn * turn < 0.25 * square) return false;
        cost += std::max(0.0f, Thinness(after, across) - face.thinness) * PENALTY * std::max(m_flMaxError, 0.0);
        if (!IsWanted(cost)) return false;
    }
    return true;
}

// Where the edge's vertices would meet, and how far the surface moves by that.
void Simplifier::FindTarget(Edge& edge) const {
    auto [a, b] = edge.vertices;
    Quadric quadric = m_Quadrics[a];
    quadric += m_Quadrics[b];
    if (std::optional<V3d> minimum = quadric.Minimum())
        edge.target = *minimum;
    else
        edge.target = quadric.At(m_Positions[b]) <= quadric.At(m_Positions[a]) ? m_Positions[b] : m_Positions[a];
    edge.error = quadric.At(edge.target) / (m_Measure == QuadricMeasure::Mean ? quadric.weight : 1);
}

// Both give DBL_MAX when the edge can't collapse or costs too much. Most edges never come to the front of the queue, so
// what takes long waits until then.
double Simplifier::FindLeastCost(const Edge& edge) const {
    auto [a, b] = edge.vertices;
    const Vertex &first = m_Vertices[a], &second = m_Vertices[b];
    int valence = int(first.spokes.size() + second.spokes.size()) - 2 - edge.faceCount;
    double cost = edge.error + std::max(valence - GOOD_VALENCE, 0) * PENALTY * std::max(m_flMaxError, 0.0);
    bool canCollapse = edge.faceCount == 1 || (edge.faceCount == 2 && !(first.isOnBorder && second.isOnBorder));
    return canCollapse && IsWanted(cost) ? cost : DBL_MAX;
}

double Simplifier::FindCost(const Edge& edge) {
    const auto [a, b] = edge.vertices;
    double cost = FindLeastCost(edge);
    return cost < DBL_MAX && MovesWell(edge, a, cost) && MovesWell(edge, b, cost) && CountCommonNeighbours(a, b) <= 2
               ? cost
               : DBL_MAX;
}

// The second vertex takes over everything that the first one has.
void Simplifier::Collapse(int index) {
    auto [a, b] = m_Edges[index].vertices;
    for (const int vertex : {a, b})
        for (const Spoke& spoke : m_Vertices[vertex].spokes) {
            Prefetch(m_Vertices[spoke.vertex]);
            Prefetch(m_Quadrics[spoke.vertex]);
            Prefetch(m_Edges[spoke.edge]);
        }
    ++m_nMark;
    Vertex &gone = m_Vertices[a], &kept = m_Vertices[b];
    m_Positions[b] = m_Edges[index].target;
    m_Quadrics[b] += m_Quadrics[a];
    for (int i : gone.faces) {
        Face& face = m_Faces[i];
        if (face.Has(b)) {
            face.isLive = false;
            --m_nTriangles;
            for (int vertex : face.vertices)
                if (vertex != a) m_Vertices[vertex].faces.Erase(i);
        } else {
            face.vertices[face.Corner(a)] = b;
            face.normal = V3f(Normalized(Across(Corners(face))));
            kept.faces.push_back(i);
        }
    }
    for (auto [edge, other] : gone.spokes) {
        if (other == b || FindEdge(other, b) >= 0) {
            m_Vertices[other].spokes.Erase({edge, a});
            m_VertexMarks[other] = m_nMark; // it has a neighbour less
            m_Queue.Remove(edge);
        } else {
            m_Edges[edge].vertices = {std::min(other, b), std::max(other, b)};
            std::ranges::replace(m_Vertices[other].spokes, Spoke{edge, a}, Spoke{edge, b});
            kept.spokes.push_back({edge, other});
        }
    }
    gone.spokes.Clear(), gone.faces.Clear();
    --m_nVertices;
    for (int face : kept.faces) {
        std::array<V3d, 3> corners = Corners(m_Faces[face]);
        m_Faces[face].thinness = Thinness(corners, Across(corners));
    }
    for (const Spoke& spoke : kept.spokes)
        for (const Spoke& next : m_Vertices[spoke.vertex].spokes) {
            Prefetch(m_Edges[next.edge]);
            m_Queue.PrefetchPlace(next.edge);
        }
    for (auto [edge, other] : kept.spokes) {
        const auto hasOther = [&, other = other](int face) { return m_Faces[face].Has(other); };
        m_Edges[edge].faceCount = int(std::ranges::count_if(kept.faces, hasOther));
        FindTarget(m_Edges[edge]);
    }
    for (const Spoke& spoke : kept.spokes) // of a neighbour's edges, only this one has changed, or gone
        if (m_Vertices[spoke.vertex].isOnBorder || m_Edges[spoke.edge].faceCount == 1) FindBorder(spoke.vertex);
    FindBorder(b);
    m_VertexMarks[b] = m_nMark;
    const auto hasChanged = [this](int vertex) { return m_VertexMarks[vertex] == m_nMark; };
    for (const Spoke& spoke : kept.spokes)
        for (const Spoke& next : m_Vertices[spoke.vertex].spokes) {
            // Most have their least cost already, and keep it.
            const bool isKnown = std::exchange(m_AreCostsKnown[next.edge], false);
            if (isKnown || hasChanged(spoke.vertex) || hasChanged(next.vertex))
                m_Queue.Update(next.edge, FindLeastCost(m_Edges[next.edge]));
        }
}

// What the first edges of the queue will need, one kind after the other: each says where the next one lies.
void Simplifier::PrefetchNext() const {
    std::array<int, 5> edges;
    int count = 0;
    m_Queue.VisitFirst(int(edges.size()), [&](int edge) { Prefetch(m_Edges[edges[count++] = edge]); });
    const std::span<const int> next(edges.data(), count);
    for (const int edge : next)
        for (const int vertex : m_Edges[edge].vertices) Prefetch(m_Vertices[vertex]);
    for (const int edge : next)
        for (const int vertex : m_Edges[edge].vertices)
            for (const int face : m_Vertices[vertex].faces) Prefetch(m_Faces[face]);
    for (const int edge : next)
        for (const int vertex : m_Edges[edge].vertices)
            for (const Spoke& spoke : m_Vertices[vertex].spokes) Prefetch(m_Positions[spoke.vertex]);
}

void Simplifier::Run() {
    constexpr int kLargeMesh = 20'000; // vertices; smaller ones stay in the processor's cache
    const bool isLarge = m_nVertices > kLargeMesh;
    while (m_nVertices > 4 && !m_Queue.IsEmpty() && m_Queue.TopKey() < DBL_MAX && IsWanted(m_Queue.TopKey())) {
        if (isLarge) PrefetchNext();
        const int edge = m_Queue.Top();
        if (std::exchange(m_AreCostsKnown[edge], true))
            Collapse(edge);
        else
            m_Queue.Update(edge, FindCost(m_Edges[edge]));
    }
}

QuadricMesh_t Simplifier::Result() const {
    QuadricMesh_t mesh;
    std::vector<int> newIndices(m_Vertices.size());
    for (size_t i = 0; i < m_Vertices.size(); ++i) {
        const V3d& p = m_Positions[i];
        if (!m_Vertices[i].faces.empty())
            newIndices[i] = mesh.positions.AddToTail({float(p.x), float(p.y), float(p.z)});
    }
    for (const Face& face : m_Faces)
        if (face.isLive)
            for (int vertex : face.vertices) mesh.indices.push_back(newIndices[vertex]);
    return mesh;
}

} // namespace

QuadricMesh_t SimplifyTriangles(std::span<const Vector> positions, std::span<const int> indices, double maxError,
                                int maxVertices, int maxTriangles, QuadricMeasure measure) {
    Simplifier simplifier(positions, indices, maxError, maxVertices, maxTriangles, measure);
    simplifier.Run();
    return simplifier.Result();
}
