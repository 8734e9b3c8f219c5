/*
 * Turns the buffers of a mesh into things that a scene can draw. For models, CreateMeshRenderModel
 * asks GetMeshBatchDraw for each batch, which puts an instance's own buffers and material in place
 * of the shared ones, and leaves out batches that show nothing. Overlays take the mesh's overlay
 * buffers, or those of some faces, and become scene objects directly. The render data must have
 * been updated before, as nothing here does so.
 */
#include "toolrender/meshes/rendermodel.h"

#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "iface/meshsystem.h"

// The index must be that of an existing batch; it isn't checked.
std::optional<SceneObjectDraw_t> GetMeshBatchDraw(const CPolygonMeshRenderData& renderData, int index,
                                                  const CPolygonMeshInstanceRenderData* instance) {
    const MeshRenderBatch_t& batch = renderData.GetBatches()[index];
    if (batch.wanted.flags & MESHMATERIAL_HIDDEN || batch.faceCount == 0) return std::nullopt;
    const auto getVertices = [&](int stream) {
        // The choice is made for each stream, so an instance may bring its own second buffer and
        // still share the first.
        const RenderBufferPtr own = instance ? instance->GetVertices(renderData, index, stream) : nullptr;
        return own ? own : batch.streams[stream].vertices;
    };
    const CResourceHandle replaced = instance ? instance->GetMaterialOverride(index) : CResourceHandle();
    // Unlike the vertices, ray tracing data is taken from an instance as it comes, even when it is
    // null.
    return SceneObjectDraw_t{.layout = batch.layout,
                             .vertices = getVertices(0),
                             .moreVertices = getVertices(1),
                             .indices = batch.indices,
                             .count = batch.indexCount,
                             .material = replaced ? replaced : batch.material,
                             .rayTracing = instance ? instance->GetRayTracing(renderData, index) : batch.rayTracing};
}

CResourceHandle CreateMeshRenderModel(const CPolygonMeshRenderData& renderData,
                                      const CPolygonMeshInstanceRenderData* instance, CUtlVector<int>* drawOfBatch) {
    const int batchCount = renderData.GetBatches().Count();
    // Batches without a draw keep the -1. When the second of three is hidden, the result is 0, -1,
    // 1. It is filled in even when no model is made below.
    if (drawOfBatch) drawOfBatch->assign(size_t(batchCount), -1);
    RenderModelMesh_t mesh{"CPolygonMeshRenderData", {}, renderData.GetBounds()};
    for (int i = 0; i < batchCount; ++i) {
        std::optional<SceneObjectDraw_t> draw = GetMeshBatchDraw(renderData, i, instance);
        if (!draw) continue;
        if (drawOfBatch) (*drawOfBatch)[i] = int(mesh.draws.size());
        mesh.draws.push_back(std::move(*draw));
    }
    if (mesh.draws.empty() || !g_pMeshSystem) return {};
    return g_pMeshSystem->CreateModel("CPolygonMeshRenderData_Model", {std::move(mesh)});
}

MeshBatchRenderFlags_t GetBatchMaterialRenderFlags(const CPolygonMeshRenderData& renderData, int batch) {
    const CUtlVector<MeshRenderBatch_t>& batches = renderData.GetBatches();
    if (!batches.IsValidIndex(batch) || !batches[batch].material) return {};
    // This is the batch's material, which is the error material after a failed load. An instance's
    // override plays no part.
    const IMaterial2* material =
        g_pMaterialSystem2 ? g_pMaterialSystem2->GetMaterial(batches[batch].material.Get()) : nullptr;
    // Compiled materials have no names for some attributes.
    const auto has = [material](CUtlStringToken attribute) {
        // An attribute that is missing or 0 counts as false, and so does every attribute when the
        // material isn't found.
        int32_t value = 0;
        return material && material->GetInt(attribute, &value) && value != 0;
    };
    return {.isNoDraw = has(CUtlStringToken("mapbuilder.nodraw")) || has(CUtlStringToken(0x203BC99Du)),
            .hidesForBuild = has(CUtlStringToken(0xAACFCF0Bu)),
            .isMarked = (batches[batch].wanted.flags & MESHMATERIAL_MARKED) != 0};
}

CSceneObject* CreateMeshOverlay(const CPolygonMeshRenderData& renderData, MeshOverlayKind kind,
                                const CResourceHandle& material, ISceneWorld* world, uint64_t flags) {
    // The index buffer is null when the mesh has nothing of this kind, and the other overload then
    // returns null.
    const MeshFaceBuffers_t all{renderData.GetOverlayVertices(), renderData.GetOverlayIndices(kind)};
    return CreateMeshOverlay(renderData, all, kind, material, world, flags);
}

CSceneObject* CreateMeshOverlay(const CPolygonMeshRenderData& renderData, const MeshFaceBuffers_t& faces,
                                MeshOverlayKind kind, const CResourceHandle& material, ISceneWorld* world,
                                uint64_t flags) {
    if (!faces.vertices || !faces.indices || !g_pSceneSystem) return nullptr;
    auto object = std::make_shared<CSceneObject>();
    // The count takes in the whole index buffer: three indices make a triangle, while wires and
    // grid lines use two for each line.
    object->draws = {{.primitive = kind == MeshOverlayKind::Triangles ? RENDER_TRIANGLES : RENDER_LINES,
                      .layout = CPolygonMeshRenderData::GetOverlayLayout(),
                      .vertices = faces.vertices,
                      .indices = faces.indices,
                      .count = faces.indices->GetDesc().count,
                      .material = material}};
    // Bounds are those of the whole mesh even when only some faces are drawn, so they may be
    // larger than needed.
    object->localBounds = renderData.GetBounds();
    object->flags = flags;
    return g_pSceneSystem->AddObject(std::move(object), world);
}
