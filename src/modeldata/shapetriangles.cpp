/*
 * Turns collision hulls and meshes into plain lists of triangles, normals and edge ends. Hull
 * faces are walked along their half edges and cut into fans, while meshes already have triangles.
 * Indices are checked before use, and faces or triangles with bad ones are left out. Results are
 * added behind what the lists already hold.
 */
#include "modeldata/shapetriangles.h"

#include <array>
#include <set>

static void AddTriangle(ShapeTriangles_t& triangles, const Vector& a, const Vector& b, const Vector& c,
                        const Vector& normal) {
    triangles.positions.insert(triangles.positions.end(), {a, b, c});
    // One normal for each corner keeps normals and positions at the same length.
    triangles.normals.insert(triangles.normals.end(), 3, normal);
}

void AppendTriangles(ShapeTriangles_t& triangles, const RnHull_t& hull) {
    const auto vertices = ReadRecords<Vector>(hull.m_Vertices);
    const auto edges = ReadRecords<RnHalfEdge_t>(hull.m_Edges);
    const auto planes = ReadRecords<std::array<float, 4>>(hull.m_Planes);
    for (size_t face = 0; face < std::min(hull.m_Faces.size(), planes.size()); ++face) {
        std::vector<Vector> corners;
        const uint8_t first = hull.m_Faces[face];
        // An edge or origin out of range ends the walk before anything is added, so a broken face
        // leaves no partial fan.
        for (uint8_t edge = first; edge < edges.size() && edges[edge].origin < vertices.size();) {
            corners.push_back(vertices[edges[edge].origin]);
            edge = edges[edge].next;
            // A closed face can't have more corners than the hull has edges. This limit ends a
            // walk that runs into a loop without its first edge.
            if (edge != first && corners.size() < edges.size()) continue;
            if (edge != first) corners.clear(); // it never comes back
            // The fan starts at the first corner: four corners give the triangles 0 1 2 and 0 2 3,
            // and fewer than three give none.
            for (size_t i = 2; i < corners.size(); ++i)
                AddTriangle(triangles,
                            corners[0],
                            corners[i - 1],
                            corners[i],
                            {planes[face][0], planes[face][1], planes[face][2]});
            break;
        }
    }
}

// The corners of each triangle that has all three.
template <class Call>
static void ForEachTriangle(const RnMesh_t& mesh, const std::vector<Vector>& vertices, Call call) {
    for (const std::array<int32_t, 3>& corners : ReadRecords<std::array<int32_t, 3>>(mesh.m_Triangles))
        if (std::ranges::all_of(corners, [&](int32_t i) { return i >= 0 && size_t(i) < vertices.size(); }))
            call(corners);
}

void AppendTriangles(ShapeTriangles_t& triangles, const RnMesh_t& mesh) {
    const auto vertices = ReadRecords<Vector>(mesh.m_Vertices);
    ForEachTriangle(mesh, vertices, [&](const std::array<int32_t, 3>& corners) {
        const Vector &a = vertices[corners[0]], &b = vertices[corners[1]], &c = vertices[corners[2]];
        // The order of the corners decides which way the normal points. It isn't scaled to 1: its
        // length is twice the area of the triangle.
        AddTriangle(triangles, a, b, c, CrossProduct(b - a, c - a));
    });
}

void AppendEdges(std::vector<Vector>& ends, const RnMesh_t& mesh) {
    const auto vertices = ReadRecords<Vector>(mesh.m_Vertices);
    std::set<std::pair<int32_t, int32_t>> known;
    ForEachTriangle(mesh, vertices, [&](const std::array<int32_t, 3>& corners) {
        for (int i = 0; i < 3; ++i) {
            // Sorting the two indices makes 5 to 2 and 2 to 5 the same edge, so one that two
            // triangles share is added once. Vertices are told apart by index, not by position.
            const auto [a, b] = std::minmax({corners[i], corners[(i + 1) % 3]});
            if (known.emplace(a, b).second) ends.insert(ends.end(), {vertices[a], vertices[b]});
        }
    });
}
