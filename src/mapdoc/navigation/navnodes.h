#pragma once
// Where characters can walk in a map: what a designer has edited, and how the rest is generated.

#include "mapdoc/mapnode.h"
#include "mapdoc/navigation/navpreview.h"
#include "movieobjects/navigation.h"
#include "navmesh/editmesh.h"
#include "navmesh/meshholder.h"
#include "raytrace/raytrace.h"

// --- Edited by hand -------------------------------------------------------------------------------------

// A map has one of them at most. One that comes out of a prefab is added to it, and those of prefabs are hidden while
// the map around them has its own.
class CMapNavMesh : public CMapNode, private INavEditMeshChangeListener {
public:
    CMapNavMesh() { m_Mesh.SetChangeListener(this); }

    FIELDS(CMapNavMesh)
    FIELD(CDmMemberElement<CDmeNavEditMesh>, m_NavMeshData, {}, .key = "navMeshData",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW) // only while the file is written and read
    END_FIELDS

    CNavEditMesh& GetMesh() { return m_Mesh; } // in the node's own space; changes connect areas to their neighbours
    const CNavEditMesh& GetMesh() const { return m_Mesh; }
    const NavPreview_t& GetPreview();                   // up to date
    void SetActive(bool active) { m_bActive = active; } // its tool is in use; else it can't be hit
    bool IsActive() const { return m_bActive; }

    bool IsShownByDocument(const CMapDoc& document) const override;
    void DoTransform(const KMatrix& matrix, bool withChildren = true) override;
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override;
    void Render(CToolRenderContext& context) override;
    void GetVertexSnapPoints(CUtlVector<Vector>& points) const override; // the corners and the middles of the sides
    void CopyFrom(const CMapNode& source, uint32_t flags) override;
    void PreSaveToFile() override;
    void PostSaveToFile() override;
    void PostLoadFromFile() override;
    void OnAddedToWorld(CMapWorld* world) override;
    void OnRemovedFromWorld(CMapWorld* world) override;
    void OnInstanceCollapsed() override;

private:
    void OnBeginChange(const CNavEditMeshChangeScope& change) override;
    void OnChangeComplete(const CNavEditMeshChangeScope& change) override;
    void OnMeshChanged();
    void RefreshOthers();
    bool HasUnreadableMesh() const;

    CNavEditMesh m_Mesh;
    NavPreview_t m_Preview;
    RayTracingEnvironment m_RayTracing;
    bool m_bPreviewOutdated = true, m_bRayTracingOutdated = true;
    bool m_bWasEmpty = true;
    bool m_bActive = false;
};

// The one that the map edits; null when there is none. Warns of more.
CMapNavMesh* FindNavMesh(const CMapWorld& world, const CMapNavMesh* except = nullptr);

// --- Generated ------------------------------------------------------------------------------------------

class CMapNavData : public CMapNode {
public:
    FIELDS(CMapNavData)
    FIELD(CDmMemberElement<CDmeNavData>, m_NavData, {}, .key = "navData",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW) // only while the file is written and read
    END_FIELDS

    const CNavGenParams& GetSettings() const { return m_Settings; }
    void SetSettings(const CNavGenParams& settings);
    const CNavMeshHolder& GetResult() const { return *m_pResult; }
    void SetResult(std::unique_ptr<CNavMeshHolder> result); // of the generator; no part of the file
    // That step of the generator instead of the mesh; -1 for the mesh.
    void ShowStage(int stage);
    // One of the generator's meshes alone, until a stage is shown; nothing when there is none of that number.
    void ShowDebugMesh(int mesh);
    const NavPreview_t& GetPreview(); // up to date

    CUtlString GetDisplayName() const override { return "Nav mesh Recast"; }
    bool IsShownByDocument(const CMapDoc& document) const override; // only directly in the map
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override; // the step that is shown
    void Render(CToolRenderContext& context) override;
    void CopyFrom(const CMapNode& source, uint32_t flags) override;
    void PreSaveToFile() override;
    void PostSaveToFile() override;
    void PostLoadFromFile() override;

private:
    CNavGenParams m_Settings;
    std::unique_ptr<CNavMeshHolder> m_pResult = std::make_unique<CNavMeshHolder>();
    NavPreview_t m_Preview;
    int m_nStage = -1;
    std::optional<int> m_DebugMesh; // instead of the stage
    bool m_bPreviewOutdated = true;
};
