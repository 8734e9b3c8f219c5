#pragma once
// Makes the points of particle snapshots out of meshes.
//
// A snapshot is a mesh without faces: each vertex is a point, and its streams are what particles can have, under the
// names that particle systems know. Up to four streams "skin0" to "skin3" tell the bones that move the points.

#include "meshprocessing/bonelist.h"
#include "polygonmesh/polygonmeshdata.h"

struct SnapshotSettings_t {
    CUtlString label = {};          // what warnings about bones call it
    CUtlString weightedBone = {};   // only vertices that follow it become points
    CUtlString localSpaceBone = {}; // positions are in its space instead of the model's
    bool normals = false;
    bool colors = false;
    bool sortByColor = false; // points keep their order otherwise
    bool sortByTexCoordU = false;
    bool skinToBones = false;       // each point follows one bone alone, the heaviest above the threshold
    bool cullUnskinned = true;      // without such a bone there is no point
    float skinThreshold = 0.75f;    // 0 to 1
    bool multiBoneSkinning = false; // points keep up to four bones, unless they follow one
    bool anglesAreRadians = false;  // of the mesh; they are degrees otherwise
};

// Nothing, with the reason, when there are no positions or no points. What else is missing gives a warning in the log.
std::optional<CPolygonMeshData> ExtractSnapshotPoints(const CPolygonMeshData& mesh, const CBoneList& bindPose,
                                                      const SnapshotSettings_t& settings, CUtlString* error = nullptr);

// Gives a point the bone, as its first, second, third or fourth. The streams are added when they are needed first.
void SetSnapshotBone(CPolygonMeshData& points, VertexHandle_t point, int slot, TextView bone, float weight);
