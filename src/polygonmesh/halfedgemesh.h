#pragma once
// A surface of vertices, half-edges and faces, each with data of your own type, and the edits that keep it a surface.
//
//   CHalfEdgeMesh<Quadric, Nothing, Plane> mesh;
//   for (HalfEdgeHandle_t h : mesh.Ring(vertex)) Visit(mesh.GetHalfEdgeVertex(h));
//
// Every edge is a pair of half-edges that run opposite ways. A half-edge belongs to the corner of its face at the
// vertex where it ends. The next half-edge begins there: around the face, or along the open boundary for one without a
// face. An edge is named by its canonical half-edge, the one with the lower handle index.
//
// Handles that are invalid or stale read as elements without data and neighbours. Edits that fail return false or an
// invalid handle and leave the mesh as it was.
//
// Include halfedgemesh_impl.h for data types of your own. CPolygonMesh, the mesh with data streams, has its topology
// built already.

#include "polygonmesh/elementtable.h"

#include <array>
#include <utility>

template <class Data> struct HalfEdgeMeshVertex_t {
    using Handle = VertexHandle_t;
    HalfEdgeHandle_t outgoing; // any half-edge that begins here; invalid for an isolated vertex
    Data data{};
    Handle handle;
};

template <class Data> struct HalfEdgeMeshHalfEdge_t {
    using Handle = HalfEdgeHandle_t;
    VertexHandle_t vertex; // where it ends
    HalfEdgeHandle_t opposite, next;
    FaceHandle_t face; // invalid on an open side
    Data data{};
    Handle handle;
};

template <class Data> struct HalfEdgeMeshFace_t {
    using Handle = FaceHandle_t;
    HalfEdgeHandle_t firstHalfEdge;
    Data data{};
    Handle handle;
};

// Hears of every element as it comes, changes and goes, so that data kept elsewhere can follow. A source is an element
// whose data the new one takes over; it may be invalid.
class ITopologicalDataStore {
public:
    virtual void OnVertexAdded(VertexHandle_t vertex, VertexHandle_t source) = 0;
    virtual void OnVertexRemoved(VertexHandle_t vertex) = 0; // still there, as in the other removals
    virtual void OnEdgeAdded(HalfEdgeHandle_t a, HalfEdgeHandle_t b, HalfEdgeHandle_t sourceA,
                             HalfEdgeHandle_t sourceB) = 0;
    virtual void OnEdgeRemoved(HalfEdgeHandle_t edge) = 0;
    virtual void OnFaceAdded(FaceHandle_t face, FaceHandle_t source) = 0;
    virtual void OnFaceRemoved(FaceHandle_t face) = 0;
    virtual void OnFaceChanged(FaceHandle_t face) = 0;                               // its loop is about to change
    virtual void CopyFaceVertexData(HalfEdgeHandle_t to, HalfEdgeHandle_t from) = 0; // of one face
    virtual void CopyFaceVertexDataAcrossEdge(HalfEdgeHandle_t to) = 0; // for a new face: all but the displacement
    virtual void RemoveFaceVertexData(HalfEdgeHandle_t halfEdge) = 0;   // it has lost its face

protected:
    ~ITopologicalDataStore() = default;
};

enum class AddFaceResult {
    Success,
    TooFewVertices,
    EdgeIsTaken,       // a half-edge of the loop has a face
    VertexIsClosed,    // the vertex has edges, and faces on all sides
    VertexIsAmbiguous, // the vertex has several gaps that the face could fill
    EdgesAreSeparated, // two edges of the loop meet at a vertex with other edges in between
    TooManyElements
};
const char* GetAddFaceResultString(AddFaceResult result);

struct PolygonMeshAddFaceResult_t {
    AddFaceResult code = AddFaceResult::Success;
    FaceHandle_t face;     // the new one
    VertexHandle_t vertex; // at fault, as are the edges
    HalfEdgeHandle_t edge, secondEdge;
};

// A removed half-edge and the edge that took its place.
struct CollapsedHalfEdgePair_t {
    HalfEdgeHandle_t removed, replacement;
};

// Half-edges one after the other, from the first until it comes again. Ends early, and never runs on, in a mesh whose
// links are broken. Copy the handles before you change what is walked over.
template <class Mesh, HalfEdgeHandle_t (Mesh::*Step)(HalfEdgeHandle_t) const> class HalfEdgeWalk {
public:
    HalfEdgeWalk(const Mesh& mesh, HalfEdgeHandle_t first) : m_Mesh(mesh), m_First(first) {}

    struct End {};
    struct Iterator {
        const Mesh& mesh;
        HalfEdgeHandle_t first, current;
        int left;

        HalfEdgeHandle_t operator*() const { return current; }
        Iterator& operator++() {
            current = (mesh.*Step)(current);
            if (current == first || --left <= 0) current = {};
            return *this;
        }
        bool operator!=(End) const { return bool(current); }
    };
    Iterator begin() const {
        bool isThere = m_Mesh.m_HalfEdges.IsValid(m_First);
        return {m_Mesh, m_First, isThere ? m_First : HalfEdgeHandle_t{}, m_Mesh.m_HalfEdges.Count()};
    }
    End end() const { return {}; }

    int Count() const {
        int count = 0;
        for ([[maybe_unused]] HalfEdgeHandle_t h : *this) ++count;
        return count;
    }
    CUtlVector<HalfEdgeHandle_t> ToVector() const {
        CUtlVector<HalfEdgeHandle_t> halfEdges;
        for (HalfEdgeHandle_t h : *this) halfEdges.push_back(h);
        return halfEdges;
    }

private:
    const Mesh& m_Mesh;
    HalfEdgeHandle_t m_First;
};

template <class VertexData, class HalfEdgeData, class FaceData> class CHalfEdgeMesh {
public:
    using Vertex = HalfEdgeMeshVertex_t<VertexData>;
    using HalfEdge = HalfEdgeMeshHalfEdge_t<HalfEdgeData>;
    using Face = HalfEdgeMeshFace_t<FaceData>;

    // New elements begin with this data.
    explicit CHalfEdgeMesh(const VertexData& vertexData = {}, const HalfEdgeData& halfEdgeData = {},
                           const FaceData& faceData = {})
        : m_Vertices(Vertex{{}, vertexData, {}}), m_HalfEdges(HalfEdge{{}, {}, {}, {}, halfEdgeData, {}}),
          m_Faces(Face{{}, faceData, {}}) {}

    CMeshElementTable<Vertex> m_Vertices;
    CMeshElementTable<HalfEdge> m_HalfEdges;
    CMeshElementTable<Face> m_Faces;
    uint64_t m_nChangeCounter = 0; // goes up with every edit
    ITopologicalDataStore* m_pDataStore = nullptr;

    // --- Steps --------------------------------------------------------------------------------------------

    VertexHandle_t GetHalfEdgeVertex(HalfEdgeHandle_t h) const { return m_HalfEdges[h].vertex; } // where it ends
    VertexHandle_t GetHalfEdgeStart(HalfEdgeHandle_t h) const { return m_HalfEdges[m_HalfEdges[h].opposite].vertex; }
    FaceHandle_t GetHalfEdgeFace(HalfEdgeHandle_t h) const { return m_HalfEdges[h].face; }
    HalfEdgeHandle_t GetOppositeHalfEdge(HalfEdgeHandle_t h) const { return m_HalfEdges[h].opposite; }
    HalfEdgeHandle_t GetNextHalfEdge(HalfEdgeHandle_t h) const { return m_HalfEdges[h].next; }
    HalfEdgeHandle_t GetPrevHalfEdge(HalfEdgeHandle_t h) const; // takes a walk around the vertex or the face
    // The next half-edge that ends where h ends, and the neighbours of h among those that begin where it does.
    HalfEdgeHandle_t GetNextHalfEdgeAroundVertex(HalfEdgeHandle_t h) const {
        return m_HalfEdges[m_HalfEdges[h].next].opposite;
    }
    HalfEdgeHandle_t GetNextOutgoingHalfEdge(HalfEdgeHandle_t h) const {
        return m_HalfEdges[m_HalfEdges[h].opposite].next;
    }
    HalfEdgeHandle_t GetPrevOutgoingHalfEdge(HalfEdgeHandle_t h) const;

    HalfEdgeHandle_t GetFirstHalfEdgeOfFace(FaceHandle_t f) const { return m_Faces[f].firstHalfEdge; }
    HalfEdgeHandle_t GetOutgoingHalfEdgeOfVertex(VertexHandle_t v) const { return m_Vertices[v].outgoing; }
    HalfEdgeHandle_t GetIncomingHalfEdgeOfVertex(VertexHandle_t v) const {
        return m_HalfEdges[m_Vertices[v].outgoing].opposite;
    }

    // --- Walks --------------------------------------------------------------------------------------------

    using VertexWalk = HalfEdgeWalk<CHalfEdgeMesh, &CHalfEdgeMesh::GetNextOutgoingHalfEdge>;
    using LoopWalk = HalfEdgeWalk<CHalfEdgeMesh, &CHalfEdgeMesh::GetNextHalfEdge>;
    // The half-edges that begin at the vertex, and those that begin where h does, h first.
    VertexWalk Ring(VertexHandle_t v) const { return {*this, m_Vertices[v].outgoing}; }
    VertexWalk Ring(HalfEdgeHandle_t h) const { return {*this, h}; }
    // Those around the face, and those around whatever h runs along, h first.
    LoopWalk Loop(FaceHandle_t f) const { return {*this, m_Faces[f].firstHalfEdge}; }
    LoopWalk Cycle(HalfEdgeHandle_t h) const { return {*this, h}; }

    int GetFaceVertexCount(FaceHandle_t f) const { return Loop(f).Count(); }
    int GetVertexEdgeCount(VertexHandle_t v) const { return Ring(v).Count(); }

    // --- Edges --------------------------------------------------------------------------------------------

    // The canonical half-edge of h's edge.
    HalfEdgeHandle_t GetEdgeOfHalfEdge(HalfEdgeHandle_t h) const;
    HalfEdgeHandle_t GetEdgeOfVertex(VertexHandle_t v) const { return GetEdgeOfHalfEdge(m_Vertices[v].outgoing); }
    CUtlVector<HalfEdgeHandle_t> GetAllEdges() const; // by handle index
    // Where the half-edge begins and where it ends; the face on its own side and that on the other.
    std::pair<VertexHandle_t, VertexHandle_t> GetEdgeVertices(HalfEdgeHandle_t h) const {
        return {GetHalfEdgeStart(h), GetHalfEdgeVertex(h)};
    }
    std::pair<FaceHandle_t, FaceHandle_t> GetFacesOfEdge(HalfEdgeHandle_t h) const {
        return {m_HalfEdges[h].face, m_HalfEdges[m_HalfEdges[h].opposite].face};
    }
    FaceHandle_t GetFaceOfEdge(HalfEdgeHandle_t h) const; // on its own side if there is one, else on the other
    // Across the edge from f; for the invalid face that is the face at an open edge.
    FaceHandle_t GetOtherFaceOfEdge(HalfEdgeHandle_t h, FaceHandle_t f) const;

    // --- Searches around a vertex or a face ---------------------------------------------------------------

    HalfEdgeHandle_t FindHalfEdgeBetweenVertices(VertexHandle_t from, VertexHandle_t to) const;
    // Another half-edge with the same start and end, which no sound surface has.
    HalfEdgeHandle_t FindParallelHalfEdge(HalfEdgeHandle_t h) const;
    // The half-edge of the face that ends at the vertex; for the invalid face an open one.
    HalfEdgeHandle_t FindHalfEdgeOfFaceAtVertex(VertexHandle_t v, FaceHandle_t f) const;
    HalfEdgeHandle_t FindOpenIncomingHalfEdgeOfVertex(VertexHandle_t v) const;
    HalfEdgeHandle_t FindOpenOutgoingHalfEdgeOfVertex(VertexHandle_t v) const;
    int CountOpenOutgoingHalfEdges(VertexHandle_t v) const; // the gaps between the faces around the vertex
    // The half-edge before h, which begins at v.
    HalfEdgeHandle_t FindPrevHalfEdgeAroundVertex(VertexHandle_t v, HalfEdgeHandle_t h) const;
    VertexHandle_t FindVertexSharedByEdges(HalfEdgeHandle_t a, HalfEdgeHandle_t b) const;
    HalfEdgeHandle_t FindEdgeBetweenFaces(FaceHandle_t a, FaceHandle_t b) const;
    bool HaveCommonNeighbour(VertexHandle_t a, VertexHandle_t b) const;
    // An edge at the vertex has the face on both sides.
    bool HasEdgeInsideFaceAtVertex(VertexHandle_t v, FaceHandle_t f) const;
    // Halfway around a face with an even number of sides: on a quad the opposite one. A limit of 0 is none.
    HalfEdgeHandle_t GetHalfEdgeAcrossFace(HalfEdgeHandle_t h, int maxSides = 0) const;
    HalfEdgeHandle_t GetEdgeAcrossFace(FaceHandle_t f, HalfEdgeHandle_t edge) const; // either half-edge of it
    CUtlVector<HalfEdgeHandle_t> GetOpenEdges() const;
    // One for each corner at the vertex, but none for edges that end inside a face.
    CUtlVector<FaceHandle_t> GetFacesConnectedToVertex(VertexHandle_t v) const;

    // --- Adding -------------------------------------------------------------------------------------------

    VertexHandle_t AddVertex(VertexHandle_t source = {});
    bool AddVertices(int count); // all or none; their records are the last ones
    // A new face through the vertices, in order. It takes the open sides of edges that are there and adds the others.
    // The loop may go along a new edge and back: to a vertex without edges inside the face, or to the rim of a hole.
    FaceHandle_t AddFace(std::span<const VertexHandle_t> vertices, PolygonMeshAddFaceResult_t* result = nullptr);
    // Puts a new vertex on the edge. h then ends there.
    VertexHandle_t SplitEdge(HalfEdgeHandle_t h);
    // Cuts the face of both half-edges from the end of one to the end of the other and returns the new edge. The face
    // keeps h1, a new one takes h2.
    HalfEdgeHandle_t SplitFace(HalfEdgeHandle_t h1, HalfEdgeHandle_t h2);

    // --- Removing. With removeIsolatedVertices, vertices go with their last edge. -----------------------------

    bool RemoveVertex(VertexHandle_t v, bool removeIsolatedVertices); // larger faces lose a corner, triangles go
    bool RemoveEdge(HalfEdgeHandle_t h, bool removeIsolatedVertices); // the faces on both sides go with it
    bool RemoveFace(FaceHandle_t f, bool removeIsolatedVertices);     // edges without a face on the other side go too
    // The face skips the vertex between `in` and `out`, two of its half-edges. Not for triangles.
    bool RemoveVertexFromFace(FaceHandle_t f, HalfEdgeHandle_t in, HalfEdgeHandle_t out, bool removeIsolatedVertices);
    void RemoveDanglingEdgesOfFace(FaceHandle_t f); // edges that end inside it

    // --- Merging ------------------------------------------------------------------------------------------

    // Both ends become one new vertex, and triangles beside the edge become edges. Refused, and nothing changes, where
    // the surface would touch itself. There is no vertex either when all faces at the edge were triangles on their own.
    VertexHandle_t CollapseEdge(HalfEdgeHandle_t h, CUtlVector<CollapsedHalfEdgePair_t>* replaced = nullptr);
    bool CanCollapseEdge(HalfEdgeHandle_t h) const;
    VertexHandle_t CollapseFace(FaceHandle_t f); // edge by edge, as far as it goes
    // Joins two vertices: along their edge, or across the open boundary. The boundary half-edges that begin at the
    // vertices are only needed where a vertex has several.
    VertexHandle_t MergeVertices(VertexHandle_t a, VertexHandle_t b, HalfEdgeHandle_t boundaryA = {},
                                 HalfEdgeHandle_t boundaryB = {});
    bool CanMergeVertices(VertexHandle_t a, VertexHandle_t b, HalfEdgeHandle_t boundaryA = {},
                          HalfEdgeHandle_t boundaryB = {}) const;
    // A face of only these two half-edges becomes one edge, which is returned unless no face needs it.
    bool DissolveTwoEdgeFace(HalfEdgeHandle_t h1, HalfEdgeHandle_t h2, HalfEdgeHandle_t* edge = nullptr);

    // --- The whole mesh -----------------------------------------------------------------------------------

    void FlipAllFaces();
    bool IsFaceValid(FaceHandle_t f) const;
    bool IsEdgeValid(HalfEdgeHandle_t h) const; // as seen from h's side
    void RemoveInvalidComponents();             // mends where it can
    void Clear();                               // tells nobody

private:
    // How two vertices can become one.
    struct VertexMerge {
        enum Kind { Impossible, SameVertex, Collapse, FillNotch, JoinBoundaries } kind = Impossible;
        HalfEdgeHandle_t edge;                  // Collapse
        std::array<VertexHandle_t, 3> triangle; // FillNotch: add it, then collapse its new edge
        HalfEdgeHandle_t boundaryA, boundaryB;  // JoinBoundaries
    };
    VertexMerge PlanVertexMerge(VertexHandle_t a, VertexHandle_t b, HalfEdgeHandle_t boundaryA,
                                HalfEdgeHandle_t boundaryB) const;

    bool AddEdgePair(HalfEdgeHandle_t& a, HalfEdgeHandle_t& b, HalfEdgeHandle_t sourceA, HalfEdgeHandle_t sourceB);
    FaceHandle_t CreateFace(FaceHandle_t source);
    FaceHandle_t AddFaceWithDeadEnd(std::span<const VertexHandle_t> vertices, int tip,
                                    PolygonMeshAddFaceResult_t& result);
    void SetFaceLoop(FaceHandle_t f, std::span<const HalfEdgeHandle_t> ring);
    bool IsEdgeDangling(HalfEdgeHandle_t h) const;
    void DetachHalfEdgeFromVertex(HalfEdgeHandle_t h, bool removeIsolatedVertices);
    void DetachFaceFromLoop(FaceHandle_t f);
    void MoveIncomingHalfEdges(VertexHandle_t from, VertexHandle_t to);
    void FindOutgoingHalfEdges();
    void FreeVertex(VertexHandle_t v);
    void FreeEdge(HalfEdgeHandle_t h);
    void FreeFace(FaceHandle_t f);
};
