// Arrays of transforms and half floats, beside the same work done by Eigen and Imath.

#include "mathlib/packed.h"
#include "mathlib/transform.h"

#include <benchmark/benchmark.h>
#include <cmath>
#include <Eigen/Geometry>
#include <Imath/half.h>

// 65536 is the number of different 16-bit values, so the halves cover them all.
static constexpr int kBones = 256, kHalves = 65536;

// Gives the same transforms for the same seed, so that both libraries get equal input. With seed 1
// the first has position (2.3, -2.3, 1), scale 1 and angles (6.9, 16.1, 25.3).
static std::vector<CTransform> MakeTransforms(float seed) {
    std::vector<CTransform> transforms(kBones);
    for (CTransform& t : transforms) {
        seed += 1.3f;
        t = {{seed, -seed, 1}, 1, AngleQuaternion({seed * 3, seed * 7, seed * 11})};
    }
    return transforms;
}

static void ConcatTransformArrays(benchmark::State& state) {
    const std::vector<CTransform> a = MakeTransforms(1), b = MakeTransforms(2);
    std::vector<CTransform> out(kBones);
    for (auto _ : state) {
        ConcatCTransformArrays(out.data(), a.data(), b.data(), kBones);
        // Makes the compiler write the results to memory in each pass.
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kBones);
}
BENCHMARK(ConcatTransformArrays);

namespace {

struct EigenTransform {
    Eigen::Quaternionf orientation;
    Eigen::Vector3f position;
    float scale;
};

} // namespace

static void ConcatTransformArraysWithEigen(benchmark::State& state) {
    auto convert = [](const std::vector<CTransform>& transforms) {
        std::vector<EigenTransform> result;
        // Eigen's constructor takes w first, though it stores x, y, z, w.
        for (const auto& [p, scale, q] : transforms) result.push_back({{q.w, q.x, q.y, q.z}, {p.x, p.y, p.z}, scale});
        return result;
    };
    const std::vector<EigenTransform> a = convert(MakeTransforms(1)), b = convert(MakeTransforms(2));
    std::vector<EigenTransform> out(kBones);
    for (auto _ : state) {
        for (int i = 0; i < kBones; ++i) {
            // The position of b is turned and scaled by a, then moved by it. Along one axis, with
            // a at 5, scale 2 and no turn, b at 3 comes to 5 + 2 * 3 = 11.
            out[i].position = a[i].position + a[i].scale * (a[i].orientation * b[i].position);
            out[i].scale = a[i].scale * b[i].scale;
            // A negated quaternion is the same rotation. As a * -b = -(a * b), negating the
            // product is the same as first choosing the sign of b that lies on a's side. The test
            // reads the inputs, not the product.
            const bool flip = a[i].orientation.dot(b[i].orientation) < 0;
            out[i].orientation = a[i].orientation * b[i].orientation;
            if (flip) out[i].orientation.coeffs() = -out[i].orientation.coeffs();
            // Keeps the length at 1 despite rounding.
            out[i].orientation.normalize();
        }
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kBones);
}
BENCHMARK(ConcatTransformArraysWithEigen);

static void BlendTransformArrays(benchmark::State& state) {
    const std::vector<CTransform> a = MakeTransforms(1), b = MakeTransforms(2);
    std::vector<CTransform> out(kBones);
    for (auto _ : state) {
        CTransformSlerpApproxArray(out.data(), a.data(), b.data(), kBones, 0.3f);
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kBones);
}
BENCHMARK(BlendTransformArrays);

static void BlendTransformArraysWithEigen(benchmark::State& state) {
    // Only rotations are blended here, so positions and scales have no part in the time.
    std::vector<Eigen::Quaternionf> a, b, out(kBones);
    // Reads four floats from x on, in Eigen's storage order x, y, z, w, so w has to follow z in
    // the orientation.
    for (const CTransform& t : MakeTransforms(1)) a.emplace_back(&t.orientation.x);
    for (const CTransform& t : MakeTransforms(2)) b.emplace_back(&t.orientation.x);
    for (auto _ : state) {
        for (int i = 0; i < kBones; ++i) out[i] = a[i].slerp(0.3f, b[i]);
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kBones);
}
BENCHMARK(BlendTransformArraysWithEigen);

static std::vector<uint16_t> AllHalves() {
    std::vector<uint16_t> halves(kHalves);
    // The counter is an int because a uint16_t would wrap to 0 before 65536 and never end the
    // loop. The values include infinities, NaNs and subnormals.
    for (int i = 0; i < kHalves; ++i) halves[i] = uint16_t(i);
    return halves;
}

static void HalvesToFloats(benchmark::State& state) {
    const std::vector<uint16_t> halves = AllHalves();
    std::vector<float> out(kHalves);
    for (auto _ : state) {
        HalfToFloatArray(out.data(), halves.data(), kHalves);
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kHalves);
}
BENCHMARK(HalvesToFloats);

static void HalvesToFloatsWithImath(benchmark::State& state) {
    const std::vector<uint16_t> halves = AllHalves();
    std::vector<float> out(kHalves);
    for (auto _ : state) {
        // Converts one value per call, where HalfToFloatArray gets the whole array at once.
        for (int i = 0; i < kHalves; ++i) out[i] = imath_half_to_float(halves[i]);
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kHalves);
}
BENCHMARK(HalvesToFloatsWithImath);
