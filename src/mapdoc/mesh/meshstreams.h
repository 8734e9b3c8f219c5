#pragma once
// Which data the meshes of maps carry: what every one has, and what painting and light baking add.

#include "polygonmesh/polygonmesh.h"

// Further data of face corners, four numbers each.
enum class ExtraMeshStream { TintColor, BlendParams, BlendParams1, PerVertexLighting, Count };

struct ExtraMeshStreamInfo {
    const char* name;
    Vector4D defaultValue;
    bool followsMaterials; // it is there as long as a material reads it
};
const ExtraMeshStreamInfo& GetExtraMeshStreamInfo(ExtraMeshStream stream);

PolygonMeshStreamId_t GetExtraAttributeStreamId(const CPolygonMesh& mesh, ExtraMeshStream stream); // invalid: none
// One that is there keeps its values. Subdivided corners get it for their patches, too.
PolygonMeshStreamId_t AddExtraAttributeStream(CPolygonMesh& mesh, ExtraMeshStream stream);
void RemoveExtraAttributeStream(CPolygonMesh& mesh, ExtraMeshStream stream);
void RemoveUnmanagedExtraAttributeStreams(CPolygonMesh& mesh); // those that don't follow the materials

// Adds what a map's mesh lacks; files may come from elsewhere.
void EnsureStandardStreams(CPolygonMesh& mesh);
void EnsureSubdivisionStreams(CPolygonMesh& mesh);
// The second set of texture coordinates, with its axes.
void SetSecondTexcoordSet(CPolygonMesh& mesh, bool isThere);
