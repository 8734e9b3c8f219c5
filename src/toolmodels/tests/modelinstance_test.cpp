#include "toolmodels/modelinstance.h"

#include "animgraph/tags/tagtypes.h"
#include "animgraphdoclib/graphfile.h"
#include "animgraphdoclib/nodes/finalpose.h"
#include "animgraphdoclib/nodes/sequence.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "modeldata/modelconfigapply.h"
#include "modeldoc/tests/testdocument.h"
#include "modelimport/tests/fbxtext.h"
#include "morv0_perproject/schemainstall.h"
#include "standin_render/animation/animation.h"
#include "standin_render/models/models.h"
#include "standin_render/renderer.h"
#include "toolrender/rendercontext.h"

extern const ClassList g_ModelLoadClasses;

namespace {

// A square that the arm carries, which first lies at a height of 0.
const std::string kBones = R"(version 1
nodes
0 "hip" -1
1 "arm" 0
end
skeleton
time 0
0 0 0 0 0 0 0
1 0 0 5 0 0 0
)";
// kBones leaves its skeleton block open. This text closes it at once, while kWave adds a second
// frame first. The leading 1 of each vertex is the arm's number, so the whole square moves with
// the arm.
const std::string kSquare = kBones + R"(end
triangles
materials/wood.kmat
1 -5 -5 0 0 0 1 0 0
1 5 -5 0 0 0 1 1 0
1 5 5 0 0 0 1 1 1
materials/wood.kmat
1 -5 -5 0 0 0 1 0 0
1 5 5 0 0 0 1 1 1
1 -5 5 0 0 0 1 0 1
end
)";
// The arm moves up by 4 within a second.
const std::string kWave = kBones + R"(time 1
1 0 0 9 0 0 0
end
)";

// One corner rises by 3 when it smiles.
const std::string kFace = R"(<!-- dmx encoding keyvalues2 1 format model 22 -->
"DmElement"
{
	"combinationOperator" "DmeCombinationOperator"
	{
		"controls" "element_array"
		[
			"DmeCombinationInputControl"
			{
				"name" "string" "mood"
				"rawControlNames" "string_array" [ "frown", "smile" ]
			}
		]
		"targets" "element_array"
		[
			"DmeMesh" { "deltaStates" "element_array" [ "DmeVertexDeltaData" { "name" "string" "smile" } ] }
		]
	}
	"model" "DmeModel"
	{
		"children" "element_array"
		[
			"DmeDag"
			{
				"name" "string" "face"
				"shape" "DmeMesh"
				{
					"baseStates" "element_array"
					[
						"DmeVertexData"
						{
							"name" "string" "bind"
							"position" "vector3_array" [ "0 0 0", "4 0 0", "4 4 0" ]
							"positionIndices" "int_array" [ "0", "1", "2" ]
						}
					]
					"faceSets" "element_array"
					[
						"DmeFaceSet"
						{
							"material" "DmeMaterial" { "mtlName" "string" "materials/wood.kmat" }
							"faces" "int_array" [ "0", "1", "2", "-1" ]
						}
					]
					"deltaStates" "element_array"
					[
						"DmeVertexDeltaData"
						{
							"name" "string" "smile"
							"position" "vector3_array" [ "0 0 3" ]
							"positionIndices" "int_array" [ "1" ]
						}
					]
				}
			}
		]
	}
}
)";

// The text ends in a comma, so several nodes can be joined and followed by another. The meshes
// differ just in their names, as they read the same square, and a body and a hat therefore lie in
// the same place.
std::string MeshNode(const char* name) {
    return CUtlString::CreateFormatted(R"({ _class = "RenderMeshFile" name = "%s" filename = "models/square.smd" }, )",
                                       name)
        .Get();
}

// The square is made of wood, so choosing "winter" shows as snow on the lid.
const std::string kLid = ModelText(MeshNode("lid") + R"({ _class = "MaterialGroupList" children = [
    { _class = "MaterialGroup" name = "winter"
      remaps = [ { from = "materials/wood.kmat" to = "materials/snow.kmat" } ] } ] })");
// Choice 0 of "head" is empty, so the hat is hidden at first. "closed" picks choice 1 and hangs a
// winter lid 10 above the arm, which puts it at 5 + 10 = 15. Both animations set "heat", with
// different targets, so the tests can tell whose value arrived.
const std::string kCrate = ModelText(MeshNode("body") + MeshNode("hat") + R"(
    { _class = "BodyGroup" name = "head" children = [
        { _class = "BodyGroupChoice" }, { _class = "BodyGroupChoice" meshes = [ "hat" ] } ] },
    { _class = "AnimationList" children = [
        { _class = "AnimFile" name = "wave" source_filename = "models/wave.smd" framerate = 1.0 children = [
            { _class = "AnimatedMaterialAttributeValue" material_attribute_name = "heat" target_value = 4.0
              peak_frame = 1 tail_frame = 1 end_frame = 1 } ] },
        { _class = "AnimCrossfade" name = "fade" anim_a = "wave" anim_b = "wave" frames_from_start_of_b = 2 children = [
            { _class = "AnimatedMaterialAttributeValue" material_attribute_name = "heat" target_value = 9.0
              tail_frame = 1 end_frame = 1 } ] },
        { _class = "AnimOrder" anim_order = [ "wave" ] } ] },
    { _class = "DynamicConfigList" children = [ { _class = "DynamicConfig" name = "closed" children = [
        { _class = "ConfigSetBodygroup" group_name = "head" choice = 1 },
        { _class = "ConfigAttachedModel" model_name = "models/lid.kmdl" attachment_type = "attach" attach_point = "arm"
          use_additional_offset = true relative_origin = [ 0.0, 0.0, 10.0 ] children = [
            { _class = "ConfigSetMaterialGroup" material_group = "winter" } ] } ] } ] })");

// An instance whose place, wearer and change counter are plain members, for tests to set and read
// directly.
class CTestModel final : public CBaseToolsModelInstance {
public:
    explicit CTestModel(const char* name, uint32_t flags = 0) {
        Init(flags);
        // Comes after Init, so the flags are in place when the model arrives.
        SetModel(g_pResourceSystem->FindOrLoadResource(name, "test"));
    }
    matrix3x4_t GetWorldTransform() const override { return place; }
    // The instance is its own owner in the hits that it reports.
    void* GetHitOwner() const override { return const_cast<CTestModel*>(this); }
    // Counts notifications, so that a test can tell whether a file change reached this instance.
    void OnInstanceChanged() override { ++changes; }
    CBaseToolsModelInstance* GetFollowedInstance() const override { return wearer; }

    matrix3x4_t place;
    CBaseToolsModelInstance* wearer = nullptr; // whose bones lead its own
    int changes = 0;
};

// Its end is held elsewhere.
class CHeldRope final : public CBaseToolsModelInstance {
public:
    // The flag belongs to the override below, which supplies the places of two bones.
    CHeldRope() {
        Init(MODELINSTANCE_EXTERNAL_POSE);
        SetModel(g_pResourceSystem->FindOrLoadResource("models/rope.kmdl", "test"));
    }
    std::optional<BonePlaces_t> GetExternalPose() const override {
        // Names "a" and "d" alone and leaves the two bones between them to the cloth. In the bind
        // pose "d" is at x = 30, but here it is held at (20, 10, 0).
        return BonePlaces_t{{{CUtlStringToken("a"), CTransform()}, {CUtlStringToken("d"), {{20, 10, 0}, 1, {}}}}};
    }
};

class ModelInstanceTest : public ModelDocTest {
protected:
    // Registered before the test's body runs, and so before its first CTestModel loads a file.
    ModelInstanceTest() {
        const SchemaLibrary library[] = {{"modelloadlib", &g_ModelLoadClasses}};
        RegisterAllSchemaData(*g_pSchemaSystem, library);
    }

    void Draw(CTestModel& model) {
        // Lets go of the last drawing first, so that the world's objects are those of this call
        // and can be counted. `drawn` keeps the new ones after the context is gone.
        drawn.Clear();
        CToolRenderContext context({.world = world, .binding = &drawn});
        model.Render(context);
    }
    // How high the model's surface is there; nothing when the ray from above hits nobody.
    static std::optional<float> GetHeight(const CHitTestQuery& query) {
        // Takes the highest hit and not the first, as a model and those attached to it can report
        // one each.
        std::optional<float> height;
        for (const HitTestResult_t& hit : query.GetResults())
            if (!height || hit.position.z > *height) height = hit.position.z;
        return height;
    }
    // The ray starts at height 100 and ends at -100, with y fixed at 1. The heights used in these
    // tests lie well within that.
    static CHitTestQuery RayAt(float x) {
        return CHitTestQuery(
            Ray_t{.start = {Vector(x, 1, 100)}, .delta = {Vector(0, 0, -200)}, .startOffset = {}, .extents = {}});
    }
    // Asks what was drawn, through the binding's containers. The overload below asks the instance
    // itself, which works without drawing.
    std::optional<float> GetDrawnHeight(float x) const {
        CHitTestQuery query = RayAt(x);
        drawn.HitTest(query);
        return GetHeight(query);
    }
    static std::optional<float> GetHeight(CTestModel& model, float x) {
        CHitTestQuery query = RayAt(x);
        model.HitTest(query, &model);
        return GetHeight(query);
    }

    // Files that several tests share. A test that needs others writes them before it loads the
    // model.
    TestWorkspace workspace{{"content/village/models/square.smd", kSquare},
                            {"content/village/models/wave.smd", kWave},
                            {"content/village/models/lid.kmdl", kLid},
                            {"content/village/models/crate.kmdl", kCrate}};
    // Members are destroyed in reverse order, so `drawn` releases its objects while the renderer
    // and the models still exist.
    StandInRenderer renderer;
    StandInModels models;
    StandInAnimation animation;
    // Render returns at once for a world of another kind.
    ISceneWorld* world = g_pSceneSystem->CreateSceneWorld("Test", SCENEWORLD_TOOLS);
    CRenderableBinding drawn;
};

} // namespace

// The square spans -5 to 5, so a place of (20, 0, 7) moves it to 15 to 25 at height 7. A ray at x
// = 21 then hits and one at x = 1 misses.
TEST_F(ModelInstanceTest, IsDrawnAndHitWhereItStands) {
    // Held by a pointer so that it can be destroyed while its drawing remains.
    auto lid = std::make_unique<CTestModel>("models/lid.kmdl");
    EXPECT_EQ(lid->GetBounds(), AABB_t({-5, -5, 0}, {5, 5, 0}));
    lid->place.SetColumn(3, {20, 0, 7});
    Draw(*lid);
    ASSERT_EQ(world->GetObjects().size(), 1u);
    EXPECT_EQ(world->GetObjects()[0]->bounds, AABB_t({15, -5, 7}, {25, 5, 7}));
    EXPECT_EQ(GetHeight(*lid, 21), 7);
    EXPECT_EQ(GetDrawnHeight(21), 7);
    EXPECT_EQ(GetDrawnHeight(1), std::nullopt);
    matrix3x4_t moved;
    moved.SetColumn(3, {-20, 0, 0});
    // Moves the finished drawing by -20 without drawing again. It then spans -5 to 5, so the ray
    // at x = 1 hits, still at height 7.
    drawn.SetTransform(moved); // as seen through an instance
    EXPECT_EQ(GetDrawnHeight(1), 7);

    // The containers outlast the instance but report no hits for it any more. The scene objects go
    // when the binding is cleared.
    lid = nullptr;
    EXPECT_EQ(GetDrawnHeight(1), std::nullopt);
    drawn.Clear();
    EXPECT_TRUE(world->GetObjects().empty());
}

TEST_F(ModelInstanceTest, WhatIsDrawnFollowsItsBones) {
    CTestModel crate("models/crate.kmdl");
    Draw(crate);
    // In the bind pose the square lies at 0, although the arm that carries it is at 5.
    EXPECT_EQ(GetDrawnHeight(1), 0);
    crate.SetSequence("wave");
    // At one frame per second this is halfway from 5 to 9. The arm stands at 7 and the square has
    // risen by 2. The model isn't drawn again, so the existing drawing has to follow.
    crate.Update(0.5f);
    ASSERT_TRUE(GetDrawnHeight(1));
    EXPECT_NEAR(*GetDrawnHeight(1), 2, 0.01f);
    const std::optional<CTransform> arm = crate.GetAttachmentTransform({}, "arm");
    ASSERT_TRUE(arm);
    EXPECT_NEAR(arm->position.z, 7, 0.01f);
    // The value rises to 4 at frame 1, so half a frame gives 2.
    const auto* heat = crate.GetRenderAttributes()->Find<Vector4D>(CUtlStringToken("heat"));
    ASSERT_TRUE(heat);
    EXPECT_NEAR(heat->x, 2, 0.01f) << "its materials follow the animation, too";
    CTestModel fading("models/crate.kmdl");
    fading.SetSequence("fade");
    fading.Update(0.5f);
    // The crossfade has a value of its own with a target of 9 and no peak frame. The full 9 is
    // expected already at half a frame, and not the 2 that "wave" gives there.
    heat = fading.GetRenderAttributes()->Find<Vector4D>(CUtlStringToken("heat"));
    ASSERT_TRUE(heat);
    EXPECT_NEAR(heat->x, 9, 0.01f);

    // Looks into the vertex buffer itself, to see that the drawn vertices have moved and not just
    // the triangles for picking.
    const RenderBufferPtr vertices = world->GetObjects()[0]->draws[0].vertices;
    ASSERT_TRUE(vertices);
    ToolVertex_t first;
    std::memcpy(&first, vertices->GetBytes().data(), sizeof first);
    EXPECT_NEAR(first.position.z, 2, 0.01f);
    // Far enough around the arm for all that it carries.
    EXPECT_GE(world->GetObjects()[0]->bounds.m_vMaxBounds.x, 5 * std::sqrt(2.0f));
}

// Loaded models are shared, but each instance plays a moment of its own.
TEST_F(ModelInstanceTest, HelperBonesFollowTheirInstance) {
    // The helper hangs from the hip, "shared" from the helper, and "tip" sits 1 above "shared".
    // The constraint takes both the helper and "shared" to the arm, though neither is its child.
    workspace.Write("content/village/models/helped.kmdl", ModelText(MeshNode("body") + R"(
        { _class = "Skeleton" children = [ { _class = "Bone" name = "hip" }, { _class = "Bone" name = "helper" children = [
            { _class = "Bone" name = "shared" children = [
                { _class = "Bone" name = "tip" origin = [ 0.0, 0.0, 1.0 ] } ] } ] } ] },
        { _class = "AnimationList" children = [
            { _class = "AnimFile" name = "wave" source_filename = "models/wave.smd" framerate = 1.0 } ] },
        { _class = "AnimConstraintPoint" name = "follow" children = [
            { _class = "AnimConstraintBoneInput" parent_bone = "arm" },
            { _class = "AnimConstraintSlave" parent_bone = "helper" },
            { _class = "AnimConstraintSlave" parent_bone = "shared" } ] })"));
    CTestModel first("models/helped.kmdl"), second("models/helped.kmdl");
    first.SetSequence("wave");
    second.SetSequence("wave");
    first.Update(0.5f);
    // The second instance moves after the first and to another moment. If the result were kept in
    // the shared model, the first would now read 6 instead of 7.
    second.Update(0.25f);
    const auto getHeight = [](CTestModel& model, const char* bone = "helper") {
        // A missing bone becomes a default transform here, which avoids reading an empty optional.
        return model.GetAttachmentTransform({}, bone).value_or(CTransform()).position.z;
    };
    EXPECT_NEAR(getHeight(first), 7, 0.01f);
    // A quarter of a second raises the arm by 1, from 5 to 6. The tip is 1 above "shared", which
    // follows the arm, so it reaches 7.
    EXPECT_NEAR(getHeight(second), 6, 0.01f);
    EXPECT_NEAR(getHeight(second, "tip"), 7, 0.01f);
    // Armour moves with the body that wears it. Only the model itself has the helper, which follows the arm.
    // Where the body has a bone, it stays, though the same constraint would move it.
    workspace.Write("content/village/models/body.kmdl", ModelText(MeshNode("body") + R"(
        { _class = "Skeleton" children = [ { _class = "Bone" name = "shared" origin = [ 0.0, 0.0, 3.0 ] } ] },
        { _class = "AnimationList" children = [
            { _class = "AnimFile" name = "wave" source_filename = "models/wave.smd" framerate = 1.0 } ] })"));
    // The body has "shared" at a height of 3 and no helper, while the armour has both.
    CTestModel body("models/body.kmdl"), armour("models/helped.kmdl");
    // Has to be set before the armour's pose is asked for, as its bones come from the body then.
    armour.wearer = &body;
    body.SetSequence("wave");
    body.Update(0.5f);
    // The body's arm is at 7 after half a second, and the armour's helper follows it. "shared"
    // stays at the body's 3, and the tip, which the body lacks, is 1 above that.
    EXPECT_NEAR(getHeight(armour), 7, 0.01f);
    EXPECT_NEAR(getHeight(armour, "shared"), 3, 0.01f);
    EXPECT_NEAR(getHeight(armour, "tip"), 4, 0.01f);
    // Changes to a model without helper bones and back again, to see that the constraint works
    // after the swap as it did before.
    first.SetModel(g_pResourceSystem->FindOrLoadResource("models/crate.kmdl", "test"));
    first.SetModel(second.GetModel());
    first.SetSequence("wave");
    first.Update(0.5f);
    EXPECT_NEAR(getHeight(first), 7, 0.01f);
}

TEST_F(ModelInstanceTest, SpheresAreLitWithTheNormalsOfTheirVertices) {
    workspace.Write("content/village/models/ball.kmdl",
                    ModelText(R"({ _class = "RenderMeshList" children = [ { _class = "RenderPrimitiveSphere" } ] })"));
    // The sphere is described by a node alone, without a mesh file that could bring normals.
    CTestModel ball("models/ball.kmdl");
    Draw(ball);
    ASSERT_EQ(world->GetObjects().size(), 1u);
    const auto* first =
        reinterpret_cast<const ToolVertex_t*>(world->GetObjects()[0]->draws[0].vertices->GetBytes().data());
    // A length near 1 rules out normals that were left at zero or not normalized.
    EXPECT_NEAR(first->normal.Length(), 1, 0.01f);
}

TEST_F(ModelInstanceTest, ClothTurnsToWhereItIsHeld) {
    // `bones` opens a nested node for each name and `ends` collects the closing brackets, so each
    // bone becomes the child of the one before.
    std::string bones, ends, joints;
    for (const char* name : {"a", "b", "c", "d"}) {
        // The first bone is at 0 and the others are 10 from their parents, so along x they lie at
        // 0, 10, 20 and 30.
        bones += CUtlString::CreateFormatted(
            R"({ _class = "Bone" name = "%s" origin = [ %d, 0, 0 ] children = [ )", name, bones.empty() ? 0 : 10);
        ends += "] }";
        joints += CUtlString::CreateFormatted(R"({ joint_name = "%s" }, )", name);
    }
    workspace.Write("content/village/models/rope.kmdl",
                    ModelText(R"({ _class = "Skeleton" children = [ )" + bones + ends + R"( ] },
                        { _class = "Softbody" children = [
                            { _class = "ClothChain" root_bone = "a" chain = { joints = [ )" +
                              joints + "] } } ] }"));
    CHeldRope rope;
    // The pose is asked for without an Update, so it must be right from the start.
    const std::span<const CTransform> pose = rope.GetBoneTransforms();
    ASSERT_EQ(pose.size(), 4u);
    EXPECT_EQ(pose[2].position, Vector(20, 0, 0));
    // "c" is at (20, 0, 0) and "d" is held at (20, 10, 0). The way to it is (0, 10, 0), so the
    // bone's x axis has to turn to y.
    EXPECT_LT((QuaternionRotate(pose[2].orientation, {1, 0, 0}) - Vector(0, 1, 0)).Length(), 0.01f);
}

TEST_F(ModelInstanceTest, ShapesFollowTheirControls) {
    workspace.Write("content/village/models/face.dmx", kFace);
    workspace.Write("content/village/models/face.kmdl",
                    ModelText(R"({ _class = "RenderMeshFile" name = "face" filename = "models/face.dmx" })"));
    // With an external pose the test can set the weights on the scene object directly, without
    // playing an animation.
    CTestModel face("models/face.kmdl", MODELINSTANCE_EXTERNAL_POSE);
    Draw(face);
    ASSERT_EQ(world->GetObjects().size(), 1u);
    CSceneObject& object = *world->GetObjects()[0];
    // One control covers both names, with "frown" below 0 and "smile" above it. At 0.5 the corner
    // rises by half of 3, which is 1.5. At -1 it is a full frown, for which the mesh has no shape,
    // so nothing moves.
    for (const auto& [mood, z] : {std::pair(0.5f, 1.5f), {-1.0f, 0.0f}}) {
        object.morphWeights = {mood};
        // The vertices are read after this call, once the new weight has been taken in.
        object.UpdateBounds();
        const auto* corners = reinterpret_cast<const ToolVertex_t*>(object.draws[0].vertices->GetBytes().data());
        std::vector<float> heights;
        for (int i = 0; i < 3; ++i) heights.push_back(corners[i].position.z);
        // Sorted because the built mesh may have its vertices in another order than the source.
        std::ranges::sort(heights);
        EXPECT_EQ(heights, (std::vector<float>{0, 0, z})) << mood;
    }
}

TEST_F(ModelInstanceTest, ConfigurationsAttachModelsAndChooseWhatIsSeen) {
    CTestModel crate("models/crate.kmdl");
    // Hidden meshes stay among the draws of an object, so their number alone says nothing. A draw
    // counts when its groups share a bit with the object's mask.
    const auto countShown = [&] {
        size_t count = 0;
        for (const CSceneObject* object : world->GetObjects())
            for (const SceneObjectDraw_t& draw : object->draws) count += (draw.groups & object->groups) != 0;
        return count;
    };
    Draw(crate);
    EXPECT_EQ(countShown(), 1u); // the body
    EXPECT_TRUE(crate.GetConfigAffectedState().m_Bodygroups.empty());
    // Switches the configuration on, and the drawing after it shows the result.
    crate.ShowConfigPreview("closed", true);
    EXPECT_EQ(crate.GetConfigAffectedState().m_Bodygroups["head"], ModelConfigAffects_t::Always);
    EXPECT_EQ(crate.GetConfigAffectedState().m_MaterialGroup, ModelConfigAffects_t::Never); // only the lid's
    Draw(crate);
    EXPECT_EQ(countShown(), 3u); // with the hat and the lid
    // The arm is at 5 and the offset adds 10. The lid's square lies at 0 in its own space, so its
    // surface is at 15.
    EXPECT_EQ(GetDrawnHeight(1), 15);
    // The body and the hat are draws of one object, and the lid has an object of its own. It comes
    // second because Render draws the children after the model.
    ASSERT_EQ(world->GetObjects().size(), 2u);
    EXPECT_STREQ(world->GetObjects()[1]->draws[0].material.GetName(), "materials/snow.kmat");
    EXPECT_GE(crate.GetBounds().m_vMaxBounds.z, 15);
    crate.SetSequence("wave");
    // The lid hangs from the arm, so it rises with it by 2, from 15 to 17.
    crate.Update(0.5f);
    EXPECT_NEAR(GetDrawnHeight(1).value_or(0), 17, 0.01f);

    // Switching it off has to take away the lid and the hat again.
    crate.ShowConfigPreview("closed", false);
    Draw(crate);
    EXPECT_EQ(countShown(), 1u);
}

// The spawn configuration works without ShowConfigPreview. The two objects are the lamp and its
// crate. The crate's own "closed" isn't switched on by this, or a lid would make three.
TEST_F(ModelInstanceTest, HaveWhatTheirModelSpawnsWith) {
    workspace.Write("content/village/models/lamp.kmdl", ModelText(MeshNode("body") + R"(
        { _class = "SpawnConfig" children = [ { _class = "ConfigAttachedModel" model_name = "models/crate.kmdl" } ] })"));
    CTestModel lamp("models/lamp.kmdl");
    Draw(lamp);
    EXPECT_EQ(world->GetObjects().size(), 2u);
}

TEST_F(ModelInstanceTest, OwnersDecideAboutMorphsMeshesAndTheLayer) {
    workspace.Write("content/village/models/face.dmx", kFace);
    workspace.Write("content/village/models/face.kmdl",
                    ModelText(R"({ _class = "RenderMeshFile" name = "face" filename = "models/face.dmx" },
                        { _class = "AnimationList" children = [
                            { _class = "AnimFile" name = "wave" source_filename = "models/wave.smd" } ] })"));
    CTestModel face("models/face.kmdl");
    // The animation has no curves for the face, so the weights come from the test alone.
    face.SetSequence("wave");
    Draw(face);
    ASSERT_EQ(world->GetObjects().size(), 1u);
    // Three weights for a model with one control: the first is used and the others are dropped.
    face.SetForcedFlexWeights({{1, 2, 3}});
    face.Update(0.1f);
    EXPECT_EQ(world->GetObjects()[0]->morphWeights, std::vector<float>{1});
    face.SetForcedFlexWeights({{}});
    EXPECT_EQ(face.GetFlexWeights()[0], 0);
    // The object still has the weight 1 from the Update above, so the 0 at the end shows that
    // giving up the forced weights takes effect.
    face.SetForcedFlexWeights({{1}});
    face.SetForcedFlexWeights({});
    face.Update(0.1f);
    EXPECT_EQ(world->GetObjects()[0]->morphWeights, std::vector<float>{0});

    CTestModel crate("models/crate.kmdl");
    crate.ShowConfigPreview("closed", true);
    // Remembered while "closed" is shown, so that it can be forced later when the configuration is
    // off.
    const uint64_t withHat = crate.GetMeshGroupMask();
    // A mask of 0 hides the crate's own meshes. The attached lid has a mask of its own and stays.
    crate.SetForcedMeshGroups(0);
    Draw(crate);
    CHitTestQuery ofCrate = RayAt(1);
    // HitTestMeshes leaves out the children, unlike HitTest, so the lid can't hide a wrong hit
    // here.
    crate.HitTestMeshes(ofCrate, &crate, g_MatrixIdentity);
    EXPECT_TRUE(ofCrate.GetResults().empty());
    EXPECT_EQ(GetDrawnHeight(1), 15) << "of the attached lid";
    crate.ShowConfigPreview("closed", false);
    // With no mesh shown and no lid attached the bounds no longer reach to -5.
    EXPECT_EQ(crate.GetBounds().m_vMinBounds.x, 0);
    // The configuration is off now, so the hat can appear only through the forced mask.
    crate.SetForcedMeshGroups(withHat);
    crate.SetForcedLayer(CUtlStringToken("mine"));
    Draw(crate);
    ASSERT_EQ(world->GetObjects().size(), 1u);
    EXPECT_EQ(world->GetObjects()[0]->layer, CUtlStringToken("mine"));
    EXPECT_EQ(world->GetObjects()[0]->groups, withHat);
    // Without a forced mask the instance chooses again, and with "closed" off that excludes the
    // hat.
    crate.SetForcedMeshGroups({});
    EXPECT_NE(crate.GetMeshGroupMask(), withHat);
}

TEST_F(ModelInstanceTest, ModelsWhoseFilesChangeAreSeenAnew) {
    CTestModel crate("models/crate.kmdl");
    crate.ShowConfigPreview("closed", true);
    Draw(crate);
    // The counter is reset after writing and before the notification, so what it counts comes from
    // the latter. The path must be the full one on the content drive, while the workspace takes a
    // shorter one.
    const auto save = [&](const char* name, const std::string& text) {
        workspace.Write(std::string("content/village/") + name, text);
        crate.changes = 0;
        g_pAssetSystem->NotifyPathChanged((std::string("c:/content/village/") + name).c_str());
        EXPECT_GT(crate.changes, 0) << name;
        Draw(crate);
    };
    // The crate's own file stays as it is, yet the crate has to learn that its attached model
    // changed. The new lid has two meshes and so two draws.
    save("models/lid.kmdl", ModelText(MeshNode("lid") + MeshNode("handle")));
    ASSERT_EQ(world->GetObjects().size(), 2u);
    EXPECT_EQ(world->GetObjects()[1]->draws.size(), 2u);
    // The configuration that is being shown no longer exists, so the lid goes with it and the
    // plain square at 0 remains.
    save("models/crate.kmdl", ModelText(MeshNode("body"))); // without configurations
    ASSERT_EQ(world->GetObjects().size(), 1u);
    EXPECT_EQ(GetDrawnHeight(1), 0);
}

// The spawn configuration names a file that doesn't exist yet. Loading the lamp must work
// nevertheless, and the attached model has to appear later without setting the lamp's model again.
TEST_F(ModelInstanceTest, AnAttachedModelAppearsWhenItsFileIsWritten) {
    workspace.Write("content/village/models/lamp.kmdl", ModelText(MeshNode("body") + R"(
        { _class = "SpawnConfig" children = [ { _class = "ConfigAttachedModel" model_name = "models/late.kmdl" } ] })"));
    CTestModel lamp("models/lamp.kmdl");
    Draw(lamp);
    EXPECT_EQ(world->GetObjects().size(), 1u);
    workspace.Write("content/village/models/late.kmdl", kLid);
    // Writing alone isn't enough. This call tells the asset system about the new file.
    g_pAssetSystem->NotifyPathChanged("c:/content/village/models/late.kmdl");
    Draw(lamp);
    EXPECT_EQ(world->GetObjects().size(), 2u);
}

TEST_F(ModelInstanceTest, WhatTheGameMayTellAGraphIsSeenAtOnceWhereNoTimePasses) {
    // The same bones with the arm at 30 instead of 5, so the two moods are easy to tell apart.
    // kBones leaves its block open, hence the added "end".
    workspace.Write("content/village/models/up.smd", ReplaceText(kBones, "1 0 0 5", "1 0 0 30") + "end\n");
    workspace.Write("content/village/models/guard.kmdl",
                    ModelText(MeshNode("body") + R"({ _class = "AnimationList" children = [
                        { _class = "AnimFile" name = "calm" source_filename = "models/square.smd" },
                        { _class = "AnimFile" name = "happy" source_filename = "models/up.smd" } ] })"));
    const std::unique_ptr<CAnimGraphDoc_Graph> graph = CreateAnimGraphDoc();
    graph->m_modelName = "models/guard.kmdl";
    auto* mood = static_cast<CEnumAnimParameter*>(graph->GetParameterManager().AddParameter("CEnumAnimParameter"));
    mood->m_name = "mood";
    mood->m_enumOptions = {"calm", "happy"};
    AnimParamID moodID = mood->GetID();
    CAnimGraphDoc_Node* selector = graph->m_nodeManager.CreateNode("CAnimGraphDoc_SelectorNode");
    ASSERT_TRUE(selector);
    // The selector is held by a pointer to its base class, so its field is found by name and set
    // through reflection.
    selector->GetTypeInfo()
        .FindField("enumParamID")
        ->Set(Reflection::CValueRef::To(static_cast<Reflection::Object&>(*selector)),
              Reflection::CValueRef::To(moodID));
    // Input `i` belongs to option `i`, so 0 plays "calm" with the arm at 5 and 1 plays "happy"
    // with the arm at 30.
    for (int i = 0; i < 2; ++i) {
        auto* sequence = graph->m_nodeManager.CreateNode<CAnimGraphDoc_SequenceNode>();
        sequence->m_sequenceName = mood->m_enumOptions[i];
        selector->SetInputConnection(i, {sequence->m_nNodeID, sequence->GetOutputID(0)});
    }
    auto* root = graph->m_nodeManager.CreateNode<CAnimGraphDoc_RootNode>();
    root->m_inputConnection = {selector->m_nNodeID, selector->GetOutputID(0)};
    // Done before saving, after the nodes, parameters and connections have been put in place.
    graph->RefreshLocalParametersAndTags();
    CUtlString error;
    ASSERT_TRUE(SaveAnimGraphFile(graph.get(), "c:/content/village/graphs/guard.kanmgrph", &error)) << error;

    CTestModel guard("models/guard.kmdl");
    EXPECT_TRUE(guard.SetAnimGraph("graphs/guard.kanmgrph"));
    const auto getHeight = [&] { return guard.GetAttachmentTransform({}, "arm")->position.z; };
    // Before anything is set, the first option applies, with the arm at 5.
    EXPECT_NEAR(getHeight(), 5, 0.1f);
    // No Update has run yet, so there is no time in which to blend and the arm is at 30 at once.
    guard.SetAnimGraphParameter("mood", "happy");
    EXPECT_NEAR(getHeight(), 30, 0.1f);
    guard.SetAnimGraphParameter("mood", "");
    // After this step time does pass for the graph. The next change starts a blend, and right
    // after it the arm is still below 10.
    guard.Update(0.01f);
    guard.SetAnimGraphParameter("mood", "happy");
    EXPECT_LT(getHeight(), 10) << "it blends";

    // The same graph, but the game may not set the parameter any more. Setting it then has no
    // effect, and the arm stays at 5. The file gets another name, so the first graph remains as it
    // was.
    mood->m_bGameWritable = false;
    graph->RefreshLocalParametersAndTags();
    ASSERT_TRUE(SaveAnimGraphFile(graph.get(), "c:/content/village/graphs/own.kanmgrph", &error)) << error;
    CTestModel other("models/guard.kmdl");
    EXPECT_TRUE(other.SetAnimGraph("graphs/own.kanmgrph"));
    other.SetAnimGraphParameter("mood", "happy");
    EXPECT_NEAR(other.GetAttachmentTransform({}, "arm")->position.z, 5, 0.1f) << "as in the game";
}

// Plays "wave", and lets the model glow in its middle.
static void SaveWavingGraph(const char* path, const char* model) {
    // The model must have an animation called "wave", whose cycle is then played from start to
    // end.
    const std::unique_ptr<CAnimGraphDoc_Graph> graph = CreateAnimGraphDoc();
    graph->m_modelName = model;
    auto* sequence = graph->m_nodeManager.CreateNode<CAnimGraphDoc_SequenceNode>();
    sequence->m_sequenceName = "wave";
    auto* glow = static_cast<CMaterialAttributeAnimTag*>(graph->GetTagManager().AddTag("CMaterialAttributeAnimTag"));
    glow->m_AttributeName = "glow";
    glow->m_flValue = 3;
    CAnimGraphDoc_TagSpan* span = sequence->AddTagSpan(glow->m_tagID);
    // The tag runs from 0.25 to 0.75 of the cycle. For the crate, whose animation takes one
    // second, the middle at 0.5 lies inside it and the start outside.
    span->m_fStartCycle = 0.25f;
    span->m_fDuration = 0.5f;
    auto* root = graph->m_nodeManager.CreateNode<CAnimGraphDoc_RootNode>();
    root->m_inputConnection.m_nodeID = sequence->m_nNodeID;
    root->m_inputConnection.m_outputID = sequence->GetOutputID(0);
    graph->RefreshLocalParametersAndTags();
    CUtlString error;
    EXPECT_TRUE(SaveAnimGraphFile(graph.get(), std::string("c:/content/village/") + path, &error)) << error;
}

TEST_F(ModelInstanceTest, FacesMoveInGraphs) {
    FbxText face;
    face.AddObject(1, 0, "face");
    face.AddTriangle(2, 1);
    // The shape moves vertex 0 by 2 along the third axis and is the model's only one, so one
    // weight is expected below.
    face.AddShape(3, 2, "smile", "0", "0,0,2");
    face.AddTake(10, "happy");
    // The curve goes from 0 to 100 percent in 30 frames.
    face.AddCurve(20, 10, 4, "DeformPercent", "DeformPercent", {{0, 0}, {30, 100}});
    workspace.Write("content/village/models/face.fbx", face.GetText());
    workspace.Write("content/village/models/face.kmdl",
                    ModelText(R"({ _class = "RenderMeshFile" name = "face" filename = "models/face.fbx" },
                        { _class = "AnimationList" children = [
                            { _class = "AnimFile" name = "wave" source_filename = "models/face.fbx" } ] })"));
    // The animation in this model is also called "wave", as the helper's graph expects, but its
    // source is the face's own file.
    SaveWavingGraph("graphs/face.kanmgrph", "models/face.kmdl");
    CTestModel instance("models/face.kmdl");
    ASSERT_TRUE(instance.SetAnimGraph("graphs/face.kanmgrph"));
    // Half a second lands in the middle of the curve, where 50 percent is a weight of 0.5.
    for (int i = 0; i < 5; ++i) instance.Update(0.1f);
    ASSERT_EQ(instance.GetFlexWeights().size(), 1u);
    EXPECT_NEAR(instance.GetFlexWeights()[0], 0.5f, 0.05f);
}

TEST_F(ModelInstanceTest, PlaysGraphsThatWereMadeForItsModel) {
    SaveWavingGraph("graphs/crate.kanmgrph", "models/crate.kmdl");
    SaveWavingGraph("graphs/lid.kanmgrph", "models/lid.kmdl");
    CTestModel crate("models/crate.kmdl");
    // A graph for another model is refused, and so is a file that doesn't exist. After both the
    // right one can still be set.
    EXPECT_FALSE(crate.SetAnimGraph("graphs/lid.kanmgrph"));
    EXPECT_FALSE(crate.SetAnimGraph("graphs/none.kanmgrph"));
    EXPECT_TRUE(crate.SetAnimGraph("graphs/crate.kanmgrph"));
    EXPECT_FALSE(crate.SetAnimGraph("graphs/crate.kanmgrph")); // already
    const auto glows = [&] { return crate.GetRenderAttributes()->Find<Vector4D>(CUtlStringToken("glow")) != nullptr; };
    // At the start the cycle is at 0 and the tag begins at 0.25, so the attribute must be absent.
    EXPECT_FALSE(glows());
    // Five steps of 0.1 reach the middle of the wave. The tag is active there, and the arm is at
    // 7, halfway from 5 to 9.
    for (int i = 0; i < 5; ++i) crate.Update(0.1f);
    EXPECT_TRUE(glows());
    const std::optional<CTransform> arm = crate.GetAttachmentTransform({}, "arm");
    ASSERT_TRUE(arm);
    EXPECT_NEAR(arm->position.z, 7, 0.1f);
    // Removes the graph, and what its tag has set must go with it, as nothing else would clear it
    // later.
    crate.ResetSequence();
    EXPECT_FALSE(crate.HasAnimGraph());
    EXPECT_FALSE(glows());

    // The same graph is accepted again because the reset has removed it. Above, while it was
    // playing, it was refused.
    ASSERT_TRUE(crate.SetAnimGraph("graphs/crate.kanmgrph"));
    for (int i = 0; i < 5; ++i) crate.Update(0.1f);
    EXPECT_TRUE(glows());
    // Taking the model away has to clear the tag's attribute too, this time without a reset before
    // it.
    crate.SetModel({});
    EXPECT_FALSE(glows());
}
