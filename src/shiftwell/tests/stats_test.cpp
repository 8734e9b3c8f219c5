// What the statistics say about small assets, and about the sample content.

#include "shiftwell/statistics/stats.h"

#include "common/resourceblocks.h"
#include "content/props.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "iface/toolframework.h"
#include "mapdoc/alltypes/alltypes.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/entities/entity.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "modeldoc/nodetype.h"
#include "morv0/keyvalues3.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"
#include "shiftwell/statistics/statsdialog.h"
#include "shiftwell/statistics/statseditors.h"
#include "shiftwell/statistics/statsgather.h"
#include "shiftwell/statistics/statsrows.h"
#include "shiftwell/statistics/statsselectdialog.h"
#include "standin/resourcefile.h"
#include "standin/testworkspace.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <QApplication>
#include <QTableView>

namespace {

using testing::ElementsAre;

constexpr uint8_t kDXT1 = 1;

// The file gets a header and no pixels, so the figures tests see for a texture come from the
// header. 10 levels are the full chain for 512x256.
std::string CompiledTexture(uint16_t width, uint16_t height, uint8_t mipCount) {
    const TextureHeader_t header{.version = 1,
                                 .flags = 0,
                                 .unused = {},
                                 .width = width,
                                 .height = height,
                                 .count = 1,
                                 .format = kDXT1,
                                 .mipCount = mipCount,
                                 .unused2 = 0,
                                 .extraDataOffset = 0,
                                 .extraDataCount = 0};
    const ResourceBlock block{RESOURCE_DATA, {reinterpret_cast<const char*>(&header), sizeof(header)}};
    return WriteResourceFile({&block, 1});
}

// Two cubes with edges of 10, one on top of the other. Each has 6 sides of 2 triangles, so a box
// brings 12 triangles and the chest 24; the counts in the tests below rest on this.
constexpr PropBox kBox[] = {{"wood", {0, 0, 0}, {10, 10, 10}}, {"iron", {0, 0, 10}, {10, 10, 20}}};

// The references are chosen for their edge cases: a.kpcf and b.kpcf refer to each other and both
// use wood.kmat, lost.ktex has no compiled file, and just one of the two materials names a shader.
struct Content : TestWorkspace {
    Content()
        : TestWorkspace{
              {"content/village/materials/village/wood.kmat",
               "Layer0\n{\n shader \"village.kfx\"\n TextureColor \"wood.ktex\"\n}\n"},
              {"content/village/materials/village/iron.kmat", "Layer0\n{\n TextureColor \"iron.ktex\"\n}\n"},
              {"content/village/wood.ktex", ""},
              {"game/village/wood.ktex_c", CompiledTexture(512, 256, 10)},
              {"content/village/iron.ktex", ""},
              {"game/village/iron.ktex_c", CompiledTexture(64, 64, 1)},
              {"content/village/lost.ktex", ""},
              {"content/village/a.kpcf", "b.kpcf materials/village/wood.kmat lost.ktex notes.kdata"},
              {"content/village/b.kpcf", "a.kpcf materials/village/wood.kmat"},
              {"content/village/notes.kdata", ""},
              {"content/village/models/village/chest.dmx", PropScene({"chest", kBox})},
              {"content/village/models/village/chest.kmdl", PropModel({"chest", kBox})},
          } {
        if (!IsModelDocLibInitialized()) InitModelDocLib();
    }
};

// Load works in steps and returns true when it is done, hence the empty loop. Totals come last,
// since they add up what loading found. References from Find must not outlive the returned tree.
std::shared_ptr<CStatsTree> LoadStats(const char* name) {
    auto tree = std::make_shared<CStatsTree>(g_pAssetSystem->FindAsset(name));
    while (!tree->Load(1)) {
    }
    tree->ComputeTotals();
    return tree;
}

// Takes the first node whose own name or source node name fits; the second is how tests find a
// mesh by its name in the map, such as "floor". When nothing fits, the test is marked as failed
// and the root is returned, so that the caller still has a valid reference.
CStats_Base& Find(const CStatsTree& tree, std::string_view name) {
    for (const auto& stats : tree.GetNodes())
        if (stats->name == name || stats->sourceNodeName == name) return *stats;
    ADD_FAILURE() << name;
    return *tree.GetRoot();
}

// wood.kmat is reached from a.kpcf and from b.kpcf, which gives it 2 instances, yet its texture's
// memory enters the root once. The 5 nodes are both .kpcf files, wood.kmat, wood.ktex and
// lost.ktex.
TEST(Stats, TexturesCountOnceAndCirclesEnd) {
    const Content content;
    const auto tree = LoadStats("a.kpcf");
    const CStats_Base &wood = Find(*tree, "wood.ktex"), &material = Find(*tree, "materials/village/wood.kmat");
    EXPECT_EQ(wood.dimensions, "512x256m10");
    EXPECT_EQ(wood.texels, 512 * 256);
    // DXT1 takes half a byte per texel, so the largest level alone is 65536 bytes; the smaller
    // levels must bring the sum above that.
    EXPECT_GT(wood.memory, 512 * 256 / 2);
    EXPECT_EQ(material.shader, "village.kfx");
    EXPECT_EQ(material.memory, wood.memory);
    EXPECT_EQ(material.instances, 2);
    EXPECT_EQ(tree->GetRoot()->memory, wood.memory);
    EXPECT_EQ(Find(*tree, "lost.ktex").dimensions, "<Not Loaded>");
    EXPECT_EQ(tree->GetNodes().size(), 5u); // data definitions have no statistics
    EXPECT_EQ(LoadStats("iron.ktex")->GetRoot()->note, "No Mips");
}

TEST(Stats, ModelsHaveTheGeometryOfTheirScenes) {
    const Content content;
    const auto tree = LoadStats("models/village/chest.kmdl");
    const CStats_Base& chest = *tree->GetRoot();
    EXPECT_EQ(chest.triangles, 24);
    // 12 sides of 10 by 10 make 1200 square units, which the statistics give as 12: the area is in
    // hundreds of square units.
    EXPECT_NEAR(chest.area, 12, 1e-3);
    ASSERT_EQ(chest.children.size(), 2u);
    EXPECT_EQ(chest.children[0]->triangles, 12);
    EXPECT_NEAR(chest.children[0]->texcoordArea, 1.5, 1e-3); // half a picture along each edge
    EXPECT_EQ(Find(*tree, "wood.ktex").triangles, 12);
    EXPECT_EQ(chest.memory, Find(*tree, "wood.ktex").memory + Find(*tree, "iron.ktex").memory);
}

// Inserts the text right behind the first place where "after" occurs. The ASSERT leaves just this
// function, which has to return void for it; the calling test goes on with the unchanged model,
// but is marked as failed.
void AddToChest(const Content& content, std::string_view after, const char* text) {
    std::string model = content.Read("content/village/models/village/chest.kmdl");
    ASSERT_NE(model.find(after), model.npos) << model;
    model.insert(model.find(after) + after.size(), text);
    content.Write("content/village/models/village/chest.kmdl", model);
}

// Gives it a skin that shows iron instead of wood.
void AddIronSkin(const Content& content) {
    AddToChest(content, "children = [", R"(
        { _class = "MaterialGroupList" children = [
            { _class = "MaterialGroup" name = "iron" remaps = [
                { from = "materials/village/wood.kmat" to = "materials/village/iron.kmat" } ] } ] },)");
}

// The wooden box keeps wood, because materials/gone.kmat doesn't exist, and the iron box changes
// to wood: 12 + 12 triangles on wood.ktex.
TEST(Stats, GeometryStaysWhenItsNewMaterialDoesNotExist) {
    const Content content;
    AddToChest(content, "_class = \"RenderMeshFile\"", R"( children = [ { _class = "ReplaceMeshMaterials" remaps = [
        { from = "materials/village/wood.kmat" to = "materials/gone.kmat" },
        { from = "materials/village/iron.kmat" to = "materials/village/wood.kmat" } ] } ] )");
    const auto tree = LoadStats("models/village/chest.kmdl");
    EXPECT_EQ(tree->GetRoot()->triangles, 24);
    EXPECT_EQ(Find(*tree, "wood.ktex").triangles, 24);
}

TEST(Stats, SkinsReplaceSomeMaterials) {
    const Content content;
    AddIronSkin(content);

    CStatsTree tree(g_pAssetSystem->FindAsset("models/village/chest.kmdl"));
    // The skin is chosen before the model has been read, so the choice has to be kept until Load
    // gets there. "Iron" must also find the group called "iron", whatever the case.
    ApplyModelSkin(tree, *tree.GetRoot(), "Iron"); // a map was read before the model
    while (!tree.Load(1)) {
    }
    const auto materials = [&](int mesh) {
        std::vector<std::string> names;
        for (const CStats_Base* child : tree.GetRoot()->children[mesh]->children)
            names.push_back(child->GetShortName());
        return names;
    };
    EXPECT_THAT(materials(0), ElementsAre("iron.kmat"));
    EXPECT_THAT(materials(1), ElementsAre("iron.kmat"));
    // A further skin adds its materials to those in use rather than replacing them. Asking for it
    // twice must not list wood.kmat twice.
    for (int i = 0; i < 2; ++i) ApplyModelSkin(tree, *tree.GetRoot(), "default");
    EXPECT_THAT(materials(0), ElementsAre("iron.kmat"));
    EXPECT_THAT(materials(1), ElementsAre("iron.kmat", "wood.kmat"));
}

// Both groups start from the materials of the scene: the first turns the wooden box to iron, the
// second the iron box to wood, 12 triangles each. Applied one after the other, wood would become
// iron and then wood again, and wood.ktex would have 24.
TEST(Stats, AllDefaultMaterialGroupsCount) {
    const Content content;
    AddToChest(content, "children = [", R"(
        { _class = "MaterialGroupList" children = [
            { _class = "DefaultMaterialGroup" remaps = [
                { from = "materials/village/wood.kmat" to = "materials/village/iron.kmat" } ] },
            { _class = "DefaultMaterialGroup" remaps = [
                { from = "materials/village/wood.kmat" to = "materials/gone.kmat" },
                { from = "materials/village/iron.kmat" to = "materials/village/wood.kmat" } ] } ] },)");
    const auto tree = LoadStats("models/village/chest.kmdl");
    EXPECT_EQ(Find(*tree, "wood.ktex").triangles, 12);
    EXPECT_EQ(Find(*tree, "iron.ktex").triangles, 12);
}

// --- Maps -----------------------------------------------------------------------------------------------

// A yard with two chests and a floor, a hidden barrel of iron, and a town in which the yard stands.
struct MapContent : Content {
    MapContent() {
        // The libraries are set up once per process, though each map test makes its own
        // MapContent; the factory for CMapNode tells whether it has happened.
        if (!g_pDataModel->HasElementFactory("CMapNode")) {
            g_pDataModel->AddElementClasses(g_MovieObjectClasses);
            InitMapDocLib(GetAllMapTypes());
            GetEditorOptions().Init();
        }
        const CDisableUndo noUndo;
        {
            CMapDoc yard;
            EXPECT_TRUE(yard.NewMap("maps/yard.kmap"));
            for (const char* className : {"prop_static", "prop_dynamic_override"}) AddChest(yard, className);
            AddFloor(yard, "floor", "materials/village/wood.kmat");
            CMapNode* const hidden[] = {AddFloor(yard, "cellar", "materials/village/iron.kmat")};
            yard.SetNodesHidden(hidden, true);
            EXPECT_TRUE(yard.SaveMapFile());
        }
        CMapDoc town(MAPDOC_NO_PREFABS);
        EXPECT_TRUE(town.NewMap("maps/town.kmap"));
        town.CreateNode<CMapPrefab>("yard")->SetTargetMapPath("maps/yard.kmap");
        EXPECT_TRUE(town.SaveMapFile());
        for (const char* map : {"yard", "town"})
            g_pAssetSystem->NotifyPathChanged(("c:/content/village/maps/" + std::string(map) + ".kmap").c_str());
    }

    static CMapEntity* AddChest(CMapDoc& map, const char* className) {
        auto* chest = map.CreateNode<CMapEntity>("chest");
        chest->SetGameClassName(className);
        chest->SetKeyValue("model", "models/village/chest.kmdl");
        return chest;
    }
    static CMapNode* AddFloor(CMapDoc& map, const char* name, const char* material) {
        auto* node = map.CreateNode<CMapMesh>(name);
        CTolmerPolyMesh& mesh = node->GetPolyMesh();
        const CPolygonMeshChangeGuard change(mesh, "Make");
        // This replaces the whole mesh, so streams and materials have to follow it. The grid has 2
        // squares of one unit, which gives 4 triangles and an area of 0.02.
        mesh = MakeGrid(2, 1);
        EnsureStandardStreams(mesh);
        AssignMaterialToFaces(mesh, mesh.GetAllFaces(), material);
        mesh.MarkAllFacesChanged(MESH_FACE_ADDED);
        return node;
    }
};

TEST(Stats, MapsCountWhatTheyPlace) {
    const MapContent content;
    const auto tree = LoadStats("maps/town.kmap");
    const CStats_Base &chest = Find(*tree, "models/village/chest.kmdl"), &floor = Find(*tree, "floor");
    // The first number counts meshes of the map itself, as with the floor below; the other two
    // count the two classes with which the yard places its chests.
    EXPECT_THAT(chest.instancesOf, ElementsAre(0, 1, 1));
    EXPECT_EQ(chest.instances, 2);
    EXPECT_EQ(floor.name, "yard_kmap_1.MESH");
    EXPECT_EQ(floor.triangles, 4);
    EXPECT_NEAR(floor.area, 0.02, 1e-5);
    EXPECT_THAT(floor.instancesOf, ElementsAre(1, 0, 0));
    EXPECT_TRUE(Find(*tree, "cellar").isHidden);
    EXPECT_FALSE(Find(*tree, "iron.ktex").isHidden); // the chests show it too
    // The chest's 24 triangles count once for two placements, and the hidden cellar counts as much
    // as the floor.
    EXPECT_EQ(tree->GetRoot()->triangles, 24 + 4 + 4);
    EXPECT_EQ(Find(*tree, "wood.ktex").triangles, 12 + 4);
}

TEST(Stats, ModelsShowTheirOwnMaterialsWhereAMapChoosesNoSkin) {
    const MapContent content;
    AddIronSkin(content);
    {
        const CDisableUndo noUndo;
        CMapDoc shop;
        ASSERT_TRUE(shop.NewMap("maps/shop.kmap"));
        for (const char* skin : {"iron", ""}) MapContent::AddChest(shop, "prop_static")->SetKeyValue("skin", skin);
        ASSERT_TRUE(shop.SaveMapFile());
        g_pAssetSystem->NotifyPathChanged("c:/content/village/maps/shop.kmap");
    }
    // The chest with the iron skin shows no wood at all, so the 12 triangles come from the wooden
    // box of the other chest.
    EXPECT_EQ(Find(*LoadStats("maps/shop.kmap"), "wood.ktex").triangles, 12);
}

TEST(Stats, EditorsSelectWhatWasPlaced) {
    const MapContent content;
    const auto tree = LoadStats("maps/town.kmap");
    CStats_Base &chest = Find(*tree, "models/village/chest.kmdl"), &yard = Find(*tree, "maps/yard.kmap");
    EXPECT_THAT(FindStatsUsers(Find(*tree, "wood.ktex"), StatsKind::Model), ElementsAre(&chest));
    EXPECT_THAT(FindStatsUsers(chest, StatsKind::Map), ElementsAre(&yard));
    const std::vector<CStats_Base*> path = FindStatsPath(*tree->GetRoot(), chest);
    EXPECT_THAT(path, ElementsAre(tree->GetRoot(), &yard, &chest));
    const std::vector<CUtlString> all = GetPlacedNodeIds(path, false);
    ASSERT_EQ(all.size(), 2u);
    // An id names the way through the prefabs: the node in the town that holds the yard, a dot,
    // then the chest's node in the yard. Two chests give two ids, and passing true leaves the
    // first.
    EXPECT_EQ(all[0], yard.parents[0]->uses[0].nodeId + '.' + yard.uses[0].nodeId);
    EXPECT_THAT(GetPlacedNodeIds(path, true), ElementsAre(all[0]));
    EXPECT_TRUE(FindStatsPath(chest, yard).empty());
}

TEST(Stats, EditorsAreToldWhatToShow) {
    // Stands in for the tools framework and writes down what it is asked to open: the tool's name,
    // a colon, then each parameter as name=value in the order given, with the elements of an array
    // joined by commas.
    struct Tools final : IToolFramework2 {
        ToolId_t FindTool(const char* name) override { return tool = name, 1; }
        ToolId_t FindToolForAsset(IAsset*) override { return INVALID_TOOL_ID; }
        bool ActivateTool(ToolId_t, const KeyValues3& parameters) override {
            opened += tool + ':';
            for (int i = 0; i < parameters.GetMemberCount(); ++i) {
                const KeyValues3& value = *parameters.GetMember(i);
                opened += std::string(" ") + parameters.GetMemberName(i) + '=';
                for (int k = 0; k < value.GetArrayElementCount(); ++k)
                    opened += std::string(k ? "," : "") + value.GetArrayElement(k)->GetString();
                opened += value.GetString();
            }
            return true;
        }
        bool OpenAssets(ToolId_t, const CUtlVector<IAsset*>&) override { return false; }
        std::string tool, opened;
    } tools;
    const MapContent content;
    const auto tree = LoadStats("maps/town.kmap");
    CStats_Base& chest = Find(*tree, "models/village/chest.kmdl");
    const std::vector<CUtlString> ids = GetPlacedNodeIds(FindStatsPath(*tree->GetRoot(), chest), false);
    // The global is put back in the last line, because tools is a local object that later tests
    // must not reach.
    IToolFramework2* const host = std::exchange(g_pToolFramework, &tools);
    // Empties the record as it reads it, so each check sees the calls made since the last one.
    const auto take = [&] { return std::exchange(tools.opened, ""); };
    OpenInModelEditor(Find(*tree, "wood.ktex"), {.model = &chest});
    EXPECT_EQ(take(),
              "modeldoc_editor: material_name=materials/village/wood.kmat "
              "model_name=c:/content/village/models/village/chest.kmdl");
    OpenInLevelEditor(chest, false);
    // The map to open is the town, not the yard that holds the chests, because the ids start from
    // the town's node.
    EXPECT_EQ(take(),
              "tolmer: tolmer_ids_to_select=" + ids.at(0) + ',' + ids.at(1) +
                  " material_name= map_name=c:/content/village/maps/town.kmap");
    OpenInLevelEditor(Find(*tree, "floor"), true);
    EXPECT_THAT(take(), testing::HasSubstr(" material_name=materials/village/wood.kmat map_name="));
    g_pToolFramework = host;
}

// --- The windows ----------------------------------------------------------------------------------------

std::string Texts(const StatsRows& rows) {
    std::string text;
    for (int i = 0; i < int(rows.GetRows().size()); ++i) text += rows.GetNameText(i) + '\n';
    return text;
}

TEST(Stats, RowsFollowSortingAndFilter) {
    const Content content;
    const auto tree = LoadStats("models/village/chest.kmdl");
    StatsRows rows;
    rows.Update(*tree);
    EXPECT_EQ(Texts(rows), "► wood.kmat[1]\n► iron.kmat[2]\n"); // the largest first
    // Being open belongs to the item, not to its row: wood.kmat is opened as row 0 and is still
    // open as the second row after sorting by name.
    rows.Expand(0, true);
    rows.SortBy(0);
    rows.Update(*tree);
    EXPECT_EQ(Texts(rows), "► iron.kmat[1]\n▼ wood.kmat[2]\n ╚═► chest_2.MESH[3]\n");
    // Sorting by the same column again turns the order round. Toggle still means the rows of the
    // last Update, where index 1 is the open wood.kmat, so this closes it.
    rows.SortBy(0);
    rows.Toggle(1);
    rows.Update(*tree);
    EXPECT_EQ(Texts(rows), "► wood.kmat[1]\n► iron.kmat[2]\n");

    NameFilter filter;
    // The text is found in the dimensions, 512x256m10, and the material is opened to show the
    // texture that has it. IsMatch tells this by column: 2 holds the dimensions, 0 the name.
    filter.SetText("512x");
    rows.SetFilter(*tree, filter);
    EXPECT_EQ(Texts(rows), "▼ wood.kmat[1]\n └── wood.ktex[2]\n");
    EXPECT_TRUE(rows.IsMatch(*rows.GetRows()[1].stats, 2));
    EXPECT_FALSE(rows.IsMatch(*rows.GetRows()[1].stats, 0));

    // Words side by side must all be met by one item, a minus rules out items with the word, and |
    // parts alternatives. A material also appears when a texture below it matches.
    const struct {
        const char *filter, *rows;
    } cases[] = {
        {"-iron", "► wood.kmat[1]\n"}, // though the shader of the other lacks the word
        {"64x64 -village", ""},        // and the iron texture must not bring its material back
        {"64x64", "▼ iron.kmat[1]\n └── iron.ktex[2]\n"},
        {"wood village.kfx", "    wood.kmat[1]\n"}, // two texts have the words
        {"-iron | 64x64", "► wood.kmat[1]\n▼ iron.kmat[2]\n └── iron.ktex[3]\n"},
    };
    for (const auto& c : cases) {
        filter.SetText(c.filter);
        rows.SetFilter(*tree, filter);
        EXPECT_EQ(Texts(rows), c.rows) << c.filter;
    }
}

TEST(Stats, WindowShowsWhatTheAssetIs) {
    int argumentCount = 0;
    // Made before any widget, and destroyed after the dialog because locals go in reverse order.
    // Qt keeps a reference to argumentCount, so that variable has to outlast the application.
    QApplication application(argumentCount, nullptr);
    const Content content;
    CQAssetStatsDialog dialog({g_pAssetSystem->FindAsset("models/village/chest.kmdl")});
    // The dialog is a local object, so Qt must not delete it when it closes.
    dialog.setAttribute(Qt::WA_DeleteOnClose, false);
    // Loading goes on while events are handled, so the loop below runs them until the first rows
    // arrive.
    dialog.show();
    while (dialog.GetRows().GetRows().empty()) QApplication::processEvents();
    EXPECT_EQ(dialog.windowTitle(), "Asset Statistics (chest.kmdl).");
    const QAbstractItemModel* model = dialog.findChild<QTableView*>()->model();
    EXPECT_EQ(model->index(0, 0).data(), "► chest.kmdl[1]");
    EXPECT_EQ(model->index(0, 11).data(), "24");
    dialog.ShowKind(StatsKind::Texture);
    EXPECT_EQ(model->rowCount(), 2);
    EXPECT_EQ(model->index(0, 2).data(), "512x256m10");
    for (bool isGrid : {true, false}) {
        dialog.ShowGrid(isGrid);
        QApplication::processEvents();
    }
}

TEST(Stats, UserPicksTheMap) {
    int argumentCount = 0;
    QApplication application(argumentCount, nullptr);
    const MapContent content;
    const auto tree = LoadStats("maps/town.kmap");
    CStats_Base& floor = Find(*tree, "floor");
    CQStatsSelectDialog dialog(floor, StatsKind::Map);
    auto* select = dialog.findChild<CQStatsSelect*>();
    // Choosing the town for the floor gives the whole way down to it, including the yard, which
    // was not picked.
    select->Choose(*tree->GetRoot());
    EXPECT_THAT(dialog.GetChosenPath(), ElementsAre(tree->GetRoot(), &Find(*tree, "maps/yard.kmap"), &floor));
    select->Choose(floor);
    EXPECT_TRUE(dialog.GetChosenPath().empty());
}

} // namespace
