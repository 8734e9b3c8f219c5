#pragma once
// A map like real ones, of any size: groups, props, lights, meshes, instances, prefabs, smart props, paths, terrain.

#include "mapdoc/mapdoc.h"

// Writes the map with what it needs below an open workspace. The same number of nodes gives the same map, and those of
// all sizes are as dense.
void WriteLargeMap(const char* path, int nodes);

inline constexpr float kLargeMapNodeSize = 64; // a square of this size for each node
