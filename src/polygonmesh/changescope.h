#pragma once
// What one change of a polygon mesh touched.
//
// Every edit runs inside a change. While one is active, the mesh notes in it which faces came, changed and went, and at
// its end the mesh tells its listeners once. Edits inside another change become part of that one:
//
//   CPolygonMeshChangeGuard change(mesh, "Bevel");
//   CollapseEdge(mesh, edge, 0.5f);
//   RemoveFace(mesh, face, true);

#include "morv0/text.h"
#include "morv0/vector.h"
#include "polygonmesh/handles.h"

#include <array>
#include <memory>
#include <string>
#include <unordered_map>

class CPolygonMesh;
class CSubdivisionRemapContext;

// Why a face is among the changed ones. Callers add bits of their own with MarkFacesChanged.
enum PolygonMeshFaceChange : int32_t {
    MESH_FACE_ADDED = 1,
    MESH_FACE_MOVED = 4,
    MESH_FACE_RESHAPED = 6,
    MESH_FACE_SMOOTHING = 8,
    MESH_FACE_MIRRORED = 0x14,
};

// What changed in the mesh as a whole: MeshChangeClass, with this for the topology.
inline constexpr uint32_t MESH_CHANGED_TOPOLOGY = 4;

class CPolygonMeshChangeScope {
public:
    // A change that isn't recorded keeps those inside it from being recorded, and tells nobody. With keepSubdivision,
    // subdivided faces look the same after they were cut.
    explicit CPolygonMeshChangeScope(TextView name, bool keepSubdivision = false, bool record = true);
    ~CPolygonMeshChangeScope();
    CPolygonMeshChangeScope(const CPolygonMeshChangeScope&) = delete;
    CPolygonMeshChangeScope& operator=(const CPolygonMeshChangeScope&) = delete;

    const std::string& GetName() const { return m_Name; } // at most 63 characters
    bool IsRecorded() const { return m_bRecord; }
    bool IsOpen() const { return m_bOpen; } // recording right now

    // These stay readable after the end of the change.
    uint32_t GetChangeFlags() const { return m_nChangeFlags; } // 0 before it
    // The faces with any of the bits, without those that have any of `except`, in the order of their first change.
    CUtlVector<FaceHandle_t> CollectChangedFaces(int32_t bits, int32_t except = 0) const;
    // For each new face: the face that it was made from, invalid for one made from nothing.
    CUtlVector<std::pair<FaceHandle_t, FaceHandle_t>> GetFaceOrigins() const;
    const CUtlVector<FaceHandle_t>& GetRemovedFaces() const { return m_RemovedFaces; }
    int GetUserMode() const { return m_nUserMode; } // for the listeners
    void SetUserMode(int mode) { m_nUserMode = mode; }

    // --- For the mesh. Nothing is noted unless the scope is open. ---
    bool MarkFace(FaceHandle_t face, int32_t bits); // false when it had them all
    void SetFaceOrigin(FaceHandle_t face, FaceHandle_t source);
    void NoteRemovedFace(FaceHandle_t face);

private:
    friend CPolygonMesh;

    std::string m_Name;
    bool m_bRecord, m_bKeepSubdivision;
    bool m_bOpen = false;
    uint32_t m_nChangeFlags = 0;
    std::array<uint64_t, 4> m_Stamps{};
    struct TouchedFace {
        FaceHandle_t face; // invalid once it was removed
        int32_t bits = 0;
        bool isNew = false;
        FaceHandle_t origin;
    };
    TouchedFace& Touch(FaceHandle_t face);

    CUtlVector<TouchedFace> m_TouchedFaces;
    std::unordered_map<FaceHandle_t, int> m_IndexOfFace;
    CUtlVector<FaceHandle_t> m_RemovedFaces;
    std::shared_ptr<CSubdivisionRemapContext> m_pSubdivision; // of faces before they changed
    int m_nUserMode = 0;
};

// Begins a change, unless one is active, and ends it on every way out.
class CPolygonMeshChangeGuard {
public:
    explicit CPolygonMeshChangeGuard(CPolygonMesh& mesh, TextView name, bool keepSubdivision = false,
                                     bool record = true);
    ~CPolygonMeshChangeGuard();
    CPolygonMeshChangeScope& Scope() { return m_Scope; }

private:
    CPolygonMesh& m_Mesh;
    CPolygonMeshChangeScope m_Scope;
};
