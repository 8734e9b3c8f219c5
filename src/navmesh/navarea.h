#pragma once
// A walkable area of a navigation mesh, with the ways that lead out of it and into it.

#include "navmesh/navpoly.h"

class CNavArea;
class CNavLadder;
class CNavMesh;
class CUtlBuffer;
class KeyValues;
struct NavGeneratedPolygon_t;

enum NavAttributeFlags_t : uint32_t {
    NAV_STEEP = 0x8000,         // portals are measured along the slope, not from above
    NAV_MARKED = 0x10000,       // by the generator
    NAV_STORED_FLAGS = 0x1F002, // what files keep
};
enum NavStatusFlags_t : uint32_t {
    NAV_KEEP = 0x40,          // DestroyNavArea leaves the area alone
    NAV_HAS_LADDERS = 0x1000, // or had them
};
enum NavLadderDirection_t : int { NAV_LADDER_UP, NAV_LADDER_DOWN };

struct NavConnect_t {
    static constexpr uint8_t UNKNOWN_EDGE = 0xff;

    CNavArea* m_area = nullptr;    // null while a file is being read:
    uint32_t m_id = 0;             // then this is the area's id
    uint8_t m_edge = UNKNOWN_EDGE; // the side of the other area
};
bool HasArea(const CUtlVector<NavConnect_t>& connections, const CNavArea& area);

// What two sides have in common, as points of the first.
struct NavPortal_t {
    Vector first, second; // from the end of the side to its start
    float width = 0;
};

class CNavArea : public CNavPoly {
public:
    static constexpr int SIDE_COUNT = NavCorners_t::MAX_COUNT;

    explicit CNavArea(CNavMesh& mesh); // takes the mesh's next id; the mesh's CreateNavArea adds it
    virtual ~CNavArea() = default;
    CNavArea(const CNavArea&) = delete;
    CNavArea& operator=(const CNavArea&) = delete;

    // For games whose areas know more.
    virtual void SetPlace(uint32_t /*place*/) {}
    virtual void Refresh(bool /*validate*/) {}

    bool IsInMesh() const { return m_index >= 0; }
    void RemapIndex(std::span<const int> newIndices);           // an index beyond the list stays
    void MergeAttributes(const CNavArea* a, const CNavArea* b); // of b only together with a
    void SaveToKeyValues(KeyValues& keys) const;
    void LoadFromKeyValues(const KeyValues& keys);
    void Dump(CUtlBuffer& buf) const; // as text for people

    // --- Connections ---

    bool IsConnected(const CNavArea& other, int side) const; // always true for the area itself
    void AddIncomingConnection(CNavArea& from, int side, uint8_t edge);
    // Of each side one connection to the other area. Where that one still leads here, it becomes an incoming one. False
    // when nothing was removed, or when the other area didn't know of it.
    bool RemoveConnection(CNavArea& other);
    void DisconnectAll();            // from areas and ladders
    void RemoveInvalidConnections(); // to areas that are no longer in the mesh
    NavPortal_t ComputePortal(const CNavArea& other, int side, int otherSide) const;

    // --- Ladders ---

    void AddLadder(CNavLadder* ladder, NavLadderDirection_t direction); // takes it out of the other direction
    void RemoveLadder(const CNavLadder* ladder);

    // --- Files and generated data ---

    // Reads a record. The corners are those of files that have no common geometry, before version 31. False when the
    // version has nothing behind what was read.
    bool Load(const CNavMesh& mesh, CUtlBuffer& buf, uint32_t fileVersion, NavCorners_t& corners);
    void Save(CUtlBuffer& buf) const;
    void InitFromGeneratedPolygon(const NavGeneratedPolygon_t& polygon, const CNavMesh& mesh); // which has all areas
    // Finds the areas and ladders whose ids were read. False when some don't exist; these are left out.
    bool PostLoad(const CNavMesh& mesh);

    int m_index = -1; // in the mesh's list
    uint32_t m_id;
    uint32_t m_attributeFlags = 0; // NavAttributeFlags_t, and the game's
    uint32_t m_statusFlags = 0;    // NavStatusFlags_t, and the game's
    uint8_t m_hullIndex = 0;

    // For each side: the areas that one gets to, and those that lead here without a way back.
    CUtlVector<NavConnect_t> m_connect[SIDE_COUNT], m_incomingConnect[SIDE_COUNT];

    struct Ladder {
        CNavLadder* m_ladder = nullptr; // null while a file is being read; then there is its id
        uint32_t m_id = 0;
    };
    CUtlVector<Ladder> m_ladders[2]; // by NavLadderDirection_t

    // The mesh's grid notes here in which cells it has the area.
    struct CellRange {
        int minX = 0, minY = 0, maxX = -1, maxY = -1;
    } m_cells;
};

// The part of the segment p that q covers, seen from above, or against the normal. In fractions of p.
struct NavSegmentOverlap_t {
    float min = 0, max = 0;
};
NavSegmentOverlap_t ComputeSegmentOverlap2D(const Vector& p0, const Vector& p1, const Vector& q0, const Vector& q1);
NavSegmentOverlap_t ComputeSegmentOverlap(const Vector& p0, const Vector& p1, const Vector& q0, const Vector& q1,
                                          const Vector& normal);
