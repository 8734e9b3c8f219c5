/*
 * Carries rays through the spaces of different objects and gathers what they hit in one list.
 * Transform moves the rays and the earlier hits together, so the whole list stays in a single
 * space. The tests work in whatever space the query is in at that moment and append through
 * AddHit. Fractions are measured along each ray's delta and not in units of length, so they need
 * no change when the space does.
 */
#include "toolrender/hittest.h"

#include "raytrace/raytrace.h"

bool CHitTestQuery::RaysIntersectBox(const AABB_t& box) const {
    const Vector margin(0.01f, 0.01f, 0.01f); // for what is flat
    // A box from z = 5 to z = 5 is tested as 4.99 to 5.01.
    const Vector mins = box.m_vMinBounds - margin, maxs = box.m_vMaxBounds + margin;
    return std::ranges::any_of(m_Rays, [&](const Ray_t& ray) {
        RayBoxTrace_t trace;
        return IntersectRayWithBox(Vector(ray.start), Vector(ray.delta), mins, maxs, 0, trace);
    });
}

void CHitTestQuery::Transform(const matrix3x4_t& matrix) {
    for (Ray_t& ray : m_Rays) {
        // The start is a place and takes the translation; delta and offset are directions and must
        // not.
        ray.start = VectorAligned{matrix.TransformVector(ray.start)};
        ray.delta = VectorAligned{matrix.RotateVector(ray.delta)};
        ray.startOffset = VectorAligned{matrix.RotateVector(ray.startOffset)};
    }
    for (HitTestResult_t& hit : m_Results) {
        hit.position = matrix.TransformVector(hit.position);
        hit.normal = matrix.RotateVector(hit.normal);
    }
}

void CHitTestQuery::AddHit(HitTestResult_t hit) {
    // The tests hand in raw vectors, such as a cross product as long as twice the triangle's area.
    hit.normal = VectorNormalized(hit.normal);
    m_Results.push_back(std::move(hit));
}

void CHitTestQuery::RemoveHit(int index) {
    // An index out of range is ignored. Hits behind the removed one move down by one.
    if (index >= 0 && size_t(index) < m_Results.size()) m_Results.erase(m_Results.begin() + index);
}

void CHitTestQuery::HitTestBox(const AABB_t& box, void* owner) {
    for (const Ray_t& ray : m_Rays) {
        RayBoxTrace_t trace;
        const Vector start = ray.start + ray.startOffset, delta = ray.delta;
        if (!IntersectRayWithBox(start, delta, box.m_vMinBounds, box.m_vMaxBounds, 0, trace)) continue;
        // A ray that starts inside the box hits it right there.
        const float fraction = trace.startSolid ? 0 : trace.fraction;
        // The normal points back along the ray, whichever side of the box was hit.
        return AddHit({.owner = owner, .fraction = fraction, .position = start + delta * fraction, .normal = -delta});
    }
}

void CHitTestQuery::HitTestTriangles(std::span<const Vector> corners, void* owner) {
    // One or two corners left over are ignored. Adding to i, instead of subtracting from the size,
    // keeps an empty span from wrapping round.
    for (size_t i = 0; i + 2 < corners.size(); i += 3)
        for (const Ray_t& ray : m_Rays) {
            const float fraction = IntersectRayWithTriangle(ray, corners[i], corners[i + 1], corners[i + 2], false);
            // A negative fraction means a miss.
            if (fraction < 0) continue;
            AddHit({.owner = owner,
                    .fraction = fraction,
                    .position = ray.start + ray.startOffset + ray.delta * fraction,
                    .normal = CrossProduct(corners[i + 1] - corners[i], corners[i + 2] - corners[i])});
        }
}

void CHitTestQuery::TraceRayTracer(const RayTracingEnvironment& environment, void* owner, uint32_t id) {
    // With both flags set, HITTEST_BOTH_SIDES wins.
    RayTracingBatch batch{.cull = HasFlag(HITTEST_BOTH_SIDES)   ? RayCull::None
                                  : HasFlag(HITTEST_BACK_SIDES) ? RayCull::Front
                                                                : RayCull::Back};
    // Full size from the start, as the batch is given pointers to the elements, which growing
    // would move.
    std::vector<RayHit> hits(m_Rays.size());
    for (size_t i = 0; i < m_Rays.size(); ++i) {
        const Vector start = m_Rays[i].start + m_Rays[i].startOffset;
        environment.AddRayToBatch(batch, start, start + m_Rays[i].delta, &hits[i]);
    }
    environment.FlushRayBatch(batch);

    const bool isSingle = HasFlag(HITTEST_SINGLE) || m_Rays.size() == 1;
    std::vector<HitTestResult_t> parts;
    for (size_t i = 0; i < m_Rays.size() && !(isSingle && !parts.empty()); ++i) {
        if (!hits[i].IsHit()) continue;
        const Vector delta = m_Rays[i].delta;
        // A distance of 50 on a ray of length 200 is 0.25.
        const float fraction = hits[i].distance / delta.Length();
        auto part = std::ranges::find(parts, hits[i].userValue, &HitTestResult_t::part);
        // A fraction of 2 lies beyond the end of the ray, so the first real hit replaces it below.
        if (part == parts.end())
            part = parts.insert(part, {.owner = owner, .part = hits[i].userValue, .id = id, .fraction = 2});
        if (fraction >= part->fraction) continue;
        part->fraction = fraction;
        part->position = m_Rays[i].start + m_Rays[i].startOffset + delta * fraction;
        part->normal = hits[i].normal;
    }
    for (HitTestResult_t& part : parts) AddHit(std::move(part));
}
