#pragma once
// What one instance of a mesh shows in its own way: other values in some streams, such as painted colours or baked
// light, and other materials.

#include "polygonmesh/streamdata.h"
#include "toolrender/meshes/renderdata.h"

class CPolygonMeshInstanceRenderData {
public:
    // Does nothing while the mesh, its buffers and the streams stay the same. Bring the buffers up to date first: until
    // they are, the instance keeps what it has.
    void UpdateRenderData(const CPolygonMesh& mesh, const CPolygonMeshRenderData& renderData,
                          const CMeshInstanceStreamData& streams);
    // The vertices to draw in place of those of the batch. Null when the instance has none, or only some that were made
    // for an earlier shape of the mesh.
    RenderBufferPtr GetVertices(const CPolygonMeshRenderData& renderData, int batch, int stream) const;
    // Of the batch, or of its own positions, if it has some.
    RenderRayTracingPtr GetRayTracing(const CPolygonMeshRenderData& renderData, int batch) const;
    void ReleaseBuffers();

    // Null to draw with the mesh's own.
    void SetMaterialOverride(int slot, const CResourceHandle& material);
    CResourceHandle GetMaterialOverride(int slot) const;
    void ClearMaterialOverrides() { m_Materials.clear(); }

private:
    struct Slot {
        RenderBufferPtr vertices;
        uint64_t buildNumber = 0; // of the mesh's buffers
        bool hasPositions = false;
        RenderRayTracingPtr rayTracing;
    };
    const Slot* FindSlot(const CPolygonMeshRenderData& renderData, int batch, int stream) const;

    mutable std::mutex m_Mutex;
    CUtlVector<std::array<Slot, 2>> m_Entries; // for each batch
    CUtlVector<CResourceHandle> m_Materials;
    uint64_t m_nBuildNumber = 0, m_nStreamStamp = 0;
};
