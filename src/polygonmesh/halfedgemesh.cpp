/*
 * Builds the half-edge topology code for one set of data types, and gives the results of adding a
 * face as text.
 */
#include "polygonmesh/halfedgemesh_impl.h"
#include "polygonmesh/polygonmesh.h"

template class CHalfEdgeMesh<int, EdgeDataPair_t, int>;

const char* GetAddFaceResultString(AddFaceResult result) {
    // The enum value is the index, so the texts must follow the order of AddFaceResult.
    static constexpr const char* kTexts[] = {
        "Face was successfully added",
        "Face did not have enough at least 3 vertices.",
        "Face specified an edge which already had two faces attached.",
        "Face specified a vertex which had edges attached, but none that were open.",
        "Face specified a vertex that had multiple open edges and did not connect to and existing edge.",
        "Face specified two edges that are connected by a vertex but have or more existing edges separating them.",
        "Allocation of the face failed (not a topology failure).",
    };
    return kTexts[int(result)];
}
