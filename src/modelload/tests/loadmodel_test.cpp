/*
 * Checks what LoadModel makes of model documents written as text: the meshes, bones, materials,
 * animations and settings of the finished model, and the errors and warnings gathered on the way.
 * A test usually puts source files into a TestWorkspace, parses a CModelDoc with LoadFromText and
 * hands it to LoadModel together with an empty CModelDocErrorList; some leave these steps to
 * LoadTestModel. Files lie under content/village, while documents name them without that prefix.
 * Errors and failure are separate things: a model can come back although m_Errors has entries, so
 * the result is tested before it is used and the lists are looked at on their own.
 */
#include "modelload/meshparts.h"

#include "animgraph/bonesetup/bonesetup.h"
#include "meshprocessing/meshtransform.h"
#include "modeldata/modelstate.h"
#include "morv0/files.h"
#include "testmodel.h"

using LoadModelTest = ModelDocTest;

// One document takes the whole path at once: a scaled mesh file, a disabled one, bones from the
// file as well as from the Skeleton, and a skin. The disabled mesh names a file that isn't in the
// workspace, so the node has to be skipped before anybody looks for its file.
TEST_F(LoadModelTest, ADocumentBecomesAModelWithMeshesBonesAndMaterials) {
    const TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle}};
    CModelDoc document;
    CUtlString error;
    // The tail is written inside the hip but names arm as its parent_bone, and no node defines
    // arm: that bone comes from the mesh file. Bones of the document therefore have to be joined
    // with those of the files before the tail can find its place.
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
    // Clearing the mark and keeping the saved text gives a starting point to compare with.
    // LoadModel may only read the document, so the text and the mark must be the same afterwards;
    // otherwise just showing a model would leave its document with changes to save.
    document.ClearModified();
    const std::string before = SaveModelText(document);

    CModelDocErrorList errors;
    const auto loaded = LoadModel(document, "models/triangle.kmdl", GetMeshFileLoader(), errors);
    ASSERT_TRUE(loaded) << errors.m_Errors[0].m_Text;
    EXPECT_EQ(SaveModelText(document), before);
    EXPECT_FALSE(document.IsModified());
    // The list has the enabled file alone. A file of a disabled node isn't a dependency, and the
    // path is given as the document writes it, without the content folder.
    EXPECT_EQ(loaded->m_Dependencies, CUtlVector<CUtlString>{"models/triangle.smd"});

    const CModel& model = loaded->m_Model;
    // These counts are asserted and not just expected because the lines below index the lists,
    // which must not happen when they are empty.
    ASSERT_EQ(model.m_Meshes.Count(), 1);
    ASSERT_EQ(loaded->m_Meshes.Count(), 1);
    EXPECT_EQ(loaded->m_Meshes[0]->m_Faces.Count(), 1);
    EXPECT_STREQ(model.GetRenderMeshName(0), "body");
    // Without a scale this triangle reaches to (10, 20, 0), as the view bounds in a later test
    // show. With import_scale 2 that becomes (20, 40, 0).
    EXPECT_EQ(model.GetRenderMesh(0)->GetBounds().m_vMaxBounds, Vector(20, 40, 0));

    // Three bones: the hip, which both the file and the Skeleton have and which must be merged
    // into one, the arm from the file, and the tail from the document.
    EXPECT_EQ(model.GetNumBones(), 3);
    const auto getPlace = [&](const char* bone) {
        return model.GetBindModelTransform({}, model.FindBoneIndex(bone)).position;
    };
    // The scale applies to bones as well as to vertices: the arm stands at (1, 0, 5) in the file
    // and so at (2, 0, 10) in the model.
    EXPECT_EQ(getPlace("arm"), Vector(2, 0, 10));
    // Arm (2, 0, 10) plus the tail's own (0, 3, 0). Had the tail followed the node it is nested
    // in, the hip at (2, 0, 0), its height would be 0.
    EXPECT_EQ(getPlace("tail"), Vector(2, 3, 10));

    // Group 0 is what the model shows by default and exists without a node of its own; the skin
    // winter follows as group 1. The same slot in both groups belongs to the same material of the
    // mesh, so slot 0 goes from wood to snow.
    ASSERT_EQ(model.m_MaterialGroups.Count(), 2);
    EXPECT_STREQ(model.m_MaterialGroups[0].m_materials[0].GetName(), "materials/wood.kmat");
    EXPECT_STREQ(model.m_MaterialGroups[1].m_materials[0].GetName(), "materials/snow.kmat");
}

// A primitive's origin is relative to its parent bone: hip (100, 0, 0) plus (0, 20, 0) puts the
// centre at (100, 20, 0). The box reaches 5 to each side when no size is given, which makes the
// lowest corner (95, 15, -5). No workspace is needed, since no node names a file.
TEST_F(LoadModelTest, PrimitivesStandWhereTheirBoneIs) {
    CModelDoc document;
    ASSERT_TRUE(document.LoadFromText(ModelText(R"(
        { _class = "RenderMeshList" children = [
            { _class = "RenderPrimitiveBox" name = "crate" parent_bone = "hip" origin = [ 0.0, 20.0, 0.0 ] } ] },
        { _class = "Skeleton" children = [ { _class = "Bone" name = "hip" origin = [ 100.0, 0.0, 0.0 ] } ] })")));
    CModelDocErrorList errors;
    const auto loaded = LoadModel(document, "models/crate.kmdl", GetMeshFileLoader(), errors);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->m_Model.GetRenderMesh(0)->GetBounds().m_vMinBounds, Vector(95, 15, -5));
    // The mesh kept beside the model has to be moved to the bone too, or the two would disagree
    // about where the crate is.
    EXPECT_EQ(ComputePositionBounds(*loaded->m_Meshes[0]).mins, Vector(95, 15, -5));
}

// The file in the workspace isn't the one the document asks for, so the only mesh has no source
// and no model comes back. The message must contain the path, as that is what somebody needs to
// find the node. Compare the next test, where a missing animation file leaves the model usable.
TEST_F(LoadModelTest, AMeshFileThatIsMissingIsAnError) {
    const TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle}};
    CModelDoc document;
    ASSERT_TRUE(document.LoadFromText(ModelText(R"({ _class = "RenderMeshList" children = [
        { _class = "RenderMeshFile" name = "body" filename = "models/none.smd" } ] })")));
    CModelDocErrorList errors;
    EXPECT_FALSE(LoadModel(document, "models/triangle.kmdl", GetMeshFileLoader(), errors));
    EXPECT_NE(errors.m_Errors.back().m_Text.find("models/none.smd"), CUtlString::npos);
}

// What somebody has just added isn't filled in yet.
TEST_F(LoadModelTest, ANodeThatCantDoItsWorkHidesNothingElse) {
    // The second file is the first with its bone arm called wing. Both bones are thus animated,
    // which makes renaming arm to wing a clash in the third case.
    const TestWorkspace workspace{{"content/village/models/wave.smd", kWave},
                                  {"content/village/models/wing.smd", ReplaceText(kWave, "arm", "wing", true)}};
    // Builds a list with both animations and room for one more node: below goes inside the
    // animation wave, beside goes after the animation wing. Text for beside has to begin with a
    // comma, because the list's last entry comes right before it.
    const auto animations = [](const char* below, const char* beside = "") {
        return CUtlString::CreateFormatted(R"({ _class = "AnimationList" children = [
            { _class = "AnimFile" name = "wave" source_filename = "models/wave.smd" children = [ %s ] },
            { _class = "AnimFile" name = "wing" source_filename = "models/wing.smd" } %s ] })",
                                           below,
                                           beside);
    };
    // Each case adds one node that can't work and gives the whole text of the one error it must
    // cause. The first two nodes are left empty, so the names in their messages are empty as well.
    // The last case adds its node after the animation list and not inside it, hence the comma at
    // its start.
    const std::pair<std::string, const char*> cases[] = {
        {animations(R"({ _class = "AnimSubtract" })"), "There is no animation \"\" for AnimSubtract"},
        {animations(R"({ _class = "AnimForceBonePosition" })"), "There is no bone \"\" for AnimForceBonePosition"},
        {animations("", R"(, { _class = "AnimRenameBone" bone = "arm" new_name = "wing" })"),
         "Cannot rename bone from 'arm' to 'wing', because animation for the new bone name already exists"},
        {animations("", R"(, { _class = "AnimFile" name = "gone" source_filename = "models/gone.smd" })"),
         "models/gone.smd can't be imported: there is no such file"},
        {animations("") + R"(, { _class = "SpawnConfig" children = [ { _class = "ConfigReference"
            config_reference = "gone" } ] })",
         "Bad config reference 'gone'"},
    };
    for (const auto& [nodes, message] : cases) {
        CModelDoc document;
        ASSERT_TRUE(document.LoadFromText(ModelText(kSkeleton + nodes)));
        CModelDocErrorList errors;
        const auto loaded = LoadModel(document, "models/test.kmdl", GetMeshFileLoader(), errors);
        // An error in a node must not cost the rest: there still is a model, and wave still has
        // its three frames.
        ASSERT_TRUE(loaded) << message;
        EXPECT_EQ(loaded->m_Model.GetSequence(loaded->m_Model.LookupSequence("wave")).GetFrameCount(), 3);
        // Exactly one error, so a node that fails must not bring on others, such as complaints
        // about the animation it belongs to. The assertion also guards the index in the next line.
        ASSERT_EQ(errors.m_Errors.Count(), 1) << message;
        EXPECT_EQ(errors.m_Errors[0].m_Text, message);
    }
}

// Goes through the registered node types and adds one node of each ordinary type with nothing
// filled in but a name. Types added later are covered without a change here. Errors are allowed,
// since an empty node often can't do anything; what counts is that a model comes back and that
// wave is still in it.
TEST_F(LoadModelTest, ANodeThatWasJustAddedHidesNothingElse) {
    const TestWorkspace workspace{{"content/village/models/wave.smd", kWave}};
    for (const ModelDocNodeTypeInfo_t* type : GetModelDocNodeTypes()) {
        if (type->kind != MODELDOC_ORDINARY) continue;
        CModelDoc document;
        ASSERT_TRUE(document.LoadFromText(ModelText(kSkeleton + R"({ _class = "AnimationList" children = [
            { _class = "AnimFile" name = "wave" source_filename = "models/wave.smd" } ] })")));
        CModelDocNode* const animation = document.FindNodeByName(NAMES_ANIM, "wave");
        // Markup nodes belong to an animation, so they are created below wave. For other types a
        // null parent leaves it to the document where the node goes.
        const bool isMarkup = type->IsA(CUtlStringToken("AnimMarkupBase"));
        ASSERT_TRUE(document.CreateNode(type->GetClassID(), "new", isMarkup ? animation : nullptr));
        CModelDocErrorList errors;
        const auto loaded = LoadModel(document, "models/test.kmdl", GetMeshFileLoader(), errors);
        // The pointer is tested first, so LookupSequence isn't reached without a model; a negative
        // result means that the sequence isn't there. The last error is printed only if the check
        // fails, and only if there is one.
        EXPECT_TRUE(loaded && loaded->m_Model.LookupSequence("wave") >= 0)
            << type->name << ": " << (errors.HasErrors() ? errors.m_Errors.back().m_Text.c_str() : "");
    }
}

TEST_F(LoadModelTest, WhatWasPutAsideIsNoPartOfTheModel) {
    // Each node in here would be seen by one of the checks below if it got into the model: the box
    // as a second mesh, the sphere as a physics part, the bone in the bone count and the bounds in
    // the size of the view. The folder in between makes sure that the search for such nodes knows
    // about deeper levels too.
    const std::string aside = R"({ _class = "ScratchArea" children = [ { _class = "Folder" children = [
        { _class = "RenderPrimitiveBox" name = "old" }, { _class = "PhysicsShapeSphere" }, { _class = "Bone" name = "arm" },
        { _class = "Bounds View" mins = [ -999.0, -999.0, -999.0 ] maxs = [ 999.0, 999.0, 999.0 ] } ] } ] })";
    const std::string crate =
        R"({ _class = "RenderMeshList" children = [ { _class = "RenderPrimitiveBox" name = "crate" } ] })";
    // The file has a scratch area of its own, so the cases with a prefab also test that what was
    // put aside in the other document stays out.
    const TestWorkspace workspace{{"content/village/models/crate.kmdl", ModelText(crate + ", " + aside)}};
    const std::string prefab = R"({ _class = "Prefab" target_file = "models/crate.kmdl" })";
    // The cases are the nodes themselves, a prefab in a mesh list, a prefab in a prefab list, a
    // scratch node that shares its name with the prefab's mesh, and one prefab used twice, once
    // put aside and once not. The last must give one mesh and not two or none: what counts is
    // where the prefab stands, not which file it names.
    for (const std::string& nodes : {crate + ", " + aside,
                                     R"({ _class = "RenderMeshList" children = [ )" + prefab + " ] }",
                                     R"({ _class = "PrefabList" children = [ )" + prefab + " ] }",
                                     // Also when it has the name of what is part of the model.
                                     ReplaceText(aside, "\"old\"", "\"crate\"", true) +
                                         R"(, { _class = "PrefabList" children = [ )" + prefab + " ] }",
                                     R"({ _class = "ScratchArea" children = [ )" + prefab +
                                         R"( ] }, { _class = "RenderMeshList" children = [ )" + prefab + " ] }"}) {
        const auto loaded = LoadTestModel(nodes);
        ASSERT_TRUE(loaded) << nodes;
        EXPECT_EQ(loaded->m_Meshes.Count(), 1) << nodes;
        EXPECT_EQ(loaded->m_Physics.m_parts.Count(), 0) << nodes;
        EXPECT_EQ(loaded->m_Model.GetNumBones(), 0) << nodes;
        // The bounds put aside reach to 999. A smaller value shows that the view was computed from
        // the crate or left at its default.
        EXPECT_LT(loaded->m_Data.m_modelInfo.m_vViewMax.x, 999) << nodes;
    }
}

TEST_F(LoadModelTest, BreakPiecesAreNoPartOfTheModel) {
    // The model itself has one mesh, one physics shape and a health of 100, besides a break piece
    // with a place for nodes. The piece gets nodes of the same kinds, so that any mix-up changes a
    // count or a value.
    const std::string crate = R"(
        { _class = "RenderMeshList" children = [ { _class = "RenderPrimitiveBox" name = "crate" } ] },
        { _class = "PhysicsShapeBox" },
        { _class = "GenericGameData" game_class = "prop_data" game_keys = { health = 100 } },
        { _class = "BreakPieceList" children = [ { _class = "BreakPieceEmbedded" name = "splinter" children = [ %s ] } ] })";
    // What a piece may hold without having anything to show: a shape on a bone, game data that
    // contradicts the model's and a further piece. The box grain belongs to the inner piece dust
    // and doesn't count as something to render for splinter.
    const std::string content = R"(
        { _class = "PhysicsShapeSphere" parent_bone = "hip" },
        { _class = "GenericGameData" game_class = "prop_data" game_keys = { health = 1 } },
        { _class = "BreakPieceEmbedded" name = "dust" children = [ { _class = "RenderPrimitiveBox" name = "grain" } ] })";
    const std::string file = R"(, { _class = "RenderMeshFile" name = "wood" filename = "models/triangle.smd" })";
    // ReplaceText puts the nodes where the %s stands, so this text isn't used as a format and may
    // hold any characters.
    const auto withPiece = [&](const std::string& nodes) { return ReplaceText(crate, "%s", nodes, true); };
    const TestWorkspace workspace{
        {"content/village/models/triangle.smd", kTriangle},
        {"content/village/models/piece.kmdl", ModelText(withPiece(content + file))},
    };
    const char* const none = "No render nodes for embedded break piece";
    // The first three cases make a piece, from a primitive with a file, from a file alone and
    // through a prefab. The fourth has nothing to render and the fifth names a mesh file that
    // isn't there. In those two the piece is dropped with one warning, and the model loads all the
    // same.
    const struct {
        std::string nodes;
        const char* warning; // why there is no piece
    } cases[] = {
        {withPiece(content + R"(, { _class = "RenderPrimitiveSphere" name = "knob" })" + file), nullptr},
        {withPiece(content + file), nullptr},
        {R"({ _class = "PrefabList" children = [ { _class = "Prefab" target_file = "models/piece.kmdl" } ] })",
         nullptr},
        {withPiece(content), none},
        {withPiece(content + ReplaceText(file, "triangle", "gone", true)), "models/gone.smd"},
    };
    for (const auto& [nodes, warning] : cases) {
        SCOPED_TRACE(nodes);
        CUtlVector<ModelDocErrorEntry_t> warnings;
        const auto loaded = LoadTestModel(nodes, &warnings);
        ASSERT_TRUE(loaded);
        // The numbers are the same in all cases, whatever the piece holds. No bones are expected
        // even where the piece has a mesh file with bones or a shape on the hip.
        EXPECT_EQ(loaded->m_Meshes.Count(), 1);
        EXPECT_EQ(loaded->m_Physics.m_parts.Count(), 1);
        EXPECT_EQ(loaded->m_Model.GetNumBones(), 0);
        const std::string& settings = loaded->m_Data.m_modelInfo.m_keyValueText;
        // If the game data of the piece took over, health would be 1. Looking for the absence of
        // "health = 1" wouldn't do, as those characters also begin "health = 100".
        EXPECT_NE(settings.find("health = 100"), std::string::npos) << settings;
        // Compares two truths: the settings name the piece's own model file exactly when no
        // warning is expected.
        EXPECT_EQ(settings.find("models/test/splinter1.kmdl") != std::string::npos, !warning) << settings;
        // The assertion protects warnings[0] below, which is read only in the cases with a
        // warning.
        ASSERT_EQ(warnings.Count(), warning ? 1 : 0);
        if (!warning) continue;
        EXPECT_NE(warnings[0].m_Text.find(warning), std::string::npos) << warnings[0].m_Text;
    }
}

// A document with nothing but break pieces is still a model, with no meshes at all. The mesh file
// stands in for particles, because the test only needs a file that exists. The piece whose file is
// gone is left out of the settings and warned about once, while the other one stays.
TEST_F(LoadModelTest, BreakingModelsMayLeaveParticles) {
    const TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle}};
    CUtlVector<ModelDocErrorEntry_t> warnings;
    const auto loaded = LoadTestModel(R"({ _class = "BreakPieceList" children = [
            { _class = "BreakPieceSimpleParticles" name = "dust" filename = "models/triangle.smd" },
            { _class = "BreakPieceSimpleParticles" name = "smoke" filename = "models/gone.smd" } ] })",
                                      &warnings);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->m_Meshes.Count(), 0);
    const std::string& settings = loaded->m_Data.m_modelInfo.m_keyValueText;
    EXPECT_NE(settings.find("break_command_list"), std::string::npos) << settings;
    EXPECT_NE(settings.find("dust"), std::string::npos) << settings;
    EXPECT_EQ(settings.find("smoke"), std::string::npos) << settings;
    EXPECT_EQ(warnings.Count(), 1) << "one piece is left out";
}

// Modelling programs number copies of materials. Files that are appended may have bones of their own.
TEST_F(LoadModelTest, WhatOnlySomeFilesKnowIsNamed) {
    // In the first file the material's name ends in ".001" in place of ".kmat". In the second the
    // vertices hang on a bone that the first file hasn't got.
    const TestWorkspace workspace{
        {"content/village/models/triangle.smd", ReplaceText(kTriangle, "wood.kmat", "wood.001", true)},
        {"content/village/models/more.smd", ReplaceText(kTriangle, "arm", "wing", true)}};
    CUtlVector<ModelDocErrorEntry_t> warnings;
    const auto loaded = LoadTestModel(R"({ _class = "RenderMeshFile" name = "body" filename = "models/triangle.smd"
        children = [ { _class = "RenderMeshAppendFile" filename = "models/more.smd" } ] })",
                                      &warnings);
    ASSERT_TRUE(loaded);
    // The number must not be taken for a file extension: the name is kept whole and .kmat is
    // added, which gives wood.001.kmat and not wood.kmat.
    EXPECT_STREQ(loaded->m_Model.m_MaterialGroups[0].m_materials[0].GetName(), "materials/wood.001.kmat");
    ASSERT_EQ(warnings.Count(), 1);
    // The bones of an appended file don't join the model by themselves. The warning names the mesh
    // and the bone, since the vertices would otherwise stay behind without a word.
    EXPECT_EQ(warnings[0].m_Text, "Vertices of \"body\" don't move with the bone \"wing\": the model hasn't got it");
}

// Attachments, hitboxes and constraints in one model. In the file the hip stands at (1, 0, 0) and
// the arm at (1, 0, 5), and the vertices are skinned to the arm; the expected numbers below all
// follow from these.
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
            { _class = "HitboxSphere" parent_bone = "arm" center = [ 1.0, 2.0, 3.0 ] } ] },
        { _class = "HitboxSet_Auto" name = "auto" },
        { _class = "AnimConstraintPoint" name = "follow" children = [
            { _class = "AnimConstraintBoneInput" parent_bone = "hip" relative_origin = [ 0.0, 0.0, 2.0 ] },
            { _class = "AnimConstraintSlave" parent_bone = "arm" } ] })")));
    CModelDocErrorList errors;
    const auto loaded = LoadModel(document, "models/triangle.kmdl", GetMeshFileLoader(), errors);
    ASSERT_TRUE(loaded) << errors.m_Errors[0].m_Text;
    const CModel& model = loaded->m_Model;

    // Attachments and constraints work on a pose, so the bind pose is copied into one first. The
    // constraint changes it at the end, which is why the attachments have to be tested before.
    std::vector<CTransform> bones(model.GetNumBones());
    for (int i = 0; i < model.GetNumBones(); ++i) bones[i] = model.GetBindModelTransform({}, i);
    const auto getPlace = [&](const char* name) {
        return model.ComputeAttachmentTransform(
            model.FindAttachment(CUtlStringToken(name)), bones, {{0, 0, 100}, 1, {}});
    };
    // The hip has a weight of 1 and the arm 3, hence a quarter and three quarters: x is 9/4 + 3/4
    // = 3 and z is 3/4 of 5 = 3.75. The bones are used as given, so the model's own place at
    // height 100 doesn't enter.
    EXPECT_EQ(getPlace("grip").position, Vector(3, 0, 3.75f)); // a quarter of (9, 0, 0), the rest of (1, 0, 5)
    // With no bone and a weight of 0 the attachment follows the model's own transform, which was
    // passed as (0, 0, 100), and adds its angles to it.
    EXPECT_EQ(getPlace("origin").position, Vector(0, 0, 100));
    EXPECT_NEAR(QuaternionAngles(getPlace("origin").orientation).y, 90, 0.01f);

    const CMeshHitBoxSets& sets = model.GetRenderMesh(0)->m_hitboxsets;
    ASSERT_EQ(sets.size(), 3);
    const CHitBoxSet& shots = sets.find("shots")->second;
    ASSERT_EQ(shots.m_HitBoxes.Count(), 2);
    EXPECT_EQ(shots.m_HitBoxes[0].m_nShapeType, HITBOX_CAPSULE);
    EXPECT_EQ(shots.m_HitBoxes[0].m_vMaxBounds, Vector(0, 0, 7));
    EXPECT_EQ(shots.m_HitBoxes[0].m_flShapeRadius, 3);
    EXPECT_EQ(shots.m_HitBoxes[1].m_nShapeType, HITBOX_BOX);
    EXPECT_EQ(shots.m_HitBoxes[1].m_nGroupId, 4);
    const CHitBox& sphere = sets.find("all")->second.m_HitBoxes[0];
    EXPECT_EQ(sphere.m_nShapeType, HITBOX_SPHERE);
    // Hitboxes are numbered through all sets of the mesh. The set shots has 0 and 1, so the first
    // one of the set all is 2.
    EXPECT_EQ(sphere.m_nHitBoxIndex, 2);
    // The bone table of the mesh has to include the arm, or hitboxes on it would have nothing to
    // refer to.
    EXPECT_EQ(model.m_Meshes[0].m_Remap.back(), model.FindBoneIndex("arm"));
    const CHitBoxSet& automatic = sets.find("auto")->second; // around what is skinned to each bone
    ASSERT_EQ(automatic.m_HitBoxes.Count(), 1);
    EXPECT_EQ(automatic.m_HitBoxes[0].m_sBoneName, "arm");
    // Bounds are relative to the bone. The triangle goes from (0, 0, 0) to (10, 20, 0), and taking
    // away the arm at (1, 0, 5) gives (-1, 0, -5) to (9, 20, -5). The hip has no vertices and so
    // gets no box.
    EXPECT_EQ(automatic.m_HitBoxes[0].m_vMinBounds, Vector(-1, 0, -5));
    EXPECT_EQ(automatic.m_HitBoxes[0].m_vMaxBounds, Vector(9, 20, -5));

    ASSERT_EQ(model.GetRenderMesh(0)->m_constraints.Count(), 1);
    CBoneConstraintBase& follow = *model.GetRenderMesh(0)->m_constraints[0];
    // Bind looks up the bones in this model and has to succeed before Solve can use them.
    ASSERT_TRUE(follow.Bind(model));
    follow.Solve(model, bones);
    // The arm goes to its one input, the hip at (1, 0, 0) plus the offset (0, 0, 2), and leaves
    // its bind place at height 5.
    EXPECT_EQ(bones[model.FindBoneIndex("arm")].position, Vector(1, 0, 2));
}

// A bone that has another name since the scene was exported again, or a material that somebody has deleted.
TEST_F(LoadModelTest, WhatTheModelRefersToInVainIsNamed) {
    // The material file is empty but has to exist. Otherwise the mesh's own material would be
    // reported in every case and hide which warning the tested node caused.
    const TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle},
                                  {"content/village/materials/wood.kmat", ""}};
    // Loads the triangle with the given nodes and returns the warnings, one to a line. The checks
    // in here are EXPECT and not ASSERT, because ASSERT returns without a value and so can't stand
    // in a function that returns something.
    const auto getWarnings = [](const std::string& nodes) {
        CModelDoc document;
        CUtlString error;
        EXPECT_TRUE(document.LoadFromText(
            ModelText(R"({ _class = "RenderMeshFile" name = "body" filename = "models/triangle.smd" }, )" + nodes),
            &error))
            << error;
        CModelDocErrorList errors;
        EXPECT_TRUE(LoadModel(document, "models/test.kmdl", GetMeshFileLoader(), errors));
        std::string texts;
        for (const ModelDocErrorEntry_t& entry : errors.m_Warnings) texts += entry.m_Text + '\n';
        return texts;
    };
    // The second text is the warning without its fixed beginning "There is no "; an empty one
    // means that no warning may come. Bones are found whatever their case, so "ARM" is fine. A
    // node without a name is reported by its class alone. A configuration may name a bone where it
    // could name an attachment, so "arm" is fine there too.
    const struct {
        const char *nodes, *warnings;
    } cases[] = {
        {R"({ _class = "Attachment" name = "grip" parent_bone = "ARM" })", ""},
        {R"({ _class = "Attachment" name = "grip" parent_bone = "hand" })", "bone \"hand\" for Attachment \"grip\""},
        {R"({ _class = "Foot" name = "left" anklebone = "ankle" })", "bone \"ankle\" for Foot \"left\""},
        {R"({ _class = "IKChainJoint" bone = "knee" })", "bone \"knee\" for IKChainJoint"},
        {R"({ _class = "LookAtChain" name = "eyes" lookat_chain = { name = "eyes" bones = [
            { name = "arm" weight = 1.0 }, { name = "neck" weight = 1.0 } ] } })",
         "bone \"neck\" for LookAtChain \"eyes\""},
        {R"({ _class = "WeightList" name = "upper" weights = [
            { bone = "arm" weight = 1.0 }, { bone = "chest" weight = 1.0 } ] })",
         "bone \"chest\" for WeightList \"upper\""},
        {R"({ _class = "AnimConstraintPoint" children = [
            { _class = "AnimConstraintAttachmentInput" parent_attachment = "grip" } ] })",
         "attachment \"grip\" for AnimConstraintAttachmentInput"},
        {R"({ _class = "SpawnConfig" children = [ { _class = "ConfigAttachedModel" attachment_type = "attach"
            attach_point = "arm" } ] })",
         ""},
        {R"({ _class = "SpawnConfig" children = [ { _class = "ConfigAttachedModel" attachment_type = "attach"
            attach_point = "hand" } ] })",
         "attachment \"hand\" for ConfigAttachedModel"},
        {R"({ _class = "DefaultMaterialGroup" remaps = [
            { from = "materials/wood.kmat" to = "materials/oak.kmat" } ] })",
         "material \"materials/oak.kmat\" for RenderMesh \"body\""},
        {R"({ _class = "MaterialGroup" name = "winter" remaps = [
            { from = "materials/wood.kmat" to = "materials/snow.kmat" } ] })",
         "material \"materials/snow.kmat\" for MaterialGroup \"winter\""},
    };
    // The whole text is compared, so a second warning would fail the case as well. That matters
    // for the chain and the weight list, where arm exists and only the other bone may be named.
    for (const auto& c : cases)
        EXPECT_EQ(getWarnings(c.nodes), *c.warnings ? "There is no " + std::string(c.warnings) + '\n' : "");
}

// Whether the constraint can work depends on up_type and the number of inputs together: with one
// input, types 0 and 2 are reported and type 1 isn't, and with two inputs type 0 works too.
TEST_F(LoadModelTest, AnAimConstraintWithoutAnAimIsNamed) {
    const TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle},
                                  {"content/village/materials/wood.kmat", ""}};
    const std::string input = R"({ _class = "AnimConstraintBoneInput" parent_bone = "arm" }, )";
    // Only the first entry spells out its type; the others are converted to it. The input text
    // ends with a comma, so it can be repeated to get two inputs, and the parser accepts the comma
    // left before the bracket.
    for (const auto& [upType, inputs, isNamed] :
         {std::tuple("0", input, true), {"1", input, false}, {"2", input, true}, {"0", input + input, false}}) {
        CModelDoc document;
        ASSERT_TRUE(document.LoadFromText(ModelText(std::string(R"(
            { _class = "RenderMeshFile" name = "body" filename = "models/triangle.smd" },
            { _class = "AnimConstraintAim" name = "eye" up_type = )") +
                                                    upType + " children = [ " + inputs + "] }")));
        CModelDocErrorList errors;
        ASSERT_TRUE(LoadModel(document, "models/test.kmdl", GetMeshFileLoader(), errors));
        // The bool is compared as a number: one warning if the constraint is to be named,
        // otherwise none.
        ASSERT_EQ(errors.m_Warnings.Count(), isNamed) << upType;
        if (!isNamed) continue;
        EXPECT_NE(errors.m_Warnings[0].m_Text.find("AnimConstraintAim eye does nothing"), CUtlString::npos);
    }
}

// Four meshes from the same file differ only in name, so what is shown can be read from the names.
// The body group has three choices: hat, cap and nothing. Its first choice writes HAT in capitals
// and must still find the mesh, and the second also names a cape that doesn't exist.
TEST_F(LoadModelTest, BodyGroupsLevelsOfDetailAndConfigurationsChooseMeshes) {
    const TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle}};
    std::string meshes;
    for (const char* name : {"body", "hat", "cap", "coarse"})
        meshes += CUtlString::CreateFormatted(
            R"({ _class = "RenderMeshFile" name = "%s" filename = "models/triangle.smd" }, )", name);
    CModelDoc document;
    ASSERT_TRUE(document.LoadFromText(ModelText(meshes + R"(
        { _class = "BodyGroup" name = "head" hidden_in_tools = true children = [
            { _class = "BodyGroupChoice" meshes = [ "HAT" ] }, { _class = "BodyGroupChoice" meshes = [ "cap", "cape" ] },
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
            { _class = "DynamicConfig" name = "plain" },
            { _class = "EditorDynamicConfig" name = "hidden" children = [ { _class = "ConfigSetBodygroup" } ] } ] })")));
    CModelDocErrorList errors;
    const auto loaded = LoadModel(document, "models/triangle.kmdl", GetMeshFileLoader(), errors);
    ASSERT_TRUE(loaded) << errors.m_Errors[0].m_Text;
    // The workspace has no material files, so warnings about them are taken out first. What is
    // left must be the one about the cape; the cap beside it in the same choice is still used.
    IgnoreMissingMaterials(errors);
    ASSERT_EQ(errors.m_Warnings.Count(), 1);
    EXPECT_EQ(errors.m_Warnings[0].m_Text, "There is no mesh \"cape\" for BodyGroupChoice");
    const CModel& model = loaded->m_Model;

    // Names the meshes shown for the given choices at a level of detail, in the order of the
    // model. An empty list of choices stands for the first choice of each group.
    const auto getShown = [&](const BodyGroupChoices_t& choices, int level) {
        std::string names;
        // Both masks have to agree. Shifts bind tighter than &, and & tighter than &&, so the
        // condition reads: the group bits overlap, and the bit of this level is set.
        for (const CModel::Mesh_t& mesh : model.m_Meshes)
            if (mesh.m_nGroupMask & ComputeMeshGroupMask(&model, choices) && mesh.m_nLODMask >> level & 1)
                names += mesh.m_pMesh->m_Name + " ";
        return names;
    };
    // The body belongs to no choice and is shown with any of them. The cap is in no level group
    // and appears at level 0 only, while the hat is in LODGroupAll and stays at level 1, where
    // coarse replaces the body.
    EXPECT_EQ(getShown({}, 0), "body hat ");
    EXPECT_EQ(getShown({{"head", 1}}, 0), "body cap ");
    EXPECT_EQ(getShown({{"head", 2}}, 0), "body ");
    EXPECT_EQ(getShown({}, 1), "hat coarse ");
    // LODGroupAll doesn't make a level of its own: three group nodes give the levels 0 and 1, and
    // so two distances, 0 for the first and 30 for the second.
    EXPECT_EQ(model.GetMaxLODLevel(), 1);
    EXPECT_EQ(loaded->m_Data.m_lodGroupSwitchDistances, (CUtlVector<float>{0, 30}));
    EXPECT_EQ(loaded->m_Data.m_BodyGroupsHiddenInTools, CUtlVector<CUtlString>{"head"});

    ASSERT_TRUE(loaded->m_Data.m_pModelConfigList);
    const CModelConfigList& configs = *loaded->m_Data.m_pModelConfigList;
    EXPECT_TRUE(configs.m_bHideRenderColorInTools);
    // Four configuration nodes stand in the document, one of them an EditorDynamicConfig, and
    // three configurations come through. SpawnConfig becomes the one called @spawn.
    ASSERT_EQ(configs.m_Configs.Count(), 3);
    for (const auto& config : configs.m_Configs) {
        EXPECT_TRUE(config->m_bTopLevel);
        EXPECT_EQ(config->m_Elements.Count(), config->m_ConfigName == "plain" ? 0 : 1);
    }
    // Counts by the projected name. There must be exactly one, even though the spawn configuration
    // refers to another one.
    EXPECT_EQ(std::ranges::count(configs.m_Configs, "@spawn", [](const auto& config) { return config->m_ConfigName; }),
              1);

    const PermModelInfo_t& info = loaded->m_Data.m_modelInfo;
    EXPECT_EQ(info.m_vHullMax, Vector(5, 6, 7));
    // Only the hull is given by a node, so the view bounds are still computed from the meshes: the
    // unscaled triangle reaches to (10, 20, 0).
    EXPECT_EQ(info.m_vViewMax, Vector(10, 20, 0));
    // One flag is set by the node, and the other must stay clear, so flags aren't all set
    // together.
    EXPECT_TRUE(info.m_nFlags & uint32_t(PermModelInfo_t_FlagEnum::FLAG_NO_FORCED_FADE));
    EXPECT_FALSE(info.m_nFlags & uint32_t(PermModelInfo_t_FlagEnum::FLAG_DO_NOT_CAST_SHADOWS));
}

// There is no mesh here: bones, animations, weights and movement have to work without one. The
// animation raised is written before wave, from which it takes its frame, so the order in the
// document must not matter.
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
    // The settings are kept twice, as numbers to be used directly and in the key value text of the
    // model.
    EXPECT_NE(loaded->m_Data.m_modelInfo.m_keyValueText.find("MovementSettings"), CUtlString::npos);
    ASSERT_EQ(model.GetFootCount(), 1);

    const CModelAnimationData::WeightList_t* upper = model.GetBoneMask(model.FindBoneMaskIndex("upper"));
    ASSERT_TRUE(upper);
    // The list writes ARM, and the weight still reaches the bone arm. The hip isn't listed and
    // gets the default weight of 0.
    EXPECT_EQ(upper->GetBoneWeight(model.FindBoneIndex("arm")), 0.5f);
    EXPECT_EQ(upper->GetBoneWeight(model.FindBoneIndex("hip")), 0);

    const int raised = model.LookupSequence("raised");
    ASSERT_GE(raised, 0);
    EXPECT_EQ(model.GetSequence(raised).GetFrameCount(), 1);
    std::vector<CTransform> pose(model.GetNumBones());
    SampleSequence(model, raised, 0, pose, {});
    // The last frame of wave has the arm at height 9, while it stands at 5 in the skeleton. A 5
    // would mean that the pose is still the bind pose. The sequence has one frame, so time 0 is
    // enough.
    EXPECT_NEAR(pose[model.FindBoneIndex("arm")].position.z, 9, 0.01f);
}

TEST_F(LoadModelTest, GeometryCachesShowTheirFirstFrame) {
    // The archive belongs to the tests of another directory and is read from there. If it is moved
    // or its geometry changes, this path and the 12 faces below have to follow.
    const auto archive = ReadWholeFile(FromNativePath("../../../platform/formats/tests/alembic/facesets.abc"));
    const TestWorkspace workspace{{"content/village/models/crate.abc", archive.value()}};
    CUtlVector<ModelDocErrorEntry_t> warnings;
    const auto loaded = LoadTestModel(R"(
        { _class = "GeoCacheMeshFile" name = "crate" filename = "models/crate.abc" },
        { _class = "GeoCacheAnimFile" name = "burst" source_filename = "models/crate.abc" })",
                                      &warnings);
    ASSERT_TRUE(loaded);
    ASSERT_EQ(loaded->m_Meshes.Count(), 1);
    EXPECT_EQ(loaded->m_Meshes[0]->m_Faces.Count(), 12);
    ASSERT_EQ(warnings.Count(), 1);
    // The animation can't be played, yet it costs nothing but a warning: the mesh is there, with
    // its vertices as they are in the first frame.
    EXPECT_EQ(warnings[0].m_Text, "The vertices of \"burst\" don't move in loaded models yet");
}

// Whatever a document holds, loading it ends with a model or with an error.
TEST_F(LoadModelTest, NodesWithOddValuesAreReported) {
    const TestWorkspace workspace{{"content/village/models/wave.smd", kWave}};
    for (const ModelDocNodeTypeInfo_t* type : GetModelDocNodeTypes()) {
        if (type->kind == MODELDOC_ABSTRACT) continue;
        SCOPED_TRACE(type->name);
        CModelDoc document;
        ASSERT_TRUE(document.LoadFromText(ModelText(kSkeleton + R"({ _class = "AnimationList" children = [
            { _class = "AnimFile" name = "wave" source_filename = "models/wave.smd" } ] })")));
        CModelDocNode* animation = document.FindNodeByName(NAMES_ANIM, "wave");
        // Unlike the test with nodes just added, this one includes the singletons. A document has
        // each of them once, so they are looked up and not created. Only abstract types are left
        // out.
        CModelDocNode* node =
            type->kind == MODELDOC_SINGLETON
                ? document.FindSingletonNode(type->GetClassID())
                : document.CreateNode(
                      type->GetClassID(), "tested", type->IsA(CUtlStringToken("AnimMarkupBase")) ? animation : nullptr);
        ASSERT_TRUE(node);
        ObjectRef object(*node);
        // Changes the values of the node in place, through the description of its class. A new
        // field is thus covered as soon as its class describes it.
        ObjectChanger(ClassList{}).ChangeObject(object.object, *object.info);
        CModelDocErrorList errors;
        const auto loaded = LoadModel(document, "models/odd.kmdl", GetMeshFileLoader(), errors);
        // Either outcome is fine, but failing without an error isn't, since nobody could then tell
        // what is wrong.
        EXPECT_TRUE(loaded || errors.HasErrors());
        // Odd values may do harm only when a sequence is played, so each one is sampled halfway.
        // Nothing is compared: the test is that sampling gets to its end. Without a model the loop
        // isn't entered.
        for (int i = 0; loaded && i < loaded->m_Model.m_Sequences.Count(); ++i) {
            std::vector<CTransform> pose(loaded->m_Model.GetNumBones());
            SampleSequence(loaded->m_Model, i, 0.5f, pose, {});
        }
    }
}
