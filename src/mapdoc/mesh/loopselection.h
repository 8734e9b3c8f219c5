#pragma once
// Extends a selection along the lines and rings of a mesh.

#include "polygonmesh/polygonmesh.h"

// The loops that the selected edges lie on. Where several of them lie on one loop without touching, only the stretch
// between them; an edge that has no loop gives the ring around its larger face.
CUtlVector<HalfEdgeHandle_t> FindEdgeLoops(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges);

// The part of the loop that the selection spans: all of it when what is selected hangs together.
struct TrimmedEdgeLoop {
    CUtlVector<HalfEdgeHandle_t> edges;
    bool isWhole = true;
};
TrimmedEdgeLoop TrimEdgeLoopToSelection(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> loop,
                                        std::span<const HalfEdgeHandle_t> selected);
struct TrimmedFaceLoop {
    CUtlVector<FaceHandle_t> faces;
    bool isWhole = true;
};
TrimmedFaceLoop TrimFaceLoopToSelection(const CPolygonMesh& mesh, std::span<const FaceHandle_t> loop,
                                        std::span<const FaceHandle_t> selected);
