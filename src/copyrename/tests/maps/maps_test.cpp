/*
 * Saves, loads and edits maps in a small workspace to check that files stay the same unless
 * something changes, that the files which nodes name are found, and that those names follow a
 * move. Village sets up the workspace and, on first use, the map library; CreateAllTypes fills a
 * map with nodes to save. The tests then compare whole files or the results of MoveFiles. The
 * asset cache and the remembered moves outlive a document, so the test that fills them empties
 * them again.
 */
#include "copyrename/assetscache.h"
#include "copyrename/tests/files/moving.h"
#include "mapdoc/alltypes/alltypes.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/gamedata/gamedatanode.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/memberattributes.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/openmaps.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"

#include <gtest/gtest.h>

namespace {

// A map that nobody has written yet.
class Village : public TestWorkspace {
public:
    Village()
        : TestWorkspace{{"gameinfo.gi", R"("GameInfo" { "mods" { "village" "" } "Tolmer" { "fgd" "village.fgd" } })"},
                        {"game/village/village.fgd", R"(
                             @PointClass = logic_wave [ wave(script) : "Wave"  helpers(scriptlist) : "Helpers"
                                                          spare(resource_name:kmdl) : "Spare" ])"},
                        {"content/village/maps/readme.txt", ""}} {
        // A static is initialized only once per process, however many tests make a Village. This
        // happens in the body, after the base class was given the files above.
        static const bool isFirst = [] {
            g_pDataModel->AddElementClasses(g_MovieObjectClasses); // the meshes
            InitMapDocLib(GetAllMapTypes());
            GetEditorOptions().Init();
            return true;
        }();
        (void)isFirst;
    }
};

// One node of each type there is, with the least that it needs to be saved.
CUtlVector<CMapNode*> CreateAllTypes(CMapDoc& map) {
    CUtlVector<CMapNode*> nodes;
    for (const ClassInfo* type : GetMapNodeTypes()) {
        if (type->isAbstract || type == &CMapWorld::s_classInfo) continue;
        CMapNode* node = map.CreateNodeOfType(type->Name(), "tested");
        EXPECT_TRUE(node) << type->Name();
        if (!node) continue;
        // A node that isn't valid on its own is put under a plain CMapNode. That owner isn't part
        // of the returned list.
        if (!node->IsNodeValid()) map.CreateNode<CMapNode>("owner")->AddChild(node);
        if (auto* mesh = dynamic_cast<CMapMesh*>(node)) { // a mesh without faces has no materials
            mesh->GetPolyMesh() = MakeGrid(1, 1);
            EnsureStandardStreams(mesh->GetPolyMesh());
            AssignMaterialToFaces(mesh->GetPolyMesh(), mesh->GetPolyMesh().GetAllFaces(), "parts/wall.kmat");
        }
        nodes.push_back(node);
    }
    return nodes;
}

// Version control sees a change when there is one.
TEST(Maps, AreTheSameFilesUntilSomethingChanges) {
    const Village village;
    for (const MapEncoding encoding : {MapEncoding::Text, MapEncoding::Binary}) {
        std::string last;
        // Pass 0 creates the map, passes 1 to 3 load what the pass before has saved. Pass 1 may
        // still differ from pass 0, so the comparison starts at pass 2 with the file of pass 1.
        for (int i = 0; i < 4; ++i) {
            CMapDoc map(MAPDOC_NO_PREFABS);
            if (i > 0) {
                ASSERT_TRUE(map.LoadMapFile("maps/types.kmap"));
            } else {
                ASSERT_TRUE(map.NewMap("maps/types.kmap"));
                const CUndoScope undo("Create");
                CreateAllTypes(map);
            }
            ASSERT_TRUE(map.SaveMapFile("maps/types.kmap", encoding));
            const std::string saved = village.Read("content/village/maps/types.kmap");
            // The first loading drops groups and instances that show nothing.
            EXPECT_TRUE(i < 2 || saved == last) << "saved " << i << " times";
            last = saved;
            // Saving twice without an edit in between must give the same bytes, even in pass 0.
            ASSERT_TRUE(map.SaveMapFile("maps/types.kmap", encoding));
            EXPECT_TRUE(village.Read("content/village/maps/types.kmap") == last) << "saved at once again";
        }
    }
}

// Elements are told apart by their ids: while a map is open in several places, all but one have others in memory.
TEST(Maps, AreTheSameFilesWhereverTheyAreEdited) {
    const Village village;
    constexpr const char *kPath = "content/village/maps/types.kmap", *kCopy = "content/village/maps/copy.kmap";
    struct Host : IMapDocHost {
        void OnDocumentModified(CMapDoc&) override {}
        bool AcceptsReferenceUpdates(const CMapDoc&) override { return true; }
    } host;
    // Moves the first node of the edited content to x and saves. It goes by way of x + 1, so that
    // there is a change even if the node is at x already: from 1 to 1 it passes 2. With an empty
    // list of scopes the map itself is edited.
    const auto edit = [](CMapDoc& map, const std::vector<IMapEditScope*>& scopes, float x) {
        map.GetEditScopes().SetScopes(scopes);
        for (const float place : {x + 1, x}) {
            const CUndoScope undo("Move");
            map.GetEditScopes().GetEditedContent()->GetChildNodes()[0]->SetOrigin({place, 0, 0});
        }
        map.GetEditScopes().SetScopes({});
        EXPECT_TRUE(map.SaveMapFile(nullptr, MapEncoding::Text));
    };
    const auto place = [](CMapDoc& map) {
        const CUndoScope undo("Place");
        auto* prefab = map.CreateNode<CMapPrefab>("prefab");
        prefab->SetTargetMapPath("maps/types.kmap");
        return prefab;
    };
    using Act = std::function<void(float x)>;
    // ASSERT_TRUE needs a function that returns void, and a failure leaves only the act, not the
    // test. Each act has documents of its own, so that the next one starts from the files alone.
    const std::pair<const char*, Act> kActs[] = {
        {"by itself",
         [&](float x) {
             CMapDoc map;
             ASSERT_TRUE(map.LoadMapFile("maps/types.kmap"));
             edit(map, {}, x);
         }},
        {"in both prefabs of a town, one after the other",
         [&](float x) {
             CMapDoc town(0, &host);
             ASSERT_TRUE(town.NewMap("maps/town.kmap"));
             CMapPrefab *first = place(town), *second = place(town);
             // An edit within a prefab has to reach types.kmap, since that is the file compared
             // below, not the town.
             edit(town, {second}, x);
             edit(town, {first}, x); // brought up to date meanwhile
         }},
        {"while others show it",
         [&](float x) {
             CMapDoc town(0, &host), map(0, &host);
             ASSERT_TRUE(town.NewMap("maps/town.kmap"));
             place(town);
             ASSERT_TRUE(map.LoadMapFile("maps/types.kmap"));
             edit(map, {}, x);
         }},
        {"in the window of its copy",
         [&](float x) {
             // The copy holds the same ids as its original, and one document loads both in turn.
             village.Write(kCopy, village.Read(kPath));
             CMapDoc map;
             ASSERT_TRUE(map.LoadMapFile("maps/copy.kmap") && map.LoadMapFile("maps/types.kmap"));
             edit(map, {}, x);
         }},
        {"beside the copy that it was saved as",
         [&](float x) {
             CMapDoc copy(0, &host), map(0, &host);
             ASSERT_TRUE(copy.LoadMapFile("maps/types.kmap") && copy.SaveMapFile("maps/copy.kmap", MapEncoding::Text));
             ASSERT_TRUE(copy.LoadMapFile("maps/copy.kmap") && map.LoadMapFile("maps/types.kmap"));
             edit(copy, {}, x);
             edit(map, {}, x);
             EXPECT_TRUE(village.Read(kCopy) == village.Read(kPath));
         }},
    };
    {
        CMapDoc map;
        ASSERT_TRUE(map.NewMap("maps/types.kmap"));
        const CUndoScope undo("Create");
        CreateAllTypes(map);
        ASSERT_TRUE(map.SaveMapFile(nullptr, MapEncoding::Text));
    }
    std::string files[2]; // with the node at either place
    // The first run loads a file fresh from CreateAllTypes, and that loading drops some nodes. Its
    // result for 1 is therefore replaced by that of the third run.
    for (const float x : {1, 0, 1}) {
        kActs[0].second(x);
        files[int(x)] = village.Read(kPath);
    }
    // If the move didn't reach the file, the comparisons below would prove nothing.
    EXPECT_NE(files[0], files[1]);
    // The file is carried over from act to act. The order 1, 0, 0, 1 covers both directions as
    // well as a repeated place, after which the file must be the same again.
    for (const auto& [name, act] : kActs)
        for (const float x : {1, 0, 0, 1}) {
            act(x);
            EXPECT_TRUE(village.Read(kPath) == files[int(x)]) << name << ", " << x;
        }
}

// Whoever adds a member that names a file has it followed, too.
TEST(Maps, LeadToAllThatNodesAreMadeFrom) {
    const Village village;
    CMapDoc map(MAPDOC_NO_PREFABS);
    ASSERT_TRUE(map.NewMap("maps/types.kmap"));
    std::vector<std::pair<std::string, std::string>> names; // of a property, of the file that it was given
    const CUndoScope undo("Create");
    for (CMapNode* node : CreateAllTypes(map)) {
        CUtlVector<CUtlString> properties;
        node->GetPropertyNames(properties);
        for (const CUtlString& property : properties) {
            CFGDVariableType valueType;
            node->GetPropertyType(property.c_str(), valueType);
            if (valueType.type != FGD_RESOURCE || property == "Materials") continue; // the first is "Material"
            const std::string extension = valueType.parameter.substr(0, valueType.parameter.find(','));
            // The running number makes each name unique, so that a missing one points to its
            // property. None of these files is on disk.
            const std::string file =
                "parts/" + std::to_string(names.size()) + '.' + (extension.empty() ? "png" : extension);
            node->SetPropertyValue(property.c_str(), file.c_str());
            names.emplace_back(node->GetTypeString() + (' ' + property), file);
        }
    }
    EXPECT_GT(names.size(), 20u);
    ASSERT_TRUE(map.SaveMapFile("maps/types.kmap", MapEncoding::Text));
    // The list at its beginning is made by the nodes, which may forget some.
    std::string text = village.Read("content/village/maps/types.kmap");
    // Empties the brackets: with [ at 10 and ] at 15, the 4 characters from 11 to 14 go. What is
    // found afterwards has to come from the nodes themselves.
    const size_t list = text.find('[', text.find("\"map_asset_references\""));
    village.Write("content/village/maps/types.kmap", text.erase(list + 1, text.find(']', list) - list - 1));
    // Without moves this just lists the references. The space in front lets the first name match
    // too, since each is looked up with a space on either side, which keeps it from matching a
    // part of a longer name.
    const std::string references = ' ' + MoveFiles(village, "maps/types.kmap", {}).references;
    for (const auto& [property, file] : names)
        EXPECT_NE(references.find(' ' + file + ' '), references.npos) << property;
}

// Nothing on disk says so.
TEST(Maps, UseFilesBeforeTheyAreSaved) {
    const Village village;
    CMapDoc map(MAPDOC_NO_PREFABS);
    ASSERT_TRUE(map.NewMap("maps/harbour.kmap"));
    const struct {
        const char *gameClass, *key, *file;
    } cases[] = {{"", "file", "models/wave.kmdl"}, // the game may load none but this one
                 {"logic_wave", "file", "models/wave.kmdl"},
                 {"logic_wave", "spare", "models/wave.kmdl"},
                 {"logic_wave", "noise", "sounds/wave.wav"}};
    for (const auto& [gameClass, key, file] : cases) {
        SCOPED_TRACE(key);
        auto* wave = map.CreateNode<CMapGameDataNode>("wave");
        wave->SetGameClassName(gameClass);
        wave->SetKeyValue(key, file);
        CDmeConnectionData* connection = wave->AddConnection({.overrideParam = std::string("ref://") + file + ":foam"});
        GetAssetsCache().UpdateCacheWithUI(nullptr);
        const auto& users = GetAssetsCache().GetOpenReferrers(file);
        // The new node names the file twice, in its key and in its connection, yet the map counts
        // as one user. Nodes of earlier rounds name it no longer, as their values already begin
        // with sea/.
        ASSERT_EQ(users.size(), 1);
        EXPECT_EQ(users[0].name, "maps/harbour.kmap");
        EXPECT_TRUE(users[0].isMap);
        CBufferString report;
        EXPECT_TRUE(CheckOpenReferrers(file, report)) << "it follows a move by itself";
        const std::string moved = std::string("sea/") + file;
        RememberMovedResource(file, moved);
        LetOpenMapsFollowMovedResources();
        EXPECT_EQ(wave->GetKeyValue(key), moved);
        EXPECT_EQ(connection->m_OverrideParam.Get().String(), "ref://" + moved + ":foam");
    }
    ForgetMovedResources();
    ForgetAssetsCache();
}

// Keys name scripts by their names alone, and only the game's data says which keys do.
TEST(Maps, NameScriptsInTheirOwnWay) {
    // The note says first as well, but the fgd doesn't declare it as a script, so it has to
    // survive the move unchanged.
    const auto map = [](const char* wave, const char* helpers) {
        return std::string("<!-- dmx encoding keyvalues2_noids 4 format kmap 35 -->\n\"CMapRootElement\"\n{\n"
                           "\t\"entity_properties\" \"EditGameClassProps\"\n\t{\n"
                           "\t\t\"classname\" \"string\" \"logic_wave\"\n\t\t\"wave\" \"string\" \"") +
               wave + "\"\n\t\t\"helpers\" \"string\" \"" + helpers + "\"\n\t\t\"note\" \"string\" \"first\"\n\t}\n}\n";
    };
    const Village village;
    village.Write("content/village/maps/a.kmap", map("first", "second first"));
    // This is what a.kmap has to become. In its new folder first.lua is named by its whole path,
    // and the list spells out second.lua as well, although that one stays. A space follows each
    // name.
    village.Write(
        "content/village/maps/b.kmap",
        map("scripts/kscripts/new/first.lua ", "scripts/kscripts/second.lua scripts/kscripts/new/first.lua "));
    const MoveResult moved =
        MoveFiles(village, "maps/a.kmap", {{"scripts/kscripts/first.lua", "scripts/kscripts/new/first.lua"}});
    EXPECT_EQ(moved.references, "scripts/kscripts/second.lua scripts/kscripts/first.lua ");
    EXPECT_EQ(moved.content, MoveFiles(village, "maps/b.kmap", {}).content) << moved.report;

    // Such a key can't name a file outside scripts/kscripts, so the move is refused with a reason.
    const MoveResult refused = MoveFiles(village, "maps/b.kmap", {{"scripts/kscripts/second.lua", "old/second.lua"}});
    EXPECT_FALSE(refused.success);
    EXPECT_NE(refused.report.find("they can't name it as old/second.lua"), refused.report.npos) << refused.report;
}

} // namespace
