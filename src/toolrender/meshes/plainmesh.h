#pragma once
// Draws triangles that objects generate: terrain, tubes, decals.
//
//     m_Ground = MakeMeshBuffers(BuildGroundMesh(grid, sources), material); // when the mesh has changed
//     if (auto* ground = CMeshSceneObjectContainer::Draw(context, m_Ground)) ground->SetTintColor(…);

#include "meshutils/mesh.h"
#include "toolrender/meshcontainer.h"

// For CMesh::AllocateMesh: what a vertex consists of, one behind the other.
struct VertexPart_t {
    const char* name;
    int floats;
    int semanticIndex = 0;
};
CUtlVector<MeshVertexAttribute_t> MakeVertexAttributes(std::initializer_list<VertexPart_t> parts);

// With those of its attributes that the material reads, or with all where that isn't known. Waits until the material is
// loaded. Without a device or triangles there is nothing to draw.
MeshSceneObjectDesc_t MakeMeshBuffers(const CMesh& mesh, const CResourceHandle& material);
