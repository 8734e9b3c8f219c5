#include "standin_physics/body.h"

#include "modeldata/shapetriangles.h"

#include <BulletCollision/CollisionShapes/btBvhTriangleMeshShape.h>
#include <BulletCollision/CollisionShapes/btCapsuleShape.h>
#include <BulletCollision/CollisionShapes/btConvexHullShape.h>
#include <BulletCollision/CollisionShapes/btEmptyShape.h>
#include <BulletCollision/CollisionShapes/btSphereShape.h>

// Bullet keeps hulls apart by a margin around them, so they are made smaller by as much.
constexpr float kMargin = 0.003f;

static std::unique_ptr<btConvexHullShape> MakeHullShape(std::span<const btVector3> points, const btVector3& center) {
    btVector3 size(0, 0, 0);
    for (const btVector3& point : points) size.setMax((point - center).absolute());
    auto hull = std::make_unique<btConvexHullShape>();
    for (const btVector3& point : points) {
        btVector3 inner = point - center;
        for (int i = 0; i < 3; ++i) inner[i] *= 1 - std::min(kMargin / std::max(size[i], kMargin), 0.5f);
        hull->addPoint(inner, false);
    }
    hull->recalcLocalAabb();
    hull->setMargin(kMargin);
    constexpr size_t kSimple = 12; // to compare all sides of others takes long, and they roll anyway
    if (points.size() <= kSimple) hull->initializePolyhedralFeatures();
    return hull;
}

// --- Shapes ---------------------------------------------------------------------------------------------

std::unique_ptr<PhysicsShape> PhysicsShape::MakeBall(const Vector& from, const Vector& to, float radius) {
    if (!from.IsValid() || !to.IsValid() || !std::isfinite(radius)) return nullptr;
    auto shape = std::make_unique<PhysicsShape>();
    const btVector3 ends[] = {ToBullet(from), ToBullet(to)};
    const float size = std::max(std::abs(radius) * kMetersPerUnit, 0.001f), length = (ends[1] - ends[0]).length();
    shape->m_MassCenter = (ends[0] + ends[1]) / 2;
    shape->m_Place.setOrigin(shape->m_MassCenter);
    shape->m_flVolume = SIMD_PI * size * size * (length + size * 4 / 3);
    if (length < 0.0001f) {
        shape->m_pShape = std::make_unique<btSphereShape>(size);
        return shape;
    }
    shape->m_Type = PhysicsShapeType::Capsule;
    shape->m_pShape = std::make_unique<btCapsuleShapeZ>(size, length);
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
        const float volume = std::abs(corners[0].dot(corners[1].cross(corners[2]))) / 6;
        shape->m_flVolume += volume;
        moment += (corners[0] + corners[1] + corners[2]) / 4 * volume;
    }
    shape->m_MassCenter = middle + (shape->m_flVolume > 0 ? moment / shape->m_flVolume : btVector3(0, 0, 0));
    shape->m_Type = PhysicsShapeType::Hull;
    shape->m_pHull = &hull;
    shape->m_pShape = MakeHullShape(shape->m_Corners, shape->m_MassCenter);
    shape->m_Place.setOrigin(shape->m_MassCenter);
    return shape;
}

std::unique_ptr<PhysicsShape> PhysicsShape::MakeMesh(const RnMesh_t& mesh, const Vector& scale) {
    auto shape = std::make_unique<PhysicsShape>();
    for (const Vector& position : ReadRecords<Vector>(mesh.m_Vertices))
        shape->m_Positions.push_back(position * scale * kMetersPerUnit);
    shape->m_Indices = ReadRecords<int32_t>(mesh.m_Triangles);
    const auto isInside = [&](int32_t index) { return index >= 0 && size_t(index) < shape->m_Positions.size(); };
    if (shape->m_Indices.size() < 3 || !std::ranges::all_of(shape->m_Indices, isInside) ||
        !std::ranges::all_of(shape->m_Positions, &Vector::IsValid))
        return nullptr;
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
    if (a.group == kConditional) return wantsA;
    if (b.group == kConditional) return wantsB;
    return wantsA || wantsB;
}

bool PhysicsShape::IsSolid() const {
    PhysicsShape plain;
    plain.m_Attributes = {.interactWith = 1, .group = CollisionAttributes_t::GROUP_DEFAULT};
    return CollidesWith(plain);
}

// --- The body -------------------------------------------------------------------------------------------

PhysicsBody::PhysicsBody(btDynamicsWorld& world)
    : m_World(world), m_pShape(std::make_unique<btEmptyShape>()),
      m_pBody(std::make_unique<btRigidBody>(btRigidBody::btRigidBodyConstructionInfo(0, nullptr, m_pShape.get()))) {
    m_pBody->setUserPointer(this);
}

PhysicsBody::~PhysicsBody() { LeaveWorld(); }

// With what it touches. It comes back with the next update, at its place: many bodies at one place are slow.
void PhysicsBody::LeaveWorld() {
    if (m_pBody->isInWorld()) m_World.removeRigidBody(m_pBody.get());
}

btTransform PhysicsBody::GetPlace() const {
    const btTransform& place = m_pBody->getWorldTransform();
    return btTransform(place.getBasis(), place * -m_MassCenter);
}

void PhysicsBody::SetPlace(const btTransform& place) {
    const btTransform ofMass(place.getBasis(), place * m_MassCenter);
    m_pBody->setWorldTransform(ofMass);
    m_pBody->setInterpolationWorldTransform(ofMass);
}

void PhysicsBody::SetMotion(PhysicsMotion motion) { m_bChanged |= std::exchange(m_Motion, motion) != motion; }

void PhysicsBody::SetTransform(const CTransform& transform) {
    const Quaternion& turn = transform.orientation;
    if (!transform.position.IsValid() || !(turn.XYZ().LengthSqr() + turn.w * turn.w > 0)) return;
    SetPlace(ToBullet(transform));
    if (m_Motion == PhysicsMotion::Keyframed) return;
    m_pBody->setLinearVelocity({0, 0, 0});
    m_pBody->setAngularVelocity({0, 0, 0});
    m_bChanged = true; // what lay on it wakes
}

void PhysicsBody::SetInertia(const Inertia& inertia) {
    m_Inertia = inertia;
    m_bChanged = true;
}

IPhysicsShape* PhysicsBody::Add(std::unique_ptr<PhysicsShape> shape) {
    if (!shape) return nullptr;
    m_bChanged = true;
    return m_Shapes.emplace_back(std::move(shape)).get();
}

IPhysicsShape* PhysicsBody::AddSphere(const Vector& center, float radius) {
    return Add(PhysicsShape::MakeBall(center, center, radius));
}
IPhysicsShape* PhysicsBody::AddCapsule(const Vector& from, const Vector& to, float radius) {
    return Add(PhysicsShape::MakeBall(from, to, radius));
}
IPhysicsShape* PhysicsBody::AddHull(const RnHull_t* hull, float scale) {
    return Add(PhysicsShape::MakeHull(*hull, scale));
}
IPhysicsShape* PhysicsBody::AddMesh(const RnMesh_t* mesh, const Vector& scale) {
    return Add(PhysicsShape::MakeMesh(*mesh, scale));
}

void PhysicsBody::RemoveShape(IPhysicsShape* shape) {
    const auto found = std::ranges::find(m_Shapes, shape, &std::unique_ptr<PhysicsShape>::get);
    if (found == m_Shapes.end()) return;
    LeaveWorld();
    m_pShape = std::make_unique<btEmptyShape>();
    m_pBody->setCollisionShape(m_pShape.get());
    m_Shapes.erase(found);
    m_bChanged = true;
}

bool PhysicsBody::CollidesWith(const PhysicsBody& other) const {
    return std::ranges::any_of(m_Shapes, [&](const auto& own) {
        return std::ranges::any_of(other.m_Shapes, [&](const auto& shape) { return own->CollidesWith(*shape); });
    });
}

bool PhysicsBody::IsSolid() const {
    return std::ranges::any_of(m_Shapes, [](const auto& shape) { return shape->IsSolid(); });
}

// Small things only stop at thin ones when they are a single convex shape, which has its centre where the body has it.
std::unique_ptr<btCollisionShape> PhysicsBody::JoinShapes() const {
    if (m_Shapes.size() == 1) {
        PhysicsShape& only = *m_Shapes[0];
        if (only.m_Type == PhysicsShapeType::Hull && only.m_MassCenter == m_MassCenter) {
            auto hull = MakeHullShape(only.m_Corners, m_MassCenter);
            hull->setUserPointer(&only);
            return hull;
        }
    }
    auto compound = std::make_unique<btCompoundShape>(true, int(m_Shapes.size()));
    for (const auto& shape : m_Shapes) {
        shape->m_pShape->setUserPointer(shape.get());
        btTransform inside = shape->m_Place;
        inside.setOrigin(inside.getOrigin() - m_MassCenter);
        compound->addChildShape(inside, shape->m_pShape.get());
    }
    return compound;
}

bool PhysicsBody::Update() {
    for (const auto& shape : m_Shapes) m_bChanged |= std::exchange(shape->m_bChanged, false);
    if (!std::exchange(m_bChanged, false)) return false;
    constexpr float kDensity = 400, kLeastMass = 0.1f;
    const btTransform place = GetPlace();
    LeaveWorld();
    float volume = 0, friction = 0, bounciness = 0;
    btVector3 center(0, 0, 0);
    bool hasMesh = false;
    for (const auto& shape : m_Shapes) {
        volume += shape->m_flVolume;
        center += shape->m_MassCenter * shape->m_flVolume;
        friction = std::max(friction, shape->m_Properties.values[1]);
        bounciness = std::max(bounciness, shape->m_Properties.values[2]);
        hasMesh |= shape->m_Type == PhysicsShapeType::Mesh;
    }
    m_MassCenter = m_Inertia.center ? ToBullet(*m_Inertia.center) : volume > 0 ? center / volume : btVector3(0, 0, 0);

    std::unique_ptr<btCollisionShape> joined = JoinShapes();
    m_pBody->setCollisionShape(joined.get());
    m_pShape = std::move(joined);

    // Triangles have no inside, so nothing that is made of them can fall.
    const bool isDynamic = m_Motion == PhysicsMotion::Dynamic && !hasMesh;
    const float mass = m_Inertia.mass > 0 ? m_Inertia.mass : std::max(volume * kDensity, kLeastMass);
    btVector3 inertia(0, 0, 0);
    if (isDynamic) m_pShape->calculateLocalInertia(mass, inertia);
    if (isDynamic && m_Shapes.empty()) inertia = {mass, mass, mass};
    m_pBody->setMassProps(isDynamic ? mass : 0, inertia * m_Inertia.scale);
    m_pBody->setDamping(std::max(m_Inertia.linearDamping, 0.02f), std::max(m_Inertia.angularDamping, 0.1f));
    if (!isDynamic) { // else it would go on as before when it is let go again
        m_pBody->setLinearVelocity({0, 0, 0});
        m_pBody->setAngularVelocity({0, 0, 0});
    }
    m_pBody->setFriction(friction);
    m_pBody->setRestitution(bounciness);
    m_pBody->setSleepingThresholds(0.15f, 0.3f);
    const int flags = m_pBody->getCollisionFlags() & ~btCollisionObject::CF_KINEMATIC_OBJECT;
    const bool isKeyframed = m_Motion == PhysicsMotion::Keyframed;
    m_pBody->setCollisionFlags(isKeyframed ? flags | btCollisionObject::CF_KINEMATIC_OBJECT : flags);
    m_pBody->forceActivationState(isKeyframed ? DISABLE_DEACTIVATION : ACTIVE_TAG);
    m_pBody->setDeactivationTime(0);

    // A ball inside stops at what is in the way, so that fast things neither sink in nor fall through.
    btVector3 mins, maxs;
    m_pShape->getAabb(btTransform::getIdentity(), mins, maxs);
    const btVector3 size = maxs - mins;
    const float thickness = isDynamic ? size[size.minAxis()] : 0;
    m_pBody->setCcdMotionThreshold(thickness * 0.03f);
    m_pBody->setCcdSweptSphereRadius(thickness * 0.495f);

    SetPlace(place);
    m_pBody->updateInertiaTensor();
    m_World.addRigidBody(m_pBody.get());
    return true;
}

void PhysicsBody::Settle() {
    constexpr float kLeastMove = 0.0006f, kLeastTurn = 0.0015f, kSlowdown = 0.5f; // in a step
    if (m_pBody->isStaticOrKinematicObject() || !m_pBody->isActive()) return;
    const btTransform& now = m_pBody->getWorldTransform();
    const bool hasMoved = (now.getOrigin() - m_Settled.getOrigin()).length() > kLeastMove ||
                          now.getRotation().angleShortestPath(m_Settled.getRotation()) > kLeastTurn;
    if (hasMoved) {
        m_Settled = now;
        return;
    }
    m_pBody->setWorldTransform(m_Settled);
    m_pBody->setLinearVelocity(m_pBody->getLinearVelocity() * kSlowdown);
    m_pBody->setAngularVelocity(m_pBody->getAngularVelocity() * kSlowdown);
}
