/*
 * Tests groups together with the instances that show them: how children follow, what undo
 * restores, what happens to textures, and which colors are picked. Opening an instance moves the
 * shown group to the place of the instance, and closing it moves the group back, so many of the
 * expected positions depend on which of the two states holds. Most tests edit inside an undo
 * scope; the one about deletion turns undo off.
 */
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/resources.h"
#include "mapdoc/tests/testmap.h"
#include "mapdoc/tiles/tileset.h"
#include "mathlib/kmatrix.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

struct GroupTest : MapDocTest {
    GroupTest() {
        // A static is initialized once, so the classes are added a single time however many tests
        // create this fixture.
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
    }
    template <class Node> Node* Make(const char* name, CMapNode* parent = nullptr) {
        return m_Map.CreateNode<Node>(name, parent);
    }
};

TEST_F(GroupTest, AllTypesOfNodes) {
    TestAllMapNodeTypes([](CMapNode& node) {
        // A group without children isn't valid, so each gets one, and meshes get a face.
        if (node.IsGroup()) node.GetMapDoc()->CreateNode<CMapNode>("", &node);
        if (auto* mesh = ElementCast<CMapMeshBase>(&node)) mesh->GetPolyMesh() = MakeGrid(1, 1);
    });
}

TEST_F(GroupTest, GroupsMoveWithTheirChildren) {
    const CUndoScope undo("Edit");
    auto* group = Make<CMapGroup>("group");
    EXPECT_FALSE(group->IsNodeValid());
    auto* child = Make<CMapNode>("child", group);
    child->SetOrigin({2, 0, 0});
    group->SetOriginAndAngles({1, 0, 0}, {0, 90, 0});
    // Turned by 90 degrees about z, (2, 0, 0) becomes (0, 2, 0), and the group's new origin adds 1
    // along x.
    EXPECT_LT((child->GetOrigin() - Vector(1, 2, 0)).Length(), 1e-4f);
    // Only the group's own origin moves here, so the child must stay.
    group->SetPivotPosition({9, 9, 9});
    EXPECT_LT((child->GetOrigin() - Vector(1, 2, 0)).Length(), 1e-4f);
    group->BakeTransform();
    EXPECT_EQ(group->GetOrigin(), Vector());
    EXPECT_LT((child->GetOrigin() - Vector(1, 2, 0)).Length(), 1e-4f);
    EXPECT_STREQ(group->GetDisplayName().Get(), "Group (1 objects)");
    EXPECT_TRUE(group->IsNodeValid());
}

TEST_F(GroupTest, WhatTheEditorMovesByItselfKeepsItsTextures) {
    const CUndoScope undo("Edit");
    auto* group = Make<CMapGroup>("group");
    {
        CTolmerPolyMesh& mesh = Make<CMapMesh>("mesh", group)->GetPolyMesh();
        const CPolygonMeshChangeGuard change(mesh, "Make");
        mesh = MakeGrid(1, 1);
        EnsureStandardStreams(mesh);
        AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "materials/a.kmat");
        mesh.MarkAllFacesChanged(MESH_FACE_ADDED);
    }
    auto* instance = Make<CMapInstance>("instance");
    instance->SetTarget(group);
    instance->SetOrigin({37, 0, 0});
    const auto textures = [](const CMapNode& parent) {
        const auto* mesh = ElementCast<CMapMesh>(parent.GetChildNodes()[0]);
        const auto values = mesh->GetPolyMesh().m_FaceVertexData.GetValues<Vector2D>(MeshSemantic::Texcoord);
        return std::vector<Vector2D>(values.begin(), values.end());
    };
    const std::vector<Vector2D> before = textures(*group);
    // With the lock off, a move by the user shifts texture coordinates. The steps that follow move
    // the mesh too, but must not do so.
    GetEditorOptions().m_General.m_bLockingTextures = false;
    instance->SetOpen(true);
    EXPECT_EQ(group->GetOrigin(), instance->GetOrigin());
    EXPECT_EQ(textures(*group), before);
    instance->SetOpen(false);
    EXPECT_EQ(textures(*group), before);
    instance->SetPivotPosition({3, 0, 0});
    EXPECT_EQ(textures(*group), before);
    CMapNode* collapsed = instance->CollapseToGroup();
    ASSERT_TRUE(collapsed);
    EXPECT_EQ(textures(*collapsed), before);
    // The counterpart: without it the test would also pass if textures never changed.
    collapsed->SetOrigin({9, 0, 0});
    EXPECT_NE(textures(*collapsed), before) << "the user moves it";
    // The options are shared by all tests, so the lock is put back.
    GetEditorOptions().m_General.m_bLockingTextures = true;
}

TEST_F(GroupTest, MembersComeBackWhereTheyLayFromStepsThatMoveTheGroup) {
    CMapInstance* instance = nullptr;
    CMapNode *group = nullptr, *member = nullptr;
    // Each edit is one undo step that moves or deletes the group or its member while the instance
    // is open. The last one also closes it halfway.
    const std::function<void()> edits[] = {
        [&] {
            m_Map.DeleteNode(member);
            m_Map.DeleteNode(group);
        },
        [&] {
            instance->SetOrigin({200, 0, 0});
            m_Map.DeleteNode(member);
        },
        [&] {
            // While the instance is open, 108 stands for 8 in the group itself. With the scopes
            // cleared, 9 is the member's own place.
            member->SetOrigin({108, 0, 0});
            m_Map.GetEditScopes().SetScopes({});
            member->SetOrigin({9, 0, 0});
        },
    };
    for (const auto& edit : edits) {
        SCOPED_TRACE(&edit - edits);
        {
            const CUndoScope undo("Make");
            group = Make<CMapGroup>("group");
            member = Make<CMapNode>("member", group);
            member->SetOrigin({7, 0, 0});
            instance = Make<CMapInstance>("instance");
            ASSERT_TRUE(instance->ShowNode(*group));
            instance->SetOrigin({100, 0, 0});
        }
        m_Map.GetEditScopes().SetScopes({instance});
        {
            const CUndoScope undo("Edit");
            edit();
        }
        // The second round starts from what redo has left, so it finds state that the first undo
        // and redo didn't restore.
        for (int i = 0; i < 2; ++i) {
            g_pDataModel->Undo();
            // The member's 7 and the instance's 100 make 107 while open; closed, it is back at 7.
            EXPECT_EQ(member->GetOrigin(), Vector(107, 0, 0)) << "it is open again";
            instance->SetOpen(false);
            EXPECT_EQ(member->GetOrigin(), Vector(7, 0, 0));
            instance->SetOpen(true);
            g_pDataModel->Redo();
        }
        m_Map.GetEditScopes().SetScopes({});
    }
    // The last redo leaves the result of the third edit, which ended with the instance closed.
    EXPECT_EQ(member->GetOrigin(), Vector(9, 0, 0));
}

TEST_F(GroupTest, InstancesGoWithTheGroupThatTheyHaveShown) {
    const CDisableUndo disableUndo; // else all of it is only hidden
    auto* around = m_Map.CreateNode<CMapGroup>("around");
    auto* shown = m_Map.CreateNode<CMapGroup>("shown", around);
    m_Map.CreateNode<CMapNode>("inside", shown);
    m_Map.CreateNode<CMapInstance>("seen there", around)->ShowNode(*shown);
    m_Map.DeleteNode(shown);
    // The deletion takes the instance with it, and the group around them is then empty and must go
    // as well.
    EXPECT_TRUE(m_Map.GetWorld()->GetChildNodes().empty());
}

TEST_F(GroupTest, GroupColorsAreNeitherGreenNorBlue) {
    // The colors are random, so many are drawn to make a forbidden one likely to show up.
    for (int i = 0; i < 200; ++i) {
        const Color color = PickRandomGroupColor();
        EXPECT_EQ(std::max({color.r, color.g, color.b}), 191);
        // With blue at its highest, green may not exceed red, which rules out the shades between
        // cyan and blue.
        EXPECT_FALSE(color.b == 191 && color.g > color.r) << int(color.r) << " " << int(color.g);
    }
}

} // namespace
