#pragma once
// The navigation mesh of a map as designers edit it: areas that are connected across their sides.
//
// From above, areas are rectangles along the axes; each corner has a height of its own. Corner 0 has the smallest x and
// y, and the others follow counter-clockwise. Side i runs from corner i to the next one, and so faces -Y, +X, +Y, -X.
//
// Connections come in pairs, there and back; one of them may be closed. Each belongs to a side of the area that it
// leads out of. An area may have tags, each of which is a property: a name with a value.
//
// Stale and invalid handles are allowed everywhere. They read as nothing, and changes do nothing to them.

#include "mathlib/matrix.h"
#include "mathlib/vector.h"
#include "navmesh/editmeshchanges.h"
#include "polygonmesh/elementtable.h"

#include <array>

class RayTracingEnvironment;

// The mesh as documents store it. Connections, areas and tags name each other by number, -1 for none; an area has four
// corners, and a first connection for each of its four sides.
struct NavEditMeshArrays_t {
    CUtlVector<int32_t> connectionsTargetArea, connectionsOpposite, connectionsNext, connectionsSide;
    CUtlVector<bool> connectionsTraversable;
    CUtlVector<int32_t> areasUniqueId, areasTag, areasConnections;
    CUtlVector<Vector> areasVertices;
    CUtlVector<int32_t> tagsPropertySet, tagsNext;
    CUtlVector<std::pair<CUtlString, CUtlString>> properties; // names and values
};

class CNavEditMesh {
public:
    static constexpr int SIDE_COUNT = 4;
    using Corners = std::array<Vector, SIDE_COUNT>;
    struct Edge {
        Vector start, end;
    };

    CNavEditMesh() = default;
    // A copy has the same handles. Listeners and changes stay with their mesh.
    CNavEditMesh(const CNavEditMesh& other) { *this = other; }
    CNavEditMesh& operator=(const CNavEditMesh& other);

    void SetChangeListener(INavEditMeshChangeListener* listener) { m_pChangeListener = listener; }
    void RemoveAll();

    // False when the arrays don't fit together. The mesh is then not to be edited.
    bool ConstructFromArrays(const NavEditMeshArrays_t& arrays);
    NavEditMeshArrays_t CopyToArrays() const;
    bool IsValid() const;

    // Adds a copy of everything, and gives the new areas in their order.
    CUtlVector<NavEditAreaHandle_t> AppendComponents(const CNavEditMesh& source);
    int FindOrAddProperty(TextView name, TextView value); // in any letter case

    // --- Areas ---

    int GetAreaCount() const { return m_Areas.Count(); }
    NavEditAreaHandle_t GetAreaHandle(int index) const { return m_Areas.GetHandleByDataIndex(index); }
    CUtlVector<NavEditAreaHandle_t> GetAllAreaHandles() const { return m_Areas.GetAllHandles(); }
    // By corners whose height may differ by 1. Touching is enough.
    CUtlVector<NavEditAreaHandle_t> GetAreasInBox(const Vector& mins, const Vector& maxs) const;

    uint32_t GetAreaUniqueId(NavEditAreaHandle_t area) const { return m_Areas[area].uniqueId; }
    uint32_t GetAreaFlags(NavEditAreaHandle_t area) const { return m_Areas[area].flags; } // bit 0: isn't drawn
    NavEditTagHandle_t GetAreaTag(NavEditAreaHandle_t area) const { return m_Areas[area].tag; }
    const Corners& GetAreaCorners(NavEditAreaHandle_t area) const { return m_Areas[area].corners; }
    Vector GetAreaCorner(NavEditAreaHandle_t area, int corner) const { return GetAreaSideEdge(area, corner).start; }
    Edge GetAreaSideEdge(NavEditAreaHandle_t area, int side) const;
    Vector GetAreaNormal(NavEditAreaHandle_t area) const;

    // Moves an area that was turned by `quadrant` quarters, counter-clockwise from above, to where its corners now are.
    void SetAreaVertices(NavEditAreaHandle_t area, const Corners& corners, int quadrant);
    // Turns the sides with their connections, and makes the area a rectangle again. Other quadrants than 1 to 3 don't
    // turn it.
    void RotateAreaSides(NavEditAreaHandle_t area, int quadrant);

    // --- Connections ---

    CUtlVector<NavEditConnectionHandle_t> GetAllConnectionHandles() const { return m_Connections.GetAllHandles(); }
    NavEditConnectionHandle_t GetFirstAreaConnection(NavEditAreaHandle_t area, int side) const;
    NavEditConnectionHandle_t GetNextConnection(NavEditConnectionHandle_t c) const { return m_Connections[c].next; }
    NavEditConnectionHandle_t GetOppositeConnection(NavEditConnectionHandle_t c) const {
        return m_Connections[c].opposite;
    }
    CUtlVector<NavEditConnectionHandle_t> GetSideConnections(NavEditAreaHandle_t area, int side) const;
    NavEditConnectionHandle_t FindConnection(NavEditAreaHandle_t from, NavEditAreaHandle_t to) const;

    int GetConnectionSide(NavEditConnectionHandle_t c) const { return m_Connections[c].side; } // -1 for none
    NavEditAreaHandle_t GetConnectionTargetArea(NavEditConnectionHandle_t c) const { return m_Connections[c].target; }
    NavEditAreaHandle_t GetConnectionSourceArea(NavEditConnectionHandle_t c) const {
        return GetConnectionTargetArea(GetOppositeConnection(c));
    }
    bool IsConnectionTraversable(NavEditConnectionHandle_t c) const { return m_Connections[c].isTraversable; }
    bool IsConnectionOneWay(NavEditConnectionHandle_t c) const;

    // Returns the way from a to b. None when there is one already, for sides other than 0 to 3, and from an area to
    // itself. One way: b doesn't lead to a.
    NavEditConnectionHandle_t ConnectAreas(NavEditAreaHandle_t a, int sideOfA, NavEditAreaHandle_t b, int sideOfB,
                                           bool oneWay);
    void RemoveConnection(NavEditConnectionHandle_t connection); // with its way back

    // The part of a's side that b's side covers, seen from above.
    Edge ComputePortal(NavEditAreaHandle_t a, int sideOfA, NavEditAreaHandle_t b, int sideOfB) const;
    Edge GetConnectionPortal(NavEditConnectionHandle_t connection) const;

    // Connects the area with those that touch it, within the tolerance, along a side; and removes the area's
    // connections that no longer touch, or that only skip areas which lie between.
    void ConnectAreaToGeometricNeighbors(NavEditAreaHandle_t area, float tolerance);
    void ValidateAreaConnections(NavEditAreaHandle_t area);
    bool IsConnectionValid(NavEditConnectionHandle_t connection) const;
    // Whether one also gets there over other areas, all in the same direction.
    bool HasAlternativeRoute(NavEditConnectionHandle_t connection) const;

    // --- The whole mesh ---

    // Two triangles for each area, with its handle as their id. Ready for tracing.
    void BuildRayTracingEnvironment(RayTracingEnvironment& environment) const;

    struct Bounds {
        Vector mins, maxs, worldMins, worldMaxs;
    };
    // Of the corners as they are, and as the matrix moves them. All 0 without areas.
    Bounds ComputeBounds(const matrix3x4_t& toWorld) const;

private:
    friend CNavEditMeshChangeScope;

    struct Area {
        using Handle = NavEditAreaHandle_t;
        uint32_t uniqueId = 0;
        NavEditTagHandle_t tag;
        uint32_t flags = 0;
        NavEditConnectionHandle_t connections[SIDE_COUNT];
        Corners corners;
        Handle handle;
    };
    struct Tag {
        using Handle = NavEditTagHandle_t;
        int32_t property = -1;
        NavEditTagHandle_t next;
        Handle handle;
    };
    struct Connection {
        using Handle = NavEditConnectionHandle_t;
        NavEditAreaHandle_t target;
        NavEditConnectionHandle_t opposite, next;
        int32_t side = -1;
        bool isTraversable = false;
        Handle handle;
    };

    void MarkChanged(NavEditAreaHandle_t area, uint32_t flags);
    void AddConnectionToArea(NavEditAreaHandle_t area, NavEditConnectionHandle_t connection);
    void RemoveLeftoverConnections();
    void RemoveConnectionFromArea(NavEditAreaHandle_t area, NavEditConnectionHandle_t connection);

    uint32_t m_nNextUniqueId = 1;
    CMeshElementTable<Area> m_Areas;
    CMeshElementTable<Tag> m_Tags;
    CMeshElementTable<Connection> m_Connections;
    CUtlVector<std::pair<CUtlString, CUtlString>> m_Properties;
    INavEditMeshChangeListener* m_pChangeListener = nullptr;
    CNavEditMeshChangeScope* m_pCurrentScope = nullptr; // the outermost
};

// How many quarters a matrix turns things about the vertical, counter-clockwise; -1 when it does anything else to them
// than that and moving them.
int GetYawQuadrant(const matrix3x4_t& matrix);
