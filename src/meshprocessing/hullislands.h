#pragma once

#include "meshprocessing/quickhull.h"

// The hull's vertices, of which those around neighbouring faces with nearly the same normal are moved into one plane.
// The normals may differ from their average by the angle with this tangent, and no vertex moves by more than
// `maxDisplacement`.
CUtlVector<Vector> StraightenFaceIslands(const CQuickHull& hull, float maxDisplacement, float tangent);
