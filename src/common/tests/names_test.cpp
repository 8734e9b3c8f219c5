/*
 * Checks the making of unique names, sorting without regard to case, splitting at a separator, and
 * the text forms of number lists. MakeUniqueName learns through a callback whether a name is
 * taken, so the caller decides how names compare.
 */
#include "common/names.h"

#include "common/numberlist.h"

#include <gtest/gtest.h>
#include <unordered_set>

TEST(Names, AreMadeUnique) {
    // The limit counts the terminating zero: 8 leaves seven bytes, "Longes1". Leading zeros keep
    // their width, and of a very long number only the last digits count up, so the first two nines
    // stay as they are.
    const struct {
        const char* base;
        std::vector<CUtlString> taken;
        const char* name;
        int maxLength = 0;
    } cases[] = {
        {"Box", {}, "Box"},
        {"Box", {"Ball"}, "Box"},
        {"Box", {"box"}, "Box1"},
        {"Box", {"Box", "BOX1"}, "Box2"},
        {"Box7", {"Box7", "Box8"}, "Box9"},
        {"Box007", {"Box007"}, "Box008"},
        {"Box00", {"Box00"}, "Box001"},
        {"0", {"0"}, "1"},
        {"7", {"7"}, "8"},
        {"Box99999999999999999999", {"Box99999999999999999999"}, "Box991000000000000000000"},
        {"Longest", {"Longest"}, "Longes1", 8},
        {"Tür", {"Tür"}, "T1", 4}, // a letter of two bytes isn't cut in half
    };
    for (const auto& test : cases) {
        const auto isTaken = [&](const std::string& name) {
            return std::ranges::any_of(test.taken,
                                       [&](const CUtlString& other) { return !K_stricmp_fast(other, name); });
        };
        EXPECT_EQ(MakeUniqueName(test.base, isTaken, test.maxLength), test.name);
    }
    std::unordered_set<std::string> taken;
    // The first name has no number, so 5000 names end at Bone4999 only without gaps.
    for (int i = 0; i < 5000; ++i)
        taken.insert(MakeUniqueName("Bone", [&](auto& name) { return taken.contains(name); }));
    EXPECT_TRUE(taken.contains("Bone4999")) << "no number is left out";
}

TEST(Names, SortAndSplit) {
    std::vector<CUtlString> names = {"", "b", "C", "A"};
    std::ranges::sort(names, CaseInsensitiveStringLess);
    // The empty string goes last, unlike in plain string order.
    EXPECT_EQ(names, (std::vector<CUtlString>{"A", "b", "C", ""}));

    EXPECT_EQ(SplitAtSeparator("a=b=c", '='), (std::pair<std::string, std::string>("a", "b=c")));
    EXPECT_FALSE(SplitAtSeparator("abc", '='));
}

TEST(NumberList, ReadsAndWritesText) {
    EXPECT_EQ(FormatIntList(std::vector<int32_t>{3, -1, 12}), "3 -1 12");
    // An unreadable word becomes 0 here, while ParseFloatList leaves the old value in its place.
    EXPECT_EQ(ParseIntList("3 -1 x 12"), (std::vector<int32_t>{3, -1, 0, 12}));
    float values[] = {7, 8, 9, 10};
    ParseFloatList("1 x 3.5", values);
    EXPECT_EQ(std::vector<float>(values, values + 4), (std::vector<float>{1, 8, 3.5f, 10}));
}
