/*
 * Turns a polygon mesh into triangles for ray tracing, keeps them until the mesh or its materials
 * change, and traces rays against them. A triangle carries the id of its face, which is how
 * TraceRays gets from a hit back to the face and its material. Update has to run before TraceRays,
 * which gives empty results without a mesh, and again after edits, as tracing doesn't check the
 * change stamps. FindBoundaryEdgesOfTriangles stands apart and works on plain indices.
 */
#include "meshutils/meshraytracing.h"

#include "mathlib/plane.h"
#include "polygonmesh/materialfaces.h"
#include "polygonmesh/subdivision.h"
#include "polygonmesh/triangulation.h"

#include <unordered_map>

namespace {

// Adds faces one after another and reuses its buffers between them. The gathering methods fill
// m_Positions and m_Points in the same order, so that AddTriangles can use one index for both;
// m_Points is either empty or as long as m_Positions.
class MeshTriangleAdder {
public:
    MeshTriangleAdder(const CPolygonMesh& mesh, RayTracingEnvironment& environment)
        : m_Mesh(mesh), m_Environment(environment),
          m_TexCoords(mesh.m_FaceVertexData.GetValues<Vector2D>(MeshSemantic::Texcoord)),
          m_PatchTexCoords(
              mesh.m_FaceVertexData.GetSubdivisionLayout().GetStreamBySemantic(SubdivisionSemantic::Texcoord)) {}

    void AddFace(FaceHandle_t face, const MeshRayTracingMaterial_t& material) {
        // A subdivided face has a patch of its own for each corner, and the grid indices of the
        // level apply to each of these. A corner whose patch is empty adds nothing.
        if (int level = m_Mesh.GetFaceSubdivisionLevel(face)) {
            for (HalfEdgeHandle_t corner : m_Mesh.Loop(face)) {
                GatherPatch(corner);
                if (!m_Positions.empty()) AddTriangles(GetSubdivisionGridIndices(level), face, material);
            }
            return;
        }
        GatherCorners(face);
        // The triangulation writes into this buffer, so it needs room for the largest result; the
        // count it returns says how many indices are valid.
        m_Corners.resize(MaxTriangulationSize(m_Positions.size()));
        int count = TriangulatePolygonWithOwnNormal(m_Positions, m_Corners);
        AddTriangles(std::span(m_Corners).first(count), face, material);
    }

private:
    void GatherCorners(FaceHandle_t face) {
        m_Positions.clear();
        m_Points.clear();
        for (HalfEdgeHandle_t corner : m_Mesh.Loop(face)) {
            m_Positions.push_back(m_Mesh.GetPosition(m_Mesh.GetHalfEdgeVertex(corner)));
            if (!m_TexCoords.empty()) m_Points.push_back(m_TexCoords[m_Mesh.GetFaceVertexDataIndex(corner)]);
        }
    }

    void GatherPatch(HalfEdgeHandle_t corner) {
        SubdivisionGrid<Vector> grid = GetDisplacedPatchPositions(m_Mesh, corner);
        m_Positions.assign(grid.begin(), grid.end());
        m_Points.clear();
        if (m_TexCoords.empty()) return;
        int index = m_Mesh.GetFaceVertexDataIndex(corner);
        std::span<const Vector2D> patch = m_Mesh.m_FaceVertexData.GetPatch<Vector2D>(m_PatchTexCoords, index);
        m_Points.assign(patch.begin(), patch.end());
        // An empty patch is filled entirely with the corner's coordinates, a shorter one from its
        // end on. Without this AddTriangles would read past m_Points.
        m_Points.resize(m_Positions.size(), m_TexCoords[index]); // the corner's own where there is no patch
    }

    void AddTriangles(std::span<const int> corners, FaceHandle_t face, const MeshRayTracingMaterial_t& material) {
        for (size_t i = 0; i + 3 <= corners.size(); i += 3) {
            int a = corners[i], b = corners[i + 1], c = corners[i + 2];
            // The triangles of one face share its id.
            int triangle = m_Environment.AddTriangle(int(face.id),
                                                     m_Positions[a],
                                                     m_Positions[b],
                                                     m_Positions[c],
                                                     {},
                                                     material.triangleFlags,
                                                     material.userValue);
            if (!m_Points.empty()) m_Environment.SetTriangleUVs(triangle, m_Points[a], m_Points[b], m_Points[c]);
        }
    }

    const CPolygonMesh& m_Mesh;
    RayTracingEnvironment& m_Environment;
    std::span<const Vector2D> m_TexCoords;
    PolygonMeshStreamId_t m_PatchTexCoords;
    std::vector<Vector> m_Positions; // of the polygon or patch at hand
    std::vector<Vector2D> m_Points;  // on the texture; none when the mesh has no texture coordinates
    std::vector<int> m_Corners;
};

} // namespace

void BuildMeshRayTracingEnvironment(const CPolygonMesh& mesh, std::span<const MeshRayTracingMaterial_t> materials,
                                    RayTracingEnvironment& environment) {
    environment.ClearTriangles();
    environment.m_nFlags &= ~RTENV_VERTEX_UVS;
    if (mesh.HasTexcoordStream(0)) environment.m_nFlags |= RTENV_VERTEX_UVS;
    if (!mesh.GetPositions().empty()) {
        CUtlVector<FaceHandle_t> faces = mesh.GetAllFaces();
        std::span<const int> faceMaterials = mesh.m_FaceData.GetValues<int>(MeshSemantic::MaterialIndex),
                             faceFlags = mesh.m_FaceData.GetValues<int>(MeshSemantic::Flags);
        environment.ReserveTriangleColors(CountTriangles(mesh, faces).triangles);
        MeshTriangleAdder adder(mesh, environment);
        for (FaceHandle_t face : faces) {
            int index = mesh.GetFaceDataIndex(face);
            // A mesh without material indices uses material 0 throughout, and one without flags
            // has none set.
            int material = faceMaterials.empty() ? 0 : faceMaterials[index],
                flags = faceFlags.empty() ? 0 : faceFlags[index];
            // Flags of 5 have bit 1 set and skip the face, while 4 alone keeps it and marks its
            // triangles below.
            if (material < 0 || (flags & 3)) continue;
            // A copy, so that the flag added for this face doesn't reach others with the same
            // material. An index past the end of the list gets the default values.
            MeshRayTracingMaterial_t values =
                material < int(materials.size()) ? materials[material] : MeshRayTracingMaterial_t{};
            if (flags & 4) values.triangleFlags |= RTTRI_MESH_FACE_FLAG4;
            adder.AddFace(face, values);
        }
    }
    // Comes after the last triangle, and runs for a mesh without positions too, so that the
    // structure doesn't keep the triangles cleared above.
    environment.SetupAccelerationStructure();
}

// Returns true when the triangles were built anew. Dropping the mesh returns false, although it
// empties the environment.
bool CMeshRayTracingCache::Update(const CPolygonMesh* mesh, std::span<const MeshRayTracingMaterial_t> materials,
                                  bool force) {
    if (!mesh) {
        // With this null, the next mesh is built whatever its stamp, even if it is the same one as
        // before.
        m_pMesh = nullptr;
        m_Environment.ClearTriangles();
        m_Environment.SetupAccelerationStructure();
        return false;
    }
    // Whatever changes the shape, the materials or the faces' flags.
    std::array<uint64_t, 4> stamps = mesh->GetChangeStamps();
    // A change to either stamp alone changes the sum.
    uint64_t stamp = stamps[1] + stamps[3];
    const bool hasSameMaterials = std::ranges::equal(materials, m_Materials);
    if (mesh == m_pMesh && stamp == m_nChangeStamp && hasSameMaterials && !force) return false;
    // TraceRays looks up faces and materials through this pointer, so the mesh is needed beyond
    // this call.
    m_pMesh = mesh;
    m_nChangeStamp = stamp;
    m_Materials.assign(materials.begin(), materials.end());
    BuildMeshRayTracingEnvironment(*mesh, materials, m_Environment);
    // The build makes new triangles, so the color has to be put on them again.
    ColorTriangles();
    return true;
}

void CMeshRayTracingCache::SetColor(Color color) {
    // Colors don't affect the shape, so the acceleration structure can stay.
    m_Color = color;
    ColorTriangles();
}

void CMeshRayTracingCache::ColorTriangles() {
    std::ranges::fill(m_Environment.m_TriangleColors, SrgbColorToLinear(m_Color));
}

CUtlVector<CUtlVector<MeshRayHit_t>> CMeshRayTracingCache::TraceRays(std::span<const Ray_t> rays,
                                                                     const MeshRayOptions& options) const {
    CUtlVector<CUtlVector<MeshRayHit_t>> results(rays.size());
    if (!m_pMesh) return results;
    std::span<const int> faceMaterials = m_pMesh->m_FaceData.GetValues<int>(MeshSemantic::MaterialIndex);
    auto IsHidden = [&](FaceHandle_t face) {
        int index = m_pMesh->GetFaceDataIndex(face);
        // A face that the mesh no longer knows, or one without a material, counts as visible.
        if (options.includeHiddenMaterials || index < 0 || faceMaterials.empty()) return false;
        return (m_pMesh->GetMaterialFlags(faceMaterials[index]) & kHiddenMaterialFlags) != 0;
    };

    RayPacketHitList hits;
    for (size_t first = 0; first < rays.size(); first += 4) {
        RayPacket4 packet;
        RayQuery query{.excludeFlags = options.excludeFlags, .cull = options.cull};
        for (int i = 0; i < 4; ++i) {
            // With six rays the second packet holds rays 4, 5, 5, 5, and the loop over the lanes
            // below leaves out the two repeated ones.
            const Ray_t& ray = rays[std::min(first + i, rays.size() - 1)]; // the last one fills up the packet
            // The direction has length 1, so hit distances are in the units of the mesh, and the
            // ray's own length becomes the limit.
            packet.SetRay(i, ray.start + ray.startOffset, VectorNormalized(ray.delta));
            query.tmax[i] = ray.delta.Length();
        }
        hits.Clear();
        // Gathers all hits even when one is wanted, because a hidden face in front must not block
        // what lies behind it.
        m_Environment.TraceRayPacketAllHits(packet, hits, query);
        hits.BuildLaneLists();
        for (size_t i = 0; i < 4 && first + i < rays.size(); ++i) {
            const Ray_t& ray = rays[first + i];
            float length = query.tmax[i];
            for (const RayHit& hit : hits.m_Lanes[i]) {
                FaceHandle_t face{uint32_t(hit.environment->m_Triangles[hit.triangle].id)};
                // A ray without length is dropped here, before the division by its length. The
                // negated test also drops a distance that is NaN.
                if (!(hit.distance >= 0 && hit.distance <= length && length > 0) || IsHidden(face)) continue;
                float fraction = hit.distance / length;
                results[first + i].push_back(
                    {fraction, ray.start + ray.startOffset + ray.delta * fraction, hit.normal, face});
                // Reached after a hit has been stored, so hidden faces and hits out of range don't
                // use up the single result.
                if (!options.allHits) break;
            }
        }
    }
    return results;
}

// An edge is on the boundary when exactly one triangle uses it. For triangles 0 1 2 and 2 1 3,
// edge 1-2 is counted twice, and 0-1, 0-2, 1-3 and 2-3 are returned. Vertices at one position with
// different indices count as different, so a mesh should be welded first if its seams aren't meant
// to show.
CUtlVector<uint32_t> FindBoundaryEdgesOfTriangles(std::span<const uint32_t> indices) {
    std::unordered_map<uint64_t, int> uses(indices.size());
    auto ForEachEdge = [&](auto visit) {
        for (size_t i = 0; i + 3 <= indices.size(); i += 3)
            for (int corner = 0; corner < 3; ++corner) {
                // The lower index comes first, so that two triangles that run along the edge in
                // opposite directions share a key. The result therefore doesn't tell the winding.
                auto [low, high] = std::minmax({indices[i + corner], indices[i + (corner + 1) % 3]});
                visit(low, high, uses[uint64_t(high) << 32 | low]);
            }
    };
    ForEachEdge([](uint32_t, uint32_t, int& count) { ++count; });
    CUtlVector<uint32_t> edges;
    // A second pass over the triangles, not over the map, so the edges come in the order of the
    // triangles. A count of 1 means that the edge is met once here as well, so there are no
    // duplicates.
    ForEachEdge([&](uint32_t low, uint32_t high, int count) {
        if (count == 1) edges.insert(edges.end(), {low, high});
    });
    return edges;
}
