/*
 * Checks how FGD classes are made from data files, scenes and graphs. Three of the tests write
 * files into a TestWorkspace and ask a Registry for the class by resource name; the fourth hands
 * graph parts straight to PopulateFGDClassFromPulse. A file that can't be used is expected to give
 * a class without keys, not an error. The class of a file that changed is filled again only at the
 * next request, in the same object, so references to it stay valid.
 */
#include "fgdlib/assetclasses.h"

#include "iface/globals.h"
#include "mathlib/color.h"
#include "morv0/kv3text.h"
#include "morv0_perproject/schemainstall.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

// ReadGraphsFromTheirFiles registers these classes, since a graph's file names its cells by class.
extern const ClassList g_PulseClasses;

namespace {

// The line that KV3 text starts with. "broken.kdata" goes without it and also breaks off in the
// middle.
const std::string kHeader = "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                            "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n";

// Collects the names of changed classes, each with a space after it, so that one comparison shows
// which were reported, in what order and how often. Nothing clears it between calls.
struct Registry final : CFGDFromAssetRegistry {
    void OnClassesChanged(std::span<AssetFGDEntry* const> entries) override {
        for (const AssetFGDEntry* entry : entries) changed += entry->name.Get() + std::string(" ");
    }
    std::string changed;
};

CResourceName Name(const char* text) {
    CResourceName name;
    name.Set(text);
    return name;
}

TEST(AssetClasses, ComeFromDataFiles) {
    TestWorkspace workspace{
        {"content/village/scripts/cart.kdata", kHeader + R"({ generic_data_type = "Asset_FGD_Example"
                        keys = { speed = { type = "integer" } cargo = { type = "crate" friendly_name = "Cargo" } }
                        inputs = { Depart = { description = "Go!" } }
                        outputs = { OnArrived = {} } })"},
        {"content/village/scripts/weather.kdata", kHeader + "{ generic_data_type = \"weather\" keys = { a = {} } }"},
        {"content/village/scripts/broken.kdata", "{ keys"}};
    Registry registry;
    CFGDClass& cart = registry.FindOrCreateClass(Name("scripts/cart.kdata"));
    EXPECT_EQ(cart.m_Name, "scripts/cart.kdata");
    ASSERT_EQ(cart.m_Variables.size(), 2u);
    const CFGDVariable& speed = *cart.m_Variables[0];
    EXPECT_EQ(speed.m_Type.type, FGD_INTEGER);
    // The file gives "speed" no friendly_name, so the long name stays empty and isn't made up from
    // the key.
    EXPECT_EQ(speed.m_LongName, "");
    // Group, priority and colour aren't in the file but are added to the key. The group is what
    // follows "Asset_FGD_" in the data type, with a plus before it.
    EXPECT_STREQ(speed.m_Metadata.GetMemberString("group"), "+Example");
    EXPECT_EQ(speed.m_Metadata.GetMemberInt("sort_priority"), 10);
    EXPECT_EQ(speed.m_Metadata.GetMemberColor("default_color", {}), (Color{200, 200, 0, 255}));
    // "crate" is no known type. The key is kept with FGD_NONE instead of being dropped, so there
    // are still two.
    EXPECT_EQ(cart.m_Variables[1]->m_Type.type, FGD_NONE);
    ASSERT_EQ(cart.m_Inputs.size(), 1u);
    EXPECT_EQ(cart.m_Inputs[0].description, "Go!");
    EXPECT_EQ(cart.m_Outputs.size(), 1u);

    // Another data type, unreadable text, a missing file and an extension that isn't handled: each
    // still gives a class, only without keys.
    for (const char* name : {"scripts/weather.kdata", "scripts/broken.kdata", "scripts/gone.kdata", "models/cart.kmdl"})
        EXPECT_TRUE(registry.FindOrCreateClass(Name(name)).m_Variables.empty()) << name;

    // A change is read when somebody asks again.
    workspace.Write("content/village/scripts/cart.kdata", kHeader + "{ generic_data_type = \"asset_fgd_example\" }");
    // None of the first three changes may be reported: one has another kind, one is about a file
    // that nobody has asked for, and one has no resource.
    ResourceBinding_t resource{.name = "scripts/cart.kdata"}, other{.name = "scripts/other.kdata"};
    const ResourceChange_t changes[] = {
        {.resource = &resource, .kind = 1}, {.resource = &other, .kind = 2}, {.kind = 2}};
    registry.OnResourcesChanged(changes, 3);
    EXPECT_EQ(registry.changed, "");
    const ResourceChange_t reload{.resource = &resource, .kind = 2};
    registry.OnResourcesChanged(&reload, 1);
    EXPECT_EQ(registry.changed, "scripts/cart.kdata ");
    // The notice alone leaves the old two keys in place. The next request reads the new file,
    // which has no keys, into the object that "cart" already refers to.
    EXPECT_EQ(cart.m_Variables.size(), 2u);
    EXPECT_EQ(&registry.FindOrCreateClass(Name("scripts/cart.kdata")), &cart);
    EXPECT_TRUE(cart.m_Variables.empty());
}

// Each actor becomes a key, even "baker", who has no channels. Of the three events only the
// triggers become outputs, whatever the case of their type, and the second "Sold" isn't merged
// with the first.
TEST(AssetClasses, ComeFromScenes) {
    TestWorkspace workspace{
        {"content/village/scenes/market.kcd", kHeader + R"({ actors = [ { name = "smith" channels = [ { events = [
        { type = "FireTrigger" name = "Sold" }, { type = "speak" name = "Hello" },
        { type = "firetrigger" name = "Sold" }
    ] } ] }, { name = "baker" } ] })"}};
    Registry registry;
    const CFGDClass& market = registry.FindOrCreateClass(Name("scenes/market.kcd"));
    ASSERT_EQ(market.m_Variables.size(), 2u);
    EXPECT_EQ(market.m_Variables[0]->m_LongName, "smith");
    EXPECT_EQ(market.m_Variables[1]->m_Type.type, FGD_TARGET_DESTINATION);
    ASSERT_EQ(market.m_Outputs.size(), 2u);
    EXPECT_EQ(market.m_Outputs[1].name, "Sold");
    EXPECT_EQ(market.m_Outputs[1].type, FGD_IO_TARGET);
}

TEST(AssetClasses, ComeFromGraphs) {
    using Part = PulseInterfacePart_t;
    using enum PulseValueType_t;
    // One part for each way through the conversion. "Private" differs from "Open" in not being
    // public, which is why a single input is expected.
    const Part graph[] = {
        {.name = "Open", .kind = Part::METHOD, .isPublic = true},
        {.name = "Private", .kind = Part::METHOD},
        {.name = "Model", .kind = Part::VARIABLE, .isPublic = true, .valueType = {PVAL_RESOURCE, "kmdl", true}},
        {.name = "Place", .kind = Part::VARIABLE, .isPublic = true, .valueType = {PVAL_TRANSFORM, "", true}},
        {.name = "Sound", .kind = Part::VARIABLE, .isPublic = true, .valueType = {PVAL_SNDEVT_GUID, "", true}},
        {.name = "Hook",
         .kind = Part::OUTPUT_CONNECTION,
         .isPublic = true,
         .targetEntity = "a",
         .targetInput = "b",
         .parameter = "c"},
        {.name = "OnUse", .kind = Part::OUTPUT_HANDLER, .isPublic = true, .entity = "d", .output = "e"},
    };
    CFGDGameData data;
    CFGDClass& fgdClass = data.CreateClass("door.kpulse");
    PopulateFGDClassFromPulse(fgdClass, graph);
    EXPECT_EQ(fgdClass.m_Inputs.size(), 1u);
    ASSERT_EQ(fgdClass.m_Variables.size(), 3u);
    EXPECT_EQ(fgdClass.m_Variables[0]->m_Type, (CFGDVariableType{FGD_ARRAY, {FGD_RESOURCE}, "kmdl"}));
    // A list of transforms loses its array type altogether, while the list of sounds below stays
    // an array whose elements have no type.
    EXPECT_EQ(fgdClass.m_Variables[1]->m_Type, CFGDVariableType());
    EXPECT_EQ(fgdClass.m_Variables[2]->m_Type, (CFGDVariableType{FGD_ARRAY, {FGD_NONE}, {}}));
    // A connection fills the record with its own name as the output, then target, input and
    // parameter. A handler has the entity and output that it listens to first, and its own name in
    // the place of the input.
    EXPECT_EQ(fgdClass.m_Bindings, (std::vector<CFGDClass::GraphRecord>{{"", "Hook", "a", "b", "c"}}));
    EXPECT_EQ(fgdClass.m_OutputHandlers, (std::vector<CFGDClass::GraphRecord>{{"d", "e", "", "OnUse", ""}}));
}

TEST(AssetClasses, ReadGraphsFromTheirFiles) {
    TestWorkspace workspace{
        {"content/village/scripts/door.kpulse",
         kHeader + R"({ m_Vars = [ { m_Name = "Speed" m_Type = "PVAL_FLOAT" m_DefaultValue = 2.5 m_bIsPublic = true } ]
                        m_Cells = [ { _class = "CPulseCell_Inflow_Method" m_MethodName = "Open" m_bIsPublic = true } ]
                        m_PublicOutputs = [ { m_Name = "OnOpened" } ] })"},
        {"content/village/scripts/broken.kpulse", kHeader + "{ m_Cells = [ { _class = \"CNoCell\" } ] }"}};
    // Has to come before the first request, because that is when the graph is read.
    const SchemaLibrary library[] = {{"pulse_runtime_lib", &g_PulseClasses}};
    RegisterAllSchemaData(*g_pSchemaSystem, library);

    Registry registry;
    const CFGDClass& door = registry.FindOrCreateClass(Name("scripts/door.kpulse"));
    ASSERT_EQ(door.m_Variables.size(), 1u);
    EXPECT_EQ(door.m_Variables[0]->m_Name, "Speed");
    EXPECT_EQ(door.m_Variables[0]->m_Type.type, FGD_FLOAT);
    // A graph's default arrives as a KV3 value and not as text. 2.5 has an exact binary form, so
    // it can be compared with ==.
    EXPECT_EQ(door.m_Variables[0]->m_KV3Default.GetFloat(), 2.5f);
    ASSERT_EQ(door.m_Inputs.size(), 1u);
    EXPECT_EQ(door.m_Inputs[0].name, "Open");
    EXPECT_EQ(door.m_Outputs.size(), 1u);
    // The only cell is of a class that isn't registered, and the graph then gives no keys.
    EXPECT_TRUE(registry.FindOrCreateClass(Name("scripts/broken.kpulse")).m_Variables.empty());
}

} // namespace
