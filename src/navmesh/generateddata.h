#pragma once
// What the generator of a map's navigation hands to the mesh.

#include "mathlib/vector.h"
#include "navmesh/genparams.h"

struct NavGeneratedConnection_t {
    int32_t polygon = -1;
    uint8_t side = 0; // of that polygon
    bool disabled = false;
};

struct NavGeneratedPolygon_t {
    CUtlVector<int32_t> vertices;                        // at most four
    CUtlVector<NavGeneratedConnection_t> connections[4]; // of each side
    bool isSteep = false;
    bool isMarked = false;
    uint8_t hull = 0;
};

struct NavGeneratedLadder_t {
    Vector top, bottom;
    Vector normal; // where one faces the ladder from
    float width = 0;
    int32_t areas[7] = {-1, -1, -1, -1, -1, -1, -1}; // polygons, by CNavLadder's slots
};

// A way for special movement, such as a jump.
struct NavLinkRecord_t {
    Vector m_vecStart, m_vecEnd;
    uint8_t m_Data[48] = {};    // the game's
    uint32_t m_nValue = 0xffff; // the game's, not stored
    bool m_bDisabled = false;
};

struct NavGeneratedMesh_t {
    CNavGenParams params;
    CUtlVector<Vector> vertices;
    CUtlVector<NavGeneratedPolygon_t> polygons;
    CUtlVector<NavGeneratedLadder_t> ladders;
    CUtlVector<NavLinkRecord_t> links;
};
