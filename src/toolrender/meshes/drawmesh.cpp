/*
 * Turns the render data of a polygon mesh into scene objects and hands them to a mesh container.
 * DrawMesh makes one object per batch that can be drawn, each in the batch's own material. The two
 * overlay functions differ in where their buffers come from, ready-made for the whole mesh or
 * built for some faces, and meet in DrawOverlay, which makes a single object in the context's
 * material.
 */
#include "toolrender/meshes/drawmesh.h"

#include "iface/globals.h"
#include "iface/meshsystem.h"

// Which of the renderer's flags an object may have that shows the batch.
static uint64_t GetFlagMask(const MeshBatchRenderFlags_t& batch) {
    // Being marked decides before the other two are looked at.
    if (batch.isMarked) return 0x42000000000;
    return batch.isNoDraw && !batch.hidesForBuild ? 0x2100000001 : 0x42100000001;
}

CMeshSceneObjectContainer* DrawMesh(CToolRenderContext& context, const CPolygonMeshRenderData& renderData,
                                    const CPolygonMeshInstanceRenderData* instance, uint64_t flags) {
    constexpr uint64_t kNotOfMarked = 0xA00000;
    if (!g_pSceneSystem) return nullptr;
    flags |= context.GetSceneObjectState().flags;
    std::vector<CSceneObject*> objects;
    for (int i = 0; i < renderData.GetBatches().Count(); ++i) {
        std::optional<SceneObjectDraw_t> draw = GetMeshBatchDraw(renderData, i, instance);
        // Batches with nothing to draw are left out, so there may be fewer objects than batches.
        if (!draw) continue;
        const MeshBatchRenderFlags_t batch = GetBatchMaterialRenderFlags(renderData, i);
        auto object = std::make_shared<CSceneObject>();
        // The bits are taken from the flags passed in. Default flags are added afterwards and do
        // not go through this mask.
        object->flags = batch.isMarked ? flags & ~kNotOfMarked : flags;
        if (g_pMeshSystem)
            object->flags |=
                g_pMeshSystem->GetDefaultFlags(g_pMeshSystem->GetSortId(draw->material), GetFlagMask(batch));
        // These are the bounds of the whole mesh, not of the batch.
        object->localBounds = renderData.GetBounds();
        object->draws.push_back(std::move(*draw));
        objects.push_back(g_pSceneSystem->AddObject(std::move(object), context.GetSceneWorld()));
    }
    // With no objects Add returns null, and so does this.
    return CMeshSceneObjectContainer::Add(context, objects);
}

static CMeshSceneObjectContainer* DrawOverlay(CToolRenderContext& context, const CPolygonMeshRenderData& renderData,
                                              const MeshFaceBuffers_t& buffers, MeshOverlayKind kind, uint64_t flags) {
    const CToolRenderContext::ObjectState_t state = context.GetSceneObjectState();
    CSceneObject* object = CreateMeshOverlay(
        renderData, buffers, kind, context.GetMaterialState().material, context.GetSceneWorld(), state.flags | flags);
    if (!object) return nullptr;
    // The object is already in the world when it gets its layer, unlike its flags, which went in
    // when it was created. Hence the separate notice.
    object->layer = state.layer;
    g_pSceneSystem->ObjectChanged(*object, SceneObjectChange::Layer);
    // True, so that values of the context's material reach the overlay as well.
    return CMeshSceneObjectContainer::Add(context, {&object, 1}, true);
}

CMeshSceneObjectContainer* DrawMeshOverlay(CToolRenderContext& context, const CPolygonMeshRenderData& renderData,
                                           MeshOverlayKind kind, uint64_t flags) {
    const MeshFaceBuffers_t all{renderData.GetOverlayVertices(), renderData.GetOverlayIndices(kind)};
    return DrawOverlay(context, renderData, all, kind, flags);
}

CMeshSceneObjectContainer* DrawMeshFaces(CToolRenderContext& context, const CPolygonMeshRenderData& renderData,
                                         const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                                         MeshOverlayKind kind, uint64_t flags) {
    const std::optional<MeshFaceBuffers_t> some = renderData.BuildBuffersForFaces(mesh, faces, kind);
    // Without buffers for these faces there is no overlay.
    return some ? DrawOverlay(context, renderData, *some, kind, flags) : nullptr;
}
