#pragma once
// The editable polygon mesh of maps, tiles and overlays: a surface whose elements carry data.
//
//   if (VertexHandle_t middle = CollapseEdge(mesh, edge, 0.5f)) Select(middle);
//   for (HalfEdgeHandle_t corner : mesh.Loop(face))
//       positions.push_back(mesh.GetPosition(mesh.GetHalfEdgeVertex(corner)));
//
// The class holds the mesh and keeps its data in step. Everything that one asks of it or does to it is a function that
// takes the mesh: edits.h has the edits, streamdata.h reads and writes whole streams, and other headers beside them
// have the queries.
//
// halfedgemesh.h tells what half-edges are and how to walk them. Every half-edge has data of its own, that of the
// corner at the vertex where it ends; both half-edges of an edge share the edge's data.

#include "polygonmesh/changescope.h"
#include "polygonmesh/halfedgemesh.h"
#include "polygonmesh/streamtable.h"

#include "mathlib/vector.h"

struct EdgeDataPair_t {
    int32_t edge = -1, faceVertex = -1; // indices into the edge and the face-vertex data

    constexpr bool operator==(const EdgeDataPair_t&) const = default;
};
using CPolygonMeshTopology = CHalfEdgeMesh<int, EdgeDataPair_t, int>;
extern template class CHalfEdgeMesh<int, EdgeDataPair_t, int>;

struct PolygonMeshMaterial_t {
    CUtlString name;
    uint32_t flags = 0; // the map editor's
};

class CPolygonMesh : protected CPolygonMeshTopology, private ITopologicalDataStore {
    using Surface = CPolygonMeshTopology;

public:
    CPolygonMesh();
    CPolygonMesh(const CPolygonMesh& other) : CPolygonMesh() { *this = other; }
    virtual ~CPolygonMesh() = default;
    // Handles of the other mesh name the same elements here. Nobody is told.
    CPolygonMesh& operator=(const CPolygonMesh& other);
    void Clear(); // elements and materials; keeps the streams, and tells nobody

    // --- Elements -----------------------------------------------------------------------------------------

    // Described in halfedgemesh.h.
    using Surface::CountOpenOutgoingHalfEdges, Surface::Cycle, Surface::FindEdgeBetweenFaces,
        Surface::FindHalfEdgeBetweenVertices, Surface::FindHalfEdgeOfFaceAtVertex,
        Surface::FindOpenIncomingHalfEdgeOfVertex, Surface::FindOpenOutgoingHalfEdgeOfVertex,
        Surface::FindVertexSharedByEdges, Surface::GetAllEdges, Surface::GetEdgeAcrossFace, Surface::GetEdgeOfHalfEdge,
        Surface::GetEdgeOfVertex, Surface::GetEdgeVertices, Surface::GetFaceOfEdge, Surface::GetFaceVertexCount,
        Surface::GetFacesConnectedToVertex, Surface::GetFacesOfEdge, Surface::GetFirstHalfEdgeOfFace,
        Surface::GetHalfEdgeAcrossFace, Surface::GetHalfEdgeFace, Surface::GetHalfEdgeStart, Surface::GetHalfEdgeVertex,
        Surface::GetIncomingHalfEdgeOfVertex, Surface::GetNextHalfEdge, Surface::GetNextHalfEdgeAroundVertex,
        Surface::GetNextOutgoingHalfEdge, Surface::GetOpenEdges, Surface::GetOppositeHalfEdge,
        Surface::GetOtherFaceOfEdge, Surface::GetOutgoingHalfEdgeOfVertex, Surface::GetPrevHalfEdge,
        Surface::GetPrevOutgoingHalfEdge, Surface::GetVertexEdgeCount, Surface::HasEdgeInsideFaceAtVertex,
        Surface::HaveCommonNeighbour, Surface::Loop, Surface::Ring;

    int GetVertexCount() const { return m_Vertices.Count(); }
    int GetHalfEdgeCount() const { return m_HalfEdges.Count(); }
    int GetFaceCount() const { return m_Faces.Count(); }
    bool IsValid(VertexHandle_t v) const { return m_Vertices.IsValid(v); }
    bool IsValid(HalfEdgeHandle_t h) const { return m_HalfEdges.IsValid(h); }
    bool IsValid(FaceHandle_t f) const { return m_Faces.IsValid(f); }
    CUtlVector<VertexHandle_t> GetAllVertices() const { return m_Vertices.GetAllHandles(); }
    CUtlVector<HalfEdgeHandle_t> GetAllHalfEdges() const { return m_HalfEdges.GetAllHandles(); }
    CUtlVector<FaceHandle_t> GetAllFaces() const { return m_Faces.GetAllHandles(); }
    // Faces by number, as tiles store them.
    int GetFaceRecordIndex(FaceHandle_t f) const { return m_Faces.GetElementDataIndex(f); }
    FaceHandle_t GetFaceByRecordIndex(int index) const { return m_Faces.GetHandleByDataIndex(index); }

    // The surface without its data. Its edits are noted in the active change, but begin none.
    CPolygonMeshTopology& Topology() { return *this; }
    const CPolygonMeshTopology& Topology() const { return *this; }

    // --- Data ---------------------------------------------------------------------------------------------

    CPolygonMeshStreamTable m_VertexData;
    CPolygonMeshFaceVertexStreamTable m_FaceVertexData;
    CPolygonMeshStreamTable m_EdgeData; // its owners are canonical half-edges
    CPolygonMeshStreamTable m_FaceData;

    // Where an element's values are in its table; -1 for invalid handles.
    int GetVertexDataIndex(VertexHandle_t v) const { return m_Vertices[v].data; }
    int GetFaceVertexDataIndex(HalfEdgeHandle_t h) const { return m_HalfEdges[h].data.faceVertex; }
    int GetSharedEdgeDataIndex(HalfEdgeHandle_t h) const { return m_HalfEdges[h].data.edge; }
    int GetFaceDataIndex(FaceHandle_t f) const { return m_Faces[f].data; }

    std::span<const Vector> GetPositions() const { return m_VertexData.GetValues<Vector>(MeshSemantic::Position); }
    Vector GetPosition(VertexHandle_t v) const; // zero without the vertex or its stream
    bool HasTexcoordStream(int set) const;      // of corners: 0 or 1

    // 0 to 5, the same for all corners of a face.
    int GetFaceSubdivisionLevel(FaceHandle_t f) const;
    bool HasSubdivisionLevels() const { return m_FaceVertexData.GetSubdividedCount() > 0; }

    // --- Materials ----------------------------------------------------------------------------------------

    int GetMaterialCount() const { return m_Materials.Count(); }
    void SetMaterialCount(int count); // new ones have no name
    int FindOrAddMaterial(TextView name);
    bool RemoveMaterial(int index);               // the last one takes its number; the faces' numbers are the caller's
    const char* GetMaterialName(int index) const; // null out of range
    bool SetMaterialName(int index, const char* name); // null empties the name and the flags
    uint32_t GetMaterialFlags(int index) const;
    void SetMaterialFlags(int index, uint32_t bits); // adds them
    void ClearMaterialFlags(int index, uint32_t bits);

    // --- Smoothing ----------------------------------------------------------------------------------------

    // Edges are smooth where their faces turn by less. With markFaces, all faces count as changed.
    void SetSmoothingAngle(float degrees, bool markFaces);
    float GetSmoothingAngleCosine() const { return m_flSmoothingCosine; }

    // --- Changes ------------------------------------------------------------------------------------------

    // False when a change is active already. CPolygonMeshChangeGuard calls both.
    bool BeginChange(CPolygonMeshChangeScope* scope);
    bool EndChange(CPolygonMeshChangeScope* scope); // true when listeners were told
    CPolygonMeshChangeScope* GetActiveChange() const { return m_pActiveChangeScope; }
    // A number for each of the change flags that a scope reports. It goes up with every change of that kind.
    std::array<uint64_t, 4> GetChangeStamps() const;
    // Does nothing outside a recorded change.
    void MarkFacesChanged(std::span<const FaceHandle_t> faces, int32_t bits);
    void MarkAllFacesChanged(int32_t bits);
    void MarkFacesOfVerticesChanged(std::span<const VertexHandle_t> vertices, int32_t bits);
    // For edits that move vertices under a surface that stays: a change that keeps it goes on from here.
    void RecaptureSubdivision(std::span<const FaceHandle_t> faces);

    // --- The whole mesh as numbers ------------------------------------------------------------------------

    // Elements name each other by record index, -1 for none.
    struct TopologyArrays {
        CUtlVector<int> vertexOutgoing, vertexData;
        CUtlVector<int> halfEdgeVertex, halfEdgeOpposite, halfEdgeNext, halfEdgeFace, edgeData, faceVertexData;
        CUtlVector<int> faceFirstHalfEdge, faceData;
    };
    TopologyArrays GetTopologyArrays() const;
    // False, and nothing changes, when arrays that belong together have different lengths. The links may come from a
    // file: follow with RemoveInvalidComponents. SetElementDataTables brings the data.
    bool SetTopologyArrays(const TopologyArrays& arrays);
    // False, and nothing changes, unless there is an element for each of the mesh's.
    bool SetElementDataTables(const CPolygonMeshStreamTable& vertices,
                              const CPolygonMeshFaceVertexStreamTable& faceVertices,
                              const CPolygonMeshStreamTable& edges, const CPolygonMeshStreamTable& faces);

protected:
    // For listeners. A change begins after the first, and is still active during the second.
    virtual void OnBeginChange(CPolygonMeshChangeScope&) {}
    virtual void OnChangeComplete(CPolygonMeshChangeScope&) {}

private:
    void OnVertexAdded(VertexHandle_t vertex, VertexHandle_t source) override;
    void OnVertexRemoved(VertexHandle_t vertex) override;
    void OnEdgeAdded(HalfEdgeHandle_t a, HalfEdgeHandle_t b, HalfEdgeHandle_t sourceA,
                     HalfEdgeHandle_t sourceB) override;
    void OnEdgeRemoved(HalfEdgeHandle_t edge) override;
    void OnFaceAdded(FaceHandle_t face, FaceHandle_t source) override;
    void OnFaceRemoved(FaceHandle_t face) override;
    void OnFaceChanged(FaceHandle_t face) override;
    void CopyFaceVertexData(HalfEdgeHandle_t to, HalfEdgeHandle_t from) override;
    void CopyFaceVertexDataAcrossEdge(HalfEdgeHandle_t to) override;
    void RemoveFaceVertexData(HalfEdgeHandle_t halfEdge) override;

    CUtlVector<PolygonMeshMaterial_t> m_Materials;
    uint64_t m_nMaterialChangeCounter = 0, m_nSmoothingChangeCounter = 0;
    float m_flSmoothingCosine = 0;
    CPolygonMeshChangeScope* m_pActiveChangeScope = nullptr;
};
