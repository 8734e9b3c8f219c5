/*
 * Keeps the areas and ladders of a mesh, and the two indexes over its areas, the id map and the
 * grid, in step with each other. The list owns an area, the map and the grid only find it. An area
 * joins the list first, through CreateNavArea, and the indexes later, once it has an id and a
 * place; when destroyed it leaves the indexes before the list frees it.
 */
#include "navmesh/navmesh.h"

#include "morv0/logging.h"

#include <algorithm>

CNavMesh::CNavMesh() : m_placeNames(LoadNavPlaceNames()) {}

void CNavMesh::Reset() {
    // What refers to areas goes before them, and the geometry that they refer to goes after, so
    // nothing is left pointing at freed memory on the way.
    m_grid.Clear();
    m_areaIdMap.RemoveAll();
    m_ladders.clear();
    m_areas.clear();
    m_linkRecords.clear();
    m_geometry.Clear();
    m_nextAreaId = m_nextLadderId = 1;
    m_isAnalyzed = true;
    m_isLoaded = false;
}

CNavArea* CNavMesh::GetNavAreaByID(uint32_t id) const {
    const int slot = m_areaIdMap.Find(id, HashInt(id));
    return slot < 0 ? nullptr : m_areaIdMap.Value(slot);
}

CNavLadder* CNavMesh::FindLadderByID(uint32_t id) const {
    if (id == 0) return nullptr;
    const auto found = std::ranges::find(m_ladders, id, [](const auto& ladder) { return ladder->m_id; });
    return found == m_ladders.end() ? nullptr : found->get();
}

// --- Changes --------------------------------------------------------------------------------------------

CNavArea& CNavMesh::CreateNavArea(int polygon, std::unique_ptr<CNavArea> area) {
    if (!area) area = std::make_unique<CNavArea>(*this);
    area->m_index = m_areas.Count();
    area->SetPolygon(polygon);
    return *m_areas.emplace_back(std::move(area));
}

int CNavMesh::AddGeometryPolygon(CNavArea& area, std::span<const Vector> corners) {
    const int polygon = m_geometry.AddPolygon(corners);
    if (polygon >= 0) area.SetPolygon(polygon);
    return polygon;
}

void CNavMesh::MapId(CNavArea& area) {
    // A second area with the same id takes over the entry, and mapping the same area again changes
    // nothing, which lets the loader map early and AddNavArea repeat it.
    m_areaIdMap.Value(m_areaIdMap.FindOrInsert(area.m_id, HashInt(area.m_id))) = &area;
}

void CNavMesh::AddNavArea(CNavArea& area) {
    m_grid.AddArea(area);
    MapId(area);
}

void CNavMesh::DestroyNavArea(CNavArea* area) {
    if (!area || area->m_statusFlags & NAV_KEEP) return;
    area->DisconnectAll();
    m_grid.RemoveArea(*area);
    // Where two areas share an id, the entry may belong to the other one and has to stay.
    if (GetNavAreaByID(area->m_id) == area) m_areaIdMap.Remove(area->m_id, HashInt(area->m_id));
    int index = area->m_index;
    if (!area->IsInMesh()) // a detached one is still in the list
        index = int(std::ranges::find(m_areas, area, &std::unique_ptr<CNavArea>::get) - m_areas.begin());
    // Files may connect areas twice, through different sides, or with ladders that they don't know.
    area->m_index = -1;
    for (const auto& other : m_areas) other->RemoveInvalidConnections();
    for (const auto& ladder : m_ladders) std::ranges::replace(ladder->m_connections, area, nullptr);
    m_areas.FastRemove(index);
    // With five areas, removing index 1 moves the area at 4 to 1, and it has to learn that. If the
    // last one was removed, the index is no longer valid and nothing has moved.
    if (m_areas.IsValidIndex(index)) m_areas[index]->m_index = index;
}

void CNavMesh::DestroyLadder(CNavLadder* ladder) {
    if (!ladder) return;
    ladder->DisconnectAll();
    std::erase_if(m_ladders, [&](const auto& other) { return other.get() == ladder; });
}

CUtlVector<CNavArea*> CNavMesh::CollectDetachedAreas() {
    CUtlVector<CNavArea*> detached;
    for (const auto& area : m_areas) {
        if (area->IsInMesh())
            area->RemoveInvalidConnections();
        else
            detached.push_back(area.get());
    }
    return detached;
}
