/*
 * Checks which files a .kmdl model refers to and how its text changes when they move. Model and
 * Scene build the texts of models and of the .smd scenes they show, and ListModel turns the
 * children of a loaded model into one string. The later tests also go through the assets cache,
 * which has to be updated after each change on disk before its referrers are asked for. A
 * recurring matter is that scenes name materials but aren't rewritten themselves, so the model has
 * to bridge the difference.
 */
#include "copyrename/assetscache.h"
#include "list_handler.h"
#include "morv0/kv3text.h"
#include "moves.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

std::string Model(std::string_view nodes,
                  std::string_view format = "modeldoc32:version{c5dcef98-b629-46ab-88e3-a17c005c935e}") {
    return "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} format:" + std::string(format) +
           " -->\n{ rootNode = { _class = \"RootNode\" children = [ " + std::string(nodes) + " ] } }\n";
}

// A scene with these materials, one triangle each.
std::string Scene(std::initializer_list<const char*> materials) {
    // The smallest useful .smd: one bone, its pose at time 0 and a triangle for each material. A
    // vertex line holds the bone, position, normal and texture coordinates, so 0 1 0 0 0 0 1 1 0
    // is bone 0 at (1, 0, 0) with normal (0, 0, 1) and coordinates (1, 0).
    std::string text = "version 1\nnodes\n0 \"root\" -1\nend\nskeleton\ntime 0\n0 0 0 0 0 0 0\nend\ntriangles\n";
    for (const char* material : materials)
        text += std::string(material) + "\n0 0 0 0 0 0 1 0 0\n0 1 0 0 0 0 1 1 0\n0 0 1 0 0 0 1 0 1\n";
    return text + "end\n";
}

std::string ListModel(std::string_view nodes) {
    // There is no body.kmat beside the model, just one in materials/heroes, and no cloth.kmat at
    // all. So the cases can tell a material that a search path finds from one that keeps its plain
    // name.
    const TestWorkspace workspace{{"content/village/a.kmdl", Model(nodes)},
                                  {"content/village/a.smd", Scene({"materials/skin", "body"})},
                                  {"content/village/b.smd", Scene({"materials/skin", "cloth"})},
                                  {"content/village/a.ksnap", ""},
                                  {"content/village/materials/skin.kmat", ""},
                                  {"content/village/materials/red.kmat", ""},
                                  {"content/village/materials/heroes/body.kmat", ""}};
    CCopyRename_LoadContext context("a.kmdl");
    FinishLoading(context);
    std::string names;
    // A question mark stands before an optional reference, and a space ends each name, the last
    // one too.
    for (const CCopyRename_Base* child : context.GetRootHandler()->GetDirectChildren())
        names += (child->m_nReferenceKind == EReferenceKind::Optional ? "?" : "") + child->m_sFileName + ' ';
    return names;
}

// A reference is listed whether or not its file exists, in lower case and with forward slashes.
// Being a file name isn't enough: the note, the names of an AnimOrder, an output and a key beside
// event_keys are passed over. Within event_keys, effect_name counts and gets its .kpcf, while
// FeEffectName and sound don't.
TEST(Model, RefersToWhatItsTextsName) {
    EXPECT_EQ(ListModel(R"({ _class = "AnimFile" source_filename = "Anims\\Walk.dmx" note = "was b.dmx" },
                           { _class = "X" path = resource:"sounds/step.ksnd" size = "1.5" snapshot = "a.ksnap" },
                           { _class = "AnimOrder" names = [ "skipped.dmx" ] },
                           { _class = "TextureGeneratorList" children = [
                             { output = "written.tga" ao_map = "occlusion.png" normal_map = "bumps.tga" } ] },
                           { _class = "AnimEvent" other = "skipped.kpcf"
                             event_keys = { effect_name = "explosion_big" FeEffectName = "no" sound = "boom.kpcf" } })"),
              "anims/walk.dmx sounds/step.ksnd a.ksnap occlusion.png bumps.tga explosion_big.kpcf ");
}

TEST(Model, RefersToTheMaterialsOfItsScenes) {
    // The scene a.smd names materials/skin and body, which become .kmat files. With the search
    // path, body is found in materials/heroes, while cloth isn't and stays cloth.kmat; skin is
    // listed once for both scenes. A disabled mesh makes its scene and materials optional. A remap
    // of body puts red.kmat in its place, whether it stands at the mesh or in the default group.
    // Assigning a material to all faces, or using a global default, leaves none of the scene's own
    // materials.
    static constexpr struct {
        const char *nodes, *children;
    } kCases[] = {
        {R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "a.smd" } ] })",
         "a.smd materials/skin.kmat body.kmat "},
        {R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "a.smd" children = [
             { _class = "RenderMeshAppendFile" filename = "b.smd" },
             { _class = "RenderMeshMarkup" material_search_path = "materials/heroes" } ] } ] })",
         "a.smd b.smd materials/skin.kmat materials/heroes/body.kmat cloth.kmat "},
        {R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "a.smd" disabled = true } ] })",
         "?a.smd ?materials/skin.kmat ?body.kmat "},
        {R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "a.smd" children = [
             { _class = "ReplaceMeshMaterials" remaps = [ { from = "body" to = "materials/red.kmat" } ] } ] } ] })",
         "a.smd materials/red.kmat materials/skin.kmat "},
        {R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "a.smd" children = [
             { _class = "Assign Material to Faces" material_name = "materials/red.kmat" assign_to_all_faces = true } ] } ] })",
         "a.smd materials/red.kmat "},
        {R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "a.smd" } ] },
            { _class = "MaterialGroupList" children = [ { _class = "DefaultMaterialGroup" note = "once was old.kmat"
              remaps = [ { from = "body.kmat" to = "materials/red.kmat" } ] } ] })",
         "a.smd materials/red.kmat materials/skin.kmat "},
        {R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "a.smd" } ] },
            { _class = "MaterialGroupList" children = [ { _class = "DefaultMaterialGroup"
              use_global_default = true global_default_material = "materials/red.kmat" } ] })",
         "a.smd materials/red.kmat "},
    };
    for (const auto& [nodes, children] : kCases) EXPECT_EQ(ListModel(nodes), children) << nodes;
}

TEST(Model, LeadsToMovedFiles) {
    // A scene goes on naming its materials, so that the model has to say what they are now.
    static constexpr struct {
        const char *before, *after;
    } kCases[] = {
        {R"({ _class = "AnimFile" source_filename = "Anims\\Walk.dmx" },
            { _class = "AnimEvent" event_keys = { effect_name = resource_name:"boom" } })",
         R"({ _class = "AnimFile" source_filename = "anims/run.dmx" },
            { _class = "AnimEvent" event_keys = { effect_name = resource_name:"bang.kpcf" } })"},
        {R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "a.smd" } ] })",
         R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "b.smd" } ] },
            { _class = "MaterialGroupList" children = [ { _class = "DefaultMaterialGroup"
              note = "Automatically generated when renaming material body.kmat to skin/body.kmat"
              remaps = [ { from = "body.kmat" to = "skin/body.kmat" }, { from = "red.kmat" to = "red.kmat" } ] } ] })"},
        {R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "a.smd" children = [
              { _class = "ReplaceMeshMaterials" remaps = [ { from = "red.kmat" to = "body.kmat" } ] } ] } ] },
            { _class = "MaterialGroupList" children = [ { _class = "DefaultMaterialGroup"
              remaps = [ { from = "body.kmat" to = "body.kmat" } ] } ] })",
         R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "b.smd" children = [
              { _class = "ReplaceMeshMaterials" remaps = [ { from = "red.kmat" to = "skin/body.kmat" } ] } ] } ] },
            { _class = "MaterialGroupList" children = [ { _class = "DefaultMaterialGroup"
              remaps = [ { from = "body.kmat" to = "skin/body.kmat" } ] } ] })"},
        // What a disabled group says stays without effect.
        {R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "c.smd" } ] },
            { _class = "MaterialGroupList" children = [ { _class = "DefaultMaterialGroup" disabled = true
              use_global_default = true remaps = [ { from = "body.kmat" to = "red.kmat" } ] } ] })",
         R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "c.smd" } ] },
            { _class = "MaterialGroupList" children = [ { _class = "DefaultMaterialGroup" disabled = true
              use_global_default = true remaps = [ { from = "body.kmat" to = "red.kmat" } ] },
              { _class = "DefaultMaterialGroup"
                note = "Automatically generated when renaming material body.kmat to skin/body.kmat"
                remaps = [ { from = "body.kmat" to = "skin/body.kmat" } ] } ] })"},
        {R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "c.smd" } ] },
            { _class = "MaterialGroupList" disabled = true children = [ { _class = "MaterialGroup" name = "old" } ] })",
         R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "c.smd" } ] },
            { _class = "MaterialGroupList" disabled = false children = [
              { _class = "MaterialGroup" name = "old" disabled = true },
              { _class = "DefaultMaterialGroup"
                note = "Automatically generated when renaming material body.kmat to skin/body.kmat"
                remaps = [ { from = "body.kmat" to = "skin/body.kmat" } ] } ] })"},
    };
    for (const auto& [before, after] : kCases) {
        const TestWorkspace workspace{{"content/village/a.kmdl", Model(before)},
                                      {"content/village/a.smd", Scene({"body", "red"})},
                                      {"content/village/c.smd", Scene({"body", "without_a_file"})},
                                      {"content/village/body.kmat", ""},
                                      {"content/village/red.kmat", ""}};
        CCopyRename_LoadContext context("a.kmdl"), copies("");
        FinishLoading(context);
        // The clone is made after loading has finished, and the rewriting below uses the clone
        // alone. So it shows that a cloned handler carries what a rewrite needs.
        copies.CloneHandler(*context.GetRootHandler());
        const RewriteResult result = RewriteReferences(copies,
                                                       "a.kmdl",
                                                       MoveFiles(copies,
                                                                 {{"anims/walk.dmx", "anims/run.dmx"},
                                                                  {"boom.kpcf", "bang.kpcf"},
                                                                  {"a.smd", "b.smd"},
                                                                  {"body.kmat", "skin/body.kmat"}}));
        EXPECT_TRUE(result.success) << result.report;
        // The texts are compared as parsed trees, because their layout may differ. The result is
        // loaded as a ModelDoc, which also checks that its header still fits.
        CKeyValues3Context expected, actual;
        EXPECT_TRUE(LoadKV3(&expected, nullptr, Model(after)));
        EXPECT_TRUE(LoadKV3(&actual, nullptr, workspace.Read("content/village/a.kmdl"), g_KV3Format_ModelDoc));
        EXPECT_TRUE(actual.Root()->IsEqual(*expected.Root())) << workspace.Read("content/village/a.kmdl");
    }
}

TEST(Model, KeepsTheMaterialsOfASceneThatCantBeRead) {
    const TestWorkspace workspace{
        {"content/village/lamp.kmdl",
         Model(R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "lamp.smd" } ] })")},
        {"content/village/lamp.smd", Scene({"brass"})},
        {"content/village/brass.kmat", ""}};
    GetAssetsCache().UpdateCacheWithUI(nullptr);
    EXPECT_EQ(GetAssetsCache().GetReferrers("brass.kmat"), CUtlVector<CUtlString>{"lamp.kmdl"});
    // Text such as a failed merge leaves behind, which no reader can take for a scene.
    std::string noScene;
    for (int line = 0; line < 200; ++line) noScene += "<<<<<<< HEAD\n";
    workspace.Write("content/village/lamp.smd", noScene);
    GetAssetsCache().UpdateCacheWithUI(nullptr);
    // The cache keeps the materials it last knew. Otherwise brass.kmat would look unused just
    // because the scene can't be read for now.
    EXPECT_EQ(GetAssetsCache().GetReferrers("brass.kmat"), CUtlVector<CUtlString>{"lamp.kmdl"});
    CCopyRename_LoadContext context("lamp.kmdl");
    FinishLoading(context);
    // Without the scene it isn't known which materials the model has to remap, so the rewrite is
    // refused rather than done in part.
    const RewriteResult refused =
        RewriteReferences(context, "lamp.kmdl", MoveFiles(context, {{"brass.kmat", "x.kmat"}}));
    EXPECT_FALSE(refused.success);
    EXPECT_NE(refused.report.find("A scene or prefab of lamp.kmdl can't be read"), std::string::npos) << refused.report;

    // Once the scene can be read again, what it says replaces the remembered materials.
    workspace.Write("content/village/lamp.smd", Scene({"iron"}));
    GetAssetsCache().UpdateCacheWithUI(nullptr);
    EXPECT_EQ(GetAssetsCache().GetReferrers("brass.kmat"), CUtlVector<CUtlString>{});
    EXPECT_EQ(GetAssetsCache().GetReferrers("iron.kmat"), CUtlVector<CUtlString>{"lamp.kmdl"});
}

TEST(Model, TakesOverTheMaterialsOfItsPrefabs) {
    // The cache outlives a test, and the one above has a lamp.kmdl of its own.
    ForgetAssetsCache();
    // The foot shows the ring, which shows the foot again. What the foot replaces counts for the whole model.
    const TestWorkspace workspace{
        {"content/village/lamp.kmdl", Model(R"({ _class = "Prefab" target_file = "foot.kmdl_prefab" })")},
        {"content/village/gate.kmdl",
         Model(R"({ _class = "Prefab" target_file = "ring.kmdl_prefab" disabled = true })")},
        {"content/village/foot.kmdl_prefab",
         Model(R"({ _class = "PrefabList" children = [ { _class = "Prefab" target_file = "ring.kmdl_prefab" } ] },
                  { _class = "MaterialGroupList" children = [ { _class = "DefaultMaterialGroup"
                    remaps = [ { from = "iron" to = "steel.kmat" } ] } ] })")},
        {"content/village/ring.kmdl_prefab",
         Model(R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "ring.smd" } ] },
                  { _class = "PrefabList" children = [ { _class = "Prefab" target_file = "foot.kmdl_prefab" } ] })")},
        {"content/village/ring.smd", Scene({"brass", "iron"})},
        {"content/village/disc.smd", Scene({"iron"})},
        {"content/village/brass.kmat", ""},
        {"content/village/iron.kmat", ""},
        {"content/village/steel.kmat", ""}};
    // Updates the cache before each question, so that the files written in between count.
    const auto referrers = [](const char* name) {
        GetAssetsCache().UpdateCacheWithUI(nullptr);
        std::string names;
        for (const CUtlString& referrer : GetAssetsCache().GetReferrers(name)) names += referrer + ' ';
        return names;
    };
    // Both models reach ring.smd, the lamp by way of the foot and the gate directly. For the lamp
    // the foot turns iron into steel.kmat, so iron.kmat is left to the gate. steel.kmat is listed
    // for the foot, whose remap names it, and not for the lamp.
    EXPECT_EQ(referrers("brass.kmat"), "gate.kmdl lamp.kmdl ");
    EXPECT_EQ(referrers("iron.kmat"), "gate.kmdl ");
    EXPECT_EQ(referrers("steel.kmat"), "foot.kmdl_prefab ");
    CCopyRename_LoadContext context("gate.kmdl");
    FinishLoading(context);
    // The gate's prefab is disabled, which makes even the materials found through it optional.
    EXPECT_EQ(context.FindHandler("brass.kmat")->m_nReferenceKind, EReferenceKind::Optional);

    // Changes of the scene and of the prefab reach the models.
    workspace.Write("content/village/ring.smd", Scene({"steel"}));
    // The ring's scene now names steel itself, so both models refer to steel.kmat directly, in
    // addition to the foot.
    EXPECT_EQ(referrers("brass.kmat"), "");
    EXPECT_EQ(referrers("steel.kmat"), "foot.kmdl_prefab gate.kmdl lamp.kmdl ");
    workspace.Write("content/village/ring.kmdl_prefab", "<<<<<<< HEAD");
    // As with a scene, a prefab that can't be read leaves the last known referrers in place.
    EXPECT_EQ(referrers("steel.kmat"), "foot.kmdl_prefab gate.kmdl lamp.kmdl ");
    // The ring now shows iron by disc.smd and no longer leads to the foot. In the lamp the foot
    // still replaces iron, so the gate alone refers to iron.kmat and the foot alone to steel.kmat.
    workspace.Write(
        "content/village/ring.kmdl_prefab",
        Model(R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "disc.smd" } ] })"));
    EXPECT_EQ(referrers("steel.kmat"), "foot.kmdl_prefab ");
    EXPECT_EQ(referrers("iron.kmat"), "gate.kmdl ");
}

// An older format is still read for its references, but its text isn't rewritten. A file that is
// no model at all doesn't count as obsolete.
TEST(Model, OfAnOlderFormatIsListedAndNamedAsSuch) {
    const TestWorkspace workspace{{"content/village/a.kmdl",
                                   Model(R"({ _class = "RenderMeshFile" filename = "a.smd" })",
                                         "modeldoc28:version{fb63b6ca-f435-4aa0-a2c7-c66ddc651dca}")},
                                  {"content/village/a.smd", Scene({"body"})},
                                  {"content/village/b.kmdl", "no model"}};
    CCopyRename_LoadContext old("a.kmdl"), broken("b.kmdl");
    FinishLoading(old);
    FinishLoading(broken);
    EXPECT_TRUE(old.GetRootHandler()->IsObsoleteFormat());
    EXPECT_EQ(Names(old.GetRootHandler()->GetDirectChildren()), "a.smd ");
    // Moving the model itself changes nothing that its text names, so this succeeds. A move of
    // a.smd would need a new text and is refused.
    EXPECT_TRUE(RewriteReferences(old, "a.kmdl", MoveFiles(old, {{"a.kmdl", "c.kmdl"}})).success);
    const RewriteResult refused = RewriteReferences(old, "a.kmdl", MoveFiles(old, {{"a.smd", "c.smd"}}));
    EXPECT_FALSE(refused.success);
    EXPECT_NE(refused.report.find("Obsolete model format, cannot be updated. a.kmdl"), std::string::npos);
    EXPECT_FALSE(broken.GetRootHandler()->IsObsoleteFormat());
}

} // namespace
