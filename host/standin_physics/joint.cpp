/*
 * Brings pins and model joints into one form, three axes to move along and three to turn about,
 * and makes a Bullet constraint from it. The two Of functions fill these settings, and Make builds
 * the constraint from the bodies as they are now, after Release has taken the earlier one away.
 * ComeTogether then watches that constraint over time. End also forgets the bodies, and from then
 * on Make does nothing.
 */
#include "standin_physics/joint.h"

// --- Settings -------------------------------------------------------------------------------------------

PhysicsJointSettings PhysicsJointSettings::Of(const PhysicsJointDesc_t& pin) {
    PhysicsJointSettings settings;
    for (int i = 0; i < 2; ++i) {
        settings.bodies[i] = static_cast<PhysicsBody*>(pin.bodies[i]);
        settings.frames[i] = pin.frames[i];
    }
    for (PhysicsJointAxis& axis : settings.moves)
        axis = {.frequency = pin.springFrequency, .damping = pin.springDamping};
    for (PhysicsJointAxis& axis : settings.turns)
        axis = pin.isRotationFree ? PhysicsJointAxis::Free() : settings.moves[0];
    return settings;
}

PhysicsJointSettings PhysicsJointSettings::Of(const KPhysXJoint_t& joint, float scale) {
    constexpr auto kFree = PhysicsJointAxis::Free();
    // A negative unit turns a range around: -2 to 5 times -1 would run from 2 to -5, which counts
    // as free, so the ends are swapped to -5 and 2.
    const auto limit = [=](bool isLimited, const KPhysXRange_t& range, float unit = 1) {
        const float from = range.m_flMin * unit, to = range.m_flMax * unit;
        return !isLimited ? kFree : unit < 0 ? PhysicsJointAxis{to, from} : PhysicsJointAxis{from, to};
    };
    const PhysicsJointAxis twist = limit(joint.m_bEnableTwistLimit, joint.m_TwistLimit);
    const PhysicsJointAxis slide = limit(joint.m_bEnableLinearLimit, joint.m_LinearLimit, scale);
    const PhysicsJointAxis held{.frequency = joint.m_flLinearFrequency, .damping = joint.m_flLinearDampingRatio};
    const PhysicsJointAxis stiff{.frequency = joint.m_flAngularFrequency, .damping = joint.m_flAngularDampingRatio};
    const float swing = joint.m_SwingLimit.m_flMax;
    const PhysicsJointAxis cone = joint.m_bEnableSwingLimit ? PhysicsJointAxis{-swing, swing} : kFree;

    PhysicsJointSettings settings;
    settings.frames[0] = joint.m_Frame1;
    settings.frames[1] = joint.m_Frame2;
    for (CTransform& frame : settings.frames) frame.position *= scale;
    settings.bodiesCollide = joint.m_bEnableCollision;
    // Held at 0. The cases below set what differs, and what they leave out stays held like this,
    // such as the moves of a hinge.
    const PhysicsJointAxis fixed;
    switch (joint.m_nType) {
    case JOINT_SPHERICAL: settings.turns = {kFree, kFree, kFree}; break;
    case JOINT_CONICAL: settings.turns = {cone, cone, twist}; break;
    case JOINT_REVOLUTE: settings.turns = {fixed, fixed, twist}; break;
    case JOINT_PRISMATIC: settings.moves = {fixed, fixed, slide}; break;
    case JOINT_WHEEL: // runs about Y, and is steered about Z
        // The spring goes before the limit. With neither, the wheel is held at 0 along Z.
        settings.moves = {fixed, fixed, held.frequency > 0 || !joint.m_bEnableLinearLimit ? held : slide};
        settings.turns = {fixed, kFree, limit(true, joint.m_SwingLimit)};
        break;
    case JOINT_WELD: settings.moves = {held, held, held}, settings.turns = {stiff, stiff, stiff}; break;
    default: settings.moves = settings.turns = {kFree, kFree, kFree};
    }
    return settings;
}

// --- The joint ------------------------------------------------------------------------------------------

// Bullet lets the first axis turn furthest, and hinges turn about Z.
static const btMatrix3x3 kZFirst(0, 1, 0, 0, 0, 1, 1, 0, 0);

// Bullet counts the joints that keep two bodies from touching each other.
static void KeepApart(btTypedConstraint& joint, bool isKept) {
    btRigidBody &first = joint.getRigidBodyA(), &second = joint.getRigidBodyB();
    first.setIgnoreCollisionCheck(&second, isKept);
    second.setIgnoreCollisionCheck(&first, isKept);
}

void PhysicsJoint::Make() {
    if (!m_Settings.bodies[0]) return;
    Release();
    // A body outside the world leaves the joint without a constraint until Make is called again.
    for (const PhysicsBody* body : m_Settings.bodies)
        if (!body->GetBullet().isInWorld()) return;
    btTransform frames[2];
    for (int i = 0; i < 2; ++i) {
        frames[i] = ToBullet(m_Settings.frames[i]);
        // Bullet places a body by its mass centre, so the frames must be measured from there.
        frames[i].setOrigin(frames[i].getOrigin() - m_Settings.bodies[i]->GetMassCenter());
        frames[i].setBasis(frames[i].getBasis() * kZFirst);
    }
    // Bullet finds no angles when these axes are parallel, and then no place for the bodies.
    const auto getAxis = [&](int i, int column) {
        return m_Settings.bodies[i]->GetBullet().getWorldTransform().getBasis() *
               frames[i].getBasis().getColumn(column);
    };
    // Turning the second frame about its third axis takes its first axis 0.002 aside, so even from
    // just under the limit at least 0.001 is left.
    if (getAxis(0, 2).cross(getAxis(1, 0)).length() < 0.001f)
        frames[1].setBasis(frames[1].getBasis() * btMatrix3x3(btQuaternion(btVector3(0, 0, 1), 0.002f)));
    m_pConstraint = std::make_unique<btGeneric6DofSpring2Constraint>(
        m_Settings.bodies[0]->GetBullet(), m_Settings.bodies[1]->GetBullet(), frames[0], frames[1]);
    for (int i = 0; i < 6; ++i) {
        // Must follow the columns of kZFirst: Bullet's axes 0, 1 and 2 are the frame's 2, 0 and 1.
        const int own = (i + 2) % 3; // Z, X, Y
        const PhysicsJointAxis& axis = i < 3 ? m_Settings.moves[own] : m_Settings.turns[own];
        if (i < 3)
            m_pConstraint->setLimit(i, axis.min * kMetersPerUnit, axis.max * kMetersPerUnit);
        else if (axis.min > axis.max)
            m_pConstraint->setLimit(i, axis.min, axis.max);
        else
            m_pConstraint->setLimit(i, -axis.max, -axis.min); // Bullet turns the other way
        if (axis.frequency <= 0) continue;
        constexpr float kStep = 1.0f / 120;
        // The share of an error that a damped spring takes back in one step. With a frequency of
        // 10 and a damping of 1, turn is 0.52 and the share 0.52 / 2.52 = 0.21. The least damping
        // of 0.1 keeps the share below 1 for springs without damping.
        const float turn = 2 * SIMD_PI * axis.frequency * kStep;
        m_pConstraint->setParam(BT_CONSTRAINT_STOP_ERP, turn / (turn + 2 * std::max(axis.damping, 0.1f)), i);
    }
    // Bullet tells bodies of their joint only when the joint keeps them from touching each other.
    m_World.addConstraint(m_pConstraint.get(), true);
    // Takes back just the count that addConstraint added, so another joint can still keep the same
    // two apart. The bodies go on knowing this joint, and MoveOthersAlong finds what hangs on them
    // that way.
    if (m_Settings.bodiesCollide) KeepApart(*m_pConstraint, false);
}

void PhysicsJoint::ComeTogether(float seconds) {
    const auto isHeld = [](const PhysicsJointAxis& axis) { return axis.min == 0 && axis.max == 0; };
    if (!m_pConstraint || !std::ranges::all_of(m_Settings.moves, isHeld)) return;
    constexpr float kTorn = 0.03f, kPatience = 0.3f; // metres and seconds
    m_pConstraint->calculateTransforms();
    const btVector3 gap =
        m_pConstraint->getCalculatedTransformA().getOrigin() - m_pConstraint->getCalculatedTransformB().getOrigin();
    // A single step with a small gap starts the time again from 0, and the body then meets other
    // things as before.
    m_flTorn = gap.length() > kTorn ? m_flTorn + seconds : 0;
    btRigidBody& body = m_Settings.bodies[1]->GetBullet();
    const int flags = body.getCollisionFlags() & ~btCollisionObject::CF_NO_CONTACT_RESPONSE;
    body.setCollisionFlags(m_flTorn > kPatience ? flags | btCollisionObject::CF_NO_CONTACT_RESPONSE : flags);
}

void PhysicsJoint::Release() {
    if (!m_pConstraint) return;
    if (m_Settings.bodiesCollide) KeepApart(*m_pConstraint, true); // which Bullet takes back
    m_World.removeConstraint(m_pConstraint.get());
    m_pConstraint = nullptr;
}

void PhysicsJoint::End() {
    Release();
    m_Settings.bodies[0] = m_Settings.bodies[1] = nullptr;
}
