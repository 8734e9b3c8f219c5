#pragma once
// Closes the seams between meshes that lie side by side: small gaps, and edges in their light and colour.

#include "mapdoc/mesh/mapmesh.h"

// Vertices on the borders of both that are closer than the tolerance get to the same place. Returns how many pairs
// there were; none when both are the same mesh.
int StitchMeshes(CMapMeshBase& a, CMapMeshBase& b, float tolerance);
