#pragma once
// Tangents at the corners of faces, for normal maps.

#include "polygonmesh/polygonmeshdata.h"

// They follow the first texture coordinates, or the normals alone where there are none. Corners of a vertex share one
// unless a seam of the texture, a hard edge or mirrored texture lies between them. False without positions or normals.
bool ComputeTangents(CPolygonMeshData& mesh);
