/*
 * Makes Bullet shapes from balls, capsules, hulls and meshes, and decides which of them collide.
 * Sizes are turned into metres on the way in, and for solid shapes the volume, mass centre and
 * thickness are worked out along with the shape. Balls, capsules and hulls are built around their
 * mass centre, with m_Place telling where that lies in the body. What can't be used, such as
 * places that aren't finite, gives no shape at all.
 */
#include "standin_physics/shape.h"

#include "modeldata/shapetriangles.h"

#include <BulletCollision/CollisionShapes/btBvhTriangleMeshShape.h>
#include <BulletCollision/CollisionShapes/btCapsuleShape.h>
#include <BulletCollision/CollisionShapes/btSphereShape.h>

// Bullet looks for contacts only where boxes around the shapes meet. Without some room between, what lies exactly on
// something would fall for a step.
template <class Shape> class Roomy final : public Shape {
public:
    using Shape::Shape;
    void getAabb(const btTransform& place, btVector3& mins, btVector3& maxs) const override {
        // 3 mm on each side. Meshes don't get it, so against them the room of the other shape has
        // to do.
        const btVector3 room(0.003f, 0.003f, 0.003f);
        Shape::getAabb(place, mins, maxs);
        mins -= room;
        maxs += room;
    }
};

// Bullet keeps hulls apart by a margin around them, so they are made smaller by as much.
static std::unique_ptr<btConvexHullShape> MakeHullShape(std::span<const btVector3> points, const btVector3& center,
                                                        float thickness) {
    // A quarter of the thickness, between 0.1 and 3 mm: a plate of 8 mm gets 2 mm, and from 12 mm
    // on it stays at 3.
    const float margin = std::clamp(thickness / 4, 0.0001f, 0.003f);
    btVector3 size(0, 0, 0);
    for (const btVector3& point : points) size.setMax((point - center).absolute());
    auto hull = std::make_unique<Roomy<btConvexHullShape>>();
    for (const btVector3& point : points) hull->addPoint(point - center, false);
    hull->initializePolyhedralFeatures(); // in full size: its sides have no margin
    // Scales each axis so that its furthest corner comes in by the margin: at 50 mm and a margin
    // of 3 the factor is 0.94, and 47 + 3 is 50 again. On axes shorter than twice the margin the
    // factor stops at 0.5 or above, so a thin hull doesn't shrink to nothing or turn inside out.
    for (int n = 0; n < hull->getNumPoints(); ++n)
        for (int i = 0; i < 3; ++i) hull->getUnscaledPoints()[n][i] *= 1 - margin / std::max(size[i], 2 * margin);
    hull->setMargin(margin);
    hull->recalcLocalAabb(); // with that margin
    return hull;
}

std::unique_ptr<PhysicsShape> PhysicsShape::MakeBall(const Vector& from, const Vector& to, float radius) {
    if (!from.IsValid() || !to.IsValid() || !std::isfinite(radius)) return nullptr;
    auto shape = std::make_unique<PhysicsShape>();
    const btVector3 ends[] = {ToBullet(from), ToBullet(to)};
    const float size = std::max(std::abs(radius) * kMetersPerUnit, 0.001f), length = (ends[1] - ends[0]).length();
    shape->m_MassCenter = (ends[0] + ends[1]) / 2;
    shape->m_Place.setOrigin(shape->m_MassCenter);
    // A cylinder between the ends and one ball from the two halves. With a length of 0 the ball
    // alone is left.
    shape->m_flVolume = SIMD_PI * size * size * (length + size * 4 / 3);
    shape->m_Inside.assign(ends, ends + 2);
    shape->m_flThickness = 2 * size;
    // Ends this close give no direction to turn a capsule to, and the division by length below
    // needs one.
    if (length < 0.0001f) {
        shape->m_pShape = std::make_unique<Roomy<btSphereShape>>(size);
        return shape;
    }
    shape->m_Type = PhysicsShapeType::Capsule;
    shape->m_pShape = std::make_unique<Roomy<btCapsuleShapeZ>>(size, length);
    shape->m_Place.setRotation(shortestArcQuat(btVector3(0, 0, 1), (ends[1] - ends[0]) / length));
    return shape;
}

std::unique_ptr<PhysicsShape> PhysicsShape::MakeHull(const RnHull_t& hull, float scale) {
    auto shape = std::make_unique<PhysicsShape>();
    for (const Vector& corner : ReadRecords<Vector>(hull.m_Vertices))
        shape->m_Corners.push_back(ToBullet(corner * scale));
    const bool hasPlaces = std::ranges::all_of(shape->m_Corners, [](const btVector3& corner) {
        return std::isfinite(corner.x()) && std::isfinite(corner.y()) && std::isfinite(corner.z());
    });
    if (shape->m_Corners.empty() || !hasPlaces) return nullptr;

    // Of the pyramids between the middle and the faces.
    ShapeTriangles_t faces;
    AppendTriangles(faces, hull);
    const btVector3 middle = ToBullet(hull.m_vCentroid * scale);
    btVector3 moment(0, 0, 0);
    for (size_t i = 0; i + 2 < faces.positions.size(); i += 3) {
        btVector3 corners[3];
        for (size_t k = 0; k < 3; ++k) corners[k] = ToBullet(faces.positions[i + k] * scale) - middle;
        // A sixth of the box that the three corners span from the middle. The sign is dropped, so
        // the winding doesn't matter, but the middle must lie inside. The centre of such a pyramid
        // is a quarter of the corners' sum, as its tip is at 0.
        const float volume = std::abs(corners[0].dot(corners[1].cross(corners[2]))) / 6;
        shape->m_flVolume += volume;
        moment += (corners[0] + corners[1] + corners[2]) / 4 * volume;
    }
    shape->m_MassCenter = middle + (shape->m_flVolume > 0 ? moment / shape->m_flVolume : btVector3(0, 0, 0));
    shape->m_flThickness = faces.positions.empty() ? 0 : FLT_MAX;
    for (size_t i = 0; i < faces.positions.size(); ++i) {
        const btVector3 way = ToBullet(faces.positions[i] * scale) - shape->m_MassCenter,
                        normal = ToBullet(faces.normals[i]).normalized();
        // Twice the way from the mass centre to the nearest face, so a box of 10 by 20 by 40 cm is
        // 10 cm thick.
        shape->m_flThickness = std::min(shape->m_flThickness, 2 * std::abs(way.dot(normal)));
    }
    shape->m_Inside = {shape->m_MassCenter};
    shape->m_Type = PhysicsShapeType::Hull;
    // Kept as a pointer, so the hull must outlast the shape. CopyHull doesn't need it, as it works
    // from m_Corners.
    shape->m_pHull = &hull;
    shape->m_pShape = MakeHullShape(shape->m_Corners, shape->m_MassCenter, shape->m_flThickness);
    shape->m_Place.setOrigin(shape->m_MassCenter);
    return shape;
}

std::unique_ptr<btConvexHullShape> PhysicsShape::CopyHull() {
    if (m_Type != PhysicsShapeType::Hull) return nullptr;
    auto copy = MakeHullShape(m_Corners, m_MassCenter, m_flThickness);
    // The copy belongs to the caller but points back here, so it mustn't be used after this shape
    // is gone.
    copy->setUserPointer(this);
    return copy;
}

std::unique_ptr<PhysicsShape> PhysicsShape::MakeMesh(const RnMesh_t& mesh, const Vector& scale) {
    auto shape = std::make_unique<PhysicsShape>();
    for (const Vector& position : ReadRecords<Vector>(mesh.m_Vertices))
        shape->m_Positions.push_back(position * scale * kMetersPerUnit);
    shape->m_Indices = ReadRecords<int32_t>(mesh.m_Triangles);
    const auto isInside = [&](int32_t index) { return index >= 0 && size_t(index) < shape->m_Positions.size(); };
    // One bad index or place rejects the whole mesh. Bullet reads the arrays without checking
    // them.
    if (shape->m_Indices.size() < 3 || !std::ranges::all_of(shape->m_Indices, isInside) ||
        !std::ranges::all_of(shape->m_Positions, &Vector::IsValid))
        return nullptr;
    // Bullet keeps pointers into both arrays and copies nothing, so they must be complete by now
    // and mustn't change while the shape lives.
    shape->m_pTriangles = std::make_unique<btTriangleIndexVertexArray>(int(shape->m_Indices.size() / 3),
                                                                       shape->m_Indices.data(),
                                                                       int(3 * sizeof(int32_t)),
                                                                       int(shape->m_Positions.size()),
                                                                       &shape->m_Positions[0].x,
                                                                       int(sizeof(Vector)));
    shape->m_pShape = std::make_unique<btBvhTriangleMeshShape>(shape->m_pTriangles.get(), true);
    shape->m_pShape->setMargin(0);
    shape->m_Type = PhysicsShapeType::Mesh;
    shape->m_pMesh = &mesh;
    return shape;
}

// Shapes that name nothing are plain solid things. Conditional ones, such as a wall for players, only stop whoever asks
// for them.
bool PhysicsShape::CollidesWith(const PhysicsShape& other) const {
    constexpr uint64_t kSolid = 1;
    constexpr uint8_t kConditional = 3;
    const CollisionAttributes_t &a = m_Attributes, &b = other.m_Attributes;
    const auto isSolid = [](const CollisionAttributes_t& shape) {
        return shape.group != CollisionAttributes_t::GROUP_NONE && shape.functions & 1;
    };
    if (!isSolid(a) || !isSolid(b)) return false;
    const uint64_t asA = a.interactAs ? a.interactAs : kSolid, asB = b.interactAs ? b.interactAs : kSolid;
    if (a.interactExclude & asB || b.interactExclude & asA) return false;
    const bool wantsB = a.interactWith & asB, wantsA = b.interactWith & asA;
    // The conditional shape's own wishes don't count here. If it is just bit 7, or 128, something
    // that interacts with 1 goes through it, and something with 1 + 128 = 129 is stopped. Between
    // two ordinary shapes it is enough that one wants the other.
    if (a.group == kConditional) return wantsA;
    if (b.group == kConditional) return wantsB;
    return wantsA || wantsB;
}

bool PhysicsShape::IsSolid() const {
    PhysicsShape plain;
    // Tries the shape against an ordinary thing that asks for solid ones. A conditional shape
    // therefore counts as solid just when it has the solid bit or names nothing.
    plain.m_Attributes = {.interactWith = 1, .group = CollisionAttributes_t::GROUP_DEFAULT};
    return CollidesWith(plain);
}
