#pragma once
// The host's physics library: shapes, and worlds in which bodies fall.
//
// Who creates something destroys it, in the world that made it. A world destroys what is left.

#include "iface/renderdevice.h"
#include "mathlib/transform.h"
#include "mathlib/vector.h"
#include "morv0/stringtoken.h"

#include <cstdint>
#include <span>
#include <vector>

struct KPhysXAggregateData_t;
struct PhysFeModelDesc_t;
struct RnHull_t;
struct RnMesh_t;

// What a shape is, and what it collides with. The groups and the bits of the masks are the game's.
struct CollisionAttributes_t {
    static constexpr uint8_t GROUP_NONE = 1, GROUP_DEFAULT = 4;

    uint64_t interactAs = 0, interactWith = 0, interactExclude = 0;
    uint32_t entity = 0, owner = 0xFFFFFFFF;
    uint16_t hierarchy = 0;
    uint8_t group = 0;
    uint8_t functions = 7; // it is solid, hit by queries and touches
    bool operator==(const CollisionAttributes_t&) const = default;
};

struct SurfaceProperties_t {
    float values[8] = {0.015625f, 0.2f}; // thickness, friction, bounciness and others
};

enum class PhysicsMotion : int32_t { Static = 0, Keyframed = 1, Dynamic = 2 };
enum class PhysicsShapeType : int32_t { Sphere = 0, Capsule = 1, Hull = 2, Mesh = 3 };

class IPhysicsShape {
public:
    virtual PhysicsShapeType GetType() const = 0;
    virtual const RnHull_t* GetHull() const = 0; // null for other types
    virtual const RnMesh_t* GetMesh() const = 0;
    virtual void SetCollisionAttributes(const CollisionAttributes_t& attributes) = 0;
    virtual void SetSurfaceProperties(const SurfaceProperties_t& properties) = 0;

protected:
    ~IPhysicsShape() = default;
};

class IPhysicsBody {
public:
    virtual void SetMotion(PhysicsMotion motion) = 0; // at first, Static
    virtual void SetDebugName(const char* name) = 0;
    virtual void SetTransform(const CTransform& transform) = 0; // the scale is that of the shapes
    virtual CTransform GetTransform() const = 0;

    // Hulls and meshes stay the caller's, and must last as long as the shape.
    virtual IPhysicsShape* AddSphere(const Vector& center, float radius) = 0;
    virtual IPhysicsShape* AddCapsule(const Vector& from, const Vector& to, float radius) = 0;
    virtual IPhysicsShape* AddHull(const RnHull_t* hull, float scale) = 0;
    virtual IPhysicsShape* AddMesh(const RnMesh_t* mesh, const Vector& scale) = 0;
    virtual int GetShapeCount() const = 0;
    virtual IPhysicsShape* GetShape(int index) const = 0;
    virtual void RemoveShape(IPhysicsShape* shape) = 0;

protected:
    ~IPhysicsBody() = default;
};

// The bodies and joints of a model. Body 0 is the root.
class IPhysicsAggregate {
public:
    virtual int GetBodyCount() const = 0;
    virtual IPhysicsBody* GetBody(int index) const = 0;
    virtual const char* GetBodyBoneName(int index) const = 0;
    virtual IPhysicsBody* FindBody(CUtlStringToken bone) const = 0; // null when there is none
    virtual uint64_t GetDefaultInteractAs() const = 0;
    virtual void SetCollisionAttributes(const CollisionAttributes_t& attributes) = 0; // of all shapes
    virtual void SetMotion(PhysicsMotion motion) = 0;                                 // of all bodies
    virtual float GetScale() const = 0;
    virtual void SetScale(float scale) = 0; // a negative one mirrors it in all directions

protected:
    ~IPhysicsAggregate() = default;
};

// Hears when the host can't go on with a cloth, since what it is made of has changed. The cloth is destroyed meanwhile,
// and may be made anew.
class IPhysicsClothListener {
public:
    virtual void OnClothInvalidated() = 0;

protected:
    ~IPhysicsClothListener() = default;
};

class IPhysicsCloth {
public:
    virtual void SetDebugName(const char* /*name*/) {}
    virtual void SetListener(IPhysicsClothListener* /*listener*/) {} // at first, null: nobody
    virtual const PhysFeModelDesc_t& GetModel() const = 0;
    virtual float GetScale() const = 0;
    virtual void SetScale(float scale) = 0; // a negative one mirrors it in all directions
    virtual void Reset() = 0;               // as it was made
    virtual void SetPaused(bool isPaused) = 0;
    virtual std::span<Vector4D> GetNodePositions() = 0; // in the world, with the scale
    // Where the model's bones are in the world, and which one each node follows; -1: none.
    virtual void SetAnimation(std::span<const int16_t> boneOfNode, std::span<const CTransform> bones) = 0;
    virtual std::span<const CTransform> UpdateControlTransforms() = 0; // as the nodes are now
    virtual void GetBounds(Vector* mins, Vector* maxs) const = 0;

protected:
    ~IPhysicsCloth() = default;
};

class IPhysicsJoint {
protected:
    ~IPhysicsJoint() = default;
};

struct PhysicsJointDesc_t {
    IPhysicsBody* bodies[2] = {};
    CTransform frames[2];      // in the bodies' spaces; the joint holds them together
    float springFrequency = 0; // 0: rigid
    float springDamping = 0;
    bool isRotationFree = false;
};

class IPhysicsWorld {
public:
    virtual ~IPhysicsWorld() = default;
    virtual void SetDebugName(const char* /*name*/) {}
    virtual void SetGravity(const Vector& gravity) = 0; // at first, 800 units/s² downwards
    virtual void Step(float seconds) = 0;

    // Each may return null. Destroying a body or an aggregate ends its joints first; destroying null does nothing.
    virtual IPhysicsBody* CreateBody() = 0;
    virtual void DestroyBody(IPhysicsBody* body) = 0;
    virtual IPhysicsAggregate* CreateAggregate(const KPhysXAggregateData_t& data, const CTransform& transform) = 0;
    virtual void DestroyAggregate(IPhysicsAggregate* aggregate) = 0;
    virtual IPhysicsCloth* CreateCloth(const PhysFeModelDesc_t& model) = 0;
    virtual void DestroyCloth(IPhysicsCloth* cloth) = 0;
    virtual IPhysicsJoint* CreateJoint(const PhysicsJointDesc_t& desc) = 0;
    virtual void DestroyJoint(IPhysicsJoint* joint) = 0; // one that has ended already is left alone
};

class ICollisionFilter {
public:
    virtual bool Accepts(const CollisionAttributes_t& query, const CollisionAttributes_t& shape) const = 0;

protected:
    ~ICollisionFilter() = default;
};

// Triangles to show in place of a model.
struct CollisionPreviewMesh_t {
    RenderBufferPtr vertices, indices;
    const RenderInputLayout_t* layout = nullptr;
    int32_t indexCount = 0;
    std::vector<Vector> corners{}; // of its triangles, three each, to find them under the mouse
};

class IPhysics2Interface {
public:
    static constexpr const char* VERSION = "KPhysics2_Interface_001";

    // The convex hull of the points, which the caller gives back; null when they have none.
    virtual RnHull_t* CreateHull(int32_t count, const Vector* points) = 0;
    virtual void DestroyHull(RnHull_t* hull) = 0;

    // Three indices for each triangle, and a material or none at all. Null when no triangle is left.
    virtual RnMesh_t* CreateMesh(std::span<const int32_t> /*indices*/, std::span<const Vector> /*points*/,
                                 std::span<const uint8_t> /*materials*/ = {}) {
        return nullptr;
    }
    virtual void DestroyMesh(RnMesh_t* /*mesh*/) {}

    // Null when the host simulates nothing.
    virtual std::unique_ptr<IPhysicsWorld> CreateWorld() { return nullptr; }

    virtual int FindCollisionGroup(CUtlStringToken /*name*/) const { return -1; } // -1: there is none
    virtual uint64_t GetInteractionMask(const char* /*list*/) const { return 0; } // of "solid, player"
    virtual uint64_t GetDefaultInteractionMask() const { return 0; }              // of unknown groups
    virtual bool FindSurfaceProperties(CUtlStringToken /*name*/, SurfaceProperties_t* /*properties*/) const {
        return false; // and they stay as they are
    }
    virtual const ICollisionFilter* GetCollisionFilter() const { return nullptr; }
    // The bones that a falling model's bodies move, in the order of the bodies. None when it can't fall.
    virtual std::vector<const char*> GetRagdollBodies(const KPhysXAggregateData_t& /*data*/) const { return {}; }
    // False when the data have no shapes. Each body is where its bone is in `bones`, which are in the order of the
    // bodies; those beyond it are in the bind pose. Only what stands still when asked so.
    virtual bool BuildCollisionPreviewMesh(const KPhysXAggregateData_t& /*data*/, bool /*collisionOnly*/,
                                           std::span<const matrix3x4_t> /*bones*/, CollisionPreviewMesh_t* /*mesh*/) {
        return false;
    }

protected:
    ~IPhysics2Interface() = default;
};
