/*
 * Holds the table of file kinds and finds the row for a file name or an extension. On first use
 * the table is turned into a map from single extensions to rows, and all lookups here go through
 * that map. FindFileKind falls back on a static row for other files, so its callers need no null
 * check and may keep the pointer. Additional extensions are a separate list: IsHandledExtension
 * accepts them, but FindFileKind does not look there.
 */
#include "copyrename/create.h"

#include <algorithm>
#include <unordered_map>

namespace {

// Prefabs are no models by themselves.
constexpr std::string_view kKeptByModels = "kmdl_prefab kmdl kanmgrph", kFollowedByModels = "kmdl kmdl_prefab kpcf";

// A field that a row leaves out keeps its default from FileKind_t, so a row without a role is an
// Asset and is listed by workers. The initializers must follow the order of the fields there.
// Models and their prefabs share a name and a handler, but only the prefab row lends materials and
// may contain others.
const FileKind_t kKinds[] = {
    {.name = "KMDL",
     .extensions = "kmdl",
     .create = CreateModelDocHandler,
     .isMaterialOrModel = true,
     .keptChildren = kKeptByModels,
     .followedChildren = kFollowedByModels},
    {.name = "KMDL",
     .extensions = "kmdl_prefab",
     .create = CreateModelDocHandler,
     .isModelPrefab = true,
     .containsOthers = true,
     .keptChildren = kKeptByModels,
     .followedChildren = kFollowedByModels},
    {.name = "KPCF", .extensions = "kpcf", .create = CreateParticleSystemHandler, .keptChildren = "kmat ktex"},
    {.name = "KMAT",
     .extensions = "kmat kmat_prefab",
     .create = CreateMaterialHandler,
     .isMaterialOrModel = true,
     .containsOthers = true,
     .keptNamePart = "materials/default/default",
     .followedChildren = "kmat kmat_prefab mks",
     .withLinkedFiles = true},
    {.name = "MKS", .extensions = "mks", .create = CreateMakeSheetHandler, .listedByWorkers = false, .ownsFiles = true},
    {.name = "KMAP",
     .extensions = "kmap",
     .create = CreateMapHandler,
     .containsOthers = true,
     .hasDocument = true,
     .keptChildren = "*",
     .followedChildren = "kmap"},
    {.name = "KANMGRPH",
     .extensions = "kanmgrph ksubgrph",
     .create = CreateAnimGraphHandler,
     .containsOthers = true,
     .keptChildren = "ksubgrph"},
    {.name = "Image",
     .extensions = g_BitmapExtensions,
     .create = CreateBitmapHandler,
     .role = FileRole::Bitmap,
     .listedByWorkers = false,
     .ownsFiles = true},
    {.name = "DMX", .extensions = "dmx", .create = CreateDmxHandler, .role = FileRole::SceneFile, .hasDocument = true},
    {.name = "FBX", .extensions = "fbx", .create = CreateFbxHandler, .role = FileRole::SceneFile},
    {.name = "SMD", .extensions = "smd", .create = CreateSmdHandler, .role = FileRole::SceneFile},
    {.name = "ABC", .extensions = "abc", .create = CreateAlembicHandler, .role = FileRole::SceneFile},
    {.name = "KTEX",
     .extensions = "ktex",
     .create = CreateTextureSourceHandler,
     .hasDocument = true,
     .followedChildren = "mks",
     .withLinkedFiles = true},
    {.name = "KPOST", .extensions = "kpost", .create = CreatePostProcessHandler},
    {.name = "KSMART",
     .extensions = "ksmart",
     .create = CreateSmartPropHandler,
     .containsOthers = true,
     .keptChildren = "kmdl"},
    {.name = "KDATA", .extensions = "kdata", .create = CreateDataDefinitionHandler, .keptChildren = "kmdl kpcf"},
};

// An entry here creates no row in the table above.
constexpr std::string_view kAdditionalExtensions = "mdl boneflags attach lua collision as svg";

const FileKind_t* FindKindOfExtension(TextView extension) {
    // Built once, at the first call. The keys are views into the extension lists of the table,
    // which must therefore stay alive as long as the map.
    static const auto kinds = [] {
        std::unordered_map<std::string_view, const FileKind_t*, NoCaseHash, NoCaseEqual> result;
        for (const FileKind_t& kind : kKinds)
            for (std::string_view rest = kind.extensions; !rest.empty();) {
                // "kmat kmat_prefab" gives "kmat" and drops 5 characters; then no blank is left,
                // so the rest is the word, and `min` drops 11 instead of 12. Separate with single
                // blanks: a double one would enter the empty extension as a key.
                const std::string_view word = rest.substr(0, rest.find(' '));
                // When two rows list the same extension, the first row keeps it.
                result.emplace(word, &kind);
                rest.remove_prefix(std::min(rest.size(), word.size() + 1));
            }
        return result;
    }();
    const auto found = kinds.find(extension);
    return found == kinds.end() ? nullptr : found->second;
}

} // namespace

// These are made by the handler map itself.
const FileKind_t g_AdditionalKind{.name = "Additional", .role = FileRole::Additional};
// Both constants are visible to other sources because the header declares them extern; const alone
// would keep them local.
const FileKind_t g_PlaceholderKind{.name = "Placeholder", .role = FileRole::Placeholder};

const FileKind_t* FindFileKind(TextView fileName) {
    static const FileKind_t other{.name = "Other", .create = CreateOtherHandler, .role = FileRole::Other};
    const FileKind_t* kind = FindKindOfExtension(GetFileExtension(fileName));
    return kind ? kind : &other;
}

bool IsHandledExtension(TextView extension) {
    return FindKindOfExtension(extension) || IsAdditionalExtension(extension);
}

TextView GetSourceName(TextView reference) {
    constexpr std::string_view kCompiled = "_c";
    if (!EndsWithNoCase(reference, kCompiled)) return reference;
    const TextView source = reference.substr(0, reference.size() - kCompiled.size());
    // The ending alone doesn't prove a compiled file. "models/crate.kmdl_c" leaves the extension
    // "kmdl" and is cut, while "scripts/door.lua_c" leaves "lua", which has no row, and stays
    // whole.
    const std::string extension = GetFileExtension(source);
    // The engine has more kinds than hold references, and all begin with a k.
    return StartsWithNoCase(extension, "k") || FindKindOfExtension(extension) ? source : reference;
}

bool IsBitmapExtension(TextView extension) { return HasExtension(g_BitmapExtensions, extension); }
bool IsAdditionalExtension(TextView extension) { return HasExtension(kAdditionalExtensions, extension); }
