/*
 * Checks how definitions are loaded, inspected and resolved against each other. Some tests load
 * KV3 text straight into a root or a group and look at its children, modifiers and parameters.
 * Others load files by name through a library, which also loads the definitions these refer to,
 * and then evaluate the result to see which definition was used and how deep the nesting went.
 * Classes have to be registered before anything is loaded, because children are created from their
 * _class name.
 */
#include "testprop.h"

#include "content/content.h"
#include "iface/globals.h"
#include "standin/testworkspace.h"

#include <cstdlib>
#include <filesystem>
#include <gmock/gmock.h>

using testing::HasSubstr;

static std::string Nested(const char* name, const std::string& members = "") {
    // The ID is the same for each reference, so callers add just the members that matter to them.
    return Element("SmartProp", std::string("m_sSmartProp = \"") + name + ".ksmart\" m_nElementID = 5 " + members);
}

TEST(Definition, KeepsWhatCanBeRead) {
    RegisterClasses(g_SmartPropClasses);
    CSmartPropRoot root;
    CUtlString error;
    // Loading reports failure but still keeps what it could read. The errors are collected rather
    // than ending at the first, and an entry that can't be created keeps its slot, so the group is
    // still found at index 4 of 5.
    EXPECT_FALSE(
        LoadObject(root,
                   ParseKV3("{ m_Children = [{ _class = \"CSmartPropElement\" }, { a = 1 }, null, "
                            "{ _class = \"CSmartPropVariable_Float\" }, { _class = \"CSmartPropElement_Group\" }] }"),
                   &error));
    EXPECT_THAT(error, HasSubstr("m_Children[0]: Failed to allocate an instance of class 'CSmartPropElement'"));
    EXPECT_THAT(error, HasSubstr("m_Children[1]: Tried to load a polymorphic pointer with no '_class' key"));
    // A variable class is no element, so it can't become a child even though its name is well
    // formed.
    EXPECT_THAT(error, HasSubstr("Failed to allocate an instance of class 'CSmartPropVariable_Float'"));
    ASSERT_EQ(root.m_Children.Count(), 5);
    ASSERT_TRUE(root.m_Children[4]);
    // The text doesn't mention m_bEnabled, so this is the default.
    EXPECT_TRUE(root.m_Children[4]->m_bEnabled);
}

TEST(Definition, ElementsNameWhatTheirModifiersMake) {
    RegisterClasses(g_SmartPropClasses);
    CSmartPropElement_Group group;
    // Both lists contain a null entry on purpose. The name getters run while it is still there and
    // must step over it; RemoveEmptyEntries then shrinks the modifiers from 3 to 2 and the
    // children from 2 to 1.
    LoadObject(group,
               ParseKV3("{ m_Modifiers = [" + Modifier("Operation_CreateLocator", "m_LocatorName = \"Handle\"") +
                        " null " + Modifier("Operation_SaveState", "m_StateName = \"Base\"") + "] m_Children = [null " +
                        Model("a") + "] }"));
    CUtlVector<CUtlString> locators, states;
    group.GetLocatorNames(locators);
    group.GetSavedStateNames(states);
    EXPECT_EQ(locators, CUtlVector<CUtlString>{"Handle"});
    EXPECT_EQ(states, CUtlVector<CUtlString>{"Base"});
    group.RemoveEmptyEntries();
    EXPECT_EQ(group.m_Modifiers.Count(), 2);
    EXPECT_EQ(group.m_Children.Count(), 1);
}

TEST(Definition, ListsItsParameters) {
    // Of the six variables, Hidden isn't exposed and WithoutID has no element ID, so neither
    // becomes a parameter. The other four and the choice make five, with the choice in front.
    const TestProp prop(
        "m_Variables = [" +
        Modifier("Variable_Int",
                 "m_nElementID = 1 m_VariableName = \"Count\" m_bExposeAsParameter = true m_DefaultValue = 5 "
                 "m_nParamaterMaxValue = 10") +
        Modifier("Variable_Int", "m_nElementID = 2 m_VariableName = \"Hidden\"") +
        Modifier("Variable_Int", "m_VariableName = \"WithoutID\" m_bExposeAsParameter = true") +
        Modifier(
            "Variable_CoordinateSpace",
            "m_nElementID = 3 m_VariableName = \"Space\" m_bExposeAsParameter = true m_DefaultValue = \"OBJECT\"") +
        Modifier("Variable_MaterialGroup",
                 "m_nElementID = 4 m_VariableName = \"Skin\" m_bExposeAsParameter = true m_sModelName = \"a.kmdl\"") +
        Modifier("Variable_Model", "m_nElementID = 6 m_VariableName = \"Model\" m_bExposeAsParameter = true") +
        "] m_Choices = [" +
        Modifier(
            "Choice",
            "m_Name = \"Kind\" m_DefaultOption = \"A\" m_Options = [{ m_Name = \"A\" }, { }, { m_Name = \"C\" }]") +
        "]");
    using enum SmartPropParameterKind_t;
    const CUtlVector<SmartPropParameterDesc_t> parameters = prop.Definition().GetRoot().CollectParameters();
    ASSERT_EQ(parameters.Count(), 5);
    EXPECT_EQ(parameters[0].kind, PARAMETER_OPTIONS);
    // The option without a name is left out.
    EXPECT_EQ(parameters[0].optionValues, (CUtlVector<CUtlString>{"A", "C"}));
    EXPECT_EQ(parameters[1].dataType, SmartPropDataType_t::INTEGER);
    EXPECT_EQ(parameters[1].defaultValue.GetInt(), 5);
    EXPECT_EQ(parameters[1].maximum.GetInt(), 10);
    // A variable of an enum type is offered as a list of options: the value is the stored name,
    // such as OBJECT, and the display names are what users read.
    EXPECT_EQ(parameters[2].kind, PARAMETER_OPTIONS);
    EXPECT_STREQ(parameters[2].defaultValue.GetString(), "OBJECT");
    EXPECT_EQ(parameters[2].optionDisplayNames,
              (CUtlVector<CUtlString>{"World space", "Object space", "Element space"}));
    EXPECT_EQ(parameters[3].kind, PARAMETER_MATERIAL_GROUP);
    EXPECT_EQ(parameters[3].modelName, "a.kmdl");
    EXPECT_EQ(parameters[4].kind, PARAMETER_MODEL);
    const auto& variables = prop.Definition().GetRoot().m_Variables;
    // Indices here count the stored variables, hidden ones included, so 3 is Space. A plain
    // integer has no type name.
    EXPECT_EQ(variables[0]->GetParameterTypeName(), "");
    EXPECT_EQ(variables[3]->GetParameterTypeName(), "SmartPropSpace_t");
}

TEST(Library, LoadsWhatDefinitionsReferTo) {
    RegisterClasses(g_SmartPropClasses);
    // Moves the state up by 9 for whatever follows it in the same state.
    const std::string moving =
        Element("ModifyState", "m_Modifiers = [" + Modifier("Operation_Translate", "m_vPosition = [0, 0, 9]") + "]");
    TestWorkspace workspace(
        {{"content/village/a.ksmart",
          SmartPropText(Model("a") + Nested("b") + Nested("b", "m_bLocalEvaluationState = false") + Model("c"))},
         {"content/village/b.ksmart", SmartPropText(moving + Model("b", 3))},
         {"content/village/round.ksmart", SmartPropText(Model("r") + Nested("trip"))},
         {"content/village/trip.ksmart", SmartPropText(Nested("round") + Nested("missing"))},
         {"content/village/self.ksmart", "" + SmartPropText(Model("s") + Nested("self"))}});
    CSmartPropLibrary library;
    CUtlString errors;
    const CSmartPropDefinition* a = library.Load("a.ksmart", &errors);
    ASSERT_TRUE(a) << errors;
    EXPECT_EQ(errors, "");
    // The first b restores the state when it is done, so the second starts at 0 again and also
    // lands at 9, not at 18. The second doesn't restore it, so c inherits the 9.
    EXPECT_EQ(Places(EvaluateSmartProp(*a)), "a 0 0 0, b 0 0 9, b 0 0 9, c 0 0 9") << "the second one leaves its state";

    // The extension may be left out. round and trip refer to each other, and trip also to a file
    // that doesn't exist; this is reported in errors, but round is still usable.
    const CSmartPropDefinition* round = library.Load("round", &errors);
    ASSERT_TRUE(round);
    EXPECT_THAT(errors, HasSubstr("missing.ksmart"));
    // Nesting ends at 32 levels. Here round and trip alternate and trip places no model itself,
    // which gives 16, while self places one on each level and reaches 32.
    EXPECT_EQ(EvaluateSmartProp(*round).result.GetInstances().Count(), 16) << "half of the 32 levels";
    // round refers to itself by way of trip, so indirect references count.
    EXPECT_TRUE(round->ReferencesSmartProp(round->GetName()));
    EXPECT_FALSE(round->ReferencesSmartProp(a->GetName()));
    EXPECT_EQ(round->GetChildDefinition(-1), nullptr);
    EXPECT_EQ(EvaluateSmartProp(*library.Load("self.ksmart")).result.GetInstances().Count(), 32);

    EXPECT_FALSE(library.Load("nowhere.ksmart", &errors));
    EXPECT_THAT(errors, HasSubstr("nowhere.ksmart"));
    EXPECT_FALSE(library.Load("a.kmdl", &errors));
    EXPECT_NE(errors, "");

    // An edited definition stands for its file.
    auto edited = std::make_unique<CSmartPropRoot>();
    // The depth of 3 makes the result easy to follow: the edited round places "new", trip places
    // nothing, and the round inside trip places "new" again. Had trip still used the file, the
    // second would be "r".
    ASSERT_TRUE(
        LoadObject(*edited, ParseKV3("{ m_nMaxDepth = 3 m_Children = [" + Model("new") + Nested("trip") + "] }")));
    EXPECT_EQ(Places(EvaluateSmartProp(*library.MakeDefinition("round.ksmart", std::move(edited)))),
              "new 0 0 0, new 0 0 0");
}

TEST(Library, EvaluatesTheSampleContent) {
    RegisterClasses(g_SmartPropClasses);
    std::string folder = testing::TempDir() + "smartprops-XXXXXX";
    // mkdtemp replaces the six X in place, so folder holds the real name afterwards.
    ASSERT_TRUE(mkdtemp(folder.data()));
    ASSERT_EQ(WriteSampleWorkspace(folder), "");
    CUtlString errors;
    std::unique_ptr<StandInHost> host = StandInHost::Open(folder, {}, &errors);
    ASSERT_TRUE(host) << errors;
    // The library below isn't handed a host, so the globals have to be filled before it loads
    // anything.
    host->FillGlobals();

    // These are regular expressions, since the cargo may turn out as a crate or a barrel. The
    // escaped star stands for the handle that Places writes as "*".
    const std::pair<const char*, const char*> props[] = {
        {"cargo", "\\* 0 0 0, (crate|barrel) 0 0 0"},
        {"fence_row", "fence 0 0 0, fence 64 0 0, fence 128 0 0, fence 192 0 0"},
        {"market",
         "market_stall 0 0 0, \\* -90 0 0, (crate|barrel) -90 0 0, "
         "fence -128 -60 0, fence -64 -60 0, fence 0 -60 0, fence 64 -60 0"}};
    CSmartPropLibrary library;
    for (const auto& [name, places] : props) {
        const CSmartPropDefinition* prop = library.Load("smartprops/village/" + std::string(name), &errors);
        ASSERT_TRUE(prop) << errors;
        EXPECT_EQ(errors, "");
        EXPECT_THAT(Places(EvaluateSmartProp(*prop)), testing::MatchesRegex(places)) << name;
    }
    // The host was opened on this folder, so it goes before the folder is deleted.
    host.reset();
    std::filesystem::remove_all(folder);
}
