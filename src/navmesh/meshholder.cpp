/*
 * Gives access by index to the areas and ladders of a mesh and to the polygons of its debug
 * stages. The getters go through FindArea, FindLadder or FindPolygon, and where there is no such
 * entry they answer with zero, null or a default value instead of failing. Callers that must tell
 * a missing entry from an empty one have to check the index themselves. The mesh pointer is used
 * without a check, so a mesh must be set before areas, ladders or bounds are asked for.
 */
#include "navmesh/meshholder.h"

#include <algorithm>

// The pointer leads into the list itself and is good only until the list changes.
template <class T> static const T* Find(const CUtlVector<T>& list, int index) {
    return list.IsValidIndex(index) ? &list[index] : nullptr;
}

// --- Areas ----------------------------------------------------------------------------------------------

const CNavArea* CNavMeshHolder::FindArea(int area) const {
    // The list holds owning pointers, so the first step finds the slot and the second the area in
    // it.
    const auto* found = Find(m_pMesh->GetAreas(), area);
    return found ? found->get() : nullptr;
}

uint32_t CNavMeshHolder::GetAreaAttributes(int area) const {
    const CNavArea* found = FindArea(area);
    // 0 is also the answer for an area without attributes.
    return found ? found->m_attributeFlags : 0;
}
Vector CNavMeshHolder::GetAreaNormal(int area) const {
    const CNavArea* found = FindArea(area);
    return found ? found->m_normal : Vector();
}
int CNavMeshHolder::GetAreaCornerCount(int area) const {
    const CNavArea* found = FindArea(area);
    return found ? found->GetSideCount() : 0;
}
// Side i begins at corner i, so the start of the side is the corner.
Vector CNavMeshHolder::GetAreaCorner(int area, int corner) const { return GetAreaEdge(area, corner).start; }
CNavPoly::Side CNavMeshHolder::GetAreaEdge(int area, int side) const {
    const CNavArea* found = FindArea(area);
    return found ? found->GetSide(side) : CNavPoly::Side();
}

int CNavMeshHolder::GetAreaConnectionCount(int area) const {
    int count = 0;
    // Goes by the area's own number of sides, so a triangle is asked for three; a missing area has
    // none and gives 0.
    for (int side = 0; side < GetAreaCornerCount(area); ++side) count += GetAreaSideConnectionCount(area, side);
    return count;
}
int CNavMeshHolder::GetAreaSideConnectionCount(int area, int side) const {
    const CUtlVector<NavConnect_t>* connections = GetAreaSideConnections(area, side);
    return connections ? connections->Count() : 0;
}
const CUtlVector<NavConnect_t>* CNavMeshHolder::GetAreaSideConnections(int area, int side) const {
    const CNavArea* found = FindArea(area);
    // A side without connections gives null as well, so a list that is returned has at least one
    // entry.
    if (!found || side < 0 || side >= CNavArea::SIDE_COUNT || found->m_connect[side].IsEmpty()) return nullptr;
    return &found->m_connect[side];
}

// --- Ladders --------------------------------------------------------------------------------------------

const CNavLadder* CNavMeshHolder::FindLadder(int ladder) const {
    const auto* found = Find(m_pMesh->GetLadders(), ladder);
    return found ? found->get() : nullptr;
}

Vector CNavMeshHolder::GetLadderTop(int ladder) const {
    const CNavLadder* found = FindLadder(ladder);
    return found ? found->m_top : Vector();
}
Vector CNavMeshHolder::GetLadderBottom(int ladder) const {
    const CNavLadder* found = FindLadder(ladder);
    return found ? found->m_bottom : Vector();
}
int CNavMeshHolder::GetLadderConnectionCount(int ladder) const {
    int count = 0;
    // Counts by walking, so the number always agrees with the steps a caller's own iterator takes.
    for (NavLadderConnectionIterator i(*this, ladder); !i.IsDone(); i.Next()) ++count;
    return count;
}

NavLadderConnectionIterator::NavLadderConnectionIterator(const CNavMeshHolder& holder, int ladder) {
    const auto& ladders = holder.GetMesh().GetLadders();
    if (ladders.IsValidIndex(ladder)) m_pLadder = ladders[ladder].get();
    // Moves on to the first slot in use, so a new iterator can be read at once unless it is done.
    Next();
}
void NavLadderConnectionIterator::Next() {
    // Without a ladder the iterator goes straight to its end, which also keeps the loop below from
    // using the null pointer.
    if (!m_pLadder) m_nSlot = CNavLadder::SLOT_COUNT;
    if (IsDone()) return;
    // Steps before it looks, or it would stay on the present slot forever. With connections in
    // slots 1 and 4 alone, a call at 1 passes 2 and 3 and stops at 4, and the next one runs to the
    // end. IsDone is asked first so that no slot past the last is looked up.
    do ++m_nSlot;
    while (!IsDone() && !m_pLadder->GetConnection(m_nSlot));
}
int NavLadderConnectionIterator::GetAreaIndex() const {
    // Next stops only at slots with a connection, so the pointer needs no check here.
    return IsDone() ? -1 : m_pLadder->GetConnection(m_nSlot)->m_index;
}

// --- Stages ---------------------------------------------------------------------------------------------

const NavDebugPolygon_t* CNavMeshHolder::FindPolygon(int stage, int polygon) const {
    const NavDebugStage_t* found = Find(m_debugStages, stage);
    // The stage has to be found first, since polygon indices count within their own stage.
    return found ? Find(found->polygons, polygon) : nullptr;
}

int CNavMeshHolder::GetDebugStagePolygonCount(int stage) const {
    const NavDebugStage_t* found = Find(m_debugStages, stage);
    return found ? found->polygons.Count() : 0;
}
int CNavMeshHolder::GetDebugPolygonVertexCount(int stage, int polygon) const {
    const NavDebugPolygon_t* found = FindPolygon(stage, polygon);
    return found ? found->vertices.Count() : 0;
}
const Vector* CNavMeshHolder::GetDebugPolygonVertex(int stage, int polygon, int corner) const {
    const NavDebugPolygon_t* found = FindPolygon(stage, polygon);
    // A polygon stores indices into the vertices of its stage, so a corner takes two lookups: with
    // the vertices {5, 2, 9}, corner 1 is position 2 of the stage.
    const int32_t* vertex = found ? Find(found->vertices, corner) : nullptr;
    // The stage can be indexed directly here, because a vertex was found only if the stage exists.
    // The index stored in the polygon is still checked, and null is returned when it is out of
    // range.
    return vertex ? Find(m_debugStages[stage].vertices, *vertex) : nullptr;
}
uint8_t CNavMeshHolder::GetDebugPolygonTag(int stage, int polygon) const {
    const NavDebugPolygon_t* found = FindPolygon(stage, polygon);
    return found ? found->tag : 0;
}

// --- Bounds ---------------------------------------------------------------------------------------------

NavBounds_t CNavMeshHolder::ComputeAreaBounds() const {
    NavBounds_t bounds;
    for (const auto& area : m_pMesh->GetAreas()) { // the bounds of one without a polygon are inside out
        bounds.mins = VectorMin(bounds.mins, area->m_mins);
        bounds.maxs = VectorMax(bounds.maxs, area->m_maxs);
    }
    return bounds;
}

NavBounds_t CNavMeshHolder::ComputeBounds() const {
    // Starts from the areas and is then widened by the debug stages, whose polygons may reach
    // beyond them.
    NavBounds_t bounds = ComputeAreaBounds();
    for (const NavDebugStage_t& stage : m_debugStages)
        for (const NavDebugPolygon_t& polygon : stage.polygons)
            for (int32_t vertex : polygon.vertices)
                if (const Vector* position = Find(stage.vertices, vertex)) bounds.Add(*position);
    // Halving before adding keeps the sum of two very large coordinates from overflowing.
    const Vector center = bounds.mins / 2 + bounds.maxs / 2, margin{0.0005f, 0.0005f, 0.0005f};
    // Gives a flat box some thickness: a mesh lying wholly at z 64 gets bounds from about 63.9995
    // to 64.0005. A box that is already thicker stays as it is.
    bounds.Add(center - margin);
    bounds.Add(center + margin);
    return bounds;
}
