/*
 * Gives lights with baked shadows one of four slots, so that lights that touch don't share one.
 * Update turns the light instances of the map into volumes, takes over what it knew about
 * unchanged ones, traces those whose reach is pending, and then finds overlaps and hands out slots
 * for the whole list. Overlaps are indices into that list, so they hold just as long as its order
 * does, and FindOverlaps has to run before AssignShadowSlots.
 */
#include "mapdoc/shadowslots/shadowslots.h"

#include "mapdoc/mapworld.h"
#include "mapdoc/worldraytrace.h"
#include "maplights/barnlight_evaluation.h"
#include "mathlib/gjk.h"
#include "morv0/logging.h"
#include "morv0/threads.h"

// --- The volumes of lights ------------------------------------------------------------------------------

static void SetShape(ShadowLight_t& light, LightShapePtr shape, const matrix3x4_t& toWorld) {
    light.shape = std::move(shape);
    light.toWorld = toWorld;
    // Sums the mean of the points onto what is already there, so the light has to come in with a
    // zero centre and radius. The radius is measured from the finished centre, hence the second
    // loop.
    for (const Vector& point : light.shape->points)
        light.sphereCenter += toWorld.TransformVector(point) / float(light.shape->points.size());
    for (const Vector& point : light.shape->points)
        light.sphereRadius =
            std::max(light.sphereRadius, (toWorld.TransformVector(point) - light.sphereCenter).Length());
}

// A part of the ball around the light.
static void SetBallShape(ShadowLight_t& light, const matrix3x4_t& place, float radius, float coneCosine) {
    matrix3x4_t toWorld = place;
    MatrixScaleByVector({radius, radius, radius}, toWorld);
    SetShape(light, GetConeShape(coneCosine), toWorld);
    // Replaces the sphere that SetShape took from the corners with the light's own ball, even when
    // the shape is a narrow cone.
    light.sphereCenter = place.Position();
    light.sphereRadius = radius;
}

// Nothing for lights whose shadows aren't baked.
static std::optional<ShadowLight_t> MakeShadowLight(const LightInstance_t& instance) {
    constexpr int kShadowsBaked = 3;
    const std::optional<MapLight_t> classic = ReadMapLight(*instance.entity); // knows the mode that its keys amount to
    ShadowLight_t light{.light = instance,
                        .settings = classic ? classic->bake : ReadLightBakeSettings(*instance.entity)};
    if (light.settings.m_nDirectLight != kShadowsBaked) return {};
    if (classic ? !classic->castsShadows : light.settings.m_nCastShadows == 0) return {};
    matrix3x4_t place;
    ConcatTransforms(
        GetInstancePathTransform(instance.path, instance.entity), instance.entity->GetTransformMatrix(), place);
    const auto own = [](LightShape_t shape) { return std::make_shared<const LightShape_t>(std::move(shape)); };

    light.description = BuildBarnLights(*instance.entity, instance.path);
    if (light.description.empty()) return {};
    const BarnLightDesc_t& description = light.description[0];
    // The shape stays null here, so code that uses it has to leave directional lights out.
    // Clearing isReachPending keeps them from the tracing in Update.
    if (classic && classic->light.m_nType == EntityLightType_t::Directional) {
        light.isDirectional = true;
        light.isReachPending = false;
    } else if (classic && classic->light.m_nType == EntityLightType_t::Point) {
        SetBallShape(light, place, classic->light.m_flRange, -1);
    } else if (classic && classic->light.m_nType == EntityLightType_t::Spot) {
        const float angle = classic->light.m_flOuterConeAngle * kDegreesToRadians;
        SetShape(light, own(MakeSpotShape(angle, classic->light.m_flRange)), place);
    } else {
        const float range = BarnLightMaxDistance(description);
        // An unlimited range can't scale a ball, so such a light takes the frustum too. Its points
        // are already in the world and need no matrix.
        const bool isFrustum = classic || description.m_flShape > 0.05f || range >= FLT_MAX;
        // Where m_vAngleFade.z is above 0, a cosine of 0.5 is lowered to 0: 60 degrees from the
        // axis widen to 90, half a ball.
        const float cosine = BarnLightAngleFadeCosine(description);
        if (isFrustum)
            SetShape(light, own(MakeFrustumShape(description)), {});
        else // lights that are a line shine at least to one side of it
            SetBallShape(light, place, range, description.m_vAngleFade.z > 0 ? std::min(cosine, 0.0f) : cosine);
    }
    // A stored box takes the place of a traced one, so the light isn't pending.
    if (light.settings.m_bPrecomputedFieldsValid) {
        light.reach = {
            AngleQuaternion(light.settings.m_angObbAngles), light.settings.m_vObbOrigin, light.settings.m_vObbExtent};
        light.isReachPending = false;
    }
    return light;
}

// --- Overlaps and slots ---------------------------------------------------------------------------------

// The cheap tests first.
static bool DoLightsTouch(const ShadowLight_t& a, const ShadowLight_t& b) {
    if (a.isDirectional || b.isDirectional) return true;
    if ((a.sphereCenter - b.sphereCenter).Length() > a.sphereRadius + b.sphereRadius) return false;
    // Spheres and boxes can only rule a pair out. Where one of the two has no known reach, its
    // sphere stands in for the box.
    if (a.reach && b.reach && !OrientedBoxesIntersect(*a.reach, *b.reach)) return false;
    if (a.reach && !b.reach && !OrientedBoxIntersectsSphere(*a.reach, b.sphereCenter, b.sphereRadius)) return false;
    if (b.reach && !a.reach && !OrientedBoxIntersectsSphere(*b.reach, a.sphereCenter, a.sphereRadius)) return false;
    const auto hull = [](const ShadowLight_t& light) {
        return ConvexPointSet_t{int(light.shape->points.size()), light.shape->points.data()};
    };
    constexpr float kTouch = 1;
    constexpr int kIterations = 32;
    GJKResult_t result;
    // Measures between the convex hulls of the points; the triangles play no part. Hulls that meet
    // have a distance of 0, and up to 1 unit apart still counts as touching.
    GJKDistance(result, a.toWorld, hull(a), b.toWorld, hull(b), kIterations);
    return result.distance <= kTouch;
}

void FindOverlaps(std::span<ShadowLight_t> lights) {
    // Old indices may belong to another order of the lights, so all lists are emptied before the
    // first pair is entered. Each pair is tested once and noted on both sides.
    for (ShadowLight_t& light : lights) light.overlaps.clear();
    for (size_t i = 0; i < lights.size(); ++i)
        for (size_t j = i + 1; j < lights.size(); ++j) {
            if (!DoLightsTouch(lights[i], lights[j])) continue;
            lights[i].overlaps.push_back(int(j));
            lights[j].overlaps.push_back(int(i));
        }
}

ShadowSlots_t AssignShadowSlots(std::span<ShadowLight_t> lights) {
    constexpr int kDirectionalSlots = 3; // one is left for the others
    std::vector<int> pending;
    int directional = 0;
    ShadowSlots_t result;
    for (int i = 0; i < int(lights.size()); ++i) {
        ShadowLight_t& light = lights[size_t(i)];
        const bool isFirst = light.isDirectional && directional < kDirectionalSlots;
        // The first three directional lights get 0, 1 and 2 in list order; a fourth waits with the
        // rest. Slots from an earlier run are dropped here, before priority counts them.
        light.slot = isFirst ? directional++ : -1;
        if (!isFirst) pending.push_back(i);
    }
    const auto priority = [&](int i) { // neighbours with slots, then all of them
        const std::vector<int>& overlaps = lights[size_t(i)].overlaps;
        return std::pair(std::ranges::count_if(overlaps, [&](int k) { return lights[size_t(k)].slot >= 0; }),
                         overlaps.size());
    };
    // The priorities are worked out anew each round, since each slot given changes them. Of equal
    // lights the first in the list wins, as max_element returns the first and erase keeps the
    // order.
    while (!pending.empty()) {
        const auto next = std::ranges::max_element(pending, {}, priority);
        ShadowLight_t& light = lights[size_t(*next)];
        pending.erase(next);
        // Takes the lowest slot that no neighbour has. Say 1 touches 0, 2 and 4, 0 also touches 4,
        // and 3 stands alone: the order is 1, 0, 4, 2, 3, and they get 0, 1, 2, 1, 0. When the
        // neighbours hold all four slots, the light keeps -1.
        for (int slot = 0; slot < kShadowSlots && light.slot < 0; ++slot)
            if (std::ranges::none_of(light.overlaps, [&](int k) { return lights[size_t(k)].slot == slot; }))
                light.slot = slot;
        result.failed += light.slot < 0;
        result.highest = std::max(result.highest, light.slot);
    }
    return result;
}

// --- The lights of a map --------------------------------------------------------------------------------

const ShadowLight_t* CComputeBakedShadowAssignment::FindLight(const CMapNode* light,
                                                              const CMapInstancePath& path) const {
    // One entity can be seen at several places, so the path has to match too. A light that got no
    // slot is still found, with a slot of -1. The pointer leads into m_Lights and holds until the
    // next Update.
    const auto found = std::ranges::find_if(
        m_Lights, [&](const ShadowLight_t& known) { return known.light.entity == light && known.light.path == path; });
    return found == m_Lights.end() ? nullptr : &*found;
}

void CComputeBakedShadowAssignment::InvalidateLight(const CMapNode* light) {
    for (ShadowLight_t& known : m_Lights) {
        if (known.light.entity != light || known.isDirectional) continue;
        // Nothing is traced yet: Update copies this flag along with the known light and does the
        // work then.
        known.isReachPending = true;
        m_bUpToDate = false;
    }
}

// Its rays, which are many, reach as far in another colour.
static bool HasSameVolume(std::vector<BarnLightDesc_t> a, std::vector<BarnLightDesc_t> b) {
    for (auto* lights : {&a, &b})
        for (BarnLightDesc_t& light : *lights) light.m_vColor = {};
    return a == b;
}

bool CComputeBakedShadowAssignment::Update() {
    std::vector<ShadowLight_t> lights;
    for (const LightInstance_t& instance : CollectLightInstances(m_World)) {
        std::optional<ShadowLight_t> light = MakeShadowLight(instance);
        if (!light) continue;
        const ShadowLight_t* known = FindLight(instance.entity, instance.path);
        const auto precomputed = [](const ShadowLight_t& one) {
            const LightBakeSettings_t& s = one.settings;
            return std::tuple(s.m_bPrecomputedFieldsValid, s.m_angObbAngles, s.m_vObbOrigin, s.m_vObbExtent);
        };
        const bool isSame = known && HasSameVolume(known->description, light->description) &&
                            known->toWorld == light->toWorld && precomputed(*known) == precomputed(*light);
        // A known light at a new index counts as a change, or its copied overlaps would name other
        // lights. For a new light isSame is false, and the null pointer isn't used.
        m_bUpToDate &= isSame && known - m_Lights.data() == ptrdiff_t(lights.size()); // overlaps are indices
        // Reach, clipped shape, overlaps and slot come from the known light, and the description
        // from the new one, with its current colour.
        if (isSame) {
            std::vector<BarnLightDesc_t> description = std::move(light->description);
            light = *known;
            light->description = std::move(description);
        }
        lights.push_back(std::move(*light));
    }
    // Lights gone from the end of the list shift no index; only the count shows that they are
    // missing.
    m_bUpToDate &= lights.size() == m_Lights.size();
    // Replaced even when the rest is up to date, so that GetLights shows new colours.
    m_Lights = std::move(lights);
    if (m_bUpToDate) return false;

    std::vector<ShadowLight_t*> pending;
    for (ShadowLight_t& light : m_Lights)
        if (light.isReachPending) pending.push_back(&light);
    if (!pending.empty()) {
        // Updated once, before the jobs start. Each job writes to its own light alone, and
        // m_Lights keeps its size meanwhile, so the pointers hold.
        const RayTracingEnvironment& scene = m_World.GetRayTracing().Update();
        ParallelFor(int(pending.size()), [&](int i) {
            ShadowLight_t& light = *pending[size_t(i)];
            const std::optional<LightVolume_t> volume = ComputeLightVolume(light.light, scene);
            // Without a volume the reach is empty, and DoLightsTouch falls back on the sphere and
            // the whole shape.
            light.reach = volume ? std::optional(volume->box) : std::nullopt;
            light.clippedShape = volume ? ClipShape(*light.shape, light.toWorld, volume->box) : nullptr;
            light.isReachPending = false;
        });
    }
    FindOverlaps(m_Lights);
    const ShadowSlots_t slots = AssignShadowSlots(m_Lights);
    if (m_bReportsFailures && !m_Lights.empty()) {
        Msg("Assigned %d Light Shadow Slots, %i failed (max slot %i).\n",
            int(m_Lights.size()),
            slots.failed,
            slots.highest);
        ReportFailures();
    }
    m_bUpToDate = true;
    return true;
}

void CComputeBakedShadowAssignment::ReportFailures() const {
    const auto getPlace = [](const ShadowLight_t& light) {
        const CMapGameDataNode& entity = *light.light.entity;
        return GetInstancePathTransform(light.light.path, &entity).TransformVector(entity.GetOrigin());
    };
    for (const ShadowLight_t& light : m_Lights) {
        if (light.slot >= 0) continue;
        const CMapGameDataNode& entity = *light.light.entity;
        const Vector place = getPlace(light);
        // Neighbours that have no slot themselves block none, so they are counted apart.
        const auto without = std::ranges::count_if(light.overlaps, [&](int i) { return m_Lights[size_t(i)].slot < 0; });
        Warning("Unable to assign light (%s) [%s @ %.1f, %.1f, %.1f] a baked shadow index: has %i overlaps (%i without "
                "slots), no available shadow slots\n",
                *entity.GetName() ? entity.GetName() : "<unnamed>",
                entity.GetGameClassName(),
                place.x,
                place.y,
                place.z,
                int(light.overlaps.size()),
                int(without));
        for (size_t i = 0; i < light.overlaps.size(); ++i) {
            const ShadowLight_t& other = m_Lights[size_t(light.overlaps[i])];
            const Vector otherPlace = getPlace(other);
            Warning("\toverlap %i: [%s @ %.1f %.1f %.1f] slot %i\n",
                    int(i),
                    other.light.entity->GetGameClassName(),
                    otherPlace.x,
                    otherPlace.y,
                    otherPlace.z,
                    other.slot);
        }
    }
}
