// Building and tracing 200,000 triangles, beside the same work done by Embree.

#include "raytrace/raytrace.h"

#include <benchmark/benchmark.h>
#include <embree3/rtcore.h>
#include <random>

namespace {

// Both makers of rays give directions of length 1, so the factor of 10000 used in tracing is a
// distance.
struct Ray {
    Vector origin, direction;
};

// Hills with a sphere above them.
std::vector<Vector> MakeScene() {
    std::vector<Vector> corners;
    // Adds size x size squares of two triangles. The point function is also called with x or y
    // equal to size, for the far edge. Two grids of 224 make 200,704 triangles.
    auto addGrid = [&](int size, auto point) {
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; ++x) {
                Vector a = point(x, y), b = point(x + 1, y), c = point(x + 1, y + 1), d = point(x, y + 1);
                corners.insert(corners.end(), {a, b, c, a, c, d});
            }
    };
    addGrid(224, [](int x, int y) {
        return Vector(float(x) * 8, float(y) * 8, 60 * std::sin(float(x) * 0.11f) * std::cos(float(y) * 0.07f));
    });
    addGrid(224, [](int x, int y) {
        // x goes once around the sphere and y from pole to pole. At y = 0 the sine is 0, so all
        // points of that row fall together at (900, 900, 700), and half of the triangles there
        // have no area. With radius 300 around height 400, the sphere stays above the hills, which
        // reach 60 at most.
        float longitude = float(x) / 224 * 6.2831853f, latitude = float(y) / 224 * 3.1415927f;
        return Vector(900 + 300 * std::sin(latitude) * std::cos(longitude),
                      900 + 300 * std::sin(latitude) * std::sin(longitude),
                      400 + 300 * std::cos(latitude));
    });
    return corners;
}

// A picture of 1024 x 1024 points, looking down on the hills.
std::vector<Ray> CameraRays() {
    std::vector<Ray> rays;
    // The rays fan out from one point: sideways from -0.5 to nearly 0.5, and downwards from -1.7
    // to about -0.7 for each unit forward. Neighbours in the array are therefore nearly parallel,
    // unlike the random rays.
    for (int y = 0; y < 1024; ++y)
        for (int x = 0; x < 1024; ++x)
            rays.push_back({{0, 900, 300}, VectorNormalized({1, float(x) / 1024 - 0.5f, float(y) / 1024 - 1.7f})});
    return rays;
}

std::vector<Ray> RandomRays() {
    // A fixed seed gives both tracers the same 262,144 rays.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> place(0, 1792), direction(-1, 1);
    std::vector<Ray> rays(1 << 18);
    for (Ray& ray : rays) {
        // Origins cover the square of the hills, 224 * 8 = 1792 on a side, up to a height of 896,
        // so some start inside the sphere.
        ray.origin = {place(random), place(random), place(random) / 2};
        ray.direction = VectorNormalized({direction(random), direction(random), direction(random)});
    }
    return rays;
}

void Fill(RayTracingEnvironment& scene, const std::vector<Vector>& corners) {
    for (size_t i = 0; i < corners.size(); i += 3)
        scene.AddTriangle(int(i / 3), corners[i], corners[i + 1], corners[i + 2], {});
    // Comes after the last triangle, because the structure is built over those added so far.
    scene.SetupAccelerationStructure();
}

void Build(benchmark::State& state) {
    auto corners = MakeScene();
    for (auto _ : state) {
        RayTracingEnvironment scene;
        Fill(scene, corners);
    }
}
// Wall-clock time, because the processor time of the calling thread would leave out work done by
// other threads.
BENCHMARK(Build)->Unit(benchmark::kMillisecond)->UseRealTime();

// The rays come from a function, so they are made when the benchmark runs and not when it is
// registered.
void Trace(benchmark::State& state, std::vector<Ray> (*makeRays)()) {
    auto rays = makeRays();
    RayTracingEnvironment scene;
    Fill(scene, MakeScene());
    // At full size from the start: the batch is given the address of each element, so the vector
    // mustn't grow later.
    std::vector<RayHit> hits(rays.size());
    for (auto _ : state) {
        RayTracingBatch batch;
        // A ray ends 10000 units from its origin, the same reach that Embree gets below.
        for (size_t i = 0; i < rays.size(); ++i)
            scene.AddRayToBatch(batch, rays[i].origin, rays[i].origin + rays[i].direction * 10000, &hits[i]);
        // The hits are complete only after this, since rays may still be waiting in the batch.
        scene.FlushRayBatch(batch);
    }
    state.SetItemsProcessed(state.iterations() * int64_t(rays.size()));
    state.counters["hits"] = double(std::ranges::count_if(hits, &RayHit::IsHit));
}
BENCHMARK_CAPTURE(Trace, Camera, CameraRays)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Trace, Random, RandomRays)->Unit(benchmark::kMillisecond);

// One of 160,000 objects has moved.
void MoveInstance(benchmark::State& state) {
    RayTracingEnvironment object, scene;
    object.AddTriangle(0, {0, 0, 0}, {8, 0, 0}, {0, 8, 0}, {});
    // The object has its own structure before instances of it are placed in the scene.
    object.SetupAccelerationStructure();
    std::mt19937 random(1);
    std::uniform_real_distribution<float> place(0, 50000);
    matrix3x4_t matrix;
    std::vector<RayTracingInstance_t*> instances;
    for (int i = 0; i < 160000; ++i) {
        // Only the translation column changes from one instance to the next.
        matrix.SetColumn(3, {place(random), place(random), place(random) / 100});
        instances.push_back(scene.AddInstance(&object, matrix));
    }
    // The first build covers all instances and is kept out of the timed loop, which then measures
    // updates after a single move.
    scene.UpdateAccelerationStructure();
    for (auto _ : state) {
        matrix.SetColumn(3, {place(random), place(random), 0});
        scene.SetInstanceTransform(instances[0], matrix);
        scene.UpdateAccelerationStructure();
    }
}
BENCHMARK(MoveInstance)->Unit(benchmark::kMillisecond)->UseRealTime();

// Owns one Embree scene with a single geometry, built whole in the constructor and released in the
// destructor.
class EmbreeScene {
public:
    explicit EmbreeScene(const std::vector<Vector>& corners) {
        RTCGeometry geometry = rtcNewGeometry(s_Device, RTC_GEOMETRY_TYPE_TRIANGLE);
        auto* points = static_cast<Vector*>(rtcSetNewGeometryBuffer(
            geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, sizeof(Vector), corners.size()));
        auto* indices = static_cast<unsigned*>(rtcSetNewGeometryBuffer(
            geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, 3 * sizeof(unsigned), corners.size() / 3));
        // Each corner is its own vertex, so the index is simply its number. Embree gets loose
        // triangles, as the other tracer does.
        for (size_t i = 0; i < corners.size(); ++i) points[i] = corners[i], indices[i] = unsigned(i);
        // The order matters: the geometry is committed once its buffers are filled, and attached
        // before our reference is released, because the scene then keeps it alive. Committing the
        // scene builds the structure.
        rtcCommitGeometry(geometry);
        rtcAttachGeometry(scene, geometry);
        rtcReleaseGeometry(geometry);
        rtcCommitScene(scene);
    }
    ~EmbreeScene() { rtcReleaseScene(scene); }

    // One device serves all scenes. It is made before main, so it is there when a scene's member
    // initializer uses it.
    static inline RTCDevice s_Device = rtcNewDevice(nullptr);
    RTCScene scene = rtcNewScene(s_Device);
};

void BuildWithEmbree(benchmark::State& state) {
    auto corners = MakeScene();
    for (auto _ : state) EmbreeScene scene(corners);
}
BENCHMARK(BuildWithEmbree)->Unit(benchmark::kMillisecond)->UseRealTime();

void TraceWithEmbree(benchmark::State& state, std::vector<Ray> (*makeRays)()) {
    auto rays = makeRays();
    EmbreeScene scene(MakeScene());
    int hits = 0;
    for (auto _ : state) {
        // Reset in each pass, so the counter tells the hits of one pass and not a running sum.
        hits = 0;
        for (const Ray& ray : rays) {
            RTCIntersectContext context;
            rtcInitIntersectContext(&context);
            RTCRayHit hit{};
            // Origin, nearest distance, direction, time, farthest distance, mask, id and flags, in
            // the order of Embree's struct. The mask has all bits set so that it excludes no
            // geometry.
            hit.ray = {ray.origin.x,
                       ray.origin.y,
                       ray.origin.z,
                       0,
                       ray.direction.x,
                       ray.direction.y,
                       ray.direction.z,
                       0,
                       10000,
                       ~0u,
                       0,
                       0};
            // Embree writes the id only on a hit. The 0 from the initializer is a valid id, so
            // without this line each miss would count as a hit.
            hit.hit.geomID = RTC_INVALID_GEOMETRY_ID;
            rtcIntersect1(scene.scene, &context, &hit);
            hits += hit.hit.geomID != RTC_INVALID_GEOMETRY_ID;
        }
    }
    state.SetItemsProcessed(state.iterations() * int64_t(rays.size()));
    state.counters["hits"] = hits;
}
BENCHMARK_CAPTURE(TraceWithEmbree, Camera, CameraRays)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(TraceWithEmbree, Random, RandomRays)->Unit(benchmark::kMillisecond);

} // namespace
