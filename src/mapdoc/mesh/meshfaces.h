#pragma once
// The materials and flags of a map's mesh: what a face shows, and whether one sees it.

#include "mapdoc/mesh/tolmerpolymesh.h"
#include "polygonmesh/normals.h"

// --- Materials ------------------------------------------------------------------------------------------

void AssignMaterialToFaces(CTolmerPolyMesh& mesh, std::span<const FaceHandle_t> faces, const char* material);
// Gives all faces the override material for good; it stays the override. With `force`, also when there is none.
void BakeWholeMeshOverrideMaterial(CTolmerPolyMesh& mesh, bool force);

int GetFaceMaterialIndex(const CPolygonMesh& mesh, FaceHandle_t face);        // -1: it has none
const char* GetFaceMaterialName(const CPolygonMesh& mesh, FaceHandle_t face); // its own, not the override; null: none
CUtlVector<FaceHandle_t> GetFacesWithMaterial(const CPolygonMesh& mesh, int material); // -1: those without one

// --- Flags ----------------------------------------------------------------------------------------------

enum MapFaceFlags_t : uint32_t { // each hides the face
    MAPFACE_HIDDEN = 1,
    MAPFACE_HIDDEN_TOO = 2, // this one is kept in files
    MAPFACE_HIDDEN_FOR_BUILD = 4,
    MAPFACE_HIDDEN_ANY = 7,
};
void SetFaceFlags(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces, uint32_t bits, bool set);
void SetFlagsOnAllFaces(CPolygonMesh& mesh, uint32_t bits, bool set);
uint32_t GetFaceFlags(const CPolygonMesh& mesh, FaceHandle_t face);
CUtlVector<FaceHandle_t> GetFacesWithFlags(const CPolygonMesh& mesh, uint32_t bits); // any of them

uint32_t GetEdgeFlags(const CPolygonMesh& mesh, HalfEdgeHandle_t edge);
// MESH_EDGE_HARD, MESH_EDGE_SOFT, or 0 for edges that follow the mesh's smoothing angle.
uint32_t GetEdgeSmoothingMode(const CPolygonMesh& mesh, HalfEdgeHandle_t edge);
void AssignSmoothingModeToEdges(CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges, uint32_t mode);

// By the flags that count, and by the face's material. An edge or a vertex is as visible as the faces around it.
bool IsFaceVisible(const CPolygonMesh& mesh, FaceHandle_t face, uint32_t hideBits = MAPFACE_HIDDEN_ANY);
bool IsEdgeVisible(const CPolygonMesh& mesh, HalfEdgeHandle_t edge, uint32_t hideBits = MAPFACE_HIDDEN_ANY);
bool IsVertexVisible(const CPolygonMesh& mesh, VertexHandle_t vertex, uint32_t hideBits = MAPFACE_HIDDEN_ANY);
