#pragma once
// Small meshes, and the test that a mesh is sound.

#include "polygonmesh/edits.h"

#include <string>

// A grid of columns x rows squares in the XY plane, looking up. Faces have their corners' positions as texture
// coordinates, vertices have a position and a number.
CPolygonMesh MakeGrid(int columns, int rows, bool triangles = false);
VertexHandle_t FindVertexAt(const CPolygonMesh& mesh, const Vector& position);
HalfEdgeHandle_t FindEdgeAt(const CPolygonMesh& mesh, const Vector& from, const Vector& to);

// What is wrong with the links between the elements, or between them and their data; empty when nothing is.
std::string FindFault(const CPolygonMesh& mesh);
