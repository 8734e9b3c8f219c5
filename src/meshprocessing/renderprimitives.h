#pragma once
// Boxes and spheres as meshes with normals, tangents and texture coordinates, skinned to one bone.

#include "polygonmesh/polygonmeshdata.h"

struct RenderPrimitiveLook_t {
    float maxU = 1, maxV = 1; // texture coordinates at the far end
    CUtlString material;
    CUtlString bone;
};

// Every side has its own normals and the whole texture. Empty with less than one segment along an axis.
CPolygonMeshData BuildBoxRenderPrimitive(const Vector& center, const Vector& dimensions, int segmentsX, int segmentsY,
                                         int segmentsZ, const RenderPrimitiveLook_t& look);
// segmentsU run from pole to pole, segmentsV around. Vertices at the poles and along the seam aren't shared.
CPolygonMeshData BuildSphereRenderPrimitive(const Vector& center, float radius, int segmentsU, int segmentsV,
                                            const RenderPrimitiveLook_t& look);
