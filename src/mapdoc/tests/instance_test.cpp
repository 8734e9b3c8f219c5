/*
 * Checks instances, which show one node with its content at further places of the map.
 * InstanceTest shows the same node through two instances, so that an edit made through one can be
 * checked through the other; where content is seen follows from GetContentTransform. The node has
 * a place of its own and moves to that of an instance while the instance is open. OpenInstanceTest
 * starts without nodes or an undo scope, for tests that need finished undo steps or other
 * documents.
 */
#include "common/tests/logcapture.h"
#include "mapdoc/hittest.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/instances/prefab.h"

#include "testmap.h"

#include <regex>

namespace {

struct InstanceTest : MapDocTest {
    InstanceTest() {
        // A yaw of 90 degrees turns x into y, so the inner node at {10, 0, 0} is seen at {100, 10,
        // 0} here. The second instance merely shifts it, to {10, 100, 0}.
        m_Instances[0]->SetOriginAndAngles({100, 0, 0}, {0, 90, 0});
        m_Instances[1]->SetOrigin({0, 100, 0});
        m_Inner->SetOrigin({10, 0, 0});
        for (CMapInstance* instance : m_Instances) EXPECT_TRUE(instance->ShowNode(*m_Shown));
    }
    // Where the node is seen through the first instance, or the second.
    Vector SeenAt(int instance, const CMapNode* node) const {
        return m_Instances[instance]->GetContentTransform().TransformVector(node->GetOrigin());
    }
    // Rotations leave rounding errors, so positions count as equal within a thousandth of a unit.
    static bool IsNear(const Vector& a, const Vector& b) { return (a - b).Length() < 1e-3f; }

    // The order of the members matters: the undo scope has to be open before nodes are created,
    // and m_Shown must exist before it becomes the parent of m_Inner.
    const CUndoScope m_Undo{"Test"};
    CMapNode* const m_Shown = m_Map.CreateNode<CMapGameDataNode>("shown");
    CMapNode* const m_Inner = m_Map.CreateNode<CMapNode>("inner", m_Shown);
    CMapInstance* const m_Instances[2]{m_Map.CreateNode<CMapInstance>("a"), m_Map.CreateNode<CMapInstance>("b")};
};

TEST_F(InstanceTest, MovingThePivotMovesNothingThatIsSeen) {
    EXPECT_TRUE(IsNear(SeenAt(0, m_Inner), {100, 10, 0}));
    // The new pivot is the content's point {10, 0, 0}. As the content is shared, the second
    // instance has to move by the same 10 units, from {0, 100, 0} to {10, 100, 0}, for its picture
    // to stay.
    m_Instances[0]->SetPivotPosition({100, 10, 0});
    EXPECT_TRUE(IsNear(m_Instances[1]->GetOrigin(), {10, 100, 0}));
    EXPECT_TRUE(IsNear(SeenAt(0, m_Inner), {100, 10, 0}));
    EXPECT_TRUE(IsNear(SeenAt(1, m_Inner), {10, 100, 0}));
    EXPECT_TRUE(m_Instances[0]->AddChild(m_Map.CreateNode<CMapNode>("new")));
    // The new node lay at the origin of the map and must still be seen there, so AddChild has to
    // convert its position into the space of the content.
    EXPECT_TRUE(IsNear(SeenAt(0, m_Map.GetWorld()->FindNodeByName("new")), {0, 0, 0}));
}

TEST_F(InstanceTest, OneInstanceOfANodeIsOpen) {
    m_Instances[0]->SetOpen(true);
    // Opening puts the shown node itself at the place of the instance.
    EXPECT_EQ(m_Shown->GetOrigin(), Vector(100, 0, 0));
    m_Instances[1]->SetOpen(true);
    // The node can lie in one place at a time, so opening the second instance closes the first.
    EXPECT_FALSE(m_Instances[0]->IsOpen());
    m_Instances[1]->SetOrigin({5, 5, 5});
    EXPECT_EQ(m_Shown->GetOrigin(), Vector(5, 5, 5));
    m_Instances[1]->SetOpen(false);
    // Closing brings the node back to its own place, whatever the open instance did in between.
    EXPECT_EQ(m_Shown->GetOrigin(), Vector());
}

TEST_F(InstanceTest, WhatNobodyShowsAnyMoreGoes) {
    // A handle and not a pointer, because the element may no longer exist when it is looked up
    // below.
    const DmElementHandle_t shown = m_Shown->GetHandle();
    m_Map.DeleteNode(m_Instances[0]);
    EXPECT_TRUE(m_Shown->GetMapDoc());
    m_Map.DeleteNode(m_Instances[1]);
    const auto* node = g_pDataModel->GetElement<CMapNode>(shown);
    // Either outcome will do: the element is gone, or it is kept but belongs to no map.
    EXPECT_TRUE(!node || !node->GetMapDoc());
}

// It is seen there alone, though it lies in another group.
TEST_F(InstanceTest, WhatIsShownElsewhereOutlivesItsGroup) {
    auto* group = m_Map.CreateNode<CMapNode>("group");
    ASSERT_TRUE(group->AddChild(m_Shown));
    // Closes the step that the fixture opened, so that the deletion becomes a step of its own
    // which Undo can take back.
    g_pDataModel->PopUndo();
    g_pDataModel->PushUndo("Delete");
    m_Map.DeleteNode(group);
    g_pDataModel->PopUndo();
    EXPECT_EQ(m_Instances[0]->GetTarget(), m_Shown);
    EXPECT_TRUE(m_Shown->GetMapDoc());
    g_pDataModel->Undo();
    EXPECT_EQ(m_Shown->GetParent(), group);
    // The fixture's scope closes a step when it is destroyed, so one has to be open again by then.
    g_pDataModel->PushUndo("Test");
}

struct OpenInstanceTest : MapDocTest {};

TEST_F(OpenInstanceTest, EndlessCopiesAreNotShownAndStayInTheFile) {
    const CUndoScope undo("Test");
    CMapDoc lamp;
    // Saved first, so that the path which the prefab names leads to a file.
    ASSERT_TRUE(lamp.NewMap("maps/lamp.kmap") && lamp.SaveMapFile());
    CMapNode* last = m_Map.CreateNode<CMapNode>("0");
    m_Map.CreateNode<CMapPrefab>("lamp", last)->SetTargetMapPath("maps/lamp.kmap");
    // Each level holds two instances of the one before, so the copies double 29 times: node "0"
    // would be seen at 2^29, over 500 million, places.
    for (int i = 1; i < 30; ++i) {
        auto* next = m_Map.CreateNode<CMapNode>(std::to_string(i).c_str());
        for (int twice = 0; twice < 2; ++twice) {
            auto* instance = m_Map.CreateNode<CMapInstance>("copy", next);
            EXPECT_TRUE(instance->SetTarget(last));
        }
        last = next;
    }
    const std::string text = SaveText(m_Map, "maps/copies.kmap");
    CMapDoc loaded, town;
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    // Has to exist before the map is loaded, or it would miss the warning.
    LogCapture log;
    const auto expectFew = [&](const CMapWorld& world) {
        EXPECT_NE(log.text.find("repeat their content too often"), log.text.npos) << log.text;
        // Emptied so that the prefab's loading has to give a warning of its own.
        log.text = "";
        size_t copies = 0;
        for (const CMapNode* node : world.GetAllChildren()) copies += node->GetInstancePaths().size();
        // The limits are wide on purpose: much is still shown, but nowhere near the full number of
        // copies.
        EXPECT_GT(copies, 10000u);
        EXPECT_LT(copies, 1000000u);
    };
    ASSERT_TRUE(loaded.LoadMapFile("maps/copies.kmap")) << log.text;
    expectFew(*loaded.GetWorld());
    auto* prefab = town.CreateNode<CMapPrefab>("prefab");
    prefab->SetTargetMapPath("maps/copies.kmap");
    expectFew(*prefab->GetTargetWorld());
    for (CMapInstance* instance : prefab->GetTargetWorld()->GetAllChildrenOfType<CMapInstance>())
        if (!instance->ShowsContent()) {
            // An instance that was cut off is not broken: pointed at the small node "0", it shows
            // content again.
            instance->SetTarget(nullptr);
            EXPECT_TRUE(instance->SetTarget(prefab->GetTargetWorld()->FindNodeByName("0")));
            EXPECT_TRUE(instance->ShowsContent());
        }
    // Element IDs have 36 characters of hex digits and dashes. They may differ between the two
    // files, so they are taken out before comparing.
    const auto withoutIds = [](const std::string& map) {
        return std::regex_replace(map, std::regex("[0-9a-f-]{36}"), "");
    };
    // Instances that were not shown must still be written with their targets.
    EXPECT_EQ(withoutIds(SaveText(loaded, "maps/again.kmap")), withoutIds(text));
}

TEST_F(OpenInstanceTest, ComesBackWithItsContentWhereItLay) {
    enum { DELETE, DELETE_CONTENT, COLLAPSE };
    for (const int edit : {DELETE, DELETE_CONTENT, COLLAPSE}) {
        CMapInstance* instance;
        CMapNode* shown;
        {
            const CUndoScope undo("Make");
            shown = m_Map.CreateNode<CMapGameDataNode>("shown");
            shown->SetOrigin({7, 0, 0});
            instance = m_Map.CreateNode<CMapInstance>("instance");
            ASSERT_TRUE(instance->ShowNode(*shown));
            instance->SetOrigin({100, 0, 0});
        }
        // Makes the instance the place of editing, which opens it and moves the shown node from 7
        // to 100.
        m_Map.GetEditScopes().SetScopes({instance});
        {
            const CUndoScope undo("Delete");
            if (edit == COLLAPSE)
                instance->CollapseToGroup();
            else
                m_Map.DeleteNode(edit == DELETE ? instance : shown);
        }
        // The second round checks that Undo still works after Redo. Closing and opening in between
        // must not cost the step that Redo needs.
        for (int i = 0; i < 2; ++i) {
            g_pDataModel->Undo();
            // The node lies at the instance's origin, so its own 7 is not added; it returns when
            // the instance is closed.
            EXPECT_EQ(shown->GetOrigin(), Vector(100, 0, 0)) << "it is open again";
            instance->SetOpen(false);
            EXPECT_EQ(shown->GetOrigin(), Vector(7, 0, 0));
            instance->SetOpen(true);
            g_pDataModel->Redo();
        }
    }
}

TEST_F(InstanceTest, WhatReplacesAnInstanceIsShownInItsPlace) {
    auto* outer = m_Map.CreateNode<CMapInstance>("outer");
    outer->SetOrigin({0, 0, 50});
    ASSERT_TRUE(outer->ShowNode(*m_Instances[0]));
    const auto seenAt = [&] { return outer->GetContentTransform().TransformVector(m_Instances[0]->GetOrigin()); };
    // Taken before the collapse, which removes the instance that has this origin.
    const Vector before = seenAt(), place = m_Instances[0]->GetOrigin();
    const CMapNode* group = m_Instances[0]->CollapseToGroup();
    ASSERT_TRUE(group);
    EXPECT_EQ(outer->GetTarget(), group);
    // The target is now the group, yet the same point of the content has to be seen where it was.
    EXPECT_TRUE(IsNear(outer->GetContentTransform().TransformVector(place), before));
}

TEST_F(InstanceTest, WhatReplacesAnInstanceHasItsTint) {
    auto* inner = m_Map.CreateNode<CMapInstance>("inner", m_Shown);
    inner->Set(&CMapInstance::m_TintColor, {255, 128, 255, 128});
    m_Instances[0]->Set(&CMapInstance::m_TintColor, {128, 255, 0, 255});
    CMapNode* group = m_Instances[0]->CollapseToGroup();
    ASSERT_TRUE(group);
    const CUtlVector<CMapInstance*> copies = group->GetAllChildrenOfType<CMapInstance>();
    ASSERT_EQ(copies.Count(), 1);
    // Tints are multiplied per channel: 255 * 128 / 255 = 128, 128 * 255 / 255 = 128, 255 * 0 = 0,
    // and alpha 128 * 255 / 255 = 128.
    EXPECT_EQ(Color(copies[0]->m_TintColor), Color(128, 128, 0, 128));
    const auto* entity = ElementCast<CMapGameDataNode>(copies[0]->GetParent());
    ASSERT_TRUE(entity);
    // An entity has no tint of its own to multiply, so the instance's color goes into its key.
    EXPECT_STREQ(entity->GetKeyValue("rendercolor"), "128 255 0");
}

TEST_F(InstanceTest, PlacesHaveNames) {
    // Joins the node IDs from the outside in, as in "5.3.4".
    const auto name = [](std::initializer_list<const CMapNode*> nodes) {
        std::string text;
        for (const CMapNode* node : nodes) text += (text.empty() ? "" : ".") + std::to_string(int(node->m_nNodeID));
        return text;
    };
    const std::string place = name({m_Instances[0], m_Shown, m_Inner});
    const SeenNode_t seen = FindNodeByFullIDPath(*m_Map.GetWorld(), place);
    EXPECT_EQ(seen.node, m_Inner);
    // The path holds the instances alone. Ordinary nodes on the way, here m_Shown, are part of the
    // name but not of the path.
    EXPECT_EQ(seen.path, CMapInstancePath{m_Instances[0]});
    // An unknown ID, a name without IDs, and a node inside another whose name leaves out what it
    // stands in.
    for (const std::string& none : {std::string("77.3"), std::string(), name({m_Inner})}) {
        EXPECT_EQ(FindNodeByFullIDPath(*m_Map.GetWorld(), none).node, nullptr) << none;
        EXPECT_TRUE(FindNodeByFullIDPath(*m_Map.GetWorld(), none).isGone) << none;
    }

    // What belongs to places is saved as long as there are such places.
    auto* prefab = m_Map.CreateNode<CMapInstance>("shows nothing now");
    auto& data = m_Map.GetRootElement()->m_NodeInstanceData;
    for (const std::string& text : {place, std::string("77.3"), name({prefab}) + ".88"})
        data.AddToTail(g_pDataModel->CreateElement<CDmElement>(text, m_Shown->GetFileId())->GetHandle());
    const std::string file = SaveText(m_Map);
    const auto hasData = [&](const std::string& text) { return file.find('"' + text + '"') != file.npos; };
    EXPECT_TRUE(hasData(place) && hasData(name({prefab}) + ".88"));
    EXPECT_FALSE(hasData("77.3"));
    EXPECT_EQ(data.Count(), 3) << "undo may bring the node back";

    // Grouping puts another ID in front of the place, so the names in the data have to be
    // rewritten. The group is no instance, and the path stays the same.
    m_Map.CreateNode<CMapNode>("group")->AddChild(m_Instances[0]);
    const SeenNode_t grouped = FindNodeByFullIDPath(*m_Map.GetWorld(), data.GetElement(0)->GetName());
    EXPECT_EQ(grouped.node, m_Inner) << "it follows nodes that are grouped";
    EXPECT_EQ(grouped.path, seen.path);

    // Also what was named or put elsewhere since other nodes were moved.
    CMapNode* const groups[] = {m_Map.CreateNode<CMapNode>("group"), m_Map.CreateNode<CMapNode>("group")};
    CMapNode* lamp = m_Map.CreateNode<CMapNode>("lamp");
    const auto isFollowed = [&](int i) {
        return FindNodeByFullIDPath(*m_Map.GetWorld(), data.GetElement(i)->GetName()).node == lamp;
    };
    groups[0]->AddChild(lamp);
    data.GetElement(1)->SetName(name({groups[0], lamp}));
    // Begins with the same characters but ends in another ID, as "12.150" does beside "12.15".
    // Names have to be compared by whole IDs, or this one would be changed along with the lamp's.
    data.GetElement(2)->SetName(name({groups[0], lamp}) + "0");
    groups[1]->AddChild(lamp);
    EXPECT_TRUE(isFollowed(1));
    EXPECT_EQ(data.GetElement(2)->GetName(), name({groups[0], lamp}) + "0") << "another node's";
    // The lamp's entry moves from index 1 to 0, so anything remembered about positions in the list
    // has to be found anew.
    data.Remove(0);
    groups[0]->AddChild(lamp);
    EXPECT_TRUE(isFollowed(0));
}

TEST_F(InstanceTest, TintsAreLaidOverOneAnother) {
    m_Instances[0]->m_TintColor = {255, 128, 0, 255};
    m_Instances[1]->m_TintColor = {128, 255, 255, 255};
    // Channels are multiplied: 255 * 128 / 255 = 128, 128 * 255 / 255 = 128, and 0 stays 0.
    EXPECT_EQ(GetInstancePathTint({m_Instances[0], m_Instances[1]}), (Color{128, 128, 0, 255}));
}

// A box of 32 units, as an instance without a target.
TEST_F(InstanceTest, ClicksGoThroughOpenInstancesAlone) {
    auto* empty = m_Map.CreateNode<CMapInstance>("empty", m_Shown);
    // A ray along x from -50 to 450 at the given y. Anything but exactly one hit gives an empty
    // result, whose owner is null.
    const auto hit = [&](float y, uint32_t flags = 0) {
        CHitTestQuery query({.start = {{-50, y, 0}}, .delta = {{500, 0, 0}}, .startOffset = {}, .extents = {}}, flags);
        HitTestTree(*m_Map.GetWorld(), query);
        return query.GetResults().size() == 1 ? query.GetResults()[0] : HitTestResult_t();
    };
    EXPECT_EQ(hit(0).owner, m_Instances[0]);
    // The box reaches 16 units to each side of its center at 100, so the ray enters it at 84.
    EXPECT_TRUE(IsNear(hit(0).position, {84, 0, 0}));
    EXPECT_EQ(hit(100).owner, m_Instances[1]);
    // Without the flag a click selects the outer instance; with it, the one inside.
    EXPECT_EQ(hit(100, HITTEST_ENTER_INSTANCES).owner, empty);
    m_Instances[0]->SetShowsContent(false);
    EXPECT_EQ(hit(0).owner, nullptr);
    // The first instance no longer shows its content, so one way to the inner one remains.
    EXPECT_EQ(empty->GetInstancePaths(), (std::vector<CMapInstancePath>{{m_Instances[1], empty}}));
    m_Instances[1]->SetOrigin({});
    // Now the second instance is open, and a click reaches its content without the flag.
    m_Map.GetEditScopes().SetScopes({m_Instances[1]});
    EXPECT_EQ(hit(0).owner, empty);
    EXPECT_EQ(hit(0).path, std::vector<void*>{m_Instances[1]});
}

TEST_F(InstanceTest, OneThatShowsNothingIsDroppedWithTheNextLoading) {
    auto* empty = m_Map.CreateNode<CMapInstance>("empty");
    EXPECT_FALSE(empty->AddChild(m_Inner)) << "there is nothing to put it into";
    EXPECT_EQ(m_Inner->GetParent(), m_Shown);
    EXPECT_FALSE(empty->IsNodeValid());
    EXPECT_TRUE(m_Instances[0]->IsNodeValid());
}

} // namespace
