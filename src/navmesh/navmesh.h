#pragma once
// The navigation of a map: areas for one or more hulls, ladders between them, and links for special movement.
//
//   CNavMesh mesh;
//   if (mesh.Load(file.View()) != NAV_LOAD_OK) … // the log says why
//   const CNavArea* area = mesh.GetNavAreaByID(id);
//
// CNavEditMesh is what designers edit. Nothing here may be used by two threads at a time.

#include "morv0/containers.h"
#include "navmesh/generateddata.h"
#include "navmesh/navarea.h"
#include "navmesh/navareagrid.h"
#include "navmesh/navladder.h"
#include "navmesh/placenames.h"

#include <memory>

enum NavLoadResult_t : int {
    NAV_LOAD_OK = 0,
    NAV_LOAD_INVALID = 1, // no navigation file, a damaged one, or one without areas
    NAV_LOAD_UNKNOWN_VERSION = 2,
};

// The part of an area's side through which one gets to a neighbour, in fractions of the side.
struct NavSidePortal_t {
    float start = 0, end = 0;
    int connection = 0; // in this side's list
    int reverse = -1;   // in the neighbour's list; -1 for none
    CNavArea* neighbour = nullptr;
    int side = 0, neighbourSide = 0;
};

class CNavMesh {
public:
    CNavMesh();
    virtual ~CNavMesh() = default;
    CNavMesh(const CNavMesh&) = delete;
    CNavMesh& operator=(const CNavMesh&) = delete;

    void Reset(); // everything but the place names and the parameters

    // Each replaces what the mesh held; it is empty after a failure.
    NavLoadResult_t Load(std::string_view file);
    bool ConstructFromGeneratedData(const NavGeneratedMesh_t& generated);

    const CUtlVector<std::unique_ptr<CNavArea>>& GetAreas() const { return m_areas; }
    const CUtlVector<std::unique_ptr<CNavLadder>>& GetLadders() const { return m_ladders; }
    const CUtlVector<NavLinkRecord_t>& GetLinkRecords() const { return m_linkRecords; }
    const CNavGenParams& GetGenParams() const { return m_genParams; }
    const NavGeometryManager& GetGeometry() const { return m_geometry; }
    const CNavAreaGrid& GetGrid() const { return m_grid; }
    const CNavPlaceDirectory& GetPlaceDirectory() const { return m_placeDirectory; }
    bool IsLoaded() const { return m_isLoaded; }
    bool IsAnalyzed() const { return m_isAnalyzed; }

    CNavArea* GetNavAreaByID(uint32_t id) const; // null when there is none
    CNavLadder* FindLadderByID(uint32_t id) const;

    // --- Changes, area by area ---

    // A new area, or the one given, at the end of the list. AddNavArea makes it known by its id and its place, once it
    // has both. Games whose areas know more override this, and give theirs.
    virtual CNavArea& CreateNavArea(int polygon, std::unique_ptr<CNavArea> area = nullptr);
    int AddGeometryPolygon(CNavArea& area, std::span<const Vector> corners); // -1 for more than four
    void AddNavArea(CNavArea& area);
    void DestroyNavArea(CNavArea* area); // the last area takes its index
    void DestroyLadder(CNavLadder* ladder);
    // Removes all connections to areas with no index, and returns those areas.
    CUtlVector<CNavArea*> CollectDetachedAreas();

    // --- Connections ---

    // The neighbours of a side that lead back through it, by where their portals start.
    CUtlVector<NavSidePortal_t> ComputePortals(const CNavArea& area, int side) const;
    // Where portals of a side overlap, removes the connection to the neighbour that lies farther away.
    void ResolveOverlappingPortals();
    void ValidateConnections() const; // logs what doesn't fit together

    CUtlString m_sFileName; // for messages

private:
    friend CNavArea;
    friend CNavLadder;
    void MapId(CNavArea& area);
    void ReadFile(CUtlBuffer& buf, uint32_t version);
    bool AddAreasToGrid();
    void PostLoad();

    // Areas refer to the geometry, and ladders to areas.
    NavGeometryManager m_geometry;
    CUtlVector<std::unique_ptr<CNavArea>> m_areas;
    CUtlVector<std::unique_ptr<CNavLadder>> m_ladders;
    CUtlHashtable<uint32_t, CNavArea*> m_areaIdMap;
    CNavAreaGrid m_grid;
    CUtlVector<NavLinkRecord_t> m_linkRecords;
    CNavGenParams m_genParams;
    CUtlVector<CUtlString> m_placeNames;
    CNavPlaceDirectory m_placeDirectory;
    uint32_t m_nextAreaId = 1, m_nextLadderId = 1;
    bool m_isLoaded = false, m_isAnalyzed = true;
};
