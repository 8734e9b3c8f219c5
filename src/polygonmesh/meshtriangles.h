#pragma once
// Faces as triangles: for drawing, with all that a renderer needs to know of them, and for light baking.
//
//   const MeshTriangles triangles = TriangulateFaces(mesh, GetFilteredFaces(mesh, MeshFaceFilter::Visible));
//
// Subdivided faces give their displaced surface.

#include "polygonmesh/subdivision.h"

// By face-vertex data index: where the values of each corner begin when every flat corner has one, and each other one
// has one for each of its grid points. The total is the last.
CUtlVector<int> GetCornerSampleOffsets(const CPolygonMesh& mesh);

struct MeshTriangles {
    CUtlVector<Vector> positions; // each once
    CUtlVector<int> indices;      // into the positions, three for each triangle

    // For each triangle. There are no materials when the faces have none.
    CUtlVector<FaceHandle_t> faces;
    CUtlVector<int> materials;

    // For each index: the corner that it belongs to, and between which values of the corners' data it lies. The values
    // are numbered as SetFaceVertexStreamData takes them: one for a flat corner, one for each grid point of the others.
    CUtlVector<HalfEdgeHandle_t> corners;
    CUtlVector<SubdivisionStitchVertex_t> samples;

    int Count() const { return faces.Count(); }
};
// Leaves no gaps between faces of different levels.
MeshTriangles TriangulateFaces(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                               bool ignoreSubdivision = false);

struct BakingTriangles {
    CUtlVector<Vector> positions; // three for each triangle
    CUtlVector<Vector> normals;   // one for each position; none when the corners have no normals
};
BakingTriangles TriangulateFacesForBaking(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces);
