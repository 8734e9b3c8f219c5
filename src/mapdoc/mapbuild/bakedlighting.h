#pragma once
// What light baking needs of a map: its lights and its sky.

#include "mapdoc/mapworld.h"
#include "morv0/keyvalues3.h"

class CPathTraceSceneInfoBase;

// Null: the world's own triangles. With `bounceOnly`, the direct light of no light is baked.
void BuildPathTraceScene(CMapWorld& world, CPathTraceSceneInfoBase& scene,
                         const RayTracingEnvironment* environment = nullptr, bool bounceOnly = false);
// The same for programs that know nothing of maps: tables "ibl" and "lights".
void WriteBakedLighting(const CMapWorld& world, KeyValues3& table);
