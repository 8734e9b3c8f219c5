#include "mapdoc/mapbuild/mapnodeprovider.h"

#include "mapdoc/cables/cable.h"
#include "mapdoc/entities/entity.h"
#include "mapdoc/mapbuild/bakedlighting.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/overlays/staticoverlay.h"

class CMapNodeDataProvider final : public ITolmerMapNode {
public:
    CMapNodeDataProvider(CMapNode& node, CMapNodeProviders& providers) : m_Node(node), m_Providers(providers) {}

    int GetChildCount() const override { return m_Node.m_Children.Count(); }
    ITolmerMapNode* GetChild(int index) override {
        CMapNode* child = m_Node.m_Children.GetElement(index);
        return child && child->IsVisible() && !child->GetInstanceReferenceCount() ? m_Providers.Get(child) : nullptr;
    }
    int GetNodeID() const override { return m_Node.m_nNodeID; }

    Vector GetOrigin() const override { return m_Node.GetOrigin(); }
    QAngle GetAngles() const override { return m_Node.GetAngles(); }
    Vector GetScales() const override { return m_Node.GetScales(); }
    AABB_t GetWorldBounds() override {
        m_Node.UpdateBounds();
        return m_Node.GetWorldBounds();
    }
    bool ExcludedFromHitTest() const override { return m_Node.ExcludedFromHitTest(); }

    const char* GetEntityClassName() const override {
        const auto* entity = GetEntity();
        return entity ? entity->GetGameClassName() : nullptr;
    }
    bool GetEntityKeyValues(KeyValues& keys) const override {
        const auto* entity = ElementCast<CMapEntity>(&m_Node);
        return entity && entity->WriteEntityKeyValues(keys);
    }
    std::vector<MapEntityRecord_t> GetEntityRecords() const override {
        std::vector<MapEntityRecord_t> records;
        m_Node.CollectEntityRecords(records);
        return records;
    }
    CUtlString GetLightingOriginName() const override {
        if (const CMapMeshBase* mesh = GetMesh()) return mesh->m_CubeMapName;
        const auto* entity = GetEntity();
        const char* name = entity ? entity->GetKeyValue("lightingorigin") : nullptr;
        return name ? name : "";
    }
    CUtlStringToken GetLightGroup() const override {
        if (const CMapMeshBase* mesh = GetMesh()) return mesh->GetLightGroupToken();
        const auto* entity = ElementCast<CMapEntity>(&m_Node);
        return entity ? entity->GetLightGroupToken() : CUtlStringToken();
    }
    std::optional<MapLight_t> GetEntityLight() const override {
        const auto* entity = ElementCast<CMapGameDataNode>(&m_Node);
        return entity ? ReadMapLight(*entity) : std::nullopt;
    }
    CUtlVector<CUtlString> GetMeshMaterials() const override {
        CUtlVector<CUtlString> names;
        if (const CMapMeshBase* mesh = GetMesh())
            for (const CTolmerPolyMesh::MaterialSlot& slot : mesh->GetPolyMesh().GetMaterialSlots())
                if (!std::ranges::count(names, slot.name)) names.push_back(slot.name);
        return names;
    }
    std::optional<BuilderMeshRecord_t> GetMesh(MeshPart part, bool inNodeSpace) const override {
        const bool isRendered = part == MeshPart::Rendered;
        if (const auto* cable = ElementCast<CMapCable>(&m_Node))
            return cable->ConvertForBuilder(isRendered ? CMapCable::Part::Rendered : CMapCable::Part::Collision,
                                            inNodeSpace);
        const auto* mesh = ElementCast<CMapMesh>(&m_Node);
        if (!mesh || !isRendered || ElementCast<CMapStaticOverlay>(&m_Node)) return {};
        return ConvertMeshForBuilder(*mesh, {.inNodeSpace = inNodeSpace});
    }
    std::vector<StaticOverlayInstance_t> GetStaticOverlays() override {
        auto* overlay = ElementCast<CMapStaticOverlay>(&m_Node);
        return overlay ? overlay->GetBuildRecords() : std::vector<StaticOverlayInstance_t>();
    }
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
    const CMapGameDataNode* GetEntity() const { return ElementCast<CMapGameDataNode>(m_Node.GetEntityNode()); }
    const CMapMeshBase* GetMesh() const { return ElementCast<CMapMeshBase>(m_Node.GetMeshNode()); }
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
