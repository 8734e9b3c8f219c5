#pragma once
// Which faces of a mesh cover the same part of a texture.

#include "polygonmesh/polygonmeshdata.h"

#include <functional>

// Calls `visit` for each two faces that lie over one another, with their indices in `faces`. Neighbours that only touch
// don't. A pair may come more than once; those that `isWanted` refuses aren't compared. `visit` ends the search by
// answering false.
void FindTexcoordOverlaps(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces, int texcoordStream,
                          const std::function<bool(int, int)>& isWanted, const std::function<bool(int, int)>& visit);
