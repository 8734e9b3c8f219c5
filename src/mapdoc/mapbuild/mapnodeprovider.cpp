/*
 * Shows a map document to the map builder as a tree of ITolmerMapNode, and makes a document ready
 * for that. PrepareMapForCompile turns instances into groups and prepares the nodes, round after
 * round, until no new ones appear. CMapNodeProviders hands out one provider for each node on
 * demand, and providers ask it in turn for their children. Providers only refer to their node and
 * to the CMapNodeProviders, so neither may go while a provider is in use.
 */
#include "mapdoc/mapbuild/mapnodeprovider.h"

#include "mapdoc/instances/prefab.h"
#include "mapdoc/mapbuild/bakedlighting.h"
#include "morv0/logging.h"

// Once a map is prepared, only those are left that show nothing which is built.
static bool ShowsOnlyHidden(const CMapNode& node) {
    // True for an instance without children whose target is hidden and isn't a world. An instance
    // of a whole world is never skipped here.
    const auto* instance = node.IsInstance() ? static_cast<const CMapInstance*>(&node) : nullptr;
    const CMapNode* shown = instance ? instance->GetTarget() : nullptr;
    return shown && !shown->IsWorld() && !shown->IsVisible() && node.m_Children.Count() == 0;
}

class CMapNodeDataProvider final : public ITolmerMapNode {
public:
    CMapNodeDataProvider(CMapNode& node, CMapNodeProviders& providers) : m_Node(node), m_Providers(providers) {}

    // Foreign content counts as one more child after the real ones: with 3 children it has index
    // 3, and the count is 4.
    int GetChildCount() const override { return m_Node.m_Children.Count() + (FindForeignContent() != nullptr); }
    ITolmerMapNode* GetChild(int index) override {
        CMapNode* child =
            index < m_Node.m_Children.Count() ? m_Node.m_Children.GetElement(index) : FindForeignContent();
        // Children that aren't built are still counted, so callers must expect null for an index
        // within the count. Targets of instances are left out here.
        const bool isBuilt = child && child->IsVisible() && !child->IsInstanceTarget() && !ShowsOnlyHidden(*child);
        return isBuilt ? m_Providers.Get(child) : nullptr;
    }
    int GetNodeID() const override { return m_Node.m_nNodeID; }
    CUtlVector<int> GetNodeIDPath() const override { return m_Node.GetNodeIDPath(); }

    Vector GetOrigin() const override { return m_Node.GetOrigin(); }
    QAngle GetAngles() const override { return m_Node.GetAngles(); }
    Vector GetScales() const override { return m_Node.GetScales(); }
    AABB_t GetWorldBounds() override {
        // Brings the bounds up to date before they are read, which is why this method isn't const.
        m_Node.UpdateBounds();
        return m_Node.GetWorldBounds();
    }
    bool ExcludedFromHitTest() const override { return m_Node.ExcludedFromHitTest(); }

    const char* GetEntityClassName() const override {
        const auto* entity = ElementCast<CMapGameDataNode>(m_Node.GetEntityNode());
        return entity ? entity->GetGameClassName() : nullptr;
    }
    bool GetEntityKeyValues(KeyValues& keys) const override { return m_Node.WriteEntityKeyValues(keys); }
    std::vector<MapEntityRecord_t> GetEntityRecords() const override {
        std::vector<MapEntityRecord_t> records;
        m_Node.CollectEntityRecords(records);
        return records;
    }
    std::vector<MapModelRecord_t> GetModels() const override {
        std::vector<MapModelRecord_t> models;
        m_Node.CollectModels({}, models);
        return models;
    }
    MapBuildInfo_t GetBuildInfo() const override { return m_Node.GetBuildInfo(); }
    CUtlString GetLightingOriginName() const override { return m_Node.GetLightingOriginName(); }
    CUtlStringToken GetLightGroup() const override { return m_Node.GetLightGroupToken(); }
    std::optional<MapLight_t> BuildEntityLight() const override {
        // Asks the node itself, unlike GetEntityClassName, which goes through GetEntityNode. Thus
        // a part of an entity doesn't report the entity's light once more.
        const auto* entity = ElementCast<CMapGameDataNode>(&m_Node);
        return entity ? ReadMapLight(*entity) : std::nullopt;
    }
    std::optional<BuilderMeshRecord_t> GetMesh(MapMeshPart part, bool inNodeSpace) const override {
        return m_Node.GetBuilderMesh(part, inNodeSpace);
    }
    std::vector<StaticOverlayInstance_t> GetStaticOverlays() override { return m_Node.GetStaticOverlays(); }
    std::vector<TerrainGrassTileData_t> GetGrass() const override {
        std::vector<TerrainGrassTileData_t> tiles;
        m_Node.CollectGrass(tiles);
        return tiles;
    }
    std::optional<GlobalMapImages_t> GetGlobalMapImages() const override { return m_Node.GetGlobalMapImages(); }
    bool IsVisOccluder() const override { return m_Node.IsVisOccluder(); }
    std::vector<MapAuxiliaryFile_t> GetAuxiliaryFiles() const override {
        std::vector<MapAuxiliaryFile_t> files;
        m_Node.SerializeAuxiliaryDataFiles(files);
        return files;
    }

    CUtlString GetOverriddenMap() const override {
        const CMapWorld* world = GetWorld();
        return world ? world->GetOverriddenMap() : CUtlString();
    }
    bool SetShowFlaggedWorldLayers(bool shown) override {
        CMapDoc* document = m_Node.GetMapDoc();
        // Updates only if the setting differs. The result tells whether there is a document, not
        // whether something changed.
        if (document && document->IsDisplayed(CMapDoc::SHOW_WORLD_LAYERS) != shown) {
            document->SetDisplayed(CMapDoc::SHOW_WORLD_LAYERS, shown);
            document->FrameUpdate(); // whoever goes on through the map finds them, or no longer
        }
        return document;
    }
    bool BuildPathTraceScene(CPathTraceSceneInfoBase& scene, const RayTracingEnvironment* environment,
                             bool bounceOnly) override {
        CMapWorld* world = GetWorld();
        // The leading colons reach the free function. Without them the name would mean this very
        // method.
        if (world) ::BuildPathTraceScene(*world, scene, environment, bounceOnly);
        return world;
    }
    bool GetBakedLightingKV3(KeyValues3& table) override {
        const CMapWorld* world = GetWorld();
        if (world) WriteBakedLighting(*world, table);
        return world;
    }

private:
    // What the node shows of another map as its own. Null for instances, which place copies instead.
    CMapNode* FindForeignContent() const {
        const IMapEditScope* scope = m_Node.IsInstance() ? nullptr : m_Node.GetEditScope();
        return scope ? scope->GetScopeContent() : nullptr;
    }
    CMapWorld* GetWorld() const { return m_Node.GetMapDoc() ? m_Node.GetMapDoc()->GetWorld() : nullptr; }

    CMapNode& m_Node;
    CMapNodeProviders& m_Providers;
};

// Some content, such as grass on smart props, follows from what the frame before has generated.
static void BringUpToDate(CMapDoc& document) {
    for (int i = 0; i < 2; ++i) document.FrameUpdate();
}

using HandleSet = std::unordered_set<DmElementHandle_t>;

// Those that weren't there before. One may go with another.
template <class Node> static std::vector<DmElementHandle_t> FindNew(const CMapDoc& document, HandleSet& known) {
    // Gives handles, not pointers, because callers delete and replace nodes while they go through
    // the list. Each is marked as known at once, so it is returned only once unless the caller
    // erases it from the set.
    std::vector<DmElementHandle_t> found;
    for (const CMapNode* node : document.GetWorld()->GetAllChildrenOfType<Node>(MAPWALK_SKIP_WORLDS))
        if (known.insert(node->GetHandle()).second) found.push_back(node->GetHandle());
    return found;
}

// The groups that prefabs have become, with their maps.
using MapsOfGroups = std::unordered_map<DmElementHandle_t, std::string>;

// A room that shows a house, which shows the room, would go on for ever: between groups, nobody else sees the circle.
static bool IsInGroupOfMap(const CMapNode& node, const std::string& path, const MapsOfGroups& maps) {
    // Starts at the node itself and climbs to the root. If a house holds a room that holds the
    // house again, the inner house finds the group of the outer one above it.
    for (const CMapNode* level = &node; level; level = level->GetParent())
        if (const auto map = maps.find(level->GetHandle()); map != maps.end() && !K_stricmp_fast(map->second, path))
            return true;
    return false;
}

// From the outside in: copies may hold further instances. Those that can't be copied stay.
static void CollapseInstances(CMapDoc& document, HandleSet& known, MapsOfGroups& maps) {
    // Another pass is made as long as one has produced a group, since that group may hold
    // instances that weren't there before.
    for (bool isNew = true; isNew;) {
        isNew = false;
        for (const DmElementHandle_t handle : FindNew<CMapInstance>(document, known)) {
            auto* instance = g_pDataModel->GetElement<CMapInstance>(handle);
            const CMapNode* shown = instance ? instance->GetTarget() : nullptr;
            // Instances passed over here stay in the known set, so later rounds don't look at them
            // again. The null check also covers those that went with another one during this pass.
            if (!shown || !shown->IsVisible() || instance->GetInstanceKind() != MapInstanceKind::Regular ||
                !instance->IsVisible() || instance->GetBuildInfo().mustExistAtRuntime)
                continue;
            if (instance->IsInsideInstanceTarget()) { // each copy of it comes to have names of its own
                // Forgotten, so that a later pass looks at it again. It doesn't set isNew, or the
                // loop would never end while such an instance remains.
                known.erase(handle);
                continue;
            }
            const auto* prefab = ElementCast<CMapPrefab>(instance);
            // Copied before the instance is collapsed, as nothing is read from it afterwards. It
            // is empty for plain instances, whose groups aren't recorded.
            const std::string map = prefab ? GetContentPathOfMap(prefab->GetTargetMapPath()) : "";
            if (prefab && IsInGroupOfMap(*prefab, map, maps)) {
                Warning("%s can't be shown inside of itself.\n", map.c_str());
                document.DeleteNode(instance, false);
                continue;
            }
            const CMapNode* group = instance->CollapseToGroup();
            if (group && !map.empty()) maps.emplace(group->GetHandle(), map);
            // An instance that yields no group asks for no further pass.
            isNew |= group != nullptr;
        }
    }
}

// Changes the document for good, so it refuses one that is open in the full editor. False means
// that nothing was touched.
bool PrepareMapForCompile(CMapDoc& document) {
    if (document.IsFullEditorDocument() || !document.GetWorld()) return false;
    g_pMapFileManager->SetPrepared(document);
    BringUpToDate(document);
    // Holds until the function returns, so it covers every round and the relay connections.
    const CDisableUndo disableUndo; // the user's steps belong to the map that is edited
    HandleSet instances, prepared;
    MapsOfGroups maps;
    // A node that places a prefab while being prepared brings new nodes: the next round collapses
    // the prefab and prepares its parts. The prepared set keeps a node from being prepared twice,
    // and a round without new nodes ends the loop.
    while (true) { // what is prepared may place prefabs, and must not be copied: its parts would be there twice
        CollapseInstances(document, instances, maps);
        BringUpToDate(document);
        const std::vector<DmElementHandle_t> nodes = FindNew<CMapNode>(document, prepared);
        if (nodes.empty()) break;
        // Preparing one node may remove another in the list, so each handle is looked up again
        // just before its turn.
        for (const DmElementHandle_t handle : nodes)
            if (auto* node = g_pDataModel->GetElement<CMapNode>(handle)) node->PrepareForCompile();
    }
    // Done last, when the contents of collapsed prefabs are in the map along with their
    // connections.
    CollapseRelayConnections(*document.GetWorld()); // the game knows no relay plugs
    return true;
}

CMapNodeProviders::CMapNodeProviders() = default;
// Defined here because CMapNodeDataProvider is a complete type only in this file, and deleting the
// providers needs that.
CMapNodeProviders::~CMapNodeProviders() = default;

ITolmerMapNode* CMapNodeProviders::Get(CMapNode* node) {
    if (!node) return nullptr;
    // The insertion succeeds only for the first node of a document, so the updates run once for
    // each document and not for each node.
    if (CMapDoc* document = node->GetMapDoc(); document && m_Documents.insert(document).second)
        BringUpToDate(*document);
    // Asking again for the same node gives the same pointer, which stays owned by this object.
    // Callers must not delete it.
    std::unique_ptr<CMapNodeDataProvider>& provider = m_Providers[node];
    if (!provider) provider = std::make_unique<CMapNodeDataProvider>(*node, *this);
    return provider.get();
}
