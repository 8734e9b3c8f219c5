/*
 * Tests that values turn into text and back, type by type. ExpectTexts makes a new value for each
 * case, reads the text into it and then writes it out, so `written` is checked even where reading
 * fails.
 */
#include "schemalib/valuetext.h"

#include "mathlib/color.h"
#include "mathlib/decl_types.h"
#include "sample_classes.h"
#include "schemalib/values.h"

#include <clocale>
#include <gtest/gtest.h>

namespace {

struct Case {
    const TypeInfo& type;
    const char *text, *written;
    bool ok;
};

void ExpectTexts(std::initializer_list<Case> cases) {
    for (const Case& c : cases) {
        std::shared_ptr<void> value = MakeValue(c.type);
        EXPECT_EQ(ValueFromText(c.type, value.get(), c.text), c.ok) << c.text;
        EXPECT_EQ(ValueToText(c.type, value.get()), c.written) << c.text;
    }
}

TEST(ValueText, ReadsBackWhatItWrites) {
    // Color shows two rules at once: 300 is limited to 255, and the missing fourth number becomes
    // 255.
    ExpectTexts({{TypeOf<bool>::type, "true", "1", true},
                 {TypeOf<uint8_t>::type, "200", "200", true},
                 {TypeOf<int64_t>::type, "-5000000000", "-5000000000", true},
                 {TypeOf<CUtlString>::type, " a b ", " a b ", true},
                 {TypeOf<Vector2D>::type, "1.5 -2", "1.5 -2", true},
                 {TypeOf<Color>::type, "1 2 300", "1 2 255 255", true},
                 {TypeOf<PieceShape_t>::type, "Mesh", "Mesh", true},
                 {TypeOf<PieceShape_t>::type, "1", "Ball", true},
                 // What isn't there is 0.
                 {TypeOf<int32_t>::type, "many", "0", false},
                 {TypeOf<Vector2D>::type, "3", "3 0", false},
                 {TypeOf<PieceShape_t>::type, "ball", "Box", false}});
}

TEST(ValueText, HasAPointUnderEveryLocale) {
    ASSERT_TRUE(setlocale(LC_ALL, "de_DE.UTF-8")) << "./dev installs it";
    char printed[8];
    snprintf(printed, sizeof printed, "%.1f", 1.5);
    // Proves that the locale is really in force and printf writes a comma; otherwise the cases
    // below would show nothing.
    EXPECT_STREQ(printed, "1,5");
    ExpectTexts({{TypeOf<float>::type, "1.5", "1.5", true}, {TypeOf<Vector2D>::type, "0.25 1e-3", "0.25 0.001", true}});
    // The locale belongs to the whole process, so it is put back for the tests that run
    // afterwards.
    setlocale(LC_ALL, "C");
}

} // namespace
