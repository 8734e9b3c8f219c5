#pragma once
// The mesh of a model as triangles.

#include "iface/meshsystem.h"
#include "modeldata/rendermesh.h"
#include "polygonmesh/polygonmeshdata.h"
#include "toolrender/toolmaterials.h"

struct ShapeMove_t {
    int shape = 0, vertex = 0;
    Vector move; // when the shape is there in full
};

// By draw calls, and within these by vertices, in one order.
struct ModelGeometry_t {
    std::vector<MeshGeometry_t> parts;
    std::vector<std::vector<ToolVertex_t>> vertices; // as they are drawn
    std::vector<std::vector<ShapeMove_t>> moves;
    std::vector<CUtlString> shapes;
};
ModelGeometry_t MakeModelGeometry(const CPolygonMeshData& mesh, const CRenderMesh& renderMesh);
