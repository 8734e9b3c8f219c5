#pragma once
// A polygon mesh as a plain value: what models are made of, and what mesh operations build, change and throw away.
//
//   CPolygonMeshData mesh;
//   VertexHandle_t corners[] = {mesh.AddVertex(), mesh.AddVertex(), mesh.AddVertex()};
//   int positions = mesh.m_Vertices.m_Streams.AddStream("position", MeshStreamType::Position3D);
//   mesh.m_Vertices.SetValue(positions, corners[1], Vector(1, 0, 0));
//   FaceHandle_t face = mesh.AddFace(corners, mesh.AddMaterial());
//
// Any number of faces may share an edge. Faces know their corners (face-vertices), and vertices list theirs. A corner
// is also the half-edge that leaves its vertex along the face; there is no opposite, and an edge is found through the
// corners at its ends. Handles that are invalid or stale give an invalid handle, -1, 0 or false; an edit that fails
// returns the same and changes nothing.

#include "morv0/keyvalues3.h"
#include "polygonmesh/elementtable.h"
#include "polygonmesh/meshdatastream.h"

#include <unordered_map>

struct MeshVertexRecord_t {
    using Handle = VertexHandle_t;
    HalfEdgeHandle_t firstFaceVertex; // the corner added last; invalid while no face uses the vertex
    Handle handle;
};

struct MeshFaceVertexRecord_t {
    using Handle = HalfEdgeHandle_t;
    VertexHandle_t vertex;
    FaceHandle_t face;
    EdgeHandle_t edge; // to the next corner's vertex
    HalfEdgeHandle_t next, previous;
    HalfEdgeHandle_t nextAtVertex; // the last of the vertex's corners has none
    Handle handle;
};

struct MeshEdgeRecord_t {
    using Handle = EdgeHandle_t;
    VertexHandle_t vertexA, vertexB; // A has the lower handle index
    Handle handle;
};

struct MeshFaceRecord_t {
    using Handle = FaceHandle_t;
    HalfEdgeHandle_t firstFaceVertex;
    int32_t material = -1;
    Handle handle;
};

// Other values for some elements of a table, such as a facial expression. Entries name elements by the id of their
// handle; value i of every stream belongs to entry i.
class CMeshMorph {
public:
    explicit CMeshMorph(TextView name) : m_Name(name) {}

    const CUtlString& GetName() const { return m_Name; }
    std::span<const uint32_t> GetElementIds() const { return m_ElementIds; }
    int FindEntry(uint32_t elementId) const; // -1 for none
    int AddEntry(uint32_t elementId);        // or the one that is there
    bool RemoveEntry(uint32_t elementId);    // the last entry moves into the gap

    CMeshStreamSet m_Values; // streams only: entries add and remove the values

private:
    CUtlString m_Name;
    std::unordered_map<uint32_t, int> m_EntryOfId;
    CUtlVector<uint32_t> m_ElementIds;
};

class CMeshMorphList {
public:
    int GetCount() const { return m_Morphs.Count(); }
    // -1 when a morph has the name already, in any case.
    int AddMorph(TextView name);
    int FindMorph(TextView name) const;
    CMeshMorph& operator[](int index) { return m_Morphs[index]; }
    const CMeshMorph& operator[](int index) const { return m_Morphs[index]; }
    auto begin() const { return m_Morphs.begin(); }
    auto end() const { return m_Morphs.end(); }
    void RemoveElement(uint32_t elementId); // from every morph
    // In every morph, an element's values become those between a's (t = 0) and b's. Who has none, has the defaults.
    void InterpolateElement(uint32_t to, uint32_t a, uint32_t b, float t);
    void Purge() { m_Morphs.Purge(); }

private:
    CUtlVector<CMeshMorph> m_Morphs;
};

// An element table with the data of its elements. Value i of every stream belongs to record i.
template <class Record> class CMeshDataTable : public CMeshElementTable<Record> {
    using Base = CMeshElementTable<Record>;

public:
    using typename Base::Handle;

    CMeshStreamSet m_Streams; // add, remove and rename streams as you like; the table does the rest
    CMeshMorphList m_Morphs;

    Handle AddElement() {
        Handle handle = Base::AddElement();
        if (handle) m_Streams.AddValue();
        return handle;
    }
    bool AddElements(int count) {
        if (!Base::AddElements(count)) return false;
        m_Streams.AddValues(count);
        return true;
    }
    bool RemoveElement(Handle handle) {
        int index = this->GetElementDataIndex(handle);
        if (index < 0) return false;
        m_Morphs.RemoveElement(handle.id);
        m_Streams.RemoveValue(index);
        return Base::RemoveElement(handle);
    }
    void RemoveAll() { // streams and morphs too
        Base::RemoveAll();
        m_Streams.Clear();
        m_Morphs.Purge();
    }
    // All values of one element, in the streams and in the morphs.
    void CopyElementData(Handle to, Handle from) {
        if (m_Streams.CopyValue(this->GetElementDataIndex(to), this->GetElementDataIndex(from)))
            m_Morphs.InterpolateElement(to.id, from.id, from.id, 0);
    }
    void InterpolateElementData(Handle to, Handle a, Handle b, float t) {
        if (m_Streams.InterpolateValue(
                this->GetElementDataIndex(to), this->GetElementDataIndex(a), this->GetElementDataIndex(b), t))
            m_Morphs.InterpolateElement(to.id, a.id, b.id, t);
    }

    // One value. Without the element, or in a stream whose values are no T, there is nothing to read or to write.
    template <class T> T GetValue(int stream, Handle handle, const T& missing = {}) const {
        std::span<const T> values = m_Streams.GetStream(stream).template GetValues<T>();
        int index = this->GetElementDataIndex(handle);
        return index >= 0 && index < int(values.size()) ? values[index] : missing;
    }
    template <class T> bool SetValue(int stream, Handle handle, const T& value) {
        std::span<T> values = m_Streams.GetStream(stream).template GetValues<T>();
        int index = this->GetElementDataIndex(handle);
        if (index < 0 || index >= int(values.size())) return false;
        values[index] = value;
        return true;
    }
};

enum class MeshCornerMove { NoCorner, NoTarget, Moved, TargetIsNeighbour, TargetIsInFace };

enum MeshMergeFlags : uint32_t {
    MESH_MERGE_NOT_IN_ONE_FACE = 1, // refuse vertices that share a face, instead of cutting it
    MESH_MERGE_OPEN_ONLY = 2,       // both vertices lie on an open edge
};

class CPolygonMeshData {
public:
    CMeshDataTable<MeshVertexRecord_t> m_Vertices;
    CMeshDataTable<MeshFaceVertexRecord_t> m_FaceVertices;
    CMeshDataTable<MeshEdgeRecord_t> m_Edges;
    CMeshDataTable<MeshFaceRecord_t> m_Faces;
    KeyValues3 m_Attributes; // goes with the mesh and means nothing to it

    bool IsEmpty() const;
    void Clear();
    // Edge data and edge morphs don't count in these two.
    bool HasMorphs() const;
    bool HasCompatibleStreams(const CPolygonMeshData& other) const; // same names have the same types
    // Tells whether anything but the attributes changed. Does not depend on the handles' history.
    uint64_t ComputeChecksum() const;
    // The strings and the vertices' streams: the form of particle snapshots.
    void WriteKV3(KeyValues3& table) const;

    // --- Materials, named and numbered ------------------------------------------------------------------

    int AddMaterial(); // without a name yet
    int GetMaterialCount() const { return m_Materials.Count(); }
    // Null out of range. A material may have been set with a name of its own before that of its file, "Wood|oak.kmat":
    // users see the file, and the full name tells it from others that show the same.
    const char* GetMaterialName(int material) const;
    const char* GetFullMaterialName(int material) const;
    void SetMaterialName(int material, TextView name);
    CUtlVector<int> FindMaterialsByName(TextView name) const; // by either name, in any case
    void SetFacesMaterial(std::span<const FaceHandle_t> faces, int material);
    CUtlVector<FaceHandle_t> GetFacesWithMaterial(int material) const;
    // Adds the other's names, or those listed, that are missing here; letter case counts. The result gives the index
    // here for each of the other's, -1 for those not listed.
    CUtlVector<int> MergeMaterialList(const CPolygonMeshData& other, std::optional<std::span<const int>> indices = {});

    // --- Texts that data refers to by number, such as bone names ------------------------------------------

    int AddString(TextView text); // or the one that is there, in any case
    int FindString(TextView text, bool caseSensitive = false) const;
    const char* GetString(int index) const; // null out of range
    int GetStringCount() const { return m_Strings.Count(); }
    const CUtlVector<CUtlString>& GetStringList() const { return m_Strings; }
    void SetStringList(std::span<const CUtlString> texts) { m_Strings.assign(texts.begin(), texts.end()); }
    void RemoveStrings(std::span<const int> indices);
    bool RenameString(TextView from, TextView to); // false when the new text is there already
    CUtlVector<int> MergeStringList(const CPolygonMeshData& other, std::optional<std::span<const int>> indices = {});

    // --- Around a face: in loop order ---------------------------------------------------------------------

    int GetFaceVertexCount(FaceHandle_t face) const;
    CUtlVector<HalfEdgeHandle_t> GetFaceVertices(FaceHandle_t face) const; // its corners
    CUtlVector<VertexHandle_t> GetVerticesOfFace(FaceHandle_t face) const;
    CUtlVector<EdgeHandle_t> GetEdgesOfFace(FaceHandle_t face) const;
    int GetFaceMaterial(FaceHandle_t face) const { return m_Faces[face].material; }

    // --- Around a vertex: the corner added last comes first -----------------------------------------------

    CUtlVector<HalfEdgeHandle_t> GetOutgoingHalfEdges(VertexHandle_t vertex) const; // its corners
    CUtlVector<FaceHandle_t> GetFacesOfVertex(VertexHandle_t vertex) const;         // one for each corner
    CUtlVector<EdgeHandle_t> GetEdgesOfVertex(VertexHandle_t vertex) const;         // each edge once
    bool IsOpenVertex(VertexHandle_t vertex) const; // has no edges, or one that only one face uses

    // --- Corners and edges --------------------------------------------------------------------------------

    HalfEdgeHandle_t GetNextHalfEdge(HalfEdgeHandle_t corner) const { return m_FaceVertices[corner].next; }
    HalfEdgeHandle_t GetPrevHalfEdge(HalfEdgeHandle_t corner) const { return m_FaceVertices[corner].previous; }
    VertexHandle_t GetHalfEdgeVertex(HalfEdgeHandle_t corner) const { return m_FaceVertices[corner].vertex; }
    FaceHandle_t GetHalfEdgeFace(HalfEdgeHandle_t corner) const { return m_FaceVertices[corner].face; }
    VertexHandle_t GetEdgeVertexA(EdgeHandle_t edge) const { return m_Edges[edge].vertexA; }
    VertexHandle_t GetEdgeVertexB(EdgeHandle_t edge) const { return m_Edges[edge].vertexB; }
    // One for each side of a face that uses the edge.
    CUtlVector<FaceHandle_t> GetFacesOfEdge(EdgeHandle_t edge) const;
    bool IsOpenEdge(EdgeHandle_t edge) const; // exactly one face uses it

    // --- What joins two elements --------------------------------------------------------------------------

    EdgeHandle_t FindEdge(VertexHandle_t a, VertexHandle_t b) const; // only edges that a face uses are found
    HalfEdgeHandle_t FindFaceVertex(FaceHandle_t face, VertexHandle_t vertex) const;
    CUtlVector<FaceHandle_t> GetFacesSharedByVertices(VertexHandle_t a, VertexHandle_t b) const;
    bool DoVerticesShareFace(VertexHandle_t a, VertexHandle_t b) const;

    // --- Adding -------------------------------------------------------------------------------------------

    VertexHandle_t AddVertex() { return m_Vertices.AddElement(); }
    CUtlVector<VertexHandle_t> AddVertices(int count); // none when there is no room for all
    // The corners run through the vertices in order. Faces with an edge between the same vertices share it.
    FaceHandle_t AddFace(std::span<const VertexHandle_t> vertices, int material,
                         CUtlVector<HalfEdgeHandle_t>* corners = nullptr);
    EdgeHandle_t FindOrCreateEdge(VertexHandle_t a, VertexHandle_t b);
    void SetEdgeVertices(EdgeHandle_t edge, VertexHandle_t a, VertexHandle_t b);

    // --- Cutting ------------------------------------------------------------------------------------------

    // Cuts the face from a to b, which are not neighbours on it. The new face runs from a to b.
    EdgeHandle_t SplitFace(FaceHandle_t face, VertexHandle_t a, VertexHandle_t b, FaceHandle_t* newFace = nullptr);
    // Puts a vertex halfway on the edge, in every face that uses it.
    VertexHandle_t SplitEdge(EdgeHandle_t edge);
    void FlipAllFaces();

    // --- Removing and merging -----------------------------------------------------------------------------

    void RemoveFace(FaceHandle_t face, bool keepIsolatedVertices);
    void RemoveFaces(std::span<const FaceHandle_t> faces, bool keepIsolatedVertices);
    // Triangles at the vertex go with it, larger faces lose a corner.
    void RemoveVertex(VertexHandle_t vertex, bool keepIsolatedVertices);
    void RemoveVertices(std::span<const VertexHandle_t> vertices, bool keepIsolatedVertices);
    bool DissolveFaceVertex(HalfEdgeHandle_t corner); // not of a triangle
    MeshCornerMove MoveFaceCornerToVertex(FaceHandle_t face, VertexHandle_t from, VertexHandle_t to);
    // Merges a into b, whose data becomes that between a (t = 0) and b (t = 1).
    void MergeVertexInto(VertexHandle_t removed, VertexHandle_t kept, float t);
    bool MergeVertices(VertexHandle_t a, VertexHandle_t b, uint32_t flags, float t); // MeshMergeFlags
    // The data of the vertex and its corners becomes that between a's and b's.
    void InterpolateVertex(VertexHandle_t to, VertexHandle_t a, VertexHandle_t b, float t);

private:
    void LinkFaceVertexToVertex(HalfEdgeHandle_t corner, VertexHandle_t vertex);
    void UnlinkFaceVertexFromVertex(HalfEdgeHandle_t corner);

    CUtlVector<CUtlString> m_Materials;
    CUtlVector<CUtlString> m_Strings;
};
