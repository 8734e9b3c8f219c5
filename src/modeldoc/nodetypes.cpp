/*
 * Turns the constant rows of nodetypes.inc into a registry of node types for one game, and makes
 * nodes from it. The registry copies each row, fills in what the row leaves to its base, and then
 * offers only the types whose features fit. InitModelDocLib() may run once: it reads the features
 * from the game's config, builds the registry, publishes it in s_Library and only then makes the
 * default nodes. Until it is published, lookups find nothing. Names that the registry lacks get
 * entries in a separate table behind a mutex.
 */
#include "modeldoc/nodetypes.h"

#include "iface/application.h"
#include "iface/globals.h"
#include "modeldoc/gamekeys.h"
#include "modeldoc/node.h"
#include "morv0/fatal.h"
#include "morv0/keyvalues.h"
#include "schemalib/serialize.h"

#include <algorithm>
#include <map>
#include <mutex>

#define ROW(Type) extern const ModelDocNodeTypeInfo_t modelNode_##Type;
#include "modeldoc/nodetypes.inc"
#undef ROW

// Holds nothing but addresses, so it is ready before any dynamic initialiser runs. A row that is
// listed but defined nowhere fails to link.
static constinit const ModelDocNodeTypeInfo_t* const kRows[] = {
#define ROW(Type) &modelNode_##Type,
#include "modeldoc/nodetypes.inc"
#undef ROW
};

// --- The registry ---------------------------------------------------------------------------------------

CModelDocNodeTypes::CModelDocNodeTypes(uint32_t features) {
    std::map<CUtlStringToken, ModelDocNodeTypeInfo_t*> byName;
    for (const ModelDocNodeTypeInfo_t* row : kRows) {
        // A deque doesn't move its elements when it grows at the end, so the pointers in byName,
        // `base`, m_Registered and m_ByName stay valid. A vector would break them.
        ModelDocNodeTypeInfo_t& type = m_All.emplace_back(*row);
        type.token = CUtlStringToken(type.name);
        byName.emplace(type.token, &type);
    }

    const auto findBase = [&](const ModelDocNodeTypeInfo_t& type) -> ModelDocNodeTypeInfo_t* {
        const auto find = [&](const char* name) {
            const auto found = byName.find(CUtlStringToken(name));
            return found == byName.end() ? nullptr : found->second;
        };
        // A base named in the row is final: if no row has that name, the type has no base and the
        // classes aren't searched. Without a name the nearest ancestor class that is also a type
        // wins, which needs classInfo to be set.
        if (type.baseName) return find(type.baseName);
        for (const ClassInfo* info = type.classInfo->base; info; info = info->base) // some classes are no types
            if (ModelDocNodeTypeInfo_t* base = find(info->Name())) return base;
        return nullptr;
    };
    // Bases stand behind the types that derive from them, but not always.
    const auto inherit = [&](auto& self, ModelDocNodeTypeInfo_t& type) -> void {
        // A base that is set means the type is done. Types without one may pass here again for
        // types derived from them, which changes nothing, as their values are settled by then.
        if (type.base || type.names == NAMES_UNKNOWN) return;
        ModelDocNodeTypeInfo_t* base = findBase(type);
        // The base has to be complete first, because its values are copied below. This makes the
        // result independent of the order of the rows.
        if (base) self(self, *base);
        type.base = base;
        if (!type.classInfo) type.classInfo = base ? base->classInfo : &CModelDocNode::s_classInfo;
        if (type.names == NAMES_OF_BASE) type.names = base ? base->names : NAMES_GENERAL;
        if (type.reference == REFERENCE_OF_BASE) type.reference = base ? base->reference : REFERENCE_NONE;
        if (type.expands == MODELDOC_STAGE_OF_BASE) type.expands = base ? base->expands : MODELDOC_WITH_THE_REST;
        // Feature bits add up along the chain, so one enabled bit, be it the type's own or a
        // base's, is enough to register the type.
        if (base) type.features |= base->features;
        if (features & FEATURE_ANIMGRAPH_FORCE) type.traits |= type.forcedTraits;
    };
    for (ModelDocNodeTypeInfo_t& type : m_All) inherit(inherit, type);
    for (const ModelDocNodeTypeInfo_t& type : m_All)
        if (!type.features || type.features & features) {
            m_Registered.push_back(&type);
            m_ByName.emplace(type.token, &type);
        }
}

CModelDocNodeTypes::~CModelDocNodeTypes() {
    // Covers the entries of m_All only. Those of GetUnknownModelDocNodeType() borrow the defaults
    // of "Node" and don't own them.
    for (const ModelDocNodeTypeInfo_t& type : m_All) delete type.defaults;
}

void CModelDocNodeTypes::MakeDefaults() {
    for (ModelDocNodeTypeInfo_t& type : m_All)
        if (type.kind != MODELDOC_ABSTRACT) type.defaults = CreateModelDocNode(type);
}

const ModelDocNodeTypeInfo_t* CModelDocNodeTypes::Find(CUtlStringToken type) const {
    const auto found = m_ByName.find(type);
    return found == m_ByName.end() ? nullptr : found->second;
}

// --- The library ----------------------------------------------------------------------------------------

static struct {
    bool isInitialized = false;
    uint32_t features = 0;
    const CModelDocNodeTypes* types = nullptr; // lives until the process ends, as nodes may
} s_Library;

uint32_t ParseModelDocFeatures(std::string_view words, std::string_view gameName) {
    static constexpr struct {
        const char* word;
        uint32_t features;
    } kFeatures[] = {
        {"animgraph", FEATURE_ANIMGRAPH},
        {"modelconfig", FEATURE_MODELCONFIG},
        {"econitems", FEATURE_ECONITEMS},
        {"editorconfig", FEATURE_EDITORCONFIG},
        {"acl", FEATURE_ACL},
        {"gamepreview", FEATURE_GAMEPREVIEW},
        {"animgraph_compatibility_check", FEATURE_ANIMGRAPH_CHECK},
        {"animgraph_compatibility_force", FEATURE_ANIMGRAPH_CHECK | FEATURE_ANIMGRAPH_FORCE},
        {"wireframe_backfaces", FEATURE_WIREFRAME_BACKFACES},
        {"trel", FEATURE_TREL},
        {"default_lod_0", FEATURE_DEFAULT_LOD_0},
    };
    // A game name that contains "trel" switches this feature on whatever the words say.
    uint32_t features = K_stristr_fast(gameName, "trel") != std::string::npos ? uint32_t(FEATURE_TREL) : 0;
    // Words are compared whole and without regard to case, so "animgraph_compatibility_check"
    // doesn't switch on "animgraph" as well.
    for (const CUtlString& word : K_SplitString(words, "; "))
        for (const auto& feature : kFeatures)
            if (K_stricmp_fast(word, feature.word) == 0) features |= feature.features;
    return features;
}

void InitModelDocLib() {
    if (s_Library.isInitialized) Plat_FatalErrorFunc("Calling InitModelDocLib() twice in the same DLL.");
    s_Library.isInitialized = true;
    // Without an application the features stay 0, and only types that ask for none are registered.
    if (g_pApplication) {
        const KeyValues* config = g_pApplication->GetGameConfig();
        s_Library.features = ParseModelDocFeatures(config ? config->GetString("ModelDoc/features") : "",
                                                   TextView(g_pApplication->GetGameName()));
    }
    LoadModelGameData();
    auto* types = new CModelDocNodeTypes(s_Library.features);
    // Published before MakeDefaults(), so that a node under construction can already look up
    // types.
    s_Library.types = types;
    types->MakeDefaults();
}

bool IsModelDocLibInitialized() { return s_Library.isInitialized; }
// One enabled bit of the mask is enough; it doesn't take all of them.
bool IsModelDocFeatureEnabled(uint32_t features) { return s_Library.features & features; }

std::span<const ModelDocNodeTypeInfo_t* const> GetModelDocNodeTypes() {
    if (!s_Library.types) return {};
    return s_Library.types->GetTypes();
}

const ModelDocNodeTypeInfo_t* FindModelDocNodeType(const ModelDocClassID& type) {
    return s_Library.types ? s_Library.types->Find(type.m_Token) : nullptr;
}

// Returns the same entry whenever a name comes again. An entry is filled in under the lock and not
// written here afterwards. The library must be initialised before, because a new entry copies from
// "Node".
const ModelDocNodeTypeInfo_t& GetUnknownModelDocNodeType(const char* name) {
    static std::mutex mutex;
    static auto& types = *new std::map<std::string, ModelDocNodeTypeInfo_t, std::less<>>; // as nodes may use them
    std::lock_guard lock(mutex);
    const auto [place, isNew] = types.try_emplace(name);
    ModelDocNodeTypeInfo_t& type = place->second;
    if (!isNew) return type;
    const ModelDocNodeTypeInfo_t* base = FindModelDocNodeType("Node");
    // Points to the key inside the map, which stays in place, so the caller's string may go away.
    type.name = place->first.c_str();
    type.names = NAMES_UNKNOWN;
    type.token = CUtlStringToken(type.name);
    type.classInfo = &CModelDocNode::s_classInfo;
    type.base = base;
    type.expands = base->expands;
    type.defaults = base->defaults;
    return type;
}

CModelDocNode* CreateModelDocNode(const ModelDocNodeTypeInfo_t& type) {
    void* object = type.classInfo->operate(ClassOperation::Allocate, nullptr);
    if (!object) Plat_FatalErrorFunc("Nodes of type %s can't be made: declare it abstract.", type.name);
    // The allocator returns an untyped pointer to the whole object. The node part needn't start at
    // the same address, so a plain cast from void* wouldn't do.
    auto* node = static_cast<CModelDocNode*>(CastToBase(object, *type.classInfo, CModelDocNode::s_classInfo));
    // The node keeps a pointer to its type, which must therefore outlive it.
    node->m_pType = &type;
    return node;
}

CModelDocNode* CreateNodeOfClass(const ModelDocClassID& name) {
    const ModelDocNodeTypeInfo_t* type = FindModelDocNodeType(name);
    return type && type->kind != MODELDOC_ABSTRACT ? CreateModelDocNode(*type) : nullptr;
}

// --- Where nodes may stand ------------------------------------------------------------------------------

CUtlString ModelDocNodeTypeInfo_t::GetIconPath() const {
    const std::string_view text = icon;
    // Text with a '/' is taken for a complete path. A bare name such as "physics_hull_point"
    // becomes "tools/images/modeldoc_editor/outliner_icon_physics_hull_point.png".
    if (text.empty() || text.find('/') != text.npos) return text;
    return CUtlString::CreateFormatted("tools/images/modeldoc_editor/outliner_icon_%s.png", icon);
}

// Walks from the type up to its bases, and the first mention of a name decides. A name that the
// child excludes stays out even if a base lists it, and one that the child lists stays in even if
// a base excludes it. Within one type the parents are read before the exclusions.
void CollectAllowedParents(const ModelDocNodeTypeInfo_t& child, std::vector<ModelDocClassID>& parents) {
    std::vector<CUtlStringToken> seen;
    const auto isNew = [&](const char* name) {
        const CUtlStringToken token(name);
        if (std::ranges::find(seen, token) != seen.end()) return false;
        seen.push_back(token);
        return true;
    };
    for (const ModelDocNodeTypeInfo_t* type = &child; type; type = type->base) {
        for (const char* name : type->parents)
            if (name && isNew(name)) parents.push_back(name);
        for (const char* name : type->excludedParents)
            if (name) isNew(name);
    }
}

bool IsAllowedParent(const ModelDocNodeTypeInfo_t& parent, const ModelDocNodeTypeInfo_t& child) {
    std::vector<ModelDocClassID> allowed;
    CollectAllowedParents(child, allowed);
    return std::ranges::any_of(allowed, [&](const ModelDocClassID& type) { return parent.IsA(type.m_Token); });
}
