#pragma once
// The nodes of a map for programs that build it and know nothing of their classes.
//
//     CMapDoc document(MAPDOC_NOT_INTERACTIVE);
//     if (!document.LoadMapFile("maps/forest.kmap") || !PrepareMapForCompile(document)) return;
//     CMapNodeProviders providers;
//     ITolmerMapNode* world = providers.Get(document.GetWorld());
//     for (int i = 0; i < world->GetChildCount(); ++i)
//         if (ITolmerMapNode* node = world->GetChild(i)) …

#include "mapdoc/buildrecords.h"
#include "mapdoc/lights/lights.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/mesh/buildermesh.h"
#include "polygonmesh/staticoverlay.h"

#include <unordered_set>

class CPathTraceSceneInfoBase;

// Puts copies in the place of instances and prefabs, unless the game loads these, ordinary nodes in that of tile grids,
// and direct connections in that of those through relay plugs. False for documents that people edit.
bool PrepareMapForCompile(CMapDoc& document);

// Answers come from the node at the time of the call.
class ITolmerMapNode {
public:
    virtual int GetChildCount() const = 0;
    // Null for those that are hidden or show only what is, that only instances show, and that are no nodes.
    virtual ITolmerMapNode* GetChild(int index) = 0;
    virtual int GetNodeID() const = 0;
    virtual CUtlVector<int> GetNodeIDPath() const = 0; // through the instances that its ancestors were copied from

    virtual Vector GetOrigin() const = 0;
    virtual QAngle GetAngles() const = 0;
    virtual Vector GetScales() const = 0;
    virtual AABB_t GetWorldBounds() = 0;
    virtual bool ExcludedFromHitTest() const = 0;

    virtual const char* GetEntityClassName() const = 0; // of the entity that it belongs to; null when it is none's
    virtual bool GetEntityKeyValues(KeyValues& keys) const = 0;
    // Of an entity, of a prefab that is loaded at runtime, or of the parts of a smart prop.
    virtual std::vector<MapEntityRecord_t> GetEntityRecords() const = 0;
    virtual std::vector<MapModelRecord_t> GetModels() const = 0; // where the node stands
    virtual MapBuildInfo_t GetBuildInfo() const = 0;
    virtual CUtlString GetLightingOriginName() const = 0;
    virtual CUtlStringToken GetLightGroup() const = 0;
    virtual std::optional<MapLight_t> BuildEntityLight() const = 0;
    // What is seen of it, or what one collides with where that is another mesh. Nothing for nodes without a mesh.
    virtual std::optional<BuilderMeshRecord_t> GetMesh(MapMeshPart part, bool inNodeSpace) const = 0;
    virtual std::vector<StaticOverlayInstance_t> GetStaticOverlays() = 0; // of a decal: one for each material
    virtual std::vector<TerrainGrassTileData_t> GetGrass() const = 0;
    virtual std::optional<GlobalMapImages_t> GetGlobalMapImages() const = 0;
    virtual bool IsVisOccluder() const = 0; // it counts when the map's visibility is computed
    virtual std::vector<MapAuxiliaryFile_t> GetAuxiliaryFiles() const = 0; // written beside the map

    // Of its document, whichever node is asked. False or empty outside documents.
    virtual CUtlString
    GetOverriddenMap() const = 0; // which the map is built to override, once it is prepared; "": none
    virtual bool SetShowFlaggedWorldLayers(bool shown) = 0;
    virtual bool BuildPathTraceScene(CPathTraceSceneInfoBase& scene, const RayTracingEnvironment* environment,
                                     bool bounceOnly) = 0;
    virtual bool GetBakedLightingKV3(KeyValues3& table) = 0;

protected:
    ~ITolmerMapNode() = default;
};

// Nodes must live longer than their providers. The first question about a document brings it up to date, as frames do.
class CMapNodeProviders {
public:
    CMapNodeProviders();
    ~CMapNodeProviders();
    ITolmerMapNode* Get(CMapNode* node); // the same one each time; null for null

private:
    std::unordered_set<const CMapDoc*> m_Documents; // that are up to date
    std::unordered_map<CMapNode*, std::unique_ptr<class CMapNodeDataProvider>> m_Providers;
};
