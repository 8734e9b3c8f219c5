#pragma once
// What editors draw over a mesh, in the world: its hard and soft edges, its normals, its vertices, and chosen faces.

#include "mapdoc/mesh/mapmesh.h"

struct MeshOverlays_t {
    struct Line {
        Vector from, to;
        Color fromColor, toColor;
    };
    struct Point {
        Vector position;
        Color color;
    };
    CUtlVector<Line> lines;
    CUtlVector<Point> points;
};
// As the node's display flags say, with the faces that are highlighted.
MeshOverlays_t BuildMeshOverlays(const CMapMeshBase& node);

// The places of a mesh where particles can begin: each vertex once, along the lines of its edges.
ParticleSnapshot_t CollectSnapshotPoints(const CPolygonMesh& mesh);
