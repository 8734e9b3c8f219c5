/*
 * Runs model modifiers against small documents built in code and checks what they leave behind. A
 * test creates nodes in the fixture's document, adds a modifier node and hands it to the fixture's
 * Apply, which has it generate its data and returns the reported errors as text. Modifiers change
 * the document in place, so the tests then read bones, references, sizes or mesh streams straight
 * from the nodes. Where a test applies several modifiers, or one of them repeatedly, the later
 * expectations build on the earlier results and the order has to stay.
 */
#include "importer.h"
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/texcoordoverlaps.h"
#include "modeldoc/bone.h"
#include "modeldoc/cloth/clothnodes.h"
#include "modeldoc/gamedata/attachments.h"
#include "modeldoc/gamedata/configurations.h"
#include "modeldoc/gamedata/hitboxes.h"
#include "modeldoc/meshnodes/modelmodifiers.h"
#include "modeldoc/meshnodes/renderprimitives.h"
#include "modeldoc/physics/hulls.h"
#include "modeldoc/physics/joints.h"

namespace {

// GoogleTest constructs a new fixture object for each TEST_F, so nodes and modifiers don't carry
// over from one test to the next.
class ModelModifiers : public ModelDocTest {
protected:
    template <class Modifier> Modifier* Add() { return m_Document.Create<Modifier>(); }
    // Runs a single modifier with a new importer and an empty error list. The result must be
    // MODELDOC_COMPILE_PRODUCED even where the modifier reports an error, so callers tell success
    // from failure by the returned text, which is empty when nothing was reported.
    std::string Apply(CModelDocBaseModelModifier* modifier) {
        TestImporter importer;
        CModelDocErrorList errors;
        ModelDocCompileExpansion out;
        // The expansion just points to the list, which therefore has to outlive the GenerateData
        // call.
        out.m_pErrors = &errors;
        EXPECT_EQ(modifier->GenerateData(importer, out), MODELDOC_COMPILE_PRODUCED);
        return GetMessages(errors);
    }

    CModelDoc m_Document;
};

TEST_F(ModelModifiers, RenameABone) {
    m_Document.Create<CModelDocBone>("arm");
    auto* attachment = m_Document.Create<CModelDocAttachment>("grip");
    // Spelled unlike the bone on purpose: references have to be found whatever their case, or this
    // one would be left behind by the rename.
    attachment->SetTargetName("ARM");
    auto* joint = m_Document.Create<CModelDocPhysicsJoint_Conical>();
    joint->m_ParentBody = joint->m_ChildBody = "arm";
    auto* config = m_Document.Create<CModelDocConfigElement_AttachedModel>();
    config->m_AttachPointName = "arm";
    auto* rename = Add<CModelDocModelModifier_RenameBone>();
    // Applied before the test sets either name, so the check for a new name has to come before the
    // search for the bone.
    EXPECT_EQ(Apply(rename), "New bone name cannot be empty\n");
    rename->m_OriginalBoneName = "Arm";
    rename->m_NewBoneName = "limb";
    EXPECT_EQ(Apply(rename), "");
    EXPECT_TRUE(m_Document.FindNodeByName(NAMES_BONE, "limb"));
    EXPECT_STREQ(attachment->GetTargetName(), "limb");
    // Joining both names checks them in one comparison: "limb" + "limb".
    EXPECT_EQ(joint->m_ParentBody + joint->m_ChildBody, "limblimb");
    EXPECT_EQ(config->m_AttachPointName, "limb");
    // No bone is called "Arm" any more, but "limb" exists, which counts as a rename already done.
    // Compiling the same document again therefore reports nothing.
    EXPECT_EQ(Apply(rename), "") << "it has that name already";
    rename->m_NewBoneName = "leg";
    // The bone is still "limb", so neither the old name nor the new one is found and the message
    // gives both.
    EXPECT_EQ(Apply(rename), "Could not find bone with name 'Arm' or 'leg'\n");
    // Now "arm" and "limb" both exist. Renaming would leave two bones with one name, so the
    // modifier has to report the conflict.
    m_Document.Create<CModelDocBone>("arm");
    rename->m_NewBoneName = "limb";
    EXPECT_EQ(Apply(rename), "Unable to rename bone from 'Arm' to 'limb', due to conflict with new name.\n");
}

TEST_F(ModelModifiers, SwapLeftAndRight) {
    const struct {
        // A side is recognised as a part of its own after an underscore: the L of "Bip_Lower"
        // begins a longer word and stays. Single letters keep their case, while "lEfT" becomes a
        // lower-case "right". Eye_L and Eye_R are both present, so each takes a name that is still
        // in use when the swap begins.
        const char *before, *after;
    } cases[] = {
        {"Arm_R1", "Arm_L"},
        {"Leg_l_twist", "Leg_r_twist"},
        {"Hand_lEfT", "Hand_right"},
        {"Bip_Lower", "Bip_Lower"},
        {"Eye_L", "Eye_R"},
        {"Eye_R", "Eye_L"},
    };
    CUtlVector<CModelDocNode*> bones;
    for (const auto& row : cases) bones.push_back(m_Document.Create<CModelDocBone>(row.before));
    auto* attachment = m_Document.Create<CModelDocAttachment>("lens");
    // Matches the bone Eye_L in another case. The reference must be followed once: going through
    // the bones one by one could turn it into Eye_R and then back into Eye_L.
    attachment->SetTargetName("eye_l");
    auto* modifier = Add<CModelDocModelModifier_ScaleAndMirror>();
    modifier->m_bSwapLeftAndRightBones = true;
    // The messages are dropped here, but Apply itself still expects the modifier to have produced
    // its data.
    Apply(modifier);
    for (size_t i = 0; i < std::size(cases); ++i) EXPECT_STREQ(bones[i]->GetName(), cases[i].after);
    // The attachment takes over the spelling of the bone's new name, not its own lower case.
    EXPECT_STREQ(attachment->GetTargetName(), "Eye_R");
}

TEST_F(ModelModifiers, ScaleAndMirror) {
    auto* arm = m_Document.Create<CModelDocBone>("arm");
    auto* hand = m_Document.Create<CModelDocBone>("hand", arm);
    arm->SetOrigin({0, 3, 0});
    // A yaw of 90 degrees turns the hand's local (1, 0, 0) into (0, 1, 0). Added to the arm's (0,
    // 3, 0), that puts the hand at (0, 4, 0) in the model.
    arm->SetAngles({0, 90, 0});
    hand->SetOrigin({1, 0, 0});
    auto* box = m_Document.Create<CModelDocRenderPrimitiveBox>("box");
    box->SetTargetName("hand");
    // Finds the box's centre in the model: the middle of the mesh's bounds, which are in the
    // mesh's own space, taken through the node's transform. It reads both anew on each call, so it
    // can be compared before and after the modifier.
    const auto getCenter = [&] {
        matrix3x4_t matrix;
        box->GetTransform(&matrix);
        const MeshBounds_t bounds = ComputePositionBounds(*box->GetMeshData());
        return matrix.TransformVector((bounds.mins + bounds.maxs) * 0.5f);
    };
    EXPECT_NEAR((getCenter() - Vector(0, 4, 0)).Length(), 0, 1e-4f);
    auto* modifier = Add<CModelDocModelModifier_ScaleAndMirror>();
    modifier->m_flScale = 2;
    modifier->m_bMirrorY = true;
    Apply(modifier);
    // (0, 4, 0) doubled is (0, 8, 0), and mirroring Y makes it (0, -8, 0). The box hangs on the
    // hand and has to arrive at the same point, without being moved a second time on its own.
    EXPECT_NEAR((hand->GetWorldTransform().position - Vector(0, -8, 0)).Length(), 0, 1e-4f);
    EXPECT_NEAR((getCenter() - Vector(0, -8, 0)).Length(), 0, 1e-4f);
    EXPECT_EQ(box->m_vDimensions, Vector(20, 20, 20)) << "its next mesh is as large";
    // The mesh is centred on its own origin, so a width of 20 reaches to 10.
    EXPECT_NEAR(ComputePositionBounds(*box->GetMeshData()).maxs.x, 10, 1e-4f);
}

// Where things are in the model, on a bone and on none.
TEST_F(ModelModifiers, TakeEverythingAlong) {
    auto* bone = m_Document.Create<CModelDocBone>("arm");
    // On this bone the local point (1, 2, 3) is turned to (-2, 1, 3) and moved to (-2, 4, 3). The
    // translation takes it to (98, 4, 3) and the mirrored scale to (-196, 8, 6).
    bone->SetOrigin({0, 3, 0});
    bone->SetAngles({0, 90, 0});
    // Pairs a type name for failure messages with a function that works out the part's current
    // place in model space, however its node stores it.
    struct Part {
        const char* name;
        std::function<Vector()> getPlace;
    };
    std::vector<Part> parts;
    for (const char* parent : {"arm", ""}) {
        // Node and Owner are separate template parameters because a pointer to an inherited member
        // has the base class in its type.
        const auto add = [&]<class Node, class Owner>(Node* node, Vector Owner::*place) {
            node->SetTargetName(parent);
            node->*place = {1, 2, 3};
            const bool isOnBone = *parent;
            // These closures run after the loop has ended, so they copy the pointers and the flag
            // instead of referring to locals of the loop.
            parts.push_back({node->GetTypeName(), [=] {
                                 return isOnBone ? bone->GetWorldTransform().TransformPoint(node->*place)
                                                 : node->*place;
                             }});
        };
        add(m_Document.Create<CModelDocClothNode>("c"), &CModelDocClothNode::m_vOrigin);
        add(m_Document.Create<CModelDocPhysicsBodyMarkup>(), &CModelDocPhysicsBodyMarkup::m_vMassCenterOverride);
        add(m_Document.Create<CModelDocHitboxSphere>("", m_Document.CreateNode("HitboxSet")),
            &CModelDocHitboxSphere::m_vCenter);
        auto* joint = m_Document.Create<CModelDocPhysicsJoint_Conical>();
        joint->m_ParentBody = parent;
        joint->m_vAnchorOrigin = {1, 2, 3};
        // The joint itself says where its anchor is in the model, so the test needn't know how it
        // is stored relative to the body.
        parts.push_back({joint->GetTypeName(), [=] { return joint->GetAnchorTransform().position; }});
        auto* hull = m_Document.Create<CModelDocPhysicsShape_Hull>();
        hull->SetTargetName(parent);
        hull->m_HullVertices = {{1, 2, 3}};
        // The offset is applied in the bone's space: a vertex goes from the model into the bone's
        // frame, is offset there and comes back. With no offset the two frames cancel out and the
        // vertex is its own place, on a bone or not. A modifier may thus change the vertices, the
        // offset or both, as long as the final point is right.
        parts.push_back({hull->GetTypeName(), [=] {
                             const CTransform frame = *parent ? bone->GetWorldTransform() : CTransform();
                             const CTransform offset{hull->m_vOffsetOrigin, 1, AngleQuaternion(hull->m_aOffsetAngles)};
                             return ConcatCTransforms(ConcatCTransforms(frame, offset), InvertCTransform(frame))
                                 .TransformPoint(hull->m_HullVertices[0]);
                         }});
    }
    auto* points = m_Document.CreateNode("PhysicsHullFromPoints");
    auto* point = m_Document.Create<CModelDocPhysicsHullFromPoints_Point>("", points);
    point->m_vecPosition = {1, 2, 3};
    // This point has no bone, so its position is already in model space.
    parts.push_back({point->GetTypeName(), [=] { return point->m_vecPosition; }});

    // The starting places have to be taken before the first modifier runs.
    std::vector<Vector> places;
    for (const Part& part : parts) places.push_back(part.getPlace());
    // Moves the expected places on by the given function and compares the parts with them. It
    // carries the expected value forward, not the measured one, so small errors can't add up
    // unnoticed over several modifiers.
    const auto expectAll = [&](auto follow) {
        for (size_t i = 0; i < parts.size(); ++i) {
            places[i] = follow(places[i]);
            // The index tells parts of the same type apart: 0 to 4 are on the bone, 5 to 9 on
            // none, and 10 is the hull point.
            EXPECT_NEAR((parts[i].getPlace() - places[i]).Length(), 0, 1e-3f) << parts[i].name << " " << i;
        }
    };
    auto* translate = Add<CModelDocModelModifier_Translate>();
    translate->m_vTranslation = {100, 0, 0};
    Apply(translate);
    expectAll([](const Vector& place) { return place + Vector(100, 0, 0); });
    auto* scale = Add<CModelDocModelModifier_ScaleAndMirror>();
    scale->m_flScale = 2;
    scale->m_bMirrorX = true;
    Apply(scale);
    // Multiplies axis by axis. A part on no bone started at (1, 2, 3), was moved to (101, 2, 3)
    // and now belongs at (-202, 4, 6).
    expectAll([](const Vector& place) { return Vector(-2, 2, 2) * place; });
    // The mirrored axis must not make the size negative.
    EXPECT_EQ(point->m_vecScaleXYZ, Vector(2, 2, 2));
}

TEST_F(ModelModifiers, KeepSizesWithinTheirLimits) {
    auto* hitbox = m_Document.Create<CModelDocHitboxSphere>("", m_Document.CreateNode("HitboxSet"));
    auto* ball = m_Document.Create<CModelDocRenderPrimitiveSphere>("ball");
    const struct {
        // The rows act on the same two nodes in turn. A scale of -2 still gives positive radii, 4
        // and 20. Then 1e-6 makes the hitbox 4e-6, but the ball would be 2e-5 and stops at its
        // lower limit of 0.001. The hitbox has no such limit and may reach 0.
        float scale, hitboxRadius, ballRadius;
    } cases[] = {{-2, 4, 20}, {1e-6f, 4e-6f, 0.001f}, {0, 0, 0.001f}};
    for (const auto& test : cases) {
        auto* modifier = Add<CModelDocModelModifier_ScaleAndMirror>();
        modifier->m_flScale = test.scale;
        Apply(modifier);
        EXPECT_FLOAT_EQ(hitbox->m_flRadius, test.hitboxRadius);
        EXPECT_FLOAT_EQ(ball->m_flRadius, test.ballRadius);
    }
}

TEST_F(ModelModifiers, ReplaceResourceNames) {
    auto* box = m_Document.Create<CModelDocRenderPrimitiveBox>("box");
    box->Set(&CModelDocRenderPrimitive::m_MaterialName, "materials/wood/plank.kmat");
    auto* replace = Add<CModelDocModelModifier_ReplaceResourceReferenceSubstring>();
    replace->m_FindStr = "wood";
    replace->m_ReplaceStr = "stone";
    // This pattern doesn't fit the material's attribute, so the text stays although it contains
    // "wood".
    replace->m_AttrNameMatch = "file*";
    Apply(replace);
    EXPECT_EQ(box->m_MaterialName, "materials/wood/plank.kmat");
    replace->m_AttrNameMatch = "material*";
    Apply(replace);
    EXPECT_EQ(box->m_MaterialName, "materials/stone/plank.kmat");
    // The box's generated mesh has its own copy of the name to keep in step with the node's
    // member.
    EXPECT_STREQ(box->GetMeshData()->GetMaterialName(0), "materials/stone/plank.kmat");
}

TEST_F(ModelModifiers, CopySkinning) {
    auto* copy = Add<CModelDocModelModifier_CopyMeshSkinning>();
    // The source is looked up before the two names are compared, so with no box in the document
    // the first message is about the missing node.
    copy->m_SourceMesh = copy->m_DestMesh = "box";
    EXPECT_EQ(Apply(copy), "Failed to find source node 'box'\n");
    m_Document.Create<CModelDocRenderPrimitiveBox>("box")->SetTargetName("root");
    EXPECT_EQ(Apply(copy), "Source and dest cannot be the same\n");
    auto* mesh = m_Document.Create<CModelDocRenderMesh>("mesh");
    *mesh->GetMeshDataForModify() = GridMesh(1, 1);
    // Mesh names are matched without regard to case.
    copy->m_DestMesh = "MESH";
    EXPECT_EQ(Apply(copy), "");
    // The box hangs on root as a whole, so the copied skinning brings that bone's name into the
    // destination mesh, as its first string.
    EXPECT_EQ(mesh->GetMeshData()->FindString("root"), 0);
}

TEST_F(ModelModifiers, DisableMorphs) {
    // The reference is read again after the modifier has run, so the morphs have to be removed
    // from this very mesh object.
    CPolygonMeshData& mesh = *AddMesh(m_Document, "face", 1)->GetMeshDataForModify();
    mesh.m_Vertices.m_Morphs.AddMorph("smile");
    Apply(Add<CModelDocModelModifier_DisableMorph>());
    EXPECT_FALSE(mesh.HasMorphs());
    // Rules for morphs are switched off along with the morphs themselves.
    EXPECT_TRUE(m_Document.FindSingletonNode("MorphRuleList")->m_bDisabled);
}

TEST_F(ModelModifiers, LayOutDecals) {
    // One material turns on the second set of texture coordinates and the other doesn't, which
    // decides whether a mesh gets a decal layout.
    const TestWorkspace workspace({{"content/village/painted.kmat", "Layer0\n{\n\tf_blood_use_uv2 \"1\"\n}\n"},
                                   {"content/village/plain.kmat", "Layer0 { }"}});
    // Two squares with the same texture; one is three times as large in the model.
    CModelDocMesh* nodes[] = {AddMesh(m_Document, "small", 1),
                              AddMesh(m_Document, "large", 1),
                              AddMesh(m_Document, "other", 1),
                              AddMesh(m_Document, "bare", 1)};
    const char* materials[] = {"painted.kmat", "painted.kmat", "plain.kmat", "painted.kmat"};
    for (int i = 0; i < 4; ++i) {
        GridMesh mesh(1, 1);
        // The mesh "bare" goes without texture coordinates although its material asks for decals,
        // which leads to the message below. The other meshes must be laid out all the same.
        if (i < 3) mesh.AddTexcoords();
        if (i == 1) ScalePolygonMeshData(mesh, {3, 3, 3});
        mesh.SetMaterialName(0, materials[i]);
        *nodes[i]->GetMeshDataForModify() = mesh;
    }
    EXPECT_EQ(Apply(Add<CModelDocModelModifier_GenerateDecalUVs>()),
              "Mesh 'bare' has no texture coordinates to make decal UVs of\n");
    // Measures how wide a square is in the decal layout, from its first two corners. On the way it
    // checks that the values lie within 0 to 1 across and not below 0, except for node 2, whose
    // corners are put outside the image.
    const auto getSize = [&](int node) {
        const CMeshStreamSet& streams = nodes[node]->GetMeshData()->m_FaceVertices.m_Streams;
        const auto values = streams.GetStream(streams.FindStreamByName("texcoord$1")).GetValues<Vector2D>();
        for (const Vector2D& value : values) EXPECT_TRUE(node == 2 || (value.x >= 0 && value.x <= 1 && value.y >= 0));
        return values[1].x - values[0].x;
    };
    // Both squares have the same texture coordinates, so the ratio of 3 can come only from their
    // size in the model.
    EXPECT_NEAR(getSize(1) / getSize(0), 3, 1e-3f);
    EXPECT_EQ(nodes[2]->GetMeshData()->m_FaceVertices.GetValue<Vector2D>(
                  1, nodes[2]->GetMeshData()->m_FaceVertices.GetHandleByDataIndex(0)),
              Vector2D(-1, -1));
}

TEST_F(ModelModifiers, FacesThatShareTheirTextureHaveTheirOwnDecals) {
    // Rows of squares that hang together in the texture, where the last one lies over the first.
    const struct {
        int squares;
        // Gives the texture coordinate for a vertex position. Folding 5 squares at x = 2.5 sends x
        // = 0 and x = 5 both to 2.5, so the last square covers the first. In the ring a square
        // takes about a quarter turn (1.57 radians), so the fifth lies over the first. In the long
        // row x = 0, 1, 2, 3 gives 1, 0, 1, 0, which stacks all 200 squares.
        std::function<Vector2D(Vector)> getTexcoord;
    } rows[] = {
        {5, [](const Vector& p) { return Vector2D(std::abs(p.x - 2.5f), p.y); }}, // folded in the middle
        {5, [](const Vector& p) { return Vector2D(cosf(p.x * 1.57f), sinf(p.x * 1.57f)) * (1 + p.y); }}, // a ring
        {200, [](const Vector& p) { return Vector2D(std::abs(fmodf(p.x, 2) - 1), p.y); }}, // folded at each square
    };
    for (const auto& [squares, getTexcoord] : rows) {
        GridMesh mesh(squares, 1);
        const int texcoords = mesh.AddTexcoords();
        for (const HalfEdgeHandle_t corner : mesh.m_FaceVertices.GetAllHandles())
            mesh.m_FaceVertices.SetValue(texcoords, corner, getTexcoord(mesh.At(mesh.GetHalfEdgeVertex(corner))));
        CModelDocMesh* node = AddMesh(m_Document, "row", 1);
        *node->GetMeshDataForModify() = mesh;
        auto* modifier = Add<CModelDocModelModifier_GenerateDecalUVs>();
        modifier->m_strMaterialProperty = "";
        EXPECT_EQ(Apply(modifier), "");
        // Tells whether two different faces overlap in the named stream. The filter keeps a face
        // from being compared with itself, and one reported pair is enough for the answer.
        const auto overlaps = [&](const char* stream) {
            const CPolygonMeshData& result = *node->GetMeshData();
            bool found = false;
            FindTexcoordOverlaps(
                result,
                mesh.f,
                result.m_FaceVertices.m_Streams.FindStreamByName(stream),
                [](int a, int b) { return a != b; },
                [&](int, int) { return !(found = true); });
            return found;
        };
        // Shows that the source texture really overlaps. Without this, the next check could pass
        // on a row that had nothing to separate.
        EXPECT_TRUE(overlaps("texcoord"));
        EXPECT_FALSE(overlaps("texcoord$1"));
        // Leaves the next row as the sole mesh in the document and frees the name for it.
        m_Document.DeleteNode(node);
    }
}

} // namespace
