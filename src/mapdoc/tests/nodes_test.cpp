/*
 * Checks how the nodes of a map behave when they are moved, deleted, undone, transformed, set as
 * text, cloned, hidden or shown through instances, and at the end how a selection set reports its
 * changes. The NodeTest cases build small trees with Make and compare the outcome through Tree,
 * origins or bounds. Several of them count undo steps, so the place where an undo scope opens and
 * closes is part of what they test.
 */
#include "testmap.h"

#include "mapdoc/instances/instance.h"
#include "mapdoc/nodestate.h"
#include "mapdoc/selectionset.h"
#include "mathlib/kmatrix.h"

#include <random>

namespace {

struct NodeTest : MapDocTest {
    template <class Node = CMapNode> Node* Make(const char* name, CMapNode* parent = nullptr) {
        // Closes when the function returns, so nodes that are made outside of another scope are
        // one undo step each. UndoTakesEverythingBack needs this to take back the lamp but not its
        // group.
        const CUndoScope undo("Make");
        return m_Map.CreateNode<Node>(name, parent);
    }
    // The names of all nodes, those of children in brackets.
    std::string Tree(const CMapNode& node) {
        std::string text;
        node.ForEachChildNode([&](CMapNode& child) {
            text += (text.empty() ? "" : " ") + std::string(child.GetName());
            // A leaf gives an empty text and so gets no brackets: a with the children b and c,
            // which have none, reads "a(b c)".
            if (const std::string below = Tree(child); !below.empty()) text += "(" + below + ")";
        });
        return text;
    }
    std::string Tree() { return Tree(*m_Map.GetWorld()); }
};

TEST_F(NodeTest, NodesMoveInTheTree) {
    CMapNode *a = Make("a"), *b = Make("b", a), *c = Make("c", b);
    EXPECT_EQ(Tree(), "a(b(c))");
    const CUndoScope undo("Move");
    // A node below itself would cut the whole branch off from the world. Each refused call returns
    // false and has to leave the tree as it was, which the index and the text further down depend
    // on.
    EXPECT_FALSE(b->AddChild(a)) << "below itself";
    EXPECT_FALSE(a->AddChild(a));
    EXPECT_FALSE(a->AddChild(b)) << "is there already";
    EXPECT_FALSE(a->AddChild(nullptr));
    // Only b is selected here. When c moves from b up to a, it must not arrive there as selected.
    b->SetSelectionState(1);
    EXPECT_TRUE(a->AddChild(c));
    EXPECT_FALSE(c->IsSelected());
    EXPECT_EQ(Tree(), "a(b c)");
    EXPECT_EQ(a->GetChildIndex(c), 1);
    // By now c hangs below a, so taking b out must not take c along: b loses its parent and its
    // document, c keeps both.
    a->RemoveChild(b);
    EXPECT_EQ(Tree(), "a(c)");
    EXPECT_EQ(b->GetParent(), nullptr);
    EXPECT_EQ(b->GetMapDoc(), nullptr);
    EXPECT_EQ(c->GetMapDoc(), &m_Map);
}

TEST_F(NodeTest, UndoTakesEverythingBack) {
    CMapNode *group = Make("group"), *lamp = Make("lamp", group);
    const uint64_t id = lamp->m_nReferenceID;
    {
        // Four edits share one scope, so one Undo has to take back all of them. The lamp returns
        // to the origin it had before the scope, not to the 1 that it had in between.
        const CUndoScope undo("Move and Delete");
        lamp->SetOrigin({1, 0, 0});
        lamp->SetOrigin({2, 0, 0});
        lamp->RenameNode("moved");
        m_Map.DeleteNode(group);
    }
    EXPECT_EQ(Tree(), "");
    EXPECT_EQ(m_Map.GetWorld()->FindNodeByReferenceID(id), nullptr);
    g_pDataModel->Undo();
    EXPECT_EQ(Tree(), "group(lamp)");
    // The very same object has to come back, not an equal one, as the test goes on using its old
    // pointer.
    ASSERT_EQ(m_Map.GetWorld()->FindNodeByReferenceID(id), lamp);
    EXPECT_EQ(lamp->GetOrigin(), Vector());
    g_pDataModel->Redo();
    EXPECT_EQ(Tree(), "");
    // The first of these two takes back the deletion again, the second the making of the lamp,
    // which leaves the group alone.
    g_pDataModel->Undo();
    g_pDataModel->Undo();
    EXPECT_EQ(Tree(), "group");
    g_pDataModel->Redo();
    EXPECT_EQ(Tree(), "group(lamp)");
}

TEST_F(NodeTest, EachDocumentIsUndoneByItself) {
    // Lowers the number of steps that a history keeps, so that 200 moves overflow it. The old
    // number is put back at the end, since the options outlive this test.
    const int levels = std::exchange(GetEditorOptions().m_General.m_nUndoLevels2, 5);
    CMapNode* node = Make("node");
    auto map = std::make_unique<CMapDoc>(), other = std::make_unique<CMapDoc>();
    CMapNode* nodes[2];
    for (int i = 0; i < 2; ++i) {
        CMapDoc& document = i == 0 ? *map : *other;
        ASSERT_TRUE(document.NewMap(i == 0 ? "maps/first.kmap" : "maps/second.kmap"));
        document.Activate();
        const CUndoScope undo("Make");
        nodes[i] = document.CreateNode<CMapNode>("node");
    }
    const auto move = [](CMapNode* moved, float x) {
        const CUndoScope undo("Move");
        moved->SetOrigin({x, 0, 0});
    };
    map->Activate();
    move(nodes[0], 1);
    other->Activate();
    for (int x = 1; x <= 200; ++x) move(nodes[1], float(x));
    map->Activate();
    // The last move was made in the other document, yet this takes back the only move of the
    // active one.
    g_pDataModel->Undo();
    EXPECT_EQ(nodes[0]->GetOrigin(), Vector());
    EXPECT_EQ(nodes[1]->GetOrigin(), Vector(200, 0, 0));
    other->Activate();
    int steps = 0;
    // Of the 200 moves the last 5 are kept, so undoing until nothing is left ends at 200 - 5 =
    // 195, and the making of the node can't be undone any more.
    for (; g_pDataModel->HasUndoData(); ++steps) g_pDataModel->Undo();
    EXPECT_EQ(steps, 5);
    EXPECT_EQ(nodes[1]->GetOrigin(), Vector(195, 0, 0));
    other.reset();
    EXPECT_FALSE(g_pDataModel->GetActiveHistory());
    EXPECT_EQ(node->GetParent(), m_Map.GetWorld());
    // With the active document gone there is no active history. The step that made node in m_Map,
    // before the two documents came, must still be within reach.
    g_pDataModel->Undo();
    EXPECT_EQ(node->GetParent(), nullptr) << "of documents that nobody works in";
    GetEditorOptions().m_General.m_nUndoLevels2 = levels;
}

TEST_F(NodeTest, TransformsReachChildrenAndBounds) {
    CMapNode *group = Make("group"), *child = Make("child", group);
    const CUndoScope undo("Move");
    KMatrix matrix;
    // Row 0, column 3 holds the shift along x, so this matrix moves by 10 and doesn't turn.
    matrix[0][3] = 10;
    group->DoTransform(matrix);
    EXPECT_EQ(child->GetOrigin(), Vector(10, 0, 0));
    // With false the children stay where they are, so the child remains at 10 and not at 20.
    group->DoTransform(matrix, false);
    EXPECT_EQ(child->GetOrigin(), Vector(10, 0, 0));
    m_Map.GetWorld()->UpdateBounds();
    // Both boxes shrink to the point of the child at x = 10, although the group has been
    // transformed twice.
    EXPECT_EQ(group->GetWorldBounds().m_vMinBounds, Vector(10, 0, 0)) << "what has no size is a point";
    EXPECT_EQ(m_Map.GetWorld()->GetWorldBounds().m_vMaxBounds, Vector(10, 0, 0));

    CMapNode* const nodes[] = {group};
    // Only the group is handed over, but the child's place has to be restored as well, so the
    // state covers what is below the given nodes.
    const CMapNodeState before(nodes);
    group->DoTransform(matrix);
    before.Restore();
    EXPECT_EQ(child->GetOrigin(), Vector(10, 0, 0));

    m_Map.GetWorld()->SetOrigin({0, 0, 5}); // the world takes all with it
    EXPECT_EQ(child->GetOrigin(), Vector(10, 0, 5));
    // The plane goes through zero and faces along x, so x changes its sign and z = 5 stays.
    child->Mirror({1, 0, 0}, 0);
    EXPECT_EQ(child->GetOrigin(), Vector(-10, 0, 5));

    // Negative angles are brought into the range from 0 to 360, as -720.5 + 3 * 360 = 359.5, and
    // tiny ones become 0. Angles above 360 are kept, so 400 stays 400.
    const struct {
        QAngle set, stored;
    } cases[] = {
        {{0.0005f, -90, 0.0002f}, {0, 270, 0}}, {{10, -720.5f, 5}, {10, 359.5f, 5}}, {{0, 400, 0}, {0, 400, 0}}};
    for (const auto& c : cases) {
        child->SetAngles(c.set);
        EXPECT_EQ(child->GetAngles(), c.stored);
    }
}

TEST_F(NodeTest, PropertiesAreReadAndSetAsText) {
    CMapNode* node = Make("node");
    const CUndoScope undo("Edit");
    CUtlString value;
    // Names are matched without regard to case, here and in FindAttribute below.
    EXPECT_TRUE(node->SetPropertyValue("ORIGIN", "1 2.5 3"));
    EXPECT_TRUE(node->GetPropertyValue("origin", value));
    EXPECT_EQ(value, "1 2.5 3");
    EXPECT_TRUE(node->SetPropertyValue("transform locked", "1"));
    // A locked node still answers true, so the result doesn't tell whether the value has changed.
    // The origin shows that it hasn't.
    EXPECT_TRUE(node->SetPropertyValue("origin", "9 9 9"));
    EXPECT_EQ(node->GetOrigin(), Vector(1, 2.5f, 3));
    node->SetTransformLocked(false);
    // Text that parses to no finite number, such as 1e999, which is too large for a float, must
    // leave the old value whole, also where just one of three components is bad.
    const struct {
        const char *name, *text;
    } noNumbers[] = {{"origin", "nan 0 0"}, {"angles", "0 1e999 0"}, {"scales", "1 nan 1"}, {"uniformScale", "1e999"}};
    for (const auto& [name, text] : noNumbers) {
        CUtlString before, after;
        node->GetPropertyValue(name, before);
        node->SetPropertyValue(name, text);
        node->GetPropertyValue(name, after);
        EXPECT_EQ(after, before) << name;
    }
    EXPECT_TRUE(node->ResetPropertyToDefault("origin"));
    EXPECT_EQ(node->GetOrigin(), Vector());
    EXPECT_STREQ(node->FindAttribute("Origin")->GetLocKey(), "EmbeddedProperty.CMapNode.origin");
    EXPECT_FALSE(node->SetPropertyValue("height", "1"));
    EXPECT_FALSE(node->GetPropertyValue("height", value));
}

TEST_F(NodeTest, CopiesReferToCopies) {
    auto* first = Make<CMapGameDataNode>("first");
    auto* second = Make<CMapGameDataNode>("second", first);
    const CUndoScope undo("Copy");
    for (CMapGameDataNode* lamp : {first, second}) lamp->SetGameClassName("light_lamp");
    // Keys can hold the ID of another node. This one points at a node that is cloned along, so the
    // copy must point at the copy of it. The 99 below belongs to no cloned node and has to stay
    // 99.
    first->SetKeyValueInt("nextlamp", second->m_nNodeID);
    second->SetKeyValueInt("nextlamp", 99);
    // The null entry is skipped, which is why one copy comes back for two sources.
    CMapNode* const sources[] = {first, nullptr};
    const CUtlVector<CMapNode*> copies = m_Map.CloneObjects(sources);
    ASSERT_EQ(copies.Count(), 1);
    EXPECT_EQ(Tree(), "first(second) first1(second1)");
    auto *copy = ElementCast<CMapGameDataNode>(copies[0]),
         *below = ElementCast<CMapGameDataNode>(copy->GetChildNodes()[0]);
    EXPECT_EQ(copy->GetKeyValueInt("nextlamp"), below->m_nNodeID);
    EXPECT_EQ(below->GetKeyValueInt("nextlamp"), 99);
    EXPECT_NE(copy->m_nReferenceID, first->m_nReferenceID);
    copy->SetKeyValue("radius", "8");
    // The radius of the first was never set here, so the 5 comes from its class and must not turn
    // into the 8 of the copy.
    EXPECT_STREQ(first->GetKeyValue("radius"), "5") << "a copy has its own keys";
}

TEST_F(NodeTest, HiddenNodesAreRememberedAndHideWhatIsBelow) {
    CMapNode *group = Make("group"), *child = Make("child", group);
    std::vector<std::string> events;
    m_Map.GetEventDispatcher().AddListener(
        kNodeVisibilityChange,
        {&events, [](void* out, const void* data) {
             const auto& event = *static_cast<const EventNodeVisibilityChange_t*>(data);
             static_cast<std::vector<std::string>*>(out)->push_back(std::to_string(event.becameVisible.size()) + " " +
                                                                    std::to_string(event.becameHidden.size()));
         }});
    CMapNode* const nodes[] = {group};
    const std::string text = SaveText(m_Map);
    m_Map.SetNodesHidden(nodes, true);
    EXPECT_FALSE(child->IsVisible());
    SaveText(m_Map);
    CMapDoc copy;
    // The map is loaded under a second name, because m_Map still has the first one open and an
    // open map can't be loaded by another editor.
    m_Workspace.Write("content/village/maps/copy.kmap", m_Workspace.Read("content/village/maps/test.kmap"));
    ASSERT_TRUE(copy.LoadMapFile("maps/copy.kmap"));
    EXPECT_FALSE(copy.GetWorld()->FindNodeByReferenceID(child->m_nReferenceID)->IsVisible());
    m_Map.SetNodesHidden(nodes, false);
    EXPECT_TRUE(child->IsVisible());
    // Hiding and showing again must leave no trace in the file, such as an empty list.
    EXPECT_EQ(SaveText(m_Map), text) << "who merges it with another version has nothing to do";
    // Only the group was passed, but the events count the child too: two hidden, then two visible,
    // with one event for each call.
    EXPECT_EQ(events, (std::vector<std::string>{"0 2", "2 0"}));
}

// Makes 2000 random edits and after each compares the boxes that the world keeps with ones that
// are added up afresh from all its children. The seed is fixed, so a failure comes back at the
// same step, which the message names.
TEST_F(NodeTest, BoxesOfManyNodesFollowEachEdit) {
    std::mt19937 random(1);
    const auto below = [&random](size_t end) { return size_t(random()) % end; };
    const auto place = [&] { return Vector(float(below(1000)), float(below(1000)), 0); };
    const CMapWorld& world = *m_Map.GetWorld();
    CMapNode* group = Make("group");
    std::vector<CMapNode*> nodes;
    for (int i = 0; i < 100; ++i) nodes.push_back(Make(""));
    auto* instance = Make<CMapInstance>("instance");
    for (int i = 0; i < 2000; ++i) {
        CMapNode* node = nodes[below(nodes.size())];
        // Of 20 numbers one each stands for undo, redo, deleting, changing the parent, hiding and
        // the instance's target. The other 14 move the node.
        const size_t edit = below(20);
        if (edit == 0) g_pDataModel->Undo();
        if (edit == 1) g_pDataModel->Redo();
        // A deleted node has no document until an undo brings it back, and is left alone until
        // then.
        if (edit > 1 && node->GetMapDoc()) {
            const CUndoScope undo("Edit");
            if (edit == 2) m_Map.DeleteNode(node);
            if (edit == 3) (node->GetParent() == group ? m_Map.GetWorld() : group)->AddChild(node);
            if (edit == 4) m_Map.SetNodesHidden(std::span(&node, 1), node->IsVisible());
            if (edit == 5) instance->SetTarget(instance->GetTarget() ? nullptr : node);
            if (edit > 5) node->SetOrigin(place());
        }
        m_Map.FrameUpdate();

        AABB_t full, local, region;
        region.AddPoint(place());
        region.AddPoint(place());
        std::vector<CMapNode*> near;
        world.ForEachChildNode([&](CMapNode& child) {
            const AABB_t& box = child.GetSeenBounds();
            // The search also finds boxes that just touch the region. Places are whole numbers, so
            // this does happen, and a small margin makes up for it here.
            const Vector touch(1e-3f, 1e-3f, 1e-3f);
            if (region.IntersectsBox(box.m_vMinBounds - touch, box.m_vMaxBounds + touch)) near.push_back(&child);
            // Hidden nodes and targets of instances don't count for the world's boxes, but the
            // search does find them, so this has to come after near is filled.
            if (!child.IsVisible() || child.IsInstanceTarget()) return;
            full.AddBox(box);
            // Adding the origin is enough to bring a child's box into the world's space, as
            // nothing is turned or scaled in this test.
            local.AddBox(child.GetLocalBounds().m_vMinBounds + child.GetOrigin(),
                         child.GetLocalBounds().m_vMaxBounds + child.GetOrigin());
        });
        ASSERT_EQ(world.GetSeenBounds(), full) << i;
        ASSERT_EQ(world.GetLocalBounds(), local) << i;
        ASSERT_EQ(world.FindChildNodesInBox(region), near) << i;
    }
}

TEST_F(NodeTest, NodesAreSeenThroughInstances) {
    CMapNode *shown = Make("shown"), *inner = Make("inner", shown);
    auto *a = Make<CMapInstance>("a"), *b = Make<CMapInstance>("b");
    // A node that is seen directly has one path, and that is empty.
    EXPECT_EQ(inner->GetInstancePaths(), (std::vector<CMapInstancePath>{{}}));
    const CUndoScope undo("Show");
    a->SetTarget(shown);
    b->SetTarget(shown);
    EXPECT_EQ(shown->GetInstanceReferenceCount(), 2);
    // One path for each instance. The direct one is gone, since the target of an instance is no
    // longer seen where it stands.
    EXPECT_EQ(inner->GetInstancePaths().size(), 2u);
    EXPECT_FALSE(shown->AddChild(a)) << "would show itself";
    // Leaves a and b: shown is skipped as a target, and inner along with it.
    EXPECT_EQ(m_Map.GetWorld()->GetAllChildren(MAPWALK_SKIP_INSTANCE_TARGETS).Count(), 2);
}

// Each report lists what was added, then what was removed, and ends with a blank, so the text
// shows both the changes and how they were grouped.
TEST(SelectionSet, ChangesInAScopeAreReportedOnce) {
    struct Numbers final : CSelectionSet<int> {
        bool CanSelectItem(const int& item) const override { return item >= 0; }
        void OnItemsChanged(std::span<const int> added, std::span<const int> removed) override {
            for (const int item : added) reports += "+" + std::to_string(item);
            for (const int item : removed) reports += "-" + std::to_string(item);
            reports += " ";
        }
        std::string reports;
    } set;
    const auto select = [&](std::vector<int> items, SelectionOp_t mode) { return set.Select(items, mode); };
    EXPECT_TRUE(select({1, 2, -1}, SELECT_ADD));
    EXPECT_FALSE(select({2}, SELECT_ADD));
    // 2 is selected and goes, 3 isn't and comes: "+3-2".
    EXPECT_TRUE(select({2, 3}, SELECT_TOGGLE));
    // 3 is selected already, so nothing is replaced and 1 stays too.
    EXPECT_FALSE(select({3}, SELECT_REPLACE_UNLESS_ALL_SELECTED));
    EXPECT_EQ(set.GetItems(), (std::vector{1, 3}));
    {
        // Within the scope the set goes from 1 3 to 4, to 3 5 and to 3. Only the difference
        // between start and end is reported, which is "-1": 4 and 5 came and went, and 3 was back
        // in time.
        const CSelectionChange change(set);
        select({4}, SELECT_REPLACE);
        select({3, 5}, SELECT_REPLACE);
        select({5}, SELECT_REMOVE);
    }
    EXPECT_EQ(set.reports, "+1+2 +3-2 -1 ");
    select({6, 7, 8}, SELECT_REPLACE);
    set.reports.clear();
    set.RemoveLastItem();
    // The new item goes to the end and not to the place of the old one, so 6 7 becomes 7 9. The
    // second call fails because 6 is gone.
    EXPECT_TRUE(set.ReplaceItem(6, 9));
    EXPECT_FALSE(set.ReplaceItem(6, 10));
    EXPECT_EQ(set.GetItems(), (std::vector{7, 9}));
    set.RemoveFirstItem();
    EXPECT_EQ(set.reports, "-8 +9-6 -7 ");
}

} // namespace
