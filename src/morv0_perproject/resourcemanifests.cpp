/*
 * Turns a compile-time table of resource names into linked records and offers them to the host's
 * manifest registry. The records are built once, on first use, and hold the addresses of the
 * handle fields in the tables below. What is stored through those addresses is what a lookup by
 * name reads back. The flags inside the records and one for the module carry the state from a
 * connect to the next connect or disconnect.
 */
#include "morv0_perproject/resourcemanifests.h"

#include "iface/globals.h"
#include "morv0_perproject/interfaces.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace {

// Each name has its own place for what the host loads.
struct Resource {
    const char* name;
    // The entries give out the address of this field, so the tables must be writable and stay in
    // place; that is why they are constinit and not constexpr.
    void* handle = nullptr;
};

constinit Resource s_ToolMaterials[] = {
    {"materials/tools/wireframe_vertex_color.kmat"},
    {"materials/tools/wireframe_vertex_color_translucent.kmat"},
    {"materials/tools/fill_vertex_color.kmat"},
    {"materials/tools/vertex_color_translucent.kmat"},
    {"materials/tools/selection_overlay.kmat"},
    {"materials/tools/selection_overlay_nocull.kmat"},
    {"materials/tools/handle_square.kmat"},
    {"materials/tools/handle_circle.kmat"},
    {"materials/tools/handle_cross.kmat"},
    {"materials/tools/handle_ring.kmat"},
    {"materials/tools/handle_square_ring.kmat"},
    {"materials/tools/handle_edged_circle.kmat"},
    {"materials/tools/handle_generic.kmat"},
    {"materials/tools/handle_generic_translucent.kmat"},
    {"materials/tools/handle_diamond.kmat"},
    {"materials/tools/handle_diamond_translucent.kmat"},
    {"materials/tools/handle_edged_diamond.kmat"},
    {"materials/tools/handle_edged_diamond_translucent.kmat"},
    {"materials/tools/handle_square_translucent.kmat"},
    {"materials/tools/handle_circle_translucent.kmat"},
    {"materials/tools/handle_cross_translucent.kmat"},
    {"materials/tools/handle_ring_translucent.kmat"},
    {"materials/tools/handle_square_ring_translucent.kmat"},
    {"materials/tools/handle_edged_circle_translucent.kmat"},
};
constinit Resource s_Grid[] = {{"materials/tools/grid.kmat"}};
constinit Resource s_PrefabIcon[] = {{"materials/editor/prefab_icon.kmat"}};
constinit Resource s_ImagePlane[] = {{"materials/tools/tools_imageplane.kmat"}};
constinit Resource s_StaticOverlay[] = {
    {"materials/tools/static_overlay_base.kmat"},
    {"materials/tools/static_overlay_helper.kmat"},
};
constinit Resource s_TextureGenerators[] = {
    {"materials/dev/texture_generators/texture_generator_positionmap.kmat"},
    {"materials/dev/texture_generators/texture_generator_objectspacenormal.kmat"},
    {"materials/dev/texture_generators/texture_generator_facevertexcolor.kmat"},
};

// The host reports the source, so that people find what needs a resource.
constexpr struct {
    const char *group, *sourceFile;
    int sourceLine;
    std::span<Resource> resources;
} kManifests[] = {
    {"ToolsStartup", "toolrenderutils/toolmatsysutils", 121, s_ToolMaterials},
    {"ToolsStartup_SM50", "toolrenderutils/toolmatsysutils", 157, s_Grid},
    {"ToolsStartup", "src/mapdoclib/mapprefab", 28, s_PrefabIcon},
    {"ToolsStartup", "src/mapdoclib/imageplanenode", 29, s_ImagePlane},
    {"ToolsStartup", "src/mapdoclib/mapstaticoverlay", 82, s_StaticOverlay},
    {"ToolsStartup", "src/modeldoc_lib/texturegenerators", 1, s_TextureGenerators},
};

// The same in the host's form, whose parts point to one another.
struct Records {
    // Both arrays have a fixed size, so the addresses taken of their elements stay valid as long
    // as the object does.
    std::array<ResourceManifest_t, std::size(kManifests)> manifests{};
    std::array<ResourceManifestList_t, std::size(kManifests)> lists{};
    // All entries of all manifests in one row. It must be full before a pointer into it is taken,
    // since growth moves the elements.
    std::vector<ResourceManifestEntry_t> entries;

    Records() {
        for (const auto& manifest : kManifests)
            for (Resource& resource : manifest.resources) entries.push_back({resource.name, 0, &resource.handle, {}});
        // Each list is a slice of the common row, with an exclusive end. The 24 tool materials
        // take entries 0 to 23, so the first list ends at 24, where the grid's list begins and
        // ends at 25.
        const ResourceManifestEntry_t* next = entries.data();
        for (size_t i = 0; i < manifests.size(); ++i) {
            const auto& source = kManifests[i];
            lists[i] = {next, next + source.resources.size()};
            // The listReference is the address of the list field in this same array element. A
            // copy of the Records would therefore still point into the original.
            manifests[i] = {.name = nullptr,
                            .group = source.group,
                            .listReference = &manifests[i].list,
                            .sourceFile = source.sourceFile,
                            .sourceLine = source.sourceLine,
                            .registered = false,
                            .suppressed = false,
                            .list = &lists[i],
                            .entries = next};
            next = lists[i].end;
        }
    }
};

// The object is never deleted, so its addresses hold even while static objects are destroyed at
// exit.
Records& GetRecords() {
    static Records* records = new Records; // the host keeps pointers to them
    return *records;
}

// The registry gets the address of this object, and the flag below keeps AddModule and
// RemoveModule in pairs when connects repeat.
ResourceManifestModule_t s_Module{GetModuleFileNameText()};
bool s_ModuleAdded = false;

} // namespace

int GetResourceManifestCount() { return int(std::size(kManifests)); }

// A negative first counts as 0. With six manifests, a first of 4 and room for 10 stores two
// pointers and returns 2; a first of 6 or more returns 0 and leaves the output alone.
int GetResourceManifests(int first, ResourceManifest_t** out, uint64_t maxCount) {
    int stored = 0;
    // The count is widened for the comparison instead of narrowing maxCount to int, where a huge
    // limit could turn negative.
    for (int i = std::max(first, 0); i < GetResourceManifestCount() && uint64_t(stored) < maxCount; ++i)
        out[stored++] = &GetRecords().manifests[i];
    return stored;
}

void ConnectResourceManifests() {
    // Nothing is marked without a registry, so a later connect that has one still registers
    // everything.
    if (!g_pResourceManifestRegistry) return;
    if (!s_ModuleAdded) g_pResourceManifestRegistry->AddModule(&s_Module);
    s_ModuleAdded = true;
    // A suppressed manifest is passed over without a mark. Once its flag is cleared, the next
    // connect picks it up.
    for (ResourceManifest_t& manifest : GetRecords().manifests)
        if (!manifest.registered && !manifest.suppressed) {
            // Set before the call, so that a connect from inside RegisterManifest would pass this
            // manifest over.
            manifest.registered = true;
            g_pResourceManifestRegistry->RegisterManifest(&manifest);
        }
}

// Has to run while the registry pointer is still set, because without it the marks stay as they
// are. Only the registered mark counts here: a manifest suppressed after its registration is
// withdrawn too. The module goes last, the reverse of connecting.
void DisconnectResourceManifests() {
    if (!g_pResourceManifestRegistry) return;
    for (ResourceManifest_t& manifest : GetRecords().manifests)
        if (manifest.registered) {
            g_pResourceManifestRegistry->UnregisterManifest(&manifest);
            manifest.registered = false;
        }
    if (s_ModuleAdded) g_pResourceManifestRegistry->RemoveModule(&s_Module);
    s_ModuleAdded = false;
}

// Compares the text, not the pointers, and returns the handle of the first match as it is at this
// moment. A caller that got null early has to ask again later.
void* GetManifestResource(std::string_view name) {
    for (const auto& manifest : kManifests)
        for (const Resource& resource : manifest.resources)
            if (resource.name == name) return resource.handle;
    return nullptr;
}
