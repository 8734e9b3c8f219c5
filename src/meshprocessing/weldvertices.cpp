/*
 * Welds greedily in list order: a k-d tree over the starting positions offers neighbours, and a
 * vertex joins the first earlier survivor that MergeVertices accepts.
 */
#include "meshprocessing/weldvertices.h"

#include "meshprocessing/vertexstreams.h"
#include "morv0/kdtree.h"

int WeldVertices(CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices, float tolerance,
                 uint32_t mergeFlags) {
    const CUtlVector<Vector> positions = ReadVertexPositions(mesh, vertices);
    if (positions.IsEmpty()) return 0;
    CVertexKDTree tree;
    tree.BuildMidpoint(&positions[0].x, positions.Count());

    std::vector<bool> isMerged(positions.size());
    int mergeCount = 0;
    for (int i = 0; i < positions.Count(); ++i) {
        const Vector reach{tolerance, tolerance, tolerance};
        const Vector mins = positions[i] - reach, maxs = positions[i] + reach;
        for (int j : tree.FindVertsInBox(&mins.x, &maxs.x)) {
            // Relies on ascending indices from the tree; unsorted ones would end the search too
            // early.
            if (j >= i) break;
            // With tolerance 1, x = 0, 0.9, 1.8 merges only the second: the third's one close
            // neighbour is already gone.
            if (isMerged[j] || !((positions[j] - positions[i]).LengthSqr() < tolerance * tolerance)) continue;
            if (!mesh.MergeVertices(vertices[i], vertices[j], mergeFlags, 1)) continue;
            isMerged[i] = true;
            ++mergeCount;
            break;
        }
    }
    return mergeCount;
}
