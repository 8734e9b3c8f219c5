/*
 * Finds, for each point of a surface, the mean direction in which rays leave the mesh without
 * hitting it. ComputeBentNormalStream drives the whole path: it gathers the corners of faces with
 * a material, merges those with the same vertex and nearly the same normal, builds the ray tracer,
 * samples once per group and copies each result back to the group's corners. The environment has
 * to be complete before sampling begins, because the parallel jobs share it and only read it.
 * Batch, hits and random numbers belong to each job's own sampler.
 */
#include "meshprocessing/bentnormals.h"

#include "mathlib/angles.h"
#include "meshprocessing/adjacency.h"
#include "meshprocessing/cornernormals.h"
#include "meshprocessing/facetriangles.h"
#include "morv0/mathfn.h"
#include "morv0/random.h"
#include "morv0/threads.h"

namespace {

// 25 by 25 strata make 625 rays for each position.
constexpr int kStrata = 25; // in each direction of the hemisphere
// This affects the results, not just the speed: the random numbers start again with each job, so
// another size gives positions other rays.
constexpr int kVerticesPerJob = 100;

// The normal must have unit length, or the directions won't have it either.
struct HemisphereFrame_t {
    Vector tangent, bitangent, normal;

    explicit HemisphereFrame_t(const Vector& n) : normal(n) {
        ForwardToLeftUp(n, tangent, bitangent);
        tangent = -tangent;
    }
    // u and v from 0 to 1 give directions that are denser where light counts more.
    Vector GetDirection(float u, float v) const {
        float sine, cosine;
        K_sincosf(6.2831855f * u, &sine, &cosine);
        // The square root spreads points evenly over the unit disk, and lifting them to the
        // hemisphere weights directions by their cosine. With v = 0.25, r is 0.5 and the part
        // along the normal 0.866, which is 30 degrees off the normal. The max below keeps rounding
        // from putting a negative number under the root.
        const float r = std::sqrt(v);
        return tangent * (r * cosine) + bitangent * (r * sine) + normal * std::sqrt(std::max(0.0f, 1 - v));
    }
};

// Calls function(ray's number, u, v) with the lower corner of each stratum.
template <class Function> void ForEachStratum(Function function) {
    // For i = 2 and j = 3 the ray is 53, u is 0.08 and v is 0.12.
    for (int i = 0; i < kStrata; ++i)
        for (int j = 0; j < kStrata; ++j) function(i * kStrata + j, float(i) / kStrata, float(j) / kStrata);
}

class BentNormalSampler {
public:
    explicit BentNormalSampler(const RayTracingEnvironment& environment) : m_Environment(environment) {}

    Vector Sample(const Vector& position, const Vector& normal) {
        constexpr float kOffSurface = 0.01f, kFar = 99999;
        // Both passes below use this one frame, so a ray's number stands for the same stratum in
        // each.
        const HemisphereFrame_t frame(normal);
        // Starting slightly above the surface keeps rays from hitting the very face they leave.
        const Vector start = position + normal * kOffSurface;
        // The batch is given addresses inside this vector, so it gets its full size first and must
        // not grow before the flush.
        m_Hits.assign(kStrata * kStrata, RayHit{});
        ForEachStratum([&](int ray, float u, float v) {
            u += m_Random.RandomFloat(0, 1.0f / kStrata);
            v += m_Random.RandomFloat(0, 1.0f / kStrata);
            m_Environment.AddRayToBatch(m_Batch, start, start + frame.GetDirection(u, v) * kFar, &m_Hits[ray]);
        });
        // Rays may still be waiting in the batch, so no hit can be read before this.
        m_Environment.FlushRayBatch(m_Batch);

        // Free strata count with their centre rather than the jittered direction that was shot.
        // When nothing is hit, the sideways parts cancel out and the normal itself results.
        Vector sum;
        ForEachStratum([&](int ray, float u, float v) {
            if (!m_Hits[ray].IsHit()) sum += frame.GetDirection(u + 0.5f / kStrata, v + 0.5f / kStrata);
        });
        // The sum stays zero when all rays hit something, and a zero vector has no direction to
        // normalize.
        return sum == Vector() ? normal : VectorNormalized(sum);
    }

private:
    const RayTracingEnvironment& m_Environment;
    RayTracingBatch m_Batch;
    std::vector<RayHit> m_Hits;
    CUniformRandomStreamImpl m_Random{int(0xF8ED2D1E)}; // each job begins with the same numbers
};

} // namespace

void AddPolygonMeshToRayTracer(const CPolygonMeshData& mesh, RayTracingEnvironment& environment, bool withTexcoords) {
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    const int texcoords = mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::Texcoord2D);
    for (int material = 0; material < mesh.GetMaterialCount(); ++material) {
        const auto triangles = TriangulatePolygonMeshFaces(mesh, mesh.GetFacesWithMaterial(material), positions);
        // A material whose faces yield no triangles is left out, and the others are still added.
        if (!triangles) continue;
        for (int i = 0; i < triangles->vertexIndices.Count(); i += 3) {
            Vector points[3];
            Vector2D uvs[3];
            for (int k = 0; k < 3; ++k) {
                // Both index lists run in step, three entries to a triangle: one leads to the
                // vertex with the position, the other to the corner with the texture coordinates.
                points[k] =
                    mesh.m_Vertices.GetValue<Vector>(positions, triangles->vertices[triangles->vertexIndices[i + k]]);
                uvs[k] = mesh.m_FaceVertices.GetValue<Vector2D>(texcoords,
                                                                triangles->corners[triangles->cornerIndices[i + k]]);
            }
            const int triangle =
                environment.AddTriangle(0, points[0], points[1], points[2], {1, 1, 1}, 0, uint64_t(material));
            if (withTexcoords) environment.SetTriangleUVs(triangle, uvs[0], uvs[1], uvs[2]);
        }
    }
    // Comes after the last triangle, since the structure is built over all of them.
    environment.SetupAccelerationStructure();
}

CUtlVector<Vector> ComputeBentNormals(const RayTracingEnvironment& environment, std::span<const Vector> positions,
                                      std::span<const Vector> normals) {
    CUtlVector<Vector> bentNormals(positions.size());
    const int count = bentNormals.Count();
    // Rounds up, so 250 positions make three jobs, the last with 50, and none make no job. Each
    // job writes only its own range of the result, which is why no lock is needed.
    ParallelFor((count + kVerticesPerJob - 1) / kVerticesPerJob,
                [&](int job) {
                    BentNormalSampler sampler(environment);
                    const int first = job * kVerticesPerJob;
                    for (int i = first; i < std::min(count, first + kVerticesPerJob); ++i)
                        bentNormals[i] = sampler.Sample(positions[i], normals[i]);
                },
                "ComputeBentNormals");
    return bentNormals;
}

void ComputeBentNormalStream(CPolygonMeshData& mesh) {
    CUtlVector<HalfEdgeHandle_t> corners;
    for (int material = 0; material < mesh.GetMaterialCount(); ++material)
        for (HalfEdgeHandle_t corner : CollectFaceVertices(mesh, mesh.GetFacesWithMaterial(material)))
            corners.push_back(corner);
    if (corners.IsEmpty()) return;

    // Corners that look the same way from the same vertex see the same.
    const int positionStream = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    const int normalStream = mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::Normal3D);
    // Without normals all corners get -1 and there are no groups, so nothing is sampled and no
    // corner is written.
    const NormalGroups groups = GroupFaceVertexNormals(mesh, corners);
    CUtlVector<Vector> positions(groups.count), normals(groups.count);
    for (int i = 0; i < corners.Count(); ++i)
        if (const int group = groups.groupOfCorner[i]; group >= 0) {
            // Later corners of a group overwrite earlier ones. The position is the same for all of
            // them, and the normals are nearly so.
            positions[group] = mesh.m_Vertices.GetValue<Vector>(positionStream, mesh.GetHalfEdgeVertex(corners[i]));
            normals[group] = mesh.m_FaceVertices.GetValue<Vector>(normalStream, corners[i]);
        }

    RayTracingEnvironment environment;
    AddPolygonMeshToRayTracer(mesh, environment, false);
    const CUtlVector<Vector> bentNormals = ComputeBentNormals(environment, positions, normals);

    CMeshStreamSet& streams = mesh.m_FaceVertices.m_Streams;
    int target = streams.FindStreamByName("bentnormal");
    if (target < 0) target = streams.AddStream("bentnormal", MeshStreamType::BentNormal);
    for (int i = 0; i < corners.Count(); ++i)
        if (const int group = groups.groupOfCorner[i]; group >= 0)
            mesh.m_FaceVertices.SetValue(target, corners[i], bentNormals[group]);
}
