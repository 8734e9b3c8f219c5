/*
 * Draws numbers, weighted choices and points for the element being evaluated. Seeding is put off
 * until a draw needs it, so an element that draws nothing takes no seed from the master stream.
 * The points are built on RandomUnitFloat, and so pass through the same seeding as plain numbers.
 */
#include "smartprops/randomstream.h"

#include "morv0/mathfn.h"
#include "smartprops/context.h"

#include <limits>
#include <numbers>
#include <numeric>

static constexpr float kTwoPi = 2 * std::numbers::pi_v<float>;

void CSmartPropRandomStream::Restart(State state) {
    m_State = state;
    m_Stream.SetSeed(0);
}

void CSmartPropRandomStream::EnsureSeeded() {
    switch (m_State) {
    case State::SeedPending: {
        // A reference, so that a seed drawn here is stored in the element's configuration and
        // found there next time.
        int32_t& seed = m_Context.GetElementConfig().m_nRandomSeed;
        if (seed == SmartPropElementConfig_t::UNSET)
            seed = m_Context.m_MasterRandomStream.RandomInt(0, std::numeric_limits<int32_t>::max());
        m_Stream.SetSeed(seed);
        m_State = State::Seeded;
        break;
    }
    case State::Seeded: break;
    // The state stays, so the stream starts over before each draw.
    case State::ResetEachDraw: m_Stream.SetSeed(0); break;
    }
}

float CSmartPropRandomStream::RandomFloat(float min, float max) {
    if (min >= max) return min;
    EnsureSeeded();
    return m_Stream.RandomFloat(min, max);
}

int32_t CSmartPropRandomStream::RandomInt(int32_t min, int32_t max) {
    if (min >= max) return min;
    EnsureSeeded();
    return m_Stream.RandomInt(min, max);
}

float CSmartPropRandomStream::RandomUnitFloat() { return RandomFloat(0, 1); }

int32_t FindWeighted(std::span<const float> weights, float draw) {
    float sum = 0;
    // The comparison is strict, so an index of weight 0 is passed over: with weights 1, 0, 3 a
    // draw of 1 gives index 2.
    for (size_t i = 0; i < weights.size(); ++i)
        if (draw < (sum += weights[i])) return int32_t(i);
    return 0;
}

int32_t CSmartPropRandomStream::PickWeighted(std::span<const float> weights) {
    if (weights.empty()) return -1;
    EnsureSeeded(); // drawn even when there is nothing to choose
    return FindWeighted(weights, m_Stream.RandomFloat(0, std::accumulate(weights.begin(), weights.end(), 0.0f)));
}

// A radius between two others. Even distribution needs the exponent 1/2 in a plane and 1/3 in space.
static float SpreadRadius(float draw, float inner, float outer, float exponent) {
    // The exponent moves towards 1 as the ring gets thinner. Callers ensure that outer is above 0.
    // In a full circle of radius 10, a draw of 0.25 gives radius 5, which encloses a quarter of
    // the area.
    const float part = K_powf(draw, inner / outer * (1 - exponent) + exponent);
    return part * (outer - inner) + inner;
}

Vector2D CSmartPropRandomStream::RandomPointInCircle(float radiusA, float radiusB) {
    const float outer = std::max(radiusA, radiusB), inner = std::max(std::min(radiusA, radiusB), 0.0f);
    if (!(outer > 0)) return {};
    const float radius = SpreadRadius(RandomUnitFloat(), inner, outer, 0.5f);
    float sine, cosine;
    K_sincosf(RandomUnitFloat() * kTwoPi, &sine, &cosine);
    return {radius * cosine, radius * sine};
}

Vector CSmartPropRandomStream::RandomPointInSphere(float radiusA, float radiusB) {
    const float outer = std::max(radiusA, radiusB), inner = std::max(std::min(radiusA, radiusB), 0.0f);
    if (!(outer > 0)) return {};
    const float radius = SpreadRadius(RandomUnitFloat(), inner, outer, 1 / 3.0f);
    float sine, cosine;
    K_sincosf(RandomUnitFloat() * kTwoPi, &sine, &cosine);
    // Bands of equal height have equal area on a sphere, so an even z gives even directions.
    const float z = 2 * RandomUnitFloat() - 1, side = std::sqrt(std::max(0.0f, 1 - z * z));
    return radius * Vector(cosine * side, sine * side, z);
}
