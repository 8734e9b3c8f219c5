/*
 * Checks what a model answers about its bones, levels of detail, materials, preview sequence and
 * settings, then how the state of a copy reports changes and how triangles are welded. The models
 * are built by hand, by filling their fields. Tests that need bones start from the finger of
 * MakeFinger and then alter single fields to get a model that contradicts itself. The default of
 * model_default_preview_sequence_name outlives the test that sets it, so that test has to put it
 * back.
 */
#include "common/tests/logcapture.h"
#include "mathlib/tests/near.h"
#include "modeldata/animskeleton.h"
#include "modeldata/modelstate.h"
#include "modeldata/weldedtriangles.h"
#include "morv0_perproject/convar.h"
#include "testmodel.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

// A finger of four bones along X, each 1 unit from the one before; the second is turned to the left.
CModel MakeFinger() {
    // The turn moves what hangs below the second bone: the children's X is now the model's Y. In
    // the model the bones stand at (0,0,0), (1,0,0), (1,1,0) and (1,2,0), and the positions
    // expected by the tests follow from that.
    const Quaternion left = AxisAngleQuaternion(90, {0, 0, 1});
    CModel model;
    for (const char* name : {"hand", "Knuckle", "middle", "tip"}) {
        // Read before the bone is added, so it is the new bone's own index, and index - 1 is its
        // parent; the hand gets -1, which means no parent.
        const int index = model.GetNumBones();
        const CTransform place = {{index ? 1.0f : 0.0f, 0, 0}, 1, index == 1 ? left : Quaternion()};
        model.m_Bones.push_back({CUtlStringToken(name), index - 1, name, place});
    }
    return model;
}

// A sequence that holds nothing but the answers GetDefaultPreviewSequence chooses by: a name, one
// activity and whether it is hidden.
struct NamedSequence final : ISequence {
    CUtlString name;
    CUtlVector<SequenceActivity_t> activities;
    bool isHidden = false;

    // An empty activity still makes an entry of weight 1, so rows without an activity also show
    // that an empty activity name isn't taken for an idle one.
    NamedSequence(const char* name, const char* activity, bool isHidden)
        : name(name), activities({{activity, 1}}), isHidden(isHidden) {}
    const char* GetName() const override { return name.Get(); }
    bool IsHiddenFromPreview() const override { return isHidden; }
    // The span looks into the member, so it is good for as long as the sequence lives.
    std::span<const SequenceActivity_t> GetActivities() const override { return activities; }
};

} // namespace

TEST(Model, PlacesBonesOfTheBindPose) {
    const CModel model = MakeFinger();
    const CTransform root{{0, 0, 5}, 2, {}};
    // The tip is at (1,2,0) in the model; scaled by 2 and moved up by 5 that is (2,4,5).
    EXPECT_TRUE(Near(model.GetBindModelTransform(root, 3).position, {2, 4, 5}));
    // Nine places for four bones: the output may be longer than the skeleton.
    std::vector<CTransform> all(9);
    model.ComputeBindPoseTransforms(root, all);
    EXPECT_TRUE(Near(all[3], model.GetBindModelTransform(root, 3)));

    std::vector<matrix3x4_t> matrices(9);
    // Output starts at bone 2, so matrices[1] is bone 3, the tip. Its X axis points along Y
    // because of the knuckle's turn, and has length 2 from the root's scale.
    model.ComputeBindPoseMatrices(root, 2, matrices);
    EXPECT_TRUE(Near(matrices[1].Position(), {2, 4, 5}));
    EXPECT_TRUE(Near(matrices[1].Column(0), {0, 2, 0}));
    // Bones 2 and 3 fill two matrices; the third must stay as it was made.
    EXPECT_EQ(matrices[2], matrix3x4_t());
    model.ComputeBindPoseMatrices(root, 4, matrices); // there is no such bone
}

TEST(Model, AnswersForBonesThatDontExist) {
    CModel model = MakeFinger();
    model.m_LODBoneCounts[1] = 2;
    // More bones than the model has: the answer is held to 4. The count of level 0 isn't set here,
    // and it answers 4 too, as does level 8.
    model.m_LODBoneCounts[2] = 60000;
    EXPECT_EQ(model.GetNumBonesForLOD(0), 4);
    EXPECT_EQ(model.GetNumBonesForLOD(1), 2);
    EXPECT_EQ(model.GetNumBonesForLOD(2), 4);
    EXPECT_EQ(model.GetNumBonesForLOD(8), 4);
    // The nearest indices on both sides of the valid range, 0 to 3.
    for (const int bone : {-1, 4}) {
        EXPECT_STREQ(model.GetBoneName(bone), "root");
        EXPECT_EQ(model.GetBoneParent(bone), -1);
        EXPECT_EQ(model.GetBindLocalTransform(bone), CTransform());
    }
    // Bones of a model are found without regard to case, unlike those of CAnimSkeleton further
    // down.
    EXPECT_EQ(model.FindBoneIndex("KNUCKLE"), 1);
    EXPECT_EQ(model.FindBoneIndex(""), -1);
    model.m_Bones[1].m_nParent = 3; // which comes later
    // A parent has to come before its child, so this one is taken for none. The bones below the
    // knuckle are still found, as their own parents are intact.
    EXPECT_EQ(model.GetBoneParent(1), -1);
    EXPECT_THAT(model.GetBoneDescendants(1), ElementsAre(2, 3));
}

TEST(Model, KnowsItsHighestLevelOfDetail) {
    struct Case {
        std::vector<uint8_t> masks;
        int highest;
    };
    // The answer is the highest bit set in some mask: 3 and 5 have bits 0 to 2, hence 2. Where the
    // meshes are in all eight levels, or in none, there are no levels to tell apart and it is -1.
    for (const Case& c : {Case{{}, -1}, {{255, 255}, -1}, {{0}, -1}, {{3, 5}, 2}, {{1, 255}, 7}, {{128}, 7}}) {
        CModel model;
        for (const uint8_t mask : c.masks) model.m_Meshes.push_back({{}, 1, mask, {}});
        EXPECT_EQ(model.GetMaxLODLevel(), c.highest) << testing::PrintToString(c.masks);
    }
}

TEST(Model, ReplacesMaterialsByGroup) {
    ResourceBinding_t wood{.name = "wood"}, steel{.name = "steel"}, glass{.name = "glass"};
    CSmartPtr<CRenderMesh> mesh(new CRenderMesh);
    mesh->m_sceneObjects.resize(1);
    for (ResourceBinding_t* material : {&wood, &glass, &wood})
        mesh->m_sceneObjects[0].m_drawCalls.emplace_back().m_material = CModel::Material(material);
    CModel model;
    // The second mesh is missing, and has to be passed over when materials are gathered.
    model.m_Meshes = {{mesh}, {}};
    model.m_MaterialGroups = {{"default", {&wood}}, {"Metal", {&steel}}, {"empty", {}}};

    // Wood is drawn twice but counted once; the steel of a group joins the wood and glass of the
    // mesh in the second count.
    EXPECT_EQ(model.GetMeshMaterials().Count(), 2);
    EXPECT_EQ(model.GetAllMaterials().Count(), 3);
    const int metal = model.FindMaterialGroupIndex(CUtlStringToken("metal"));
    // A material is looked up in the first group, and its place there is used in the asked group:
    // wood is at 0, and so is steel. Glass has no place in the first group, group 2 is empty and
    // group 3 doesn't exist, so those give nothing.
    EXPECT_STREQ(model.GetMaterialGroupMaterial(metal, &wood).GetName(), "steel");
    EXPECT_FALSE(model.GetMaterialGroupMaterial(metal, &glass));
    EXPECT_FALSE(model.GetMaterialGroupMaterial(2, &wood));
    EXPECT_FALSE(model.GetMaterialGroupMaterial(3, &wood));
}

extern ConVar<const char*> model_default_preview_sequence_name;

TEST(Model, ChoosesWhatToPreview) {
    struct Row {
        const char *name, *activity;
        bool isHidden;
    };
    // From strongest to weakest: a visible tools_preview, an idle activity, the whole name "idle",
    // the first sequence. Thus run_to_IDLE isn't chosen, and a hidden tools_preview gives way to
    // idle.
    const std::pair<std::vector<Row>, int> cases[] = {
        {{}, -1},
        {{{"walk", "", false}, {"run", "", false}}, 0},
        {{{"walk", "", false}, {"run_to_IDLE", "", false}, {"Idle", "", false}}, 2},
        {{{"idle", "", false}, {"wait", "act_idle", false}}, 1},
        {{{"wait", "ACT_IDLE", false}, {"tools_preview", "", false}}, 1},
        {{{"idle", "", false}, {"tools_preview", "", true}}, 0},
    };
    for (const auto& [rows, preview] : cases) {
        CModel model;
        for (const auto& [name, activity, isHidden] : rows)
            model.m_Sequences.push_back(new NamedSequence(name, activity, isHidden));
        EXPECT_EQ(model.GetDefaultPreviewSequence(), preview);

        model.m_Sequences.push_back(new NamedSequence("Dance", "", false));
        // The variable goes before the other rules, whatever the row, and its case doesn't matter.
        model_default_preview_sequence_name.m_Default = "dance";
        EXPECT_EQ(model.GetDefaultPreviewSequence(), model.m_Sequences.Count() - 1);
        // Without this the next row would start with "dance" still asked for.
        model_default_preview_sequence_name.m_Default = "";
    }
}

TEST(Model, ReadsItsSettings) {
    RegisterClasses(g_ModelDataClasses);
    KeyValues3 keyValues;
    LoadKV3Text_NoHeader(&keyValues, nullptr, R"({
        MovementSettings = { walkspeed = 60 speeds = [ { name = "crawl" speed = 5 } { name = "hop" } ] }
        FeetSettings = { left = { m_name = "left" m_ankleBoneName = "hand" } right = { m_name = "right" } }
        LookAtList = { head = { name = "head" bones = [ { name = "neck" weight = 0.5 } ] } } })");
    CModel model = MakeFinger();
    model.m_sName = "models/hand.kmdl";
    LogCapture log;
    EXPECT_EQ(model.GetMovementSettings().m_flRunSpeed, 150);
    EXPECT_EQ(model.GetMovementSettings().m_flWalkSpeed, 75);
    // Two calls were made above but the text is there once: the complaint isn't repeated.
    EXPECT_EQ(log.text,
              "Attempting to get the movement settings from model models/hand.kmdl, for which movement settings have "
              "not been set.  \nPlease add a MovementSettings node to the model in ModelDoc\n");

    model.LoadSettings(keyValues);
    // The text has no run speed, so the default stays, while the walking speed is replaced.
    EXPECT_EQ(model.GetMovementSettings().m_flRunSpeed, 150);
    EXPECT_EQ(model.GetMovementSettings().m_flWalkSpeed, 60);
    ASSERT_EQ(model.GetMovementSettings().m_Speeds.Count(), 2);
    EXPECT_EQ(model.GetMovementSettings().m_Speeds[1].m_flSpeed, 0);
    ASSERT_EQ(model.m_LookAtChains.Count(), 1);
    EXPECT_EQ(model.m_LookAtChains[0].m_Bones[0].m_flWeight, 0.5f);
    EXPECT_FALSE(model.m_SkeletalInputSettings);

    // Built after LoadSettings, since the feet come from the settings. The right foot names no
    // ankle bone and gets -1.
    const CAnimSkeleton skeleton(model);
    ASSERT_EQ(skeleton.m_feet.Count(), 2);
    EXPECT_EQ(skeleton.m_feet[0].m_ankleBoneIndex, 0);
    EXPECT_EQ(skeleton.m_feet[1].m_ankleBoneIndex, -1);
    EXPECT_EQ(skeleton.FindBoneIndex("Knuckle"), 1);
    EXPECT_EQ(skeleton.FindBoneIndex("knuckle"), -1);
    EXPECT_THAT(skeleton.m_parents, ElementsAre(-1, 0, 1, 2));
    EXPECT_THAT(skeleton.m_children[1], ElementsAre(2));
    EXPECT_TRUE(Near(skeleton.m_modelSpaceTransforms[3].position, {1, 2, 0}));
}

TEST(AnimSkeleton, HasTheLevelsOfDetailOfTheModel) {
    CModel model = MakeFinger();
    std::ranges::copy(std::initializer_list<uint16_t>{4, 3, 2}, model.m_LODBoneCounts);
    EXPECT_THAT(CAnimSkeleton(model).m_lodBoneCounts, ElementsAre(4, 3, 2));
    // If the levels don't differ in their bones, the skeleton keeps no counts.
    std::ranges::fill(model.m_LODBoneCounts, uint16_t(4));
    EXPECT_THAT(CAnimSkeleton(model).m_lodBoneCounts, ElementsAre());
}

// --- The state of a copy --------------------------------------------------------------------------------

TEST(ModelState, TellsWhatChanges) {
    CModelState state, other;
    EXPECT_EQ(state.Set(other), 0u);
    other.SetRenderColor(Color(255, 0, 0, 255));
    EXPECT_EQ(state.Set(other), uint32_t(MODEL_STATE_RENDER_COLOR));
    EXPECT_EQ(state.SetMaterialGroup("Default"), 0u);
    // Choice 0 is a change too, since the list had no entry for the head before.
    EXPECT_EQ(state.SetBodyGroupChoices({{"head", 0}}), uint32_t(MODEL_STATE_BODY_GROUPS));
    EXPECT_EQ(state.SetBodyGroupChoices({{"HEAD", 0}}), 0u);
    // Merging replaces the choice of a known group in place and appends the new one, so the head
    // stays first.
    EXPECT_EQ(state.MergeBodyGroupChoices({{"Head", 2}, {"feet", 1}}), uint32_t(MODEL_STATE_BODY_GROUPS));
    EXPECT_EQ(state.GetBodyGroupChoices().Count(), 2);
    EXPECT_EQ(state.GetBodyGroupChoices()[0].m_nChoice, 2);
}

TEST(ModelState, IsReadFromTheTextOfAnEntity) {
    CModelState state;
    // Not part of the parsed text: the last line shows that Parse leaves the colour alone.
    state.SetRenderColor(Color(1, 2, 3, 4));
    state.Parse(R"({ material_group = "red" config_state = { hat = 1 } body_groups = { a = "2" b = 2.9 c = true } })");
    EXPECT_EQ(state.GetMaterialGroup(), "red");
    EXPECT_EQ(state.GetConfigState().GetMemberInt("hat"), 1);
    ASSERT_EQ(state.GetBodyGroupChoices().Count(), 3);
    // Text and fractions become whole numbers, "2" and 2.9 both 2, and true becomes 1.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(state.GetBodyGroupChoices()[i].m_nChoice, i == 2 ? 1 : 2);

    // Unreadable text doesn't leave the earlier values; what Parse reads goes back to its
    // defaults.
    state.Parse("no { table");
    EXPECT_EQ(state.GetMaterialGroup(), "default");
    EXPECT_TRUE(state.GetConfigState().IsNull());
    EXPECT_EQ(state.GetBodyGroupChoices().Count(), 0);
    EXPECT_EQ(state.GetRenderColor(), Color(1, 2, 3, 4));
}

TEST(ModelState, ShowsTheMeshesOfTheChoices) {
    CModel model;
    model.m_nDefaultMeshGroupMask = 0b10011;
    model.m_BodyGroups = {{"head", {0b0001, 0b0100}}, {"feet", {0b0010, 0b1000}}};
    struct Case {
        BodyGroupChoices_t choices;
        uint64_t mask;
    };
    // A choice clears the bits of its whole group and sets its own: 10011 without 00101 is 10010,
    // and with 00100 it is 10110. Bit 4 belongs to no group and stays. Choices out of range and
    // unknown groups change nothing.
    for (const Case& c : {Case{{}, 0b10011},
                          {{{"HEAD", 1}}, 0b10110},
                          {{{"head", 1}, {"feet", 1}}, 0b11100},
                          {{{"head", 2}, {"feet", -1}, {"tail", 1}}, 0b10011}})
        EXPECT_EQ(ComputeMeshGroupMask(&model, c.choices), c.mask);
    EXPECT_EQ(ComputeMeshGroupMask(nullptr, {}), ~0ull);
}

TEST(WeldedTriangles, ShareTheirVertices) {
    const Vector corners[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 0, 9}, {5, 5, 5}};
    // Corners 1 and 3 are welded into vertex 1. The last triangle has to go: corner 4 leads to
    // vertex 7 of 3, and there is no corner 5.
    const int32_t triangles[] = {0, 1, 2, 2, 3, 0, 4, 5, 0}, weld[] = {0, 1, 2, 1, 7};
    const WeldedTriangles_t welded = CopyWeldedTriangles(corners, triangles, weld, 3);
    // Where corners share a vertex the later one gives the position, here corner 3.
    EXPECT_THAT(welded.m_Vertices, ElementsAre(corners[0], corners[3], corners[2]));
    EXPECT_THAT(welded.m_Indices, ElementsAre(0, 1, 2, 2, 1, 0));
    EXPECT_EQ(CopyWeldedTriangles(corners, triangles).m_Vertices.Count(), 5);
}
