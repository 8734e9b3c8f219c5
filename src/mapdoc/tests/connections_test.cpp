/*
 * Checks the connections between map entities, the relay plugs they can pass through, the renaming
 * of what they refer to, and the saved selection sets of a map. Tests build entities in the map of
 * the fixture, edit them, and compare the connections as lines of text or the sets by their counts
 * and names. To see what a file keeps, a test saves the map, loads it into a second document and
 * finds the same node there by its reference ID.
 */
#include "mapdoc/instances/prefab.h"

#include "testmap.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// Each test runs inside one undo scope that opens with the fixture, so the edits below need none
// of their own. SavedSelectionTest inherits this.
struct ConnectionTest : MapDocTest {
    CMapGameDataNode* MakeEntity(const char* name) {
        auto* node = m_Map.CreateNode<CMapGameDataNode>("");
        node->SetGameClassName("light_lamp");
        node->SetTargetName(name);
        return node;
    }
    // Gives one text for each connection, in their order: output, target.input(parameter), delay,
    // times to fire. %g drops needless zeros, so a delay of 1.5 reads "1.5" and one of 1 reads
    // "1". A connection that sets no count shows -1.
    static std::vector<std::string> Describe(const CMapEntityIONode& node) {
        std::vector<std::string> texts;
        for (const CDmeConnectionData* connection : node.GetConnections()) {
            const MapEntityConnection_t c = connection->Get();
            texts.push_back(c.outputName + " " + c.targetName + "." + c.inputName + "(" + c.overrideParam + ") " +
                            CUtlString::CreateFormatted("%g %d", c.delay, c.timesToFire));
        }
        return texts;
    }
    const CUndoScope m_Undo{"Test"};
};

TEST_F(ConnectionTest, ConnectionsAndPlugsAreSavedAndCopied) {
    CMapGameDataNode* lamp = MakeEntity("lamp");
    lamp->AddConnection({.outputName = "OnTurnedOn", .targetName = "door", .inputName = "Open", .delay = 0.5f});
    EXPECT_TRUE(lamp->AddRelayPlug("In", "comes in"));
    // Plug names are compared without case, so "IN" is taken once "In" is there.
    EXPECT_FALSE(lamp->AddRelayPlug("IN"));
    // A plug added without a name gets one that is free: these two become relayPlug and
    // relayPlug1, as is checked below.
    EXPECT_TRUE(lamp->AddRelayPlug());
    EXPECT_TRUE(lamp->AddRelayPlug());
    SaveText(m_Map, "maps/copy.kmap");
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    const auto* same = ElementCast<CMapGameDataNode>(loaded.GetWorld()->FindNodeByReferenceID(lamp->m_nReferenceID));
    CMapNode* const sources[] = {lamp};
    const auto* copy = ElementCast<CMapGameDataNode>(m_Map.CloneObjects(sources)[0]);
    // This comes after saving and copying. If the copy or the loaded node shared its connection
    // data with the lamp, it would lose the connection here too.
    lamp->RemoveConnection(lamp->GetConnections()[0]);
    for (const CMapGameDataNode* node : {same, copy}) {
        ASSERT_TRUE(node);
        EXPECT_THAT(Describe(*node), ElementsAre("OnTurnedOn door.Open() 0.5 -1"));
        EXPECT_TRUE(node->HasRelayPlug("in") && node->HasRelayPlug("relayPlug") && node->HasRelayPlug("relayPlug1"));
    }
    EXPECT_TRUE(lamp->RemoveRelayPlug("In"));
    EXPECT_FALSE(lamp->HasRelayPlug("In"));
    // Three plugs less one: the list of types has to shrink together with the names.
    EXPECT_EQ(lamp->m_RelayPlugData->m_DataTypes.Count(), 2);
}

// Whoever fires into a relay gets the relay's own outputs as direct connections. Delays add up, a
// parameter set nearer to the target wins over the one sent in, and relays behind relays are
// followed until a real input is reached.
TEST_F(ConnectionTest, RelaysCollapseIntoDirectConnections) {
    CMapGameDataNode *button = MakeEntity("button"), *relay = MakeEntity("relay"), *second = MakeEntity("@second"),
                     *lamp = MakeEntity("lamp");
    relay->AddRelayPlug("In");
    second->AddRelayPlug("In");
    // The pattern "rel*" below matches this one as well as the relay. Its connection can't be
    // collapsed, so it stays, with the pattern replaced by the full name.
    m_Map.CreateNode<CMapPrefab>("")->SetTargetName("relic"); // its plugs lead into its map
    button->AddConnection(
        {.outputName = "OnPressed", .targetName = "rel*", .inputName = "in", .overrideParam = "5", .delay = 0.5f});
    relay->AddConnection(
        {.outputName = "In", .targetName = "lamp", .inputName = "TurnOn", .delay = 1, .timesToFire = 2});
    relay->AddConnection({.outputName = "In", .targetName = "@second", .inputName = "In"});
    second->AddConnection({.outputName = "In", .targetName = "lamp", .inputName = "TurnOff", .overrideParam = "6"});
    second->AddConnection({.outputName = "In", .targetName = "relay", .inputName = "In", .delay = 1}); // a circle
    second->AddConnection({.outputName = "In", .targetName = "!activator", .inputName = "Kill"});
    // After collapsing, the button is the sender, so "!self" has to become the name of the relay
    // that meant itself. "!activator" can stay as it is.
    second->AddConnection({.outputName = "In", .targetName = "!self", .inputName = "Kill"});
    m_Map.GetWorld()->SetTargetName("room");
    m_Map.GetWorld()->AddRelayPlug("Out");
    relay->AddConnection({.outputName = "OnTurnedOn", .targetName = "room", .inputName = "Out"});
    CollapseRelayConnections(*m_Map.GetWorld());
    // The first line is 0.5 + 1 = 1.5 seconds with the relay's count of 2 and the button's
    // parameter 5, as the relay sets none. In the second, "@second" sets 6 itself, and 0.5 + 0
    // stays 0.5. The way back to the relay adds nothing, which ends the circle.
    EXPECT_THAT(Describe(*button),
                ElementsAre("OnPressed lamp.TurnOn(5) 1.5 2",
                            "OnPressed lamp.TurnOff(6) 0.5 -1",
                            "OnPressed !activator.Kill(5) 0.5 -1",
                            "OnPressed @second.Kill(5) 0.5 -1",
                            "OnPressed relic.in(5) 0.5 -1"));
    // Collapsing adds to the senders but takes nothing from the relay, which can still be fired by
    // others.
    EXPECT_THAT(Describe(*relay), testing::Contains("In lamp.TurnOn() 1 2"));
    EXPECT_THAT(Describe(*relay), testing::Contains("OnTurnedOn room.Out() 0 -1")) << "out of the map, to its prefab";

    AddEntityNamePrefix(*m_Map.GetWorld(), "5_");
    EXPECT_STREQ(lamp->GetTargetName(), "5_lamp");
    // A name that starts with "@" is global and gets no prefix.
    EXPECT_STREQ(second->GetTargetName(), "@second");
    EXPECT_THAT(Describe(*button), testing::Contains("OnPressed 5_lamp.TurnOn(5) 1.5 2"));
    EXPECT_THAT(Describe(*button), testing::Contains("OnPressed lamp.TurnOff(6) 0.5 -1")) << "came through '@second'";
}

TEST_F(ConnectionTest, NamesInConnectionsFollowTheirEntity) {
    // A pattern that matches the old name is changed to match the new one: "door*" covers door1
    // and becomes "gate*", which covers gate1. "door" is another name, and "*" covers both names
    // anyway, so they stay.
    static constexpr struct {
        const char *reference, *renamed;
    } cases[] = {{"door1", "gate1"}, {"DOOR1", "gate1"}, {"door*", "gate*"}, {"door", "door"}, {"*", "*"}, {"", ""}};
    for (const auto& c : cases) EXPECT_EQ((MapEntityRenaming_t{"door1", "gate1"}.Follow(c.reference)), c.renamed);
    CMapGameDataNode* lamp = MakeEntity("lamp");
    // The parameter holds the name too, since inputs can take an entity name as their value. It
    // has to follow like the target.
    lamp->AddConnection({.outputName = "A", .targetName = "door1", .inputName = "B", .overrideParam = "door1"});
    lamp->ReplaceTargetName({"door1", "gate1"});
    EXPECT_THAT(Describe(*lamp), ElementsAre("A gate1.B(gate1) 0 -1"));

    // An editor renames an entity with all that refers to it, unless another one has the name as well.
    CMapGameDataNode *gate = MakeEntity("gate1"), *second = MakeEntity("gate1");
    m_Map.GetWorld()->RenameEntity(*second, "barrier");
    EXPECT_THAT(Describe(*lamp), ElementsAre("A gate1.B(gate1) 0 -1"));
    m_Map.GetWorld()->RenameEntity(*gate, "hatch");
    EXPECT_THAT(Describe(*lamp), ElementsAre("A hatch.B(hatch) 0 -1"));
}

// --- Saved selections -----------------------------------------------------------------------------------

struct SavedSelectionTest : ConnectionTest {
    // The root of the tree of sets; the sets that tests create hang below it.
    CMapSelectionSet& m_Sets = *m_Map.GetRootElement()->m_RootSelectionSet;
};

TEST_F(SavedSelectionTest, SetsFollowTheirNodes) {
    CMapNode *lamp = MakeEntity("lamp"), *door = MakeEntity("door");
    CMapNode* const both[] = {lamp, door};
    CMapSelectionSet* set = m_Sets.FindOrCreateSet("lights");
    EXPECT_TRUE(set->SelectNodes(both, SELECT_ADD));
    // The result tells whether the set has changed, not whether the nodes are in it.
    EXPECT_FALSE(set->SelectNodes(both, SELECT_ADD));
    EXPECT_EQ(m_Sets.FindOrCreateSet("LIGHTS"), set);
    // Only the lamp is cloned. Its copy joins the sets that the lamp is in, so two nodes become
    // three.
    m_Map.CloneObjects(std::span(both, 1));
    EXPECT_EQ(set->GetNodes().Count(), 3) << "with the copy";
    const uint64_t doorID = door->m_nReferenceID;
    std::vector<int> counts;
    // The function captures nothing, so the vector reaches it through the pointer that the
    // listener carries.
    const ToolEventListener listener{&counts, [](void* out, const void* changed) {
                                         static_cast<std::vector<int>*>(out)->push_back(
                                             static_cast<const CMapSelectionSet*>(changed)->GetNodes().Count());
                                     }};
    m_Map.GetEventDispatcher().AddListener(kSelectionSetContentsChanged, listener);
    m_Map.DeleteNode(lamp);
    // The map outlives the local vector, so the listener has to go before the test ends.
    m_Map.GetEventDispatcher().RemoveListener(kSelectionSetContentsChanged, listener);
    // Told once, and after the removal: the listener already sees two nodes, the door and the
    // lamp's copy.
    EXPECT_EQ(counts, std::vector<int>{2});
    SaveText(m_Map, "maps/copy.kmap");
    EXPECT_EQ(set->GetNodes().Count(), 2);
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    const CMapSelectionSet* same = loaded.GetRootElement()->m_RootSelectionSet->FindSet("lights");
    ASSERT_TRUE(same);
    EXPECT_EQ(same->m_Children.Count(), 0);
    EXPECT_EQ(same->GetNodes().Count(), 2);
    EXPECT_TRUE(same->ContainsNode(loaded.GetWorld()->FindNodeByReferenceID(doorID)));
}

TEST_F(SavedSelectionTest, SetsFormATree) {
    std::string events;
    for (const ToolEventID* event : {&kSelectionSetCreated, &kSelectionSetRenamed})
        m_Map.GetEventDispatcher().AddListener(
            *event, {&events, [](void* out, const void* set) {
                         *static_cast<std::string*>(out) +=
                             static_cast<const CMapSelectionSet*>(set)->GetSetName() + std::string(" ");
                     }});
    CMapSelectionSet *a = m_Sets.CreateSet("set0"), *b = m_Sets.CreateSet("set2"), *inner = a->CreateSet("inner");
    // The first free number is taken, so the gap between set0 and set2 is filled.
    EXPECT_EQ(m_Sets.MakeUniqueSetName("set"), "set1");
    // A set can't move into one that lies inside it, or both would be cut off from the root.
    EXPECT_FALSE(a->MoveTo(*inner));
    EXPECT_TRUE(inner->MoveTo(*b));
    EXPECT_EQ(inner->GetParentSet(), b);
    const CMapSelectionSet* copy = b->CopyTo(*a);
    // The number is appended to the whole name: "set2" is taken, so its copy is "set20", not
    // "set3".
    EXPECT_STREQ(copy->GetSetName(), "set20");
    EXPECT_STREQ(copy->m_Children.GetElement(0)->GetSetName(), "inner0");
    b->RenameSet("other");
    // A copy is told as created, parent before child. The moves between add nothing here.
    EXPECT_EQ(events, "set0 set2 inner set20 inner0 other ");
    b->Delete();
    // The count includes the set that is asked: the root, set0, set20 and inner0. Deleting b took
    // inner along.
    EXPECT_EQ(m_Sets.GetAllSets().Count(), 4);
    EXPECT_EQ(a->CopyTo(*a->m_Children.GetElement(0))->GetAllSets().Count(), 3) << "into one that it has";
}

TEST_F(SavedSelectionTest, HiddenNodesCanBeFoundAfterLoading) {
    CMapNode *lamp = MakeEntity("lamp"), *door = MakeEntity("door");
    CMapNode* const both[] = {lamp, door};
    // Just the lamp gets into a set. Both are hidden, but only the door would be hard to find
    // again, so loading puts it alone into a set made for such nodes.
    m_Sets.CreateSet("mine")->SelectNodes(std::span(both, 1), SELECT_ADD);
    m_Map.SetNodesHidden(both, true);
    SaveText(m_Map, "maps/copy.kmap");
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    const CMapSelectionSet* lost = loaded.GetRootElement()->m_RootSelectionSet->FindSet("lost_hidden_nodes");
    ASSERT_TRUE(lost);
    ASSERT_EQ(lost->GetNodes().Count(), 1);
    EXPECT_EQ(lost->GetNodes()[0]->m_nReferenceID, door->m_nReferenceID);
}

} // namespace
