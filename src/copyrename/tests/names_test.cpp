/*
 * Checks the rules for file names on which finding and rewriting references rests: one spelling
 * per name, one key per asset, numbered slices, names inside raw bytes, and kinds by extension.
 * Expected answers stand beside the inputs. Only the comparison of assets sets up a workspace,
 * because there the existing folders matter.
 */
#include "copyrename/names.h"

#include "copyrename/filekinds.h"
#include "standin/testworkspace.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace {

TEST(Names, HaveOneForm) {
    // A folder cancels against the dots after it, so "a"/../b.tga becomes b.tga. In ../up.tga
    // nothing stands before the dots, so they stay. Null counts as an empty name.
    static constexpr const char* kCases[][2] = {{"Models/Props/Box.KMDL", "models/props/box.kmdl"},
                                                {"\\models\\\\props\\.\\box.kmdl", "models/props/box.kmdl"},
                                                {"\"a\"/../b.tga", "b.tga"},
                                                {"../up.tga", "../up.tga"},
                                                {"//props\\box.kmdl", "props/box.kmdl"},
                                                {"\"/props/box.kmdl\"", "props/box.kmdl"},
                                                {nullptr, ""}};
    for (const auto& [name, normal] : kCases) EXPECT_EQ(NormalizeFileName(name), normal);
}

TEST(Names, MeanTheSameAssetBelowEveryMod) {
    const TestWorkspace workspace{{"content/village/maps/game/square.kmap", ""}};
    static constexpr struct {
        const char *a, *b;
        bool same;
    } kCases[] = {
        {"Materials/A.kmat", "materials\\a.kmat", true},
        {"c:/content/village/materials/a.kmat", "C:\\content\\core\\Materials\\a.kmat", true},
        {"c:/content/village/materials/a.kmat", "d:/project/content/town_addons/inn/materials/a.kmat", true},
        {"c:/content/village/materials/a.kmat", "materials/a.kmat", false},
        // Folders that are called "game" are no game folders when the workspace knows better.
        {"c:/content/village/maps/game/x/a.kmat", "c:/content/village/props/game/x/a.kmat", false},
        {"maps/game/x/a.kmat", "props/game/x/a.kmat", false},
    };
    // Both ways of comparing have to agree on each row: RenameIndex finds an entry by its key, and
    // CReferenceVisitor then compares names with IsSameAssetName.
    for (const auto& [a, b, same] : kCases) {
        EXPECT_EQ(IsSameAssetName(a, b), same) << a << " " << b;
        EXPECT_EQ(GetAssetNameKey(a) == GetAssetNameKey(b), same) << a << " " << b;
    }
}

TEST(Names, OfTheFirstSliceGiveTheOthers) {
    EXPECT_EQ(ParseFirstSliceName("tex/smoke_z000.tga")->Format(5, "tga"), "tex/smoke_z005.tga");
    // The zeros give a least width: three of them turn 5 into 005, while 123 outgrows two and is
    // written in full.
    EXPECT_EQ(ParseFirstSliceName("tex/smoke_z00.tga")->Format(123, "png"), "tex/smoke_z123.png");
    for (const char* other : {"smoke_z.tga", "smoke_z001.tga", "smoke000.tga", "000.tga", "smoke.tga", ""})
        EXPECT_FALSE(ParseFirstSliceName(other)) << other;
}

TEST(Names, AreFoundInWhatCantBeRead) {
    // The literal is split before f.v2.dmx because a hex escape takes all hex digits that follow,
    // so the f would become part of it.
    const std::string data = "<<<<<<< a = resource:\"models/Große Tür.kmdl\" 1.5 uses b.kmat, c.kmat and d.png.\n"
                             "c:/content/village/e.kmat_c\x01\x02"
                             "f.v2.dmx";
    const std::vector<std::string> files = {
        "models/Große Tür.kmdl", "b.kmat", "c.kmat", "d.png", "/content/village/e.kmat", "f.v2.dmx"};
    std::vector<std::string> found;
    // The answer tells the search whether a candidate is a file, which the text alone can't show
    // since names may hold spaces.
    FindFileNames(data, [&](std::string_view name) {
        const bool isFile = std::ranges::find(files, name) != files.end();
        if (isFile) found.emplace_back(name);
        return isFile;
    });
    EXPECT_EQ(found, files);
}

TEST(FileKinds, AreFoundByTheWholeExtension) {
    static constexpr struct {
        const char *file, *kind;
        bool isHandled;
    } kCases[] = {{"a.KMAT", "KMAT", true},
                  {"a.kmat2", "Other", false},
                  {"a.b.jpeg", "Image", true},
                  {"a.dds", "Other", false},
                  {"a.lua", "Other", true},
                  {"kmat", "Other", false},
                  {"", "Other", false}};
    // Kind and handling are separate answers: a.lua has no kind of its own and is still handled.
    // An empty name needs a kind too, since the result is used without a null check.
    for (const auto& [file, kind, isHandled] : kCases) {
        EXPECT_STREQ(FindFileKind(file)->name, kind) << file;
        EXPECT_EQ(IsHandledExtension(GetFileExtension(file)), isHandled) << file;
    }
}

} // namespace
