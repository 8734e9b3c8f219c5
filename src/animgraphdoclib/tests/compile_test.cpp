/*
 * Tests how a graph document is compiled, and how its managers for parameters, tags and components
 * keep their lists. The fixture owns one new document and listens to its log, so the tests can
 * compare messages as well as compiled data. Messages pile up over several compiles, and tests
 * clear them where only the later ones matter. Where a test needs a compile context, it compiles
 * the graph first and builds the context on the result.
 */
#include "animgraph/tags/tagtypes.h"
#include "animgraphdoclib/compile.h"
#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/container.h"
#include "animgraphdoclib/graphfile.h"
#include "animgraphdoclib/paramspans.h"
#include "modeldata/model.h"
#include "morv0/logging.h"
#include "testnodes.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

struct AnimGraphDocCompile : testing::Test, IAnimGraphLogListener {
    std::unique_ptr<CAnimGraphDoc_Graph> graph = CreateAnimGraphDoc();
    // Refers into *graph, so it has to be declared after it.
    CAnimGraphDoc_ParameterManager& parameters = graph->GetParameterManager();
    std::vector<std::string> messages;

    AnimGraphDocCompile() { graph->GetLogManager().AddListener(this); }
    void OnLogMessage(AnimGraphLogSeverity severity, const CAnimNodePath& path, const CUtlString& text) override {
        // Severity, length of the path and text in one string: "1 2 ..." is severity 1 at a node
        // inside a group, and "2 0 ..." is severity 2 with an empty path.
        messages.push_back(std::to_string(int(severity)) + " " + std::to_string(path.m_nCount) + " " + text);
    }
    CAnimParameterBase* AddParameter(const char* className, const char* name) {
        // Used without a check, so className must be one that exists.
        CAnimParameterBase* parameter = parameters.AddParameter(className);
        parameter->SetName(name);
        return parameter;
    }
};

// Both inputs of the mix node lead to a group, whose output node leads on to the inner node. In
// the compiled data they must point straight at the inner one.
TEST_F(AnimGraphDocCompile, NodesFindTheirChildren) {
    auto* mix = graph->m_nodeManager.CreateNode<CTestMixNode>();
    auto* group = graph->m_nodeManager.CreateNode<CAnimGraphDoc_GroupNode>();
    auto* inner = group->m_nodeMgr.CreateNode<CTestMixNode>();
    auto* output = group->m_nodeMgr.FindNode<CAnimGraphDoc_GroupOutputNode>(group->m_outputNodeID);
    // Makes the m_proxyItems[0] that is connected to the inner node below.
    output->AddProxyItem("Result");
    auto connect = [](CAnimGraphDoc_NodeConnection& input, const CAnimGraphDoc_Node& node) {
        input.m_nodeID = node.m_nNodeID;
        input.m_outputID = node.GetOutputID(0);
    };
    connect(output->m_proxyItems[0].m_inputConnection, *inner);
    connect(mix->m_baseInput, *group);
    connect(mix->m_addedInput, *group);
    // The percent sign shows whether a name is ever taken for a format string; it must arrive
    // unchanged in the compiled node and in the messages.
    inner->m_sName = "100%d";

    const CSmartPtr<CAnimUpdateSharedData> compiled = CompileAnimGraph(*graph, nullptr);
    // The two are the outer and the inner mix node.
    ASSERT_EQ(compiled->m_nodes.Count(), 2); // groups are gone
    const auto* node = dynamic_cast<const CTestMixUpdateNode*>(compiled->GetNodeByPath(GetNodePath(*graph, *mix)));
    ASSERT_TRUE(node);
    EXPECT_EQ(node->m_pChild1.m_nodeIndex, compiled->GetNodeIndex(GetNodePath(*graph, *inner)));
    EXPECT_EQ(compiled->GetNode(node->m_pChild2.m_nodeIndex)->GetName(), "100%d");
    // The inner node has two empty inputs and so gives two equal messages, with a path of group
    // and node. The outer one gives none, as its inputs were found.
    EXPECT_THAT(messages,
                ElementsAre("1 2 100%d: Mix node is missing a child.\n",
                            "1 2 100%d: Mix node is missing a child.\n",
                            "2 0 The graph has no final pose"));

    mix->m_addedInput = {};
    // Kept and written back after the removal, so that the input surely names a group that is
    // gone, whatever RemoveNode does to connections.
    const CAnimGraphDoc_NodeConnection toDeleted = mix->m_baseInput;
    graph->m_nodeManager.RemoveNode(group->m_nNodeID);
    mix->m_baseInput = toDeleted;
    messages.clear();
    CompileAnimGraph(*graph, nullptr);
    // The inner node went with the group, so two messages are the outer node's and the third is
    // about the final pose.
    EXPECT_EQ(messages.size(), 3u); // both inputs are empty
}

// A console that knows such links opens the model at a click.
TEST_F(AnimGraphDocCompile, MessagesHaveALinkToTheModel) {
    // Records the link of each log message, or "none" where a message has no metadata.
    struct Console : ILoggingListener {
        void Log(const LoggingContext_t& context, const char*) override {
            const LoggingMetaData_t* link = context.metaData;
            links.push_back(link ? std::string(link->tag) + std::string(link->data) : "none");
        }
        std::vector<std::string> links;
    } console;
    // The console is registered in a state of its own, which is popped again before the console
    // goes out of scope.
    LoggingSystem_PushLoggingState();
    LoggingSystem_RegisterLoggingListener(&console);
    CModel model;
    // A semicolon separates console commands, so the second name would make the link run more than
    // open_asset. Its message comes without a link.
    for (const char* name : {"models/guard.kmdl", "models/guard.kmdl; quit"}) {
        model.m_sName = name;
        CompileAnimGraph(*graph, &model);
    }
    LoggingSystem_PopLoggingState();
    using namespace std::string_literals;
    // The zeros are part of the compared text. The s suffix keeps them, while a plain literal
    // would end at the first one.
    EXPECT_THAT(console.links, ElementsAre("CmdLinkA\0\0\0\0open_asset models/guard.kmdl\0"s, "none"));
}

// A float value is either its own constant or follows a parameter. The cases cover a parameter
// that can change, one that can't, one of the wrong type and none at all.
TEST_F(AnimGraphDocCompile, FloatsAreConstantOrFollowAParameter) {
    CAnimParameterBase* speed = AddParameter("cfloatanimparameter", "Speed"); // letter case doesn't count
    CAnimParameterBase* fixed = AddParameter("CFloatAnimParameter", "Fixed");
    CAnimParameterBase* count = AddParameter("CIntAnimParameter", "Count");
    // Nothing may write this one, so a value that follows it is compiled to its default, 0.25, and
    // not to a parameter.
    fixed->SetWritableFlags(0);
    fixed->SetDefaultValue(0.25f);
    const CSmartPtr<CAnimUpdateSharedData> data = CompileAnimGraph(*graph, nullptr);
    CAnimGraphDoc_CompileContext context(*graph, *data, nullptr);
    // Drops what the compile itself reported; the check at the end is for the values alone.
    messages.clear();

    CTestMixNode node;
    struct Case {
        EAnimValueSource source;
        AnimParamID parameter;
        float constant;
        bool isParameter;
    } cases[] = {
        {EAnimValueSource::Constant, speed->m_id, 7, false},
        {EAnimValueSource::Parameter, speed->m_id, 0, true},
        {EAnimValueSource::Parameter, fixed->m_id, 0.25f, false},
        {EAnimValueSource::Parameter, count->m_id, 0, false},
        {EAnimValueSource::Parameter, {}, 0, false},
    };
    for (const Case& c : cases) {
        CFloatAnimValue value;
        // The same 7 in each case, so a result of 7 shows that the constant was taken. With a
        // parameter as the source it must not show through, even when the parameter is of no use
        // and the result is 0.
        value.m_flConstValue = 7;
        value.m_eSource = c.source;
        value.m_paramID = c.parameter;
        const AnimGraphDocFloat_t compiled = context.CompileFloatValue(value, node);
        EXPECT_EQ(compiled.m_flConstant, c.constant);
        EXPECT_EQ(compiled.m_hParam.IsValid(), c.isParameter);
    }
    EXPECT_TRUE(context.FindParameter(speed->m_id)->m_bNetworkingRequested);
    // One message for five cases: the integer parameter is reported, while an unset id quietly
    // gives 0.
    EXPECT_THAT(
        messages,
        ElementsAre("2 0 Mix: Value set to an invalid type of parameter.  Param is of type int, expected float\n"));
}

// Follows a parameter span from the document to its compiled form, then breaks it step by step: a
// span without samples, a sample of the wrong type, a parameter that can't be written, and one
// that is gone.
TEST_F(AnimGraphDocCompile, SpansAreSortedAndPlacedInTheAnimation) {
    CAnimParameterBase* speed = AddParameter("CFloatAnimParameter", "Speed");
    CAnimGraphDoc_ParamSpan span(speed->m_id);
    // The name is looked up in the graph, which a span without an owner doesn't have.
    EXPECT_EQ(span.GetName(), "Set Invalid Parameter");
    span.SetOwner(graph->GetOwner());
    EXPECT_EQ(span.GetName(), "Set Speed");
    span.m_flStartCycle = 0.25f;
    span.m_flEndCycle = 0.75f;
    // Adds the samples in the wrong order: value 1 goes to cycle 2 - 1 = 1, and value 2 to cycle 2
    // - 2 = 0.
    for (float value : {1.0f, 2.0f}) {
        const int sample = span.AddSample();
        span.SetSampleValue(sample, value);
        span.SetSampleCycle(sample, 2 - value);
    }
    // A full span, an empty place and a span without samples. The first is a copy, and its samples
    // must find their parameter as those of the original do.
    IAnimGraphDoc_ParamSpanContainer::ParamSpans spans{
        new CAnimGraphDoc_ParamSpan(span), nullptr, new CAnimGraphDoc_ParamSpan(speed->m_id)};
    EXPECT_EQ(spans[0]->m_samples[1].GetParameter(), speed);

    CTestMixNode node;
    CUtlVector<ParamSpan_t> compiled;
    // Compiles the graph anew each time, because the parameter changes between the calls, and then
    // clears the messages so that those of the spans remain.
    auto compile = [&] {
        const CSmartPtr<CAnimUpdateSharedData> data = CompileAnimGraph(*graph, nullptr);
        CAnimGraphDoc_CompileContext context(*graph, *data, nullptr);
        messages.clear();
        return CompileParamSpans(spans, node, context, compiled);
    };
    EXPECT_TRUE(compile());
    // The empty place is passed over silently, and the span without samples leaves a message but
    // no result. Neither makes the call fail.
    ASSERT_EQ(compiled.Count(), 1);
    ASSERT_EQ(compiled[0].m_samples.Count(), 2);
    // Sample cycles are shares of the span, which runs from 0.25 to 0.75. Cycle 0 becomes 0.25 and
    // cycle 1 becomes 0.75, so value 2 now comes first.
    EXPECT_EQ(compiled[0].m_samples[0].m_flCycle, 0.25f);
    EXPECT_EQ(compiled[0].m_samples[0].m_value, CAnimVariant(2.0f));
    EXPECT_EQ(compiled[0].m_samples[1].m_flCycle, 0.75f);
    EXPECT_THAT(messages, ElementsAre(testing::HasSubstr("Speed does not have any samples")));

    spans.Remove(2);
    // A bool in a span of a float parameter. It is reported, but the call still succeeds.
    spans[0]->m_samples[0].m_value = true;
    EXPECT_TRUE(compile());
    EXPECT_THAT(messages, ElementsAre(testing::HasSubstr("Speed has samples that do nothing")));

    // From here on the parameter itself is at fault, and then the call returns false.
    speed->m_bGraphWritable = false;
    EXPECT_FALSE(compile());
    EXPECT_THAT(messages, ElementsAre(testing::HasSubstr("Speed used in a timeline span cannot be written")));
    parameters.RemoveParameter(speed);
    EXPECT_FALSE(compile());
    EXPECT_THAT(messages, ElementsAre(testing::HasSubstr("missing or invalid parameter")));
    // One vector served all four runs and still has one span, so results don't pile up in it.
    EXPECT_EQ(compiled.Count(), 1);
}

// Being written by a component doesn't count as use; being read by a node does.
TEST_F(AnimGraphDocCompile, ParametersAndTagsSayWhetherTheGraphUsesThem) {
    auto* component = new CTestSpeedComponent;
    AddPart<CAnimGraphDoc_Component>(graph->m_componentManager.m_components, component, graph->GetOwner())
        ->CreateOutputParameters();
    CAnimGraphDoc_TagManager& tags = graph->GetTagManager();
    auto* mix = graph->m_nodeManager.CreateNode<CTestMixNode>();
    mix->m_amountParam = AddParameter("CFloatAnimParameter", "Amount")->m_id;
    mix->m_tag = tags.AddTag("CStringAnimTag")->m_tagID;
    tags.AddTag("CStringAnimTag");
    // Lists the parameters first and then the tags, each in the order of the compiled data: the
    // component's output, Amount, the tag of the mix node, the other tag.
    const auto used = [&] {
        const CSmartPtr<CAnimUpdateSharedData> data = CompileAnimGraph(*graph, nullptr);
        std::vector<bool> used;
        for (const auto& parameter : data->m_pParamListUpdater->m_parameters)
            used.push_back(parameter->m_bIsReferenced);
        for (const auto& tag : data->m_pTagManagerUpdater->m_tags) used.push_back(tag->IsReferenced());
        return used;
    };
    EXPECT_THAT(used(), ElementsAre(false, true, true, false)) << "the component writes its parameter";
    // The node now reads the component's output instead of Amount, so the first two answers change
    // places.
    mix->m_amountParam = component->m_speedParam;
    EXPECT_THAT(used(), ElementsAre(true, false, true, false));
}

// --- Managers -------------------------------------------------------------------------------------------

TEST_F(AnimGraphDocCompile, ParametersAreFoundById) {
    CAnimParameterBase* a = parameters.AddParameterWithID("CBoolAnimParameter", AnimParamID(1));
    // An id that is taken, a class that doesn't exist and a type without a parameter class are all
    // refused with null.
    EXPECT_FALSE(parameters.AddParameterWithID("CBoolAnimParameter", AnimParamID(1)));
    EXPECT_FALSE(parameters.AddParameter("CNoSuchParameter"));
    EXPECT_FALSE(parameters.AddParameterOfType(AnimParamType_t::ANIMPARAM_STRINGTOKEN, AnimParamID(2)));
    // Id 2 is still free, since the refused call before it added nothing.
    EXPECT_TRUE(dynamic_cast<CFloatAnimParameter*>(
        parameters.AddParameterOfType(AnimParamType_t::ANIMPARAM_FLOAT, AnimParamID(2))));
    // A copy keeps its id, so id 1 is now there twice. The one that comes first in the list is
    // found, and the twin takes over once that is removed.
    const CAnimParameterBase* twin = parameters.AddParameterCopy(*a);
    EXPECT_EQ(parameters.GetParameterByID(AnimParamID(1)), a);
    EXPECT_EQ(parameters.GetParameterIndex(AnimParamID(1)), 0);
    parameters.RemoveParameter(a);
    EXPECT_EQ(parameters.GetParameterByID(AnimParamID(1)), twin);
    EXPECT_EQ(parameters.GetParameterIndex(AnimParamID(9)), -1);
    // The list was bool, float, twin; without the bool, the float is at index 0.
    EXPECT_EQ(parameters.GetParameterType(0), AnimParamType_t::ANIMPARAM_FLOAT);
}

TEST_F(AnimGraphDocCompile, ReportsParametersBeyondTheirPlaces) {
    // There are places for 255 bool parameters, so of the 257 made here Flag 255 and Flag 256 go
    // without. The float after them isn't reported.
    for (int i = 0; i < 257; ++i) AddParameter("CBoolAnimParameter", ("Flag " + std::to_string(i)).c_str());
    AddParameter("CFloatAnimParameter", "Speed");
    CompileAnimGraph(*graph, nullptr);
    EXPECT_THAT(messages,
                testing::IsSupersetOf({testing::HasSubstr("Parameter Flag 255 has no value"),
                                       testing::HasSubstr("Parameter Flag 256 has no value")}));
    EXPECT_EQ(messages.size(), 3u); // with the final pose
}

// Property sheets undo by writing a former list back, and remove from the list itself.
TEST_F(AnimGraphDocCompile, IdsLeadToTheSameObjectsHoweverTheirListChanges) {
    // Changes a list in turn through its manager and directly, and asks after each step whether
    // ids still lead to what is in the list. Used for parameters and for tags, which both have at
    // least two entries here.
    auto check = [](auto& list, auto find, auto remove, auto member) {
        const auto former = list;
        // Copies of the ids, because the entries that they come from are removed below.
        const auto first = (*list[0]).*member, second = (*list[1]).*member;
        remove(find(first));
        // Written back without the manager's knowledge. The removed entry must be found again, and
        // each id must give the object that is in the list now.
        list = former;
        for (int i = 0; i < 2; ++i) EXPECT_EQ(find((*list[i]).*member), list[i].Get());
        remove(find(second));
        ASSERT_EQ(list.Count(), 1);
        EXPECT_EQ((*list[0]).*member, first);
        // Also past the manager, which must not go on returning the entry that was taken out.
        list.Remove(0);
        EXPECT_FALSE(find(first));
    };
    AddParameter("CFloatAnimParameter", "Speed");
    AddParameter("CFloatAnimParameter", "Turn");
    check(
        parameters.m_Parameters,
        [&](AnimParamID id) { return parameters.GetParameterByID(id); },
        [&](CAnimParameterBase* parameter) { parameters.RemoveParameter(parameter); },
        &CAnimParameterBase::m_id);
    CAnimGraphDoc_TagManager& tags = graph->GetTagManager();
    tags.AddTag("CStringAnimTag");
    tags.AddTag("CStringAnimTag");
    check(
        tags.m_tags,
        [&](AnimTagID id) { return tags.GetTagByID(id); },
        [&](CAnimTagBase* tag) { tags.RemoveTag(tag); },
        &CAnimTagBase::m_tagID);
}

TEST_F(AnimGraphDocCompile, TagsAndTheirSpans) {
    CAnimGraphDoc_TagManager& tags = graph->GetTagManager();
    // Without any tag there is still one choice, so the first tag comes at index 1. Its value is
    // the id as text.
    EXPECT_EQ(GetTagChoices(graph.get()).Count(), 1);
    EXPECT_FALSE(tags.AddTag("CNoSuchTag"));
    CAnimTagBase* tag = tags.AddTag("CStringAnimTag");
    ASSERT_TRUE(tag);
    EXPECT_EQ(tags.GetTagByID(tag->m_tagID), tag);
    EXPECT_EQ(GetTagChoices(graph.get())[1].value, std::to_string(tag->m_tagID.m_id));

    CAnimGraphDoc_ClipData clip;
    CAnimGraphDoc_TagSpan* span = clip.AddTagSpan(tag->m_tagID);
    // An empty place in the list, which the collection of ids has to get past.
    clip.m_tagSpans.push_back(nullptr);
    AnimGraphDocUsedIDs used;
    clip.CollectUsedIDs(used);
    EXPECT_TRUE(used.m_Tags.HasElement(tag->m_tagID));
    clip.RemoveTagSpan(span);
    // Null must not match the empty place, which is the one that is left in the count below.
    clip.RemoveTagSpan(nullptr);
    EXPECT_EQ(clip.GetTagSpanCount(), 1);
}

TEST_F(AnimGraphDocCompile, ComponentsOfAClassShareTheirOutput) {
    auto& components = graph->m_componentManager;
    // The objects go into the component list by AddPart, so nothing here deletes them.
    CTestSpeedComponent &first = *new CTestSpeedComponent, &second = *new CTestSpeedComponent;
    for (CTestSpeedComponent* component : {&first, &second})
        AddPart<CAnimGraphDoc_Component>(components.m_components, component, graph->GetOwner())
            ->CreateOutputParameters();
    ASSERT_EQ(parameters.GetParameterCount(), 1);
    EXPECT_EQ(first.m_speedParam, second.m_speedParam);
    // The id is the hash of the output's name followed by the class name. It is therefore the same
    // for each component of the class, and the second one finds the parameter of the first.
    EXPECT_EQ(first.m_speedParam.m_id, CUtlStringToken("SpeedCTestSpeedComponent").m_nHashCode);
    EXPECT_EQ(parameters.GetParameter(0)->GetGroup(), "Speed Component/Motion");
    // The parameter stays while one component of the class is left, and goes with the last.
    components.RemoveComponent(&first);
    EXPECT_EQ(parameters.GetParameterCount(), 1);
    components.RemoveComponent(&second);
    EXPECT_EQ(parameters.GetParameterCount(), 0);
    EXPECT_FALSE(graph->m_componentManager.AddComponent("CNoSuchComponent"));
}
