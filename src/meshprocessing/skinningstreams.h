#pragma once
// The streams behind a mesh's bones and weights.

#include "meshprocessing/skinning.h"

void RemoveBoneStreams(CPolygonMeshData& mesh);
void AddBoneStream(CPolygonMeshData& mesh, int slot, const BoneWeight_t& defaultValue);
