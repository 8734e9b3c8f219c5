/*
 * Checks that the cache gives back what it has loaded until a file changes, under different
 * spellings of a name, and that it remembers a failed load in the same way.
 */
#include "toolrender/texturecache.h"

#include "iface/globals.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

TEST(ToolTextureCache, LoadsTexturesOnceUntilTheirFilesChange) {
    TestWorkspace workspace{{"content/village/materials/sign.ktex", "old"},
                            {"content/village/materials/lamp.ktex", "lamp"}};
    CToolTextureCache cache;
    const auto read = [&](const char* name) {
        const CResourceHandle texture = cache.GetTexture(name);
        return texture ? *static_cast<const std::string*>(texture.Get()->data) : "none";
    };
    const auto change = [&](const char* name, const char* content) {
        workspace.Write(std::string("content/village/") + name, content);
        g_pAssetSystem->NotifyPathChanged((std::string("c:/content/village/") + name).c_str());
    };
    EXPECT_EQ(read("materials/sign.ktex"), "old");
    EXPECT_EQ(read("materials/new.ktex"), "none");
    const ResourceBinding_t* lamp = cache.GetTexture("materials/lamp.ktex").Get();
    // The handle returned by GetTexture is gone by now, so the one reference left is the cache's
    // own.
    EXPECT_EQ(lamp->referenceCount, 1);

    change("materials/sign.ktex", "changed");
    change("materials/new.ktex", "new");
    // Other case and a backslash must lead to the same entry.
    EXPECT_EQ(read("Materials\\Sign.ktex"), "changed");
    EXPECT_EQ(read("materials/new.ktex"), "new");
    // A change to other files leaves this entry alone, down to the same binding.
    EXPECT_EQ(cache.GetTexture("materials/lamp.ktex").Get(), lamp);
}
