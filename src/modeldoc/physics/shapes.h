#pragma once
// The solid parts of a model. All shapes on one bone make one body, which joints connect (joints.h).
//
// Shapes made from other geometry: hulls.h. From files: shapefiles.h.

#include "mathlib/decl_types.h"
#include "meshprocessing/bonelist.h"
#include "modeldoc/meshnodes/hulloutline.h"
#include "modeldoc/nodefields.h"
#include "modeldoc/placement.h"
#include "polygonmesh/polygonmeshdata.h"

class IModelDocMeshFileLoader;

class CModelDocBasePhysicsShape : public CModelDocNode {
public:
    FIELDS(CModelDocBasePhysicsShape)
    FIELD(CUtlString, m_ParentBoneName, {}, .key = "parent_bone", .label = "Parent Bone",
          .help = "For a ragdoll or other articulated physics: the bone this shape is rigidly linked with. (All shapes "
                  "referencing the same bone are merged into a single body.)",
          .editor = EDIT_BONE)
    FIELD(CUtlString, m_SurfaceProp, "default", .key = "surface_prop", .label = "Surface Property",
          .help = "What material this object is made of. Used for mass calculations, impact effects, surface decals, "
                  "sounds, etc.",
          .editor = EDIT_SURFACE_PROPERTY)
    FIELD(CUtlString, m_CollisionProp, "default", .key = "collision_prop", .label = "Collision Property",
          .help = "(Advanced Feature) Used to specify special interaction rules or exclusions. References a name in "
                  "scripts/collision_properties.txt.",
          .editor = EDIT_COLLISION_PROPERTY)
    END_FIELDS

    // Fills the preview, in the space of the shape. False, and nothing changes, for shapes that have none; editors draw
    // those by their members. `files` opens the file of a shape that comes from one.
    virtual bool BuildCollisionMesh(IModelDocMeshFileLoader& files, CHullTriangleList& out) = 0;
    // The shape stays where it is in the model. False, and nothing changes, when it can't move to that bone. A name
    // that no bone has stands for none.
    virtual bool ReparentToBone(const char* boneName, const CBoneList& bones) = 0;
    // Whether any of the nodes is a joint of the shape's body.
    bool IsReferencedByAny(std::span<CModelDocNode* const> nodes) const;
    void CopyBodyFrom(const CModelDocBasePhysicsShape& other); // the bone and what it is made of

    const char* GetTargetName() const override { return m_ParentBoneName.Get(); }
    void SetTargetName(const char* name) override { Set(&CModelDocBasePhysicsShape::m_ParentBoneName, name); }
    const char* GetReferenceName(int kind) const override;
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("PhysicsShapeEditor"); }
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;

protected:
    ModelDocPlacement GetPlacement() const { return ModelDocPlacement::OfBone(*this, m_ParentBoneName.Get()); }
};

// --- Boxes, capsules and spheres ------------------------------------------------------------------------

class CModelDocPhysicsPrimitive : public CModelDocBasePhysicsShape {
public:
    FIELDS(CModelDocPhysicsPrimitive)
    END_FIELDS

    bool BuildCollisionMesh(IModelDocMeshFileLoader&, CHullTriangleList&) override { return false; }
    bool ReparentToBone(const char* boneName, const CBoneList& bones) override;
    bool GetDisplayText(CUtlString* text, int column) const override;

private:
    virtual const char* GetKind() const = 0;
};

class CModelDocPhysicsShape_Box final : public CModelDocPhysicsPrimitive {
public:
    FIELDS(CModelDocPhysicsShape_Box)
    FIELD(Vector, m_vOrigin, {}, .key = "origin", .label = "Origin")
    FIELD(QAngle, m_vAngles, {}, .key = "angles", .label = "Angles")
    FIELD(Vector, m_vDimensions, Vector(1, 1, 1), .key = "dimensions", .label = "Dimensions")
    END_FIELDS
    void CreateHelpers(IModelDocHelperFactory& factory) override;

private:
    const char* GetKind() const override { return "Box"; }
    ModelDocPlaces_t GetPlaces() override {
        return {GetPlacement(), {&m_vOrigin}, &m_vAngles, {&m_vDimensions.x, &m_vDimensions.y, &m_vDimensions.z}};
    }
};

class CModelDocPhysicsShape_Capsule final : public CModelDocPhysicsPrimitive {
public:
    FIELDS(CModelDocPhysicsShape_Capsule)
    FIELD(float, m_flRadius, 1, .key = "radius", .label = "Radius", .help = "Radius of the capsule",
          .accept = LIMITED(0, FLT_MAX))
    FIELD(Vector, m_vPoint0, {}, .key = "point0", .label = "Point 0", .help = "First Point")
    FIELD(Vector, m_vPoint1, Vector(2, 0, 0), .key = "point1", .label = "Point 1", .help = "Second Point")
    END_FIELDS
    void CreateHelpers(IModelDocHelperFactory& factory) override;

private:
    const char* GetKind() const override { return "Capsule"; }
    ModelDocPlaces_t GetPlaces() override { return {GetPlacement(), {&m_vPoint0, &m_vPoint1}, nullptr, {&m_flRadius}}; }
};

class CModelDocPhysicsShape_Sphere final : public CModelDocPhysicsPrimitive {
public:
    FIELDS(CModelDocPhysicsShape_Sphere)
    FIELD(float, m_flRadius, 1, .key = "radius", .label = "Radius", .accept = LIMITED(0, FLT_MAX))
    FIELD(Vector, m_vCenter, {}, .key = "center", .label = "Center")
    END_FIELDS
    void CreateHelpers(IModelDocHelperFactory& factory) override;

private:
    const char* GetKind() const override { return "Sphere"; }
    ModelDocPlaces_t GetPlaces() override { return {GetPlacement(), {&m_vCenter}, nullptr, {&m_flRadius}}; }
};

// --- Hulls and meshes: their geometry has a space of its own, which the offset turns and moves -----------

class CModelDocBasePhysicsShapeWithTransform : public CModelDocBasePhysicsShape {
public:
    FIELDS(CModelDocBasePhysicsShapeWithTransform)
    FIELD(bool, m_bRecenterOnParentBone, false, .key = "recenter_on_parent_bone", .label = "Recenter On Parent Bone",
          .help =
              "<font color='darkred'><strong>Off:</strong></font> Maintain the relative translation and rotation "
              "between the source file origin and the parent bone's bind pose.<br><font color='darkgreen'><strong>On:"
              "</strong></font> Realign the translation and rotation of the source file to match the parent bone "
              "exactly.<br><br><em>(NOTE: The 'Offset Origin' and 'Offset Angle' are applied in either case.)</em>")
    FIELD(Vector, m_vOffsetOrigin, {}, .key = "offset_origin", .label = "Offset Origin")
    FIELD(QAngle, m_aOffsetAngles, {}, .key = "offset_angles", .label = "Offset Angle")
    END_FIELDS

    bool ReparentToBone(const char* boneName, const CBoneList& bones) override;
    void Translate(const Vector& delta) override;
    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
    void CopyPlacementFrom(const CModelDocBasePhysicsShapeWithTransform& other);
    CTransform GetFrame(const CTransform& bone) const; // of the geometry, in the model

private:
    // The geometry, if the node has any, in its own space.
    virtual void TransformGeometry(const matrix3x4_t& /*matrix*/, bool /*isMirrored*/) {}
    CTransform GetOffset() const { return {m_vOffsetOrigin, 1, AngleQuaternion(m_aOffsetAngles)}; }
    void SetOffset(const CTransform& offset);
};

class CModelDocPhysicsShape_Hull final : public CModelDocBasePhysicsShapeWithTransform {
public:
    FIELDS(CModelDocPhysicsShape_Hull)
    FIELD(CUtlVector<Vector>, m_HullVertices, {}, .key = "hull_vertices") // in any order; the hull is what they span
    END_FIELDS

    bool BuildCollisionMesh(IModelDocMeshFileLoader& files, CHullTriangleList& out) override;
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "physicspreview"); }

private:
    void TransformGeometry(const matrix3x4_t& matrix, bool isMirrored) override;
};

// Such nodes exist while the host compiles the model: documents are saved without the mesh.
class CModelDocPhysicsShape_Mesh final : public CModelDocBasePhysicsShapeWithTransform {
public:
    FIELDS(CModelDocPhysicsShape_Mesh)
    END_FIELDS

    const CPolygonMeshData* GetMeshData() const override { return m_pMesh.get(); }
    CPolygonMeshData* GetMeshDataForModify() override;
    void CopyFrom(const CModelDocNode& source, uint32_t flags) override;
    bool BuildCollisionMesh(IModelDocMeshFileLoader& files, CHullTriangleList& out) override;
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "physicspreview"); }

private:
    void TransformGeometry(const matrix3x4_t& matrix, bool isMirrored) override;
    std::shared_ptr<CPolygonMeshData> m_pMesh = std::make_shared<CPolygonMeshData>(); // copies share it
};

enum class HullSimplificationAlgorithm_t : int32_t; // meshprocessing/hullsimplification.h
ENUM_INFO(HullSimplificationAlgorithm_t)
