#pragma once
// Cuts polygons into triangles, and lists of triangles into shared positions.
//
//   std::vector<int> corners(MaxTriangulationSize(points.size()));
//   corners.resize(TriangulatePolygon(points, normal, corners));
//
// Polygons are nearly flat and may have notches, but no holes. Triangles are three corner numbers each and turn the way
// the polygon does.

#include "polygonmesh/polygonmesh.h"

constexpr int MaxTriangulationSize(size_t pointCount) { return pointCount > 2 ? 3 * (int(pointCount) - 2) : 0; }

// Fills `corners` and returns how many it wrote. The normal points to where the polygon runs counter-clockwise. 0 for a
// polygon that crosses itself, has no area or runs the other way; quads may run either way, and crossed ones give two
// triangles. Where there is no room for all triangles, the best ones are written.
int TriangulatePolygon(std::span<const Vector> points, const Vector& normal, std::span<int> corners);
// The same with the polygon's own normal.
int TriangulatePolygonWithOwnNormal(std::span<const Vector> points, std::span<int> corners);

// How many triangles the faces give, and the most points that one of them has. Next to subdivided faces, flat ones have
// more points than corners.
struct MeshTriangleCount {
    int triangles = 0;
    int largestPolygon = 0; // subdivided faces don't count
};
MeshTriangleCount CountTriangles(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                                 bool ignoreSubdivision = false);

// Every position once, in the order of first appearance, and for each one given its place among them.
struct WeldedPositions {
    CUtlVector<Vector> positions;
    CUtlVector<int> indices;
};
WeldedPositions WeldIdenticalPositions(std::span<const Vector> positions);
