#pragma once
// Scene objects and models made of a mesh's buffers.

#include "iface/sceneobject.h"
#include "iface/scenesystem.h"
#include "toolrender/meshes/instancerenderdata.h"

// What an instance of the mesh, or the mesh itself, shows of a batch. Nothing for one that isn't to be seen.
std::optional<SceneObjectDraw_t> GetMeshBatchDraw(const CPolygonMeshRenderData& renderData, int batch,
                                                  const CPolygonMeshInstanceRenderData* instance = nullptr);

// A model with a draw for each material that is to be seen, as an instance of the mesh shows it. Empty when there is
// none, or when the host draws no models. `drawOfBatch` gets each batch's draw, or -1.
CResourceHandle CreateMeshRenderModel(const CPolygonMeshRenderData& renderData,
                                      const CPolygonMeshInstanceRenderData* instance = nullptr,
                                      CUtlVector<int>* drawOfBatch = nullptr);

// What decides on the flags of the objects that show a batch. All false without a material.
struct MeshBatchRenderFlags_t {
    bool isNoDraw = false, hidesForBuild = false; // as the material says
    bool isMarked = false;                        // by whoever gave the material
};
MeshBatchRenderFlags_t GetBatchMaterialRenderFlags(const CPolygonMeshRenderData& renderData, int batch);

// The whole mesh, or those of its faces that BuildBuffersForFaces was asked for. Null when there is nothing to draw.
CSceneObject* CreateMeshOverlay(const CPolygonMeshRenderData& renderData, MeshOverlayKind kind,
                                const CResourceHandle& material, ISceneWorld* world, uint64_t flags = 0);
CSceneObject* CreateMeshOverlay(const CPolygonMeshRenderData& renderData, const MeshFaceBuffers_t& faces,
                                MeshOverlayKind kind, const CResourceHandle& material, ISceneWorld* world,
                                uint64_t flags = 0);
