/*
 * Breaks convex hulls and polygon meshes down into flat lists of triangles and edges, each edge
 * with the normals of the faces beside it. Both Add methods append, so a caller that wants one
 * shape alone has to call Clear first. Hulls come with links between neighbours, while AddMesh
 * finds them by matching vertex indices.
 */
#include "modeldoc/meshnodes/hulloutline.h"

#include "meshprocessing/facetriangles.h"
#include "meshprocessing/quickhull.h"
#include "morv0/logging.h"

#include <algorithm>
#include <unordered_map>

// The largest count decides, and 256 still passes. In a closed hull it's the half-edges: a cube
// has 24, but 8 vertices and 6 faces.
bool IsTooComplexForRuntime(const CQuickHull& hull) {
    return std::max({hull.m_Faces.Count(), hull.m_HalfEdges.Count(), hull.m_Vertices.Count()}) > kMaxHullElements;
}

void CHullTriangleList::Clear() {
    m_Triangles.clear();
    m_Edges.clear();
    m_Vertices.clear();
    m_bOverLimit = false;
}

void CHullTriangleList::AddHull(const CQuickHull& hull) {
    const auto getStart = [&](int edge) { return hull.m_Vertices[hull.m_HalfEdges[edge].origin].position; };
    for (const QuickHullFace_t& face : hull.m_Faces) {
        const CUtlVector<int> edges = hull.EdgesOf(face);
        // A fan around the first corner, which works because hull faces are convex: five edges
        // give three triangles.
        for (int i = 2; i < edges.Count(); ++i)
            m_Triangles.push_back({{getStart(edges[0]), getStart(edges[i - 1]), getStart(edges[i])}});
        for (const int index : edges) {
            const QuickHullHalfEdge_t& edge = hull.m_HalfEdges[index];
            // The half-edge that starts at the higher vertex index wins: 7 to 3 is added, 3 to 7
            // skipped.
            if (hull.m_HalfEdges[edge.next].origin > edge.origin) continue; // the twin adds it
            const Vector other = hull.m_Faces[hull.m_HalfEdges[edge.twin].face].plane.normal;
            Edge_t& added =
                m_Edges.emplace_back(Edge_t{getStart(index), getStart(edge.next), face.plane.normal, other});
            // Coplanar faces give 0 and a right angle 1, but 60 and 120 degrees both give 0.866.
            added.crease = CrossProduct(face.plane.normal, other).Length();
            if ((added.end - added.start).Length() < 0.0625f) added.flags = HULLEDGE_SHORT;
        }
    }
    for (const QuickHullVertex_t& vertex : hull.m_Vertices) m_Vertices.push_back(vertex.position);
    m_bOverLimit = IsTooComplexForRuntime(hull);
}

void CHullTriangleList::AddMesh(const CPolygonMeshData& mesh) {
    const int stream = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    const auto faces = TriangulatePolygonMeshFaces(mesh, mesh.m_Faces.GetAllHandles(), stream);
    if (!faces) return;

    std::unordered_map<uint64_t, int> waiting; // edges by the vertices that the neighbour's runs through
    int interior = 0, added = 0;
    for (int i = 0; i + 2 < faces->vertexIndices.Count(); i += 3) {
        const int* indices = &faces->vertexIndices[i];
        Triangle_t& triangle = m_Triangles.emplace_back();
        for (int k = 0; k < 3; ++k)
            triangle.corners[k] = mesh.m_Vertices.GetValue<Vector>(stream, faces->vertices[indices[k]]);
        const Vector* p = triangle.corners;
        const Vector normal = VectorNormalized(CrossProduct(p[1] - p[0], p[2] - p[0]));
        for (int k = 0; k < 3; ++k) {
            const int next = (k + 1) % 3;
            const uint64_t from = indices[k], to = indices[next];
            if (const auto found = waiting.find(from << 32 | to); found != waiting.end()) {
                m_Edges[found->second].flags &= ~HULLEDGE_SILHOUETTE;
                m_Edges[found->second].normalB = normal;
                ++interior;
                continue;
            }
            // Stored in reverse: an edge from 5 to 9 waits as (9, 5), which is what a neighbour
            // running from 9 to 5 looks up. A triangle that runs from 5 to 9 as well finds no
            // match and adds its own edge.
            waiting[to << 32 | from] = m_Edges.Count();
            m_Edges.push_back({p[k], p[next], normal, -normal, HULLEDGE_SILHOUETTE});
            ++added;
        }
    }
    DevMsg("%d edges, %d interior edges, %d silhouette edges\n", added, interior, added - interior);
}
