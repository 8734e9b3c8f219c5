#include "smartprops/elements/distributions.h"

#include "morv0/mathfn.h"
#include "smartprops/randomstream.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

namespace {

// Layouts of existing maps depend on how each value is rounded: where the number of rings or their shares change, an
// equal formula in another order gives another layout.
constexpr float kPi = std::numbers::pi_v<float>, kInversePi = std::numbers::inv_pi_v<float>;
constexpr float kTwoPi = 2 * kPi, kFourPi = 4 * kPi;

// The whole number in a value, and no more than `limit`, which also stands for what is no number.
int Truncate(float value, int limit) { return value < float(limit) ? int(std::max(value, 0.0f)) : limit; }

// What one of several takes of a count. Each has its own one already, and `remaining` is what is left beyond that.
int TakeShare(float share, int& remaining) {
    const int extra = std::max(Truncate(share, remaining + 1) - 1, 0);
    remaining -= extra;
    return extra + 1;
}

// At least one for each ring, and the rest by their weights.
std::vector<int> ApportionCountToRings(int count, std::span<const float> weights) {
    float total = 0;
    for (float weight : weights) total += kTwoPi * weight;
    const float perUnit = 1 / (total / float(count));
    int remaining = count - int(weights.size());
    std::vector<int> counts, order(weights.size());
    for (float weight : weights) counts.push_back(TakeShare(weight * kTwoPi * perUnit, remaining));
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, std::greater(), [&](int ring) { return weights[ring]; });
    while (remaining > 0)
        for (int ring : order)
            if (remaining > 0) ++counts[ring], --remaining;
    return counts;
}

// The layers between two radii: rings of a circle or shells of a sphere.
struct Layers {
    float inner, outer, bandWidth;
    std::vector<float> radii;

    // `spacing` is the distance that positions should have from each other.
    Layers(float inner, float outer, float spacing, int count) : inner(inner), outer(outer) {
        const int layers =
            spacing > 0 ? std::clamp(Truncate((outer - inner) / spacing + 0.5f, count) + 1, 1, count) : 1;
        bandWidth = (outer - inner) / float(layers);
        for (int i = 0; i < layers; ++i)
            radii.push_back(layers == 1 ? (outer + inner) * 0.5f
                                        : inner + float(i) * (outer - inner) / float(layers - 1));
    }
    float DrawRadius(float radius, float randomness, CSmartPropRandomStream& stream) const {
        const float half = bandWidth * 0.5f * randomness;
        return stream.RandomFloat(std::max(radius - half, inner), std::min(radius + half, outer));
    }
};

} // namespace

std::vector<Vector> DistributeRegularInCircle(const RadialDistribution_t& distribution, const Quaternion& plane,
                                              CSmartPropRandomStream& stream) {
    const auto& [radiusA, radiusB, randomness, count] = distribution;
    std::vector<Vector> positions;
    if (count < 1) return positions;
    const float inner = std::min(radiusA, radiusB), outer = std::max(radiusA, radiusB);
    const float area = float((outer * outer - inner * inner) * std::numbers::pi) / float(count);
    const Layers rings(inner, outer, 2 * std::sqrt(area * kInversePi), count);
    const std::vector<int> counts = ApportionCountToRings(count, rings.radii);
    float turn = 0; // each ring is turned by half a slot against the one before
    for (size_t ring = 0; ring < counts.size(); ++ring) {
        const float slots = float(counts[ring]);
        for (int i = 0; i < counts[ring]; ++i) {
            const float jitter = stream.RandomFloat(-0.5f * randomness, 0.5f * randomness);
            const float radius = rings.DrawRadius(rings.radii[ring], randomness, stream);
            float sine, cosine;
            K_sincosf(std::fmod((jitter + float(i)) / slots + turn, 1.0f) * kTwoPi, &sine, &cosine);
            positions.push_back(QuaternionRotate(plane, {radius * cosine, radius * sine, 0}));
        }
        turn = std::fmod(0.5f / slots + turn, 1.0f);
    }
    return positions;
}

std::vector<Vector> DistributeRegularInSphere(const RadialDistribution_t& distribution,
                                              CSmartPropRandomStream& stream) {
    const auto& [radiusA, radiusB, randomness, count] = distribution;
    std::vector<Vector> positions;
    if (count < 1) return positions;
    const float inner = std::min(radiusA, radiusB), outer = std::max(radiusA, radiusB);
    const float volume = (outer * outer * outer - inner * inner * inner) * (1 / float(count));
    const Layers shells(inner, outer, 2 * K_powf(volume, 1 / 3.0f), count);
    float totalArea = 0;
    for (float radius : shells.radii) totalArea += kFourPi * radius * radius;
    const float perUnit = 1 / (1 / float(count) * totalArea);

    int remaining = count - int(shells.radii.size());
    for (size_t shell = 0; shell < shells.radii.size(); ++shell) {
        const float radius = shells.radii[shell], area = kFourPi * radius * radius;
        const bool isLast = shell + 1 == shells.radii.size();
        const int shellCount = isLast ? remaining + 1 : TakeShare(area * perUnit, remaining);

        const float spacing = 2 * std::sqrt(area / float(shellCount) * kInversePi);
        const int latitudes = spacing > 0 ? std::min(2 + Truncate(kPi * radius / spacing, shellCount), shellCount) : 1;
        std::vector<float> sines(latitudes), cosines(latitudes); // from the north pole to the south pole
        for (int i = 0; i < latitudes; ++i)
            K_sincosf(kPi * float(i) / float(std::max(latitudes - 1, 1)), &sines[i], &cosines[i]);
        const std::vector<int> counts = ApportionCountToRings(shellCount, sines);
        for (int ring = 0; ring < latitudes; ++ring)
            for (int i = 0; i < counts[ring]; ++i) {
                const float drift = stream.RandomFloat(-0.5f * randomness, 0.5f * randomness);
                const int next = std::clamp(drift >= 0 ? ring + 1 : ring - 1, 0, latitudes - 1);
                const float distance = shells.DrawRadius(radius, randomness, stream);
                const float side = std::lerp(sines[ring], sines[next], std::abs(drift));
                const float height = std::lerp(cosines[ring], cosines[next], std::abs(drift));
                const float jitter = stream.RandomFloat(-0.5f * randomness, 0.5f * randomness);
                float sine, cosine;
                K_sincosf((jitter + float(i)) / float(counts[ring]) * kTwoPi, &sine, &cosine);
                positions.push_back(distance * Vector(side * cosine, side * sine, height));
            }
    }
    return positions;
}
