#pragma once
// A navigation mesh as editors show it, with the steps that the generator took to it.
//
// Everything is asked for by index. What isn't there is 0, null or at the origin.

#include "mathlib/color.h"
#include "navmesh/navmesh.h"

struct NavDebugPolygon_t {
    CUtlVector<int32_t> vertices;
    uint8_t tag = 0; // chooses the colour
};

struct NavDebugStage_t {
    CUtlString name;
    CUtlVector<Vector> vertices;
    CUtlVector<NavDebugPolygon_t> polygons;
};

// Triangles that the generator shows in its own colours.
struct NavDebugMesh_t {
    struct Vertex {
        Vector position;
        Color color;
    };
    CUtlVector<Vertex> vertices;
    CUtlVector<int32_t> indices; // three for each triangle
};

struct NavBounds_t {
    Vector mins{FLT_MAX, FLT_MAX, FLT_MAX}, maxs{-FLT_MAX, -FLT_MAX, -FLT_MAX};

    void Add(const Vector& point) { mins = VectorMin(mins, point), maxs = VectorMax(maxs, point); }
};

class CNavMeshHolder {
public:
    explicit CNavMeshHolder(std::unique_ptr<CNavMesh> mesh = std::make_unique<CNavMesh>()) : m_pMesh(std::move(mesh)) {}

    CNavMesh& GetMesh() const { return *m_pMesh; }
    NavBounds_t ComputeAreaBounds() const; // inside out without areas
    NavBounds_t ComputeBounds() const;     // of areas and stages, and never thinner than 0.001

    // --- Areas ---

    int GetAreaCount() const { return m_pMesh->GetAreas().Count(); }
    uint32_t GetAreaAttributes(int area) const;
    Vector GetAreaNormal(int area) const;
    int GetAreaCornerCount(int area) const; // 4 for an area without a polygon, whose corners are at the origin
    Vector GetAreaCorner(int area, int corner) const;
    CNavPoly::Side GetAreaEdge(int area, int side) const;
    int GetAreaConnectionCount(int area) const; // of all sides
    int GetAreaSideConnectionCount(int area, int side) const;
    const CUtlVector<NavConnect_t>* GetAreaSideConnections(int area, int side) const; // null when there are none

    // --- Ladders ---

    int GetLadderCount() const { return m_pMesh->GetLadders().Count(); }
    Vector GetLadderTop(int ladder) const;
    Vector GetLadderBottom(int ladder) const;
    int GetLadderConnectionCount(int ladder) const;

    // --- Stages and other views of the generator ---

    CUtlVector<NavDebugStage_t> m_debugStages;
    CUtlVector<NavDebugMesh_t> m_debugMeshes;

    int GetDebugStagePolygonCount(int stage) const;
    int GetDebugPolygonVertexCount(int stage, int polygon) const;
    const Vector* GetDebugPolygonVertex(int stage, int polygon, int corner) const;
    uint8_t GetDebugPolygonTag(int stage, int polygon) const;

private:
    const CNavArea* FindArea(int area) const;
    const CNavLadder* FindLadder(int ladder) const;
    const NavDebugPolygon_t* FindPolygon(int stage, int polygon) const;

    std::unique_ptr<CNavMesh> m_pMesh;
};

// Walks over the areas that a ladder connects:
//
//   for (NavLadderConnectionIterator i(holder, ladder); !i.IsDone(); i.Next()) …
class NavLadderConnectionIterator {
public:
    NavLadderConnectionIterator(const CNavMeshHolder& holder, int ladder);

    void Next();
    bool IsDone() const { return m_nSlot == CNavLadder::SLOT_COUNT; }
    int GetSlot() const { return m_nSlot; }
    int GetAreaIndex() const; // -1 at the end

private:
    const CNavLadder* m_pLadder = nullptr;
    int m_nSlot = -1;
};
