#pragma once
// Meshes whose vertices have positions, and whose corners have texture coordinates and a number.

#include "polygonmesh/subdivision.h"

#include <vector>

CPolygonMesh MakeCube(float size); // around the origin
// A square with one beside each of its edges. It is the first face.
CPolygonMesh MakeCross(int level, const std::vector<int>& neighbourLevels);
