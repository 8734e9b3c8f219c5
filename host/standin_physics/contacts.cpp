#include "standin_physics/contacts.h"

#include <BulletCollision/CollisionDispatch/btActivatingCollisionAlgorithm.h>
#include <BulletCollision/CollisionDispatch/btCollisionObjectWrapper.h>
#include <BulletCollision/CollisionDispatch/btManifoldResult.h>
#include <BulletCollision/CollisionShapes/btCapsuleShape.h>
#include <BulletCollision/CollisionShapes/btConvexPolyhedron.h>
#include <BulletCollision/CollisionShapes/btSphereShape.h>
#include <BulletCollision/CollisionShapes/btTriangleShape.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkEpaPenetrationDepthSolver.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkPairDetector.h>
#include <BulletCollision/NarrowPhaseCollision/btPointCollector.h>
#include <BulletCollision/NarrowPhaseCollision/btPolyhedralContactClipping.h>

namespace {

// Keeps the contacts of two shapes. Those of triangles are kept by their mesh.
class ContactAlgorithm : public btActivatingCollisionAlgorithm {
public:
    ContactAlgorithm(const btCollisionAlgorithmConstructionInfo& info, const btCollisionObjectWrapper* first,
                     const btCollisionObjectWrapper* second)
        : btActivatingCollisionAlgorithm(info, first, second), m_pContacts(info.m_manifold) {
        if (m_pContacts) return;
        m_pContacts = m_pOwn = m_dispatcher->getNewManifold(first->getCollisionObject(), second->getCollisionObject());
    }
    ~ContactAlgorithm() override {
        if (m_pOwn) m_dispatcher->releaseManifold(m_pOwn);
    }

    void processCollision(const btCollisionObjectWrapper* first, const btCollisionObjectWrapper* second,
                          const btDispatcherInfo&, btManifoldResult* result) override {
        result->setPersistentManifold(m_pContacts);
        FindContacts(*first, *second, m_pContacts->getContactBreakingThreshold(), *result);
        if (m_pOwn) result->refreshContactPoints();
    }
    btScalar calculateTimeOfImpact(btCollisionObject*, btCollisionObject*, const btDispatcherInfo&,
                                   btManifoldResult*) override {
        return 1;
    }
    void getAllContactManifolds(btManifoldArray& all) override {
        if (m_pOwn) all.push_back(m_pOwn);
    }

private:
    // Also where the shapes are apart, but not further than this.
    virtual void FindContacts(const btCollisionObjectWrapper& first, const btCollisionObjectWrapper& second,
                              btScalar reach, btManifoldResult& result) = 0;

    btPersistentManifold *m_pContacts, *m_pOwn = nullptr;
};

// --- Hulls ----------------------------------------------------------------------------------------------

// With a front and a back.
btConvexPolyhedron MakePolyhedron(const btTriangleShape& triangle) {
    btConvexPolyhedron made;
    btVector3 normal;
    triangle.calcNormal(normal);
    for (int i = 0; i < 3; ++i) {
        made.m_vertices.push_back(triangle.m_vertices1[i]);
        made.m_uniqueEdges.push_back(triangle.m_vertices1[(i + 1) % 3] - triangle.m_vertices1[i]);
    }
    for (const btVector3& outward : {normal, -normal}) {
        btFace& face = made.m_faces.expand();
        for (int axis = 0; axis < 3; ++axis) face.m_plane[axis] = outward[axis];
        face.m_plane[3] = -outward.dot(triangle.m_vertices1[0]);
    }
    return made;
}

template <class T> std::span<const T> GetAll(const btAlignedObjectArray<T>& list) {
    return {list.size() ? &list[0] : nullptr, size_t(list.size())};
}

// The direction in which two hulls are furthest apart, or least deep in each other.
class Separation {
public:
    Separation(const btConvexPolyhedron& a, const btConvexPolyhedron& b, const btTransform& fromBToA, btScalar reach)
        : m_A(a), m_B(b), m_FromBToA(fromBToA), m_Reach(reach) {}

    // How many corners have to be looked at for that.
    static int GetWork(const btConvexPolyhedron& a, const btConvexPolyhedron& b) {
        return a.m_faces.size() * b.m_vertices.size() + b.m_faces.size() * a.m_vertices.size();
    }

    // In the space of the first one, and towards it. Zero when they are further apart than the reach.
    btVector3 Find() {
        const btVector3& place = m_FromBToA.getOrigin();
        for (const btFace& face : GetAll(m_B.m_faces)) {
            const btVector3 outward = m_FromBToA.getBasis() * GetNormal(face);
            if (!Try(outward, GetExtent(m_A, outward).first - place.dot(outward) + face.m_plane[3])) return {0, 0, 0};
        }
        m_Advantage = m_Reach / 4; // else it would change to and fro, and find the borders between triangles
        for (const btFace& face : GetAll(m_A.m_faces)) {
            const btVector3 outward = GetNormal(face);
            const btScalar least = GetExtent(m_B, outward * m_FromBToA.getBasis()).first + place.dot(outward);
            if (!Try(-outward, least + face.m_plane[3])) return {0, 0, 0};
        }
        return TryEdges() ? m_Best : btVector3(0, 0, 0);
    }

private:
    static btVector3 GetNormal(const btFace& face) { return {face.m_plane[0], face.m_plane[1], face.m_plane[2]}; }
    static std::pair<btScalar, btScalar> GetExtent(const btConvexPolyhedron& hull, const btVector3& direction) {
        btScalar least = BT_LARGE_FLOAT, greatest = -BT_LARGE_FLOAT;
        for (const btVector3& corner : GetAll(hull.m_vertices)) {
            const btScalar place = corner.dot(direction);
            least = std::min(least, place), greatest = std::max(greatest, place);
        }
        return {least, greatest};
    }
    bool Try(const btVector3& direction, btScalar gap) {
        if (gap > m_Gap + m_Advantage) m_Gap = gap, m_Best = direction;
        return gap <= m_Reach;
    }
    bool TryEdges() {
        constexpr int kMostWork = 3000; // takes too long, and such hulls have sides for all directions
        const int edges = m_A.m_uniqueEdges.size() * m_B.m_uniqueEdges.size();
        if (edges * (m_A.m_vertices.size() + m_B.m_vertices.size()) > kMostWork) return true;
        for (const btVector3& edge : GetAll(m_B.m_uniqueEdges)) {
            const btVector3 along = m_FromBToA.getBasis() * edge;
            for (const btVector3& other : GetAll(m_A.m_uniqueEdges)) {
                const btVector3 across = along.cross(other);
                const btScalar length = across.length();
                if (length <= 0.0001f * along.length()) continue;
                const btVector3 direction = across / length;
                const auto [leastOfA, greatestOfA] = GetExtent(m_A, direction);
                const auto [leastOfB, greatestOfB] = GetExtent(m_B, direction * m_FromBToA.getBasis());
                const btScalar offset = m_FromBToA.getOrigin().dot(direction);
                if (!Try(direction, leastOfA - greatestOfB - offset) ||
                    !Try(-direction, leastOfB + offset - greatestOfA))
                    return false;
            }
        }
        return true;
    }

    const btConvexPolyhedron &m_A, &m_B;
    const btTransform m_FromBToA;
    const btScalar m_Reach;
    btScalar m_Gap = -BT_LARGE_FLOAT, m_Advantage = 0;
    btVector3 m_Best{0, 0, 0};
};

// The same for hulls with many sides, in the world. Less exact, but it looks at few of them.
btVector3 FindDirection(const btCollisionObjectWrapper& a, const btCollisionObjectWrapper& b, btScalar reach) {
    const auto &first = *static_cast<const btConvexShape*>(a.getCollisionShape()),
               &second = *static_cast<const btConvexShape*>(b.getCollisionShape());
    btVoronoiSimplexSolver simplex;
    btGjkEpaPenetrationDepthSolver depth;
    btGjkPairDetector detector(&first, &second, &simplex, &depth);
    btGjkPairDetector::ClosestPointInput input;
    input.m_transformA = a.getWorldTransform();
    input.m_transformB = b.getWorldTransform();
    const btScalar distance = first.getMargin() + second.getMargin() + reach;
    input.m_maximumDistanceSquared = distance * distance;
    btPointCollector closest;
    detector.getClosestPoints(input, closest, nullptr);
    return closest.m_hasResult ? closest.m_normalOnBInWorld : btVector3(0, 0, 0);
}

// Bullet keeps four points. These are the deepest one, and those that are furthest apart around it.
class FourPoints final : public btDiscreteCollisionDetectorInterface::Result {
public:
    explicit FourPoints(btManifoldResult& result) : m_Result(result) {}
    ~FourPoints() override {
        const auto take = [&](auto&& worth) {
            if (m_Points.empty()) return btVector3(0, 0, 0);
            const auto best = std::ranges::max_element(m_Points, {}, worth);
            const Point_t point = *best;
            m_Points.erase(best);
            m_Result.addContactPoint(m_Normal, point.place, point.distance);
            return point.place;
        };
        const btVector3 a = take([](const Point_t& point) { return -point.distance; });
        const btVector3 b = take([&](const Point_t& point) { return (point.place - a).length2(); });
        const btVector3 side = (b - a).cross(m_Normal);
        take([&](const Point_t& point) { return (point.place - a).dot(side); });
        take([&](const Point_t& point) { return -(point.place - a).dot(side); });
    }
    void setShapeIdentifiersA(int, int) override {}
    void setShapeIdentifiersB(int, int) override {}
    void addContactPoint(const btVector3& normal, const btVector3& place, btScalar distance) override {
        m_Normal = normal;
        m_Points.push_back({place, distance});
    }

private:
    struct Point_t {
        btVector3 place;
        btScalar distance;
    };
    btManifoldResult& m_Result;
    btVector3 m_Normal{0, 0, 0};
    std::vector<Point_t> m_Points;
};

class HullContacts final : public ContactAlgorithm {
public:
    using ContactAlgorithm::ContactAlgorithm;

private:
    static const btConvexPolyhedron& GetFaces(const btCollisionObjectWrapper& hull) {
        return *static_cast<const btPolyhedralConvexShape*>(hull.getCollisionShape())->getConvexPolyhedron();
    }
    void FindContacts(const btCollisionObjectWrapper& hull, const btCollisionObjectWrapper& other, btScalar reach,
                      btManifoldResult& result) override {
        const btTransform &place = hull.getWorldTransform(), &ofOther = other.getWorldTransform();
        const auto getNormal = [&](const btConvexPolyhedron& faces) {
            return place.getBasis() * Separation(GetFaces(hull), faces, place.inverseTimes(ofOther), reach).Find();
        };
        btVertexArray corners, clipped;
        FourPoints found(result);
        if (other.getCollisionShape()->getShapeType() != TRIANGLE_SHAPE_PROXYTYPE) {
            constexpr int kMostWork = 3000;
            const bool isSimple = Separation::GetWork(GetFaces(hull), GetFaces(other)) <= kMostWork;
            const btVector3 normal = isSimple ? getNormal(GetFaces(other)) : FindDirection(hull, other, reach);
            if (normal.isZero()) return;
            btPolyhedralContactClipping::clipHullAgainstHull(
                normal, GetFaces(hull), GetFaces(other), place, ofOther, -1e30f, reach, corners, clipped, found);
            return;
        }
        const auto& triangle = static_cast<const btTriangleShape&>(*other.getCollisionShape());
        const btVector3 normal = getNormal(MakePolyhedron(triangle));
        if (normal.isZero()) return;
        for (const btVector3& corner : triangle.m_vertices1) corners.push_back(ofOther * corner);
        btPolyhedralContactClipping::clipFaceAgainstHull(
            normal, GetFaces(hull), place, corners, clipped, -1e30f, reach, found);
    }
};

// --- Balls and capsules ---------------------------------------------------------------------------------

struct Line_t {
    btVector3 from, to;
    btVector3 At(btScalar fraction) const { return from.lerp(to, fraction); }
};

// Where two lines are closest to each other.
std::pair<btVector3, btVector3> FindClosestPoints(const Line_t& a, const Line_t& b) {
    const btVector3 alongA = a.to - a.from, alongB = b.to - b.from, between = a.from - b.from;
    const btScalar aa = alongA.length2(), bb = alongB.length2(), ab = alongA.dot(alongB), fromA = alongA.dot(between),
                   fromB = alongB.dot(between), square = aa * bb - ab * ab;
    const auto divide = [](btScalar value, btScalar by) { return by > 0 ? std::clamp(value / by, 0.0f, 1.0f) : 0; };
    btScalar onA = square > 0.0001f * aa * bb ? divide(ab * fromB - fromA * bb, square) : 0;
    const btScalar onB = divide(ab * onA + fromB, bb);
    onA = divide(ab * onB - fromA, aa);
    return {a.At(onA), b.At(onB)};
}

// A side of a hull, or a triangle as one sees it from there.
struct Side_t {
    std::vector<btVector3> corners;
    btVector3 normal;

    btScalar GetHeight(const btVector3& point) const { return (point - corners[0]).dot(normal); }
    // What of the line is above the side.
    std::optional<Line_t> Clip(const Line_t& line) const {
        btScalar begin = 0, end = 1;
        for (size_t i = 0; i < corners.size(); ++i) {
            const btVector3 &corner = corners[i], along = corners[(i + 1) % corners.size()] - corner;
            btVector3 outward = along.cross(normal);
            if (outward.dot(corners[(i + 2) % corners.size()] - corner) > 0) outward = -outward;
            const btScalar first = outward.dot(line.from - corner), last = outward.dot(line.to - corner);
            if (first > 0 && last > 0) return {};
            if (first > 0) begin = std::max(begin, first / (first - last));
            if (last > 0) end = std::min(end, first / (first - last));
        }
        if (begin > end) return {};
        return Line_t{line.At(begin), line.At(end)};
    }
};

class RoundContacts final : public ContactAlgorithm {
public:
    using ContactAlgorithm::ContactAlgorithm;

private:
    void FindContacts(const btCollisionObjectWrapper& first, const btCollisionObjectWrapper& second, btScalar reach,
                      btManifoldResult& result) override {
        const bool isFirst = !first.getCollisionShape()->isPolyhedral();
        const btCollisionObjectWrapper &round = isFirst ? first : second, &other = isFirst ? second : first;
        const btTransform& place = other.getWorldTransform();
        const auto [line, radius] = GetLine(*round.getCollisionShape(), place.inverseTimes(round.getWorldTransform()));
        const auto add = [&, radius = radius](const btVector3& point, const btVector3& normal, btScalar height) {
            const btScalar distance = height - radius;
            if (distance > reach) return;
            const btVector3 at = place * point, up = place.getBasis() * normal;
            if (isFirst) return result.addContactPoint(up, at, distance);
            result.addContactPoint(-up, at + up * distance, distance);
        };

        const std::vector<Side_t> sides = GetSides(*other.getCollisionShape(), line);
        const auto getHeight = [&](const Side_t& side) {
            return std::min(side.GetHeight(line.from), side.GetHeight(line.to));
        };
        const Side_t& nearest = *std::ranges::max_element(sides, {}, getHeight);
        if (getHeight(nearest) > radius + reach) return;
        if (const std::optional<Line_t> above = nearest.Clip(line)) {
            for (const btVector3& point : {above->from, above->to}) {
                const btScalar height = nearest.GetHeight(point);
                add(point - nearest.normal * height, nearest.normal, height);
            }
            return;
        }
        if (getHeight(nearest) <= 0) return;
        // Beside an edge.
        std::pair<btVector3, btVector3> closest;
        btScalar least = BT_LARGE_FLOAT;
        for (const Side_t& side : sides)
            for (size_t i = 0; i < side.corners.size(); ++i) {
                const auto points =
                    FindClosestPoints(line, {side.corners[i], side.corners[(i + 1) % side.corners.size()]});
                const btScalar distance = points.first.distance(points.second);
                if (distance < least) least = distance, closest = points;
            }
        if (least > 0) add(closest.second, (closest.first - closest.second) / least, least);
    }

    static std::pair<Line_t, btScalar> GetLine(const btCollisionShape& shape, const btTransform& place) {
        if (shape.getShapeType() == SPHERE_SHAPE_PROXYTYPE)
            return {{place.getOrigin(), place.getOrigin()}, static_cast<const btSphereShape&>(shape).getRadius()};
        const auto& capsule = static_cast<const btCapsuleShape&>(shape);
        const btVector3 end(0, 0, capsule.getHalfHeight());
        return {{place * -end, place * end}, capsule.getRadius()};
    }
    static std::vector<Side_t> GetSides(const btCollisionShape& shape, const Line_t& seenFrom) {
        if (shape.getShapeType() == TRIANGLE_SHAPE_PROXYTYPE) {
            const auto& triangle = static_cast<const btTriangleShape&>(shape);
            Side_t side{{std::begin(triangle.m_vertices1), std::end(triangle.m_vertices1)}, {}};
            triangle.calcNormal(side.normal);
            if (side.GetHeight(seenFrom.At(0.5f)) < 0) side.normal = -side.normal;
            return {side};
        }
        const btConvexPolyhedron& hull = *static_cast<const btPolyhedralConvexShape&>(shape).getConvexPolyhedron();
        std::vector<Side_t> sides;
        for (const btFace& face : GetAll(hull.m_faces)) {
            Side_t& side = sides.emplace_back(Side_t{{}, {face.m_plane[0], face.m_plane[1], face.m_plane[2]}});
            for (const int corner : GetAll(face.m_indices)) side.corners.push_back(hull.m_vertices[corner]);
        }
        return sides;
    }
};

} // namespace

template <class Algorithm>
btCollisionAlgorithm*
ContactSearch::Maker<Algorithm>::CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo& info,
                                                          const btCollisionObjectWrapper* first,
                                                          const btCollisionObjectWrapper* second) {
    void* memory = info.m_dispatcher1->allocateCollisionAlgorithm(sizeof(Algorithm));
    return new (memory) Algorithm(info, first, second);
}

ContactSearch::ContactSearch(btCollisionDispatcher& dispatcher)
    : m_pHulls(std::make_unique<Maker<HullContacts>>()), m_pRound(std::make_unique<Maker<RoundContacts>>()) {
    constexpr int kHull = CONVEX_HULL_SHAPE_PROXYTYPE, kTriangle = TRIANGLE_SHAPE_PROXYTYPE;
    dispatcher.registerCollisionCreateFunc(kHull, kHull, m_pHulls.get());
    dispatcher.registerCollisionCreateFunc(kHull, kTriangle, m_pHulls.get());
    for (const int round : {SPHERE_SHAPE_PROXYTYPE, CAPSULE_SHAPE_PROXYTYPE}) {
        dispatcher.registerCollisionCreateFunc(round, kHull, m_pRound.get());
        dispatcher.registerCollisionCreateFunc(kHull, round, m_pRound.get());
        dispatcher.registerCollisionCreateFunc(round, kTriangle, m_pRound.get());
    }
}
