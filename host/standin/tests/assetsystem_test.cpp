/*
 * Checks which files the asset system lists and under what names, what it takes for a reference,
 * and how it learns of changes on disk. The tests open a TestWorkspace over kFiles and then work
 * through g_pAssetSystem and g_pFullFileSystem. Names and Listener turn answers and change reports
 * into plain strings, so the order of the results is compared too. A new entry in kFiles can
 * therefore alter the expected text of several tests.
 */
#include "iface/assetsystem.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"
#include "standin/assettypes.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

// The plaster is in two mods, and the village one must win. Names in its // remarks must not count
// as references. The door is binary data: its literal is split so that the C isn't read as part of
// \x01, and its length is given because the text begins with a null: 2 + 30 + 1 = 33 bytes.
const std::initializer_list<TestWorkspace::File> kFiles = {
    {"content/village/materials/Plaster.kmat",
     "// was materials/old.kmat\nLayer0 { TextureColor \"materials/plaster_color.tga\" // and models/house.kmdl\n}"},
    {"content/village/materials/plaster_color.tga", "image"},
    {"content/village/models/house.kmdl",
     "m = [ resource:\"materials/plaster.kmat\", resource_name:\"models/door.kmdl\", \"missing/later.kmat\" ]"},
    {"content/village/models/door.kmdl",
     std::string("\0\x01"
                 "C:\\Work\\Materials\\PLASTER.KMAT\0",
                 33)},
    {"content/village/maps/square.kmap", "models/house.kmdl models/house.kmdl maps/square.kmap"},
    {"content/core/materials/plaster.kmat", "hidden by the other mod"},
    {"game/core/materials/old.kmat_c", "compiled only"},
    {"content/village/asset_tags.txt", "\"wall\" { \"materials/plaster.kmat\" \"\" }"},
};

using Query = void (IAsset::*)(CUtlVector<IAsset*>*, bool) const;
// The query is a member pointer, so one helper serves both references and referencers. The asset
// must be known, as the result of FindAsset is used unchecked.
std::string Names(const char* asset, Query query, bool recursive = false) {
    CUtlVector<IAsset*> found;
    (g_pAssetSystem->FindAsset(asset)->*query)(&found, recursive);
    std::string names;
    for (IAsset* each : found) names += std::string(each->GetName()) + ' ';
    return names;
}

// Writes down each change as the asset's name and the number of its kind. In these tests 1 comes
// when a file appears or another takes its place, and 2 when the asset is gone.
struct Listener : IAssetFileListener {
    void OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) override {
        for (const AssetFileChange_t& change : changes)
            text += std::string(change.asset->GetName()) + ' ' + std::to_string(change.kind) + ' ';
    }
    std::string text;
};

TEST(AssetSystem, KnowsEveryFileOfTheMods) {
    TestWorkspace workspace(kFiles);
    // The lookup accepts backslashes and capitals. GetName gives the lower-case name unless it is
    // passed false.
    const IAsset* plaster = g_pAssetSystem->FindAsset("MATERIALS\\plaster.kmat");
    ASSERT_TRUE(plaster);
    EXPECT_STREQ(plaster->GetName(), "materials/plaster.kmat");
    EXPECT_STREQ(plaster->GetName(false), "materials/Plaster.kmat");
    EXPECT_STREQ(plaster->GetDisplayName(), "Plaster.kmat");
    EXPECT_STREQ(plaster->GetFilePath(true), "c:/content/village/materials/Plaster.kmat");
    EXPECT_STREQ(plaster->GetFilePath(false), "") << "it isn't compiled yet";
    EXPECT_STREQ(plaster->GetHierarchyPath(true), "village/materials");
    EXPECT_STREQ(plaster->GetHierarchyPath(false), "materials");
    int mod = -1;
    EXPECT_TRUE(plaster->GetModIndex(&mod));
    EXPECT_STREQ(g_pAssetSystem->GetModName(mod), "village");
    EXPECT_EQ(plaster->GetAssetType(), g_pAssetSystem->GetAssetTypeForExtension("KMAT"));
    EXPECT_EQ(plaster->GetAssetType()->resourceType, 0x74616d6bu); // "kmat"
    EXPECT_TRUE(plaster->HasTag(g_pAssetSystem->FindTag("wall")));

    const IAsset* old = g_pAssetSystem->FindAsset("materials/old.kmat");
    ASSERT_TRUE(old);
    EXPECT_STREQ(old->GetFilePath(true), "");
    EXPECT_STREQ(old->GetFilePath(false), "c:/game/core/materials/old.kmat_c");
    EXPECT_FALSE(g_pAssetSystem->FindAsset("materials/new.kmat"));

    CUtlVector<IAsset*> all, withSource;
    g_pAssetSystem->GetAllAssets(&all);
    g_pAssetSystem->GetAllAssets(&withSource, false);
    // Of the eight files, the two plaster.kmat make one asset, which leaves seven. Without
    // old.kmat, which has just a compiled file, there are six.
    EXPECT_EQ(all.Count(), 7);
    EXPECT_EQ(withSource.Count(), 6);
}

TEST(AssetSystem, FindsReferencesInAnyKindOfFile) {
    TestWorkspace workspace(kFiles);
    EXPECT_EQ(Names("materials/plaster.kmat", &IAsset::GetReferences), "");
    EXPECT_EQ(Names("materials/plaster.kmat", &IAsset::GetExtraReferences), "materials/plaster_color.tga ");
    EXPECT_EQ(Names("models/house.kmdl", &IAsset::GetReferences), "materials/plaster.kmat ");
    EXPECT_EQ(Names("models/house.kmdl", &IAsset::GetWeakReferences), "models/door.kmdl ");
    EXPECT_EQ(Names("models/door.kmdl", &IAsset::GetReferences), "materials/plaster.kmat ") << "in binary data too";
    // The map names the house twice and itself once, yet the house comes once and the map not at
    // all. The recursion goes on from the house to the plaster but leaves out the door, which is a
    // weak reference.
    EXPECT_EQ(Names("maps/square.kmap", &IAsset::GetReferences, true), "models/house.kmdl materials/plaster.kmat ");
    EXPECT_EQ(Names("materials/plaster.kmat", &IAsset::GetReferencersA), "models/door.kmdl models/house.kmdl ");
    // Goes up from the image to the plaster, whose reference is an extra one, then to the models
    // that use the plaster and to the map.
    EXPECT_EQ(Names("materials/plaster_color.tga", &IAsset::GetReferencersB, true),
              "materials/plaster.kmat models/door.kmdl models/house.kmdl maps/square.kmap ");
    EXPECT_EQ(Names("models/door.kmdl", &IAsset::GetWeakReferencers), "models/house.kmdl ");
}

TEST(AssetSystem, ListsWhatOtherProgramsHaveLeft) {
    TestWorkspace workspace(kFiles);
    Listener listener;
    g_pAssetSystem->AddAssetFileListener(&listener);
    EXPECT_TRUE(g_pAssetSystem->FindAsset("models/door.kmdl"));
    const char *from = "c:/content/village/models/door.kmdl", *to = "c:/content/village/models/gate.kmdl";
    ASSERT_TRUE(g_pFullFileSystem->CopyFile(from, nullptr, to, true));
    ASSERT_TRUE(g_pFullFileSystem->RemoveFile(from));
    // Nobody calls NotifyPathChanged here, so GetAllAssets has to notice the move itself. The
    // second pass must give the same list without reporting the changes again.
    for (int i = 0; i < 2; ++i) {
        CUtlVector<IAsset*> assets;
        g_pAssetSystem->GetAllAssets(&assets, false);
        const auto isListed = [&](TextView name) {
            return std::ranges::any_of(assets, [&](const IAsset* asset) { return name == asset->GetName(); });
        };
        EXPECT_TRUE(isListed("models/gate.kmdl"));
        EXPECT_FALSE(isListed("models/door.kmdl"));
    }
    EXPECT_EQ(listener.text, "models/gate.kmdl 1 models/door.kmdl 2 ");
    // The listener is destroyed before the workspace, so it has to be taken off first.
    g_pAssetSystem->RemoveAssetFileListener(&listener);
}

TEST(AssetSystem, LearnsOfMovedFilesWhenItIsTold) {
    TestWorkspace workspace(kFiles);
    Listener listener;
    g_pAssetSystem->AddAssetFileListener(&listener);
    EXPECT_EQ(Names("materials/plaster.kmat", &IAsset::GetReferencersA), "models/door.kmdl models/house.kmdl ");

    const char *from = "c:/content/village/materials/Plaster.kmat", *to = "c:/content/village/missing/later.kmat";
    ASSERT_TRUE(g_pFullFileSystem->CopyFile(from, nullptr, to, true));
    ASSERT_TRUE(g_pFullFileSystem->RemoveFile(from));
    // Unlike GetAllAssets, FindAsset goes on answering from what was known until a path is
    // notified.
    EXPECT_TRUE(g_pAssetSystem->FindAsset("materials/plaster.kmat"));
    EXPECT_FALSE(g_pAssetSystem->FindAsset("missing/later.kmat"));

    g_pAssetSystem->NotifyPathChanged(to);
    EXPECT_EQ(Names("missing/later.kmat", &IAsset::GetReferencersA), "models/house.kmdl ") << "it was named before";
    g_pAssetSystem->NotifyPathChanged(from);
    EXPECT_STREQ(g_pAssetSystem->FindAsset("materials/plaster.kmat")->GetFilePath(true),
                 "c:/content/core/materials/plaster.kmat")
        << "the other mod's file shows now";
    EXPECT_EQ(Names("materials/plaster.kmat", &IAsset::GetReferencersA), "models/door.kmdl models/house.kmdl ");

    g_pFullFileSystem->RemoveFile("c:/content/village/models/door.kmdl");
    g_pFullFileSystem->RemoveFile("c:/content/village/models/house.kmdl");
    g_pFullFileSystem->RemoveFile("c:/content/village/models");
    // One notification for the folder covers both models that were in it, even with backslashes
    // and one at the end.
    g_pAssetSystem->NotifyPathChanged("c:\\content\\village\\models\\");
    EXPECT_FALSE(g_pAssetSystem->FindAsset("models/house.kmdl"));
    EXPECT_EQ(listener.text, "missing/later.kmat 1 materials/plaster.kmat 1 models/door.kmdl 2 models/house.kmdl 2 ");
    g_pAssetSystem->RemoveAssetFileListener(&listener);
}

} // namespace
