#pragma once
// Which data of a mesh a material's vertex buffers hold.

#include "toolrender/meshes/renderdata.h"

// Sets the material, its inputs and the layouts, without buffers. Waits until the material is loaded.
MeshRenderBatch_t MakeMeshBatch(const CPolygonMesh& mesh, const MeshRenderMaterial_t& wanted);
// Whether the batch was made of what the material is now.
bool IsMeshBatchUpToDate(const MeshRenderBatch_t& batch, const MeshRenderMaterial_t& wanted);
class IMaterial2;
const IMaterial2* WaitForMaterial(const CResourceHandle& material); // null when it can't be loaded
// The same layout for the same fields, whatever they are for.
const RenderInputLayout_t* GetMeshInputLayout(std::span<const PackedInputLayoutField_t> fields);
