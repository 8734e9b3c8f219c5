// Building a motion database, and searching it as a character does several times a second.

#include "animgraph/motionmatching/searchdb.h"

#include <benchmark/benchmark.h>

static constexpr int kDimensions = 24;

// The values lie sample by sample: sample i has the floats from i * 24 up to i * 24 + 23. Each
// dimension is a sine of its own frequency between -2 and 2, so samples that follow each other
// differ little in the low dimensions and more in the high ones.
static std::vector<float> MakeFeatures(int samples) {
    std::vector<float> features;
    for (int i = 0; i < samples; ++i)
        for (int d = 0; d < kDimensions; ++d) features.push_back(std::sin(float(i) * 0.001f * float(d * d + 1)) * 2);
    return features;
}

static void BuildDatabase(benchmark::State& state) {
    const int samples = int(state.range(0));
    const std::vector<float> features = MakeFeatures(samples);
    for (auto _ : state) {
        CMotionSearchDB database;
        // The database is made anew in each pass, so its destruction is timed too. The flags are
        // one false for each sample.
        database.Build(features, kDimensions, std::vector<bool>(size_t(samples)));
        benchmark::DoNotOptimize(database);
    }
    state.SetItemsProcessed(state.iterations() * samples);
}
BENCHMARK(BuildDatabase)->Arg(2000)->Arg(20000)->Unit(benchmark::kMillisecond);

static void FindNearestSample(benchmark::State& state) {
    constexpr int samples = 20000;
    const std::vector<float> features = MakeFeatures(samples);
    // All dimensions weigh the same, and the bounds are so wide that every feature value lies
    // between them.
    const std::vector<float> weights(kDimensions, 1), lower(kDimensions, -FLT_MAX), upper(kDimensions, FLT_MAX);
    CMotionSearchDB database;
    database.Build(features, kDimensions, std::vector<bool>(samples));
    size_t sample = 0;
    for (auto _ : state) {
        // 7919 has no common factor with 20000, so the queries visit every sample before one comes
        // again, and jump far between passes: 7919, 15838, 3757.
        sample = (sample + 7919) % samples;
        const FeatureView query = FeatureView(features).subspan(sample * kDimensions, kDimensions);
        benchmark::DoNotOptimize(database.FindNearestSample(query, weights, lower, upper));
    }
}
BENCHMARK(FindNearestSample);
