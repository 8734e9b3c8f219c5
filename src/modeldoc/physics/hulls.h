#pragma once
// Convex hulls that are built from what the model shows, or from points that a user places.
//
// When the model is compiled, such nodes make hull shapes (shapes.h) beside themselves.

#include "meshprocessing/hullsimplification.h"
#include "modeldoc/physics/shapes.h"

// Three types have these settings, each under names of its own for translators.
template <class Node> HullSimplificationParams_t GetHullSettings(const Node& node) {
    return {.m_flMergeAngle = node.m_flFaceMergeAngle,
            .m_nMaxVertices = node.m_nMaxHullVertices,
            .m_nAlgorithm = node.m_nOptAlgo};
}

class CModelDocHullBuilder : public CModelDocBasePhysicsShape {
public:
    FIELDS(CModelDocHullBuilder)
    END_FIELDS

    virtual std::optional<CQuickHull> BuildHull() const = 0; // none without enough points

    bool BuildCollisionMesh(IModelDocMeshFileLoader& files, CHullTriangleList& out) override;
    bool ReparentToBone(const char* boneName, const CBoneList& bones) override; // always true
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "physicspreview"); }
    ModelDocCompileStatus_t GenerateData(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
    int GetApplyPhase(CUtlString*) const override { return 3; }
};

class CModelDocPhysicsHullFromRender final : public CModelDocHullBuilder {
public:
    FIELDS(CModelDocPhysicsHullFromRender)
    FIELD(float, m_flFaceMergeAngle, 20, .key = "faceMergeAngle", .label = "Face Merge Angle", .min = 5, .max = 80)
    FIELD(int32_t, m_nMaxHullVertices, 32, .key = "maxHullVertices", .label = "Max Vertices Per Hull", .min = 0,
          .max = 64)
    FIELD(HullSimplificationAlgorithm_t, m_nOptAlgo, HullSimplificationAlgorithm_t::IFR,
          .key = "optimization_algorithm", .label = "Optimization Algorithm")
    END_FIELDS
    std::optional<CQuickHull> BuildHull() const override;
};

class CModelDocPhysicsHullFromPoints final : public CModelDocHullBuilder {
public:
    FIELDS(CModelDocPhysicsHullFromPoints)
    FIELD(float, m_flFaceMergeAngle, 20, .key = "faceMergeAngle", .label = "Face Merge Angle", .min = 5, .max = 80)
    FIELD(int32_t, m_nMaxHullVertices, 32, .key = "maxHullVertices", .label = "Max Vertices Per Hull", .min = 0,
          .max = 64)
    FIELD(HullSimplificationAlgorithm_t, m_nOptAlgo, HullSimplificationAlgorithm_t::IFR,
          .key = "optimization_algorithm", .label = "Optimization Algorithm")
    END_FIELDS
    std::optional<CQuickHull> BuildHull() const override;
};

// --- Points below such a node, or below a hull file (shapefiles.h) ----------------------------------------

#define PHYSICS_HULL_POINT_TYPES(ROW)                                                                                  \
    ROW(box, 0, "Box", "Expand point with eight additional vertices in a box shape.")                                  \
    ROW(tetra, 1, "Tetrahedron", "Expand point with six additional vertices in a tetrahedron shape.")                  \
    ROW(point, 2, "Point", "Point is a single vertex.")
ENUM(PhysicsHullPointType_t, int32_t, PHYSICS_HULL_POINT_TYPES)

class CModelDocPhysicsHullFromPoints_Point final : public CModelDocNode {
public:
    FIELDS(CModelDocPhysicsHullFromPoints_Point)
    FIELD(Vector, m_vecPosition, {}, .key = "position", .label = "Position")
    FIELD(QAngle, m_angAngle, {}, .key = "angle", .label = "Angle")
    FIELD(Vector, m_vecScaleXYZ, Vector(1, 1, 1), .key = "scale_xyz", .label = "ScaleXYZ")
    FIELD(PhysicsHullPointType_t, m_pointType, PhysicsHullPointType_t::box, .key = "point_type", .label = "Point Type")
    END_FIELDS

    void AppendVertices(CUtlVector<Vector>& vertices) const; // none while it is disabled
    ModelDocPlaces_t GetPlaces() override {
        return {{}, {&m_vecPosition}, &m_angAngle, {&m_vecScaleXYZ.x, &m_vecScaleXYZ.y, &m_vecScaleXYZ.z}};
    }
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    void Validate(CModelDocErrorList& errors, int pass) const override;
    void OnMembersChanged(bool byUndo) override; // the hull changes with it

private:
    CModelDocNode* FindHull() const;
};

// Of all points below the node and in its folders.
CUtlVector<Vector> GatherHullPoints(const CModelDocNode& hull);

// --- Hull shapes ----------------------------------------------------------------------------------------

// A hull shape for each hull that a game can use; there are warnings about the others. They get the bone and the
// material of `source`, and the name.
// Nothing, and an error, when the document can't have one.
std::optional<CUtlVector<CModelDocPhysicsShape_Hull*>> CreateHullShapes(CModelDocBasePhysicsShape& source,
                                                                        const char* name,
                                                                        std::span<const CQuickHull> hulls,
                                                                        ModelDocCompileExpansion& out);
