#pragma once
// The materials of a polygon mesh, and the faces that are to be drawn with them.

#include "polygonmesh/polygonmesh.h"

int FindMaterialIndex(const CPolygonMesh& mesh, TextView name); // in any letter case; -1 for none
CUtlVector<CUtlString> GetMaterialNames(const CPolygonMesh& mesh);

// Any of these flags of a material, or of a face itself, hides faces.
inline constexpr uint32_t kHiddenMaterialFlags = 1 | 4;
inline constexpr int kHiddenFaceFlags = 1 | 2 | 4;
bool IsMaterialVisible(const CPolygonMesh& mesh, int material);

enum class MeshFaceFilter {
    Visible,   // without hidden materials and hidden faces
    NotHidden, // without hidden faces
    All
};
// In the order of the face data. Faces without a material are left out when the mesh has materials. allowedMaterials,
// if given, has a byte for each material, which is 0 to leave its faces out.
CUtlVector<FaceHandle_t> GetFilteredFaces(const CPolygonMesh& mesh, MeshFaceFilter filter,
                                          std::span<const uint8_t> allowedMaterials = {});
