// Texture generators that shoot rays at the mesh.

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "mathlib/geometry.h"
#include "mathlib/halton.h"
#include "meshprocessing/bentnormals.h"
#include "meshprocessing/spheresampling.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/meshnodes/texturegenerators.h"
#include "morv0/logging.h"
#include "morv0/platform.h"
#include "morv0/threads.h"
#include "texturespace.h"

#include <algorithm>
#include <cmath>
#include <numbers>

MODEL_NODE(TextureGenerator_CavityMap, CModelDocTextureGenerator_CavityMap, CModelDocBaseTextureGenerator,
           .icon = "texture_generator",
           .description = "Generates a texture with white values representing more convex local surface topology, and "
                          "black values representing more concave local surface topology.")
MODEL_NODE(TextureGenerator_PointOcclusionMap, CModelDocTextureGenerator_PointOcclusionMap,
           CModelDocBaseTextureGenerator, .icon = "texture_generator",
           .description = "Generates a texture indicating per-pixel occlusion from a point source.")

namespace {

constexpr uint16_t kIgnoredTriangles = 0x8071;
constexpr int kPointsPerJob = 128;
// Limits the ray points of one pass of the point occlusion map: with 64 samples per pixel, a pass
// takes 16777216 / 64 = 262144 pixels.
constexpr size_t kPointsAtOnce = 1 << 24; // more would need too much memory
// Also keeps kPointsAtOnce / samples at 256 or more, so that each pass over the pixels moves
// forward.
constexpr int kMaxSamplesPerPixel = 65536;

struct SurfacePixel {
    int x, y;
    Vector position;
};

// Channel 3 is zero where nothing was drawn. The positions are copied out, which lets the cavity
// map paint over the very image they came from.
std::vector<SurfacePixel> FindSurfacePixels(const FloatBitMap_t& positions) {
    std::vector<SurfacePixel> pixels;
    for (int y = 0; y < positions.GetRows(); ++y)
        for (int x = 0; x < positions.GetColumns(); ++x)
            if (positions.GetFloat(3, x, y) != 0)
                pixels.push_back(
                    {x, y, {positions.GetFloat(0, x, y), positions.GetFloat(1, x, y), positions.GetFloat(2, x, y)}});
    return pixels;
}

// Calls runJob(first, count) for all points, on many threads.
template <class RunJob>
void TracePoints(size_t pointCount, const char* what, const char* jobName, int tracesPerPoint, const RunJob& runJob) {
    const double start = Plat_FloatTime();
    // Jobs may run at the same time, so runJob must write only to the results of its own points.
    const auto run = [&](int job) {
        const size_t first = size_t(job) * kPointsPerJob;
        runJob(first, std::min(pointCount - first, size_t(kPointsPerJob)));
    };
    // Rounds up: 300 points make (300 + 127) / 128 = 3 jobs of 128, 128 and 44 points, and no
    // points make no job.
    ParallelFor(int((pointCount + kPointsPerJob - 1) / kPointsPerJob), run, jobName);
    DevMsg("Computed %s for %i pixels in %.3f (%i pixels per job, %.0f total traces)\n",
           what,
           int(pointCount),
           Plat_FloatTime() - start,
           kPointsPerJob,
           double(pointCount) * tracesPerPoint);
}

constexpr const char* kTooManySamples = "There are too many samples per pixel";
constexpr const char* kNoPixels =
    "Position map produced zero ray trace start positions. There might be no UVs in 0-1 space?";

void SetGrey(FloatBitMap_t& image, int x, int y, float value) {
    for (int channel = 0; channel < 3; ++channel) image.RowPointer<float>(channel, y)[x] = value;
}

// --- Cavities -------------------------------------------------------------------------------------------

// Measures how open the surface is around a point, with two fans of rays: one over the surface, and one from the middle
// of where those end back to it.
class CavityTracer {
public:
    // Serves one job: the batch, hits, ends and triangle list are reused from point to point, so
    // threads can't share a tracer. The environment is only referenced and must outlive it.
    CavityTracer(const RayTracingEnvironment& environment, int rayCount, float surfaceOffset, float traceDistance)
        : m_Environment(environment), m_nRays(rayCount), m_flSurfaceOffset(surfaceOffset),
          m_flTraceDistance(traceDistance) {
        m_Batch.excludeFlags = kIgnoredTriangles;
    }

    // Gives 0 to 1, and 0.5 where nothing can be measured. Half of it tells how freely the first
    // fan spreads, half how much of the second misses the surface. An open plane gets 0.5 from the
    // first and 0 from the second; walls nearby lower the first, and an edge that rays can pass
    // raises the second.
    float Measure(const Vector& position) {
        constexpr float kFlat = 0.5f;
        Surface surface;
        if (!FindSurface(position, surface)) return kFlat;

        // Starting slightly off the surface keeps the rays from hitting it at once. The count is
        // kept here because the second fan overwrites m_Hits and m_Ends.
        const int blocked = TraceFan(surface.point + surface.meanNormal * 0.001f, surface.normal, m_flSurfaceOffset);
        Vector middle;
        for (const Vector& end : m_Ends) middle += end / float(m_nRays);
        const Vector away = middle - surface.point;
        // Scales the trace distance by how many surface offsets the middle is away: distance 2,
        // offset 4 and trace distance 16 give a radius of 8. An offset of zero gives no finite
        // radius and so counts as flat.
        const float distance = away.Length(), radius = distance / m_flSurfaceOffset * m_flTraceDistance;
        if (!(distance > 0) || !std::isfinite(radius)) return kFlat;
        const int hits = TraceFan(middle, away * (-1 / distance), radius);

        // cap is the area of a sphere of this radius beyond a plane at this distance, and covered
        // is the hemisphere's area times the share of hits. With radius 4 and distance 1 the cap
        // is 2 * pi * 4 * 3 = 24 pi; a plane stops 3/4 of the rays, so covered is 32 pi * 3/4 = 24
        // pi and concave is 1. A radius no larger than the distance leaves no cap.
        const double cap = 2 * std::numbers::pi * double(radius) * (double(radius) - distance);
        if (!(cap > 0)) return kFlat;
        const double covered = 2 * std::numbers::pi * double(radius) * radius / m_nRays * hits;
        const double concave = std::clamp(covered / cap, 0.0, 1.0);
        const double open = 1 - double(blocked) / m_nRays;
        // Eases the open share along a cosine: 0, 0.5 and 1 stay as they are, while 0.25 drops to
        // about 0.15, so a few blocked rays count for little.
        const double ease = (1 - std::cos(std::numbers::pi * open)) / 2;
        return float(std::clamp(0.5 * ease + 0.5 * (1 - concave), 0.0, 1.0));
    }

private:
    struct Surface {
        Vector point, normal; // of the nearest triangle
        Vector meanNormal;    // of all nearby
    };
    bool FindSurface(const Vector& position, Surface& surface) {
        m_Triangles.clear();
        // Half the size of the search box. It doubles from 0.01 up to 1.28 and stops growing once
        // triangles turn up, so meanNormal covers only the close surroundings. If no triangle has
        // usable vertices, nearest stays infinite and the search fails.
        float reach = 0.01f;
        for (int i = 0; i < 8 && m_Triangles.empty(); ++i, reach *= 2) {
            const Vector half{reach, reach, reach};
            m_Environment.GetTrianglesInBox(m_Triangles, position - half, position + half, kIgnoredTriangles);
        }
        float nearest = INFINITY;
        for (const int index : m_Triangles) {
            const RayTracingTriangle_t& triangle = m_Environment.m_Triangles[index];
            Vector a, b, c;
            if (!triangle.GetVertices(a, b, c)) continue;
            const Vector point = ClosestPointOnTriangle(position, a, b, c);
            const float distance = (point - position).LengthSqr();
            if (distance < nearest) nearest = distance, surface.point = point, surface.normal = triangle.normal;
            surface.meanNormal += triangle.normal;
        }
        VectorNormalize(surface.meanNormal);
        return nearest < INFINITY;
    }

    // Fills m_Ends with where the rays end, and returns how many hit something.
    int TraceFan(const Vector& start, const Vector& axis, float length) {
        Vector tangent, bitangent;
        BasisFromUnitNormal(axis, tangent, bitangent);
        // Sized before the loop, because the batch gets pointers into m_Hits that must stay valid
        // until the flush.
        m_Hits.assign(m_nRays, RayHit());
        m_Ends.resize(m_nRays);
        for (int i = 0; i < m_nRays; ++i) {
            // Heights spread evenly from 0 to 1 along the axis give equal areas of the hemisphere
            // about equally many rays, while the angle goes round once. The axis must have unit
            // length for this.
            const float up = HaltonSequence_t().RadicalInverse(i), out = std::sqrt(std::max(0.0f, 1 - up * up));
            const float angle = 2 * std::numbers::pi_v<float> * float(i) / float(m_nRays);
            const Vector direction =
                tangent * (out * std::cos(angle)) + bitangent * (out * std::sin(angle)) + axis * up;
            m_Ends[i] = start + direction * length;
            m_Environment.AddRayToBatch(m_Batch, start, m_Ends[i], &m_Hits[i]);
        }
        m_Environment.FlushRayBatch(m_Batch);
        int hits = 0;
        for (int i = 0; i < m_nRays; ++i) {
            if (!m_Hits[i].IsHit()) continue;
            // A ray that hits is cut short there and one that misses keeps its full length, which
            // pulls the mean of the ends away from walls.
            m_Ends[i] = start + VectorNormalized(m_Ends[i] - start) * m_Hits[i].distance;
            ++hits;
        }
        return hits;
    }

    const RayTracingEnvironment& m_Environment;
    const int m_nRays;
    const float m_flSurfaceOffset, m_flTraceDistance;
    RayTracingBatch m_Batch;
    std::vector<RayHit> m_Hits;
    std::vector<Vector> m_Ends;
    CUtlVector<int> m_Triangles;
};

// Stretches the values below and above the middle by themselves.
float RemapValue(float value, float low, float high) {
    if (low == 0 && high == 1) return value;
    // With low 0.25 and high 0.75, 0.6 becomes (0.1 / 0.25 + 1) / 2 = 0.7 and 0.4 becomes 0.15 /
    // 0.25 / 2 = 0.3, while 0.5 stays. A high of 0.5 or less turns this half white and a low of
    // 0.5 or more turns the other black, instead of dividing by zero.
    if (value >= 0.5f) {
        high = std::clamp(high, 0.5f, 1.0f);
        return high > 0.5f ? (std::clamp((value - 0.5f) / (high - 0.5f), 0.0f, 1.0f) + 1) / 2 : 1;
    }
    low = std::clamp(low, 0.0f, 0.5f);
    return low < 0.5f ? std::clamp((value - low) / (0.5f - low), 0.0f, 1.0f) / 2 : 0;
}

} // namespace

CUtlString CModelDocTextureGenerator_CavityMap::MakeImage(const Source_t& source, FloatBitMap_t& image) const {
    if (m_nNumSamples > kMaxSamplesPerPixel) return kTooManySamples;
    image = DrawPositionMap(source.mesh, GetSize());
    const std::vector<SurfacePixel> pixels = FindSurfacePixels(image);
    if (pixels.empty()) return kNoPixels;

    std::vector<float> values(pixels.size(), 0.5f);
    // The two fans share the samples, so 64 give 32 rays each. With fewer than 2 nothing is traced
    // and the values stay at 0.5.
    if (const int rayCount = m_nNumSamples / 2; rayCount > 0) {
        RayTracingEnvironment environment;
        AddPolygonMeshToRayTracer(source.wholeMesh, environment, false);
        TracePoints(pixels.size(), "Cavity Map", "ComputeCavityMap", m_nNumSamples, [&](size_t first, size_t count) {
            CavityTracer tracer(environment, rayCount, m_flSurfaceOffset, m_flTraceDistance);
            for (size_t i = first; i < first + count; ++i) values[i] = tracer.Measure(pixels[i].position);
        });
    }

    FloatBitMap_t occlusion;
    bool hasOcclusion = false;
    if (!m_strAOMap.empty()) {
        // A map that can't be loaded is reported, but the texture is still made without it.
        // Resizing lets the same x and y address both images.
        CBufferString path;
        hasOcclusion = g_pFullFileSystem->RelativePathToFullPath(m_strAOMap.Get(), "CONTENT", &path) &&
                       occlusion.LoadFromFile(path.Get(), 0);
        if (hasOcclusion)
            occlusion.Resize(GetSize(), GetSize(), true);
        else
            source.errors.ReportError(this, "TextureGenerator failed to load %s", m_strAOMap.Get());
    }
    for (size_t i = 0; i < pixels.size(); ++i) {
        const auto& [x, y, position] = pixels[i];
        float value = RemapValue(values[i], m_flRemapMin, m_flRemapMax);
        // Comes after the remapping, so it can darken below the remapped value: an occlusion of
        // 0.5 with a power of 2 leaves a quarter of it.
        if (hasOcclusion) value *= std::pow(occlusion.GetFloat(0, x, y), m_flAOMapPower);
        SetGrey(image, x, y, value);
    }
    if (m_nDilation > 0) image.DilateByAverage(m_nDilation);
    return {};
}

// --- The light of a point -------------------------------------------------------------------------------

void CModelDocTextureGenerator_PointOcclusionMap::CreateHelpers(IModelDocHelperFactory& factory) {
    CModelDocBaseTextureGenerator::CreateHelpers(factory);
    AddHelper(factory,
              "locator_axis",
              HelperParameters("{ transform = { origin_key = \"position\" } disable_update_during_drag = true }"));
}

// Points around those of the pixels, as far as their neighbours.
static std::vector<Vector> SpreadPoints(const FloatBitMap_t& positions, std::span<const SurfacePixel> pixels,
                                        int countPerPixel) {
    // The points lie on a sphere around the pixel's position, with half the longest side of its
    // neighbours' box as radius: a box of 2 by 1 by 0.5 gives 1.
    std::vector<Vector> points;
    for (const SurfacePixel& pixel : pixels) {
        Vector mins = pixel.position, maxs = pixel.position;
        for (int dy = -1; dy <= 1; ++dy)
            for (int dx = -1; dx <= 1; ++dx) {
                const int x = std::clamp(pixel.x + dx, 0, positions.GetColumns() - 1);
                const int y = std::clamp(pixel.y + dy, 0, positions.GetRows() - 1);
                if (positions.GetFloat(3, x, y) == 0) continue;
                const Vector p{positions.GetFloat(0, x, y), positions.GetFloat(1, x, y), positions.GetFloat(2, x, y)};
                mins = VectorMin(mins, p), maxs = VectorMax(maxs, p);
            }
        const Vector size = maxs - mins;
        // A box without volume, as on a surface square to an axis, gives one point only. So the
        // number of points isn't pixels times samples, and the caller has to go by the size of the
        // result.
        if (!(size.x > 0 && size.y > 0 && size.z > 0)) {
            points.push_back(pixel.position);
            continue;
        }
        const float radius = std::max({size.x, size.y, size.z}) * 0.5f;
        for (int i = 0; i < countPerPixel; ++i)
            points.push_back(pixel.position + SquareToSphereEqualArea(float(i) / float(countPerPixel),
                                                                      HaltonSequence_t().RadicalInverse(i)) *
                                                  radius);
    }
    return points;
}

// Where the light meets the model, and how much it gets there.
struct LitPoint_t {
    Vector2D texcoord;
    // A light of 0 is a real hit in the dark and still gets mixed in; only a negative one marks a
    // miss.
    float light = -1; // it meets nothing
};

static void TraceLight(const RayTracingEnvironment& environment, const Vector& light, float brightness,
                       std::span<const Vector> points, LitPoint_t* out) {
    std::vector<RayHit> hits(points.size());
    RayTracingBatch batch;
    batch.excludeFlags = kIgnoredTriangles;
    // Each ray goes twice as far as its point, so it also reaches a surface a little behind the
    // point. The light lands on whatever is hit first, not on the pixel the point was made for, so
    // hidden places stay dark.
    for (size_t i = 0; i < points.size(); ++i)
        environment.AddRayToBatch(batch, light, points[i] + (points[i] - light), &hits[i]);
    environment.FlushRayBatch(batch);
    for (size_t i = 0; i < points.size(); ++i) {
        const RayHit& hit = hits[i];
        if (!hit.IsHit()) continue;
        const Vector2D* corners = &environment.m_VertexUVs[hit.triangle * 3];
        out[i].texcoord =
            corners[0] * hit.weight0 + corners[1] * hit.weight1 + corners[2] * (1 - hit.weight0 - hit.weight1);
        // Positive where the surface faces the light; one turned away gets 0. With a brightness of
        // 2, a facing of 0.6 gives 1.2, which is cut to 1.
        const float facing = -DotProduct(VectorNormalized(hit.normal), VectorNormalized(points[i] - light));
        out[i].light = std::clamp(std::clamp(facing, 0.0f, 1.0f) * brightness, 0.0f, 1.0f);
    }
}

// Mixes the light into the four pixels around the place.
static void AddLight(FloatBitMap_t& image, const LitPoint_t& point) {
    // Pixel centres lie at halves: 0.5 across 4 pixels gives 1.5, midway between pixels 1 and 2.
    // Coordinates outside 0 to 1 end at the edge and don't wrap.
    const auto getPixel = [](float coordinate, int size) {
        return std::clamp(coordinate * float(size) - 0.5f, 0.0f, float(size - 1));
    };
    const float x = getPixel(point.texcoord.x, image.GetColumns()), y = getPixel(point.texcoord.y, image.GetRows());
    const int left = int(x), top = int(y);
    const float right = x - float(left), below = y - float(top);
    for (int i = 0; i < 4; ++i) {
        const int column = std::min(left + i % 2, image.GetColumns() - 1);
        float& pixel = image.RowPointer<float>(0, std::min(top + i / 2, image.GetRows() - 1))[column];
        // Moves the pixel towards the light by its share, which keeps it within 0 to 1 but makes
        // the order count: from 0, two points of light 1 with a share of 0.25 give 0.25 and then
        // 0.4375.
        pixel += (point.light - pixel) * (i % 2 ? right : 1 - right) * (i / 2 ? below : 1 - below);
    }
}

CUtlString CModelDocTextureGenerator_PointOcclusionMap::MakeImage(const Source_t& source, FloatBitMap_t& image) const {
    if (m_nNumSamples > kMaxSamplesPerPixel) return kTooManySamples;
    // Kept apart from the image, since SpreadPoints reads neighbouring positions in every pass,
    // after painting has begun.
    const FloatBitMap_t positions = DrawPositionMap(source.mesh, GetSize());
    const std::vector<SurfacePixel> pixels = FindSurfacePixels(positions);
    if (pixels.empty()) return kNoPixels;

    RayTracingEnvironment environment;
    // TraceLight reads the UVs of the triangles it hits, so this is set before the mesh goes in.
    environment.m_nFlags |= RTENV_VERTEX_UVS;
    AddPolygonMeshToRayTracer(source.wholeMesh, environment, true);
    const float brightness = std::clamp(m_flBrightness, 0.001f, 1000.0f);
    image = FloatBitMap_t(&positions);
    for (int channel = 0; channel < 3; ++channel) image.FillChannel(channel, 0);
    const size_t pixelsAtOnce = kPointsAtOnce / size_t(std::max(m_nNumSamples, 1));
    for (size_t done = 0; done < pixels.size(); done += pixelsAtOnce) {
        const std::span<const SurfacePixel> some =
            std::span(pixels).subspan(done, std::min(pixelsAtOnce, pixels.size() - done));
        const std::vector<Vector> points = SpreadPoints(positions, some, m_nNumSamples);
        std::vector<LitPoint_t> lit(points.size());
        const auto runJob = [&](size_t first, size_t count) {
            TraceLight(environment, m_vecPosition, brightness, std::span(points).subspan(first, count), &lit[first]);
        };
        TracePoints(points.size(), "PointOcclusionMap", "ComputePointOcclusionMap", 1, runJob);
        // Done on one thread in the order of the points, because points share pixels and AddLight
        // depends on the order.
        for (const LitPoint_t& point : lit)
            if (point.light >= 0) AddLight(image, point);
    }
    // AddLight paints only channel 0. The copies are made before dilating, so that the three
    // channels go into it equal.
    for (int channel = 1; channel < 3; ++channel) image.CopyAttrToAttr(0, channel);
    if (m_nDilation > 0) image.DilateByAverage(m_nDilation);
    return {};
}
