#pragma once
// Draws triangles that objects generate: terrain, tubes, decals.
//
//     m_Ground = MakeMeshBuffers(BuildGroundMesh(grid, sources), material); // when the mesh has changed
//     if (auto* ground = CMeshSceneObjectContainer::Draw(context, m_Ground)) ground->SetTintColor(…);

#include "meshutils/mesh.h"
#include "toolrender/meshcontainer.h"

// With those of its attributes that the material reads, or with all where that isn't known. Waits until the material is
// loaded. Without a device or triangles there is nothing to draw.
MeshSceneObjectDesc_t MakeMeshBuffers(const CMesh& mesh, const CResourceHandle& material);
