#pragma once
// Gathers several meshes into one.

#include "polygonmesh/polygonmeshdata.h"

// Adds all elements of `source` with their data, morphs, materials and texts. Streams, morphs and texts go together by
// name in any case, materials by exact name; bone weights follow their bones. The texture coordinates that primitives
// call "texcoord" are the first set of imported meshes, "texcoord$0". An empty destination becomes a copy.
//
// False, and nothing changes, when streams of one name differ in type or there is no room for all elements.
bool AppendPolygonMeshData(CPolygonMeshData& destination, const CPolygonMeshData& source);
