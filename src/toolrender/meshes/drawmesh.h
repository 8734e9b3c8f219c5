#pragma once
// Draws a polygon mesh where an object of a tool draws itself. All return null when there is nothing to draw; else see
// CMeshSceneObjectContainer::Add.

#include "toolrender/meshcontainer.h"
#include "toolrender/meshes/rendermodel.h"

// As it looks: a scene object for each material.
CMeshSceneObjectContainer* DrawMesh(CToolRenderContext& context, const CPolygonMeshRenderData& renderData,
                                    const CPolygonMeshInstanceRenderData* instance = nullptr, uint64_t flags = 0);

// Its triangles or lines, in the context's material.
CMeshSceneObjectContainer* DrawMeshOverlay(CToolRenderContext& context, const CPolygonMeshRenderData& renderData,
                                           MeshOverlayKind kind, uint64_t flags = 0);
// The same of some faces.
CMeshSceneObjectContainer* DrawMeshFaces(CToolRenderContext& context, const CPolygonMeshRenderData& renderData,
                                         const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                                         MeshOverlayKind kind, uint64_t flags = 0);
