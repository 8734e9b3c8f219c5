/*
 * Loads animation graph documents from KV3 text, changes them and saves them again, to check that
 * the text keeps what the loaded classes can't represent and that bad ids are put right in the
 * same way at each load. The fixture gives every test a fresh workspace that holds one sample
 * graph, and a list that gathers the load errors. Texts go in through the fixture's loader and
 * come back as the text of a saved file, which is searched, parsed again or loaded once more.
 * Other tests look at the saved KV3 tree directly, at the error messages, and at the order of
 * nodes.
 */
#include "animgraph/tags/tagtypes.h"
#include "animgraphdoclib/container.h"
#include "animgraphdoclib/graphfile.h"
#include "animgraphdoclib/subgraphnode.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/kv3text.h"
#include "standin/testworkspace.h"
#include "testnodes.h"

#include <gtest/gtest.h>

#include <set>

// Tests that write their own document put this in front. It ends in a newline, so the root value
// can follow at once, even a bare null.
static constexpr std::string_view kHeader = "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                                            "format:animgraph27:version{b058fa1e-3b40-478f-b497-e4623b7bfc02} -->\n";

// With members, classes and comments that this version doesn't know.
static const std::string kFile = std::string(kHeader) + R"({
	_class = "CAnimGraphDoc_Graph"
	m_nodeManager = {
		_class = "CAnimGraphDoc_NodeManager"
		m_nodes = [
			{
				key = { m_id = 3 }
				value = {
					_class = "CTestMixNode"
					m_sName = "Walk" // of the guard
					m_vecPosition = [ 10, 20 ]
					m_nNodeID = { m_id = 3 }
					m_networkMode = "ClientSimulate"
					m_baseInput = { m_nodeID = { m_id = 7 }, m_outputID = { m_id = 7 } }
					m_futureOption = { speed = 2 }
				}
			},
			{
				key = { m_id = 7 }
				value = {
					_class = "CFutureNode"
					m_sName = "Later"
					m_nNodeID = { m_id = 7 }
					m_param = { m_id = 11 }
					m_hEffect = resource:"effects/dust.kpcf"
				}
			},
		]
	}
	m_componentManager = {
		_class = "CAnimGraphDoc_ComponentManager"
		m_components = [
			{ _class = "CFutureComponent", m_id = { m_id = 5 }, m_more = [ 1, 2 ] },
		]
	}
	m_localParameters = [
		{ _class = "CFloatAnimParameter", m_name = "Speed", m_id = { m_id = 11 }, m_future = true },
	]
	m_localTags = [
		{ _class = "CFutureTag", m_name = "Step", m_tagID = { m_id = 12 }, m_volume = 3 },
		{ _class = "CParticleAnimTag", m_name = "Dust", m_tagID = { m_id = 13 }, m_hParticleSystem = resource:"effects/dust.kpcf" },
	]
	m_pSettingsManager = { _class = "CAnimGraphSettingsManager", m_future = 4 }
	m_modelName = "models/guard.kmdl"
	m_futureMember = "kept"
}
)";

// The workspace is built before the constructor body runs, so the sample file is in place when a
// test begins. GoogleTest makes a new fixture for each test, so files and errors don't pass from
// one to the next.
struct AnimGraphDocFile : testing::Test {
    TestWorkspace workspace{{"content/village/graphs/guard.kanmgrph", kFile}};
    // Loading adds to this list and doesn't clear it. Tests that load several times either clear
    // it in between or count on the old entries still being there.
    CUtlVector<CUtlString> errors;

    // The sample names CTestMixNode as a _class, so the test classes must be registered before a
    // load. This runs again for every test in the process, so the registration has to bear
    // repeating.
    AnimGraphDocFile() { RegisterTestClasses(); }
    // Gives null when the text yields no document. That can happen with no error too, as for a
    // root of null.
    std::unique_ptr<CAnimGraphDoc_SubGraph> Load(std::string_view text) {
        return LoadAnimGraphFromKV3(text, false, errors);
    }
    // Every call writes the same file, so a later save replaces the file of an earlier one, and
    // tests compare the returned strings instead. A failure is noted with EXPECT_TRUE because the
    // ASSERT macros can't be used in a function that returns a value.
    std::string Save(const CAnimGraphDoc_SubGraph& document) {
        CUtlString error;
        EXPECT_TRUE(SaveAnimGraphFile(&document, "c:/content/village/graphs/saved.kanmgrph", &error)) << error;
        return workspace.Read("content/village/graphs/saved.kanmgrph");
    }
};

// Whether the value has all that the other one says.
static bool Covers(const KeyValues3& value, const KeyValues3& other) {
    // Extra members of value are let through: { a = 1, b = 2 } covers { a = 1 }, but not the other
    // way round.
    for (int i = 0; i < other.GetMemberCount(); ++i) {
        const KeyValues3* member = value.FindMember(other.GetMemberNameWithHash(i));
        if (!member || !Covers(*member, *other.GetMember(i))) return false;
    }
    // One for each side, so that reading an element of the second array can't disturb the one read
    // from the first.
    KeyValues3 a, b;
    // Arrays are stricter than tables: length and order count, so [ 1, 2, 3 ] doesn't cover [ 1, 2
    // ].
    if (value.GetArrayElementCount() != other.GetArrayElementCount()) return false;
    for (int i = 0; i < other.GetArrayElementCount(); ++i)
        if (!Covers(value.ReadArrayElement(i, a), other.ReadArrayElement(i, b))) return false;
    // Tables and arrays were settled by the loops above. Plain values are left, and these must be
    // equal.
    return other.IsTable() || other.IsArray() || value.IsEqual(other);
}

TEST_F(AnimGraphDocFile, KeepsWhatItDoesNotKnow) {
    auto document = LoadAnimGraphByName("c:/content/village/graphs/guard.kanmgrph", false, errors);
    // The message is evaluated only when the assertion fails, so errors[0] isn't read from an
    // empty list after a good load.
    ASSERT_TRUE(document) << errors[0];
    const std::string saved = Save(*document);
    KeyValues3 before, after;
    ASSERT_TRUE(LoadKV3(&before, nullptr, kFile));
    ASSERT_TRUE(LoadKV3(&after, nullptr, saved));
    // Asked in one direction only, since a save may add members that the sample leaves out.
    EXPECT_TRUE(Covers(after, before)) << saved;
    // The comparison of values doesn't see comments, so this one is looked for in the text itself.
    EXPECT_NE(saved.find("// of the guard"), saved.npos);
    EXPECT_NE(saved.find("resource:\"effects/dust.kpcf\""), saved.npos);
    // Saved text must be a fixed point: loading it and saving again changes nothing.
    EXPECT_EQ(Save(*Load(saved)), saved);
}

TEST_F(AnimGraphDocFile, KeepsItThroughChangesAndCopies) {
    auto document = Load(kFile);
    ASSERT_TRUE(document);
    auto& nodes = document->m_nodeManager;
    nodes.FindNode(AnimNodeID(3))->m_sName = "Run";
    // The class of node 7 is unknown, yet it can be found by id and has the members common to
    // nodes. Its text has no m_vecPosition, so the save has to add one beside the unknown members.
    nodes.FindNode(AnimNodeID(7))->m_vecPosition = {1, 2};
    document->m_componentManager.m_components[0]->m_nPriority = 7;
    // Done before the copy, so that the unknown members of parameters and tags have to outlast the
    // refresh as well.
    document->RefreshLocalParametersAndTags();
    CAnimGraphDoc_Graph copy;
    // The loader returns the base type, while the _class in the text picks the real one. The cast
    // to a reference throws if that isn't CAnimGraphDoc_Graph.
    copy = dynamic_cast<CAnimGraphDoc_Graph&>(*document);
    // The original goes before the copy is saved, so the copy must hold the unknown data itself
    // and not point into the original.
    document.reset();

    KeyValues3 saved;
    ASSERT_TRUE(SaveAnimGraphToKV3(copy, saved));
    // Nodes are written by ascending id, so element 0 is node 3 and element 1 is node 7.
    const KeyValues3& first = *saved.FindMember("m_nodeManager")->FindMember("m_nodes")->GetArrayElement(0);
    const KeyValues3& second = *saved.FindMember("m_nodeManager")->FindMember("m_nodes")->GetArrayElement(1);
    EXPECT_STREQ(first.FindMember("value")->GetMemberString("m_sName"), "Run");
    EXPECT_TRUE(first.FindMember("value")->FindMember("m_futureOption"));
    EXPECT_STREQ(second.FindMember("value")->GetMemberString("_class"), "CFutureNode");
    // The default given here has a y of 0, so a 2 shows that the changed position was written.
    EXPECT_EQ(second.FindMember("value")->GetMemberVector2D("m_vecPosition", {}).y, 2);
    const KeyValues3& component =
        *saved.FindMember("m_componentManager")->FindMember("m_components")->GetArrayElement(0);
    EXPECT_STREQ(component.GetMemberString("_class"), "CFutureComponent");
    EXPECT_EQ(component.GetMemberInt("m_nPriority"), 7);
    EXPECT_TRUE(saved.FindMember("m_localParameters")->GetArrayElement(0)->GetMemberBool("m_future"));
    EXPECT_EQ(saved.FindMember("m_localTags")->GetArrayElement(0)->GetMemberInt("m_volume"), 3);
    EXPECT_EQ(saved.FindMember("m_pSettingsManager")->GetMemberInt("m_future"), 4);
}

// Files of other versions have words and forms that this one can't read.
TEST_F(AnimGraphDocFile, KeepsValuesThatItCannotReadUntilTheyChange) {
    std::string file = kFile;
    // The first is a word that the enum doesn't have, the second an array where a single number
    // belongs.
    const std::string word = "m_networkMode = \"ClientPredicted\"", form = "m_nPriority = [ 1 ]";
    // If the sample's wording changes, find gives npos and replace throws, so the test can't go on
    // with an unchanged text.
    file.replace(file.find("m_networkMode = \"ClientSimulate\""), strlen("m_networkMode = \"ClientSimulate\""), word);
    file.replace(file.find("m_more = [ 1, 2 ]"), strlen("m_more = [ 1, 2 ]"), form);
    auto document = Load(file);
    ASSERT_TRUE(document);
    // Both unreadable members are reported in a single message.
    ASSERT_EQ(errors.Count(), 1);
    for (const char* member : {"m_networkMode", "m_nPriority"})
        EXPECT_NE(errors[0].find(member), std::string::npos) << errors[0];
    // Nothing has changed yet, so the unreadable word must come out as it went in.
    EXPECT_NE(Save(*document).find(word), std::string::npos);

    CAnimGraphDoc_Node& node = *document->m_nodeManager.FindNode(AnimNodeID(3));
    // Changes a neighbour of the unreadable member in the node, and below in the component too.
    // Writing the object again for that must not replace the unread value.
    node.m_sName = "Run";
    document->m_componentManager.m_components[0]->m_bStartEnabled = false;
    std::string saved = Save(*document);
    EXPECT_NE(saved.find(word), std::string::npos);
    // A 0 here would mean that the number the member holds after the failed read had overwritten
    // the file's own value.
    EXPECT_EQ(saved.find("m_nPriority = 0"), std::string::npos) << saved;

    // Once the member itself is assigned, the new value takes the place of the kept text.
    node.m_networkMode = AnimNodeNetworkMode::ClientSimulate;
    document->m_componentManager.m_components[0]->m_nPriority = 5;
    saved = Save(*document);
    EXPECT_NE(saved.find("m_networkMode = \"ClientSimulate\""), std::string::npos);
    EXPECT_NE(saved.find("m_nPriority = 5"), std::string::npos);
}

// A sub-graph begins to use the graph's tag, whose file then leaves it to that of the sub-graph.
TEST_F(AnimGraphDocFile, EffectsOfTagsMoveToOtherFilesAndCanBeTakenAway) {
    std::string file = kFile;
    // Gives a tag of a known class an unknown member, to see whether it moves to the other file
    // along with the tag.
    file.replace(file.find("m_name = \"Dust\""), strlen("m_name = \"Dust\""), "m_name = \"Dust\", m_future = 3");
    workspace.Write("content/village/inner.ksubgrph",
                    std::string(kHeader).append("{ _class = \"CAnimGraphDoc_SubGraph\" }"));
    // The effect has to survive the move whether or not its resource is loaded, so both ways are
    // run. The sub-graph's file is written before the loop, so the second round starts from what
    // the first one saved there.
    for (bool isLoaded : {false, true}) {
        SCOPED_TRACE(isLoaded);
        workspace.Write("content/village/effects/dust.kpcf", "dust");
        // Holding the handle through the round keeps the resource loaded while the document is
        // read and saved.
        const CResourceHandle effect =
            isLoaded ? g_pResourceSystem->FindOrLoadResource("effects/dust.kpcf", "test") : nullptr;
        ASSERT_EQ(bool(effect), isLoaded);
        const auto document = Load(file);
        auto* node = document->m_nodeManager.CreateNode<CAnimGraphDoc_SubGraphNode>();
        node->SetSubGraphFilename("inner.ksubgrph");
        // Setting the filename comes first, as the reload reads the file that it names.
        node->ReloadSubGraph();
        ASSERT_TRUE(node->GetSubGraph());
        // This use of tag 13 is what makes the sub-graph claim the tag at its next refresh.
        node->GetSubGraph()->m_nodeManager.CreateNode<CTestMixNode>()->m_tag = AnimTagID(13);
        // The refresh must come before the save, because it brings the lists of parameters and
        // tags in line with their use.
        auto save = [&](CAnimGraphDoc_SubGraph& saved) {
            saved.RefreshLocalParametersAndTags();
            return Save(saved);
        };
        std::string saved = save(*node->GetSubGraph());
        // Save writes to its own fixed file, so the text is put by hand into the file that the
        // node refers to.
        workspace.Write("content/village/inner.ksubgrph", saved);
        EXPECT_EQ(save(*document).find("m_name = \"Dust\""), std::string::npos);
        EXPECT_NE(saved.find("resource:\"effects/dust.kpcf\""), std::string::npos) << saved;
        EXPECT_NE(saved.find("m_future = 3"), std::string::npos);

        CAnimGraphDoc_TagManager& tags = node->GetGraph()->GetTagManager();
        auto& tag = dynamic_cast<CParticleAnimTag&>(*tags.GetTagByID(AnimTagID(13)));
        // The handle leads to a resource entry in both rounds; without a load, its data is null.
        EXPECT_EQ(tag.m_hParticleSystem.Get()->data != nullptr, isLoaded);
        // An emptied handle is a change like any other, so the path kept from the file must not
        // come back in the next save.
        tag.m_hParticleSystem = {};
        saved = save(*node->GetSubGraph());
        EXPECT_EQ(saved.find("dust.kpcf"), std::string::npos) << saved;
    }
}

TEST_F(AnimGraphDocFile, KeepsAllParametersAndTagsOfOneId) {
    const std::string file = std::string(kHeader) + R"({ _class = "CAnimGraphDoc_Graph"
        m_localParameters = [ { _class = "CFloatAnimParameter" m_name = "A" m_id = { m_id = 5 } },
            { _class = "CFloatAnimParameter" m_name = "B" m_id = { m_id = 5 } },
            { _class = "CFloatAnimParameter" m_name = "C" }, { _class = "CFloatAnimParameter" m_name = "D" } ]
        m_localTags = [ { _class = "CStringAnimTag" m_name = "E" m_tagID = { m_id = 5 } },
            { _class = "CStringAnimTag" m_name = "F" m_tagID = { m_id = 5 } } ] })";
    const auto document = Load(file);
    ASSERT_TRUE(document);
    // One message names the four entries that repeat an id or have none.
    ASSERT_EQ(errors.Count(), 1);
    for (const char* name : {"'B'", "'C'", "'D'", "'F'"})
        EXPECT_NE(errors[0].find(name), std::string::npos) << errors[0];
    document->RefreshLocalParametersAndTags();
    const std::string saved = Save(*document);
    const auto again = Load(saved);
    // The count stays at 1 because the list still holds the message of the first load and the
    // second adds none.
    EXPECT_EQ(errors.Count(), 1); // the file is in order now
    // A set drops repeats, so a size of 4 means that the four parameters have four different ids.
    std::set<AnimParamID> ids;
    for (const auto& parameter : again->m_localParameters) ids.insert(parameter->m_id);
    EXPECT_EQ(ids.size(), 4u);
    // Id 5 is still in use, and no parameter is left with the default id, which stands for none.
    EXPECT_TRUE(ids.contains(AnimParamID(5)) && !ids.contains(AnimParamID()));
    EXPECT_EQ(again->m_localTags.Count(), 2);
    // New ids must follow from the file's content. Random ones would make two loads of the same
    // text save differently.
    EXPECT_EQ(Save(*Load(file)), saved); // the same ids each time
}

// As when somebody copies a node in the text, and changes its key alone, its own id alone, or nothing.
TEST_F(AnimGraphDocFile, NodesHaveTheIdOfTheirPlace) {
    // GROUP marks the place of a sixth entry, so that the same list can serve at two levels.
    const std::string nodes = R"({ m_nodes = [
        { key = { m_id = 5 } value = { _class = "CTestMixNode" m_sName = "A" m_nNodeID = { m_id = 77 } } },
        { key = { m_id = 6 } value = { _class = "CTestMixNode" m_sName = "B" m_nNodeID = { m_id = 77 } } },
        { key = { m_id = 7 } value = { _class = "CTestMixNode" m_sName = "C" } },
        { key = { m_id = 5 } value = { _class = "CTestMixNode" m_sName = "D" m_nNodeID = { m_id = 78 } } },
        { value = { _class = "CTestMixNode" m_sName = "E" } }, GROUP ] })";
    auto withGroup = [&](const std::string& group) {
        return std::string(nodes).replace(nodes.find("GROUP"), strlen("GROUP"), group);
    };
    // The inner list ends with an entry that has neither key nor value. It must add no node and no
    // error of its own.
    const std::string inside = withGroup("{ }");
    // The outer list gets a group with key 8, whose own manager holds the same list. Keys 5, 6 and
    // 7 thus occur at both levels, which is no clash.
    const std::string file =
        std::string(kHeader) + "{ _class = \"CAnimGraphDoc_SubGraph\" m_nodeManager = " +
        withGroup("{ key = { m_id = 8 } value = { _class = \"CAnimGraphDoc_GroupNode\" m_nodeMgr = " + inside +
                  " } }") +
        " }";
    const auto document = Load(file);
    ASSERT_TRUE(document);
    // The repeated key 5 occurs at both levels, but one message covers them.
    ASSERT_EQ(errors.Count(), 1);
    EXPECT_NE(errors[0].find("'D'"), std::string::npos) << errors[0];
    auto* group = document->m_nodeManager.FindNode<CAnimGraphDoc_GroupNode>(AnimNodeID(8));
    ASSERT_TRUE(group);
    for (const CAnimGraphDoc_NodeManager* level : {&document->m_nodeManager, &group->m_nodeMgr}) {
        std::string names;
        for (const CAnimGraphDoc_Node* node : level->GetNodes()) {
            // The manager's lookup and the node's own id must agree, whatever id the text gave
            // inside the node.
            EXPECT_EQ(level->FindNode(node->m_nNodeID), node);
            // The group stands in the outer list alone and is left out, so that both levels give
            // the same names.
            if (node != group) names += node->GetName().Get();
        }
        // A, B and C keep keys 5, 6 and 7 and so come first. D and E get new ids and may follow in
        // either order, so just the total of five is checked.
        EXPECT_EQ(names.substr(0, 3), "ABC");
        EXPECT_EQ(names.size(), 5u);
    }
    const std::string saved = Save(*document);
    EXPECT_EQ(Save(*Load(file)), saved); // the same ids each time
    // Cleared so that what is found below comes from loading the repaired text.
    errors.clear();
    EXPECT_EQ(Save(*Load(saved)), saved);
    EXPECT_TRUE(errors.IsEmpty());
}

TEST_F(AnimGraphDocFile, SaysWhatIsWrong) {
    struct Case {
        std::string text;
        const char* error; // null: none
    } cases[] = {
        {"null", nullptr},
        {"{ }", "Tried to load a polymorphic pointer with no '_class' key"},
        {"{ _class = \"CTestMixNode\" }", "Failed to allocate an instance of class 'CTestMixNode'"},
        {"{ _class = ", ""},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.text);
        errors.clear();
        EXPECT_FALSE(Load(std::string(kHeader) + c.text));
        ASSERT_EQ(errors.Count(), c.error ? 1 : 0);
        // A null can't be searched for, and there is no errors[0] to read in this case.
        if (!c.error) continue;
        EXPECT_NE(std::string_view(errors[0]).find(c.error), std::string_view::npos) << errors[0];
    }
    errors.clear();
    EXPECT_FALSE(LoadAnimGraphByName("c:/content/village/none.kanmgrph", false, errors));
    EXPECT_EQ(errors[0], "Missing file 'c:/content/village/none.kanmgrph'");

    CUtlString error;
    EXPECT_FALSE(SaveAnimGraphFile(nullptr, "c:/content/village/none.kanmgrph", &error));
    EXPECT_EQ(error, "Graph Object is null");
    ASSERT_TRUE(g_pFullFileSystem->SetFileWritable("c:/content/village/graphs/guard.kanmgrph", false));
    // The temporary document lives until the whole expression ends, so the raw pointer holds
    // through the call. The error string still has the earlier message, which the new one must
    // replace.
    EXPECT_FALSE(SaveAnimGraphFile(CreateAnimGraphDoc().get(), "c:/content/village/graphs/guard.kanmgrph", &error));
    EXPECT_EQ(error, "Unable to write file 'c:/content/village/graphs/guard.kanmgrph'");
}

TEST_F(AnimGraphDocFile, NodesStandAndAreWrittenByAscendingId) {
    auto graph = CreateAnimGraphDoc();
    // Added out of order. The id 0x80000000 would be negative as a signed 32-bit number and come
    // before 3; as an unsigned one it comes last.
    for (uint32_t id : {7u, 3u, 0x80000000u, 5u}) {
        CSmartPtr<CTestMixNode> node(new CTestMixNode);
        node->m_nNodeID = AnimNodeID(id);
        EXPECT_TRUE(graph->m_nodeManager.AddNodeCopy(*node));
        // The copy keeps the node's id, so a second one is refused because the id is taken.
        EXPECT_FALSE(graph->m_nodeManager.AddNodeCopy(*node));
    }
    KeyValues3 saved;
    ASSERT_TRUE(SaveAnimGraphToKV3(*graph, saved));
    const KeyValues3& nodes = *saved.FindMember("m_nodeManager")->FindMember("m_nodes");
    std::vector<uint64_t> ids;
    for (int i = 0; i < nodes.GetArrayElementCount(); ++i)
        ids.push_back(nodes.GetArrayElement(i)->FindMember("key")->FindMember("m_id")->GetUInt64());
    EXPECT_EQ(ids, (std::vector<uint64_t>{3, 5, 7, 0x80000000}));
    EXPECT_TRUE(std::ranges::is_sorted(graph->m_nodeManager.GetNodes(), {}, &CAnimGraphDoc_Node::m_nNodeID));
}
