// What a light can reach, found by sending rays from it into the scene.

#include "mapdoc/lights/lights.h"
#include "mapdoc/rayflags.h"
#include "maplights/barnlight_evaluation.h"
#include "mathlib/halton.h"
#include "morv0/logging.h"
#include "raytrace/raytrace.h"

#include <random>

// How many rays are tried for a light. Fewer come back when samples give no usable ray.
static constexpr int kRayCount = 24576;
// Widens the bounds and the box on every side, and the span of ranges at both ends.
static constexpr float kMargin = 0.0625f;

namespace {

struct LightRay {
    Vector start, end;
};

// Four numbers for each ray that fill their space evenly, the same ones in every build.
struct RaySamples {
    // The bases are different primes, as Halton sequences need so that their dimensions don't line
    // up with each other.
    HaltonSequence_t sequences[4];
    RaySamples() {
        constexpr int kBases[] = {2, 3, 5, 7};
        for (int i = 0; i < 4; ++i) sequences[i].Init(kBases[i]);
    }
    // Each sequence has its own index and moves on with each call, so a sample that was turned
    // down isn't drawn again.
    float Next(int i) { return sequences[i].RadicalInverse(sequences[i].index++); }
};

} // namespace

static std::vector<LightRay> MakeRays(const EntityLightDesc_t& light) {
    RaySamples samples;
    std::vector<LightRay> rays;
    rays.reserve(kRayCount);
    for (int i = 0; i < kRayCount; ++i) {
        Vector start, direction;
        const float u = samples.Next(0), v = samples.Next(1);
        if (!GenerateEntityLightRay(light, start, direction, u, v, {}, 0)) continue;
        // The end is fixed before the start moves. For a source with a size, the ray then runs to
        // the same end from a point that EntityLightShadowTarget picks, so the rays cover the
        // source as well as the directions.
        const Vector end = start + direction * light.m_flRange;
        if (std::max(light.m_flSourceSize, light.m_flSourceExtra) > 0) {
            const float a = samples.Next(2), b = samples.Next(3);
            start = EntityLightShadowTarget(light, end, {a, b});
        }
        rays.push_back({start, end});
    }
    return rays;
}

// Rays that pass the window where it lets light through. One for which no such way is found is left out.
static std::vector<LightRay> MakeRays(BarnLightDesc_t light) {
    // Bounds the work for windows that let little or nothing through: at worst 24576 * 102
    // attempts, about 2.5 million.
    constexpr int kMaxAttempts = 102;
    // The light was passed by value, so the caller's skirt stays as it is.
    light.m_vSkirt = {};
    RaySamples samples;
    std::vector<LightRay> rays;
    rays.reserve(kRayCount);
    bool isReported = false;
    for (int i = 0; i < kRayCount; ++i) {
        bool found = false;
        for (int attempt = 0; attempt < kMaxAttempts && !found; ++attempt) {
            const float u[]{samples.Next(0), samples.Next(1), samples.Next(2), samples.Next(3)};
            Vector start, direction;
            const float length = GenerateBarnLightRay(light, start, direction, u[0], u[1], u[2], u[3]);
            if (!(length > 0)) continue;
            // The middle of the ray stands for all of it: the ray is kept when attenuation times
            // window shape is above 0 there.
            const Vector end = start + direction * length, middle = (start + end) * 0.5f;
            const Vector clip = BarnLightWorldToClip(light.m_mToClipSpace, middle);
            found = BarnLightAttenuation(light, nullptr, clip, middle, true) *
                        BarnLightWindowShape(light, {clip.x, clip.y}) >
                    0;
            if (found) rays.push_back({start, end});
        }
        // The exchange is reached just for a ray that failed, so the first failure warns and later
        // ones are silent. The loop still goes on to the remaining rays.
        if (!found && !std::exchange(isReported, true))
            Warning("Bailing out of barnlight ray generation! (ray #%d)\n", i);
    }
    return rays;
}

// --- The smallest box -----------------------------------------------------------------------------------

namespace {

// Tries orientations on points in random order, so that most of them are given up after a few.
class CBoxFitter {
public:
    // The points are copied because shuffling reorders them. The generator keeps its default seed,
    // so the same points come in the same order each time and give the same box.
    explicit CBoxFitter(std::span<const Vector> points) : m_Points(points.begin(), points.end()) {
        std::mt19937 random;
        for (size_t i = 0; i < m_Points.size(); ++i)
            std::swap(m_Points[i], m_Points[i + random() % (m_Points.size() - i)]);
    }

    // Measures the points along the axes of one orientation and keeps the box if its squared
    // diagonal, after weighting, is the smallest so far.
    void Try(const QAngle& angles) {
        const Quaternion orientation = AngleQuaternion(angles);
        const Vector axes[]{QuaternionForward(orientation), QuaternionLeft(orientation), QuaternionUp(orientation)};
        // A box along one of the world's axes is preferred to one that is hardly smaller.
        const bool isLevel = std::min({std::abs(angles.x), std::abs(angles.y), std::abs(angles.z)}) < 0.01f;
        // One angle near 0 is enough for the bonus. A level box with a squared diagonal of 100
        // scores 98 and so beats a turned one with 99.
        const float weight = isLevel ? 0.98f : 1.0f;
        constexpr size_t kBlock = 32;
        Vector mins(FLT_MAX, FLT_MAX, FLT_MAX), maxs = -mins;
        float score = 0;
        for (size_t i = 0; i < m_Points.size(); ++i) {
            for (int axis = 0; axis < 3; ++axis) {
                const float place = DotProduct(axes[axis], m_Points[i]);
                mins[axis] = std::min(mins[axis], place);
                maxs[axis] = std::max(maxs[axis], place);
            }
            // The score is worked out after every 32 points and after the last one. With 70 points
            // that is at indices 31, 63 and 69.
            if (i % kBlock != kBlock - 1 && i + 1 != m_Points.size()) continue;
            score = (maxs - mins).LengthSqr() * weight;
            // More points can only widen the box, so an orientation that is already worse can't
            // recover.
            if (score > m_flBestScore) return;
        }
        // On a tie the orientation that was tried earlier stays.
        if (score >= m_flBestScore) return;
        m_flBestScore = score;
        m_Best = angles;
        // The extents were measured along the box's own axes, so their middle has to be rotated
        // back into the world.
        m_Box = {orientation, QuaternionRotate(orientation, (mins + maxs) * 0.5f), (maxs - mins) * 0.5f};
    }

    void Search(const QAngle& center, float reach, float step) {
        // Rounded, since a quotient just below a whole number would otherwise lose a step. A reach
        // of 45 in steps of 5 gives 9 steps each way, thus 19 values for each angle and 6859
        // orientations.
        const int count = int(std::round(reach / step));
        for (int roll = -count; roll <= count; ++roll)
            for (int pitch = -count; pitch <= count; ++pitch)
                for (int yaw = -count; yaw <= count; ++yaw)
                    Try(center + QAngle{float(pitch), float(yaw), float(roll)} * step);
    }

    QAngle m_Best;
    OrientedBox_t m_Box;

private:
    std::vector<Vector> m_Points;
    float m_flBestScore = FLT_MAX;
};

} // namespace

OrientedBox_t FitOrientedBox(std::span<const Vector> points) {
    if (points.empty()) return {};
    CBoxFitter fitter(points);
    fitter.Try({}); // a good one at the beginning saves most of the work
    fitter.Search({}, 45, 5);
    fitter.Search(fitter.m_Best, 5, 1);
    return fitter.m_Box;
}

// --- The volume -----------------------------------------------------------------------------------------

static LightVolume_t TraceVolume(const std::vector<LightRay>& rays, const RayTracingEnvironment& scene, float range,
                                 const AABB_t& source) {
    // Sized before the batch is filled, because the batch is handed pointers to the elements;
    // growing the vector later would move them. The hits are read after the flush.
    std::vector<RayHit> hits(rays.size());
    RayTracingBatch batch{.excludeFlags = MAPRAY_HIDDEN | MAPRAY_NO_BAKED_SHADOWS};
    for (size_t i = 0; i < rays.size(); ++i) scene.AddRayToBatch(batch, rays[i].start, rays[i].end, &hits[i]);
    scene.FlushRayBatch(batch);

    LightVolume_t volume{.bounds = source, .box = {}};
    // Needs at least one ray, which both callers check. The shared start is stored once here, and
    // the loop adds just those starts that differ from it, so a point source doesn't fill the list
    // with copies.
    std::vector<Vector> points{rays[0].start};
    float shortest = range, longest = 0;
    for (size_t i = 0; i < rays.size(); ++i) {
        const Vector delta = rays[i].end - rays[i].start;
        // A ray that hits nothing is lit over its whole length.
        const float length = delta.Length(), lit = hits[i].IsHit() ? std::min(length, hits[i].distance) : length;
        // Also keeps the division by length below from being one by 0.
        if (!(length > 0)) continue;
        shortest = std::min(shortest, lit);
        longest = std::max(longest, lit);
        if (rays[i].start != rays[0].start) points.push_back(rays[i].start);
        points.push_back(rays[i].start + delta * (lit / length));
    }
    const Vector margin(kMargin, kMargin, kMargin);
    for (const Vector& point : points) volume.bounds.AddPoint(point);
    volume.bounds.m_vMinBounds -= margin;
    volume.bounds.m_vMaxBounds += margin;
    volume.box = FitOrientedBox(points);
    volume.box.halfExtents += margin;
    // Lights with an area pass a range of 0 and keep both ranges at 0. For others, a wall 50 units
    // away and a range of 100 give about 49.94 and 100.06.
    if (range > 0) {
        volume.minRange = std::max(shortest - kMargin, 0.0f);
        volume.maxRange = longest + kMargin;
    }
    return volume;
}

std::optional<LightVolume_t> ComputeLightVolume(const LightInstance_t& instance, const RayTracingEnvironment& scene) {
    const CMapGameDataNode& entity = *instance.entity;
    // Entities that ReadMapLight doesn't know go on to the barn lights below.
    if (const auto light = ReadMapLight(entity, GetInstancePathTransform(instance.path, &entity))) {
        if (!light->castsShadows || light->light.m_nType == EntityLightType_t::Directional) return {};
        const std::vector<LightRay> rays = MakeRays(light->light);
        if (rays.empty()) return {};
        const Vector &position = light->light.m_vPosition, radius = Vector(1, 1, 1) * light->light.m_flSourceSize;
        AABB_t source;
        // The bounds hold the whole source, even where no ray starts.
        source.AddBox(position - radius, position + radius);
        return TraceVolume(rays, scene, light->light.m_flRange, source);
    }
    const std::vector<BarnLightDesc_t> lights = BuildBarnLights(entity, instance.path);
    // A light with fog also needs shadows in the fog; without them it shines past what the rays
    // would find.
    const bool hasFogShadows = !entity.GetKeyValueInt("fog") || entity.GetKeyValueInt("fogshadows");
    // The test for an empty list has to come before lights[0] is read.
    if (lights.empty() || !entity.GetKeyValueInt("castshadows") || !hasFogShadows || IsBarnLightGlobal(lights[0]))
        return {};
    const std::vector<LightRay> rays = MakeRays(lights[0]);
    return rays.empty() ? std::nullopt : std::optional(TraceVolume(rays, scene, 0, {}));
}
