#pragma once
// Lines of edges through a mesh, as loop and ring selection pick them. All edges come as canonical half-edges.

#include "polygonmesh/polygonmesh.h"

#include <optional>

// Runs on from the edge in both directions, at each vertex along the edge straight across. It ends before open edges,
// at vertices with an odd number of edges, and at those with more than maxValence unless that is 0 or less.
CUtlVector<HalfEdgeHandle_t> FindEdgeLoop(const CPolygonMesh& mesh, HalfEdgeHandle_t start, int maxValence = 0);

// Runs across the faces, from each edge to the one on the other side, as long as they have an even number of sides.
CUtlVector<HalfEdgeHandle_t> FindEdgeRing(const CPolygonMesh& mesh, HalfEdgeHandle_t start);

// The whole boundary that an open edge lies on, from that edge on. Nothing for other edges.
std::optional<CUtlVector<HalfEdgeHandle_t>> FindOpenEdgeLoop(const CPolygonMesh& mesh, HalfEdgeHandle_t edge);

// The open ones among the edges, in runs without a gap along their boundary. A run as long as its boundary is a loop.
// halfEdgeLoops takes the same runs as half-edges without a face.
CUtlVector<CUtlVector<HalfEdgeHandle_t>>
FindOpenEdgeLoops(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges,
                  CUtlVector<CUtlVector<HalfEdgeHandle_t>>* halfEdgeLoops = nullptr);
