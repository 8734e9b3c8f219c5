#pragma once
// What a body is solid with: balls, capsules, hulls and meshes.

#include "iface/physics.h"
#include "standin_physics/units.h"

#include <BulletCollision/CollisionShapes/btConvexHullShape.h>
#include <BulletCollision/CollisionShapes/btTriangleIndexVertexArray.h>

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
    // A second one around the centre of its mass. Null for other types.
    std::unique_ptr<btConvexHullShape> CopyHull();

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
    // Points in the body, and how thick it is there: no ball of that size around them may get behind something solid.
    std::vector<btVector3> m_Inside;
    float m_flThickness = 0;
    float m_flVolume = 0; // in cubic metres
    bool m_bChanged = true;
};
