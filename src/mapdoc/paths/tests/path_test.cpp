/*
 * Checks paths inside a map document: where they and their nodes stand, where copies go, which
 * tangents, samples and exported keys come out, and what tube things collide with. Each test of
 * the fixture starts with a path that has no nodes, in an open undo scope, and most add theirs
 * with AddNode along simple axes, so that the expected numbers can be worked out by hand. The game
 * classes are loaded once and shared by these tests. The tube builder is tested apart, with
 * neither map nor fixture.
 */
#include "fgdlib/parser.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/paths/pathcollision.h"
#include "mapdoc/paths/tubemesh.h"
#include "mapdoc/tests/testmap.h"
#include "mapdoc/transformoperation.h"
#include "morv0/buffer.h"
#include "movieobjects/mesh.h"
#include "movieobjects/movieobjects.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

struct PathTest : MapDocTest {
    PathTest() {
        // The initializer of a static runs once, so only the first test registers the classes and
        // loads the FGD text. The result is kept and checked in each test, so a failed load shows
        // in all of them.
        static const bool isFirst = [this] {
            g_pDataModel->AddElementClasses(g_MovieObjectClasses);
            m_Workspace.Write("game/village/paths.fgd", R"(
                @PointClass particle(effect_name) = path_node_generic : "Node" [ color_tint(color255) : "Color"  radius_scale(float) : "Scale" : "1"
                    pin_enabled(boolean) : "Pin" : 1 ]
                @PointClass = rope_node : "Knot" [ ]
                @PointClass metadata { default_interpolation = "BEZIER"  path_node_class = "rope_node" } = rope : "Rope" [ ]
                @PointClass = pipe : "Pipe" [ radius(float) : "Radius" : "8"  static_collision(boolean) : "Solid" : 1
                    surface_properties(string) : "Surface" : "metal" ])");
            FGDErrors_t errors;
            const CUtlString files[] = {"paths.fgd"};
            return LoadFGDFiles(GetEditorOptions().GetGameDataForModify(), files, errors);
        }();
        EXPECT_TRUE(isFirst);
    }
    CMapPathNode* AddNode(const Vector& origin) {
        // The node is in the path before it gets its origin, so the path has to follow that move
        // if the node is its first.
        CMapPathNode* node = path->AddPathNode();
        node->SetOrigin(origin);
        return node;
    }
    using Type = BezierPathTangentType_t;

    // Declared before the path, and so already open when the path is created.
    const CUndoScope undo{"Test"};
    CMapPath* const path = m_Map.CreateNode<CMapPath>("path");
};

TEST_F(PathTest, BeginsWhereItsFirstNodeStands) {
    CMapPathNode *a = AddNode({10, 0, 0}), *b = AddNode({20, 0, 0});
    EXPECT_EQ(path->GetOrigin(), Vector(10, 0, 0));
    // Only the first node decides where the path stands; the second may move without it.
    b->SetOrigin({30, 0, 0});
    EXPECT_EQ(path->GetOrigin(), Vector(10, 0, 0));
    EXPECT_FALSE(path->CanSetPivot());
    // The path goes from (10, 0, 0) to (0, 0, 5) and takes its nodes along by (-10, 0, 5), which
    // brings b from 30 to 20.
    path->SetOrigin({0, 0, 5});
    EXPECT_EQ(a->GetOrigin(), Vector(0, 0, 5));
    EXPECT_EQ(b->GetOrigin(), Vector(20, 0, 5));
    EXPECT_STREQ(a->GetGameClassName(), "path_node_generic");
    EXPECT_EQ(a->GetHelpers().size(), 1u) << "what its class shows";
    EXPECT_STREQ(path->GetDisplayName().Get(), "Generic Path Length: 20.00");
    // With a gone, b is the first node, and the path stands there.
    m_Map.DeleteNode(a);
    EXPECT_EQ(path->GetOrigin(), Vector(20, 0, 5));
}

TEST_F(PathTest, ACopiedNodeFollowsItsSource) {
    CMapPathNode *a = AddNode({}), *b = AddNode({1, 0, 0});
    // A child of another kind, which mustn't count among the nodes.
    m_Map.CreateNode<CMapNode>("no node of the path", path);
    CMapNode* const sources[] = {a};
    // Without a displacement neither side wins, and the copy comes right after its source.
    CMapNode* copy = m_Map.CloneObjects(sources)[0];
    EXPECT_THAT(path->GetPathNodes(), ElementsAre(a, copy, b));
    EXPECT_EQ(path->GetNextPathNode(a), copy);
    EXPECT_EQ(path->GetPreviousPathNode(a), nullptr);
    EXPECT_EQ(path->GetPathNodeIndex(b), 2);
    // Unlike a clone, a node added from a source goes to the end and not beside it.
    CMapPathNode* last = path->AddPathNode(a);
    EXPECT_EQ(path->GetPathNodes().back(), last);
}

TEST_F(PathTest, CopiesKeepTheClassesOfTheirNodes) {
    CMapPathNode* knot = AddNode({});
    knot->ChangeGameClass("rope_node");
    // The path has no class that would ask for rope_node, so both copies must have it from the
    // knot: one as a child of the copied path, the other on its own.
    CMapNode* const sources[] = {path, knot};
    const CUtlVector<CMapNode*> copies = m_Map.CloneObjects(sources);
    EXPECT_STREQ(ElementCast<CMapPath>(copies[0])->GetPathNodes()[0]->GetGameClassName(), "rope_node");
    EXPECT_STREQ(ElementCast<CMapPathNode>(copies[1])->GetGameClassName(), "rope_node");
    auto* other = m_Map.CreateNode<CMapPath>("other");
    other->AddChild(knot);
    EXPECT_STREQ(knot->GetGameClassName(), "path_node_generic") << "another path has nodes of its own class";
}

TEST_F(PathTest, ADraggedCopyDoesNotTurnThePathBack) {
    const struct {
        int source;
        float displacement;
        int expected; // place of the copy
    } cases[] = {{0, -50, 0}, {0, 50, 1}, {1, -50, 1}, {1, 50, 2}, {2, -50, 2}, {2, 50, 3}};
    for (const float x : {0.0f, 100.0f, 200.0f}) AddNode({x, 0, 0});
    // In the case {1, -50, 1} the copy takes place 1 and its source moves up to 2. At the ends the
    // only neighbour decides, so a copy of the first node can become the new start.
    for (const auto& c : cases) {
        CMapNode* const sources[] = {path->GetPathNodes()[c.source]};
        CMapNode* copy = m_Map.CloneObjects(sources, nullptr, 0, nullptr, {c.displacement, 0, 0})[0];
        EXPECT_EQ(path->GetPathNodes().Find(copy), c.expected) << c.source << " by " << c.displacement;
        // Leaves the three nodes as they were, since the next case counts places from them.
        m_Map.DeleteNode(copy);
    }
}

TEST_F(PathTest, TangentsKeepTheCurveWhenTheirTypeChanges) {
    path->SetInterpolationType(PathInterpolationType_t::Bezier);
    CMapPathNode *a = AddNode({}), *b = AddNode({9, 0, 12});
    // A linear handle reaches a third of the way to the neighbour: (9, 0, 12) / 3. Nothing comes
    // before the first node, hence its zero handle on the other side.
    EXPECT_LT((a->GetTangentHandle(CMapPathNode::OUTGOING) - Vector(3, 0, 4)).Length(), 1e-4f);
    EXPECT_EQ(a->GetTangentHandle(CMapPathNode::INCOMING), Vector());
    const struct {
        Type type;
        Vector stored;
    } cases[] = {{Type::Unweighted, {0.6f, 0, 0.8f}}, {Type::Weighted, {3, 0, 4}}, {Type::Spline, {}}};
    // The cases build on each other. Going from Unweighted to Weighted gives (3, 0, 4) back only
    // if the unweighted handle kept its length of 5, though just the direction was stored.
    for (const auto& [type, stored] : cases) {
        a->SetOutTangentType(type);
        EXPECT_LT((a->m_vOutTangent - stored).Length(), 1e-4f) << int(type);
    }
    // Still a straight line after all the changes: the root of 81 + 144.
    EXPECT_FLOAT_EQ(a->GetSegmentLength(), 15);
    // The spline type cleared the stored vector, which needs a value again for the turn to show.
    a->SetOutTangentType(Type::Weighted);
    const TransformOperation_t turn{.kind = TransformOperation_t::Rotate, .degrees = 90};
    path->DoTransform(KMatrixFrom3x4(turn.GetMatrix()));
    // The quarter turn takes x to y and leaves z, for the tangent as for the node.
    EXPECT_LT((a->m_vOutTangent - Vector(0, 3, 4)).Length(), 1e-4f);
    EXPECT_LT((b->GetOrigin() - Vector(0, 9, 12)).Length(), 1e-3f);
    path->SetInterpolationType(PathInterpolationType_t::Linear);
    EXPECT_FALSE(a->HasOwnTangents());
}

TEST_F(PathTest, TheClassSaysHowAPathBegins) {
    CMapPathNode* node = AddNode({});
    // The metadata of rope sets both the interpolation and the class of the nodes, including the
    // one that was already there.
    path->SetGameClassName("rope");
    EXPECT_EQ(path->m_InterpolationType, PathInterpolationType_t::Bezier);
    EXPECT_STREQ(node->GetGameClassName(), "rope_node");
    CMapNode* const sources[] = {path};
    const auto* copy = ElementCast<CMapPath>(m_Map.CloneObjects(sources)[0]);
    ASSERT_EQ(copy->GetPathNodes().Count(), 1);
    EXPECT_STREQ(copy->GetPathNodes()[0]->GetGameClassName(), "rope_node");
    EXPECT_EQ(node->GetSelectionTarget(0), path);
    EXPECT_EQ(node->GetSelectionTarget(1), node);
    path->SetInterpolationType(PathInterpolationType_t::Linear);
    // The same class in other letters: Linear, chosen since, must stay and not go back to the
    // default of the class.
    path->SetGameClassName("ROPE");
    EXPECT_EQ(path->m_InterpolationType, PathInterpolationType_t::Linear);
}

TEST_F(PathTest, HasItsKeysAlsoWhereAnOlderMapHasThemInAPlainElement) {
    // The properties are plain DmElement ones here, and the second node has none at all. Keys that
    // the map lacks are to be filled in from the class.
    m_Workspace.Write("content/village/maps/old.kmap", R"(<!-- dmx encoding keyvalues2_noids 4 format kmap 35 -->
        "CMapRootElement" { "world" "CMapWorld" { "children" "element_array" [ "CMapPath" {
            "entity_properties" "DmElement" { "classname" "string" "pipe" "radius" "string" "3" }
            "children" "element_array" [
                "CMapPathNode" { "entity_properties" "DmElement" {
                    "name" "string" "EditGameClassProps" "classname" "string" "path_node_generic"
                    "radius_scale" "string" "2.000000" } },
                "CMapPathNode" { "origin" "vector3" "100 0 0" } ] } ] } })");
    std::string texts[2];
    // Loads and saves the same file twice, each time in a fresh document; texts that differ would
    // mean that something in them changes from run to run.
    for (std::string& text : texts) {
        CMapDoc map;
        ASSERT_TRUE(map.LoadMapFile("maps/old.kmap"));
        const auto* pipe = ElementCast<CMapPath>(map.GetWorld()->GetChildNodes()[0]);
        ASSERT_TRUE(pipe->GetGameClass());
        EXPECT_STREQ(pipe->GetKeyValue("radius"), "3");
        EXPECT_STREQ(pipe->GetKeyValue("surface_properties"), "metal") << "as new ones have it";
        EXPECT_EQ(pipe->GetPathNodes()[0]->GetRadiusScale(), 2);
        text = SaveText(map, "maps/new.kmap");
    }
    EXPECT_EQ(texts[0], texts[1]) << "whoever opens it";
}

TEST_F(PathTest, SamplesCarryWhatTheNodesSay) {
    path->SetInterpolationType(PathInterpolationType_t::Linear);
    EXPECT_TRUE(path->SamplePath(false, 16).positions.empty());
    CMapPathNode* nodes[] = {AddNode({5, 0, 0}), AddNode({105, 0, 0}), AddNode({115, 0, 0})};
    nodes[0]->SetKeyValue("color_tint", "0 0 0");
    nodes[1]->SetKeyValue("radius_scale", "3");
    // At a spacing of 16 the segment of 100 gets 6 steps, and the one of 10 still gets 3, which
    // makes 10 samples with the nodes at 0, 6 and 9.
    const PathSamples_t samples = path->SamplePath(false, 16);
    ASSERT_EQ(samples.positions.Count(), 10);
    EXPECT_THAT(samples.nodes, ElementsAre(0, 6, 9));
    // Sample 3 is halfway along the first segment: 55 in the world, 50 from the path's start at 5.
    // Likewise the colour is halfway from 0 to 1, the radius from 1 to 3, and the parameter is
    // half of this segment's share of 0.5.
    EXPECT_NEAR(samples.positions[3].x, 50, 1e-3f);
    EXPECT_FLOAT_EQ(samples.colors[3].x, 0.5f);
    EXPECT_FLOAT_EQ(samples.radii[3], 2);
    EXPECT_FLOAT_EQ(samples.parameters[3], 0.25f);
    EXPECT_FLOAT_EQ(samples.parameters[9], 1);
    EXPECT_EQ(nodes[2]->GetParticleSnapshot().radii[3], 2) << "that of its path";
}

TEST_F(PathTest, TheGameGetsTheCurve) {
    path->SetInterpolationType(PathInterpolationType_t::Linear);
    path->SetGameClassName("pipe");
    CMapPathNode *a = AddNode({5, 0, 0}), *b = AddNode({8, 0, 0});
    KeyValues plain("entity");
    ASSERT_TRUE(path->WriteEntityKeyValues(plain));
    // In the path's own space the nodes are at 0 and 3.
    EXPECT_NE(std::string(plain.GetString("pathNodes")).find("3"), std::string::npos);
    // While the nodes say nothing of their own, these lists stay empty.
    for (const char* key : {"pathNodeNames", "pathNodeColors", "pathNodeRadiusScales", "pathNodePinsEnabled"})
        EXPECT_STREQ(plain.GetString(key), "") << key;
    b->Set(&CMapPathNode::m_PathNodeName, "end");
    b->SetKeyValue("radius_scale", "2");
    a->SetKeyValue("pin_enabled", "0");
    KeyValues keys("entity"), nodeKeys("entity");
    path->WriteEntityKeyValues(keys);
    // A node without a name is left out, so the entry has to carry the index of its node.
    EXPECT_STREQ(keys.GetString("pathNodeNames"), "1: end;");
    EXPECT_NE(std::string(keys.GetString("pathNodeRadiusScales")).find("2"), std::string::npos);
    EXPECT_NE(std::string(keys.GetString("pathNodePinsEnabled")).find("false"), std::string::npos);
    ASSERT_TRUE(b->WriteEntityKeyValues(nodeKeys));
    EXPECT_EQ(nodeKeys.GetInt("path_Index"), 1);
    // A third of the 3 units back to a.
    EXPECT_STREQ(nodeKeys.GetString("in_tangent_local"), "-1.000000 0.000000 0.000000");
    EXPECT_EQ(b->GetDisplayName(), "path_node_generic <end>");
}

TEST_F(PathTest, ATubeIsWhatThingsBumpInto) {
    path->SetInterpolationType(PathInterpolationType_t::Linear);
    AddNode({5, 0, 0}), AddNode({15, 0, 0});
    // Without a game class nothing asks for a tube; as a pipe, the path gets one from the defaults
    // of radius and static_collision.
    EXPECT_FALSE(path->GetBuilderMesh(MapMeshPart::Collision, false));
    EXPECT_TRUE(BuildCollisionShapes(*path).shapes.empty());
    path->SetGameClassName("pipe");
    const CollisionShapes_t collision = BuildCollisionShapes(*path);
    ASSERT_EQ(collision.shapes.size(), 1u);
    EXPECT_TRUE(collision.shapes[0].mesh);
    auto exported = path->GetBuilderMesh(MapMeshPart::Collision, false);
    ASSERT_TRUE(exported);
    EXPECT_FALSE(path->GetBuilderMesh(MapMeshPart::Rendered, false));
    EXPECT_EQ(exported->surfaceProperty, "metal");
    DmElementHandle_t root;
    ASSERT_TRUE(g_pDataModel->Unserialize(exported->mesh, "binary", "dmx", "tube", DmIdConflictPolicy_t::NewId, &root));
    auto* mesh = g_pDataModel->GetElement<CDmeMesh>(root);
    ASSERT_TRUE(mesh);
    // The height is the default radius of 8. The smallest x of 5 shows that the mesh is in world
    // space, since in the path's own it would begin at 0.
    EXPECT_EQ(mesh->ComputeBoundingBox().m_vMaxBounds.z, 8);
    EXPECT_EQ(mesh->ComputeBoundingBox().m_vMinBounds.x, 5);
    EXPECT_STREQ(mesh->GetValue<CUtlSymbolLarge>("PhysicsSurfaceProperties").String(), "metal");
    // Drops the loaded elements, as the data model outlives this test.
    g_pDataModel->RemoveFileId(mesh->GetFileId());
}

TEST(TubeMesh, HasARingAtEachPoint) {
    const Vector points[] = {{0, 0, 0}, {10, 0, 0}};
    const float radii[] = {1, 1};
    const TubeMesh_t tube = BuildTubeMesh(points, radii);
    // Two rings of 7: six corners and the first once more, so that it can have another texture
    // coordinate at the seam. The 36 indices are 6 sides of 2 triangles each.
    ASSERT_EQ(tube.positions.Count(), 14);
    EXPECT_EQ(tube.indices.Count(), 36);
    // Corner 0, the same corner in the next ring (0 + 7), then corner 1.
    EXPECT_THAT(std::span(tube.indices).first(3), ElementsAre(0, 7, 1));
    EXPECT_LT((tube.positions[0] - Vector(0, 0, 1)).Length(), 1e-5f);
    // A sixth of a turn from the top: the sine and cosine of 60 degrees.
    EXPECT_LT((tube.positions[1] - Vector(0, 0.8660254f, 0.5f)).Length(), 1e-5f);
    EXPECT_EQ(tube.positions[0], tube.positions[6]);
    EXPECT_EQ(tube.texcoords[13], (Vector2D{1, 1}));
    EXPECT_EQ(BuildTubeMesh(points, radii, {.textureAround = true, .aroundScale = 2}).texcoords[13], (Vector2D{2, 1}));
    // Two sides enclose nothing and one point has no direction, so both give an empty mesh.
    EXPECT_TRUE(BuildTubeMesh(points, radii, {.sides = 2}).positions.empty());
    EXPECT_TRUE(BuildTubeMesh(std::span(points).first(1), radii).positions.empty());
}

} // namespace
