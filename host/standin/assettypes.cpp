/*
 * Finds the description of a file kind from its extension, using two tables fixed at compile time:
 * the types, and the kinds that point to them, so several extensions can share one type. An index
 * over the kinds is built at the first lookup and serves the later ones. Returned pointers lead
 * into these tables and stay valid for the whole run.
 */
#include "standin/assettypes.h"

#include "morv0/text.h"

#include <unordered_map>

namespace {

#define ICON(name) "game:tools/images/assettypes/" name ".png"
// The number packs the extension with its first character lowest: "kmap" is 0x6b, 0x6d, 0x61,
// 0x70, which gives 0x70616d6b.
constexpr AssetType_t kMap{"Map", ICON("map"), ResourceTypeNumber("kmap"), true};
constexpr AssetType_t kModel{"Model", ICON("model"), ResourceTypeNumber("kmdl"), false};
// ResourceTypeNumber would stop at the underscore and give "kmdl_prefab" the number of "kmdl"; 0
// keeps the two types apart.
constexpr AssetType_t kModelPrefab{"Model Prefab", ICON("model"), 0, false};
constexpr AssetType_t kMaterial{"Material", ICON("material"), ResourceTypeNumber("kmat"), false};
constexpr AssetType_t kMaterialPrefab{"Material Prefab", ICON("material"), 0, false};
constexpr AssetType_t kTexture{"Texture", ICON("texture"), ResourceTypeNumber("ktex"), false};
constexpr AssetType_t kParticles{"Particle System", ICON("particles"), ResourceTypeNumber("kpcf"), false};
// Eight characters fill all 64 bits; a longer extension would be cut there.
constexpr AssetType_t kAnimGraph{"Animation Graph", ICON("animgraph"), ResourceTypeNumber("kanmgrph"), false};
constexpr AssetType_t kSubGraph{"Animation Subgraph", ICON("animgraph"), 0, false};
constexpr AssetType_t kSmartProp{"Smart Prop", ICON("smartprop"), ResourceTypeNumber("ksmart"), false};
constexpr AssetType_t kData{"Data", ICON("data"), ResourceTypeNumber("kdata"), false};
constexpr AssetType_t kPostProcessing{"Post Processing", ICON("postprocessing"), ResourceTypeNumber("kpost"), false};
constexpr AssetType_t kPulse{"Pulse Graph", ICON("pulse"), ResourceTypeNumber("kpulse"), false};
constexpr AssetType_t kElements{"Element File", ICON("elements"), 0, false};
constexpr AssetType_t kScene{"Scene", ICON("scene"), 0, false};
constexpr AssetType_t kImage{"Image", ICON("image"), 0, false};
constexpr AssetType_t kSheet{"Sprite Sheet", ICON("image"), 0, false};
constexpr AssetType_t kText{"Text", ICON("text"), 0, false};
#undef ICON

constexpr AssetKind kKinds[] = {
    {"kmap", &kMap, true},
    {"kmdl", &kModel, true},
    {"kmdl_prefab", &kModelPrefab, true},
    {"kmat", &kMaterial, true},
    {"kmat_prefab", &kMaterialPrefab, true},
    {"ktex", &kTexture, true},
    {"kpcf", &kParticles, true},
    {"kanmgrph", &kAnimGraph, true},
    {"ksubgrph", &kSubGraph, true},
    {"ksmart", &kSmartProp, true},
    {"kdata", &kData, true},
    {"kpost", &kPostProcessing, true},
    {"kpulse", &kPulse, true},
    {"dmx", &kElements, true},
    {"fbx", &kScene, true},
    {"abc", &kScene, true},
    {"smd", &kScene, true},
    {"mks", &kSheet, true},
    {"txt", &kText, false},
    {"tga", &kImage, false},
    {"psd", &kImage, false},
    {"png", &kImage, false},
    {"tif", &kImage, false},
    {"tiff", &kImage, false},
    {"vtx", &kImage, false},
    {"pfm", &kImage, false},
    {"exr", &kImage, false},
    {"jpg", &kImage, false},
    {"jpeg", &kImage, false},
};

} // namespace

const AssetKind* FindAssetKind(std::string_view extension) {
    static const auto byExtension = [] {
        std::unordered_map<std::string_view, const AssetKind*, NoCaseHash, NoCaseEqual> map;
        // The reference matters: a copy of the element would leave the index pointing to a dead
        // local. If an extension were listed twice, emplace would keep the first entry.
        for (const AssetKind& kind : kKinds) map.emplace(kind.extension, &kind);
        return map;
    }();
    auto found = byExtension.find(extension);
    return found == byExtension.end() ? nullptr : found->second;
}
