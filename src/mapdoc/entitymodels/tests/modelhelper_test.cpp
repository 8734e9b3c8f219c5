/*
 * Tests how the model helper of an entity passes keys on to its model, and what hangs on that
 * helper: choices for keys, baked light, paint and the mesh snapshots of the map. The fixture is
 * the model factory itself and hands out models that write each call they care about into its log.
 * A test changes something and compares what Take returns, which also empties the log. Whatever
 * was logged while a helper was attached has to be taken away before exact comparisons.
 */
#include "common/tests/logcapture.h"
#include "fgdlib/parser.h"
#include "iface/assetsystem.h"
#include "mapdoc/entities/entity.h"
#include "mapdoc/entitymodels/extravertexdata.h"
#include "mapdoc/entitymodels/modelhelper.h"
#include "mapdoc/entitymodels/tests/quietmodel.h"
#include "mapdoc/groups/group.h"
#include "mapdoc/helperfactory.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/snapshots/meshsnapshot.h"
#include "mapdoc/tests/testmap.h"
#include "movieobjects/movieobjects.h"

#include <gmock/gmock.h>

namespace {

// Writes down what it is told.
struct TestModel final : QuietModel {
    // Belongs to the fixture and is shared by its models, so the log runs on when one model
    // replaces another.
    std::string* log;
    TestModel(const char* name, std::string* log) : QuietModel(name), log(log) {}
    // Differs from the model's own name, so that a test can tell which of the two was used; one
    // test changes it.
    std::string animated = "models/human.kmdl";
    CUtlString GetAnimatedModelName() const override { return animated.c_str(); }
    // The comma makes it return true after writing, so setters that return it report a change each
    // time. Note("skin", "red") adds "skin red; ".
    bool Note(const char* what, const char* value) { return *log += std::string(what) + " " + value + "; ", true; }

    // Lopsided in z, from 0 to 4, so that a mirrored model has visibly different bounds.
    AABB_t GetBounds() const override { return {{-1, -1, 0}, {1, 1, 4}}; }
    // The empty name in the middle must not become a choice.
    std::vector<CUtlString> GetAttachmentNames() const override { return {"hand", "", "head"}; }
    // The group is named after the model, which shows in a list of choices what model was asked.
    std::vector<CUtlString> GetMaterialGroupNames() const override { return {name.c_str()}; }
    void SetTint(const Color& color) override { Note("tint", std::to_string(color.r).c_str()); }
    void SetLOD(int level) override { Note("lod", std::to_string(level).c_str()); }
    bool SetMaterialGroup(const char* group) override { return Note("skin", group); }
    bool SetBodyGroups(const KeyValues3& choices) override {
        // Reads 0 when there is no such member, which is what damaged text ends up as.
        return Note("hat", std::to_string(choices.GetMemberInt("hat")).c_str());
    }
    bool SetModelState(const KeyValues3&) override { return Note("state", ""); }
    void SetDefaultSequence(const char* sequence) override { Note("sequence", sequence); }
    bool HasAnimGraph() const override { return true; }
    // The attempt is logged before it fails, so the log shows both the broken graph and what is
    // played in its place.
    bool PlayAnimGraph(const char* graph) override { return Note("graph", graph), TextView(graph) != "broken"; }
    void SetAnimGraphParameter(const char* parameter, const char* value) override { Note(parameter, value); }
    std::optional<std::vector<CUtlString>> GetAnimGraphParameterValues(const char* parameter) const override {
        // An empty list means that a graph runs but lacks the parameter; no value at all would
        // mean that no graph runs.
        return TextView(parameter) == "mood" ? std::vector<CUtlString>{"happy"} : std::vector<CUtlString>();
    }
    void SetVertexField(const char* view, int, int, const char* field, std::span<const Vector4D> values) override {
        // Without values, the field's name is left out of the log and only the view is written.
        Note(values.empty() ? "no light at" : field, view);
    }
};

struct ModelHelperTest : MapDocTest, IMapModelFactory {
    ModelHelperTest() {
        // The static is initialized once in the process, so the element classes are added once
        // however many tests run.
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
        g_pMapModelFactory = this;
    }
    // The pointer is global and would otherwise dangle after the test. The constructor of the next
    // fixture sets it again.
    ~ModelHelperTest() override { g_pMapModelFactory = nullptr; }
    std::unique_ptr<IMapModelInstance> CreateModel(const char* name, CMapNode&, uint32_t, const char*) override {
        // One name stands for a model that can't be loaded; other names succeed.
        return TextView(name) == "models/missing.kmdl" ? nullptr : std::make_unique<TestModel>(name, &log);
    }
    std::string Take() { return std::exchange(log, ""); }

    std::string log;
    // Stands before the lamp because members are initialized in order: the lamp is then created
    // within this undo step.
    CUndoScope undo{"Edit"};
    CMapEntity* lamp = m_Map.CreateNode<CMapEntity>("");
};

// Tells the helper of changed keys directly, without setting them on the entity. The cases share
// one helper, and the checks after the loop depend on the last values it was given.
TEST_F(ModelHelperTest, FollowsTheEntitysKeys) {
    lamp->SetKeyValue("model", "models/lamp.kmdl");
    lamp->AttachHelper(CreateMapHelper({"studio", {}, KeyValues3()}, *lamp, MapHelperLevel::ForEditing));
    auto* helper = lamp->FindHelper<CModelHelper>();
    ASSERT_TRUE(helper);
    Take();
    // Key names match in either case, and body groups that can't be parsed count as none chosen.
    // An empty expectation means that the model isn't told; two of those keys are looked up in the
    // render keys below.
    const struct {
        const char *key, *value, *expected;
    } cases[] = {
        {"skin", "red", "skin red; "},
        {"BodyGroups", "{ hat = 2 }", "hat 2; "},
        {"bodygroups", "{ damaged", "hat 0; "},
        {"lodlevel", "3", "lod 3; "},
        {"use_animgraph", "1", "graph ; "},
        {"directlight", "2", ""},
        {"fademindist", "12", ""},
        {"object_culling", "-1", ""},
    };
    for (const auto& [key, value, expected] : cases) {
        helper->OnKeyValueChanged(key, value);
        EXPECT_EQ(Take(), expected) << key;
    }
    EXPECT_EQ(helper->GetRenderKeys().m_nFadeMinDist, 12);
    // The last case gave -1, which the render keys hold as 4.
    EXPECT_EQ(helper->GetRenderKeys().m_nObjectCulling, 4);
    const IMapModelInstance* before = helper->GetInstance();
    // The same path in other letters must keep the instance, so the pointers are compared and not
    // the names.
    helper->OnKeyValueChanged("model", "MODELS/lamp.kmdl");
    EXPECT_EQ(helper->GetInstance(), before);
    helper->OnKeyValueChanged("model", "models/missing.kmdl");
    EXPECT_EQ(helper->GetInstance(), nullptr);
    // There is no instance at this point, so the helper has to cope with a key while it has no
    // model. The next model is named without an extension and gets one.
    helper->OnKeyValueChanged("skin", "red");
    helper->OnKeyValueChanged("model", "models/post");
    ASSERT_TRUE(helper->GetInstance());
    EXPECT_STREQ(helper->GetInstance()->GetModelName(), "models/post.kmdl");

    EXPECT_EQ(GetModelAttachmentChoices(*lamp).Count(), 2);
    // The graph has one value for this parameter, "happy", and the list has one entry more.
    EXPECT_EQ(GetAnimGraphParameterChoices(*lamp, "mood").Count(), 2);
    EXPECT_STREQ(GetAnimGraphParameterChoices(*lamp, "age")[0].text.Get(), "Missing Parameter");
    CFGDVariable groups;
    // Without an associated key, the groups are those of the helper's model. With one, they are
    // those of the model that this key names, or "default" as long as the key has no value.
    EXPECT_STREQ(GetMaterialGroupChoices(*lamp, groups)[0].text.Get(), "models/post.kmdl");
    groups.m_Metadata.SetMemberString("associated_key", "gib");
    EXPECT_STREQ(GetMaterialGroupChoices(*lamp, groups)[0].text.Get(), "default");
    lamp->SetKeyValue("gib", "models/gib.kmdl");
    EXPECT_STREQ(GetMaterialGroupChoices(*lamp, groups)[0].text.Get(), "models/gib.kmdl");
    lamp->DestroyHelpers();
    EXPECT_STREQ(GetAnimGraphParameterChoices(*lamp, "mood")[0].text.Get(), "No Animgraph Selected");
}

// Only the red part of a tint is logged, so "10 0 0" shows as "tint 10". Mode 1 takes the first
// color, mode 2 the second, and a missing or empty mode the second as well.
TEST_F(ModelHelperTest, HasTheTintOfItsLightMode) {
    const CFGDClassHelper description{"studio", {"lightModeTint", "10 0 0", "20 0 0"}, KeyValues3()};
    lamp->SetKeyValue("model", "models/lamp.kmdl");
    lamp->AttachHelper(CreateMapHelper(description, *lamp, MapHelperLevel::ForEditing));
    EXPECT_THAT(Take(), testing::HasSubstr("tint 20; ")) << "without the key";
    for (const auto& [mode, expected] : {std::pair("1", "tint 10; "), {"2", "tint 20; "}, {"", "tint 20; "}}) {
        lamp->FindHelper<CModelHelper>()->OnKeyValueChanged("directlight", mode);
        EXPECT_EQ(Take(), expected) << mode;
    }
}

TEST_F(ModelHelperTest, PlaysTheGraphThatWasChosenElseTheModelsElseTheSequence) {
    // The types of these keys matter: they mark which key holds a graph, a parameter of it or a
    // sequence, whatever the keys are called.
    m_Workspace.Write("game/village/actor.fgd", R"(@PointClass studio() = actor [
        graph(animgraph)  mood(animgraph_enum)  use_animgraph(boolean)  defaultanim(sequence) : "" : "idle" ])");
    FGDErrors_t errors;
    const CUtlString files[] = {"actor.fgd"};
    ASSERT_TRUE(LoadFGDFiles(GetEditorOptions().GetGameDataForModify(), files, errors));
    lamp->SetKeyValue("model", "models/actor.kmdl");
    lamp->ChangeGameClass("actor");
    // Each case builds on those before it. Once "walk" is chosen, it plays on though use_animgraph
    // goes to 0 and the sequence changes; when the graph is cleared, "idle" gets its turn. A graph
    // that fails also falls back to the sequence. A new model is told everything again, parameters
    // before the graph.
    const struct {
        const char *key, *value, *expected;
    } cases[] = {
        {"defaultanim", "wave", "sequence wave; "},
        {"use_animgraph", "1", "graph ; "},
        {"graph", "walk", "graph walk; "},
        {"use_animgraph", "0", "graph walk; "},
        {"defaultanim", "idle", "graph walk; "},
        {"graph", "", "sequence idle; "},
        {"graph", "broken", "graph broken; sequence idle; "},
        {"mood", "happy", "mood happy; "},
        {"model", "models/other.kmdl", "mood happy; graph broken; sequence idle; "},
    };
    Take();
    for (const auto& [key, value, expected] : cases) {
        lamp->SetKeyValue(key, value);
        // Looks for a part of the log, as a change can make the helper tell the model more than
        // what the case is about.
        EXPECT_THAT(Take(), testing::HasSubstr(expected)) << key << " " << value;
    }
}

TEST_F(ModelHelperTest, GraphsBelongToTheModelWhoseAnimationsItHas) {
    m_Workspace.Write("content/village/models/human.kmdl", "");
    // The text of the graph's file is the path of the model that it belongs to.
    m_Workspace.Write("content/village/graphs/walk.kanmgrph", "models/human.kmdl");
    // The files were written behind the asset system's back, so it is told of both.
    for (const char* path : {"models/human.kmdl", "graphs/walk.kanmgrph"})
        g_pAssetSystem->NotifyPathChanged((std::string("c:/content/village/") + path).c_str());
    lamp->SetKeyValue("model", "models/lamp.kmdl");
    lamp->AttachHelper(CreateMapHelper({"studio", {}, KeyValues3()}, *lamp, MapHelperLevel::ForEditing));
    const auto describe = [&] {
        std::string values;
        for (const ToolAttrStringChoice_t& choice : GetAnimGraphChoices(*lamp))
            values += std::string(choice.text) + "; ";
        return values;
    };
    // The lamp shows lamp.kmdl but has the animations of human.kmdl, and it is the latter's graph
    // that is offered.
    EXPECT_EQ(describe(), "Default Value; graphs/walk.kanmgrph; ");
    // The cast holds because the fixture's factory makes no other kind of model.
    auto* model = static_cast<TestModel*>(lamp->FindHelper<CModelHelper>()->GetInstance());
    model->animated = "models/lamp.kmdl";
    EXPECT_EQ(describe(), "No matching animgraphs.; ");
    model->animated = ""; // it has no animations
    EXPECT_EQ(describe(), "");
}

// Follows one snapshot through the life of its user. Light alone makes none; paint makes one for
// the mesh, with the helper as its user. The user leaves with the helper or the entity, while the
// snapshot stays in the map, so the pointer to it is used to the end.
TEST_F(ModelHelperTest, TheMapRemembersWhatItsModelsWerePaintedOn) {
    lamp->SetKeyValue("model", "models/lamp.kmdl");
    lamp->AttachHelper(CreateMapHelper({"studio", {}, KeyValues3()}, *lamp, MapHelperLevel::ForEditing));
    CMapRootElement& root = *m_Map.GetRootElement();
    SetExtraVertexField(*lamp, 0, 0, "PerVertexLighting", std::vector<Vector4D>(3));
    EXPECT_EQ(root.m_ReferencedMeshSnapshots.Count(), 0) << "that isn't paint";
    SetExtraVertexField(*lamp, 0, 0, "VertexPaintBlendParams", std::vector<Vector4D>(3));
    const CDmeReferencedMeshSnapshot* snapshot = FindMeshSnapshot(root, "models/lamp.kmdl", "");
    ASSERT_TRUE(snapshot);
    EXPECT_EQ(snapshot->m_DrawCalls.Count(), 1);
    EXPECT_EQ(snapshot->GetUsers().size(), 1u);
    lamp->DestroyHelpers();
    EXPECT_TRUE(snapshot->GetUsers().empty());
    // The entity has kept its paint, so attaching a new helper is enough to make it a user again.
    lamp->AttachHelper(CreateMapHelper({"studio", {}, KeyValues3()}, *lamp, MapHelperLevel::ForEditing));
    EXPECT_EQ(snapshot->GetUsers().size(), 1u) << "as after the map was opened";
    m_Map.DeleteNode(lamp);
    EXPECT_TRUE(snapshot->GetUsers().empty());
    EXPECT_EQ(root.m_ReferencedMeshSnapshots.Count(), 1) << "another lamp may be painted";
}

TEST_F(ModelHelperTest, PaintInAPrefabIsRememberedByThePrefabsMap) {
    {
        // This document is closed at the end of the block, before the prefab opens the file that
        // it saved.
        CMapDoc room;
        ASSERT_TRUE(room.NewMap("maps/room.kmap"));
        room.CreateNode<CMapEntity>("")->SetKeyValue("model", "models/lamp.kmdl");
        ASSERT_TRUE(room.SaveMapFile());
    }
    auto* prefab = m_Map.CreateNode<CMapPrefab>("prefab");
    prefab->SetTargetMapPath("maps/room.kmap");
    ASSERT_TRUE(prefab->GetTargetWorld());
    // This entity lives in the prefab's own map, so its root element isn't that of m_Map. The
    // snapshot is looked for in the entity's root.
    CMapEntity& inside = *prefab->GetTargetWorld()->GetAllChildrenOfType<CMapEntity>()[0];
    inside.AttachHelper(CreateMapHelper({"studio", {}, KeyValues3()}, inside, MapHelperLevel::ForEditing));
    SetExtraVertexField(inside, 0, 0, "VertexPaintBlendParams", std::vector<Vector4D>(3));
    const CDmeReferencedMeshSnapshot* snapshot = FindMeshSnapshot(*inside.GetRootElement(), "models/lamp.kmdl", "");
    ASSERT_TRUE(snapshot);
    EXPECT_EQ(snapshot->GetUsers().size(), 1u);
    inside.DestroyHelpers();
    EXPECT_TRUE(snapshot->GetUsers().empty());
}

// With a scale of -2, the heights 0 and 4 become 0 and -8. The two must also change places, so
// that the lower corner of the box stays the lower one.
TEST_F(ModelHelperTest, MirroredModelsHaveTheirSize) {
    lamp->SetKeyValue("model", "models/lamp.kmdl");
    lamp->AttachHelper(CreateMapHelper({"studio", {}, KeyValues3()}, *lamp, MapHelperLevel::ForEditing));
    for (const float scale : {1.0f, -2.0f}) {
        lamp->SetScales({1, 1, scale});
        m_Map.FrameUpdate();
        EXPECT_EQ(lamp->GetLocalBounds(), scale > 0 ? AABB_t({-1, -1, 0}, {1, 1, 4}) : AABB_t({-1, -1, -8}, {1, 1, 0}));
    }
}

// Needs no fixture, since the settings are read from the description alone. The flags add up: 0x23
// is casting shadows (0x1), the default (0x2) and belonging to the game (0x20); static adds 0x4
// and a tint by light mode 0x8. Models for the editor lack 0x2 and 0x20, and cast shadows only
// when told to. Behind "fixedbounds", the word "static" adds nothing.
TEST(ModelHelper, ReadsWhatTheGameSays) {
    using enum ModelHelperSettings_t::Bounds;
    const struct {
        CFGDClassHelper description;
        const char* model;
        ModelHelperSettings_t::Bounds bounds;
        uint32_t flags;
    } cases[] = {
        {{"model", {"nobounds", "castshadows"}, KeyValues3()}, "", None, 0x23},
        {{"model", {"models/a.kmdl", "static"}, KeyValues3()}, "models/a.kmdl", Normal, 0x27},
        {{"model", {"fixedbounds", "static"}, KeyValues3()}, "", Fixed, 0x23},
        {{"editormodel", {"castshadows"}, KeyValues3()}, "", Normal, 0x1},
        {{"editormodel", {"models/a.kmdl"}, KeyValues3()}, "models/a.kmdl", Normal, 0},
        {{"studio", {"editormodel"}, KeyValues3()}, "", Normal, 0},
        {{"studio", {"lightModeTint", "255 0 0", "0 0 255"}, KeyValues3()}, "", Normal, 0x2b},
    };
    for (const auto& [description, model, bounds, flags] : cases) {
        const ModelHelperSettings_t settings = ModelHelperSettings_t::Read(description, nullptr);
        EXPECT_STREQ(settings.modelName.Get(), model);
        EXPECT_EQ(settings.bounds, bounds);
        EXPECT_EQ(settings.flags, flags) << description.name.Get();
    }
    // Takes the case with the two tints by its index, so a case added before it shifts this. The
    // alpha isn't in the text and comes out as 255.
    EXPECT_EQ(ModelHelperSettings_t::Read(cases[6].description, nullptr).tints[1], Color(0, 0, 255, 255));
}

// Each level makes the helpers that its documents need: a model is made from ForBuilding on, a
// studio model from ForViewing on. Names match in either case.
TEST_F(ModelHelperTest, DocumentsMakeTheHelpersThatTheyNeed) {
    lamp->SetKeyValue("model", "models/lamp.kmdl");
    using enum MapHelperLevel;
    const struct {
        const char* name;
        MapHelperLevel level;
        bool isMade;
    } cases[] = {{"model", None, false},
                 {"Model", ForBuilding, true},
                 {"studio", ForBuilding, false},
                 {"studio", ForViewing, true},
                 {"balloon", ForViewing, false}};
    LogCapture warnings;
    for (const auto& [name, level, isMade] : cases)
        EXPECT_EQ(CreateMapHelper({name, {}, KeyValues3()}, *lamp, level) != nullptr, isMade) << name;
    // The unknown "balloon" was asked for above, but below ForEditing nobody is warned.
    EXPECT_EQ(warnings.text, "");
    // "global" makes no warning. "balloon" makes a single one, although it is asked for twice in
    // different letters.
    for (const char* name : {"global", "balloon", "BALLOON"})
        CreateMapHelper({name, {}, KeyValues3()}, *lamp, ForEditing);
    EXPECT_EQ(warnings.text, "Can't find helper 'balloon' - fgd error?\n");
}

TEST_F(ModelHelperTest, BakedLightGoesWithTheKeyThatAsksForIt) {
    lamp->SetKeyValue("model", "models/lamp.kmdl");
    lamp->AttachHelper(CreateMapHelper({"studio", {}, KeyValues3()}, *lamp, MapHelperLevel::ForEditing));
    auto* instance = m_Map.CreateNode<CMapInstance>("");
    auto* group = m_Map.CreateNode<CMapGroup>("");
    group->AddChild(lamp);
    // The lamp is now also seen through the instance, which is the view that has to lose its
    // light.
    instance->SetTarget(group);
    SetExtraVertexField(*lamp, 0, 0, "PerVertexLighting", std::vector<Vector4D>(3));
    // Ends the fixture's own step, so that the change below becomes a step that can be undone by
    // itself. The PushUndo at the end gives the fixture back a step to close.
    g_pDataModel->PopUndo();
    Take();
    {
        const CUndoScope step("Don't bake");
        lamp->SetKeyValue("bakelighting", "0");
    }
    // The whole log is compared: the view is named by the path through the instance, and it is
    // told once.
    EXPECT_EQ(Take(), "no light at " + std::string(FormatNodeIDPath({instance}, *lamp)) + "; ");
    const auto isLit = [&] { return GetExtraVertexField(*lamp, 0, 0, "PerVertexLighting").has_value(); };
    EXPECT_FALSE(isLit());
    // The light has to come and go in the same step as the key. The second round shows that a redo
    // leaves things fit for another undo.
    for (int i = 0; i < 2; ++i) {
        g_pDataModel->Undo();
        EXPECT_TRUE(isLit()) << i;
        g_pDataModel->Redo();
        EXPECT_FALSE(isLit()) << i;
    }
    g_pDataModel->PushUndo("Test");
}

// The two classes differ only in the word "static". Rebuilding the helpers of the static one keeps
// the light; changing to the other class takes the light and leaves the paint.
TEST_F(ModelHelperTest, OnlyModelsThatStandStillHaveBakedLight) {
    m_Workspace.Write("game/village/props.fgd", R"(
        @PointClass studio(static) = prop_still : "Still" [ model(studio) : "Model" ]
        @PointClass studio() = prop_moving : "Moving" [ model(studio) : "Model" ])");
    FGDErrors_t errors;
    const CUtlString files[] = {"props.fgd"};
    ASSERT_TRUE(LoadFGDFiles(GetEditorOptions().GetGameDataForModify(), files, errors));
    lamp->SetKeyValue("model", "models/lamp.kmdl");
    lamp->ChangeGameClass("prop_still");
    for (const char* name : {"PerVertexLighting", "VertexPaintTintColor"})
        SetExtraVertexField(*lamp, 0, 0, name, std::vector<Vector4D>(3));
    lamp->RebuildHelpers();
    const auto count = [&](const char* name) { return GetExtraVertexField(*lamp, 0, 0, name).value().size(); };
    EXPECT_EQ(count("PerVertexLighting"), 3u);
    lamp->ChangeGameClass("prop_moving");
    // The field is still found here, as value() would throw otherwise, but it has no values left.
    EXPECT_EQ(count("PerVertexLighting"), 0u);
    EXPECT_EQ(count("VertexPaintTintColor"), 3u);
}

// Follows the data from being set, through saving and loading, to being removed field by field.
// The attribute on the entity has to last as long as there is data in it, and go with the last
// field.
TEST_F(ModelHelperTest, VertexDataBelongsToTheEntity) {
    const Vector4D values[] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}};
    EXPECT_TRUE(SetExtraVertexField(*lamp, 0, 0, "PerVertexLighting", values));
    EXPECT_TRUE(SetExtraVertexField(*lamp, 0, 0, "PerVertexLighting", values));
    EXPECT_TRUE(SetExtraVertexField(*lamp, 0, 0, "VertexPaintTintColor", values));
    EXPECT_TRUE(SetExtraVertexField(*lamp, 1, 0, "VertexPaintTintColor", values));
    const CDmExtraVertexStream* stream = GetExtraVertexData(*lamp)->FindStream(0, 0);
    // A state for each field, in the order they were made: the light was set twice and has 2, the
    // paint once and has 1. Setting equal values again counts too.
    EXPECT_THAT(stream->m_FieldDataStates.Get(), testing::ElementsAre(2, 1));
    ASSERT_TRUE(m_Map.SaveMapFile("maps/lit.kmap"));
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/lit.kmap"));
    // The loaded node is another object, so it is found by the reference ID that was saved with
    // it.
    const CMapNode* same = loaded.GetWorld()->FindNodeByReferenceID(lamp->m_nReferenceID);
    ASSERT_TRUE(same);
    EXPECT_THAT(GetExtraVertexField(*same, 0, 0, "PerVertexLighting").value(), testing::ElementsAreArray(values));

    EXPECT_TRUE(RemoveExtraVertexField(*lamp, 0, 0, "PerVertexLighting"));
    EXPECT_THAT(GetExtraVertexField(*lamp, 0, 0, "VertexPaintTintColor").value(), testing::ElementsAreArray(values))
        << "what was painted stays";
    // The function says how many vertices each draw call has now. Mesh 0 has 3, as many as were
    // stored, and stays; mesh 1 has 4 against 3 stored and is dropped.
    DropMismatchedStreams(*lamp, [](int mesh, int) { return mesh == 0 ? 3 : 4; });
    EXPECT_FALSE(GetExtraVertexField(*lamp, 1, 0, "VertexPaintTintColor"));
    EXPECT_TRUE(RemoveExtraVertexField(*lamp, 0, 0, "VertexPaintTintColor"));
    EXPECT_FALSE(lamp->GetAttribute("extra_vertex_data"));

    SetExtraVertexField(*lamp, 0, 0, "PerVertexLighting", values);
    // Writes a field of three-part vectors straight into the vertex data, since
    // SetExtraVertexField is given four-part ones. Removing the light then must not take the
    // attribute with it.
    CDmeVertexData& vertices = *GetExtraVertexData(*lamp)->FindStream(0, 0)->m_VertexData;
    vertices.SetField<Vector>(
        vertices.CreateField("bent", DmAttributeType_t::Vector3Array), std::array<Vector, 3>(), std::array{0, 1, 2});
    RemoveExtraVertexField(*lamp, 0, 0, "PerVertexLighting");
    EXPECT_TRUE(lamp->GetAttribute("extra_vertex_data")) << "it has data of other types";
}

} // namespace
