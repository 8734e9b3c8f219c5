/*
 * Looks up materials by name and picks the faces to draw. GetFilteredFaces first decides for each
 * material whether it is in, then tests each face against that table and against its own flags.
 */
#include "polygonmesh/materialfaces.h"

int FindMaterialIndex(const CPolygonMesh& mesh, TextView name) {
    for (int i = 0; i < mesh.GetMaterialCount(); ++i)
        if (K_stricmp_fast(mesh.GetMaterialName(i), name) == 0) return i;
    return -1;
}

CUtlVector<CUtlString> GetMaterialNames(const CPolygonMesh& mesh) {
    CUtlVector<CUtlString> names;
    for (int i = 0; i < mesh.GetMaterialCount(); ++i) names.push_back(mesh.GetMaterialName(i));
    return names;
}

bool IsMaterialVisible(const CPolygonMesh& mesh, int material) {
    // The range is tested first, so that an index such as -1 counts as not visible and its flags
    // are never read.
    return material >= 0 && material < mesh.GetMaterialCount() &&
           (mesh.GetMaterialFlags(material) & kHiddenMaterialFlags) == 0;
}

CUtlVector<FaceHandle_t> GetFilteredFaces(const CPolygonMesh& mesh, MeshFaceFilter filter,
                                          std::span<const uint8_t> allowedMaterials) {
    CUtlVector<bool> isMaterialIn;
    // A list that is too short leaves out the rest: with three materials and the bytes 1, 0, only
    // material 0 is in.
    for (size_t i = 0; i < size_t(mesh.GetMaterialCount()); ++i)
        isMaterialIn.push_back((allowedMaterials.empty() || (i < allowedMaterials.size() && allowedMaterials[i])) &&
                               (filter != MeshFaceFilter::Visible || IsMaterialVisible(mesh, int(i))));
    std::span<const int> materials, flags;
    // Without materials the span stays empty, and the material test below is skipped.
    if (!isMaterialIn.IsEmpty()) materials = mesh.m_FaceData.GetValues<int>(MeshSemantic::MaterialIndex);
    if (filter != MeshFaceFilter::All) flags = mesh.m_FaceData.GetValues<int>(MeshSemantic::Flags);

    CUtlVector<FaceHandle_t> faces;
    for (int i = 0; i < mesh.m_FaceData.GetElementCount(); ++i) {
        // An index outside the table, such as -1, leaves the face out.
        if (!materials.empty() && !(isMaterialIn.IsValidIndex(materials[i]) && isMaterialIn[materials[i]])) continue;
        if (!flags.empty() && (flags[i] & kHiddenFaceFlags) != 0) continue;
        faces.push_back(mesh.m_FaceData.GetOwner<FaceHandle_t>(i));
    }
    return faces;
}
