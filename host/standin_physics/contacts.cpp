/*
 * Finds contacts for Bullet where hulls meet hulls or triangles, and where balls or capsules meet
 * either. ContactSearch registers a maker for these pairs, and the dispatcher has it create an
 * algorithm for a pair. From then on processCollision hands the manifold to FindContacts, which
 * adds points to it. HullContacts first looks for one direction between the shapes and then clips
 * their faces along it. RoundContacts treats a ball or capsule as a line with a radius and
 * measures its height above the sides of the other shape. Both also report shapes that are still
 * apart, up to the reach.
 */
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

template <class T> std::span<const T> GetAll(const btAlignedObjectArray<T>& list) {
    // Taking the first element of an empty list would be out of bounds, hence the null pointer.
    return {list.size() ? &list[0] : nullptr, size_t(list.size())};
}

// Keeps the contacts of two shapes. Those of triangles are kept by their mesh.
class ContactAlgorithm : public btActivatingCollisionAlgorithm {
public:
    // A manifold that comes with the info belongs to somebody else and is merely filled. Without
    // one, the algorithm gets its own from the dispatcher and has to give it back in the
    // destructor.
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
        // Drops points that have moved too far apart since they were found. A borrowed manifold
        // may hold points of other triangles as well, so this is left to its owner.
        if (m_pOwn) result->refreshContactPoints();
    }
    btScalar calculateTimeOfImpact(btCollisionObject*, btCollisionObject*, const btDispatcherInfo&,
                                   btManifoldResult*) override {
        // One means that the whole step is free, so these algorithms don't stop fast bodies on
        // their way.
        return 1;
    }
    void getAllContactManifolds(btManifoldArray& all) override {
        // A borrowed manifold is left out, else it would be listed here and by its owner.
        if (m_pOwn) all.push_back(m_pOwn);
    }

private:
    // Also where the shapes are apart, but not further than this.
    virtual void FindContacts(const btCollisionObjectWrapper& first, const btCollisionObjectWrapper& second,
                              btScalar reach, btManifoldResult& result) = 0;

    // The first is the one to fill. The second is null unless it was made here, and so tells who
    // has to release it.
    btPersistentManifold *m_pContacts, *m_pOwn = nullptr;
};

// --- Hulls ---------------------------------------------------------------------------------------------

const btConvexPolyhedron& GetFaces(const btCollisionObjectWrapper& hull) {
    // Bullet has this polyhedron only after initializePolyhedralFeatures was called on the shape,
    // so hulls have to be prepared that way before they collide.
    return *static_cast<const btPolyhedralConvexShape*>(hull.getCollisionShape())->getConvexPolyhedron();
}

// From the triangle towards the hull: across the side of either where they are furthest apart, or least deep in each
// other. Zero when they are further apart than the reach. All in the space of the hull.
btVector3 FindDirection(const btConvexPolyhedron& hull, std::span<const btVector3, 3> triangle, btScalar reach) {
    const btVector3 normal = (triangle[1] - triangle[0]).cross(triangle[2] - triangle[0]).normalized();
    btScalar least = BT_LARGE_FLOAT, greatest = -BT_LARGE_FLOAT;
    for (const btVector3& corner : GetAll(hull.m_vertices)) {
        // Heights of the hull above the plane of the triangle. If they go from -1 to 5, the hull
        // is mostly in front: the normal is taken as it is, with a gap of -1, which is a depth of
        // 1. From -5 to 1 it would be turned round, with the same gap.
        const btScalar height = (corner - triangle[0]).dot(normal);
        least = std::min(least, height), greatest = std::max(greatest, height);
    }
    btVector3 best = least > -greatest ? normal : -normal;
    btScalar gap = std::max(least, -greatest);
    const btScalar advantage = reach / 4; // else it would change to and fro, and find the borders between triangles
    for (const btFace& face : GetAll(hull.m_faces)) {
        const btVector3 outward(face.m_plane[0], face.m_plane[1], face.m_plane[2]);
        // How far the whole triangle is outside this face, or less than zero where a corner is
        // behind it. The corner that is least far out decides.
        const btScalar height =
            std::min({triangle[0].dot(outward), triangle[1].dot(outward), triangle[2].dot(outward)}) + face.m_plane[3];
        // A face has to beat the best so far by a quarter of the reach, so in near ties the normal
        // of the triangle stays. The sign changes because outward goes from the hull to the
        // triangle, and the result has to go the other way.
        if (height > gap + advantage) gap = height, best = -outward;
    }
    return gap <= reach ? best : btVector3(0, 0, 0);
}

// The same for two hulls, in the world.
btVector3 FindDirection(const btCollisionObjectWrapper& a, const btCollisionObjectWrapper& b, btScalar reach) {
    const auto &first = *static_cast<const btConvexShape*>(a.getCollisionShape()),
               &second = *static_cast<const btConvexShape*>(b.getCollisionShape());
    btVoronoiSimplexSolver simplex;
    // GJK finds the direction while the shapes are apart. Where they overlap it has none, and this
    // solver supplies it.
    btGjkEpaPenetrationDepthSolver depth;
    btGjkPairDetector detector(&first, &second, &simplex, &depth);
    btGjkPairDetector::ClosestPointInput input;
    input.m_transformA = a.getWorldTransform();
    input.m_transformB = b.getWorldTransform();
    // GJK measures between shapes without their margins, so these are added to the reach. Beyond
    // that distance the detector gives no result, and the caller gets zero.
    const btScalar distance = first.getMargin() + second.getMargin() + reach;
    input.m_maximumDistanceSquared = distance * distance;
    btPointCollector closest;
    detector.getClosestPoints(input, closest, nullptr);
    // Of the result only the normal is used, which goes from the second hull to the first. The
    // points come from clipping the faces.
    return closest.m_hasResult ? closest.m_normalOnBInWorld : btVector3(0, 0, 0);
}

// Bullet keeps four points. These are the deepest one, and those that are furthest apart around it.
class FourPoints final : public btDiscreteCollisionDetectorInterface::Result {
public:
    explicit FourPoints(btManifoldResult& result) : m_Result(result) {}
    // The points are passed on here, when all are known. FindContacts holds this object as a
    // local, so that happens before processCollision refreshes the manifold.
    ~FourPoints() override {
        // Passes on the point that is worth most and removes it, so that none is taken twice. When
        // no points are left it does nothing, so fewer than four are fine.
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
        // Lies in the surface, across the line from a to b. The last two points are the ones
        // furthest to either side of it. If the points are the corners of a square, b is opposite
        // to a, and these are the other two.
        const btVector3 side = (b - a).cross(m_Normal);
        take([&](const Point_t& point) { return (point.place - a).dot(side); });
        take([&](const Point_t& point) { return -(point.place - a).dot(side); });
    }
    void setShapeIdentifiersA(int, int) override {}
    void setShapeIdentifiersB(int, int) override {}
    void addContactPoint(const btVector3& normal, const btVector3& place, btScalar distance) override {
        // One normal is enough, because each clipping works along a single direction.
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

// The first shape has to be a hull, the second may be a hull or a triangle. ContactSearch
// registers the pairs in just this order.
class HullContacts final : public ContactAlgorithm {
public:
    using ContactAlgorithm::ContactAlgorithm;

private:
    void FindContacts(const btCollisionObjectWrapper& hull, const btCollisionObjectWrapper& other, btScalar reach,
                      btManifoldResult& result) override {
        const btTransform &place = hull.getWorldTransform(), &ofOther = other.getWorldTransform();
        btVertexArray corners, clipped;
        FourPoints found(result);
        if (other.getCollisionShape()->getShapeType() != TRIANGLE_SHAPE_PROXYTYPE) {
            const btVector3 normal = FindDirection(hull, other, reach);
            if (normal.isZero()) return;
            // The lower limit of -1e30 lets points of any depth through, and the reach is the
            // upper one. The two arrays are room for the clipping to work in.
            btPolyhedralContactClipping::clipHullAgainstHull(
                normal, GetFaces(hull), GetFaces(other), place, ofOther, -1e30f, reach, corners, clipped, found);
            return;
        }
        btVector3 triangle[3];
        for (int i = 0; i < 3; ++i) {
            // The corners are needed twice: in the world for the clipping, and in the space of the
            // hull for FindDirection. Its result is turned back into the world below.
            corners.push_back(ofOther * static_cast<const btTriangleShape*>(other.getCollisionShape())->m_vertices1[i]);
            triangle[i] = place.invXform(corners[i]);
        }
        const btVector3 normal = FindDirection(GetFaces(hull), triangle, reach);
        if (normal.isZero()) return;
        btPolyhedralContactClipping::clipFaceAgainstHull(
            place.getBasis() * normal, GetFaces(hull), place, corners, clipped, -1e30f, reach, found);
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
    // Lines without length, as balls have them, would divide by zero. They get the fraction 0,
    // which is their only point.
    const auto divide = [](btScalar value, btScalar by) { return by > 0 ? std::clamp(value / by, 0.0f, 1.0f) : 0; };
    // Begins with the closest point as if the second line had no ends. Almost parallel lines have
    // no clear one, so their start is taken. As the second fraction is then held between 0 and 1,
    // the first has to be found again for it.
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
        // Cuts the line by the planes that stand on the edges of the side. How high the line is
        // doesn't matter here.
        btScalar begin = 0, end = 1;
        for (size_t i = 0; i < corners.size(); ++i) {
            const btVector3 &corner = corners[i], along = corners[(i + 1) % corners.size()] - corner;
            btVector3 outward = along.cross(normal);
            // The corner after next is on the inner side of the edge. Checking against it makes
            // this work for both senses, which matters as GetSides may turn the normal of a
            // triangle.
            if (outward.dot(corners[(i + 2) % corners.size()] - corner) > 0) outward = -outward;
            const btScalar first = outward.dot(line.from - corner), last = outward.dot(line.to - corner);
            if (first > 0 && last > 0) return {};
            // With 1 outside at the start and 3 inside at the end, the line enters at 1 / (1 + 3)
            // = 0.25. A ball has the same value at both ends, so it is either dropped above or
            // gets to neither division.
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
        // Either shape may be the round one. All is measured in the space of the other, and add
        // brings it back into the world.
        const bool isFirst = !first.getCollisionShape()->isPolyhedral();
        const btCollisionObjectWrapper &round = isFirst ? first : second, &other = isFirst ? second : first;
        const btTransform& place = other.getWorldTransform();
        const auto [line, radius] = GetLine(*round.getCollisionShape(), place.inverseTimes(round.getWorldTransform()));
        const auto add = [&, radius = radius](const btVector3& point, const btVector3& normal, btScalar height) {
            const btScalar distance = height - radius;
            if (distance > reach) return;
            const btVector3 at = place * point, up = place.getBasis() * normal;
            // Bullet wants the point on the second shape, and a normal from there to the first. If
            // the round shape is second, the normal is reversed and the point moves to the round
            // surface: a height of 3 and a radius of 4 give -1, so it goes 1 into the other shape.
            if (isFirst) return result.addContactPoint(up, at, distance);
            result.addContactPoint(-up, at + up * distance, distance);
        };

        const std::vector<Side_t> sides = GetSides(*other.getCollisionShape(), line);
        const auto getHeight = [&](const Side_t& side) {
            return std::min(side.GetHeight(line.from), side.GetHeight(line.to));
        };
        // The lower end of the line counts for each side. The side with the greatest such height
        // is the one where the shapes are furthest apart, or least deep in each other.
        const Side_t& nearest = *std::ranges::max_element(sides, {}, getHeight);
        if (getHeight(nearest) > radius + reach) return;
        if (const std::optional<Line_t> above = nearest.Clip(line)) {
            // Two points, one for each end, keep a lying capsule from tipping over. For a ball
            // both are the same.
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
        // The line is beside the outline of the nearest side, so what it can touch is an edge or a
        // corner. All edges are tried, and the closest gives the point.
        for (const Side_t& side : sides)
            for (size_t i = 0; i < side.corners.size(); ++i) {
                const auto points =
                    FindClosestPoints(line, {side.corners[i], side.corners[(i + 1) % side.corners.size()]});
                const btScalar distance = points.first.distance(points.second);
                if (distance < least) least = distance, closest = points;
            }
        // The normal goes from the edge to the line. If they touch there is no direction, and
        // nothing is added.
        if (least > 0) add(closest.second, (closest.first - closest.second) / least, least);
    }

    static std::pair<Line_t, btScalar> GetLine(const btCollisionShape& shape, const btTransform& place) {
        if (shape.getShapeType() == SPHERE_SHAPE_PROXYTYPE)
            return {{place.getOrigin(), place.getOrigin()}, static_cast<const btSphereShape&>(shape).getRadius()};
        const auto& capsule = static_cast<const btCapsuleShape&>(shape);
        // The capsule has to stand along its own z axis. Half the height reaches to the centres of
        // its round ends, and the radius covers the rest.
        const btVector3 end(0, 0, capsule.getHalfHeight());
        return {{place * -end, place * end}, capsule.getRadius()};
    }
    static std::vector<Side_t> GetSides(const btCollisionShape& shape, const Line_t& seenFrom) {
        if (shape.getShapeType() == TRIANGLE_SHAPE_PROXYTYPE) {
            const auto& triangle = static_cast<const btTriangleShape&>(shape);
            Side_t side{{std::begin(triangle.m_vertices1), std::end(triangle.m_vertices1)}, {}};
            triangle.calcNormal(side.normal);
            // Turned towards the middle of the line, so that triangles have contacts on both
            // sides.
            if (side.GetHeight(seenFrom.At(0.5f)) < 0) side.normal = -side.normal;
            return {side};
        }
        const btConvexPolyhedron& hull = *static_cast<const btPolyhedralConvexShape&>(shape).getConvexPolyhedron();
        std::vector<Side_t> sides;
        for (const btFace& face : GetAll(hull.m_faces)) {
            // The reference is good until the next side is added, which may move the list.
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
    // The memory belongs to the dispatcher, which also takes it back. Its pool has elements of a
    // fixed size, so algorithms have to stay small.
    void* memory = info.m_dispatcher1->allocateCollisionAlgorithm(sizeof(Algorithm));
    return new (memory) Algorithm(info, first, second);
}

// The dispatcher keeps plain pointers to the makers, so this object has to live as long as
// collisions are searched with it.
ContactSearch::ContactSearch(btCollisionDispatcher& dispatcher)
    : m_pHulls(std::make_unique<Maker<HullContacts>>()), m_pRound(std::make_unique<Maker<RoundContacts>>()) {
    constexpr int kHull = CONVEX_HULL_SHAPE_PROXYTYPE, kTriangle = TRIANGLE_SHAPE_PROXYTYPE;
    dispatcher.registerCollisionCreateFunc(kHull, kHull, m_pHulls.get());
    dispatcher.registerCollisionCreateFunc(kHull, kTriangle, m_pHulls.get());
    for (const int round : {SPHERE_SHAPE_PROXYTYPE, CAPSULE_SHAPE_PROXYTYPE}) {
        // Round shapes and hulls meet in either order, so both are registered. Bullet's algorithm
        // for meshes passes the triangle second, so one order is enough there.
        dispatcher.registerCollisionCreateFunc(round, kHull, m_pRound.get());
        dispatcher.registerCollisionCreateFunc(kHull, round, m_pRound.get());
        dispatcher.registerCollisionCreateFunc(round, kTriangle, m_pRound.get());
    }
}
