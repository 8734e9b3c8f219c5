#pragma once
// Cuts a mesh along a plane and throws one part away.

#include "mathlib/plane.h"
#include "polygonmesh/polygonmeshdata.h"

// The cut stays open. New vertices have the data that lies at their place on the edge, and the bones of one of its
// ends. What lies within 0.01 of the plane stays where it is, unless the rest of a face would cross itself by that.
// False without positions.
bool SliceMeshByPlane(CPolygonMeshData& mesh, const Plane_t& plane, bool removeFront);
