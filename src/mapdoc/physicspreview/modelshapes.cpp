/*
 * Gives a body the collision shapes of the first part of a model's physics data, fitted to a
 * scale. GetStretch works out how the scale acts in the body's own space. Where that is a plain
 * enlargement, the body uses the model's hulls and meshes with a factor; otherwise scaled copies
 * are made and returned to the caller, who owns them. Each shape that was added passes through
 * finish for its attributes and surface.
 */
#include "mapdoc/physicspreview/modelshapes.h"

#include "iface/globals.h"
#include "mathlib/quaternion.h"
#include "modeldata/physicsaggregate.h"
#include "modeldata/shapetriangles.h"

void ModelCollision_t::Apply(CollisionAttributes_t& attributes) const {
    if (gameClass) ApplyEntityClass(*gameClass, true, attributes);
    // Comes last, as it replaces whatever the model and the class have set.
    if (isNonSolid) attributes = {.group = CollisionAttributes_t::GROUP_NONE};
}

// Names become the host's numbers. What says nothing is solid.
static CollisionAttributes_t ReadAttributes(const KPhysXCollisionAttributes_t& stored) {
    const auto getMask = [](const CUtlVector<CUtlString>& names) {
        uint64_t mask = 0;
        for (const CUtlString& name : names) mask |= g_pPhysics->GetInteractionMask(name.c_str());
        return mask;
    };
    const int group = g_pPhysics->FindCollisionGroup(CUtlStringToken(stored.m_CollisionGroupString));
    CollisionAttributes_t attributes{.interactAs = getMask(stored.m_InteractAsStrings),
                                     .interactWith = getMask(stored.m_InteractWithStrings),
                                     .interactExclude = getMask(stored.m_InteractExcludeStrings),
                                     .group = group >= 0 ? uint8_t(group) : CollisionAttributes_t::GROUP_DEFAULT};
    // Only interactAs has such a default: without names the other two masks stay 0.
    if (stored.m_InteractAsStrings.empty()) attributes.interactAs = g_pPhysics->GetDefaultInteractionMask();
    return attributes;
}

// From the body's space into that of the scaled body.
static matrix3x4_t GetStretch(const KPhysXAggregateData_t& model, const Vector& scale) {
    matrix3x4_t stretch;
    if (scale == Vector(1, 1, 1)) return stretch;
    SetScaleMatrix(scale.x, scale.y, scale.z, stretch);
    if (model.m_bindPose.empty()) return stretch;
    matrix3x4_t bone, toBone; // without a scale of its own
    MatrixDecomposeScale(model.m_bindPose[0], bone);
    MatrixInvertRigid(bone, toBone);
    // The scale acts along the model's axes, so points go from the bone into the model, are scaled
    // there and go back. With a bone turned by 90 degrees about z, a scale of 2 along x stretches
    // the body along its own y. The bone's offset grows as well: a bone at x = 10 under a scale of
    // 2 moves the shapes by 10.
    ConcatTransforms(stretch, model.m_bindPose[0], stretch);
    ConcatTransforms(toBone, stretch, stretch);
    return stretch;
}

std::vector<CollisionShape_t> AddModelShapes(IPhysicsBody& body, const KPhysXAggregateData_t& model,
                                             const Vector& scale, const ModelCollision_t& collision) {
    // The model must have at least one part.
    const KPhysXBodyPart_t& part = model.m_parts[0];
    const KPhysics2ShapeDef_t& shapes = part.m_rnShape;
    const matrix3x4_t stretch = GetStretch(model, scale);
    matrix3x4_t enlarged;
    SetScaleMatrix(scale.x, scale.x, scale.x, enlarged);
    // A bone away from the model's origin adds an offset to stretch once there is a scale, so that
    // even 2, 2, 2 then needs copies. Negative scales need them, too.
    const bool isEnlarged = scale.x > 0 && stretch == enlarged; // then the model's own shapes do
    // Spheres and capsules stay round, so their radius takes the largest factor: a radius of 4
    // under the scale 1, 2, 3 becomes 12.
    const float growth = std::max({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)});
    std::vector<CollisionShape_t> made;

    const auto finish = [&](const RnShapeDesc_t& desc, IPhysicsShape* shape) {
        if (!shape) return;
        const CUtlVector<KPhysXCollisionAttributes_t>& all = model.m_collisionAttributes;
        const uint32_t own = desc.m_nCollisionAttributeIndex;
        // An index past the end falls back on that of the part, and if this one is past the end as
        // well, on default attributes.
        const uint32_t index = own < all.size() ? own : part.m_nCollisionAttributeIndex;
        CollisionAttributes_t attributes =
            index < all.size() ? ReadAttributes(all[int(index)]) : CollisionAttributes_t();
        collision.Apply(attributes);
        shape->SetCollisionAttributes(attributes);
        SurfaceProperties_t surface;
        const CUtlVector<uint32_t>& surfaces = model.m_surfacePropertyHashes;
        if (desc.m_nSurfacePropertyIndex < surfaces.size())
            g_pPhysics->FindSurfaceProperties(CUtlStringToken(surfaces[int(desc.m_nSurfacePropertyIndex)]), &surface);
        shape->SetSurfaceProperties(surface);
    };
    const auto getCorners = [&](const CUtlBinaryBlock& vertices) {
        std::vector<Vector> corners = ReadRecords<Vector>(vertices);
        for (Vector& corner : corners) corner = stretch.TransformVector(corner);
        return corners;
    };
    for (const RnSphereDesc_t& desc : shapes.m_spheres) {
        const RnSphere_t& sphere = desc.m_Sphere;
        finish(desc, body.AddSphere(stretch.TransformVector(sphere.m_vCenter), sphere.m_flRadius * growth));
    }
    for (const RnCapsuleDesc_t& desc : shapes.m_capsules) {
        const RnCapsule_t& capsule = desc.m_Capsule;
        const Vector from = stretch.TransformVector(capsule.m_vCenter[0]);
        finish(desc, body.AddCapsule(from, stretch.TransformVector(capsule.m_vCenter[1]), capsule.m_flRadius * growth));
    }
    for (const RnHullDesc_t& desc : shapes.m_hulls) {
        const RnHull_t* hull = &desc.m_Hull;
        if (!isEnlarged) {
            const std::vector<Vector> corners = getCorners(hull->m_Vertices);
            // The copy belongs to made, and the body only gets a pointer to it. The list may still
            // grow, since that moves the owner and not the hull.
            made.emplace_back().hull.reset(g_pPhysics->CreateHull(int32_t(corners.size()), corners.data()));
            hull = made.back().hull.get();
        }
        if (hull) finish(desc, body.AddHull(hull, isEnlarged ? scale.x : 1));
    }
    for (const RnMeshDesc_t& desc : shapes.m_meshes) {
        const RnMesh_t* mesh = &desc.m_Mesh;
        if (!isEnlarged) {
            std::vector<int32_t> triangles = ReadRecords<int32_t>(mesh->m_Triangles);
            const bool isMirrored = scale.x * scale.y * scale.z < 0; // and would collide from inside
            // Swapping two corners turns the winding back: 5 6 7 becomes 6 5 7. The triangles keep
            // their order, so m_Materials can go along as it is.
            for (size_t i = 0; isMirrored && i + 2 < triangles.size(); i += 3)
                std::swap(triangles[i], triangles[i + 1]);
            made.emplace_back().mesh.reset(
                g_pPhysics->CreateMesh(triangles, getCorners(mesh->m_Vertices), mesh->m_Materials));
            mesh = made.back().mesh.get();
        }
        // The corners of a copy are scaled already, so a second scale here would enlarge them
        // twice.
        if (mesh) finish(desc, body.AddMesh(mesh, isEnlarged ? scale : Vector(1, 1, 1)));
    }
    return made;
}
