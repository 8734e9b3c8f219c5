#pragma once
// What holds two bodies together: a pin, or a joint of a model.

#include "modeldata/physicsjoints.h"
#include "standin_physics/body.h"

#include <BulletDynamics/ConstraintSolver/btGeneric6DofSpring2Constraint.h>

struct PhysicsJointAxis {
    float min = 0, max = 0; // inches or radians; free when the greatest is below the least
    // How a held axis comes back: in 1/s, and 1 without swinging. Without a frequency, as fast as it can.
    float frequency = 0, damping = 1;
    static constexpr PhysicsJointAxis Free() { return {1, -1}; }
};

struct PhysicsJointSettings {
    PhysicsBody* bodies[2] = {};
    CTransform frames[2];                             // in the bodies, without scale
    std::array<PhysicsJointAxis, 3> moves{}, turns{}; // along and about X, Y and Z of the frames
    bool bodiesCollide = false;

    static PhysicsJointSettings Of(const PhysicsJointDesc_t& pin);
    static PhysicsJointSettings Of(const KPhysXJoint_t& joint, float scale); // without its bodies
};

class PhysicsJoint final : public IPhysicsJoint {
public:
    PhysicsJoint(btDynamicsWorld& world, const PhysicsJointSettings& settings) : m_World(world), m_Settings(settings) {}
    ~PhysicsJoint() { End(); }
    PhysicsJoint(const PhysicsJoint&) = delete;

    bool Holds(const PhysicsBody& body) const { return std::ranges::count(m_Settings.bodies, &body) > 0; }
    std::array<btRigidBody*, 2> GetBullet() const { // what it joins
        return {&m_Settings.bodies[0]->GetBullet(), &m_Settings.bodies[1]->GetBullet()};
    }
    // After each step. What is caught behind something, away from what it is joined to, comes through.
    void ComeTogether(float seconds);
    void Make(); // anew, from what the bodies are now
    void End();

private:
    void Release(); // its bodies, until it is made anew
    btDynamicsWorld& m_World;
    PhysicsJointSettings m_Settings; // without bodies once it has ended
    std::unique_ptr<btGeneric6DofSpring2Constraint> m_pConstraint;
    float m_flTorn = 0; // for so many seconds
};
