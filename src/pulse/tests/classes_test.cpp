/*
 * Checks what other code can learn about the runtime's classes, and how typed values turn into
 * text and saved data. The first tests register the class table and read it back, down to the
 * methods that a cell offers. The rest use CPulseValueFullType by itself, mostly in round trips:
 * what is written or saved is read again and compared.
 */
#include "morv0/parse.h"
#include "morv0_perproject/schemainstall.h"
#include "pulse/cells/entrypoints.h"
#include "pulse/savedstate.h"
#include "schemalib/classinfo.h"
#include "schemalib/testing/all_classes.h"
#include "testgraph.h"

TEST(Pulse, AllClasses) {
    TestWorkspace workspace({});
    TestAllClasses(g_PulseClasses, "classes.kv3");
}

TEST(Pulse, TheHostKnowsTheLibrary) {
    TestWorkspace workspace({});
    const SchemaLibrary library[] = {{"pulse_runtime_lib", &g_PulseClasses}};
    RegisterAllSchemaData(*g_pSchemaSystem, library);
    // The classes are registered under the name of a library, but must be found in the scope of
    // the module asked for here.
    ISchemaSystemTypeScope& scope = *g_pSchemaSystem->GetTypeScope("shiftwell.dll");
    const CSchemaClassInfo* wait = scope.FindClass("CPulseCell_Inflow_Wait");
    ASSERT_TRUE(wait);
    // An editor reads the methods of a cell from its record.
    const void* value = FindSchemaMetadataValue(wait->m_Metadata, "MPulseCellMethodBindings");
    ASSERT_TRUE(value);
    // The metadata holds a pointer to a pointer to the list, hence two dereferences. The type is
    // lost in the void pointer, so the cast must match what the class stored.
    const auto& methods = **static_cast<const PulseBindingList_t* const*>(value);
    EXPECT_STREQ(methods.domain, "BaseDomain");
    ASSERT_EQ(methods.functions.size(), 3u);
    const PulseBoundFunction_t& function = methods.functions[0];
    EXPECT_STREQ(function.name, "Wait");
    // This type marks a method that gives no result.
    EXPECT_EQ(function.returnType.type, PulseValueType_t::PVAL_INVALID);
    ASSERT_EQ(function.arguments.size(), 1u);
    EXPECT_STREQ(function.arguments[0].name, "flDurationSec");
    EXPECT_EQ(function.arguments[0].type.type, PulseValueType_t::PVAL_FLOAT);
}

TEST(PulseValueTypes, HaveATextForm) {
    using enum PulseValueType_t;
    const struct {
        const char* text;
        CPulseValueFullType type;
    } cases[] = {{"PVAL_INVALID", {}},
                 {"PVAL_EHANDLE:prop[]", {PVAL_EHANDLE, "prop", true}},
                 {"PVAL_FLOAT[]", {PVAL_FLOAT, "", true}},
                 {"PVAL_RESOURCE:kmdl", {PVAL_RESOURCE, "KMDL"}}}; // the same in any case
    for (const auto& [text, type] : cases) {
        CPulseValueFullType read;
        EXPECT_TRUE(read.FromString(text)) << text;
        EXPECT_TRUE(read == type) << text;
        EXPECT_EQ(read.ToString(), text);
    }
    // The subtype is dropped from the text.
    EXPECT_EQ(CPulseValueFullType(PVAL_INT, "prop").ToString(), "PVAL_INT"); // which has no subtypes
    for (const char* text : {"", "pval_float", "PVAL_FLOAT []"}) {
        // It starts as an int to show that a failed read resets the value and does not merely
        // leave it alone.
        CPulseValueFullType read(PVAL_INT);
        EXPECT_FALSE(read.FromString(text)) << text;
        EXPECT_TRUE(read == CPulseValueFullType()) << text;
    }
}

TEST(PulseValueTypes, EachEntityOfAListIsTranslated) {
    struct : IPulseInstanceSaveAPI, IPulseInstanceLoadAPI {
        void TransferEntityHandle(KeyValues3& stored, const KeyValues3& handle) override {
            stored.SetString("door" + std::to_string(handle.GetInt()));
        }
        void TransferEntityHandle(KeyValues3& handle, const KeyValues3& stored, const char*) override {
            // Skips the four letters of door to reach the number.
            handle.SetInt(100 + K_atoi(stored.GetString() + 4));
        }
        double ConvertTime(double time) override { return time; }
    } game;
    // A list that was null is saved as an empty list and stays one when loaded.
    for (const auto& [isList, value, stored, loaded] : {std::tuple(false, "7", "\"door7\"", "107"),
                                                        {true, "[ 7, 8 ]", "[ \"door7\", \"door8\" ]", "[ 107, 108 ]"},
                                                        {true, "null", "[ ]", "[ ]"}}) {
        const CPulseValueFullType type(PulseValueType_t::PVAL_EHANDLE, "door", isList);
        KeyValues3 saved, back;
        type.SaveValueToKV3(FromText(value), saved, &game);
        EXPECT_TRUE(saved.IsEqual(FromText(stored))) << ToText(saved);
        type.LoadValueFromKV3(back, saved, &game);
        EXPECT_TRUE(back.IsEqual(FromText(loaded))) << ToText(back);
    }
}

TEST(PulseValueTypes, IntsStayInts) {
    const CPulseValueFullType type(PulseValueType_t::PVAL_INT);
    KeyValues3 value = type.MakeValue(), text, number, table(KV3BasicType::Table);
    text.SetString("42");
    number.SetDouble(-2.7);
    EXPECT_EQ(value.GetType(), KV3BasicType::Int);
    // All three are loaded into the same value, so each must replace the last: text is parsed to
    // 42, -2.7 is cut toward zero to -2, and a table, which holds no number, gives 0.
    for (const auto& [stored, expected] : {std::pair(&text, 42), {&number, -2}, {&table, 0}}) {
        type.LoadValueFromKV3(value, *stored);
        EXPECT_EQ(value.GetType(), KV3BasicType::Int);
        EXPECT_EQ(value.GetInt(), expected);
    }
}
