#pragma once
// The buffers of a mesh node, as it is seen directly and through instances. Maps that nobody draws have none.
//
//     CMapMeshRenderData data;
//     if (data.Update(node)) Show(CreateMeshRenderModel(data.GetRenderData(), data.UpdateInstance(node, instances)));

#include "mapdoc/mesh/mapmesh.h"
#include "toolrender/meshes/instancerenderdata.h"

class CMapMeshRenderData {
public:
    // False when there is nothing to draw.
    bool Update(const CMapMeshBase& node, bool showsSubdivision = true);
    const CPolygonMeshRenderData& GetRenderData() const { return m_RenderData; }

    // After Update. Null for a view that has nothing of its own. It lasts until the view's data has gone.
    const CPolygonMeshInstanceRenderData* UpdateInstance(const CMapMeshBase& node,
                                                         const CMapMeshBase::InstanceIDs& instances);

private:
    struct Instance {
        CPolygonMeshInstanceRenderData renderData;
        CUtlVector<CUtlString> materials; // that are loaded, by the mesh's; "" for its own
    };

    CPolygonMeshRenderData m_RenderData;
    std::map<CMapMeshBase::InstanceIDs, Instance> m_Instances;
};
