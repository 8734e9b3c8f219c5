/*
 * Reads the manifests through the exported functions and follows their pointers as a host would,
 * then connects and disconnects them with a registry that keeps count. Both tests work on the same
 * records, which live as long as the process, so each one undoes what it changes.
 */
#include "morv0_perproject/resourcemanifests.h"

#include "iface/globals.h"

#include <gtest/gtest.h>
#include <set>

namespace {

// Insertion must be new and removal must find its manifest, so a second registration or withdrawal
// of the same one fails right here.
struct Registry final : IResourceManifestRegistry {
    void AddModule(ResourceManifestModule_t*) override { ++modules; }
    void RemoveModule(ResourceManifestModule_t*) override { --modules; }
    void RegisterManifest(ResourceManifest_t* manifest) override { EXPECT_TRUE(manifests.insert(manifest).second); }
    void UnregisterManifest(ResourceManifest_t* manifest) override { EXPECT_EQ(manifests.erase(manifest), 1u); }
    int modules = 0;
    std::set<ResourceManifest_t*> manifests;
};

TEST(ResourceManifests, AreListed) {
    ResourceManifest_t* manifests[10] = {};
    EXPECT_EQ(GetResourceManifestCount(), 6);
    EXPECT_EQ(GetResourceManifests(0, manifests, 0), 0);
    // Six manifests from index 4 on leave two, although there is room for ten.
    EXPECT_EQ(GetResourceManifests(4, manifests, 10), 2);
    ASSERT_EQ(GetResourceManifests(0, manifests, 1), 1);

    // The reference is the address of a pointer to the list, hence the two dereferences.
    const ResourceManifestList_t& list = **manifests[0]->listReference;
    ASSERT_EQ(list.end - list.first, 24);
    EXPECT_STREQ(manifests[0]->group, "ToolsStartup");
    EXPECT_STREQ(list.first[4].name, "materials/tools/selection_overlay.kmat");
    // A local variable serves as the loaded resource. The handle outlives it and is therefore set
    // back to null at the end.
    int loaded = 0;
    *list.first[4].handle = &loaded; // as the host does
    EXPECT_EQ(GetManifestResource("materials/tools/selection_overlay.kmat"), &loaded);
    *list.first[4].handle = nullptr;
}

TEST(ResourceManifests, AreRegisteredWhileTheHostIsConnected) {
    // The manifest at index 1 is held back for the first connects, which leaves five of the six.
    ResourceManifest_t* suppressed;
    GetResourceManifests(1, &suppressed, 1);
    suppressed->suppressed = true;

    Registry registry;
    ConnectResourceManifests(); // no registry: nothing to do
    g_pResourceManifestRegistry = &registry;
    ConnectResourceManifests();
    // The second connect must neither add the module again nor repeat a registration.
    ConnectResourceManifests();
    EXPECT_EQ(registry.modules, 1);
    EXPECT_EQ(registry.manifests.size(), 5u);

    // The next connect registers just this one, since the other five carry their mark.
    suppressed->suppressed = false;
    ConnectResourceManifests();
    EXPECT_EQ(registry.manifests.size(), 6u);
    // Comes before the registry pointer is cleared, as there would be nothing to withdraw from
    // otherwise.
    DisconnectResourceManifests();
    EXPECT_EQ(registry.modules, 0);
    EXPECT_TRUE(registry.manifests.empty());
    g_pResourceManifestRegistry = nullptr;
}

} // namespace
