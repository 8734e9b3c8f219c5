#pragma once
// Tells what shape a selection of edges has, and puts the edges in order.

#include "polygonmesh/polygonmesh.h"

enum class MeshEdgeChain {
    NotConnected, // no edge touches another
    NoChain,      // several pieces, or branches
    Open,         // one line of edges, or a single edge
    Loop,
    Branched, // one piece with a vertex where more than two of the edges meet
};

// With `ordered`, an open chain is listed from one end to the other, and a loop along the side where it bounds fewer
// faces; other shapes leave it empty.
MeshEdgeChain OrderEdgesIntoChain(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges,
                                  CUtlVector<HalfEdgeHandle_t>* ordered = nullptr);
