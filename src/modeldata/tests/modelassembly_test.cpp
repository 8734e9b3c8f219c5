/*
 * Checks how AssembleModel joins meshes and physics into one model: which bones it gets, in which
 * order, under which parents and with which flags, and how the indices of a mesh lead to those of
 * the model. Meshes are made in memory from a list of names, parents and places, then given
 * attachments, constraints, hitboxes or morphs where a test needs them. A parent comes before its
 * children in the result, and much of what is expected here rests on that. Some tests change a
 * mesh and assemble again, so their steps build on each other.
 */
#include "common/tests/logcapture.h"
#include "mathlib/tests/near.h"
#include "modeldata/modelassembly.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

using Flags = ModelSkeletonData_t::BoneFlags_t;

// A bone stands at `place` in the model.
void AddBone(CRenderMesh& mesh, const char* name, const char* parent, const Vector& place) {
    // The inverse of a plain shift is the opposite shift, hence -place in the last column. These
    // bones have no turn, so differences between places are also their local positions.
    RenderSkeletonBone_t& bone = mesh.m_skeleton.m_bones.emplace_back();
    bone.m_boneName = name;
    bone.m_parentName = parent;
    bone.m_invBindPose.SetColumn(3, -place);
}

// The bones keep the order of the list, which is the order m_Remap is read in: entry i is the
// model's index for the i-th bone listed here.
CSmartPtr<CRenderMesh> MakeMesh(std::initializer_list<std::tuple<const char*, const char*, Vector>> bones) {
    CSmartPtr<CRenderMesh> mesh(new CRenderMesh);
    for (const auto& [name, parent, place] : bones) AddBone(*mesh, name, parent, place);
    return mesh;
}

CUtlVector<CUtlString> Names(const CModel& model) {
    CUtlVector<CUtlString> names;
    for (const CModelSkeleton::Bone_t& bone : model.m_Bones) names.push_back(bone.m_sName);
    return names;
}

} // namespace

TEST(ModelAssembly, BonesOfAllMeshesBecomeOneSkeleton) {
    // Listed from child to parent on purpose, so that the assembly has to turn the order round.
    const auto body = MakeMesh({{"hand", "arm", {3, 0, 0}}, {"arm", "spine", {1, 0, 0}}, {"spine", "", {}}});
    const auto coat = MakeMesh({{"Spine", "", {}}, {"tail", "spine", {0, 0, 2}}});
    const CModel model = AssembleModel({.m_sName = "figure", .m_Meshes = {{body, 1}, {coat, 2}}});

    // The coat's "Spine" joins the body's "spine", as case doesn't matter; its first spelling is
    // kept.
    EXPECT_THAT(Names(model), ElementsAre("spine", "arm", "hand", "tail"));
    EXPECT_THAT(model.m_Meshes[0].m_Remap, ElementsAre(2, 1, 0));
    EXPECT_THAT(model.m_Meshes[1].m_Remap, ElementsAre(0, 3));
    EXPECT_EQ(model.GetBoneParent(2), 1);
    // The hand is at 3 and the arm at 1, which leaves 2 between them.
    EXPECT_TRUE(Near(model.GetBindLocalTransform(2).position, {2, 0, 0}));
    EXPECT_TRUE(Near(model.GetBindModelTransform({}, 3).position, {0, 0, 2}));
    // An exact match, so the tail must not carry the physics, cloth or procedural flag either.
    EXPECT_EQ(model.m_Bones[3].m_nFlags, uint32_t(Flags::FLAG_MESH) | 0x3fc00);
}

TEST(ModelAssembly, BonesThatAreNeededMostComeFirst) {
    // The last number of a mesh below is its mask of levels: fine is in level 0, coarse in level
    // 1.
    const auto fine = MakeMesh({{"root", "", {}}, {"finger", "root", {}}, {"ring", "finger", {}}, {"hip", "root", {}}});
    const auto coarse = MakeMesh({{"root", "", {}}, {"hip", "root", {}}});
    CAttachment& eye = fine->m_attachments.emplace("eye", CAttachment())->second;
    eye.m_nInfluences = 2;
    eye.m_influenceNames[0] = "ring";
    eye.m_influenceNames[1] = "hip";
    // Such an influence follows the root transform instead of the bone it names, and is answered
    // with kRootTransform.
    eye.m_bInfluenceRootTransform[1] = true;

    CModel model = AssembleModel({.m_Meshes = {{fine, 1, 1}, {coarse, 1, 2}}, .m_sRootBone = "root"});
    EXPECT_THAT(Names(model), ElementsAre("root", "finger", "ring", "hip"));
    // The eye needs the ring at every level, and the ring needs the finger above it, so level 1
    // can't do with fewer than 4 bones. Level 2 has no mesh and gets 0.
    EXPECT_THAT(std::span(model.m_LODBoneCounts).first(3), ElementsAre(4, 4, 0));
    EXPECT_EQ(model.GetAttachmentInfluenceBone(model.FindAttachment(CUtlStringToken("Eye")), 0), 2);
    // The model's single attachment is addressed as 1 here, not 0.
    EXPECT_EQ(model.GetAttachmentInfluenceBone(1, 1), CModel::kRootTransform);

    // Without the eye, finger and ring serve level 0 alone and move behind the hip, so level 1 can
    // stop after 2 bones.
    fine->m_attachments.clear();
    model = AssembleModel({.m_Meshes = {{fine, 1, 1}, {coarse, 1, 2}}});
    EXPECT_THAT(Names(model), ElementsAre("root", "hip", "finger", "ring"));
    EXPECT_THAT(std::span(model.m_LODBoneCounts).first(3), ElementsAre(4, 2, 0));

    auto constraint = std::make_unique<CPointConstraint>();
    // A bone moved by a constraint is wanted as widely as an attachment's, so the finger passes
    // the hip again; the ring, which nothing asks for, stays last.
    constraint->m_slaves.emplace_back().m_sName = "finger";
    constraint->m_targets.emplace_back().m_sName = "root";
    fine->m_constraints.push_back(std::move(constraint));
    model = AssembleModel({.m_Meshes = {{fine, 1, 1}, {coarse, 1, 2}}});
    EXPECT_THAT(Names(model), ElementsAre("root", "finger", "hip", "ring"));
    EXPECT_TRUE(model.m_Bones[1].m_nFlags & uint32_t(Flags::FLAG_PROCEDURAL));
}

TEST(ModelAssembly, TheFinestMeshPlacesABoneBelowItsFirstParent) {
    const auto coarse = MakeMesh({{"spine", "", {0, 0, 1}}, {"head", "spine", {0, 0, 3}}});
    const auto fine = MakeMesh({{"neck", "", {0, 0, 2}}, {"head", "neck", {0, 0, 4}}});
    const CModel model = AssembleModel({.m_Meshes = {{coarse, 1, 2}, {fine, 1, 1}}});
    const int head = model.FindBoneIndex("head");
    // The parent is from the mesh listed first, though the finer one says "neck".
    EXPECT_STREQ(model.GetBoneName(model.GetBoneParent(head)), "spine");
    // The place is from the finer mesh: the head is at 4, not 3, so its offset from the spine at 1
    // has to be worked out anew as 3.
    EXPECT_TRUE(Near(model.GetBindModelTransform({}, head).position, {0, 0, 4}));
}

TEST(ModelAssembly, PhysicsAndClothMarkTheirBones) {
    KPhysXAggregateData_t physics;
    for (const char* name : {"hip", "skirt", ""}) {
        physics.m_boneNames.push_back(name);
        physics.m_bonesHash.push_back(CUtlStringToken(name).m_nHashCode);
        physics.m_bindPose.emplace_back().SetColumn(3, {float(physics.m_bindPose.Count()), 0, 0});
    }
    // The hip is its own parent, which makes it a root, and the nameless bone has a parent that
    // doesn't exist. That bone is left out of the model.
    physics.m_boneParents = {0, 0, 900};
    physics.m_pFeModel = std::make_unique<PhysFeModelDesc_t>();
    physics.m_pFeModel->m_CtrlHash = {physics.m_bonesHash[0], physics.m_bonesHash[1]};
    // More nodes than the two names in m_CtrlHash, so marking bones has to stop at the names. The
    // first node is static: the hip is cloth but not procedural, while the skirt is moved by the
    // cloth.
    physics.m_pFeModel->m_nNodeCount = 5;
    physics.m_pFeModel->m_nStaticNodes = 1;

    const CModel model = AssembleModel({.m_pPhysics = &physics});
    ASSERT_THAT(Names(model), ElementsAre("hip", "skirt"));
    EXPECT_EQ(model.m_Bones[0].m_nFlags, uint32_t(Flags::FLAG_PHYSICS) | uint32_t(Flags::FLAG_CLOTH));
    EXPECT_TRUE(model.m_Bones[1].m_nFlags & uint32_t(Flags::FLAG_PROCEDURAL));
    EXPECT_TRUE(Near(model.GetBindLocalTransform(1).position, {1, 0, 0}));
}

TEST(ModelAssembly, WhatIsWrongInAMeshIsLoggedOrMended) {
    // Two bones hang on each other, and one on itself.
    const auto mesh = MakeMesh({{"a", "b", {1, 0, 0}}, {"b", "a", {2, 0, 0}}, {"c", "c", {3, 0, 0}}, {"", "", {}}});
    // The two sets are alike but for their names, yet the log expected below complains of the
    // second one only.
    for (const char* set : {"body", "head"}) {
        CHitBox& hitbox = mesh->m_hitboxsets.emplace(set, CHitBoxSet())->second.m_HitBoxes.emplace_back();
        hitbox.m_name = set;
        hitbox.m_sBoneName = "c";
    }
    LogCapture log;
    const CModel model = AssembleModel({.m_Meshes = {{mesh}, {}}});
    EXPECT_EQ(log.text,
              "unable to load mesh \"\"\n"
              "Hitbox indexing is incorrect for set head, hitbox head. Hitboxes will not be setup properly.\n");
    // Holds for roots too, with -1, and shows that both circles were cut.
    for (int i = 0; i < model.GetNumBones(); ++i) EXPECT_LT(model.m_Bones[i].m_nParent, i);
    // Cutting a circle must not move a bone: a, b and c are still at 1, 2 and 3.
    for (const char* name : {"a", "b", "c"})
        EXPECT_TRUE(
            Near(model.GetBindModelTransform({}, model.FindBoneIndex(name)).position, {float(name[0] - 'a' + 1), 0, 0}))
            << name;
    // Four bones, the nameless one included, and a slot for each of the two hitboxes.
    EXPECT_EQ(model.m_Meshes[0].m_Remap.Count(), 6);
}

TEST(ModelAssembly, FlexControllersAreHeldOnce) {
    CMorphSetData* morphs = new CMorphSetData;
    // The resource holds a plain pointer, so this keeps the morphs alive until the test ends.
    const CSmartPtr<CMorphSetData> owner(morphs);
    ResourceBinding_t resource{.data = morphs};
    for (const char* name : {"smile", "frown"}) morphs->m_FlexControllers.emplace_back().m_szName = name;
    const auto first = MakeMesh({}), second = MakeMesh({{"head", "", {}}});
    first->m_morphSet = &resource;
    second->m_morphSet = &resource;
    const CModel model = AssembleModel({.m_Meshes = {{first}, {second}}});
    // Both meshes use the same two controllers, so there are 2 and not 4.
    EXPECT_EQ(model.m_Morphs.Count(), 2);
    // First the head's bone, 0, then the controllers, 0 and 1, which are counted apart from bones.
    EXPECT_THAT(model.m_Meshes[1].m_Remap, ElementsAre(0, 0, 1));
}
