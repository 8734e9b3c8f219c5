/*
 * Keeps a Bullet rigid body in step with what its owner asks for, and stops it from getting behind
 * obstacles or creeping. Most setters only mark a change; Update then takes the body out of the
 * world, rebuilds shape, mass and flags, and puts it back. Moves by the owner are remembered until
 * then, so StopWhereDragged and FindWayOut have to run before Update. Settle follows each step and
 * measures from m_Settled, the last accepted place. Bullet's transform is that of the centre of
 * mass, which GetPlace and SetPlace convert from and to the owner's origin.
 */
#include "standin_physics/body.h"

#include <BulletCollision/CollisionShapes/btEmptyShape.h>
#include <BulletDynamics/ConstraintSolver/btTypedConstraint.h>
#include <LinearMath/btAabbUtil2.h>

PhysicsBody::PhysicsBody(btDynamicsWorld& world)
    : m_World(world), m_pShape(std::make_unique<btEmptyShape>()),
      m_pBody(std::make_unique<btRigidBody>(btRigidBody::btRigidBodyConstructionInfo(0, nullptr, m_pShape.get()))) {
    // FirstObstacle gets from a Bullet body to its PhysicsBody through this pointer.
    m_pBody->setUserPointer(this);
}

PhysicsBody::~PhysicsBody() { LeaveWorld(); }

// With what it touches. It comes back with the next update, at its place: many bodies at one place are slow.
void PhysicsBody::LeaveWorld() {
    if (m_pBody->isInWorld()) m_World.removeRigidBody(m_pBody.get());
}

btTransform PhysicsBody::GetPlace() const {
    const btTransform& place = m_pBody->getWorldTransform();
    // With the centre at (0, 0, 1) and Bullet's body unturned at height 5, the owner's origin is
    // at height 4.
    return btTransform(place.getBasis(), place * -m_MassCenter);
}

void PhysicsBody::SetPlace(const btTransform& place) {
    const btTransform ofMass(place.getBasis(), place * m_MassCenter);
    m_pBody->setWorldTransform(ofMass);
    m_pBody->setInterpolationWorldTransform(ofMass);
}

void PhysicsBody::SetMotion(PhysicsMotion motion) {
    if (std::exchange(m_Motion, motion) != motion) m_bChanged = m_bOtherMotion = true;
}

void PhysicsBody::SetTransform(const CTransform& transform) {
    const Quaternion& turn = transform.orientation;
    if (!transform.position.IsValid() || !(turn.XYZ().LengthSqr() + turn.w * turn.w > 0)) return;
    const btTransform before = GetPlace();
    SetPlace(ToBullet(transform));
    // Keyframed bodies stay in the world, so they can be moved in each step without a rebuild.
    if (m_Motion == PhysicsMotion::Keyframed) {
        for (int i = 0; i < m_pBody->getNumConstraintRefs(); ++i) { // what hangs on it wakes
            m_pBody->getConstraintRef(i)->getRigidBodyA().activate();
            m_pBody->getConstraintRef(i)->getRigidBodyB().activate();
        }
        return;
    }
    // Only the first move since the last update sets the start, so several moves make one way.
    if (!m_MovedFrom && m_pBody->isInWorld()) m_MovedFrom = before;
    SlowDown(0);
    m_bChanged = true; // what lay on it wakes
}

std::optional<btTransform> PhysicsBody::GetWay() const {
    if (!m_MovedFrom) return {};
    // In world space: from x = 1 to x = 3 it is a shift by 2, which also takes a neighbour from 5
    // to 7. Its inverse, times the present transform of the mass, tells where the mass was.
    return GetPlace() * m_MovedFrom->inverse();
}

void PhysicsBody::GoAlong(const btTransform& way) {
    const btTransform before = m_pBody->getWorldTransform();
    SetPlace(way * GetPlace());
    StopAtObstacles(before);
    // Else Settle would take this for the body's own movement and test the whole way again.
    m_Settled = m_pBody->getWorldTransform();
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
    // The joined shape may refer to the one that goes, so the body has to let go of it before it
    // is erased. The next update joins the rest and puts the body back.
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
    // Needs the new m_MassCenter, so Update calculates that first. The compound below only refers
    // to its children, which m_Shapes goes on owning.
    if (m_Shapes.size() == 1 && m_Shapes[0]->m_MassCenter == m_MassCenter)
        if (auto hull = m_Shapes[0]->CopyHull()) return hull;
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
    m_bOtherMotion = false;
    m_MovedFrom.reset();
    constexpr float kDensity = 400, kLeastMass = 0.1f;
    // Taken with the old centre of mass. SetPlace below uses the new one, so the owner's origin
    // stays put though the centre shifts within the body.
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
    // Shapes count by volume: 1 at height 0 and 3 at height 4 have their centre at 12 / 4 = 3.
    m_MassCenter = m_Inertia.center ? ToBullet(*m_Inertia.center) : volume > 0 ? center / volume : btVector3(0, 0, 0);

    std::unique_ptr<btCollisionShape> joined = JoinShapes();
    m_pBody->setCollisionShape(joined.get());
    m_pShape = std::move(joined);

    // Triangles have no inside, so nothing that is made of them can fall.
    const bool isDynamic = m_Motion == PhysicsMotion::Dynamic && !hasMesh;
    // A volume of 0.01 gives 4 kg; 0.0001 would give 0.04 and is raised to 0.1. The mass can't be
    // 0 here, which Bullet would take for a static body.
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
    // Forced, since a plain setActivationState doesn't end DISABLE_DEACTIVATION, and what was
    // keyframed before could then never sleep.
    m_pBody->forceActivationState(isKeyframed ? DISABLE_DEACTIVATION : ACTIVE_TAG);
    m_pBody->setDeactivationTime(0);

    // Bullet stops a ball inside of single hulls at what is in their way, so that they don't even sink in.
    float thickness = m_Shapes.empty() ? 0 : FLT_MAX;
    for (const auto& shape : m_Shapes) thickness = std::min(thickness, shape->m_flThickness);
    // The thinnest shape decides. At 0.2, moves of more than 0.006 in a step are swept, with a
    // ball of radius 0.099 that fits inside.
    m_pBody->setCcdMotionThreshold(thickness * 0.03f);
    m_pBody->setCcdSweptSphereRadius(thickness * 0.495f);
    // What is round would roll on forever.
    m_pBody->setRollingFriction(thickness * 0.05f);
    m_pBody->setSpinningFriction(thickness * 0.05f);

    SetPlace(place);
    m_Settled = m_Still = m_pBody->getWorldTransform();
    m_flStill = 0;
    m_pBody->updateInertiaTensor();
    // Bullet chooses the static or the default filter group here, by the mass and flags set above.
    // StopAtObstacles relies on that: its rays only look for the static group.
    m_World.addRigidBody(m_pBody.get());
    return true;
}

// What doesn't fall itself, or is heavy and hardly moves.
struct FirstObstacle final : btCollisionWorld::ClosestRayResultCallback {
    FirstObstacle(const PhysicsBody& body, const btVector3& from, const btVector3& to)
        : ClosestRayResultCallback(from, to), m_Body(body) {}
    bool needsCollision(btBroadphaseProxy* proxy) const override {
        const auto& other = *static_cast<const btRigidBody*>(proxy->m_clientObject);
        const auto& owner = *static_cast<const PhysicsBody*>(other.getUserPointer());
        return proxy->m_collisionFilterGroup & m_collisionFilterMask && !owner.GetWay() &&
               (other.isStaticOrKinematicObject() || IsHeavyAndSlow(other)) &&
               m_Body.GetBullet().checkCollideWith(&other) && m_Body.CollidesWith(owner);
    }
    bool IsHeavyAndSlow(const btRigidBody& other) const {
        const btRigidBody& body = m_Body.GetBullet();
        // A body of 1 kg at 8 m/s is stopped by one of more than 4 kg that is slower than 2 m/s.
        // One at rest is stopped by none of these, and none counts as its own obstacle this way.
        return body.hasContactResponse() && other.getInvMass() < body.getInvMass() / 4 &&
               other.getLinearVelocity().length() < body.getLinearVelocity().length() / 4;
    }
    const PhysicsBody& m_Body;
};

btVector3 PhysicsBody::FindWayBack(const btTransform& before, const RayTest& test) const {
    btVector3 back(0, 0, 0);
    for (const auto& shape : m_Shapes)
        for (const btVector3& point : shape->m_Inside) {
            const btVector3 inside = point - m_MassCenter, from = before * inside,
                            to = m_pBody->getWorldTransform() * inside;
            if ((to - from).fuzzyZero()) continue;
            const float radius = shape->m_flThickness / 2;
            // The ray goes on by the radius, to find what the shape has reached before its point.
            FirstObstacle hit(*this, from, to + (to - from).normalized() * radius);
            test(hit);
            if (!hit.hasHit()) continue;
            // Contacts push out what is less deep. They take some steps for that, and so may what is very thin.
            const float allowed = std::max(0.3f * radius, 0.009f);
            // Straight down onto a floor at 0, with radius 0.1, a point that ends at 0.02 has
            // depth 0.08. That is over the allowed 0.03, so it goes up by 0.08 and just touches.
            // With radius 0.005, only a point that reaches the surface counts, and it ends 0.00025
            // in front. Of all ways back the longest wins; they aren't added up.
            const float depth = hit.m_hitNormalWorld.dot(hit.m_hitPointWorld - to) + radius;
            const float wanted = allowed < radius ? depth : depth - 0.95f * radius;
            if (depth >= std::min(allowed, radius) && wanted > back.length()) back = hit.m_hitNormalWorld * wanted;
        }
    return back;
}

bool PhysicsBody::GetDraggedBounds(btVector3& mins, btVector3& maxs) const {
    const std::optional<btTransform> way = GetWay();
    return way && GetBoundsSince(way->inverse() * m_pBody->getWorldTransform(), mins, maxs);
}

bool PhysicsBody::GetBoundsSince(const btTransform& before, btVector3& mins, btVector3& maxs) const {
    const btVector3 back = before.getOrigin() - m_pBody->getWorldTransform().getOrigin();
    m_pBody->getAabb(mins, maxs);                       // where it is now,
    mins.setMin(mins + back), maxs.setMax(maxs + back); // and where it was
    // When a floor held it 1 m above where its owner put it, and he drags it on by 0.1 m from down
    // there, this counts as 0.1.
    const float length = std::min(back.length(), (back + m_HeldBack).length());
    // The box over both places is at most its own diagonal plus the way. Along a diagonal of 2, a
    // way of 1.5 passes (1.5 < 3.5 - 1.5), and one of 2.5 doesn't (2.5 > 4.5 - 2.5).
    return length < (maxs - mins).length() - length;
}

void PhysicsBody::StopWhereDragged() {
    if (m_bOtherMotion) return; // it was put there while nothing fell
    if (const std::optional<btTransform> way = GetWay()) StopAtObstacles(way->inverse() * m_pBody->getWorldTransform());
}

void PhysicsBody::StopAtObstacles(const btTransform& before) {
    btVector3 mins, maxs, held(0, 0, 0);
    if (m_pBody->isStaticOrKinematicObject()) return;
    constexpr int kWalls = 3; // that meet in a corner
    for (int i = 0; i < kWalls && GetBoundsSince(before, mins, maxs); ++i) {
        const btVector3 back = FindWayBack(before, [this](btCollisionWorld::ClosestRayResultCallback& ray) {
            ray.m_collisionFilterMask = btBroadphaseProxy::StaticFilter;
            m_World.rayTest(ray.m_rayFromWorld, ray.m_rayToWorld, ray);
        });
        if (back.isZero()) break;
        btTransform& place = m_pBody->getWorldTransform();
        place.setOrigin(place.getOrigin() + back);
        held -= back;
    }
    m_pBody->setInterpolationWorldTransform(m_pBody->getWorldTransform());
    // True within 60 degrees of straight down: 1 down and 1 sideways gives 1 > 0.71. What walls
    // held back is forgotten.
    const bool isFloor = held.dot(m_World.getGravity().normalized()) > held.length() / 2;
    m_HeldBack = isFloor ? held : btVector3(0, 0, 0);
}

void PhysicsBody::TestRay(btCollisionWorld::ClosestRayResultCallback& ray) const {
    btTransform from = btTransform::getIdentity(), to = from;
    from.setOrigin(ray.m_rayFromWorld);
    to.setOrigin(ray.m_rayToWorld);
    // Tests this shape directly, without asking the callback's needsCollision, which would refuse
    // a body that was moved. FindWayOut therefore checks CollidesWith itself.
    btCollisionWorld::rayTestSingle(
        from, to, m_pBody.get(), m_pBody->getCollisionShape(), m_pBody->getWorldTransform(), ray);
}

btVector3 PhysicsBody::FindWayOut(const PhysicsBody& moved) const {
    btVector3 mins, maxs, least, greatest;
    m_pBody->getAabb(mins, maxs);
    if (!moved.GetDraggedBounds(least, greatest) || !TestAabbAgainstAabb2(mins, maxs, least, greatest) ||
        !CollidesWith(moved))
        return {0, 0, 0};
    // Seen from the moved one, this body has come the other way. A wall that went from x = 0 to 2,
    // over a body at 1, gives a ray from 3 towards 1. It meets the wall at 2 and leads back out in
    // front.
    return FindWayBack(*moved.GetWay() * m_pBody->getWorldTransform(),
                       [&](btCollisionWorld::ClosestRayResultCallback& ray) { moved.TestRay(ray); });
}

static bool IsNear(const btTransform& a, const btTransform& b, float distance, float angle) {
    return (a.getOrigin() - b.getOrigin()).length() <= distance &&
           a.getRotation().angleShortestPath(b.getRotation()) <= angle;
}

void PhysicsBody::SlowDown(float factor) {
    const btVector3 none(0, 0, 0); // also of speeds that are no numbers
    m_pBody->setLinearVelocity(factor > 0 ? m_pBody->getLinearVelocity() * factor : none);
    m_pBody->setAngularVelocity(factor > 0 ? m_pBody->getAngularVelocity() * factor : none);
}

void PhysicsBody::Wake() {
    m_pBody->activate();
    // The count starts anew, else RestWhenStill could slow it down again at once.
    m_Still = m_pBody->getWorldTransform();
    m_flStill = 0;
}

// What has no place any more would take others along. It stays where it last was, until somebody moves it.
void PhysicsBody::GiveUp() {
    while (m_pBody->getNumConstraintRefs() > 0) m_World.removeConstraint(m_pBody->getConstraintRef(0));
    // This doesn't set m_bChanged, so Update won't bring it back by itself.
    LeaveWorld();
    m_pBody->setWorldTransform(m_Settled);
    m_pBody->setInterpolationWorldTransform(m_Settled);
    SlowDown(0);
}

// Joints rub, else what hangs would swing for minutes. Cars that roll and people who fall aren't held up.
float PhysicsBody::GetDrag() const {
    constexpr float kFast = 3; // metres per second
    float drag = 0;
    for (int i = 0; i < m_pBody->getNumConstraintRefs(); ++i) {
        const btTypedConstraint& joint = *m_pBody->getConstraintRef(i);
        if (joint.getRigidBodyA().isStaticOrKinematicObject() || joint.getRigidBodyB().isStaticOrKinematicObject())
            return 1;
        // It is 1 at rest, 0.5 at 1.5 m/s and 0 from 3 m/s on. The loop goes on, as a later joint
        // may lead to something fixed.
        drag = std::max(0.0f, 1 - m_pBody->getLinearVelocity().length() / kFast);
    }
    return drag;
}

void PhysicsBody::Settle(float seconds) {
    constexpr float kLeastMove = 0.0006f, kLeastTurn = 0.0015f, kSlowdown = 0.5f; // in a step
    // Taken before any return, so that a touch counts for one step only.
    const bool isTouched = std::exchange(m_bTouches, false);
    if (m_pBody->isStaticOrKinematicObject() || !m_pBody->isInWorld()) return;
    const btTransform& now = m_pBody->getWorldTransform();
    if (!FromBullet(now.getOrigin()).IsValid() || !std::isfinite(now.getBasis()[0][0])) return GiveUp();
    if (!m_pBody->isActive()) return;
    // m_Settled stays as it is here, so that tiny moves don't add up: at 60 steps a second,
    // creeping by less than 36 mm in a second is undone.
    if (isTouched && IsNear(now, m_Settled, kLeastMove, kLeastTurn)) { // else what hangs would hang askew
        m_pBody->setWorldTransform(m_Settled);
        SlowDown(kSlowdown);
    } else {
        // Bullet pushes out on the wrong side what has got behind something, and stops nothing that has several shapes.
        const btVector3 back = FindWayBack(m_Settled, [this](btCollisionWorld::ClosestRayResultCallback& ray) {
            m_World.rayTest(ray.m_rayFromWorld, ray.m_rayToWorld, ray);
        });
        if (!back.isZero()) m_pBody->setWorldTransform(btTransform(now.getBasis(), now.getOrigin() + back));
        m_pBody->setInterpolationWorldTransform(m_pBody->getWorldTransform());
        m_Settled = m_pBody->getWorldTransform();
    }
    SlowDown(1 - GetDrag() * seconds);
    RestWhenStill(seconds);
}

// Also what trembles, swings a little to and fro, or creeps. Bullet, which goes by speed alone, would let it do so
// forever.
void PhysicsBody::RestWhenStill(float seconds) {
    constexpr float kFar = 0.05f, kCreep = 0.02f, kPatience = 1, kSlowdown = 0.9f;
    constexpr float kFarTurn = 0.25f, kCreepTurn = 0.04f;
    // The allowance grows with time: 0.05 m at first, 0.06 after half a second. What leaves it
    // starts over from where it is now.
    if (!IsNear(m_Settled, m_Still, kFar + kCreep * m_flStill, kFarTurn + kCreepTurn * m_flStill)) {
        m_Still = m_Settled;
        m_flStill = 0;
    }
    m_flStill += seconds;
    const bool isStill = m_flStill > kPatience;
    // With FLT_MAX any speed is slow enough for Bullet, which then lets it sleep after its own
    // waiting time. The usual limits come back once it has moved away.
    m_pBody->setSleepingThresholds(isStill ? FLT_MAX : 0.15f, isStill ? FLT_MAX : 0.3f);
    if (isStill) SlowDown(kSlowdown);
}
