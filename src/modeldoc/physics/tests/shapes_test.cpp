/*
 * Checks that physics shapes keep their place in the model when it is scaled, mirrored or given
 * other bones, and that hulls and meshes are built correctly from render meshes, points and files.
 * The place tests compute where a vertex is before and after a change and compare the two. The
 * building tests run GenerateData or PrepareCompile with a TestCompile, which supplies the files
 * and collects nodes and warnings, or fill a preview with BuildCollisionMesh. The joint tests at
 * the end cover limits on numbers, mirrored hinges and how a joint finds the shapes of its body.
 */
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/renderprimitives.h"
#include "modeldoc/bone.h"
#include "modeldoc/folders.h"
#include "modeldoc/meshnodes/meshes.h"
#include "modeldoc/physics/hulls.h"
#include "modeldoc/physics/joints.h"
#include "modeldoc/physics/shapefiles.h"
#include "modeldoc/tests/testcompile.h"

namespace {

using ModelPhysics = ModelDocTest;

// Places go through quaternions and angles and back, so they are compared by distance and not bit
// by bit. The message prints both vectors because a failure is reported here, not at the caller.
void ExpectNear(const Vector& value, const Vector& expected) {
    EXPECT_LT((value - expected).Length(), 1e-3f) << value.x << " " << value.y << " " << value.z << ", not "
                                                  << expected.x << " " << expected.y << " " << expected.z;
}

// The bone is created without a parent, so the origin and angles are those in the model.
CModelDocBone* AddBone(CModelDoc& document, const char* name, const Vector& origin, const QAngle& angles = {}) {
    auto* bone = document.Create<CModelDocBone>(name);
    bone->SetOrigin(origin);
    bone->SetAngles(angles);
    return bone;
}

// The size is that of whole edges: 2 around the origin reaches from -1 to 1.
CPolygonMeshData MakeBox(const Vector& center, const Vector& size) {
    return BuildBoxRenderPrimitive(center, size, 1, 1, 1, {1, 1, "wood", ""});
}

// --- Places ---------------------------------------------------------------------------------------------

TEST_F(ModelPhysics, HullsStayInPlaceWhenTheModelIsScaledAndMirrored) {
    // One mirrored axis turns a right-handed space into a left-handed one, and two mirrored axes
    // turn it back, so both cases are needed. The last change also flips the direction of the
    // bones.
    const CScaleAndMirrorSettings changes[] = {
        {.m_flScale = 2},
        {.m_bMirrorX = true},
        {.m_flScale = 0.5f, .m_bMirrorX = true, .m_bMirrorZ = true},
        {.m_bMirrorY = true, .m_bFlipBoneForward = true},
    };
    // An empty bone name means that the shape is on no bone, and its frame starts from the
    // identity.
    for (const CScaleAndMirrorSettings& change : changes)
        for (const char* boneName : {"hand", ""})
            for (bool recenter : {false, true}) {
                CModelDoc document;
                const CTransform bone = *boneName
                                            ? AddBone(document, boneName, {1, 2, 3}, {10, 80, 30})->GetWorldTransform()
                                            : CTransform();
                auto* shape = document.Create<CModelDocPhysicsShape_Hull>();
                shape->m_ParentBoneName = boneName;
                shape->m_bRecenterOnParentBone = recenter;
                shape->m_vOffsetOrigin = {4, 0, -1};
                shape->m_aOffsetAngles = {0, 40, 5};
                shape->m_HullVertices = {{1, 0, 0}, {0, 5, 0}, {0, 0, 7}};
                // Works out the place apart from the code under test. The vertices are in the
                // space of the bone when the shape is recentered. Otherwise they are in that of
                // the model: the inverse of the bone takes them into its space, the offset applies
                // there, and the bone takes them back. The offset and vertices are read at the
                // time of the call.
                const auto getPlace = [&](const CTransform& boneNow, int vertex) {
                    CTransform frame = ConcatCTransforms(
                        boneNow, {shape->m_vOffsetOrigin, 1, AngleQuaternion(shape->m_aOffsetAngles)});
                    if (!recenter) frame = ConcatCTransforms(frame, InvertCTransform(boneNow));
                    return frame.TransformPoint(shape->m_HullVertices[vertex]);
                };
                // Has to come before ApplyScaleAndMirror, which changes the offset and the
                // vertices in place.
                const Vector before[] = {getPlace(bone, 0), getPlace(bone, 1), getPlace(bone, 2)};
                shape->ApplyScaleAndMirror(change);
                // The shape is changed while the bone in the document still has its old pose. The
                // pose that the same change would give the bone is computed here, and the shape
                // has to fit that one.
                const CTransform newBone = *boneName ? change.TransformCTransform(bone) : CTransform();
                for (int i = 0; i < 3; ++i) ExpectNear(getPlace(newBone, i), change.TransformPoint(before[i]));
            }
}

TEST_F(ModelPhysics, ShapesMoveUnlessABoneCarriesThem) {
    CModelDoc document;
    AddBone(document, "hand", {1, 2, 3});
    auto* capsule = document.Create<CModelDocPhysicsShape_Capsule>();
    auto* hull = document.Create<CModelDocPhysicsShape_Hull>();
    // The order counts, since moves add up: with hand the shapes stay at 0, because the bone
    // exists and would carry them, and with gone, which no bone has, they move by 4 themselves.
    for (const char* bone : {"hand", "gone"}) {
        capsule->SetTargetName(bone);
        hull->SetTargetName(bone);
        capsule->Translate({0, 0, 4});
        hull->Translate({0, 0, 4});
        const float expected = std::string_view(bone) == "gone" ? 4 : 0;
        ExpectNear(capsule->m_vPoint0, {0, 0, expected});
        ExpectNear(capsule->m_vPoint1, {2, 0, expected});
        ExpectNear(hull->m_vOffsetOrigin, {0, 0, expected});
    }
}

TEST_F(ModelPhysics, ShapesKeepTheirPlaceOnAnotherBone) {
    CModelDoc document;
    CBoneList bones;
    // The arm is turned by 90 degrees, so the hand's 5 along the arm's y axis point to -x in the
    // model, and the hand is at (10 - 5, 0, 0) = (5, 0, 0). It has the same rotation as the arm.
    bones.AddBone("hand", bones.AddBone("arm", -1, {{10, 0, 0}, 1, AngleQuaternion({0, 90, 0})}), {{0, 5, 0}, 1, {}});
    auto* box = document.Create<CModelDocPhysicsShape_Box>();
    box->m_ParentBoneName = "HAND";
    box->m_vOrigin = {1, 0, 0};
    EXPECT_FALSE(box->ReparentToBone("hand", bones)) << "it is there already";
    EXPECT_TRUE(box->ReparentToBone("arm", bones));
    // The hand is at (0, 5, 0) in the arm's space, and the box was at (1, 0, 0) from it.
    ExpectNear(box->m_vOrigin, {1, 5, 0});
    EXPECT_TRUE(box->ReparentToBone("world", bones));
    // No bone is named world, so the box is now placed in the model: (1, 5, 0) turned by 90
    // degrees is (-5, 1, 0), and the arm adds (10, 0, 0). The box takes on the arm's rotation too.
    ExpectNear(box->m_vOrigin, {5, 1, 0});
    EXPECT_NEAR(box->m_vAngles.y, 90, 0.01);
    EXPECT_STREQ(box->GetTargetName(), "world");
    // Going from one name without a bone to another moves nothing, and the old name stays, as the
    // display text shows.
    EXPECT_FALSE(box->ReparentToBone("nowhere", bones)) << "neither is a bone";
    CUtlString text;
    EXPECT_TRUE(box->GetDisplayText(&text, 0));
    EXPECT_EQ(text, "Box: world");

    // The hull's place in the model is that of its file; only the offset changes that.
    for (bool recenters : {false, true}) {
        auto* hull = document.Create<CModelDocPhysicsShape_Hull>();
        hull->m_bRecenterOnParentBone = recenters;
        hull->m_ParentBoneName = "arm";
        hull->m_vOffsetOrigin = {1, 0, 0};
        EXPECT_TRUE(hull->ReparentToBone("hand", bones));
        // Recentered, the offset is a place on the bone, so it loses the hand's 5 along y.
        // Otherwise it is a shift in the directions of the bone, and the hand has the same ones as
        // the arm.
        ExpectNear(hull->m_vOffsetOrigin, recenters ? Vector(1, -5, 0) : Vector(1, 0, 0));
        EXPECT_TRUE(hull->ReparentToBone("", bones));
        // Without a bone the directions are those of the model: the arm's x axis is the model's y
        // axis, which makes the shift (0, 1, 0). The recentered hull gets its place in the model,
        // (10, 0, 0) + (0, 1, 0).
        ExpectNear(hull->m_vOffsetOrigin, recenters ? Vector(10, 1, 0) : Vector(0, 1, 0));
    }
}

// --- Hulls ----------------------------------------------------------------------------------------------

TEST_F(ModelPhysics, HullsFromRenderMeshesTakeAllOfThem) {
    CModelDoc document;
    TestCompile compile;
    auto* builder = document.Create<CModelDocPhysicsHullFromRender>();
    builder->m_SurfaceProp = "wood";
    builder->m_ParentBoneName = "lid";
    EXPECT_EQ(builder->GenerateData(compile, compile.out), MODELDOC_COMPILE_PRODUCED);
    EXPECT_TRUE(compile.out.m_Nodes.empty()) << "there is nothing to build it from";

    CModelDocNode* folder = document.CreateNode("Folder", "", document.FindSingletonNode("RenderMeshList"));
    *document.Create<CModelDocRenderMesh>("a")->GetMeshDataForModify() = MakeBox({}, {2, 2, 2});
    *document.Create<CModelDocRenderMesh>("b", folder)->GetMeshDataForModify() = MakeBox({9, 0, 0}, {2, 2, 2});
    CModelDocNode* hidden = document.CreateNode("Folder", "", document.FindSingletonNode("RenderMeshList"));
    *document.Create<CModelDocRenderMesh>("c", hidden)->GetMeshDataForModify() = MakeBox({99, 0, 0}, {2, 2, 2});
    // A disabled folder takes the meshes in it out of the hull, while the one in an enabled folder
    // counts like any other.
    hidden->SetDisabled(true);
    builder->GenerateData(compile, compile.out);
    ASSERT_EQ(compile.out.m_Nodes.Count(), 1);
    const auto* shape = dynamic_cast<CModelDocPhysicsShape_Hull*>(compile.out.m_Nodes[0]);
    ASSERT_TRUE(shape);
    EXPECT_EQ(shape->m_HullVertices.Count(), 8);
    EXPECT_EQ(shape->m_SurfaceProp, "wood");
    EXPECT_EQ(shape->m_ParentBoneName, "lid");
    // One hull spans both boxes, from -1 to 9 + 1 = 10. The faces between them, at 1 and 8, lie
    // inside, so 8 corners remain; mesh c would have brought an x of 100.
    for (const Vector& vertex : shape->m_HullVertices) EXPECT_TRUE(vertex.x == -1 || vertex.x == 10) << vertex.x;
}

TEST_F(ModelPhysics, HullsFromPointsFollowTheirPoints) {
    CModelDoc document;
    TestCompile compile;
    auto* hull = document.Create<CModelDocPhysicsHullFromPoints>();
    CModelDocNode* folder = document.CreateNode("Folder", "", hull);
    auto* point = document.Create<CModelDocPhysicsHullFromPoints_Point>("", folder);
    // The new point is a box, and its scale is the whole size: (2, 4, 6) has a corner at (1, 2,
    // 3). Six faces of two triangles make the 12 of the preview.
    point->m_vecScaleXYZ = {2, 4, 6};
    CHullTriangleList preview;
    EXPECT_TRUE(hull->BuildCollisionMesh(compile, preview));
    EXPECT_EQ(preview.m_Vertices.Count(), 8);
    EXPECT_EQ(preview.m_Triangles.Count(), 12);
    EXPECT_EQ(GatherHullPoints(*hull)[1], Vector(1, 2, 3));

    // Cleared so that what is found afterwards comes from the point alone. The point is in a
    // folder, and still the hull above it has to be told.
    document.GetPendingChanges().clear();
    point->Set(&CModelDocPhysicsHullFromPoints_Point::m_pointType, PhysicsHullPointType_t::tetra);
    EXPECT_TRUE(document.GetPendingChanges()[hull] & MODELDOC_CHILDREN) << "the preview has to be built again";
    EXPECT_EQ(GatherHullPoints(*hull).Count(), 7);
    folder->SetDisabled(true);
    // A hull without points succeeds with an empty preview, and the one built before must not
    // remain in it.
    EXPECT_TRUE(hull->BuildCollisionMesh(compile, preview));
    EXPECT_TRUE(preview.m_Vertices.empty());
}

TEST_F(ModelPhysics, HullsThatNoGameCanUseGetAWarning) {
    CModelDoc document;
    auto* source = document.Create<CModelDocPhysicsHullFromPoints>();
    CUtlVector<Vector> sphere;
    // Spreads 400 points over a sphere. z runs from -0.9975 to 0.9975, so no point falls on a
    // pole, and as all lie on the sphere, each is a corner of the hull.
    for (int i = 0; i < 400; ++i) {
        const float z = (i + 0.5f) / 200 - 1, angle = float(i) * 2.4f, radius = std::sqrt(1 - z * z);
        sphere.push_back(Vector(radius * std::cos(angle), radius * std::sin(angle), z) * 100);
    }
    CQuickHull complex, simple;
    ASSERT_TRUE(complex.Construct(sphere));
    ASSERT_TRUE(simple.Construct(std::to_array<Vector>({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}})));
    TestCompile compile;
    // The complex hull is left out with a warning, and the two simple ones are still made.
    EXPECT_EQ(CreateHullShapes(*source, "a", std::to_array({complex, simple, simple}), compile.out)->Count(), 2);
    ASSERT_EQ(compile.errors.m_Warnings.Count(), 1);
    EXPECT_EQ(compile.errors.m_Warnings[0].m_Text.find("Hull Too Complex for Runtime (400 verts"), 0u);
}

// --- Files ----------------------------------------------------------------------------------------------

class ModelPhysicsFiles : public ModelPhysics {
protected:
    // The file has two separate meshes: a box reaching to 1 and a ball from 8 to 10 on x. Their
    // materials differ in case alone, which the mesh test needs.
    void SetUp() override {
        *imported.Create<CModelDocMesh>("box")->GetMeshDataForModify() = MakeBox({}, {2, 2, 2});
        *imported.Create<CModelDocMesh>("ball")->GetMeshDataForModify() =
            BuildSphereRenderPrimitive({9, 0, 0}, 1, 16, 16, {1, 1, "Wood", ""});
        compile.files["a.fbx"] = &imported;
    }
    template <class Node> Node* AddFile() {
        auto* file = document.Create<Node>("crate");
        file->SetFileName("a.fbx");
        return file;
    }
    CModelDoc imported, document;
    TestCompile compile;
};

TEST_F(ModelPhysicsFiles, MakeHullsInEveryMode) {
    auto* file = AddFile<CModelDocPhysicsHullFile>();
    file->m_flImportScale = 2;
    file->m_nOptAlgo = HullSimplificationAlgorithm_t::Exact;
    const struct {
        HullImportMode_t mode;
        float smallElements;
        int hulls;
    } cases[] = {{HullImportMode_t::SingleHull, 99, 1},
                 {HullImportMode_t::HullPerMesh, 99, 2},
                 {HullImportMode_t::HullPerElement, 0, 2},
                 {HullImportMode_t::HullPerElement, 3, 1}}; // the ball is 2 in radius, and the box 3.5
    for (const auto& [mode, smallElements, hulls] : cases) {
        file->m_nImportMode = mode;
        file->m_flIgnoreSmallElementSize = smallElements;
        // Each case gets a fresh output. The copy's error pointer would still lead to the list of
        // the original, so it is set to the copy's own.
        TestCompile now = compile;
        now.out.m_pErrors = &now.errors;
        EXPECT_EQ(file->PrepareCompile(now, now.out), MODELDOC_COMPILE_PRODUCED);
        EXPECT_EQ(now.openFiles, 0);
        // The ball may be too complex and then gives a warning instead of a node, so the sum of
        // both is what the mode decides. The size limit of 99 would drop everything, but matters
        // in the per-element mode alone.
        EXPECT_EQ(now.out.m_Nodes.Count() + now.errors.m_Warnings.Count(), hulls) << int(mode);
    }
    // A point makes the single hull wider, and counts in no other mode.
    auto* point = document.Create<CModelDocPhysicsHullFromPoints_Point>("", file);
    point->m_pointType = PhysicsHullPointType_t::point;
    point->m_vecPosition = {0, 0, 50};
    // BALL leaves out the mesh named ball, so the box with its 8 corners remains. The point at 50
    // is far above it and makes a ninth; in the other mode it is unused, and Validate says so.
    file->m_ImportFilter = {.m_Exceptions = {"BALL"}};
    for (const auto& [mode, vertices, warnings] :
         {std::tuple(HullImportMode_t::SingleHull, 9, 0), std::tuple(HullImportMode_t::HullPerMesh, 8, 1)}) {
        file->m_nImportMode = mode;
        CHullTriangleList preview;
        EXPECT_TRUE(file->BuildCollisionMesh(compile, preview));
        EXPECT_EQ(preview.m_Vertices.Count(), vertices);
        CModelDocErrorList errors;
        point->Validate(errors, 0);
        EXPECT_EQ(errors.m_Warnings.Count(), warnings);

        TestCompile empty;
        // Unlike a mesh file, a hull file that can't be opened still returns true, and clears the
        // preview.
        EXPECT_TRUE(file->BuildCollisionMesh(empty, preview));
        EXPECT_TRUE(preview.m_Vertices.empty()) << "the file has gone";
    }
}

TEST_F(ModelPhysicsFiles, AreSavedWithTheirFilterBehindAllSettings) {
    AddFile<CModelDocPhysicsHullFile>();
    const std::string text = SaveModelText(document);
    EXPECT_LT(text.find("optimization_algorithm"), text.find("import_filter"));
}

TEST_F(ModelPhysicsFiles, MakeMeshesAsSimpleAsAllowed) {
    auto* file = AddFile<CModelDocPhysicsMeshFile>();
    file->m_ParentBoneName = "lid";
    file->m_vOffsetOrigin = {1, 2, 3};
    ASSERT_EQ(file->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_PRODUCED);
    auto* shape = dynamic_cast<CModelDocPhysicsShape_Mesh*>(compile.out.m_Nodes[0]);
    ASSERT_TRUE(shape);
    EXPECT_STREQ(shape->GetName(), "crate_mesh_shape");
    EXPECT_EQ(shape->m_ParentBoneName, "lid");
    EXPECT_EQ(shape->m_vOffsetOrigin, Vector(1, 2, 3));
    const int allVertices = shape->GetMeshData()->m_Vertices.Count();

    file->m_nMaxMeshVertices = 40; // the box has less
    ASSERT_EQ(file->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_PRODUCED);
    // The output is never emptied between the two calls, so the simplified shape is the second
    // node.
    const CPolygonMeshData& simple = *compile.out.m_Nodes[1]->GetMeshData();
    EXPECT_LT(simple.m_Vertices.Count(), allVertices);
    // The limit is for each mesh: the box keeps its 24 vertices, and the ball may have up to 40.
    EXPECT_LE(simple.m_Vertices.Count(), 24 + 40);
    // wood and Wood are the same material.
    EXPECT_EQ(simple.GetMaterialCount(), 1);
    EXPECT_EQ(CPolygonMeshData(simple).m_Vertices.m_Streams.GetStreamsOfType(MeshStreamType::Position3D).Count(), 1);
    const MeshBounds_t bounds = ComputePositionBounds(simple);
    // The ball ends at x = 10. Simplifying may move its surface by half a unit, but must not lose
    // or inflate it.
    EXPECT_GT(bounds.maxs.x, 9.5f);
    EXPECT_LE(bounds.maxs.x, 10.5f);

    file->SetFileName("gone.fbx");
    CHullTriangleList preview;
    EXPECT_FALSE(file->BuildCollisionMesh(compile, preview));
    EXPECT_EQ(file->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_FAILED);
}

// --- Joints ---------------------------------------------------------------------------------------------

TEST_F(ModelPhysics, NumbersStayWithinTheirLimits) {
    CModelDoc document;
    CUtlString error;
    ASSERT_TRUE(document.LoadFromText(ModelText(R"({ _class = "PhysicsBodyMarkupList" children = [
                        { _class = "PhysicsBodyMarkup" mass_override = -2 inertia_scale = 0.5 linear_damping = 3 } ] }
                     { _class = "PhysicsJointList" children = [
                        { _class = "PhysicsJointWheel" min_suspension_offset = 5 max_suspension_offset = 3
                          min_steering_angle = -120 max_steering_angle = -10 } ] })"),
                                      &error))
        << error;
    const auto* body =
        static_cast<CModelDocPhysicsBodyMarkup*>(document.FindSingletonNode("PhysicsBodyMarkupList")->GetChild(0));
    // The mass is raised from -2 to 0 and the inertia scale from 0.5 to 1, their lowest values,
    // while the damping of 3 is within its limits.
    EXPECT_EQ(body->m_flMassOverride, 0);
    EXPECT_EQ(body->m_flInertiaScale, 1);
    EXPECT_EQ(body->m_flLinearDamping, 3);
    auto* wheel =
        static_cast<CModelDocPhysicsJoint_Wheel*>(document.FindSingletonNode("PhysicsJointList")->GetChild(0));
    // Loaded with a minimum of 5 above a maximum of 3, the pair is brought together at the
    // maximum.
    EXPECT_EQ(wheel->GetMinSuspensionOffset(), 3);
    EXPECT_EQ(wheel->GetMaxSuspensionOffset(), 3);
    EXPECT_EQ(wheel->m_flMinSteeringAngle, -90);
    EXPECT_EQ(wheel->m_flMaxSteeringAngle, 0);
    // Set by an editor, the minimum wins instead and pushes the maximum up to 30.
    wheel->SetMinSuspensionOffset(30);
    EXPECT_EQ(wheel->GetMaxSuspensionOffset(), 30);
    // A comparison with NaN is false, so a plain range check would let it through; it has to
    // become 0.
    wheel->Set(&CModelDocPhysicsJoint_Wheel::m_flSpinAxisFriction, std::nanf(""));
    EXPECT_EQ(wheel->m_flSpinAxisFriction, 0);
}

TEST_F(ModelPhysics, HingesTurnTheOtherWayInAMirror) {
    CModelDoc document;
    AddBone(document, "leg", {1, 2, 3}, {0, 30, 0});
    auto* joint = document.Create<CModelDocPhysicsJoint_Revolute>();
    joint->m_ParentBody = "leg";
    joint->m_ChildBody = "foot";
    joint->m_flMinAngle = -180;
    joint->m_flMaxAngle = 45;
    // Mirroring two axes amounts to a rotation, so the hinge still turns the same way, and scale
    // doesn't affect angles.
    joint->ApplyScaleAndMirror({.m_flScale = 2, .m_bMirrorX = true, .m_bMirrorY = true});
    EXPECT_EQ(joint->m_flMinAngle, -180);
    EXPECT_EQ(joint->m_flMaxAngle, 45);
    // One mirrored axis reverses the turn: both limits change sign and swap places, so that -180
    // to 45 becomes -45 to 180.
    joint->ApplyScaleAndMirror({.m_bMirrorX = true});
    EXPECT_EQ(joint->m_flMinAngle, -45);
    EXPECT_EQ(joint->m_flMaxAngle, 180);
    CUtlString text;
    joint->GetDisplayText(&text, 0);
    EXPECT_EQ(text, "PhysicsJointRevolute - leg:foot");

    auto* shape = document.Create<CModelDocPhysicsShape_Sphere>("ball");
    CModelDocNode* nodes[] = {shape, joint};
    // The shape has no bone yet, so the joint's bodies, leg and foot, don't match it. FOOT then
    // matches the child body without regard to case.
    EXPECT_FALSE(shape->IsReferencedByAny(nodes));
    shape->SetTargetName("FOOT");
    EXPECT_TRUE(shape->IsReferencedByAny(nodes));
    // A body goes by the name of its bone, which its shapes share, and a shape by that of its
    // node.
    EXPECT_STREQ(shape->GetReferenceName(REFERENCE_PHYSICS_BODY), "FOOT");
    EXPECT_STREQ(shape->GetReferenceName(REFERENCE_PHYSICS_SHAPE), "ball");
}

} // namespace
