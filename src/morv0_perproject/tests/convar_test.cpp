/*
 * Registers a small table of console variables and checks their values, flags and slots, then
 * tests the conversion, clamping and comparison of values by type. The variables are global and
 * shared by the tests, so each test that registers them has to unregister them before it ends.
 */
#include "morv0_perproject/convar.h"

#include "iface/globals.h"
#include "mathlib/color.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

// The rows differ in what they leave out: help text, flags or, in the last one, even the default.
// Only test_level has a value for each slot.
#define TEST_CONVARS(ROW)                                                                                              \
    ROW(bool, test_enabled, true, "Whether it is enabled")                                                             \
    ROW(float, test_speed, 2.5f)                                                                                       \
    ROW(const char*, test_name, "gate", nullptr, 0x2000)                                                               \
    ROW(Vector, test_offset, Vector(1, 2, 3), nullptr, 0x2)                                                            \
    ROW(int32_t, test_level, 7, nullptr, CONVAR_PER_SLOT)                                                              \
    ROW(bool, test_of_host)
CONVARS(TEST_CONVARS)
CONVAR_TABLE(g_TestConVars, TEST_CONVARS)

namespace {

TEST(ConVars, HaveTheirDefaultsOnceTheHostKnowsThem) {
    TestWorkspace workspace({});
    // Reading before registration is allowed and gives false or an empty text, not the default
    // from the table.
    EXPECT_FALSE(test_enabled.Get());
    EXPECT_STREQ(test_name.Get(), "");
    EXPECT_STREQ(test_name.m_pData->name, "<undefined>");

    for (int round = 0; round < 2; ++round) { // a module may be started again
        RegisterConVars(*g_pCVar, g_TestConVars, 0);
        EXPECT_TRUE(test_enabled.Get());
        EXPECT_EQ(test_speed.Get(), 2.5f);
        EXPECT_STREQ(test_name.Get(), "gate");
        EXPECT_EQ(test_offset.Get(), Vector(1, 2, 3));
        EXPECT_FALSE(test_of_host.Get());

        // Unregistering takes the values back to the state before registration: the speed reads 0
        // and no longer 2.5. The second round shows that the same table can then be registered
        // again.
        UnregisterConVars(g_pCVar, g_TestConVars);
        EXPECT_FALSE(test_enabled.IsRegistered());
        EXPECT_EQ(test_speed.Get(), 0);
    }
}

TEST(ConVars, AreHiddenFromPlayersUnlessTheyNameTheirAudience) {
    TestWorkspace workspace({});
    RegisterConVars(*g_pCVar, g_TestConVars, 0);
    // This row gave 0x2000 and gets 0x100000002 added. The next one gave 0x2 itself and stays as
    // it is. The last one gave neither flags nor a default, and has 0x400 on top of the added
    // bits.
    EXPECT_EQ(test_name.m_pData->flags, 0x100002002u);
    EXPECT_EQ(test_offset.m_pData->flags, 0x2u);
    EXPECT_EQ(test_of_host.m_pData->flags, 0x100000402u);
    UnregisterConVars(g_pCVar, g_TestConVars);
}

TEST(ConVars, HaveAValueForEachSlot) {
    TestWorkspace workspace({});
    RegisterConVars(*g_pCVar, g_TestConVars, 0);
    // The values of the slots lie side by side, so slot 1 is one int after slot 0.
    auto* first = static_cast<const int*>(test_level.GetValuePointer());
    EXPECT_EQ(test_level.GetValuePointer(1), first + 1);
    // The slot count is the first index past the end. An index of -1 works for a variable without
    // slots, while -2 is refused here and slot 1 is refused for the variable without slots.
    EXPECT_EQ(test_level.GetValuePointer(g_pCVar->GetSlotCount()), nullptr);
    EXPECT_EQ(test_level.GetValuePointer(-2), nullptr);
    EXPECT_EQ(*static_cast<const float*>(test_speed.GetValuePointer(-1)), 2.5f);
    EXPECT_EQ(test_speed.GetValuePointer(1), nullptr);
    UnregisterConVars(g_pCVar, g_TestConVars);
}

TEST(ConVars, ARefusedNameEndsTheProgram) {
    TestWorkspace workspace({});
    // This registration has to succeed, so that the names are taken when the second one runs. The
    // second one runs in a child process and stops at the first row, test_enabled. This process
    // still holds its registration and must undo it.
    RegisterConVars(*g_pCVar, g_TestConVars, 0);
    EXPECT_EXIT(RegisterConVars(*g_pCVar, g_TestConVars, 0), testing::ExitedWithCode(1), "convar \"test_enabled\"");
    UnregisterConVars(g_pCVar, g_TestConVars);
}

TEST(ConVarTypes, ReadAndWriteTexts) {
    const struct {
        EConVarType type;
        // The two texts differ where reading is more lenient than writing: TRUE becomes lower
        // case, floats get six decimals, and a fourth colour component of 255 is left out while a
        // 4 is kept. The 64-bit case has a number that doesn't fit into 32 bits.
        const char *text, *written;
    } cases[] = {
        {EConVarType_Bool, "TRUE", "true"},
        {EConVarType_UInt16, "65535", "65535"},
        {EConVarType_Int64, "-9000000000", "-9000000000"},
        {EConVarType_Float32, "1.5", "1.500000"},
        {EConVarType_Color, "1 2 3 255", "1 2 3"},
        {EConVarType_Color, "1 2 3 4", "1 2 3 4"},
        {EConVarType_Vector2, "0.25 -1", "0.250000 -1.000000"},
    };
    for (const auto& c : cases) {
        // The functions take the value by address and its type as an argument, so raw bytes with
        // enough alignment do for all the cases.
        alignas(8) char value[16];
        EXPECT_TRUE(ConVarValueFromText(c.type, value, c.text));
        EXPECT_EQ(ConVarValueToText(c.type, value), c.written);
    }
    for (int i = 0; i < EConVarType_Count; ++i) {
        const auto type = EConVarType(i);
        // A string value is an object, like the CUtlString in the last test, and raw bytes don't
        // hold a constructed one.
        if (type == EConVarType_String) continue;
        alignas(8) char value[16];
        EXPECT_TRUE(ConVarValueFromText(type, value, GetConVarTypeInfo(type).defaultText)) << i;
    }
    // A text that isn't a number is refused.
    float value;
    EXPECT_FALSE(ConVarValueFromText(EConVarType_Float32, &value, "fast"));
}

TEST(ConVarTypes, ClampEachComponent) {
    // Each component has its own limits: -5 rises to 0, 5 falls to 2, and 1 is within them and
    // stays.
    Vector value{-5, 5, 1};
    const Vector low{0, 0, 0}, high{2, 2, 2};
    ClampConVarValue(EConVarType_Vector3, &value, &low, &high);
    EXPECT_EQ(value, Vector(0, 2, 1));
    // Strings that differ only in upper and lower case count as equal.
    CUtlString gate = "Gate", other = "gATE";
    EXPECT_TRUE(ConVarValuesAreEqual(EConVarType_String, &gate, &other));
}

} // namespace
