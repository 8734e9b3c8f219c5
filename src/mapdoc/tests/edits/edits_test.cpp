/*
 * Makes random edits to a map and checks that undo and redo lead back to exactly the same saved
 * text. The fixture prepares the classes, game data, smart prop and tile sets that the edits need.
 * Edit picks a node and a kind of change, and the test groups a few of them into one undo step.
 * After each step the map is saved as text and kept under the number of steps that can be undone,
 * which is where later undos and redos look up what they should give.
 */
#include "fgdlib/parser.h"
#include "iface/assetsystem.h"
#include "mapdoc/entities/entity.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/terrain/group.h"
#include "mapdoc/tests/testmap.h"
#include "mapdoc/tilegrid/treltilegrid.h"
#include "mapdoc/tilemesh/tilemesh.h"
#include "mapdoc/tiles/tile.h"
#include "morv0/random.h"
#include "morv0/text.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"
#include "schemalib/class_list.h"

extern const ClassList g_SmartPropClasses;

namespace {

// Create offers this to the nodes it makes as their smartPropFilename. It has a model and a
// locator ten units along x that allows scaling.
constexpr const char* kPropWithHandle =
    "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
    "format:smartprop2:version{4dddb66e-c6ed-4bd0-a4ef-afb45a02acc2} -->\n"
    R"({ m_Children = [ { _class = "CSmartPropElement_Model" m_sModelName = "models/a.kmdl" m_nElementID = 1
        m_Modifiers = [ { _class = "CSmartPropOperation_CreateLocator" m_nElementID = 2 m_LocatorName = "end"
            m_vOffset = [ 10, 0, 0 ] m_bAllowScale = true } ] } ] })";

// Paths, links, smart props and others answer edits with edits of their own.
struct EditsTest : MapDocTest {
    EditsTest() {
        // Element classes and game data are global to the process, so they are set up once,
        // however many fixtures are built. The value is the result of loading the game data.
        static const bool isFirst = [this] {
            g_pDataModel->AddElementClasses(g_MovieObjectClasses);
            RegisterClasses(g_SmartPropClasses);
            m_Workspace.Write("game/village/more.fgd", R"(
                @PointClass = info_node_air : "Node" [ nodeid(integer) : "ID" ]
                @PointClass = info_mxvr_toner_path_node : "Corner" [ targetname(target_source) : "Name" target(target_destination) : "Next" ]
                @PointClass = path_node_generic : "Node" [ radius_scale(float) : "Scale" : "1" ]
                @PointClass = rope_node : "Knot" [ ]
                @PointClass metadata { default_interpolation = "BEZIER"  path_node_class = "rope_node" } = rope : "Rope" [ ])");
            FGDErrors_t errors;
            const CUtlString files[] = {"more.fgd"};
            return LoadFGDFiles(GetEditorOptions().GetGameDataForModify(), files, errors);
        }();
        EXPECT_TRUE(isFirst);
        m_Workspace.Write("content/village/prop.ksmart", kPropWithHandle);
        // The file was written directly to disk, so the asset system has to be told of it.
        g_pAssetSystem->NotifyPathChanged("c:/content/village/prop.ksmart");
        // The tile map is only preparation, so making it leaves no steps to undo.
        const CDisableUndo disableUndo;
        CMapDoc tiles;
        EXPECT_TRUE(tiles.NewMap("maps/tiles0.kmap"));
        for (const char* set : {"base", "Ground"}) {
            auto* tileSet = tiles.CreateNode<CMapTileSet>(set);
            for (const char* name : {"height", "path"}) { // of the ground
                auto* property = g_pDataModel->CreateElement<CTileSetProperty>(name, tileSet->GetFileId());
                property->m_nComponentTypeFlags = TILE_CORNERS | TILE_EDGES;
                property->m_Values.AddToTail(g_pDataModel->GetSymbol("*"));
                tileSet->m_Properties.AddToTail(property->GetHandle());
            }
            for (const char* name : {"brick", "stone", "grass"})
                tiles.CreateNode<CMapNode>("part", tiles.CreateNode<CMapTile>(name, tileSet));
        }
        EXPECT_TRUE(tiles.SaveMapFile());
    }

    // RandomInt includes both ends, so Pick(3) gives 0, 1 or 2. The count has to be at least 1.
    int Pick(int count) { return random.RandomInt(0, count - 1); }
    // Returns the world when there is nothing else to pick, which Edit takes as a sign to create
    // something.
    CMapNode& PickNode() {
        CUtlVector<CMapNode*> nodes = m_Map.GetWorld()->GetAllChildren(MAPWALK_SKIP_WORLDS);
        std::erase_if(nodes, [](CMapNode* node) { return ElementCast<CMapTileObject>(node); }); // nobody selects them
        return nodes.empty() ? *m_Map.GetWorld() : *nodes[Pick(nodes.Count())];
    }
    // Thirds have no exact binary form, so places such as 100.333 also test that values survive as
    // they were. x and y run from 0 to 899 / 3 = 299.67.
    Vector PickPlace() { return Vector(float(Pick(900)), float(Pick(900)), 7) / 3; }

    void Create() {
        static constexpr const char* kTypes[] = {"CMapPath",
                                                 "CMapCable",
                                                 "CMapNavLink",
                                                 "CMapSmartProp",
                                                 "CMapTerrain",
                                                 "CMapGroup",
                                                 "CMapEntity",
                                                 "CMapMesh",
                                                 "CMapTileMesh",
                                                 "CMapTrelTileGrid"};
        CMapNode* node = m_Map.CreateNodeOfType(kTypes[Pick(std::size(kTypes))], "made");
        ASSERT_TRUE(node);
        node->SetOrigin(PickPlace());
        // Between one and four nodes, as the loop counts down to zero inclusive.
        if (auto* path = ElementCast<CMapPath>(node))
            for (int i = Pick(4); i >= 0; --i) path->AddPathNode()->SetOrigin(PickPlace());
        // The instance shows the group, so later edits inside the group have something that must
        // answer them.
        if (node->IsGroup()) {
            m_Map.CreateNode<CMapNode>("inside", node);
            m_Map.CreateNode<CMapInstance>("seen there")->ShowNode(*node);
        }
        if (TextView(node->GetTypeString()) == "CMapTerrain") {
            auto* group = m_Map.CreateNode<CMapTerrainGroup>("group", node);
            m_Map.CreateNode<CMapTerrainGroupInputs>("inputs", group);
        }
        // A path is an entity as well, but it keeps the class it was made with here.
        if (auto* entity = ElementCast<CMapEntity>(node); entity && !ElementCast<CMapPath>(node)) ChangeClass(*entity);
        if (auto* mesh = ElementCast<CMapMesh>(node)) {
            mesh->GetPolyMesh() = MakeGrid(3, 1);
            EnsureStandardStreams(mesh->GetPolyMesh());
        }
        // These are set whatever the type of the node is, and the results aren't looked at.
        node->SetPropertyValue("Grid Width", "4");
        node->SetPropertyValue("Grid Height", "4");
        node->SetPropertyValue("Tile Set File 0", "maps/tiles0.kmap");
        node->SetPropertyValue("smartPropFilename", "prop.ksmart");
    }
    void ChangeClass(CMapGameDataNode& entity) {
        static constexpr const char* kClasses[] = {"light_lamp", "info_node_air", "info_mxvr_toner_path_node", "rope"};
        entity.ChangeGameClass(kClasses[Pick(std::size(kClasses))]);
        // Only five names exist for both keys, so entities often share a name, point at each other
        // or point at themselves. That is what makes links appear and break.
        const auto pickName = [this] { return "corner" + std::to_string(Pick(5)); };
        entity.SetKeyValue("targetname", pickName().c_str());
        entity.SetKeyValue("target", pickName().c_str());
    }
    void ChangeProperty(CMapNode& node) {
        // The inputs are a plain list, so it is edited directly: MarkModified comes before the
        // change and OnNodeChanged after it.
        if (auto* inputs = ElementCast<CMapTerrainGroupInputs>(&node)) {
            inputs->MarkModified();
            inputs->m_ExternalInputs.push_back(("input" + std::to_string(Pick(9))).c_str());
            return inputs->OnNodeChanged(MAPNODE_CHANGED);
        }
        CUtlVector<CUtlString> names;
        node.GetPropertyNames(names);
        const CUtlString name = names[Pick(names.Count())];
        CUtlString value;
        node.GetPropertyValue(name.c_str(), value);
        // Swapping 0 and 2 keeps the length and form of a value: "1 0 20" becomes "1 2 02", and a
        // second swap restores it. "maps/tiles0.kmap" becomes "maps/tiles2.kmap", a file the
        // fixture doesn't write. A value with neither digit stays, so such an edit may change
        // nothing.
        for (char& digit : value) digit = digit == '0' ? '2' : digit == '2' ? '0' : digit;
        if (name != "smartPropFilename") node.SetPropertyValue(name.c_str(), value.c_str());
    }
    void ChangeTiles(CMapNode& node) {
        if (auto* mesh = ElementCast<CMapTileMesh>(&node)) {
            // There is a first face to take because the removal below spares the last one.
            const FaceHandle_t face = mesh->GetPolyMesh().GetAllFaces()[0];
            if (Pick(2)) return mesh->ChooseTiles({&face, 1}, TilePick::Random);
            if (mesh->GetPolyMesh().GetFaceCount() > 1) return void(RemoveFace(mesh->GetPolyMesh(), face, true));
        }
        // Create asks for a grid of 4 by 4 tiles, which has 5 * 5 = 25 corners. Flipping the
        // lowest bit moves the height one up or down.
        if (auto* grid = ElementCast<CMapTrelTileGrid>(&node))
            grid->ChangeLayer("Raise", [&](TileGridLayer_t& layer) { layer.vertices[size_t(Pick(25))].height ^= 1; });
    }
    void Edit() {
        CMapNode& node = PickNode();
        CMapNode* const sources[] = {&node};
        if (node.IsWorld()) return Create();
        // 11 and 12 have no case and create something, as likely as moving and twice as likely as
        // deleting, so the map tends to grow.
        switch (Pick(13)) {
        case 0: return m_Map.DeleteNode(&node);
        case 1: return void(m_Map.CloneObjects(sources));
        // The picked parent may be the node itself or lie inside it, so the result is ignored.
        case 2: return void(PickNode().AddChild(&node));
        case 3:
        case 4: return node.SetOrigin(PickPlace());
        case 5:
            if (auto* entity = ElementCast<CMapEntity>(&node)) ChangeClass(*entity);
            return;
        case 6: return ChangeProperty(node);
        case 7: return m_Map.SetNodesHidden(sources, Pick(2));
        case 8: {
            CMapSelectionSet& sets = *m_Map.GetRootElement()->m_RootSelectionSet;
            // Two names for the whole run, so the same sets are filled and emptied again and
            // again.
            return void(sets.FindOrCreateSet(Pick(2) ? "a" : "b")->SelectNodes(sources, SELECT_TOGGLE));
        }
        case 9: return ChangeTiles(node);
        case 10: return node.Mirror({1, 0, 0}, float(Pick(300)));
        default: return Create();
        }
    }

    // Seeded anew for each run, so a failure can be repeated from the seed in its trace.
    CUniformRandomStreamImpl random;
};

TEST_F(EditsTest, AreUndoneWithTheirAnswers) {
    for (int seed = 1; seed <= 4; ++seed) {
        SCOPED_TRACE(seed);
        random.SetSeed(seed);
        ASSERT_TRUE(m_Map.NewMap(("maps/edits" + std::to_string(seed) + ".kmap").c_str()));
        m_Map.Activate();
        const auto save = [&] {
            // Work that waits for the next frame has to be done before the text is taken, or it
            // would show up only in a later state.
            m_Map.FrameUpdate();
            CUtlVector<CUtlString> lines = K_SplitString(SaveText(m_Map, "maps/saved.kmap"), "\n");
            std::ranges::sort(lines, std::less<std::string>()); // keys that undo brings back are the last ones
            std::string text;
            for (const CUtlString& line : lines) text += line + "\n";
            return text;
        };
        CHistory& history = m_Map.GetRootElement()->m_History;
        // The index is the number of steps that can be undone: states[0] is the new map, states[n]
        // the map after n steps.
        std::vector<std::string> states{save()}; // after each step
        for (int i = 0; i < 100; ++i) {
            {
                // The scope closes before save(), so one to three edits and what answers them form
                // a single step.
                const CUndoScope undo("Edit");
                for (int more = Pick(3); more >= 0; --more) Edit();
            }
            const std::string now = save();
            // A new step drops those that could be redone. If some are left, no step was added and
            // the known states still hold.
            if (!history.HasRedoData()) { // else nothing has changed
                // Cuts off the states of dropped steps. After ten steps and three undos, a new
                // step makes the count 8: states 0 to 7 stay and the new text becomes states[8].
                // If the edits changed nothing, the last state is replaced by the same text.
                states.resize(size_t(history.GetUndoStepCount()));
                states.push_back(now);
            }
            // Pick(8) - 5 runs from -5 to 2, so two rounds out of eight go one or two steps back.
            // The next edits then start from the middle of the history.
            for (int steps = Pick(8) - 5; steps > 0 && history.HasUndoData(); --steps) {
                g_pDataModel->Undo();
                ASSERT_EQ(save(), states[size_t(history.GetUndoStepCount())]) << "edit " << i;
            }
        }
        // The second round shows that redo has also restored what the next undo needs.
        for (int round = 0; round < 2; ++round) {
            while (history.HasUndoData()) {
                g_pDataModel->Undo();
                ASSERT_EQ(save(), states[size_t(history.GetUndoStepCount())]) << "undo";
            }
            while (history.HasRedoData()) {
                g_pDataModel->Redo();
                ASSERT_EQ(save(), states[size_t(history.GetUndoStepCount())]) << "redo";
            }
        }
    }
}

} // namespace
