/*
 * Checks how the elements of a terrain find, follow and copy one another, and what is built from
 * them: ground, detail, grass and grid lines. Tests with a map put elements below the fixture's
 * terrain, connect inputs to layers and run either a frame of the map or the update of the terrain
 * alone, whose records tell what changed and in which order. The remaining ones call the builders
 * with small grids whose results can be counted by hand. Settings and paint have to be followed by
 * an update before blocks, objects or tiles show them.
 */
#include "iface/assetsystem.h"
#include "mapdoc/hittest.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/terrain/detail.h"
#include "mapdoc/terrain/grass.h"
#include "mapdoc/terrain/ground.h"
#include "mapdoc/terrain/group.h"
#include "mapdoc/terrain/worldheightlayer.h"
#include "mapdoc/worldraytrace.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"
#include "schemalib/class_list.h"
#include "testterrain.h"

// The tests that write smart props register these classes before the first such file is read.
extern const ClassList g_SmartPropClasses;

TEST_F(TerrainTest, AllTypes) {
    m_Undo.reset();
    g_pDataModel->AddElementClasses(g_MovieObjectClasses); // of meshes
    TestAllMapNodeTypes([](CMapNode& node) {
        // Groups and meshes would be empty otherwise, so they get one member or one quad to be
        // tested with.
        if (node.IsGroup()) node.GetMapDoc()->CreateNode<CMapNode>("member", &node);
        if (auto* mesh = ElementCast<CMapMeshBase>(&node)) mesh->GetPolyMesh() = MakeGrid(1, 1);
    });
}

TEST_F(TerrainTest, ElementsLiveInTheSpaceOfTheOutermostTerrain) {
    auto* inner = m_Map.CreateNode<CMapTerrain>("inner", m_pTerrain);
    // The inner terrain has a size of its own, which must not matter to the layer inside of it.
    inner->SetScales({10, 10, 10});
    auto* layer = Add<CMapTerrainLayerPaintable>(inner);
    EXPECT_EQ(layer->GetTerrain(), m_pTerrain);
    // Elements ignore being moved, so their own origin stays zero while their matrix follows the
    // outermost terrain.
    layer->SetOrigin({5, 5, 5});
    EXPECT_EQ(layer->GetOrigin(), Vector());
    m_pTerrain->SetOrigin({100, 0, 0});
    EXPECT_EQ(layer->GetTransformMatrix().Position(), Vector(100, 0, 0));
    m_Map.FrameUpdate();
    // Half of 1024, 512 and 100. The layer takes over the bounds of the terrain, since it covers
    // all of it.
    EXPECT_EQ(m_pTerrain->GetLocalBounds().m_vMaxBounds, Vector(512, 256, 50));
    EXPECT_EQ(layer->GetWorldBounds(), m_pTerrain->GetWorldBounds());
}

TEST_F(TerrainTest, ThoseThatReadAChangedLayerAreUpdatedAfterIt) {
    // The readers are added before the layer that they read. Updating in the order of the children
    // would therefore give them the old values.
    auto* ground = Add<CMapTerrainGround>();
    auto* grass = Add<CMapTerrainGrass>();
    auto* other = Add<CMapTerrainGrass>();
    auto* layer = Add<CMapTerrainLayerPaintable>();
    Connect(*ground, &CMapTerrainGround::m_DisplacementInput, *layer);
    Connect(*grass, &CMapTerrainGrass::m_DensityInput, *layer);
    // The first update handles everything that is new. The second one finds nothing left, so the
    // records after it are due to the paint alone.
    UpdateTerrainElements(*m_pTerrain);
    EXPECT_TRUE(UpdateTerrainElements(*m_pTerrain).empty());

    ASSERT_TRUE(layer->SetSamplesAtPositions({{Vector(0, 0, 0)}}, {{1.0f}}));
    const TerrainUpdateRecords_t records = UpdateTerrainElements(*m_pTerrain);
    // The source comes first and its readers follow. The grass without a connection is not among
    // them.
    EXPECT_EQ(GetElements(records), (std::vector<CMapTerrainElement*>{layer, ground, grass}));
    ASSERT_EQ(records[0]->dirtyRegions.size(), 1u);
    // 1024 units over 256 samples.
    EXPECT_EQ(records[0]->dirtyRegions[0].m_vMaxBounds.x - records[0]->dirtyRegions[0].m_vMinBounds.x, 4); // a sample
    EXPECT_FALSE(other->NeedsUpdate());

    m_Map.DeleteNode(layer);
    // The deleted layer has no record any more, but those that read it must notice that their
    // source is gone.
    EXPECT_EQ(GetElements(UpdateTerrainElements(*m_pTerrain)), (std::vector<CMapTerrainElement*>{ground, grass}));
}

TEST_F(TerrainTest, InputsOfferTheOutputsBesideThem) {
    auto* ground = Add<CMapTerrainGround>();
    auto* layer = Add<CMapTerrainLayerPaintable>();
    auto* group = Add<CMapTerrainGroup>();
    auto* inside = Add<CMapTerrainLayerPaintable>(group);
    layer->Set(&CMapTerrainElement::m_DisplayName, "Hills");
    IToolAttr_Table* input = ground->FindAttribute("displacementInput")->AsTable();
    ToolAttrPath path;
    // Attributes of a member are addressed by a path that leads from the element to the member.
    // The path of the ground alone would not reach into the input.
    input->GetMemberPath(ground->GetPath(), &path);
    CUtlVector<IBaseToolAttr*> members;
    input->GetAttributes(path, members);
    IToolAttr_Value* source = FindToolAttribute(members, "sourceNodeId", false)->AsValue();
    CUtlVector<ToolAttrStringChoice_t> choices;
    ASSERT_TRUE(source->GetStringChoices(nullptr, path, choices));
    // Beside the entry for no source there is just the layer. The group has been given no outputs,
    // and the layer inside of it belongs to another set.
    ASSERT_EQ(choices.Count(), 2);
    EXPECT_EQ(choices[1].text, CUtlString::CreateFormatted("(%i) Hills", int(layer->m_nNodeID)));

    m_Undo.reset();
    {
        const CUndoScope undo("Connect");
        // Choosing the source is enough for a connection: no output is named here, and the layer
        // is found all the same.
        source->SetValueFromString(path, choices[1].value.Get());
    }
    EXPECT_EQ(ground->m_DisplacementInput.FindLayer(*ground), layer);
    g_pDataModel->Undo();
    EXPECT_EQ(ground->m_DisplacementInput.FindLayer(*ground), nullptr);
    // The number of the inner layer is stored, but the search covers only elements with the same
    // parent, so nothing is found.
    Connect(*ground, &CMapTerrainGround::m_DisplacementInput, *inside);
    EXPECT_EQ(ground->m_DisplacementInput.FindLayer(*ground), nullptr) << "it stands in another group";
}

TEST_F(TerrainTest, ElementsStandInTerrainsAndGroupsOnly) {
    auto* ground = Add<CMapTerrainGround>();
    auto* detail = Add<CMapTerrainDetail>();
    auto* group = Add<CMapTerrainGroup>();
    // The refused child stays where it was, instead of ending up without a parent.
    EXPECT_FALSE(detail->AddChild(ground)) << "the ground would be gone after loading";
    EXPECT_EQ(ground->GetParent(), m_pTerrain);
    EXPECT_TRUE(group->AddChild(ground));
}

TEST_F(TerrainTest, CopiesReadCopies) {
    auto* ground = Add<CMapTerrainGround>();
    auto* layer = Add<CMapTerrainLayerPaintable>();
    Connect(*ground, &CMapTerrainGround::m_DisplacementInput, *layer);
    CMapNode* const sources[] = {m_pTerrain};
    const CUtlVector<CMapNode*> copies = m_Map.CloneObjects(sources);
    ASSERT_EQ(copies.Count(), 1);
    // Children keep their order when they are copied: the ground is first and the layer second.
    auto* copy = static_cast<CMapTerrainGround*>(copies[0]->GetChildNodes()[0]);
    // The copy must not go on reading the original layer. It stands below another terrain and
    // would not be found.
    EXPECT_EQ(copy->m_DisplacementInput.FindLayer(*copy), copies[0]->GetChildNodes()[1]);
}

TEST_F(TerrainTest, LayersWithNumbersOfOthersAreReadByThoseBesideThem) {
    auto* ground = Add<CMapTerrainGround>();
    auto* layer = Add<CMapTerrainLayerPaintable>();
    Connect(*ground, &CMapTerrainGround::m_DisplacementInput, *layer);
    CMapNode* const sources[] = {m_pTerrain};
    const CMapNode* copy = m_Map.CloneObjects(sources)[0];
    std::string text = SaveText(m_Map);
    // Gives an element of the copied terrain the number of its original, both where it is declared
    // and where an input names it. The closing quote is part of the searched text, or 1 would also
    // match the beginning of 12.
    const auto renumber = [&](int number, int taken) {
        for (const char* name : {"nodeID", "sourceNodeId"}) {
            const std::string begin = std::string("\"") + name + "\" \"int\" \"";
            text = ReplaceText(text, begin + std::to_string(number) + '"', begin + std::to_string(taken) + '"');
        }
    };
    // Afterwards both terrains hold the same two numbers, as when two maps are merged as text.
    renumber(copy->GetChildNodes()[0]->m_nNodeID, ground->m_nNodeID);
    renumber(copy->GetChildNodes()[1]->m_nNodeID, layer->m_nNodeID);
    m_Workspace.Write("content/village/maps/merged.kmap", text);
    CMapDoc merged;
    ASSERT_TRUE(merged.LoadMapFile("maps/merged.kmap"));
    for (const CMapNode* terrain : merged.GetWorld()->GetChildNodes()) {
        const auto* reader = ElementCast<CMapTerrainGround>(terrain->GetChildNodes()[0]);
        // A number that occurs twice can't be resolved over the whole map without one ground
        // getting the other's layer. What stands beside the reader decides.
        EXPECT_EQ(reader->m_DisplacementInput.FindLayer(*reader), terrain->GetChildNodes()[1]);
    }
}

// --- Groups ---------------------------------------------------------------------------------------------

class TerrainGroupTest : public TerrainTest {
protected:
    void SetNames(std::initializer_list<const char*> names) {
        // The element is marked before it changes, so that undo has the names from before, and
        // notified afterwards, so that the group around it takes over the new ones.
        m_pInside->MarkModified();
        m_pInside->m_ExternalInputs.assign(names.begin(), names.end());
        m_pInside->OnNodeChanged(MAPNODE_CHANGED);
    }
    std::vector<std::string> GetInputNames() const {
        std::vector<std::string> names;
        for (const CTerrainInput& input : m_pGroup->m_Inputs) names.push_back(input.m_Name);
        return names;
    }
    // Members are made in this order, and the second one needs the first as its parent.
    CMapTerrainGroup* m_pGroup = Add<CMapTerrainGroup>();
    CMapTerrainGroupInputs* m_pInside = Add<CMapTerrainGroupInputs>(m_pGroup);
};

TEST_F(TerrainGroupTest, OutputsAreConnectedThroughTheirAttributes) {
    auto* layer = Add<CMapTerrainLayerPaintable>(m_pGroup);
    auto* outputs = Add<CMapTerrainGroupOutputs>(m_pGroup);
    // The list needs an element before its attributes can be asked for.
    outputs->m_InternalInputs.resize(1);
    IToolAttr_Array* list = outputs->FindAttribute("internalInputs")->AsArray();
    IToolAttr_Table* output = list->GetElement(outputs->GetPath(), 0)->AsTable();
    ToolAttrPath path;
    output->GetMemberPath(outputs->GetPath(), &path);
    CUtlVector<IBaseToolAttr*> members;
    output->GetAttributes(path, members);
    const auto set = [&](const char* name, const std::string& value) {
        // All members share the path of the entry, and the values go in as text, the way an editor
        // would set them.
        EXPECT_TRUE(FindToolAttribute(members, name, false)->AsValue()->SetValueFromString(path, value.c_str()));
    };
    set("sourceNodeId", std::to_string(int(layer->m_nNodeID)));
    set("sourceOutputName", "Out");
    EXPECT_EQ(outputs->m_InternalInputs[0].FindLayer(*outputs), layer);
}

TEST_F(TerrainGroupTest, InputsFollowTheNamesInside) {
    auto* layer = Add<CMapTerrainLayerPaintable>();
    // Names are compared without regard to case. The second one is the same as the first and adds
    // no input.
    SetNames({"Height", "height", "Mask"});
    ASSERT_EQ(GetInputNames(), (std::vector<std::string>{"Height", "Mask"}));
    IToolAttr_Array* list = m_pGroup->FindAttribute("inputs")->AsArray();
    CUtlString name;
    ASSERT_TRUE(list->GetElement(m_pGroup->GetPath(), 1)->AsTable()->GetElementName(m_pGroup->GetPath(), &name));
    // An entry of the list is labelled with the name of its input instead of its index.
    EXPECT_EQ(name, "Mask");
    m_pGroup->MarkModified();
    m_pGroup->m_Inputs[0].Connect(*layer);
    // Connections belong to names, not to places: the one of "Height" moves with it from index 0
    // to 1.
    SetNames({"Mask", "Height"});
    EXPECT_EQ(m_pGroup->m_Inputs[1].FindLayer(*m_pGroup), layer);
    m_Undo.reset();
    {
        const CUndoScope undo("Rename");
        // A name that is gone takes its connection along, and the new input starts without one.
        SetNames({"Other"});
    }
    EXPECT_EQ(m_pGroup->m_Inputs[0].FindLayer(*m_pGroup), nullptr);
    g_pDataModel->Undo();
    // Only the element inside was edited, yet the step also has to bring back the inputs of the
    // group with their connection.
    EXPECT_EQ(m_pGroup->m_Inputs[1].FindLayer(*m_pGroup), layer);

    CMapNode* const sources[] = {m_pGroup};
    CMapTerrainGroup* copy = nullptr;
    {
        // The copy is made and loses its inputs element, child 0, within the same step. Undo
        // removes the copy and redo makes it again, which must not bring back the inputs it had in
        // between.
        const CUndoScope undo("Copy Without Inputs");
        copy = static_cast<CMapTerrainGroup*>(m_Map.CloneObjects(sources)[0]);
        m_Map.DeleteNode(copy->GetChildNodes()[0]);
    }
    EXPECT_TRUE(copy->m_Inputs.empty());
    g_pDataModel->Undo();
    g_pDataModel->Redo();
    EXPECT_TRUE(copy->m_Inputs.empty());
}

TEST_F(TerrainGroupTest, LayersAreReadThroughItsBorder) {
    auto* layer = Add<CMapTerrainLayerPaintable>();
    auto* outputs = Add<CMapTerrainGroupOutputs>(m_pGroup);
    auto* ground = Add<CMapTerrainGround>();
    SetNames({"Height"});
    m_pGroup->m_Inputs[0].Connect(*layer);
    outputs->m_InternalInputs.resize(1);
    outputs->m_InternalInputs[0].SetName("Result");
    // The ground asks the group for "result", the group finds the entry "Result" inside, that one
    // names the input "Height" of the group, and its source is the layer. The different cases show
    // that none of these steps depends on them.
    outputs->m_InternalInputs[0].Connect(*m_pInside, "HEIGHT");
    Connect(*ground, &CMapTerrainGround::m_DisplacementInput, *m_pGroup, "result");
    EXPECT_EQ(ground->m_DisplacementInput.FindLayer(*ground), layer);

    // The group's input now reads the group's own output. Following it has to end without a layer
    // instead of running on for ever, and an update of the terrain has to get through it as well.
    m_pGroup->m_Inputs[0].Connect(*m_pGroup, "Result"); // a circle
    EXPECT_EQ(ground->m_DisplacementInput.FindLayer(*ground), nullptr);
    UpdateTerrainElements(*m_pTerrain);
}

TEST_F(TerrainGroupTest, OutputsThatSwapPlacesExchangeTheirSources) {
    auto* outputs = Add<CMapTerrainGroupOutputs>(m_pGroup);
    IToolAttr_Array* list = outputs->FindAttribute("internalInputs")->AsArray();
    for (const int i : {0, 1}) {
        list->InsertElement(outputs->GetPath(), i);
        outputs->m_InternalInputs[i].SetName(i ? "B" : "A");
        // These numbers belong to no element in particular. Only where they end up is compared.
        outputs->m_InternalInputs[i].m_nSourceNodeID = 10 + i;
    }
    list->SwapElements(outputs->GetPath(), 0, 1);
    // The names keep their places, and the sources change over between them. Whoever reads the
    // output "A" from outside then gets what "B" had.
    EXPECT_EQ(outputs->m_InternalInputs[0].m_Name, "A");
    EXPECT_EQ(outputs->m_InternalInputs[0].m_nSourceNodeID, 11);
}

// --- The ground -----------------------------------------------------------------------------------------

TEST_F(TerrainTest, GroundFollowsItsLayer) {
    auto* ground = Add<CMapTerrainGround>();
    auto* layer = Add<CMapTerrainLayerPaintable>();
    // Half of the 50 units that a value of 1 stands for, so the surface is at 25 above the middle
    // of the terrain.
    Fill(*layer, 0.5f);
    Connect(*ground, &CMapTerrainGround::m_DisplacementInput, *layer);
    Connect(*ground, &CMapTerrainGround::m_BlendInputG, *layer);
    m_pTerrain->SetOrigin({0, 0, 1000});
    m_Map.FrameUpdate();
    // Quads of 16 units make 64 by 32 of them, which fit into one block.
    ASSERT_EQ(ground->GetBlocks().size(), 1u);
    EXPECT_EQ(ground->GetBlocks()[0].grid.quadsY, 32);

    Ray_t ray;
    ray.start = VectorAligned{Vector(3, 3, 2000)};
    ray.delta = VectorAligned{Vector(0, 0, -2000)};
    CHitTestQuery query(ray);
    HitTestTree(*m_Map.GetWorld(), query);
    ASSERT_EQ(query.GetResults().size(), 1u);
    // The terrain stands at 1000 and the layer adds 25, so the hit is on the displaced surface and
    // not on the flat one.
    EXPECT_NEAR(query.GetResults()[0].position.z, 1025, 0.01f);

    // A copy, because the settings that change below build the mesh anew.
    const CMesh mesh = *ground->GetBuilderMesh(MapMeshPart::Rendered, false)->triangles;
    // One more vertex than quads in each direction, and two triangles for each quad.
    EXPECT_EQ(mesh.VertexCount(), 65 * 33);
    EXPECT_EQ(mesh.TriangleCount(), 64 * 32 * 2);
    EXPECT_EQ(mesh.Position(0), Vector(-512, -256, 1025));
    EXPECT_EQ(mesh.Vertex(0)[5], 1);     // the normal points up
    EXPECT_EQ(mesh.Vertex(0)[13], 0.5f); // the second weight

    // The revision tells whether a block was built again. Another material doesn't change the
    // shape and must leave it alone.
    const uint32_t revision = ground->GetBlocks()[0].revision;
    ground->Set(&CMapTerrainGround::m_MaterialName, "materials/grass.kmat");
    m_Map.FrameUpdate();
    EXPECT_EQ(ground->GetBlocks()[0].revision, revision);
    // A quarter of the quad size gives 256 by 128 quads, which no longer fit into one block.
    ground->Set(&CMapTerrainGround::m_flQuadSize, 4);
    m_Map.FrameUpdate();
    EXPECT_EQ(ground->GetBlocks().size(), 8u);
    // With this size there can be no quads, and what is asked for is no mesh at all, not an empty
    // one.
    ground->Set(&CMapTerrainGround::m_flQuadSize, 0);
    m_Map.FrameUpdate();
    EXPECT_FALSE(ground->GetBuilderMesh(MapMeshPart::Rendered, true));
}

TEST_F(TerrainTest, GroundIsWhereItsTerrainIs) {
    auto* ground = Add<CMapTerrainGround>();
    // Runs a frame and then looks straight down, so that every answer belongs to the latest
    // change.
    const auto isGroundAt = [&](float x) {
        m_Map.FrameUpdate();
        return m_Map.GetWorld()->GetRayTracing().TraceLine({x, 3, 1000}, {0, 0, -1}, 2000).has_value();
    };
    EXPECT_TRUE(isGroundAt(0));
    m_pTerrain->SetOrigin({5000, 0, 0});
    EXPECT_FALSE(isGroundAt(0));
    EXPECT_TRUE(isGroundAt(5000));

    // Outside of a terrain the ground has no size and no place, so it must vanish from the traced
    // world, both from where it was and from the middle. Back in the terrain it appears again.
    EXPECT_TRUE(m_Map.GetWorld()->AddChild(ground));
    EXPECT_FALSE(isGroundAt(0)) << "as after loading";
    EXPECT_FALSE(isGroundAt(5000));
    EXPECT_TRUE(m_pTerrain->AddChild(ground));
    EXPECT_TRUE(isGroundAt(5000));
}

TEST(TerrainGround, HasHolesWhereThereIsNoHeight) {
    const TerrainGroundGrid_t grid{.quadsX = 4, .quadsY = 1, .quadSize = 8, .origin = {-16, -4}};
    // Two samples of 16 units: the left one is level and the right one, with its huge value, is a
    // hole.
    TerrainSamples_t samples{.width = 2, .height = 1, .terrainSize = {32, 8}};
    samples.values = {0, 3.402823466e38f};
    // The corners are at x = -16, -8, 0, 8 and 16, and 0 already counts to the right sample. So
    // the second quad touches the hole as well, and one quad with two triangles is left.
    const CMesh mesh = BuildGroundMesh(grid, {&samples, {}});
    EXPECT_EQ(mesh.TriangleCount(), 2); // of four quads, the first one has all its corners on the left half
    // An empty mesh has no first element to take the address of, so the loop then gets an empty
    // span.
    for (const float value : mesh.m_Vertices.empty() ? std::span<const float>() : std::span(&mesh.m_Vertices[0], 3))
        EXPECT_TRUE(std::isfinite(value));
}

TEST(TerrainGround, QuadsAreSplitAlongTheShorterDiagonal) {
    const TerrainGroundGrid_t grid{.quadsX = 1, .quadsY = 1, .quadSize = 8, .origin = {-4, -4}};
    // Each corner of the quad gets a sample of its own. Samples begin at the greatest y and
    // vertices at the least one, so sample 1 belongs to vertex 3 and sample 2 to vertex 0.
    TerrainSamples_t samples{.width = 2, .height = 2, .terrainSize = {8, 8}};
    const auto split = [&](std::vector<float> heights) {
        samples.values = std::move(heights);
        const CUtlVector<int> indices = BuildGroundMesh(grid, {&samples, {}}).m_Indices;
        return std::vector<int>(indices.begin(), indices.end());
    };
    // On level ground both diagonals are equally long, and the one from 0 to 3 is taken.
    EXPECT_EQ(split({0, 0, 0, 0}), (std::vector<int>{0, 1, 3, 0, 3, 2}));
    // Raising vertex 3 makes the diagonal from 0 to 3 the longer one. The split then goes from 1
    // to 2, which leaves three corners in one level triangle.
    EXPECT_EQ(split({0, 9, 0, 0}), (std::vector<int>{0, 1, 2, 1, 3, 2})); // the corner with the greatest x and y
}

// --- What is on it --------------------------------------------------------------------------------------

TEST(TerrainDetail, PointsRepeatForASeed) {
    const TerrainDetailPoints_t points{.extent = {1000, 500}};
    // Only whole steps count: the points form 15 columns and 7 rows, and these are spread evenly
    // over the extent.
    EXPECT_EQ(points.Scatter().size(), 15u * 7);
    EXPECT_EQ(points.Scatter(), points.Scatter());
    EXPECT_NE(points.Scatter(), (TerrainDetailPoints_t{.extent = {1000, 500}, .randomSeed = 2}).Scatter());
    const Vector2D first = (TerrainDetailPoints_t{.extent = {1000, 500}, .randomAmount = 0}).Scatter()[0];
    // Without randomness a point stands in the middle of its cell, half of 1000 / 15 from the edge
    // at -500: about -466.7.
    EXPECT_NEAR(first.x, (0.5f / 15 - 0.5f) * 1000, 0.01f);
    // Zero, negative and undefined spacings give no points. Neither does a tiny one, which would
    // ask for more than could ever be stored.
    for (const float spacing : {0.0f, -5.0f, std::nanf(""), 1e-9f})
        EXPECT_TRUE((TerrainDetailPoints_t{.extent = {1000, 500}, .spacing = spacing}).Scatter().empty()) << spacing;
}

TEST_F(TerrainTest, DetailStandsOnTheGroundWhereDensityAllowsIt) {
    auto* ground = Add<CMapTerrainGround>();
    auto* heights = Add<CMapTerrainLayerPaintable>();
    auto* density = Add<CMapTerrainLayerPaintable>();
    auto* detail = Add<CMapTerrainDetail>();
    Connect(*ground, &CMapTerrainGround::m_DisplacementInput, *heights);
    Connect(*detail, &CMapTerrainDetail::m_DensityInput, *density);
    Fill(*density, 1);
    // A density of zero at a single place, which is the middle of one cell of 64 units.
    density->SetSamplesAtPositions({{Vector(32, 32, 0)}}, {{0.0f}});
    RegisterClasses(g_SmartPropClasses);
    m_Workspace.Write("content/village/stone.ksmart",
                      "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                      "format:smartprop2:version{4dddb66e-c6ed-4bd0-a4ef-afb45a02acc2} -->\n"
                      "{ m_Children = [{ _class = \"CSmartPropElement_Model\" m_sModelName = \"stone.kmdl\" }] }");
    detail->Set(&CMapTerrainDetail::m_ModelName, "stone.ksmart");
    // Limited to 0. This also keeps the objects in the middle of their cells, so that one of them
    // stands right on the sample without density.
    detail->SetRandomAmount(-1);
    EXPECT_EQ(detail->m_flRandomAmount, 0);
    // The objects are placed on level ground first, so that the next change has to move them.
    m_Map.FrameUpdate();
    Fill(*heights, 1); // the detail has no input of its own for it
    m_Map.FrameUpdate();
    // One object for each cell, also where the density hides it: 1024 / 64 by 512 / 64.
    ASSERT_EQ(detail->GetObjects().size(), 16u * 8);
    int visible = 0;
    for (const CMapTerrainDetail::Object& object : detail->GetObjects()) {
        EXPECT_EQ(object.transform.Position().z, 50);
        visible += object.isVisible;
        // Hidden objects keep their place but produce no instances, and each of the others has the
        // one model of the smart prop.
        ASSERT_EQ(object.parts.GetInstances().Count(), int(object.isVisible));
        if (object.isVisible) {
            EXPECT_EQ(object.parts.GetInstances()[0].transform.position.z, 50);
        }
    }
    // All 128 but the one on the empty sample.
    EXPECT_EQ(visible, 127);

    m_Workspace.Write("content/village/stone.ksmart", "{ }");
    g_pAssetSystem->NotifyPathChanged("c:/content/village/stone.ksmart");
    m_Map.FrameUpdate();
    // This object had an instance before. Nothing about the element itself has changed, only the
    // file that it names.
    EXPECT_EQ(detail->GetObjects()[1].parts.GetInstances().Count(), 0) << "the file has changed";
}

TEST_F(TerrainTest, DetailMeetsWhatTheMapHasAroundIt) {
    RegisterClasses(g_SmartPropClasses);
    auto* floor = m_Map.CreateNode<CMapMesh>("floor");
    floor->GetPolyMesh() = MakeGrid(2, 2);
    EnsureStandardStreams(floor->GetPolyMesh());
    AssignMaterialToFaces(floor->GetPolyMesh(), floor->GetPolyMesh().GetAllFaces(), "materials/a.kmat");
    // The floor is stretched well beyond the terrain's 1024 by 512 units and lies 20 below it,
    // within the 100 units that the smart prop traces.
    floor->SetScales({600, 600, 1});
    floor->SetOrigin({-600, -600, -20});
    m_Workspace.Write(
        "content/village/fern.ksmart",
        "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
        "format:smartprop2:version{4dddb66e-c6ed-4bd0-a4ef-afb45a02acc2} -->\n"
        "{ m_Children = [{ _class = \"CSmartPropElement_Model\" m_sModelName = \"fern.kmdl\" m_Modifiers = ["
        "{ _class = \"CSmartPropOperation_TraceInDirection\" m_flTraceLength = 100 }] }] }");
    auto* detail = Add<CMapTerrainDetail>();
    detail->Set(&CMapTerrainDetail::m_ModelName, "fern.ksmart");
    m_Map.FrameUpdate();
    const CMapTerrainDetail::Object& object = detail->GetObjects()[0];
    ASSERT_EQ(object.parts.GetInstances().Count(), 1);
    // The terrain has no ground, so the object itself stays at its height of 0. Only the model
    // inside moves, by the trace that finds the floor.
    EXPECT_EQ(object.transform.Position().z, 0);
    EXPECT_EQ(object.parts.GetInstances()[0].transform.position.z, -20);
}

TEST_F(TerrainTest, GrassIsGroupedAndSampledInTiles) {
    auto* layer = Add<CMapTerrainLayerPaintable>();
    Fill(*layer, 0.5f);
    for (int i = 0; i < 5; ++i) Add<CMapTerrainGrass>()->m_MaterialName = "materials/grass.kmat";
    auto* thin = Add<CMapTerrainGrass>();
    // Its inputs set this kind apart from the other five, so it can't share a group with them.
    Connect(*thin, &CMapTerrainGrass::m_HeightInput, *layer);
    Connect(*thin, &CMapTerrainGrass::m_DensityInput, *layer);
    m_Map.FrameUpdate();
    const std::vector<TerrainGrassGroup_t> groups = GroupTerrainGrass(*m_pTerrain);
    // A group takes up to four kinds: five alike make one of four and one of one, and the
    // connected one is the third.
    ASSERT_EQ(groups.size(), 3u);
    EXPECT_EQ(groups[0].kinds.size(), 4u);
    const std::vector<TerrainGrassTileData_t> tiles = BuildTerrainGrassTiles(*m_pTerrain);
    // Each group has tiles for the whole terrain, 4 by 2 of 256 units. The first is centred on
    // -512 + 128 and -256 + 128.
    ASSERT_EQ(tiles.size(), 3u * 8);
    EXPECT_EQ(tiles[0].transform.Position(), Vector(-384, -128, 0));
    // The fourth kind of the first sample. Grass without a density input grows everywhere, at the
    // full 255.
    EXPECT_EQ(tiles[0].densities[3], 255);
    // The last tile belongs to the grass with inputs. It stands at 0.5 * 50 = 25, and its density
    // of 0.5 becomes 127.5, cut off to 127. The places of kinds that the group doesn't have hold
    // 0.
    EXPECT_EQ(tiles.back().transform.Position(), Vector(384.25f, 127.75f, 25));
    EXPECT_EQ(tiles.back().densities[0], 127);
    EXPECT_EQ(tiles.back().densities[1], 0);
    Fill(*layer, 0);
    m_Map.FrameUpdate();
    // Tiles on which nothing grows are left out, so those of the third group are gone.
    EXPECT_EQ(BuildTerrainGrassTiles(*m_pTerrain).size(), 2u * 8);
}

TEST_F(TerrainTest, GrassNeedsGroundBelowIt) {
    auto* heights = Add<CMapTerrainLayerWorldHeight>();
    auto* grass = Add<CMapTerrainGrass>();
    Connect(*grass, &CMapTerrainGrass::m_HeightInput, *heights);
    m_Map.FrameUpdate();
    EXPECT_TRUE(BuildTerrainGrassTiles(*m_pTerrain).empty()) << "there is no floor";

    // Slightly wider than whole tiles, so that the last ones reach past the terrain's edge at x =
    // 515.
    m_pTerrain->SetScales({1030, 512, 100});
    auto* floor = m_Map.CreateNode<CMapTerrain>("floor");
    floor->SetScales({2000, 512, 10});
    floor->SetOrigin({1000, 0, 25}); // from x = 0 on
    Add<CMapTerrainGround>(floor);
    for (int frame = 0; frame < 4; ++frame) m_Map.FrameUpdate();
    const std::vector<TerrainGrassTileData_t> tiles = BuildTerrainGrassTiles(*m_pTerrain);
    EXPECT_FALSE(tiles.empty());
    for (const TerrainGrassTileData_t& tile : tiles) {
        EXPECT_NEAR(tile.transform.Position().z, 25, 0.01f);
        for (int i = 0; i < TerrainGrassTileData_t::kSamples; ++i) {
            // Samples are 16 units apart and the tile's position is its middle: column 0 is 7.5 *
            // 16 = 120 units to the left of it.
            const float x = tile.transform.Position().x + (float(i % TerrainGrassTileData_t::kSide) - 7.5f) * 16;
            if (std::abs(x) < 16) continue; // the floor's edge
            // Grass grows where there is both floor and terrain, from 0 to 515. Each sample holds
            // the densities of four kinds, and this is the first one's.
            EXPECT_EQ(tile.densities[size_t(i) * 4] > 0, x > 0 && x < 515) << x;
            // Heights are counted from the tile's own position, which is already at 25.
            EXPECT_EQ(tile.heights[size_t(i)], 0);
        }
    }
}

struct ChangesView : TestMapView {
    // Gathers the nodes that the map reports, so a test can ask for one without depending on the
    // order or on repeats.
    void OnRenderablesChanged(CMapNode* node) override { changed.insert(node); }
    std::set<const CMapNode*> changed;
};

TEST_F(TerrainTest, IsDrawnAnewWhenItsGroundIsSelected) {
    auto* ground = Add<CMapTerrainGround>();
    // Run before the view is set, so that the first drawing of the new elements isn't counted as a
    // change.
    m_Map.FrameUpdate();
    ChangesView view;
    m_Map.SetView(&view);
    for (const int state : {1, 0}) {
        ground->SetSelectionState(state);
        m_Map.FrameUpdate();
        EXPECT_TRUE(view.changed.contains(m_pTerrain)) << "its grid lines come and go: " << state;
        view.changed.clear();
        // A frame without a change must report nothing, or the terrain would be drawn anew all the
        // time.
        m_Map.FrameUpdate();
        EXPECT_FALSE(view.changed.contains(m_pTerrain));
    }
    // The view is a local and goes away before the map does, so the map has to let go of it.
    m_Map.SetView(nullptr);
}

TEST_F(TerrainTest, HiddenGrassIsNeitherDrawnNorBuilt) {
    auto* grass = Add<CMapTerrainGrass>();
    m_Map.FrameUpdate();
    ChangesView view;
    m_Map.SetView(&view);
    for (const bool isHidden : {true, false}) {
        view.changed.clear();
        // Hiding the grass has to be reported for the terrain, and showing it again as well.
        // Clearing the view first keeps the two passes apart.
        CMapNode* const nodes[] = {grass};
        m_Map.SetNodesHidden(nodes, isHidden);
        m_Map.FrameUpdate();
        EXPECT_EQ(BuildTerrainGrassTiles(*m_pTerrain).empty(), isHidden);
        EXPECT_TRUE(view.changed.contains(m_pTerrain));
    }
    m_Map.SetView(nullptr);
}

TEST(TerrainGrass, TilesCoverTheTerrain) {
    const std::vector<Vector2D> centers = GetTerrainGrassTileCenters({1000, 600});
    // Tiles are 256 units wide and are rounded up: 4 for 1000 and 3 for 600.
    ASSERT_EQ(centers.size(), 12u);
    // The first tile starts at the corner, -500 + 128 and -300 + 128. The last one is 3 and 2
    // tiles further and reaches beyond the far edges.
    EXPECT_EQ(centers.front(), Vector2D(-372, -172));
    EXPECT_EQ(centers.back(), Vector2D(396, 340));
}

TEST_F(TerrainTest, GridLinesFollowTheGround) {
    const std::vector<TerrainGridBlock_t> blocks = LayOutTerrainGrid({3000, 1024});
    // Blocks are 1024 units long, so the last one is left with 3000 - 2048 = 952.
    ASSERT_EQ(blocks.size(), 3u);
    struct {
        int block;
        size_t outlinePieces, innerPieces;
    } cases[] = {{0, 64 * 3, 64 * 6}, {2, 60 * 2 + 64 * 2, 60 * 3 + 64 * 3}};
    // Lines are made of pieces of 16 units, 64 for a full side and 60 for 952, rounded up. The
    // first block draws three of its sides and leaves the one it shares to the next block. The
    // last one draws all four.
    for (const auto& [i, outline, inner] : cases) {
        TerrainGridBlock_t block = blocks[i];
        BuildGridLines(block, nullptr);
        // Each piece is a line with two indices.
        EXPECT_EQ(block.outline.indices.size(), outline * 2) << i;
        EXPECT_EQ(block.inner.indices.size(), inner * 2) << i;
    }

    auto* ground = Add<CMapTerrainGround>();
    auto* layer = Add<CMapTerrainLayerPaintable>();
    Connect(*ground, &CMapTerrainGround::m_DisplacementInput, *layer);
    m_Map.FrameUpdate();
    // Without paint the lines lie level. Afterwards they have to follow the ground down to -1 *
    // 50, though nothing of the terrain itself was changed.
    EXPECT_EQ(m_pTerrain->GetGridLines()[0].outline.points[0].z, 0);
    Fill(*layer, -1);
    m_Map.FrameUpdate();
    EXPECT_EQ(m_pTerrain->GetGridLines()[0].outline.points[0].z, -50);
}
