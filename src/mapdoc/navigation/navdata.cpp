/*
 * Holds the settings and the result of generating a navigation mesh, and shows one stage or debug
 * mesh of it. A new result or another choice of what to show only marks the preview outdated;
 * GetPreview builds it when next asked. The settings live in m_Settings, and a CDmeNavData element
 * carries them only through files: PreSaveToFile fills it, PostSaveToFile and PostLoadFromFile
 * destroy it.
 */
#include "mapdoc/hittest.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/navigation/navnodes.h"
#include "morv0/logging.h"

CLASS(CMapNavData, CMapNode, .label = "Nav mesh Recast")

void CMapNavData::SetSettings(const CNavGenParams& settings) {
    if (settings == m_Settings) return;
    MarkModified();
    m_Settings = settings;
    OnNodeChanged(MAPNODE_DATA_CHANGED);
}

void CMapNavData::CopyFrom(const CMapNode& source, uint32_t flags) {
    CMapNode::CopyFrom(source, flags); // which marks it
    if (const auto* node = ElementCast<CMapNavData>(const_cast<CMapNode*>(&source))) m_Settings = node->m_Settings;
}

// --- Views ----------------------------------------------------------------------------------------------

void CMapNavData::SetResult(std::unique_ptr<CNavMeshHolder> result) {
    // Null becomes an empty holder, since the preview, the bounds and the hit test dereference
    // m_pResult without asking.
    m_pResult = result ? std::move(result) : std::make_unique<CNavMeshHolder>();
    m_bPreviewOutdated = true;
    OnNodeChanged(MAPNODE_CHANGED);
}

void CMapNavData::ShowStage(int stage) {
    m_nStage = stage;
    m_DebugMesh.reset();
    m_bPreviewOutdated = true;
    InvalidateRenderables();
}

void CMapNavData::ShowDebugMesh(int mesh) {
    // Has to come first, since ShowStage resets m_DebugMesh. Stage -1 is no valid index, so
    // HitTestOwnContent finds nothing while a debug mesh is shown.
    ShowStage(-1);
    m_DebugMesh = mesh;
}

const NavPreview_t& CMapNavData::GetPreview() {
    if (!std::exchange(m_bPreviewOutdated, false)) return m_Preview;
    if (!m_DebugMesh)
        m_Preview = BuildNavPreview(*m_pResult, m_nStage);
    else if (m_pResult->m_debugMeshes.IsValidIndex(*m_DebugMesh))
        m_Preview = BuildNavPreview(m_pResult->m_debugMeshes[*m_DebugMesh]);
    else
        m_Preview = {};
    return m_Preview;
}

bool CMapNavData::IsShownByDocument(const CMapDoc& document) const {
    // A node deeper down, or in the world of another map that this document shows, isn't shown.
    return !GetParent() || GetParent() == document.GetWorld();
}

void CMapNavData::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    const NavBounds_t bounds = m_pResult->ComputeBounds();
    // The result's positions go into both boxes as they are, without the node's transform, just as
    // Render draws them.
    world.AddBox(bounds.mins, bounds.maxs);
    local.AddBox(bounds.mins, bounds.maxs);
}

void CMapNavData::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    if (!m_pResult->m_debugStages.IsValidIndex(m_nStage)) return;
    const NavPreviewLayer_t& areas = GetPreview().areas;
    RayTracingEnvironment environment;
    for (int i = 0; i + 2 < areas.triangles.Count(); i += 3)
        environment.AddTriangle(i / 3,
                                areas.vertices[areas.triangles[i]].position,
                                areas.vertices[areas.triangles[i + 1]].position,
                                areas.vertices[areas.triangles[i + 2]].position,
                                {});
    environment.SetupAccelerationStructure();
    matrix3x4_t inverse;
    MatrixInverseGeneral(transform, inverse);
    // The query goes into the space of the result for the trace and back afterwards, as the caller
    // goes on with the same query.
    query.Transform(inverse);
    query.TraceRayTracer(environment, this);
    query.Transform(transform);
}

// --- Files ----------------------------------------------------------------------------------------------

void CMapNavData::PreSaveToFile() {
    CMapNode::PreSaveToFile();
    if (!m_NavData) m_NavData = g_pDataModel->CreateElement<CDmeNavData>("navData", GetFileId());
    if (m_NavData)
        m_NavData->SetFromSettings(m_Settings);
    else
        Warning("Settings of \"%s\" can't be saved: their type of data isn't known.\n", GetName());
}

void CMapNavData::PostSaveToFile() {
    CMapNode::PostSaveToFile();
    if (m_NavData) g_pDataModel->DestroyElement(m_NavData->GetHandle());
    m_NavData = nullptr;
}

void CMapNavData::PostLoadFromFile() {
    CMapNode::PostLoadFromFile();
    // A file without this element leaves the settings as they are.
    if (!m_NavData) return;
    m_Settings = m_NavData->GetSettings();
    g_pDataModel->DestroyElement(m_NavData->GetHandle());
    m_NavData = nullptr;
}
