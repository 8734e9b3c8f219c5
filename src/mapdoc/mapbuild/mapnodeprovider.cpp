#include "mapdoc/mapbuild/mapnodeprovider.h"

#include "mapdoc/mapbuild/bakedlighting.h"

class CMapNodeDataProvider final : public ITolmerMapNode {
public:
    CMapNodeDataProvider(CMapNode& node, CMapNodeProviders& providers) : m_Node(node), m_Providers(providers) {}

    int GetChildCount() const override { return m_Node.m_Children.Count(); }
    ITolmerMapNode* GetChild(int index) override {
        CMapNode* child = m_Node.m_Children.GetElement(index);
        return child && child->IsVisible() && !child->GetInstanceReferenceCount() ? m_Providers.Get(child) : nullptr;
    }
    int GetNodeID() const override { return m_Node.m_nNodeID; }
    CUtlVector<int> GetNodeIDPath() const override { return m_Node.GetNodeIDPath(); }

    Vector GetOrigin() const override { return m_Node.GetOrigin(); }
    QAngle GetAngles() const override { return m_Node.GetAngles(); }
    Vector GetScales() const override { return m_Node.GetScales(); }
    AABB_t GetWorldBounds() override {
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
    bool MustExistAtRuntime() const override { return m_Node.MustExistAtRuntime(); }
    CUtlString GetLayerName() const override { return m_Node.GetLayerName(); }
    CUtlString GetWorldLayerName() const override { return m_Node.GetWorldLayerName(); }
    CUtlString GetLightingOriginName() const override { return m_Node.GetLightingOriginName(); }
    CUtlStringToken GetLightGroup() const override { return m_Node.GetLightGroupToken(); }
    std::optional<MapLight_t> GetEntityLight() const override {
        const auto* entity = ElementCast<CMapGameDataNode>(&m_Node);
        return entity ? ReadMapLight(*entity) : std::nullopt;
    }
    CUtlVector<CUtlString> GetMeshMaterials() const override { return m_Node.GetMeshMaterials(); }
    std::optional<BuilderMeshRecord_t> GetMesh(MapMeshPart part, bool inNodeSpace) const override {
        return m_Node.GetBuilderMesh(part, inNodeSpace);
    }
    std::vector<StaticOverlayInstance_t> GetStaticOverlays() override { return m_Node.GetStaticOverlays(); }
    void SerializeAuxiliaryDataFiles(CUtlVector<CUtlString>& names, CUtlVector<CUtlBuffer>& data) const override {
        m_Node.SerializeAuxiliaryDataFiles(names, data);
    }

    bool SetWorldLayersShown(bool shown) override {
        CMapDoc* document = m_Node.GetMapDoc();
        if (document) document->SetDisplayed(CMapDoc::SHOW_WORLD_LAYERS, shown);
        return document;
    }
    bool BuildPathTraceScene(CPathTraceSceneInfoBase& scene, const RayTracingEnvironment* environment,
                             bool bounceOnly) override {
        CMapWorld* world = GetWorld();
        if (world) ::BuildPathTraceScene(*world, scene, environment, bounceOnly);
        return world;
    }
    bool GetBakedLightingKV3(KeyValues3& table) override {
        const CMapWorld* world = GetWorld();
        if (world) WriteBakedLighting(*world, table);
        return world;
    }

private:
    CMapWorld* GetWorld() const { return m_Node.GetMapDoc() ? m_Node.GetMapDoc()->GetWorld() : nullptr; }

    CMapNode& m_Node;
    CMapNodeProviders& m_Providers;
};

CMapNodeProviders::CMapNodeProviders() = default;
CMapNodeProviders::~CMapNodeProviders() = default;

ITolmerMapNode* CMapNodeProviders::Get(CMapNode* node) {
    if (!node) return nullptr;
    std::unique_ptr<CMapNodeDataProvider>& provider = m_Providers[node];
    if (!provider) provider = std::make_unique<CMapNodeDataProvider>(*node, *this);
    return provider.get();
}
