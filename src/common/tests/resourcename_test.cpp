/*
 * Checks how resource names are normalized, derived from file names and resolved to files, and how
 * CResourceName holds a name with its id and type. A type is the extension packed into an integer.
 * A name that can't be used comes back empty or not at all, and the tests read the warnings about
 * it through LogCapture.
 */
#include "common/resourcename.h"

#include "logcapture.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

constexpr uint64_t kMaterial = ResourceType("kmat");

TEST(ResourceName, TypesAreExtensions) {
    // The first letter lies in the lowest byte: k is 0x6b, m 0x6d, a 0x61 and t 0x74.
    EXPECT_EQ(kMaterial, 0x74616d6b);
    EXPECT_EQ(ResourceTypeText(kMaterial), "kmat");
    EXPECT_EQ(GetResourceTypeFromExtension("a.kmat"), kMaterial);
    // Case and the "_c" of compiled files don't count, nor does a dot in a folder's name.
    EXPECT_EQ(GetResourceTypeFromExtension("a.b/c.KMAT_c"), kMaterial);
    // Eight characters fill the 64 bits, so an extension of nine has no type.
    for (const char* name : {"a.ninechars", "a", ""}) EXPECT_EQ(GetResourceTypeFromExtension(name), 0) << name;
}

TEST(ResourceName, IsNormalizedOrRefusedWithAWarning) {
    // "refused" stands for an empty optional. The empty name is no such case: it is accepted and
    // stays empty.
    const struct {
        const char *name, *fixed, *fixedForMaterial, *warning;
    } cases[] = {
        {"Materials\\Dev//A.KMAT", "materials/dev/a.kmat", "materials/dev/a.kmat", ""},
        {"materials/x/../a.kmat", "materials/a.kmat", "materials/a.kmat", ""},
        {"", "", "", ""},
        {"materials/a", "refused", "materials/a.kmat", "missing extension"},
        {"materials/a.ktex", "materials/a.ktex", "refused", "incorrect extension \"ktex\""},
        {"/materials/a.kmat", "refused", "refused", "Illegal full path"},
        {"c:/materials/a.kmat", "refused", "refused", "Illegal full path"},
    };
    for (const auto& [name, fixed, fixedForMaterial, warning] : cases) {
        // One capture covers both calls, so a warning may come from either: "materials/a" is
        // refused only where no type supplies the extension.
        LogCapture log;
        EXPECT_EQ(FixupResourceName(name).value_or("refused"), fixed) << name;
        EXPECT_EQ(FixupResourceNameForType(kMaterial, name).value_or("refused"), fixedForMaterial) << name;
        // Needed beside the search below, because an empty warning is found in any text.
        EXPECT_EQ(log.text.empty(), *warning == 0) << log.text;
        EXPECT_NE(log.text.find(warning), std::string::npos) << log.text;
    }
}

TEST(ResourceName, ComesFromFileNames) {
    TestWorkspace workspace{{"content/core/materials/a.kmat", ""}, {"game/core/materials/a.kmat_c", ""}};
    const struct {
        const char *file, *name;
        bool warns;
    } cases[] = {
        {"c:/game/core/materials/A.kmat_c", "materials/a.kmat", false},
        {"c:/content/core/materials\\a.kmat", "materials/a.kmat", false},
        {"Materials\\a.kmat", "materials/a.kmat", false},
        {"z:/tmp/B.kmat_c", "b.kmat", true},
        {"z:/tmp/B.kmat", "b.kmat", true},
        {"c:/content/core/materials/a", "", true},
        {"*generated", "", false},
    };
    // A file outside the content and game folders keeps only its own name, as "z:/tmp/B.kmat_c"
    // gives "b.kmat", with a warning.
    for (const auto& [file, name, warns] : cases) {
        LogCapture log;
        EXPECT_EQ(GenerateResourceNameFromFileName(file, true), name);
        // The call with true must be silent, so this check has to come before the second call,
        // which may warn into the same log.
        EXPECT_EQ(log.text, "");
        EXPECT_EQ(GenerateResourceNameFromFileName(file), name);
        EXPECT_EQ(log.text.empty(), !warns) << log.text;
    }
    EXPECT_EQ(GenerateResourceNameFromFileNameAndType("materials/a.tga", kMaterial), "materials/a.kmat");

    // The compiled file is looked up under game with "_c" added, the source under content. A file
    // that doesn't exist gives no path.
    EXPECT_EQ(ResolveResourceFile("materials/a.kmat", ResourceFile::Compiled), "c:/game/core/materials/a.kmat_c");
    EXPECT_EQ(ResolveResourceFile("materials/a.kmat", ResourceFile::Source), "c:/content/core/materials/a.kmat");
    EXPECT_FALSE(ResolveResourceFile("materials/b.kmat", ResourceFile::Source));
}

TEST(ResourceName, ValueHoldsIdAndType) {
    CResourceName name, same;
    EXPECT_TRUE(name.Set("Materials/A.kmat"));
    EXPECT_TRUE(same.SetForcingType("materials\\a.tga", kMaterial));
    // Slashes, case and the replaced extension differ in the input, yet both names are equal once
    // normalized.
    EXPECT_EQ(name, same);
    EXPECT_STREQ(same.Get(), "materials/a.kmat");
    EXPECT_TRUE(same.HasResourceType(kMaterial));
    EXPECT_EQ(name.GetId(), 0xeb42c1af19767722); // files hold it

    LogCapture log;
    // A failed call empties the name instead of keeping the former one.
    EXPECT_FALSE(name.SetWithExtension("materials/a.ktex", kMaterial));
    EXPECT_TRUE(name.IsEmpty());
    // The combined bits are 0 only if both the id and the type are 0.
    EXPECT_EQ(name.GetId() | name.GetResourceType(), 0);
    // Forcing a type on an empty name succeeds, and the result equals the name emptied above.
    EXPECT_TRUE(same.SetForcingType("", kMaterial));
    EXPECT_EQ(name, same);
}
