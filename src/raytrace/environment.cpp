/*
 * Keeps triangles and instances that place other environments, and builds what rays search
 * through. UpdateAccelerationStructure brings the children up to date first and then calls
 * SetupAccelerationStructure, which builds the triangle tree if there are new triangles, refreshes
 * the instance boxes and builds the tree over them. Each child knows its parents through
 * m_Parents, with a list of instances for each, so adding, moving or removing an instance marks
 * whatever contains it as out of date.
 */
#include "boxtree.h"
#include "instancetree.h"

#include "morv0/logging.h"
#include "raytrace/raytrace.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <climits>
#include <utility>

namespace {

constexpr Vector EMPTY_MINS{FLT_MAX, FLT_MAX, FLT_MAX}, EMPTY_MAXS{-FLT_MAX, -FLT_MAX, -FLT_MAX};

// Slivers need the precision: their sides nearly cancel each other out. One without area gets infinite edges.
RayTracingTriangle_t MakeTriangle(int id, const Vector& p0, const Vector& p1, const Vector& p2, uint16_t flags) {
    double a[3], b[3], normal[3]; // a and b lead from P1 to the others
    for (int i = 0; i < 3; ++i) a[i] = double(p0[i]) - p1[i], b[i] = double(p2[i]) - p1[i];
    for (int i = 0; i < 3; ++i) normal[i] = b[(i + 1) % 3] * a[(i + 2) % 3] - b[(i + 2) % 3] * a[(i + 1) % 3];
    double length = std::sqrt(normal[0] * normal[0] + normal[1] * normal[1] + normal[2] * normal[2]);
    if (length > 0)
        for (double& n : normal) n /= length;

    // Drops the axis the normal leans to most, so the flat outline keeps the most area and
    // GetVertices divides by the largest component.
    int axis = 0;
    for (int i = 1; i < 3; ++i)
        if (std::abs(normal[i]) > std::abs(normal[axis])) axis = i;
    int c1 = (axis + 1) % 3, c2 = (axis + 2) % 3;
    double area = a[c1] * b[c2] - a[c2] * b[c1];

    RayTracingTriangle_t triangle;
    for (int i = 0; i < 3; ++i) triangle.normal[i] = float(normal[i]);
    triangle.d = float(normal[0] * p0.x + normal[1] * p0.y + normal[2] * p0.z);
    triangle.id = id;
    triangle.corner1 = {p1[c1], p1[c2]};
    // These turn an offset from P1 into weights: edge0 gives 1 at P2 and 0 at P0, edge1 the
    // reverse. With P1 at the origin, P0 at (2, 0) and P2 at (0, 2), area is 4, edge0 is (0, 0.5)
    // and edge1 is (0.5, 0).
    triangle.edge0 = {float(-a[c2] / area), float(a[c1] / area)};
    triangle.edge1 = {float(b[c2] / area), float(-b[c1] / area)};
    triangle.c1 = uint8_t(c1), triangle.c2 = uint8_t(c2);
    triangle.flags = flags;
    return triangle;
}

} // namespace

// Undoes MakeTriangle. Returns false if a corner isn't valid, as happens without area, where it
// divides by zero.
bool RayTracingTriangle_t::GetVertices(Vector& p0, Vector& p1, Vector& p2) const {
    int axis = 3 - c1 - c2;
    // This is one over the area in MakeTriangle: 0.25 for an area of 4, so an edge0.y of 0.5 puts
    // P0 at 0.5 / 0.25 = 2 from P1.
    double area = double(edge1.x) * edge0.y - double(edge1.y) * edge0.x;
    auto corner = [&](double x, double y) {
        x += corner1.x, y += corner1.y;
        Vector p;
        p[c1] = float(x), p[c2] = float(y);
        p[axis] = float((d - normal[c1] * x - normal[c2] * y) / normal[axis]);
        return p;
    };
    p0 = corner(edge0.y / area, -edge0.x / area);
    p1 = corner(0, 0);
    p2 = corner(-edge1.y / area, edge1.x / area);
    return p0.IsValid() && p1.IsValid() && p2.IsValid();
}

RayTracingEnvironment::RayTracingEnvironment() : m_vecMinBound(EMPTY_MINS), m_vecMaxBound(EMPTY_MAXS) {}

// Takes its own instances out first, so that no child keeps this environment as a parent.
// Instances that place this one stay with their parents but lose their environment, and get an
// empty box at the parent's next setup.
RayTracingEnvironment::~RayTracingEnvironment() {
    while (!m_Instances.empty()) RemoveInstance(m_Instances.back().get());
    for (const auto& [parent, first] : m_Parents) {
        parent->MarkOutOfDate();
        parent->m_bHasLostEnvironments = true;
        for (RayTracingInstance_t* instance = first; instance; instance = instance->m_pNext)
            instance->m_pEnvironment = nullptr;
    }
}

int RayTracingEnvironment::AddTriangle(int id, const Vector& p0, const Vector& p1, const Vector& p2,
                                       const Vector& color, uint16_t flags, uint64_t userValue) {
    // The corners wait here for the next build, and tell SetupAccelerationStructure that there is
    // something to build.
    m_NewCorners.insert(m_NewCorners.end(), {p0, p1, p2});
    if (!(m_nFlags & RTENV_NO_COLORS)) m_TriangleColors.AddToTail(color);
    if (!(m_nFlags & RTENV_NO_USER_VALUES)) m_TriangleUserValues.AddToTail(userValue);
    if (m_nFlags & RTENV_VERTEX_UVS) m_VertexUVs.AddMultipleToTail(3);
    // This index holds until a build drops a triangle and moves the last one into its place.
    return m_Triangles.AddToTail(MakeTriangle(id, p0, p1, p2, flags));
}

int RayTracingEnvironment::AddQuad(int id, const Vector& p0, const Vector& p1, const Vector& p2, const Vector& p3,
                                   const Vector& color) {
    int first = AddTriangle(id, p0, p1, p2, color);
    AddTriangle(id + 1, p0, p2, p3, color);
    return first;
}

void RayTracingEnvironment::SetTriangleUVs(int triangle, const Vector2D& uv0, const Vector2D& uv1,
                                           const Vector2D& uv2) {
    if (m_nFlags & RTENV_VERTEX_UVS) std::ranges::copy(std::array{uv0, uv1, uv2}, &m_VertexUVs[3 * triangle]);
}

void RayTracingEnvironment::ReserveTriangleColors(int count) {
    if (!(m_nFlags & RTENV_NO_COLORS)) m_TriangleColors.reserve(count);
}

void RayTracingEnvironment::ClearTriangles() {
    m_Triangles.clear();
    m_TriangleColors.clear();
    m_TriangleUserValues.clear();
    m_VertexUVs.clear();
    // BuildTriangleTree subtracts their number from that of all corners, so none may outlive its
    // triangle.
    m_NewCorners.clear();
    m_pTree = nullptr;
    m_vecMinBound = EMPTY_MINS, m_vecMaxBound = EMPTY_MAXS;
}

RayTracingInstance_t* RayTracingEnvironment::AddInstance(RayTracingEnvironment* child, const matrix3x4_t& transform,
                                                         uint64_t userValue) {
    // A loop of environments would keep Contains and UpdateAccelerationStructure calling
    // themselves without end.
    if (child->Contains(this)) {
        Warning("An object can't be placed in itself for ray tracing.\n");
        return nullptr;
    }
    RayTracingInstance_t* instance = m_Instances.emplace_back(new RayTracingInstance_t).get();
    instance->m_pNext = std::exchange(child->m_Parents[this], instance);
    if (instance->m_pNext) instance->m_pNext->m_pPrevious = instance;
    instance->m_nIndex = m_Instances.Count() - 1;
    instance->m_pEnvironment = child;
    instance->m_nUserValue = userValue;
    SetInstanceTransform(instance, transform);
    return instance;
}

// Climbs from `other` to its parents and theirs, looking for this one, rather than searching down
// through the instances.
bool RayTracingEnvironment::Contains(const RayTracingEnvironment* other) const {
    return other == this ||
           std::ranges::any_of(other->m_Parents, [this](const auto& parent) { return Contains(parent.first); });
}

// An instance that is flattened or lies nowhere gets an empty box, so that no ray looks for it.
void RayTracingEnvironment::SetInstanceTransform(RayTracingInstance_t* instance, const matrix3x4_t& transform) {
    MarkOutOfDate();
    instance->m_Transform = transform;
    bool hasInverse = MatrixInverseGeneral(transform, instance->m_InverseTransform);
    Vector &mins = instance->m_vecWorldMins, &maxs = instance->m_vecWorldMaxs;
    const RayTracingEnvironment* child = instance->m_pEnvironment;
    // Tells SetupAccelerationStructure which build the box was made from, so that it is measured
    // again once the child has been rebuilt.
    instance->m_nBuild = child ? child->m_nBuilds : 0;
    if (child && hasInverse && child->m_vecMinBound.x <= child->m_vecMaxBound.x) {
        TransformAABB(transform, child->m_vecMinBound, child->m_vecMaxBound, mins, maxs);
        if (mins.IsValid() && maxs.IsValid()) return;
    }
    mins = EMPTY_MINS, maxs = EMPTY_MAXS;
}

void RayTracingEnvironment::RemoveInstance(RayTracingInstance_t* instance) {
    const int index = instance ? instance->m_nIndex : -1;
    // Ignores null, and an instance of another environment, whose index may fit here but whose
    // address does not.
    if (!m_Instances.IsValidIndex(index) || m_Instances[index].get() != instance) return;
    MarkOutOfDate();
    if (instance->m_pEnvironment) {
        auto& parents = instance->m_pEnvironment->m_Parents;
        const auto parent = parents.find(this);
        // Closes the gap in the list; without a previous one, the head in the map moves on
        // instead. Erasing an empty entry keeps the child from marking a parent that no longer
        // places it.
        if (instance->m_pNext) instance->m_pNext->m_pPrevious = instance->m_pPrevious;
        (instance->m_pPrevious ? instance->m_pPrevious->m_pNext : parent->second) = instance->m_pNext;
        if (!parent->second) parents.erase(parent);
    }
    m_InstanceTree.clear(); // it points to the instances
    m_Instances.FastRemove(index);
    if (index < m_Instances.Count()) m_Instances[index]->m_nIndex = index; // the last one has taken its place
}

// Whoever contains something out of date is out of date as well, so there is nothing to do twice.
void RayTracingEnvironment::MarkOutOfDate() {
    if (!std::exchange(m_bUpToDate, false)) return;
    for (const auto& [parent, first] : m_Parents) parent->MarkOutOfDate();
}

void RayTracingEnvironment::BuildTriangleTree() {
    // Triangles of earlier builds have their corners in their records only.
    std::vector<Vector> corners(3 * m_Triangles.size() - m_NewCorners.size());
    // With 10 triangles, 4 of them new, there is room for 30 - 12 = 18 old corners, and the new
    // triangles start at 6.
    int triangle = int(corners.size()) / 3;
    for (int i = 0; i < triangle; ++i)
        m_Triangles[i].GetVertices(corners[3 * i], corners[3 * i + 1], corners[3 * i + 2]);
    corners.insert(corners.end(), m_NewCorners.begin(), m_NewCorners.end());
    m_NewCorners = {};

    // Drops the triangles that no ray can hit.
    while (triangle < m_Triangles.Count()) {
        Vector p0, p1, p2;
        if (m_Triangles[triangle].GetVertices(p0, p1, p2)) {
            ++triangle;
            continue;
        }
        // Fills the gap from the end, so `triangle` stays and the moved entry is tested next.
        // Arrays that the flags leave empty are skipped.
        auto replaceWithLast = [triangle](auto& entries, int each) {
            if (entries.empty()) return;
            for (int i = 0; i < each; ++i) entries[triangle * each + i] = entries[entries.size() - each + i];
            entries.resize(entries.size() - each);
        };
        replaceWithLast(m_Triangles, 1);
        replaceWithLast(m_TriangleColors, 1);
        replaceWithLast(m_TriangleUserValues, 1);
        replaceWithLast(m_VertexUVs, 3);
        replaceWithLast(corners, 3);
    }

    int leafSize = m_bNoSplit ? INT_MAX : m_nFlags & RTENV_LARGE_LEAVES ? 32 : 4;
    m_pTree =
        corners.empty() ? nullptr : std::make_unique<RayTracingBoxTree>(BuildBoxTree(m_Triangles, corners, leafSize));
}

void RayTracingEnvironment::SetupAccelerationStructure() {
    if (!m_NewCorners.empty()) BuildTriangleTree();
    // Starts again from the triangles alone, so the box can shrink when instances move or go.
    m_vecMinBound = m_pTree ? m_pTree->mins : EMPTY_MINS;
    m_vecMaxBound = m_pTree ? m_pTree->maxs : EMPTY_MAXS;

    for (auto& instance : m_Instances)
        if (!instance->m_pEnvironment || instance->m_nBuild != instance->m_pEnvironment->m_nBuilds)
            SetInstanceTransform(instance.get(), instance->m_Transform); // the box inside is another one
    m_InstanceTree = BuildInstanceTree(m_Instances);
    if (!m_InstanceTree.empty()) {
        m_vecMinBound = VectorMin(m_vecMinBound, m_InstanceTree[0].mins);
        m_vecMaxBound = VectorMax(m_vecMaxBound, m_InstanceTree[0].maxs);
    }
    // Instances that place this one now hold an older number, so their parents measure them again.
    ++m_nBuilds;
    for (const auto& [parent, first] : m_Parents) parent->MarkOutOfDate();
}

bool RayTracingEnvironment::UpdateAccelerationStructure() {
    if (m_bUpToDate) return false;
    // Children come first, since the setup reads their bounds and m_nBuilds. One placed many times
    // is built once, as later calls return at once.
    for (auto& instance : m_Instances)
        if (instance->m_pEnvironment) instance->m_pEnvironment->UpdateAccelerationStructure();
    SetupAccelerationStructure();
    // Set after the setup, which may call SetInstanceTransform and so clear it.
    m_bUpToDate = true;
    return true;
}
