/*
 * Checks nodes around render meshes: primitives, options that describe themselves, nodes shared by
 * a key, and the outlines drawn for hulls and meshes. The tests change nodes through attributes,
 * undo groups or direct calls, then look at the mesh, the transform or the display text that
 * follows from them. Meshes and labels are fetched again after a change, because they are derived
 * from the node's current state and its place in the document.
 */
#include "importer.h"
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/quickhull.h"
#include "meshprocessing/renderprimitives.h"
#include "modeldoc/bone.h"
#include "modeldoc/meshnodes/hulloutline.h"
#include "modeldoc/meshnodes/localhierarchy.h"
#include "modeldoc/meshnodes/meshoptions.h"
#include "modeldoc/meshnodes/renderprimitives.h"
#include "modeldoc/sharednodes.h"

namespace {

class MeshNodes : public ModelDocTest {
protected:
    // Fails the test if the node has no display text, but still returns what it got, so the
    // comparison shows it.
    static std::string GetText(const CModelDocNode& node) {
        CUtlString text;
        EXPECT_TRUE(node.GetDisplayText(&text, 0));
        return text;
    }
    CModelDoc m_Document;
};

// --- Primitives -----------------------------------------------------------------------------------------

TEST_F(MeshNodes, PrimitivesFollowTheirMembers) {
    auto* box = m_Document.Create<CModelDocRenderPrimitiveBox>("box");
    EXPECT_EQ(box->GetMeshData()->m_Faces.Count(), 6);
    // Goes through the attribute by name and text instead of the member, so that limits on the
    // value and the update of the mesh are tested too.
    const auto set = [&](const char* attribute, const char* text) {
        EXPECT_TRUE(box->FindAttribute(attribute)->AsValue()->SetValueFromString(box->GetPath(), text));
    };
    // Gathers all the changes below into one step, which a single Undo takes back.
    m_Document.BeginUndoGroup("Segments");
    set("segments_x", "2");
    // Two segments along x split the four sides that run along x, giving 8 faces, and the two ends
    // stay whole: 10.
    EXPECT_EQ(box->GetMeshData()->m_Faces.Count(), 10);
    set("segments_y", "0");
    // A box needs at least one segment per axis, so 0 is raised to 1.
    EXPECT_EQ(box->m_nNumSegmentsY, 1);
    set("dimensions", "4 -1 6");
    // The negative size becomes 0 and the others are halved around the centre: 4 gives 2 and 6
    // gives 3.
    EXPECT_EQ(ComputePositionBounds(*box->GetMeshData()).maxs, Vector(2, 0, 3));
    set("material_name", "");
    EXPECT_STREQ(box->GetMeshData()->GetMaterialName(0), "materials/tools/modeldoc_default_mesh.kmat");
    EXPECT_TRUE(m_Document.Undo());
    // The undo must bring the mesh back as well as the members.
    EXPECT_EQ(box->GetMeshData()->m_Faces.Count(), 6);

    // Returns a copy of the first vertex's position, read from the current mesh on each call, so
    // an earlier result stays valid when the mesh changes.
    const auto getCorner = [&] { return box->GetMeshData()->m_Vertices.m_Streams.GetStream(0).GetValues<Vector>()[0]; };
    const Vector corner = getCorner();
    m_Document.BeginUndoGroup("Mirror");
    box->ApplyScaleAndMirror({.m_bMirrorY = true});
    EXPECT_NE(getCorner(), corner);
    EXPECT_TRUE(m_Document.Undo());
    EXPECT_EQ(getCorner(), corner);

    // A file may ask for anything.
    CModelDoc loaded;
    ASSERT_TRUE(loaded.LoadFromText(ModelText(
        R"({ _class = "RenderMeshList" children = [ { _class = "RenderPrimitiveSphere" name = "ball"
             segments_u = 100000 segments_v = -5 radius = 2 } ] })")));
    auto* ball = dynamic_cast<CModelDocRenderPrimitiveSphere*>(loaded.FindNodeByName(NAMES_RENDER_MESH, "ball"));
    // The cast gives null for a missing node as well as for one of another type. ASSERT ends the
    // test there, before the pointer is used.
    ASSERT_TRUE(ball);
    // The segment counts are brought into range on loading: 100000 falls to 128 and -5 rises to 4.
    // The radius isn't touched, so the top is still at 2.
    EXPECT_EQ(ball->m_nNumSegmentsU, 128);
    EXPECT_EQ(ball->m_nNumSegmentsV, 4);
    EXPECT_NEAR(ComputePositionBounds(*ball->GetMeshData()).maxs.z, 2, 1e-4f);
}

TEST_F(MeshNodes, PrimitivesHangOnBones) {
    m_Document.Create<CModelDocBone>("arm")->SetOrigin({1, 2, 3});
    auto* box = m_Document.Create<CModelDocRenderPrimitiveBox>("box");
    const auto getPosition = [&] {
        matrix3x4_t matrix;
        box->GetTransform(&matrix);
        return matrix.Position();
    };
    box->Translate({1, 0, 0});
    EXPECT_EQ(getPosition(), Vector(1, 0, 0));
    box->SetTargetName("ARM");
    // Moving the model must not move this box as well, since its bone carries it. Its own offset
    // stays (1, 0, 0), and with the bone at (1, 2, 3) that gives (2, 2, 3).
    box->Translate({1, 0, 0});
    EXPECT_EQ(getPosition(), Vector(2, 2, 3)) << "the bone moves it";
}

// --- Options --------------------------------------------------------------------------------------------

TEST_F(MeshNodes, LevelsOfDetailCountInTheirList) {
    CModelDocLODGroup* groups[2];
    groups[0] = m_Document.Create<CModelDocLODGroup>();
    // Stands between the two groups to show that it isn't counted: the group after it is LOD 1,
    // not LOD 2.
    m_Document.Create<CModelDocLODGroupAll>();
    groups[1] = m_Document.Create<CModelDocLODGroup>();
    groups[1]->Set(&CModelDocLODGroup::m_flSwitchThreshold, 30);
    EXPECT_EQ(GetText(*groups[0]), "LOD 0 (0.0)");
    EXPECT_EQ(GetText(*groups[1]), "LOD 1 (30.0)");
    groups[1]->GetParent()->ReorderChild(groups[1], 0, true);
    // The number comes from the group's position in the list when the text is asked for, while the
    // threshold belongs to the group and moves with it.
    EXPECT_EQ(GetText(*groups[1]), "LOD 0 (30.0)");
}

TEST_F(MeshNodes, DrawOrdersAreCleared) {
    auto* file = m_Document.CreateNode("RenderMeshFile", "file");
    auto* order = m_Document.Create<CModelDocMeshDrawOrder>("", file);
    ASSERT_TRUE(order);
    order->Set(&CModelDocMeshDrawOrder::m_drawOrder, {"a.kmat", "b.kmat"});
    CUtlVector<CModelDocNode::Button_t> buttons;
    order->GetCustomButtons(buttons);
    ASSERT_EQ(buttons.Count(), 2);
    // Buttons are executed by the id they were listed with, not by their index.
    EXPECT_TRUE(order->ExecuteCustomButton(buttons[0].id));
    EXPECT_TRUE(order->m_drawOrder.empty());
    // The node lists this button but doesn't carry it out itself, which it tells the caller by
    // returning false.
    EXPECT_FALSE(order->ExecuteCustomButton(buttons[1].id)) << "the editor's";
}

TEST_F(MeshNodes, LocalHierarchiesDescribeThemselves) {
    CModelDocLocalHierarchy node;
    // Names that aren't set are shown as NONE for the bone and WORLD for its new parent.
    EXPECT_EQ(GetText(node), "LocalHierarchy NONE -> WORLD");
    node.m_BoneName = "hand_R";
    node.m_NewParentBoneName = "hand_L";
    EXPECT_EQ(GetText(node), "LocalHierarchy hand_R -> hand_L");
    node.SetMarkupFrames(1, 2, 3, 4);
    int end = 0;
    // Null is allowed for the values that the caller doesn't want.
    EXPECT_EQ(node.GetMarkupFrames(nullptr, nullptr, nullptr, &end), 4);
    EXPECT_EQ(end, 4);
}

TEST_F(MeshNodes, SharedNodesAreMadeOnce) {
    CModelDocNode* asking = m_Document.CreateNode("RenderMeshFile", "asking");
    const auto find = [&](const char* value, bool* created) {
        return FindOrCreateSharedNode(*asking, {"ChildDocument", "ChildDocumentList", "tag", value, "pieces"}, created);
    };
    // The same flag goes into each call, so the function has to write false for a node it found as
    // well as true for one it made.
    bool created = false;
    CModelDocNode* first = find("a", &created);
    EXPECT_TRUE(first && created);
    EXPECT_EQ(find("a", &created), first);
    EXPECT_FALSE(created);
    // The value is compared with case, unlike bone and mesh names: "A" gets a node of its own
    // beside "a".
    EXPECT_NE(find("A", &created), first);
    EXPECT_TRUE(created);
}

// --- Outlines -------------------------------------------------------------------------------------------

TEST_F(MeshNodes, OutlinesKnowTheirSilhouette) {
    CQuickHull cube;
    CUtlVector<Vector> corners;
    // The bits of i are the coordinates: 5 is binary 101 and gives (1, 0, 1).
    for (int i = 0; i < 8; ++i) corners.push_back({float(i & 1), float(i >> 1 & 1), float(i >> 2)});
    ASSERT_TRUE(cube.Construct(corners));
    CHullTriangleList outline;
    outline.AddHull(cube);
    EXPECT_EQ(outline.m_Triangles.Count(), 12);
    EXPECT_EQ(outline.m_Vertices.Count(), 8);
    // Twelve triangles have 18 edges, of which 6 are diagonals across flat faces. Those are left
    // out, so just the cube's own 12 edges remain.
    ASSERT_EQ(outline.m_Edges.Count(), 12);
    for (const CHullTriangleList::Edge_t& edge : outline.m_Edges) {
        EXPECT_NEAR(edge.crease, 1, 1e-5f);
        // A diagonal that slipped in would be about 1.414 long.
        EXPECT_NEAR((edge.end - edge.start).Length(), 1, 1e-5f);
    }

    // Adding appends to the lists, so without this the cube would be counted with the grid.
    outline.Clear();
    outline.AddMesh(GridMesh(2, 1));
    int silhouette = 0;
    for (const CHullTriangleList::Edge_t& edge : outline.m_Edges) silhouette += edge.flags == HULLEDGE_SILHOUETTE;
    EXPECT_EQ(outline.m_Triangles.Count(), 4);
    // Two squares have 6 border edges, one edge between them and 2 diagonals. Unlike the hull's,
    // these flat inner edges are listed, but just the 6 on the border are marked as silhouette.
    EXPECT_EQ(outline.m_Edges.Count(), 9);
    EXPECT_EQ(silhouette, 6);
}

} // namespace
