/*
 * Checks how light is baked onto meshes, models and overlays, and how baked resources are found
 * and shown. The tests work on a map of the fixture: they make nodes, give them light through a
 * CBakedLightingTarget or as stored elements of the root, and look at what reaches the instance
 * data, the mesh streams or the vertex fields. Stored light is shown in FrameUpdate or on loading,
 * so tests call one of these before they look. ModelLightTest puts a small made-up model in place
 * of real ones and records the fields written to it.
 */
#include "mapdoc/tests/nodes/nodestest.h"

#include "fgdlib/parser.h"
#include "mapdoc/bakedlighting/bakeresource.h"
#include "mapdoc/bakedlighting/target.h"
#include "mapdoc/entities/entity.h"
#include "mapdoc/entitymodels/extravertexdata.h"
#include "mapdoc/entitymodels/modelhelper.h"
#include "mapdoc/entitymodels/tests/quietmodel.h"
#include "mapdoc/groups/group.h"
#include "mapdoc/helperfactory.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/mesh/tests/testmaterials.h"
#include "mapdoc/overlays/staticoverlay.h"
#include "mapdoc/snapshots/meshsnapshot.h"
#include "polygonmesh/edits.h"
#include "polygonmesh/subdivision.h"
#include "standin_render/renderer.h"
#include "toolrender/rendercontext.h"

namespace {

// A target keeps the kind it was made with, so the tests below make a new one after each change of
// class or key.
TEST_F(MapNodesTest, LightIsBakedForTheseNodes) {
    const auto kindOf = [](CMapNode* node) { return CBakedLightingTarget(node).GetKind(); };
    EXPECT_EQ(kindOf(nullptr), BakedLightingKind::None);
    EXPECT_EQ(kindOf(Make<CMapNode>()), BakedLightingKind::None);
    EXPECT_EQ(kindOf(Make<CMapMesh>()), BakedLightingKind::Mesh);
    EXPECT_EQ(kindOf(Make<CMapStaticOverlay>()), BakedLightingKind::StaticOverlay);
    auto* entity = Make<CMapEntity>();
    entity->SetGameClassName("prop_static");
    const CBakedLightingTarget model(entity);
    EXPECT_EQ(model.GetKind(), BakedLightingKind::Model);
    EXPECT_EQ(model.GetBakedLightingType(), BakedLightingType::PerVertex);
    // Three values are fine in themselves, but without a model there are no draw calls that could
    // take them.
    EXPECT_FALSE(model.PreviewVertexLighting(std::vector<Vector4D>(3))) << "it has no model";
    EXPECT_TRUE(std::string(model.GetDescription().Get()).starts_with("Model () "));
    entity->SetGameClassName("env_light_probe_volume");
    EXPECT_EQ(CBakedLightingTarget(entity).GetBakedLightingType(), BakedLightingType::LightProbeVolume);
    // The entity still has a light probe class; this key alone takes it out of the kinds.
    entity->SetKeyValue("light_probe_volume_from_cubemap", "1");
    EXPECT_EQ(kindOf(entity), BakedLightingKind::None);
}

TEST_F(MapNodesTest, MeshesAreLitAtEachCorner) {
    auto* mesh = Make<CMapMesh>("mesh");
    FillMesh(*mesh, 2);
    mesh->SetOrigin({0, 0, 7});
    const CBakedLightingTarget target(mesh);
    const MapTriangles_t lit = target.GetVertexPositionsAndNormals();
    // Four faces with four corners each: corners that meet at one point are still lit separately.
    // The geometry has two triangles for each face instead, so 24 positions.
    ASSERT_EQ(lit.positions.Count(), 4 * 4);
    EXPECT_EQ(target.GetGeometryPositions().Count(), 4 * 2 * 3);
    for (int i = 0; i < lit.positions.Count(); ++i) {
        EXPECT_EQ(lit.positions[i].z, 7);
        ExpectNear(lit.normals[i], {0, 0, 1});
    }

    std::vector<Vector4D> lighting(16, {1, 1, 1, 0.5f});
    EXPECT_TRUE(target.PreviewVertexLighting(lighting));
    ASSERT_TRUE(mesh->FindInstanceData({}));
    // The shown stream must have room for every element of the mesh, not just for the sixteen
    // corners that are lit.
    EXPECT_EQ(mesh->FindInstanceData({})->cornerStreams.GetElementCount(),
              mesh->GetPolyMesh().m_FaceVertexData.GetElementCount());
    EXPECT_TRUE(target.StoreVertexLighting(lighting));
    // Reads the stored light at the first corner of the second face anew each time, since storing
    // and clearing change the stream.
    const auto stored = [&] {
        const PolygonMeshStreamId_t id =
            GetExtraAttributeStreamId(mesh->GetPolyMesh(), ExtraMeshStream::PerVertexLighting);
        const HalfEdgeHandle_t corner = *mesh->GetPolyMesh().Loop(mesh->GetPolyMesh().GetAllFaces()[1]).begin();
        return mesh->GetPolyMesh().m_FaceVertexData.GetValues<Vector4D>(
            id)[size_t(mesh->GetPolyMesh().GetFaceVertexDataIndex(corner))];
    };
    // All sixteen lights are alike, so any of them can stand for what this corner should have.
    EXPECT_EQ(stored(), lighting[5]);
    // Fifteen lights for sixteen corners must be refused by both. The line below checks that
    // nothing of them remains once the light is cleared.
    lighting.pop_back();
    EXPECT_FALSE(target.StoreVertexLighting(lighting) || target.PreviewVertexLighting(lighting));
    target.ClearVertexLighting();
    EXPECT_EQ(stored(), Vector4D(0, 0, 0, 0));
}

// Two of four faces are subdivided, so lit points are more than the sixteen corners. Their number
// depends on the subdivision, so the test compares places: the baker's geometry and the lit points
// must cover the same set of x and y.
TEST_F(MapNodesTest, SubdividedMeshesAreLitAtEachPoint) {
    auto* mesh = Make<CMapMesh>("mesh");
    FillMesh(*mesh, 2);
    {
        // The guard spans all changes of the mesh and ends with this block, before the target
        // reads it.
        const CPolygonMeshChangeGuard change(mesh->GetPolyMesh(), "Subdivide");
        EnsureSubdivisionStreams(mesh->GetPolyMesh());
        for (const int face : {1, 2})
            SetFaceSubdivisionLevel(mesh->GetPolyMesh(), mesh->GetPolyMesh().GetAllFaces()[face], 2);
    }
    const CBakedLightingTarget target(mesh);
    const auto places = [](const CUtlVector<Vector>& points) {
        std::set<std::pair<float, float>> found;
        for (const Vector& point : points) found.emplace(point.x, point.y);
        return found;
    };
    const MapTriangles_t lit = target.GetVertexPositionsAndNormals();
    EXPECT_GT(lit.positions.Count(), 16);
    EXPECT_EQ(places(lit.positions), places(target.GetGeometryPositions()));
    for (const Vector& normal : lit.normals) ExpectNear(normal, {0, 0, 1});
    // As many lights as there are listed points must fit, which ties the count of reading to that
    // of storing.
    EXPECT_TRUE(target.StoreVertexLighting(std::vector<Vector4D>(size_t(lit.positions.Count()), {1, 1, 1, 1})));
}

// Follows stored light through saving and loading, a place that is seen anew, the mesh's own
// switch, and a move to another parent.
TEST_F(MapNodesTest, StoredLightIsShownWhereItBelongs) {
    auto* mesh = Make<CMapMesh>("mesh");
    FillMesh(*mesh);
    auto* group = Make<CMapGroup>("group");
    group->AddChild(mesh);
    auto* instance = Make<CMapInstance>("instance");
    instance->SetTarget(group);
    CMapRootElement* root = m_Map.GetRootElement();
    // The stored element is named by the numbers of the nodes from the instance down to the mesh.
    const CUtlString place =
        CUtlString::CreateFormatted("%d.%d.%d", int(instance->m_nNodeID), int(group->m_nNodeID), int(mesh->m_nNodeID));
    // The second name leads to no node. It has to be passed over without disturbing the first.
    for (const CUtlString& name : {place, CUtlString("99.98")}) {
        auto* stored = g_pDataModel->CreateElement<CDmeNodeInstanceData>(name, root->GetFileId());
        stored->SetLighting({{{1, 0, 0, 1}, {1, 0, 0, 1}, {1, 0, 0, 1}, {1, 0, 0, 1}}, {}, {}});
        root->m_NodeInstanceData.AddToTail(stored->GetHandle());
    }
    ASSERT_TRUE(m_Map.SaveMapFile("maps/lit.kmap"));
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/lit.kmap"));
    const auto* same = ElementCast<CMapMesh>(loaded.GetWorld()->FindNodeByReferenceID(mesh->m_nReferenceID));
    ASSERT_TRUE(same);
    // Instance data is kept by the numbers of instances alone, so the group is not part of it. The
    // mesh seen directly, with an empty list, stays without light.
    EXPECT_TRUE(same->FindInstanceData({instance->m_nNodeID}));
    EXPECT_FALSE(same->FindInstanceData({}));
    // Another view of it, which had been seen before.
    EXPECT_FALSE(mesh->FindInstanceData({instance->m_nNodeID}));
    // Taking the target away and setting it again makes the place a new one, which is when the map
    // looks for stored light.
    instance->SetTarget(nullptr);
    instance->SetTarget(group);
    m_Map.FrameUpdate();
    // The pointer is taken once and read in all three rounds below, so the entry itself must
    // outlive its light; only the stream goes and comes.
    const MeshInstanceData_t* data = mesh->FindInstanceData({instance->m_nNodeID});
    ASSERT_TRUE(data);
    for (const bool isBaked : {true, false, true}) {
        mesh->SetBakeLighting(isBaked);
        m_Map.FrameUpdate();
        // The count is compared with the bool: one stream when light is baked, none when it isn't.
        EXPECT_EQ(data->cornerStreams.GetStreamsOfKey(0).Count(), isBaked);
    }
    // The mesh leaves the group and is now seen without an instance, so its light has to appear
    // under the empty list.
    m_Map.GetWorld()->AddChild(mesh);
    m_Map.FrameUpdate();
    EXPECT_TRUE(mesh->FindInstanceData({})) << "it takes its light along";
}

// Shows the same light twice. The first time the mesh gets its stream; the second time is
// measured, with no undo step open, and must not add a record.
TEST_F(MapNodesTest, ShowingStoredLightIsNoEdit) {
    auto* mesh = Make<CMapMesh>("mesh");
    FillMesh(*mesh);
    CMapRootElement* root = m_Map.GetRootElement();
    auto* stored = g_pDataModel->CreateElement<CDmeNodeInstanceData>(FormatFullIDPath({mesh, {}}), root->GetFileId());
    stored->SetLighting({std::vector<Vector4D>(4, {1, 0, 0, 1}), {}, {}});
    root->m_NodeInstanceData.AddToTail(stored->GetHandle());
    m_Map.QueueStoredLight();
    m_Map.FrameUpdate();
    ASSERT_TRUE(mesh->FindInstanceData({}));

    // Closes the step that is open around the test. PushUndo at the end opens one again, so that
    // the nesting is as it was found.
    g_pDataModel->PopUndo();
    const int steps = g_pDataModel->GetUndoRecordCount();
    m_Map.QueueStoredLight();
    m_Map.FrameUpdate();
    EXPECT_EQ(g_pDataModel->GetUndoRecordCount(), steps);
    g_pDataModel->PushUndo("Test");
}

// The mesh sits two prefabs deep, in maps that are saved files of their own. Showing or clearing
// light there must not mark those maps as edited, or the user would be asked to save maps that
// were only looked at.
TEST_F(MapNodesTest, HowMeshesOfPrefabsAreLitIsNoEditOfTheirMaps) {
    CMapDoc room, hall;
    ASSERT_TRUE(room.NewMap("maps/room.kmap"));
    FillMesh(*room.CreateNode<CMapMesh>("mesh"));
    // Both maps are saved before they are used, so an edited map found later can only come from
    // the light.
    ASSERT_TRUE(room.SaveMapFile() && hall.NewMap("maps/hall.kmap"));
    hall.CreateNode<CMapPrefab>("room")->SetTargetMapPath("maps/room.kmap");
    ASSERT_TRUE(hall.SaveMapFile());
    auto* prefab = Make<CMapPrefab>("hall");
    prefab->SetTargetMapPath("maps/hall.kmap");
    const auto findMesh = [&] {
        for (const SeenNode_t& seen : m_Map.GetWorld()->GatherDescendantsWithInstancePaths())
            if (ElementCast<CMapMesh>(seen.node)) return seen;
        return SeenNode_t();
    };
    SeenNode_t seen = findMesh();
    ASSERT_TRUE(seen.node);
    const CBakedLightingTarget target(seen.node, seen.path);
    // The order matters: the second round leaves the light in place, and the check after the
    // prefab's collapse needs it.
    for (const bool isCleared : {true, false}) {
        EXPECT_TRUE(target.PreviewVertexLighting(std::vector<Vector4D>(4, {1, 0, 0, 1})));
        if (isCleared) target.ClearVertexLighting();
        EXPECT_FALSE(g_pMapFileManager->HasEditedMaps(m_Map));
    }
    ASSERT_TRUE(prefab->CollapseToGroup());
    // Collapsing changes the path to the mesh, and perhaps the node, so it is looked up again
    // instead of using the old target.
    seen = findMesh();
    ASSERT_TRUE(seen.node);
    EXPECT_TRUE(static_cast<CMapMesh*>(seen.node)->FindInstanceData(GetInstanceIDs(seen.path)));
    EXPECT_FALSE(g_pMapFileManager->HasEditedMaps(m_Map));
}

// The brightness grows along x, also between the corners that were baked.
TEST_F(MapNodesTest, StoredLightStaysAtItsCorners) {
    auto* mesh = Make<CMapMesh>("mesh");
    FillMesh(*mesh, 3);
    CMapRootElement* root = m_Map.GetRootElement();
    const auto getPlaces = [](CMapMesh& node) {
        return CBakedLightingTarget(&node).GetVertexPositionsAndNormals().positions;
    };
    VertexLighting_t light;
    // Maps x from -8 to 8 onto 0 to 1: a corner at x = 0 gets 0.5, one at 4 gets 0.75.
    for (const Vector& place : getPlaces(*mesh)) light.colors.push_back({(place.x + 8) / 16, 1, 1, 1});
    auto* stored = g_pDataModel->CreateElement<CDmeNodeInstanceData>(FormatFullIDPath({mesh, {}}), root->GetFileId());
    stored->SetLighting(light);
    root->m_NodeInstanceData.AddToTail(stored->GetHandle());
    m_Map.QueueStoredLight();
    g_pDataModel->PopUndo();
    // Is 1 while the mesh lies as it was baked and -1 while it is turned over. A corner baked at 4
    // then lies at -4, and -4 * -1 + 8 is 12 again, so 0.75 is still expected.
    float direction = 1;
    const auto check = [&](const char* what) {
        SCOPED_TRACE(what);
        m_Map.FrameUpdate();
        ASSERT_TRUE(m_Map.SaveMapFile("maps/lit.kmap"));
        CMapDoc loaded;
        ASSERT_TRUE(loaded.LoadMapFile("maps/lit.kmap"));
        // The map in memory and the one read back from the file must agree with the same formula.
        for (CMapDoc* map : {&m_Map, &loaded}) {
            auto* same = static_cast<CMapMesh*>(map->GetWorld()->FindNodeByReferenceID(mesh->m_nReferenceID));
            const auto* data =
                ElementCast<CDmeNodeInstanceData>(map->GetRootElement()->m_NodeInstanceData.GetElement(0));
            const CUtlVector<Vector> places = getPlaces(*same);
            ASSERT_EQ(data->m_Colors.Count(), places.Count());
            for (int i = 0; i < places.Count(); ++i)
                EXPECT_NEAR(data->m_Colors[i].r / 255.0f, (places[i].x * direction + 8) / 16, 0.01f) << i;
            const auto id = GetExtraAttributeStreamId(same->GetPolyMesh(), ExtraMeshStream::PerVertexLighting);
            ASSERT_TRUE(same->FindInstanceData({}));
            const auto* shown = same->FindInstanceData({})->cornerStreams.FindStream(id, 0);
            ASSERT_TRUE(shown);
            const HalfEdgeHandle_t corner = *same->GetPolyMesh().Loop(same->GetPolyMesh().GetAllFaces()[0]).begin();
            const int first = same->GetPolyMesh().GetFaceVertexDataIndex(corner);
            // The stream holds 32-bit words, four for each value, so the red of an element is at
            // four times its index, as the bits of a float.
            EXPECT_FLOAT_EQ(std::bit_cast<float>(shown->values[size_t(first) * 4]), data->m_Colors[0].r / 255.0f);
        }
    };
    CPolygonMesh& poly = mesh->GetPolyMesh();
    const std::pair<const char*, std::function<void()>> edits[] = {
        {"deleted face", [&] { RemoveFace(poly, poly.GetAllFaces()[1], true); }},
        {"split edge",
         [&] {
             // The new vertex lies a quarter along the edge, between baked corners, so its light
             // must be a mix of theirs to pass.
             const auto [a, b] = poly.GetEdgeVertices(*poly.Loop(poly.GetAllFaces()[2]).begin());
             AddVertexToEdge(poly, a, b, 0.25f);
         }},
        {"mirrored",
         [&] {
             mesh->Mirror({1, 0, 0}, 0);
         }},
        {"scaled by -1",
         [&] {
             KMatrix matrix;
             matrix[0][0] = -1;
             mesh->BeginTransform(CMapNode::MOVED_BY_EDITOR);
             mesh->DoTransform(matrix);
             mesh->EndTransform();
         }},
    };
    check("baked");
    for (const auto& [what, edit] : edits) {
        {
            // The scope has to end before the check, so that the edit is a finished step which
            // Undo can take back.
            const CUndoScope undo(what);
            edit();
        }
        // Only these two edits turn x around. Each edit stays in place after its redo, so the next
        // starts from there: mirrored leaves direction at -1, and the scaling brings it back to 1.
        const bool isTurned = what == TextView("mirrored") || what == TextView("scaled by -1");
        const float turn = isTurned ? -1 : 1;
        direction *= turn;
        check(what);
        g_pDataModel->Undo();
        direction *= turn;
        check("undone");
        g_pDataModel->Redo();
        direction *= turn;
        check("redone");
    }
    g_pDataModel->PushUndo("Test");
}

// Either of two instances, one in what the other shows, becomes a group.
TEST_F(MapNodesTest, CollapsedInstancesKeepTheLightOfAllPlaces) {
    for (const bool collapsesOuter : {true, false}) {
        SCOPED_TRACE(collapsesOuter);
        ASSERT_TRUE(m_Map.NewMap(collapsesOuter ? "maps/outer.kmap" : "maps/inner.kmap"));
        auto *room = Make<CMapGroup>("room"), *shelf = Make<CMapGroup>("shelf");
        auto* mesh = Make<CMapMesh>("mesh", shelf);
        FillMesh(*mesh);
        auto* inner = Make<CMapInstance>("inner", room);
        inner->SetTarget(shelf);
        CMapInstance* outer[2];
        CMapRootElement* root = m_Map.GetRootElement();
        for (int i = 0; i < 2; ++i) {
            outer[i] = Make<CMapInstance>();
            outer[i]->SetTarget(room);
            auto* stored = g_pDataModel->CreateElement<CDmeNodeInstanceData>(
                FormatFullIDPath({mesh, {outer[i], inner}}), root->GetFileId());
            stored->SetLighting(
                {std::vector<Vector4D>(4, i == 0 ? Vector4D(1, 0, 0, 1) : Vector4D(0, 1, 0, 1)), {}, {}});
            root->m_NodeInstanceData.AddToTail(stored->GetHandle());
        }
        m_Map.FrameUpdate();
        // Sums up the lit state of each mesh in view. A multiset keeps doubles, so a place that
        // lost its light or took that of the other shows up as a difference.
        const auto describe = [](CMapDoc& map) {
            std::multiset<std::string> lights;
            for (const SeenNode_t& seen : map.GetWorld()->GatherDescendantsWithInstancePaths()) {
                const auto* lit = ElementCast<CMapMesh>(seen.node);
                const MeshInstanceData_t* data = lit ? lit->FindInstanceData(GetInstanceIDs(seen.path)) : nullptr;
                if (!lit) continue;
                const auto id = GetExtraAttributeStreamId(lit->GetPolyMesh(), ExtraMeshStream::PerVertexLighting);
                const auto* stream = data ? data->cornerStreams.FindStream(id, 0) : nullptr;
                // The first word is the red part: not zero for (1, 0, 0, 1), zero for (0, 1, 0,
                // 1).
                lights.insert(!stream ? "dark" : stream->values[0] != 0 ? "red" : "green");
            }
            return lights;
        };
        const std::multiset<std::string> both{"green", "red"};
        EXPECT_EQ(describe(m_Map), both);
        // Collapsing the outer one affects a single place; collapsing the inner one affects both,
        // as both outer instances show the room it is in.
        ASSERT_TRUE((collapsesOuter ? outer[0] : inner)->CollapseToGroup());
        EXPECT_EQ(describe(m_Map), both);
        ASSERT_TRUE(m_Map.SaveMapFile("maps/saved.kmap"));
        CMapDoc loaded;
        ASSERT_TRUE(loaded.LoadMapFile("maps/saved.kmap"));
        EXPECT_EQ(describe(loaded), both);
    }
}

// A triangle that reads baked light, another one that doesn't, and one that was lit before.
struct LitModel final : QuietModel {
    LitModel(const char* name, std::map<std::string, std::vector<Vector4D>>& fields)
        : QuietModel(name), fields(fields) {}
    // Refers to the map of the test that made the model, which must live longer than the model.
    std::map<std::string, std::vector<Vector4D>>& fields;

    std::vector<MapModelDrawCall_t> GetDrawCalls() const override {
        const CMaterialHandle lit = LoadMaterial("materials/lit.kmat");
        return {{0, 0, 3, LoadMaterial("materials/dull.kmat")},
                {0, 1, 3, lit},
                {.mesh = 1, .vertexCount = 3, .material = lit, .hasOwnLighting = true}};
    }
    bool WantsBakedLighting() const override { return false; }
    MapModelVertices_t GetVertices(int, int) const override {
        // Every draw call gets the same triangle. The third normal leans to the side to show what
        // scaling does, and index 9 is beyond the three vertices, to be left out of the geometry.
        return {{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 0, 1}, {0, 0, 1}, {0.6f, 0, 0.8f}}, {0, 1, 2, 9}, {}, {}};
    }
    void SetVertexField(const char*, int, int drawCall, const char* name, std::span<const Vector4D> values) override {
        EXPECT_EQ(drawCall, 1);
        // An empty span leaves an empty entry, so a cleared field and one that was never set look
        // the same to the tests.
        fields[name].assign(values.begin(), values.end());
    }
};

// Acts as the model factory itself, so that the prop below gets a LitModel whose fields end up in
// m_Fields.
struct ModelLightTest : MapNodesTest, IMapModelFactory {
    ModelLightTest() {
        // This material gets no value for baked light, unlike the next, so its draw call is not
        // lit.
        m_Materials.materials["materials/dull.kmat"];
        m_Materials.materials["materials/lit.kmat"].ints[CUtlStringToken("PerVertexLighting")] = 1;
        // Must be set before SetModel, which has the model made by the factory.
        g_pMapModelFactory = this;
        m_pProp = Make<CMapEntity>();
        m_pProp->SetGameClassName("prop_static");
        m_pProp->SetOrigin({10, 0, 0});
        auto helper = std::make_unique<CModelHelper>(ModelHelperSettings_t());
        EXPECT_TRUE(helper->SetModel(*m_pProp, "models/rocks/stone.kmdl"));
        m_pProp->AttachHelper(std::move(helper));
    }
    ~ModelLightTest() override {
        // The map is released first, while the factory and the members that the models refer to
        // still exist; as a member of the base class, m_Map would otherwise outlive them.
        m_Map.ReleaseMapFile();
        g_pMapModelFactory = nullptr;
    }
    std::unique_ptr<IMapModelInstance> CreateModel(const char* name, CMapNode&, uint32_t, const char*) override {
        return std::make_unique<LitModel>(name, m_Fields);
    }
    TestMaterials m_Materials;
    std::map<std::string, std::vector<Vector4D>> m_Fields;
    CMapEntity* m_pProp;
};

// Runs through all that a target does for a model: type, vertices, preview with and without
// terrain shape, storing and clearing.
TEST_F(ModelLightTest, ModelsAreLitAtTheVerticesThatReadIt) {
    const CBakedLightingTarget target(m_pProp);
    EXPECT_TRUE(std::string(target.GetDescription().Get()).starts_with("Model (stone) "));
    // At -1 the model is asked, and LitModel wants no light. The vertices are listed all the same,
    // since the type doesn't limit them.
    m_pProp->SetKeyValue("bakelighting", "-1");
    EXPECT_EQ(target.GetBakedLightingType(), BakedLightingType::None) << "the model decides";
    const MapTriangles_t lit = target.GetVertexPositionsAndNormals();
    ASSERT_EQ(lit.positions.Count(), 3);
    // The vertex at (1, 0, 0), moved by the prop's origin of 10.
    EXPECT_EQ(lit.positions[1], Vector(11, 0, 0));
    EXPECT_EQ(target.GetGeometryPositions().Count(), 3);
    m_pProp->SetScales({1, 1, 4}); // a steep roof looks to the side
    // Normals are divided by the scale rather than multiplied: 0.8 / 4 is 0.2, while x stays 0.6.
    ExpectNear(target.GetVertexPositionsAndNormals().normals[2], VectorNormalized({0.6f, 0, 0.2f}));
    m_pProp->SetScales({1, 1, 1});

    // Six would be right if two draw calls were lit, but only one with three vertices is.
    const std::vector<Vector4D> lighting(3, {1, 0, 0, 1}), tooMany(6);
    EXPECT_FALSE(target.PreviewVertexLighting(tooMany) || target.StoreVertexLighting(tooMany));
    EXPECT_TRUE(target.PreviewVertexLighting(lighting, lit.positions, lit.normals));
    EXPECT_EQ(m_Fields["PerVertexLighting"], lighting);
    // Positions were given, but the two keys that ask for the terrain's shape aren't set yet, so
    // they must not be used.
    EXPECT_TRUE(m_Fields["position"].empty());
    m_pProp->SetKeyValue("baketoworld", "1");
    m_pProp->SetKeyValue("terrainlighting", "1");
    EXPECT_TRUE(target.PreviewVertexLighting(lighting, lit.positions, lit.normals));
    ASSERT_EQ(m_Fields["position"].size(), 3u);
    // The position was given in the world as (11, 0, 0) and comes back in the model's own space,
    // with a fourth part of zero.
    EXPECT_EQ(m_Fields["position"][1], Vector4D(1, 0, 0, 0));
    EXPECT_EQ(m_Fields["normal"].size(), 3u);

    EXPECT_TRUE(target.StoreVertexLighting(lighting));
    EXPECT_TRUE(GetExtraVertexField(*m_pProp, 0, 1, "PerVertexLighting"));
    target.ClearVertexLighting();
    EXPECT_FALSE(GetExtraVertexField(*m_pProp, 0, 1, "PerVertexLighting"));
    // Clearing takes the shape along with the light, not just the field that was stored.
    EXPECT_TRUE(m_Fields["PerVertexLighting"].empty() && m_Fields["position"].empty());
}

// Extra vertex data belongs to the vertices of a model. After a change of model, a field stays
// only where its number of values still fits: three values fit the draw call, nine don't.
TEST_F(ModelLightTest, WhatWasPaintedOnAnotherModelGoes) {
    m_Workspace.Write("game/village/rock.fgd", R"(@PointClass studio() = rock : "Rock" [ model(resource:kmdl) ])");
    FGDErrors_t errors;
    const CUtlString files[] = {"rock.fgd"};
    ASSERT_TRUE(LoadFGDFiles(GetEditorOptions().GetGameDataForModify(), files, errors));
    m_pProp->ChangeGameClass("rock");
    m_pProp->SetKeyValue("model", "models/a.kmdl");
    SetExtraVertexField(*m_pProp, 0, 0, "VertexPaintTintColor", std::vector<Vector4D>(3));
    SetExtraVertexField(*m_pProp, 0, 1, "VertexPaintTintColor", std::vector<Vector4D>(9));
    m_pProp->SetKeyValue("model", "models/b.kmdl");
    EXPECT_TRUE(GetExtraVertexField(*m_pProp, 0, 0, "VertexPaintTintColor"));
    EXPECT_FALSE(GetExtraVertexField(*m_pProp, 0, 1, "VertexPaintTintColor")) << "it has three vertices";
}

// The overlay is placed above the prop, and the prop is the only thing it can land on. Its
// triangles are therefore there when the mode includes models, and missing when it takes world
// geometry alone.
TEST_F(ModelLightTest, OverlaysLieOnModels) {
    auto* overlay = Make<CMapStaticOverlay>();
    FillMesh(*overlay);
    overlay->SetOrigin({10, 0, 20});
    const auto isOnModel = [&](StaticOverlayProjectionMode_t mode) {
        overlay->Set(&CMapStaticOverlay::m_nProjectionMode, mode);
        // The projection is made anew in FrameUpdate, so the surfaces are read only after it.
        m_Map.FrameUpdate();
        return !GetOverlayTriangles(overlay->GetViews().at(0)->surfaces).positions.empty();
    };
    EXPECT_TRUE(isOnModel(StaticOverlayProjectionMode_t::All));
    EXPECT_TRUE(isOnModel(StaticOverlayProjectionMode_t::Models));
    EXPECT_FALSE(isOnModel(StaticOverlayProjectionMode_t::WorldGeometry));
}

// The first two bytes are the normal, the last two the tangent. For (0, 0, 1) the tangent is (-1,
// 0, 0): x folds to -64, plus 64 and 128 gives 128. For (0, 0, -1) it is (1, 0, 0), which gives 63
// + 64 + 128 = 255.
TEST(BakedLighting, NormalsArePackedIntoBytes) {
    const struct {
        Vector normal;
        int bytes[4];
    } cases[] = {
        {{0, 0, 1}, {192, 192, 128, 192}}, {{0, 0, -1}, {63, 192, 255, 192}}, {{1, 0, 0}, {255, 192, 192, 255}}};
    for (const auto& c : cases) {
        const Vector4D packed = PackNormalAndTangent(c.normal);
        const float values[] = {packed.x, packed.y, packed.z, packed.w};
        for (int i = 0; i < 4; ++i)
            EXPECT_NEAR(values[i] * 255, c.bytes[i], 0.01f) << c.normal.x << " " << c.normal.z << " " << i;
    }
}

TEST_F(MapNodesTest, BakedResourcesHaveTheirOwnFolder) {
    CBufferString root;
    g_pFullFileSystem->GetSearchPath("CONTENTROOT", false, &root, 1);
    const std::string content = root.Get();
    // The cache folder goes below the game's folder, or below the addon's, which is one level
    // deeper. A path that isn't below the content root gets the folder in front.
    const struct {
        std::string map, folder;
    } cases[] = {{content + "village/maps/x.kmap", content + "village/_bakeresourcecache/maps/x_baked"},
                 {content + "foo_addons/bar/maps/x.kmap", content + "foo_addons/bar/_bakeresourcecache/maps/x_baked"},
                 {"maps/x.kmap", "_bakeresourcecache/maps/x_baked"}};
    for (const auto& c : cases) EXPECT_EQ(GetBakedResourceFolder(c.map).Get(), c.folder);

    auto* entity = Make<CMapGameDataNode>();
    entity->SetGameClassName("env_probe");
    CFGDClassHelper description;
    description.name = "bakeresource";
    // In the order that the helper reads them: key, extension, prefix, factory.
    description.parameters = {"cubemap", "dat", "probe", "factory"};
    entity->AttachHelper(CreateMapHelper(description, *entity, MapHelperLevel::ForEditing));
    const auto* helper = entity->FindHelper<CBakeResourceHelper>();
    ASSERT_TRUE(helper);
    const KeyValues3 parameters = helper->GetPreviewParameters({});
    const std::string path = parameters.GetMemberString("cubemap");
    // The file is named by prefix and node number, in the folder of the map.
    EXPECT_TRUE(path.ends_with("/maps/test_baked/probe_" + std::to_string(int(entity->m_nNodeID)) + ".dat")) << path;
    EXPECT_STREQ(parameters.GetMemberString("classname"), "env_probe");
    EXPECT_TRUE(parameters.GetMemberBool("tolmer_preview_lighting"));
    EXPECT_EQ(parameters.FindMember("angles")->GetSpecificType(), KV3SpecificType::QAngle);
    // A value that the user has set wins over the path that the bake would use.
    entity->SetKeyValue("cubemap", "own.dat");
    EXPECT_STREQ(helper->GetPreviewParameters({}).GetMemberString("cubemap"), "own.dat");
}

// Shows nothing but where it would be, and counts how many there are.
struct BakePreviews final : IBakePreviewFactory {
    struct Preview final : IBakePreviewObject {
        explicit Preview(BakePreviews& its) : owner(its) { ++owner.alive; }
        ~Preview() override { --owner.alive; }
        void ApplyParameters(const KeyValues3& keys) override { owner.resource = keys.GetMemberString("cubemap"); }
        CSceneObject* CreateSceneObject(const matrix3x4_t& place, ISceneWorld* world) override {
            auto object = std::make_shared<CSceneObject>();
            object->transform = place;
            return g_pSceneSystem->AddObject(std::move(object), world);
        }
        bool FollowsTransform() const override { return false; }
        // The destructor still writes to the owner, so every preview must be gone before its
        // BakePreviews is.
        BakePreviews& owner;
    };
    std::unique_ptr<IBakePreviewObject> CreatePreviewObject() override { return std::make_unique<Preview>(*this); }
    int alive = 0;
    std::string resource;
};

TEST_F(MapNodesTest, BakedResourcesAreShownByTheFactoryThatTheGameNames) {
    const StandInRenderer renderer;
    ISceneWorld* world = g_pSceneSystem->CreateSceneWorld("Test", SCENEWORLD_TOOLS);
    auto* entity = Make<CMapGameDataNode>();
    entity->SetOrigin({5, 0, 0});
    entity->SetKeyValue("cubemap", "own.dat");
    entity->AttachHelper(std::make_unique<CBakeResourceHelper>(CFGDClassHelper{
        .name = "bakeresource", .parameters = {"cubemap", "dat", "probe", "factory"}, .table = KeyValues3()}));
    auto* helper = entity->FindHelper<CBakeResourceHelper>();
    BakePreviews previews;
    CRenderableBinding binding;
    // Draws one frame in the order that the helper needs: PreRender, Render when the entity is
    // seen, PostRender. The binding is emptied first so that only this frame's objects are
    // counted.
    const auto draw = [&](bool isSeen) {
        binding.Clear();
        CToolRenderContext context({.world = world, .binding = &binding});
        helper->PreRender(context);
        if (isSeen) helper->Render(context);
        helper->PostRender();
        return world->GetObjects().size();
    };
    EXPECT_EQ(draw(true), 0u) << "nobody has the factory";
    g_BakePreviewFactories["factory"] = &previews;
    // The second frame must keep to one object and one preview instead of adding more.
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(draw(true), 1u);
        EXPECT_EQ(world->GetObjects()[0]->transform.Position(), Vector(5, 0, 0));
        EXPECT_EQ(previews.alive, 1);
    }
    EXPECT_EQ(previews.resource, "own.dat");
    // A frame in which the entity isn't rendered makes the helper drop its preview. This must
    // happen before the test ends, as the entity belongs to the map and the preview refers to a
    // local variable.
    EXPECT_EQ(draw(false), 0u);
    EXPECT_EQ(previews.alive, 0);
    // The table holds a pointer to that same local variable, so it must be emptied before the next
    // test.
    g_BakePreviewFactories.clear();
}

} // namespace
