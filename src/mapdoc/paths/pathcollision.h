#pragma once
// What the game collides with where a path stands: the tube around its curve.

#include "mapdoc/mesh/collisionshapes.h"

class CMapPath;

// In the path's own space. None when the path isn't solid.
CollisionShapes_t BuildCollisionShapes(const CMapPath& path);
