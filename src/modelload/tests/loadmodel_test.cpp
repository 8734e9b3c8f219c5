#include "animgraph/bonesetup.h"
#include "modeldata/modelstate.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/tests/testdocument.h"
#include "modelimport/modelimport.h"
#include "modelload/loadedmodel.h"
#include "modelload/meshparts.h"

namespace {

const std::string kBones = R"(version 1
nodes
0 "hip" -1
1 "arm" 0
end
skeleton
time 0
0 1 0 0 0 0 0
1 0 0 5 0 0 0
)";
const std::string kTriangle = kBones + R"(end
triangles
materials/wood.kmat
1 0 0 0 0 0 1 0 0
1 10 0 0 0 0 1 1 0
1 10 20 0 0 0 1 1 1
end
)";
// The arm moves up by 4 within two frames.
const std::string kWave = kBones + R"(time 1
1 0 0 7 0 0 0
time 2
1 0 0 9 0 0 0
end
)";

using LoadModelTest = ModelDocTest;

} // namespace

TEST_F(LoadModelTest, ADocumentBecomesAModelWithMeshesBonesAndMaterials) {
    const TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle}};
    CModelDoc document;
    CUtlString error;
    ASSERT_TRUE(document.LoadFromText(ModelText(R"(
        { _class = "RenderMeshList" children = [
            { _class = "RenderMeshFile" name = "body" filename = "models/triangle.smd" import_scale = 2.0 },
            { _class = "RenderMeshFile" name = "hidden" filename = "models/none.smd" disabled = true } ] },
        { _class = "Skeleton" children = [ { _class = "Bone" name = "hip" origin = [ 2.0, 0.0, 0.0 ] children = [
            { _class = "DefineBone" name = "tail" parent_bone = "arm" origin = [ 0.0, 3.0, 0.0 ] } ] } ] },
        { _class = "MaterialGroupList" children = [ { _class = "MaterialGroup" name = "winter"
            remaps = [ { from = "materials/wood.kmat" to = "materials/snow.kmat" } ] } ] })"),
                                      &error))
        << error;
    document.ClearModified();
    const std::string before = SaveModelText(document);

    CModelDocErrorList errors;
    const auto loaded = LoadModel(document, "models/triangle.kmdl", GetMeshFileLoader(), errors);
    ASSERT_TRUE(loaded) << errors.m_Errors[0].m_Text;
    EXPECT_EQ(SaveModelText(document), before);
    EXPECT_FALSE(document.IsModified());
    EXPECT_EQ(loaded->m_Dependencies, CUtlVector<CUtlString>{"models/triangle.smd"});

    const CModel& model = loaded->m_Model;
    ASSERT_EQ(model.m_Meshes.Count(), 1);
    ASSERT_EQ(loaded->m_Meshes.Count(), 1);
    EXPECT_EQ(loaded->m_Meshes[0]->m_Faces.Count(), 1);
    EXPECT_STREQ(model.GetRenderMeshName(0), "body");
    EXPECT_EQ(model.GetRenderMesh(0)->GetBounds().m_vMaxBounds, Vector(20, 40, 0));

    EXPECT_EQ(model.GetNumBones(), 3);
    const auto getPlace = [&](const char* bone) {
        return model.GetBindModelTransform({}, model.FindBoneIndex(bone)).position;
    };
    EXPECT_EQ(getPlace("arm"), Vector(2, 0, 10));
    EXPECT_EQ(getPlace("tail"), Vector(2, 3, 10));

    ASSERT_EQ(model.m_MaterialGroups.Count(), 2);
    EXPECT_STREQ(model.m_MaterialGroups[0].m_materials[0].GetName(), "materials/wood.kmat");
    EXPECT_STREQ(model.m_MaterialGroups[1].m_materials[0].GetName(), "materials/snow.kmat");
}

TEST_F(LoadModelTest, AMeshFileThatIsMissingIsAnError) {
    const TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle}};
    CModelDoc document;
    ASSERT_TRUE(document.LoadFromText(ModelText(R"({ _class = "RenderMeshList" children = [
        { _class = "RenderMeshFile" name = "body" filename = "models/none.smd" } ] })")));
    CModelDocErrorList errors;
    EXPECT_FALSE(LoadModel(document, "models/triangle.kmdl", GetMeshFileLoader(), errors));
    ASSERT_EQ(errors.m_Errors.Count(), 1);
    EXPECT_NE(errors.m_Errors[0].m_Text.find("models/none.smd"), CUtlString::npos);
}

TEST_F(LoadModelTest, AnimationsOfFilesBecomeSequences) {
    const TestWorkspace workspace{{"content/village/models/wave.smd", kWave}};
    CModelDoc document;
    CUtlString error;
    ASSERT_TRUE(document.LoadFromText(ModelText(R"(
        { _class = "Skeleton" children = [ { _class = "Bone" name = "hip" children = [
            { _class = "Bone" name = "arm" origin = [ 0.0, 0.0, 5.0 ] children = [
                { _class = "Bone" name = "hand" origin = [ 0.0, 3.0, 0.0 ] } ] } ] } ] },
        { _class = "AnimationList" children = [
            { _class = "AnimFileReverse" name = "lower" source_filename = "models/wave.smd" hidden = true },
            { _class = "AnimFile" name = "none" source_filename = "models/none.smd" disabled = true },
            { _class = "AnimFile" name = "wave" source_filename = "models/wave.smd" looping = true framerate = 10.0
                fade_in_time = 0.5 activity_name = "ACT_WAVE" activity_weight = 3 children = [
                { _class = "ActivityModifier" activity_name = "happy" },
                { _class = "AnimEvent" event_class = "AE_SOUND" event_frame = 1 event_keys = { name = "hello" } } ] },
            { _class = "AnimOrder" anim_order = [ "gone", "WAVE" ] } ] })"),
                                      &error))
        << error;
    CModelDocErrorList errors;
    const auto loaded = LoadModel(document, "models/waving.kmdl", GetMeshFileLoader(), errors);
    ASSERT_TRUE(loaded) << errors.m_Errors[0].m_Text;
    const CModel& model = loaded->m_Model;
    ASSERT_EQ(model.m_Sequences.Count(), 2);

    const ISequence& wave = model.GetSequence(0);
    EXPECT_STREQ(wave.GetName(), "wave");
    EXPECT_EQ(wave.GetFrameCount(), 3);
    EXPECT_FLOAT_EQ(wave.GetDuration(), 0.2f);
    EXPECT_EQ(wave.GetFadeInTime(), 0.5f);
    EXPECT_TRUE(wave.IsLooping());
    ASSERT_EQ(wave.GetActivities().size(), 2);
    EXPECT_EQ(wave.GetActivities()[0].m_sName, "ACT_WAVE");
    EXPECT_EQ(wave.GetActivities()[0].m_flWeight, 3);
    EXPECT_EQ(wave.GetActivities()[1].m_sName, "happy");
    ASSERT_EQ(wave.GetEvents().size(), 1);
    EXPECT_EQ(wave.GetEvents()[0].m_sName, "AE_SOUND");
    EXPECT_EQ(wave.GetEvents()[0].m_flCycle, 0.5f);
    EXPECT_STREQ(wave.GetEvents()[0].m_data.GetMemberString("name"), "hello");
    EXPECT_TRUE(model.GetSequence(1).IsHiddenFromPreview());

    std::vector<CTransform> pose(model.GetNumBones());
    const auto getHeight = [&](int sequence, float cycle, const char* bone) {
        SampleSequence(model, sequence, cycle, pose, {});
        return pose[model.FindBoneIndex(bone)].position.z;
    };
    EXPECT_NEAR(getHeight(0, 0.25f, "arm"), 6, 0.01f);
    EXPECT_NEAR(getHeight(0, 1, "arm"), 9, 0.01f);
    EXPECT_NEAR(getHeight(1, 0, "arm"), 9, 0.01f);
    EXPECT_EQ(pose[model.FindBoneIndex("hand")].position, Vector(0, 3, 0)); // the file doesn't have it
}

TEST_F(LoadModelTest, AModelHasWhatHangsOnItsBones) {
    const TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle}};
    CModelDoc document;
    ASSERT_TRUE(document.LoadFromText(ModelText(R"(
        { _class = "RenderMeshFile" name = "body" filename = "models/triangle.smd" },
        { _class = "Attachment" name = "grip" parent_bone = "hip" relative_origin = [ 8.0, 0.0, 0.0 ] children = [
            { _class = "AttachmentInfluence" parent_bone = "arm" weight = 3.0 } ] },
        { _class = "Attachment" name = "origin" relative_angles = [ 0.0, 90.0, 0.0 ] weight = 0.0 },
        { _class = "HitboxSet" name = "shots" children = [
            { _class = "HitboxCapsule" name = "upper" parent_bone = "arm" radius = 3.0 point1 = [ 0.0, 0.0, 7.0 ] },
            { _class = "Hitbox" parent_bone = "hip" group_id = 4 } ] },
        { _class = "HitboxSet" name = "all" children = [
            { _class = "HitboxSphere" parent_bone = "arm" center = [ 1.0, 2.0, 3.0 ] } ] })")));
    CModelDocErrorList errors;
    const auto loaded = LoadModel(document, "models/triangle.kmdl", GetMeshFileLoader(), errors);
    ASSERT_TRUE(loaded) << errors.m_Errors[0].m_Text;
    const CModel& model = loaded->m_Model;

    std::vector<CTransform> bones(model.GetNumBones());
    for (int i = 0; i < model.GetNumBones(); ++i) bones[i] = model.GetBindModelTransform({}, i);
    const auto getPlace = [&](const char* name) {
        return model.ComputeAttachmentTransform(
            model.FindAttachment(CUtlStringToken(name)), bones, {{0, 0, 100}, 1, {}});
    };
    EXPECT_EQ(getPlace("grip").position, Vector(3, 0, 3.75f)); // a quarter of (9, 0, 0), the rest of (1, 0, 5)
    EXPECT_EQ(getPlace("origin").position, Vector(0, 0, 100));
    EXPECT_NEAR(QuaternionAngles(getPlace("origin").orientation).y, 90, 0.01f);

    const CMeshHitBoxSets& sets = model.GetRenderMesh(0)->m_hitboxsets;
    ASSERT_EQ(sets.size(), 2);
    const CHitBoxSet& shots = sets.find("shots")->second;
    ASSERT_EQ(shots.m_HitBoxes.Count(), 2);
    EXPECT_EQ(shots.m_HitBoxes[0].m_nShapeType, HITBOX_CAPSULE);
    EXPECT_EQ(shots.m_HitBoxes[0].m_vMaxBounds, Vector(0, 0, 7));
    EXPECT_EQ(shots.m_HitBoxes[0].m_flShapeRadius, 3);
    EXPECT_EQ(shots.m_HitBoxes[1].m_nShapeType, HITBOX_BOX);
    EXPECT_EQ(shots.m_HitBoxes[1].m_nGroupId, 4);
    const CHitBox& sphere = sets.find("all")->second.m_HitBoxes[0];
    EXPECT_EQ(sphere.m_nShapeType, HITBOX_SPHERE);
    EXPECT_EQ(sphere.m_nHitBoxIndex, 2);
    EXPECT_EQ(model.m_Meshes[0].m_Remap.back(), model.FindBoneIndex("arm"));
}

TEST_F(LoadModelTest, BodyGroupsLevelsOfDetailAndConfigurationsChooseMeshes) {
    const TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle}};
    std::string meshes;
    for (const char* name : {"body", "hat", "cap", "coarse"})
        meshes += CUtlString::CreateFormatted(
            R"({ _class = "RenderMeshFile" name = "%s" filename = "models/triangle.smd" }, )", name);
    CModelDoc document;
    ASSERT_TRUE(document.LoadFromText(ModelText(meshes + R"(
        { _class = "BodyGroup" name = "head" hidden_in_tools = true children = [
            { _class = "BodyGroupChoice" meshes = [ "HAT" ] }, { _class = "BodyGroupChoice" meshes = [ "cap" ] },
            { _class = "BodyGroupChoice" } ] },
        { _class = "LODGroupList" children = [
            { _class = "LODGroup" meshes = [ "body" ] },
            { _class = "LODGroupAll" meshes = [ "hat" ] },
            { _class = "LODGroup" meshes = [ "coarse" ] switch_threshold = 30.0 } ] },
        { _class = "ModelDataList" children = [
            { _class = "Bounds Hull" mins = [ -5.0, -6.0, 0.0 ] maxs = [ 5.0, 6.0, 7.0 ] },
            { _class = "ModelDataFlags" no_forced_fade = true } ] },
        { _class = "SpawnConfig" hide_rendercolor_in_tools = true children = [ { _class = "ConfigReference"
            config_reference = "capped" } ] },
        { _class = "DynamicConfigList" children = [
            { _class = "DynamicConfig" name = "capped" children = [ { _class = "ConfigSetBodygroup" } ] },
            { _class = "EditorDynamicConfig" name = "hidden" children = [ { _class = "ConfigSetBodygroup" } ] } ] })")));
    CModelDocErrorList errors;
    const auto loaded = LoadModel(document, "models/triangle.kmdl", GetMeshFileLoader(), errors);
    ASSERT_TRUE(loaded) << errors.m_Errors[0].m_Text;
    const CModel& model = loaded->m_Model;

    const auto getShown = [&](const BodyGroupChoices_t& choices, int level) {
        std::string names;
        for (const CModel::Mesh_t& mesh : model.m_Meshes)
            if (mesh.m_nGroupMask & ComputeMeshGroupMask(&model, choices) && mesh.m_nLODMask >> level & 1)
                names += mesh.m_pMesh->m_Name + " ";
        return names;
    };
    EXPECT_EQ(getShown({}, 0), "body hat ");
    EXPECT_EQ(getShown({{"head", 1}}, 0), "body cap ");
    EXPECT_EQ(getShown({{"head", 2}}, 0), "body ");
    EXPECT_EQ(getShown({}, 1), "hat coarse ");
    EXPECT_EQ(model.GetMaxLODLevel(), 1);
    EXPECT_EQ(loaded->m_Data.m_lodGroupSwitchDistances, (CUtlVector<float>{0, 30}));
    EXPECT_EQ(loaded->m_Data.m_BodyGroupsHiddenInTools, CUtlVector<CUtlString>{"head"});

    ASSERT_TRUE(loaded->m_Data.m_pModelConfigList);
    const CModelConfigList& configs = *loaded->m_Data.m_pModelConfigList;
    EXPECT_TRUE(configs.m_bHideRenderColorInTools);
    ASSERT_EQ(configs.m_Configs.Count(), 2);
    for (const auto& config : configs.m_Configs) {
        EXPECT_TRUE(config->m_bTopLevel);
        EXPECT_EQ(config->m_Elements.Count(), 1);
    }

    const PermModelInfo_t& info = loaded->m_Data.m_modelInfo;
    EXPECT_EQ(info.m_vHullMax, Vector(5, 6, 7));
    EXPECT_EQ(info.m_vViewMax, Vector(10, 20, 0));
    EXPECT_TRUE(info.m_nFlags & uint32_t(PermModelInfo_t_FlagEnum::FLAG_NO_FORCED_FADE));
    EXPECT_FALSE(info.m_nFlags & uint32_t(PermModelInfo_t_FlagEnum::FLAG_DO_NOT_CAST_SHADOWS));
}

TEST_F(LoadModelTest, MarkupChangesTheFramesOfAnimations) {
    // The hip goes 8 units along X and up by 1, and turns left.
    const TestWorkspace workspace{{"content/village/models/walk.smd", kBones + R"(time 1
0 5 0 0.5 0 0 0.785398
time 2
0 9 0 1 0 0 1.570796
end
)"}};
    CModelDoc document;
    ASSERT_TRUE(document.LoadFromText(ModelText(R"(
        { _class = "Skeleton" children = [ { _class = "Bone" name = "hip" children = [
            { _class = "Bone" name = "arm" origin = [ 0.0, 0.0, 5.0 ] } ] } ] },
        { _class = "AnimationList" children = [
            { _class = "AnimFile" name = "walk" source_filename = "models/walk.smd" framerate = 2.0 children = [
                { _class = "ExtractMotion" extract_rz = true },
                { _class = "AnimOffset" rotation_xyz = [ 0.0, 0.0, 90.0 ] } ] },
            { _class = "AnimFile" name = "delta" source_filename = "models/walk.smd" children = [
                { _class = "AnimSubtract" anim_name = "walk" frame = 1 } ] },
            { _class = "AnimFile" name = "aligned" source_filename = "models/walk.smd" children = [
                { _class = "AnimAlign" } ] },
            { _class = "EmptyAnim" name = "layers" } ] })")));
    CModelDocErrorList errors;
    const auto loaded = LoadModel(document, "models/walking.kmdl", GetMeshFileLoader(), errors);
    ASSERT_TRUE(loaded) << errors.m_Errors[0].m_Text;
    ASSERT_EQ(errors.m_Warnings.Count(), 2);
    EXPECT_EQ(errors.m_Warnings[0].m_Text, "EmptyAnim \"layers\" doesn't become part of loaded models yet");
    EXPECT_EQ(errors.m_Warnings[1].m_Text, "AnimAlign doesn't change loaded animations yet");

    const CModel& model = loaded->m_Model;
    std::vector<CTransform> pose(model.GetNumBones());
    const auto getHip = [&](int sequence, float cycle) {
        SampleSequence(model, sequence, cycle, pose, {});
        return pose[model.FindBoneIndex("hip")];
    };
    const auto expectNear = [](const Vector& a, const Vector& b) { EXPECT_LT((a - b).Length(), 0.01f) << a.x << a.y; };
    for (const float cycle : {0.0f, 0.5f, 1.0f}) {
        SCOPED_TRACE(cycle);
        const CTransform hip = getHip(0, cycle);
        expectNear(hip.position, {0, 1, cycle}); // the motion upwards stays
        EXPECT_NEAR(QuaternionAngles(hip.orientation).y, 90, 0.1f);
        // With the motion, the hip is where the offset has put it.
        const PositionAndYaw_t moved = model.GetSequence(0).GetMovement(0, cycle);
        expectNear(moved.TransformPoint(hip.position), {0, 1 + 8 * cycle, cycle});
        EXPECT_NEAR(moved.yaw, 90 * cycle, 0.1f);
    }
    expectNear(getHip(1, 0).position, {-4, 0, -0.5f});
    expectNear(getHip(1, 0.5f).position, {0, 0, 0});
}

TEST_F(LoadModelTest, GraphsFindTheSettingsOfAModel) {
    const TestWorkspace workspace{{"content/village/models/wave.smd", kWave}};
    CModelDoc document;
    ASSERT_TRUE(document.LoadFromText(ModelText(R"(
        { _class = "Skeleton" children = [ { _class = "Bone" name = "hip" children = [
            { _class = "Bone" name = "arm" origin = [ 0.0, 0.0, 5.0 ] } ] } ] },
        { _class = "AnimationList" children = [
            { _class = "AnimFrame" name = "raised" src_anim_name = "wave" frame_type = "LastFrame" },
            { _class = "AnimFile" name = "wave" source_filename = "models/wave.smd" } ] },
        { _class = "WeightListList" children = [
            { _class = "WeightList" name = "upper" default_weight = 0.0 weights = [ { bone = "ARM" weight = 0.5 } ] } ] },
        { _class = "GameDataList" children = [
            { _class = "MovementSettings" movementsettings = { runspeed = 200 } },
            { _class = "Feet" children = [
                { _class = "Foot" name = "left" anklebone = "hip" balloffset = [ 0.0, 10.0, 0.0 ] } ] } ] })")));
    CModelDocErrorList errors;
    const auto loaded = LoadModel(document, "models/waving.kmdl", GetMeshFileLoader(), errors);
    ASSERT_TRUE(loaded) << errors.m_Errors[0].m_Text;
    const CModel& model = loaded->m_Model;
    EXPECT_EQ(model.GetMovementSettings().m_flRunSpeed, 200);
    EXPECT_NE(loaded->m_Data.m_modelInfo.m_keyValueText.find("MovementSettings"), CUtlString::npos);
    ASSERT_EQ(model.GetFootCount(), 1);

    const CModelAnimationData::WeightList_t* upper = model.GetBoneMask(model.FindBoneMaskIndex("upper"));
    ASSERT_TRUE(upper);
    EXPECT_EQ(upper->GetBoneWeight(model.FindBoneIndex("arm")), 0.5f);
    EXPECT_EQ(upper->GetBoneWeight(model.FindBoneIndex("hip")), 0);

    const int raised = model.LookupSequence("raised");
    ASSERT_GE(raised, 0);
    EXPECT_EQ(model.GetSequence(raised).GetFrameCount(), 1);
    std::vector<CTransform> pose(model.GetNumBones());
    SampleSequence(model, raised, 0, pose, {});
    EXPECT_NEAR(pose[model.FindBoneIndex("arm")].position.z, 9, 0.01f);
}
