#pragma once
// A rigid body with its shapes. What changes takes effect with the next step.

#include "standin_physics/shape.h"

#include <BulletCollision/CollisionShapes/btCompoundShape.h>
#include <BulletDynamics/Dynamics/btDynamicsWorld.h>
#include <BulletDynamics/Dynamics/btRigidBody.h>

class PhysicsBody final : public IPhysicsBody {
public:
    explicit PhysicsBody(btDynamicsWorld& world);
    ~PhysicsBody();
    PhysicsBody(const PhysicsBody&) = delete;

    void SetMotion(PhysicsMotion motion) override;
    void SetDebugName(const char* name) override { m_Name = name; }
    void SetTransform(const CTransform& transform) override;
    CTransform GetTransform() const override { return FromBullet(GetPlace()); }

    IPhysicsShape* AddSphere(const Vector& center, float radius) override;
    IPhysicsShape* AddCapsule(const Vector& from, const Vector& to, float radius) override;
    IPhysicsShape* AddHull(const RnHull_t* hull, float scale) override;
    IPhysicsShape* AddMesh(const RnMesh_t* mesh, const Vector& scale) override;
    int GetShapeCount() const override { return int(m_Shapes.size()); }
    IPhysicsShape* GetShape(int index) const override { return m_Shapes[size_t(index)].get(); }
    void RemoveShape(IPhysicsShape* shape) override;

    struct Inertia {
        float mass = 0; // in kilograms; 0: as its shapes have it
        float scale = 1, linearDamping = 0, angularDamping = 0;
        std::optional<Vector> center{};
    };
    void SetInertia(const Inertia& inertia);

    // True when joints that hold it have to be made anew.
    bool Update();
    // After each step: what gets behind something solid comes back, and what hardly moves stays, so that piles don't
    // creep.
    void Settle(float seconds);
    void Wake();
    // By what its owner has moved it since the last update.
    std::optional<btTransform> GetWay() const;
    // What falls and was dragged into something solid goes back in front of it, unless that was moved, too.
    void StopWhereDragged();
    // It falls, and its owner hasn't moved it. Then others may (moves.h).
    bool CanGoAlong() const { return !m_pBody->isStaticOrKinematicObject() && !m_bChanged; }
    void GoAlong(const btTransform& way);
    // How far it has to go to be in front of the other one, which its owner has moved through it.
    btVector3 FindWayOut(const PhysicsBody& moved) const;
    // The space through which its owner has moved it. False when it was put somewhere else, over all that is between:
    // that is so when it went further than it is long.
    bool GetDraggedBounds(btVector3& mins, btVector3& maxs) const;
    void TestRay(btCollisionWorld::ClosestRayResultCallback& ray) const; // against this alone
    void SetTouches() { m_bTouches = true; }                             // something, in this step
    btRigidBody& GetBullet() { return *m_pBody; }
    const btRigidBody& GetBullet() const { return *m_pBody; }
    btVector3 GetMassCenter() const { return m_MassCenter; }
    bool CollidesWith(const PhysicsBody& other) const; // some of their shapes do
    bool IsSolid() const;                              // to plain things

private:
    void LeaveWorld();
    void GiveUp();
    // Finds what is between two points.
    using RayTest = std::function<void(btCollisionWorld::ClosestRayResultCallback& ray)>;
    // How far it has to go back to be in front of what it has got behind, on its way from there.
    btVector3 FindWayBack(const btTransform& from, const RayTest& test) const;
    // As GetDraggedBounds, for the way from there.
    bool GetBoundsSince(const btTransform& before, btVector3& mins, btVector3& maxs) const;
    void StopAtObstacles(const btTransform& before);
    void RestWhenStill(float seconds);
    void SlowDown(float factor);
    float GetDrag() const; // of its joints: the share of its speed that it loses in a second
    IPhysicsShape* Add(std::unique_ptr<PhysicsShape> shape);
    std::unique_ptr<btCollisionShape> JoinShapes() const;
    btTransform GetPlace() const;
    void SetPlace(const btTransform& place);

    btDynamicsWorld& m_World;
    std::string m_Name; // for debuggers
    std::vector<std::unique_ptr<PhysicsShape>> m_Shapes;
    std::unique_ptr<btCollisionShape> m_pShape; // of all
    std::unique_ptr<btRigidBody> m_pBody;       // stands where its mass has its centre
    btVector3 m_MassCenter{0, 0, 0};
    btTransform m_Settled = btTransform::getIdentity(); // of the mass, where it last was
    std::optional<btTransform> m_MovedFrom;             // by its owner, since the last update
    // How far below it its owner has put it, into a floor that held it. When he drags it on, its way begins there.
    btVector3 m_HeldBack{0, 0, 0};
    btTransform m_Still = btTransform::getIdentity(); // of the mass, from which it hasn't gone away for so long
    float m_flStill = 0;
    PhysicsMotion m_Motion = PhysicsMotion::Static;
    Inertia m_Inertia;
    bool m_bChanged = true, m_bTouches = false;
    bool m_bOtherMotion = false; // since the last update
};
