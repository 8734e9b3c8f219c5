/*
 * Writes the sample workspace into a temporary folder, opens the host on it and checks through the
 * global interfaces that its assets compile and load. The fixture gives each of its tests a fresh
 * folder and host, so compiled files don't carry over. The last test works without a host and
 * checks that a folder in use is left alone.
 */
#include "content/content.h"

#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/resourcecompiler.h"
#include "iface/resourcesystem.h"
#include "morv0/kv3text.h"
#include "standin/host.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

namespace {

std::string MakeFolder() {
    std::string folder = testing::TempDir() + "content-XXXXXX";
    // mkdtemp replaces the six X in place and returns the same buffer, which is copied into the
    // result before `folder` goes away.
    return mkdtemp(folder.data());
}

class SampleWorkspace : public testing::Test {
protected:
    SampleWorkspace() {
        EXPECT_EQ(WriteSampleWorkspace(m_Folder), "");
        CUtlString error;
        m_pHost = StandInHost::Open(m_Folder, {.readOnlyMods = false}, &error);
        EXPECT_TRUE(m_pHost) << error;
        m_pHost->FillGlobals();
    }
    ~SampleWorkspace() override {
        // The host goes first, while its files still exist; left to the member's own destructor,
        // it would outlive the folder.
        m_pHost.reset();
        std::filesystem::remove_all(m_Folder);
    }

    // Set before the constructor's body runs, which already writes into it.
    const std::string m_Folder = MakeFolder();
    std::unique_ptr<StandInHost> m_pHost;
};

} // namespace

// The compiler reads each source and looks for everything that it refers to.
TEST_F(SampleWorkspace, EveryAssetCompiles) {
    CUtlVector<IAsset*> assets;
    g_pAssetSystem->GetAllAssets(&assets);
    int compiled = 0;
    for (const IAsset* asset : assets) {
        // Assets without compile information are passed over and don't count below.
        if (!asset->GetCompileInfo()) continue;
        EXPECT_TRUE(g_pResourceCompilerSystem->CompileFile(asset->GetFilePath(true), {})) << asset->GetName();
        EXPECT_TRUE(g_pFullFileSystem->FileExists((asset->GetName() + std::string("_c")).c_str(), "GAME"));
        ++compiled;
    }
    // Keeps the test from passing when the list is empty or much shorter than expected.
    EXPECT_GT(compiled, 60);
}

TEST_F(SampleWorkspace, LoadsResourcesCompiledOrNot) {
    // The uncompiled round has to come first, since the compiled file would still be there
    // afterwards.
    for (bool compile : {false, true}) {
        const char* name = "scripts/shop_items.kdata";
        CBufferString path;
        g_pFullFileSystem->RelativePathToFullPath(name, "CONTENT", &path);
        if (compile) {
            ASSERT_TRUE(g_pResourceCompilerSystem->CompileFile(path.c_str(), {}));
        }
        ResourceBinding_t* resource = g_pResourceSystem->FindOrLoadResource(name, "test");
        ASSERT_TRUE(resource);
        const KeyValues3* root = static_cast<CKeyValues3Context*>(resource->data)->Root();
        EXPECT_STREQ(root->FindMember("generic_data_type")->GetString(), "shop_items");
        EXPECT_EQ(g_pResourceHandleUtils->GetStatus(resource), RESOURCE_LOADED);
        g_pResourceHandleUtils->ReleaseResource(resource);
        // Releasing the only reference has to unload the resource; otherwise the second round
        // could get the one from the first.
        EXPECT_FALSE(g_pResourceSystem->FindResource(name));
    }
    EXPECT_FALSE(g_pResourceSystem->FindOrLoadResource("scripts/missing.kdata", "test"));
}

TEST(WriteSampleWorkspace, LeavesExistingFilesAlone) {
    const std::string folder = MakeFolder();
    std::ofstream(folder + "/mine.txt") << "text";
    EXPECT_NE(WriteSampleWorkspace(folder), "");
    // One entry means that mine.txt is still there and nothing was added beside it.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
    std::filesystem::remove_all(folder);
}
