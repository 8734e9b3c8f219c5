#pragma once
// Lays a texture over a whole mesh.
//
// The texture coordinates go into the stream of that number. -1 takes the first one of the corners, or adds it.

#include "mathlib/angles.h"
#include "polygonmesh/polygonmeshdata.h"

// Around a cylinder that lies along the forward axis of the angles: u falls from 1 to 0 along it, v grows by 1 for each
// turn. All corners of a face belong to the same turn, so v may lie beyond. `size` is the length along the axis, then
// the width and the depth; 0 leaves that direction unscaled. False without positions or faces.
bool ProjectCylindricalTexcoords(CPolygonMeshData& mesh, const Vector& center, const QAngle& angles, const Vector& size,
                                 int texcoordStream = -1);
// Along a direction, so that the mesh just fits into the texture. False without positions or vertices.
bool ProjectPlanarTexcoords(CPolygonMeshData& mesh, const Vector& direction, const Vector& up, int texcoordStream = -1);
