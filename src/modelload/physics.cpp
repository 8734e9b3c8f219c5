/*
 * Builds the physics of a model from the shapes, body markups and joints of its document.
 * AggregateBuilder groups the shapes by bone and makes one part for each such bone, then applies
 * the markups and links parts by joints, both of which find their parts by the name of the bone.
 * Everything is appended to one KPhysXAggregateData_t, whose lists refer to each other by index,
 * so their order matters. Hulls and meshes are made by the physics interface and left out when
 * there is none. Nodes that name an unknown body are skipped with a warning.
 */
#include "modelload/physics.h"

#include "iface/globals.h"
#include "iface/physics.h"
#include "meshprocessing/facetriangles.h"
#include "modeldata/collisionproperties.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/physics/joints.h"
#include "modeldoc/physics/shapes.h"
#include "modelload/nodes.h"

#include <map>

namespace {

// Pi / 180, for the angles of the document, which are in degrees.
constexpr float kRadians = 0.017453293f;
KPhysXRange_t MakeRange(float min, float max, float unit = 1) {
    KPhysXRange_t range;
    range.m_flMin = min * unit;
    range.m_flMax = max * unit;
    return range;
}

class AggregateBuilder {
public:
    AggregateBuilder(const CModelDoc& document, const CBoneList& bones, KPhysXAggregateData_t& physics,
                     CModelDocErrorList& errors)
        : m_Document(document), m_Bones(bones), m_Physics(physics), m_Errors(errors) {}

    void Run() {
        // Shapes whose bone isn't found share a negative key and so end up together in one part
        // without a bone name.
        std::map<int, CUtlVector<CModelDocBasePhysicsShape*>> shapes; // by bone
        for (auto* shape : GetNodes<CModelDocBasePhysicsShape>(m_Document)) {
            const int bone = m_Bones.FindBone(shape->m_ParentBoneName);
            shapes[bone].push_back(shape);
        }
        // The map goes by rising index of the bone. AddPart looks for a parent only among the
        // parts made so far, so this relies on bones that come after their parents.
        for (const auto& [bone, onBone] : shapes) AddPart(bone, onBone);
        // Markups and joints look up finished parts, so they have to wait until all shapes are in.
        for (const auto* markup : GetNodes<CModelDocPhysicsBodyMarkup>(m_Document)) ApplyMarkup(*markup);
        for (const auto* joint : GetNodes<CModelDocBasePhysicsJoint>(m_Document)) AddJoint(*joint);
    }

private:
    // --- Bodies ------------------------------------------------------------------------------------------

    void AddPart(int bone, std::span<CModelDocBasePhysicsShape* const> shapes) {
        const CTransform place = m_Bones.GetModelTransform(bone);
        const CUtlString name = bone >= 0 ? m_Bones[bone].name : CUtlString();
        // 0xFFFF means no parent, and it is also what the -1 of FindPart turns into, so the search
        // goes on up past bones without a part. If a chest hangs on a spine and that on a pelvis,
        // and the spine has no shapes, the parent of the chest is the part of the pelvis.
        uint16_t parent = 0xFFFF;
        for (int above = bone >= 0 ? m_Bones[bone].parent : -1; above >= 0 && parent == 0xFFFF;
             above = m_Bones[above].parent)
            parent = uint16_t(FindPart(m_Bones[above].name));
        // These lists run parallel to m_parts, and FindPart turns an index of m_boneNames into one
        // of m_parts. A part must therefore add exactly one entry to each.
        m_Physics.m_boneParents.push_back(parent);
        m_Physics.m_boneNames.push_back(name);
        m_Physics.m_bonesHash.push_back(CUtlStringToken(name).m_nHashCode);
        m_Physics.m_bindPose.push_back(QuaternionMatrix(place.orientation, place.position));
        // The reference stays good while shapes are added, because AddShape doesn't touch m_parts.
        KPhysXBodyPart_t& part = m_Physics.m_parts.emplace_back();
        part.m_flInertiaScale = 1;
        for (const CModelDocBasePhysicsShape* shape : shapes) AddShape(*shape, place, part.m_rnShape);
        // The part as a whole takes the attributes of its first shape.
        if (!part.m_rnShape.m_CollisionAttributeIndices.empty())
            part.m_nCollisionAttributeIndex = part.m_rnShape.m_CollisionAttributeIndices[0];
    }
    int FindPart(const CUtlString& bone) const { // -1 for none
        // Compares names regardless of case. The part without a bone has an empty name, so an
        // empty name finds it.
        for (int i = 0; i < m_Physics.m_boneNames.Count(); ++i)
            if (K_stricmp_fast(m_Physics.m_boneNames[i].c_str(), bone.c_str()) == 0) return i;
        return -1;
    }

    void ApplyMarkup(const CModelDocPhysicsBodyMarkup& markup) {
        const int index = FindPart(markup.m_TargetBody);
        if (index < 0) return WarnOfBody(markup, markup.m_TargetBody);
        KPhysXBodyPart_t& part = m_Physics.m_parts[index];
        // An override of zero or less means none: the mass stays as it was and the flag isn't set
        // for it.
        if (markup.m_flMassOverride > 0) {
            part.m_flMass = markup.m_flMassOverride;
            part.m_nFlags |= uint32_t(KPhysXBodyPart_t_KPhysXFlagEnum_t::FLAG_MASS);
        }
        // Unlike the mass, these are copied whatever their value, so the last of several markups
        // for one body decides.
        part.m_flInertiaScale = markup.m_flInertiaScale;
        part.m_flLinearDamping = markup.m_flLinearDamping;
        part.m_flAngularDamping = markup.m_flAngularDamping;
        part.m_bOverrideMassCenter = markup.m_bUseMassCenterOverride;
        part.m_vMassCenterOverride = markup.m_vMassCenterOverride;
    }
    void WarnOfBody(const CModelDocNode& node, const CUtlString& body) {
        m_Errors.ReportWarning(&node, "There is no body \"%s\" for %s", body.c_str(), node.GetTypeName());
    }

    // --- Shapes, which are relative to their bone --------------------------------------------------------

    void AddShape(const CModelDocBasePhysicsShape& node, const CTransform& bone, KPhysics2ShapeDef_t& shapes) {
        // Appends a shape to one of the lists and fills in what all kinds have in common. Callers
        // set only the geometry, and call this only when they have some, so that a failed hull or
        // mesh leaves no empty shape behind.
        const auto add = [&](auto& list) -> auto& {
            auto& shape = list.emplace_back();
            shape.m_nSurfacePropertyIndex = AddSurfaceProperty(node.m_SurfaceProp);
            shape.m_nCollisionAttributeIndex = AddCollisionAttributes(node.m_CollisionProp);
            shape.m_UserFriendlyName = node.GetName();
            // The part lists each set of attributes once, however many of its shapes use it.
            const uint16_t index = uint16_t(shape.m_nCollisionAttributeIndex);
            if (!shapes.m_CollisionAttributeIndices.HasElement(index))
                shapes.m_CollisionAttributeIndices.push_back(index);
            return shape;
        };
        const auto addHull = [&](std::span<const Vector> points) {
            // Without physics there is nothing to make hulls with, and the shape is left out
            // without a warning.
            if (!g_pPhysics) return;
            RnHull_t* hull = g_pPhysics->CreateHull(int32_t(points.size()), points.data());
            if (!hull)
                return m_Errors.ReportWarning(&node, "%s \"%s\" has no volume", node.GetTypeName(), node.GetName());
            // The contents move into the model, but the emptied object still belongs to the
            // physics interface and has to go back to it.
            add(shapes.m_hulls).m_Hull = std::move(*hull);
            g_pPhysics->DestroyHull(hull);
        };
        const auto* withOffset = dynamic_cast<const CModelDocBasePhysicsShapeWithTransform*>(&node);
        // Putting the inverse of the bone in front makes the node's frame relative to the bone.
        // Nodes without a frame of their own get the identity, so their points stay as they are.
        const CTransform frame =
            withOffset ? ConcatCTransforms(InvertCTransform(bone), withOffset->GetFrame(bone)) : CTransform();
        // Used for the points of hulls and meshes. Spheres, capsules and boxes take their values
        // from the node directly.
        const auto place = [&](std::span<const Vector> points) {
            std::vector<Vector> placed;
            for (const Vector& point : points) placed.push_back(frame.TransformPoint(point));
            return placed;
        };

        if (const auto* sphere = dynamic_cast<const CModelDocPhysicsShape_Sphere*>(&node)) {
            RnSphere_t& shape = add(shapes.m_spheres).m_Sphere;
            shape.m_vCenter = sphere->m_vCenter;
            shape.m_flRadius = sphere->m_flRadius;
        } else if (const auto* capsule = dynamic_cast<const CModelDocPhysicsShape_Capsule*>(&node)) {
            RnCapsule_t& shape = add(shapes.m_capsules).m_Capsule;
            shape.m_vCenter[0] = capsule->m_vPoint0;
            shape.m_vCenter[1] = capsule->m_vPoint1;
            shape.m_flRadius = capsule->m_flRadius;
        } else if (const auto* box = dynamic_cast<const CModelDocPhysicsShape_Box*>(&node)) {
            std::vector<Vector> corners;
            for (int corner = 0; corner < 8; ++corner) {
                // Each of the three low bits picks a side of one axis. Corner 5, with bits 1 and
                // 4, is (0.5, -0.5, 0.5), which dimensions of (4, 2, 6) turn into (2, -1, 3). That
                // is rotated first and moved by the origin after, so the origin is the center of
                // the box.
                const Vector side(corner & 1 ? 0.5f : -0.5f, corner & 2 ? 0.5f : -0.5f, corner & 4 ? 0.5f : -0.5f);
                corners.push_back(box->m_vOrigin +
                                  QuaternionRotate(AngleQuaternion(box->m_vAngles), side * box->m_vDimensions));
            }
            // A box has no list of its own here and is stored as a hull of eight points.
            addHull(corners);
        } else if (const auto* hull = dynamic_cast<const CModelDocPhysicsShape_Hull*>(&node)) {
            addHull(place(hull->m_HullVertices));
        } else if (const CPolygonMeshData* mesh = node.GetMeshData(); mesh && g_pPhysics) {
            const int stream = mesh->m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
            const auto triangles = TriangulatePolygonMeshFaces(*mesh, mesh->m_Faces.GetAllHandles(), stream);
            // One point for each entry of triangles->vertices, in the same order, since
            // vertexIndices count into that list and not into the vertices of the mesh.
            std::vector<Vector> points;
            for (const VertexHandle_t vertex : triangles ? triangles->vertices : CUtlVector<VertexHandle_t>())
                points.push_back(mesh->m_Vertices.GetValue<Vector>(stream, vertex));
            // A failed triangulation and a failed CreateMesh both end as null, so one warning
            // covers the two.
            RnMesh_t* made = triangles ? g_pPhysics->CreateMesh(triangles->vertexIndices, place(points)) : nullptr;
            if (!made)
                return m_Errors.ReportWarning(&node, "%s \"%s\" has no faces", node.GetTypeName(), node.GetName());
            add(shapes.m_meshes).m_Mesh = std::move(*made);
            g_pPhysics->DestroyMesh(made);
        }
    }

    uint32_t AddSurfaceProperty(const CUtlString& name) {
        // Only hashes are stored, each once, and shapes refer to them by index.
        const uint32_t hash = CUtlStringToken(name).m_nHashCode;
        CUtlVector<uint32_t>& all = m_Physics.m_surfacePropertyHashes;
        const int found = all.Find(hash);
        return uint32_t(found >= 0 ? found : all.AddToTail(hash));
    }
    uint32_t AddCollisionAttributes(const CUtlString& name) {
        // The count is the index that the new row is about to get, so the row must be added before
        // anything else is. "Debris", "debris" and "Default" in turn give 0, 0 and 1, as the map
        // ignores case.
        const auto [known, isNew] = m_CollisionAttributes.try_emplace(name, m_Physics.m_collisionAttributes.Count());
        if (!isNew) return known->second;
        KPhysXCollisionAttributes_t& attributes = m_Physics.m_collisionAttributes.emplace_back();
        attributes.m_CollisionGroupString = name;
        // A name without a known property keeps itself as its group and has no interactions
        // listed.
        if (const CCollisionProperty* property = FindCollisionProperty(name)) {
            attributes.m_CollisionGroupString = property->m_CollisionGroup;
            attributes.m_InteractAsStrings = property->m_InteractAs;
            attributes.m_InteractWithStrings = property->m_InteractWith;
            attributes.m_InteractExcludeStrings = property->m_InteractExclude;
        }
        return known->second;
    }

    // --- Joints ------------------------------------------------------------------------------------------

    void AddJoint(const CModelDocBasePhysicsJoint& node) {
        constexpr struct {
            const char* type;
            PhysicsJointType_t joint;
        } kTypes[] = {{"PhysicsJointNull", JOINT_NULL},
                      {"PhysicsJointSpherical", JOINT_SPHERICAL},
                      {"PhysicsJointConical", JOINT_CONICAL},
                      {"PhysicsJointRevolute", JOINT_REVOLUTE},
                      {"PhysicsJointPrismatic", JOINT_PRISMATIC},
                      {"PhysicsJointWheel", JOINT_WHEEL},
                      {"PhysicsJointWeld", JOINT_WELD}};
        // Checked before the joint is added, so that a missing body leaves no half-made joint.
        const int bodies[] = {FindPart(node.m_ParentBody), FindPart(node.m_ChildBody)};
        if (bodies[0] < 0) return WarnOfBody(node, node.m_ParentBody);
        if (bodies[1] < 0) return WarnOfBody(node, node.m_ChildBody);
        KPhysXJoint_t& joint = m_Physics.m_joints.emplace_back();
        // A node of none of these classes keeps the type of a new joint.
        for (const auto& row : kTypes)
            if (node.IsExactClass(row.type)) joint.m_nType = row.joint;
        // The anchor is one place in the model, and each body needs it relative to its own bone.
        // With unrotated bones at x = 10 and x = 14 and an anchor at x = 12, the frames lie at 2
        // and -2.
        const auto getFrame = [&](const CUtlString& body) {
            const CTransform bone = m_Bones.GetModelTransform(m_Bones.FindBone(body));
            return ConcatCTransforms(InvertCTransform(bone), node.GetAnchorTransform());
        };
        joint.m_nBody1 = uint16_t(bodies[0]);
        joint.m_nBody2 = uint16_t(bodies[1]);
        joint.m_Frame1 = getFrame(node.m_ParentBody);
        joint.m_Frame2 = getFrame(node.m_ChildBody);
        joint.m_bEnableCollision = node.m_bCollisionEnabled;
        // Both bodies are marked as having a joint, on top of flags that a markup may have set.
        for (const int body : bodies)
            m_Physics.m_parts[body].m_nFlags |= uint32_t(KPhysXBodyPart_t_KPhysXFlagEnum_t::FLAG_JOINT);
        // Has to come after the frames are set, because a conical joint turns m_Frame1 further.
        SetLimits(node, joint);
    }

    // Angles are radians here.
    static void SetLimits(const CModelDocBasePhysicsJoint& node, KPhysXJoint_t& joint) {
        // Each kind fills in only the limits and springs it has, and the rest stay as in a new
        // joint.
        if (const auto* cone = dynamic_cast<const CModelDocPhysicsJoint_Conical*>(&node)) {
            // Only the frame of the parent is turned, which tilts the middle of the swing against
            // the child.
            joint.m_Frame1.orientation =
                QuaternionMultiply(joint.m_Frame1.orientation, AngleQuaternion(cone->m_SwingOffsetAngle));
            joint.m_flFriction = cone->m_flFriction;
            joint.m_bEnableSwingLimit = cone->m_bEnableSwingLimit;
            // A swing has a single angle and so starts at 0: a limit of 90 degrees becomes 0 to
            // about 1.571.
            joint.m_SwingLimit = MakeRange(0, cone->m_flSwingLimit, kRadians);
            joint.m_bEnableTwistLimit = cone->m_bEnableTwistLimit;
            joint.m_TwistLimit = MakeRange(cone->m_flMinTwistAngle, cone->m_flMaxTwistAngle, kRadians);
        } else if (const auto* hinge = dynamic_cast<const CModelDocPhysicsJoint_Revolute*>(&node)) {
            joint.m_flFriction = hinge->m_flFriction;
            joint.m_bEnableTwistLimit = hinge->m_bEnableLimit;
            joint.m_TwistLimit = MakeRange(hinge->m_flMinAngle, hinge->m_flMaxAngle, kRadians);
        } else if (const auto* slider = dynamic_cast<const CModelDocPhysicsJoint_Prismatic*>(&node)) {
            joint.m_flFriction = slider->m_flFriction;
            joint.m_bEnableLinearLimit = slider->m_bEnableLimit;
            // Offsets are lengths, so they keep the default unit of 1.
            joint.m_LinearLimit = MakeRange(slider->m_flMinOffset, slider->m_flMaxOffset);
        } else if (const auto* weld = dynamic_cast<const CModelDocPhysicsJoint_Weld*>(&node)) {
            joint.m_flLinearFrequency = weld->m_flLinearFrequency;
            joint.m_flLinearDampingRatio = weld->m_flLinearDampingRatio;
            joint.m_flMaxForce = weld->m_flMaxForce;
            joint.m_flAngularFrequency = weld->m_flAngularFrequency;
            joint.m_flAngularDampingRatio = weld->m_flAngularDampingRatio;
            joint.m_flMaxTorque = weld->m_flMaxTorque;
        } else if (const auto* wheel = dynamic_cast<const CModelDocPhysicsJoint_Wheel*>(&node)) {
            // The suspension moves along the linear limit and steering uses the swing limit. Only
            // the latter is an angle to convert.
            joint.m_flLinearFrequency = wheel->m_flLinearFrequency;
            joint.m_flLinearDampingRatio = wheel->m_flLinearDampingRatio;
            joint.m_bEnableLinearLimit = wheel->m_bEnableSuspensionLimit;
            joint.m_LinearLimit = MakeRange(wheel->GetMinSuspensionOffset(), wheel->GetMaxSuspensionOffset());
            joint.m_bEnableSwingLimit = wheel->m_bEnableSteeringLimit;
            joint.m_SwingLimit = MakeRange(wheel->m_flMinSteeringAngle, wheel->m_flMaxSteeringAngle, kRadians);
            joint.m_flFriction = wheel->m_flSpinAxisFriction;
        }
    }

    const CModelDoc& m_Document;
    const CBoneList& m_Bones;
    KPhysXAggregateData_t& m_Physics;
    CModelDocErrorList& m_Errors;
    // Index into m_collisionAttributes by the name that shapes use, which may differ from the
    // group that the row ends up with.
    std::map<CUtlString, uint32_t, NoCaseLess> m_CollisionAttributes;
};

} // namespace

void AddPhysics(const CModelDoc& document, const CBoneList& bones, KPhysXAggregateData_t& physics,
                CModelDocErrorList& errors) {
    // The builder holds references to all four arguments and is gone after this statement, so it
    // can't outlast them.
    AggregateBuilder(document, bones, physics, errors).Run();
}
