#pragma once
// A rigid body with its shapes. What changes takes effect with the next step.

#include "iface/physics.h"
#include "standin_physics/units.h"

#include <BulletCollision/CollisionShapes/btCompoundShape.h>
#include <BulletCollision/CollisionShapes/btTriangleIndexVertexArray.h>
#include <BulletDynamics/Dynamics/btDynamicsWorld.h>
#include <BulletDynamics/Dynamics/btRigidBody.h>

class PhysicsShape final : public IPhysicsShape {
public:
    // Null for those without corners, or with places that are no numbers.
    static std::unique_ptr<PhysicsShape> MakeBall(const Vector& from, const Vector& to, float radius);
    static std::unique_ptr<PhysicsShape> MakeHull(const RnHull_t& hull, float scale);
    static std::unique_ptr<PhysicsShape> MakeMesh(const RnMesh_t& mesh, const Vector& scale);

    PhysicsShapeType GetType() const override { return m_Type; }
    const RnHull_t* GetHull() const override { return m_pHull; }
    const RnMesh_t* GetMesh() const override { return m_pMesh; }
    void SetCollisionAttributes(const CollisionAttributes_t& attributes) override {
        m_bChanged = true;
        m_Attributes = attributes;
    }
    void SetSurfaceProperties(const SurfaceProperties_t& properties) override {
        m_bChanged = true;
        m_Properties = properties;
    }

    bool CollidesWith(const PhysicsShape& other) const;
    bool IsSolid() const; // to plain things

private:
    friend class PhysicsBody;
    PhysicsShapeType m_Type = PhysicsShapeType::Sphere;
    const RnHull_t* m_pHull = nullptr;
    const RnMesh_t* m_pMesh = nullptr;
    CollisionAttributes_t m_Attributes;
    SurfaceProperties_t m_Properties;
    std::vector<btVector3> m_Corners; // of a hull
    std::vector<Vector> m_Positions;  // of a mesh, in metres
    std::vector<int32_t> m_Indices;
    std::unique_ptr<btTriangleIndexVertexArray> m_pTriangles;
    std::unique_ptr<btCollisionShape> m_pShape;
    btTransform m_Place = btTransform::getIdentity(); // in the body
    btVector3 m_MassCenter{0, 0, 0};                  // in the body
    float m_flVolume = 0;                             // in cubic metres
    bool m_bChanged = true;
};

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
    void Settle(); // after each step: what hardly moves stays, so that piles don't creep
    btRigidBody& GetBullet() { return *m_pBody; }
    btVector3 GetMassCenter() const { return m_MassCenter; }
    bool CollidesWith(const PhysicsBody& other) const; // some of their shapes do
    bool IsSolid() const;                              // to plain things

private:
    void LeaveWorld();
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
    PhysicsMotion m_Motion = PhysicsMotion::Static;
    Inertia m_Inertia;
    bool m_bChanged = true;
};
