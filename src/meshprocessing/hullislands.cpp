/*
 * Straightens nearly flat regions of a hull by projecting their vertices into common planes. Faces
 * are gathered into groups over smooth edges, and each group and its shrinking remainders are
 * tried as islands. Those that are flat enough and move little enough then compete for their
 * vertices, the largest displacement first. The hull itself stays as it is; only a copy of its
 * positions changes.
 */
#include "hullislands.h"

#include <algorithm>

namespace {

// Both arrays run in step, and `displacement` is the farthest that any of the vertices would move.
struct Island {
    std::vector<int> vertices;
    std::vector<Vector> positions; // in the common plane
    float displacement = 0;
};

// The cross product grows with the sine and the dot product with the cosine, so the lengths cancel
// out. With a tangent of 0.1, 5 degrees pass (0.087) and 6 fail (0.105). With 0 even equal normals
// fail.
bool IsWithinTangent(const Vector& a, const Vector& b, float tangent) {
    return DotProduct(a, b) * tangent > CrossProduct(a, b).Length();
}

// The faces that can be reached from each other over edges where the normals hardly change.
std::vector<std::vector<int>> FindSmoothGroups(const CQuickHull& hull, float tangent) {
    std::vector<std::vector<int>> groups;
    std::vector<bool> isFound(hull.m_Faces.size());
    for (int first = 0; first < hull.m_Faces.Count(); ++first) {
        if (isFound[first]) continue;
        std::vector<int> group{first};
        isFound[first] = true;
        // The group is its own queue and grows while it is read. Neighbours are compared with each
        // other, not with the first face, so ten faces at 4 degrees each can bend by 36 in all.
        for (size_t i = 0; i < group.size(); ++i) {
            const QuickHullFace_t& face = hull.m_Faces[group[i]];
            for (int edge : hull.EdgesOf(face)) {
                int next = hull.m_HalfEdges[hull.m_HalfEdges[edge].twin].face;
                if (isFound[next] || !IsWithinTangent(face.plane.normal, hull.m_Faces[next].plane.normal, tangent))
                    continue;
                isFound[next] = true;
                group.push_back(next);
            }
        }
        groups.push_back(std::move(group));
    }
    return groups;
}

// Moves the vertices of the faces along `normal` into the plane through their middle.
Island Flatten(const CQuickHull& hull, std::span<const int> faces, const Vector& normal) {
    Island island;
    for (int face : faces)
        for (int edge : hull.EdgesOf(hull.m_Faces[face])) island.vertices.push_back(hull.m_HalfEdges[edge].origin);
    // A vertex turns up once for each of its faces; it should count once in the middle.
    std::ranges::sort(island.vertices);
    island.vertices.erase(std::ranges::unique(island.vertices).begin(), island.vertices.end());

    Vector middle;
    for (int vertex : island.vertices) middle += hull.m_Vertices[vertex].position / float(island.vertices.size());
    for (int vertex : island.vertices) {
        const Vector& position = hull.m_Vertices[vertex].position;
        // A signed distance only while `normal` has unit length.
        float height = DotProduct(position - middle, normal);
        island.displacement = std::max(island.displacement, std::abs(height));
        island.positions.push_back(position - normal * height);
    }
    return island;
}

} // namespace

CUtlVector<Vector> StraightenFaceIslands(const CQuickHull& hull, float maxDisplacement, float tangent) {
    // A group that bends too much as a whole may still have a flat part.
    std::vector<Island> islands;
    // Drops faces from the front: a, b, c, d, then b, c, d, and so on. What remains need not be
    // connected.
    for (const std::vector<int>& group : FindSmoothGroups(hull, tangent))
        for (std::span<const int> faces = group; !faces.empty(); faces = faces.subspan(1)) {
            Vector normal;
            for (int face : faces) normal += hull.m_Faces[face].plane.normal;
            VectorNormalize(normal);
            bool isFlat = std::ranges::all_of(
                faces, [&](int face) { return IsWithinTangent(hull.m_Faces[face].plane.normal, normal, tangent); });
            if (!isFlat) continue;
            Island island = Flatten(hull, faces, normal);
            if (island.displacement <= maxDisplacement) islands.push_back(std::move(island));
        }

    // Each vertex moves once, with the island that needs it most.
    std::ranges::stable_sort(islands, std::greater(), &Island::displacement);
    CUtlVector<Vector> positions = hull.Positions();
    std::vector<bool> hasMoved(positions.size());
    for (const Island& island : islands) {
        // An island moves as a whole or not at all, since a part of it would not end up in one
        // plane.
        if (std::ranges::any_of(island.vertices, [&](int vertex) { return hasMoved[vertex]; })) continue;
        for (size_t i = 0; i < island.vertices.size(); ++i) {
            positions[island.vertices[i]] = island.positions[i];
            hasMoved[island.vertices[i]] = true;
        }
    }
    return positions;
}
