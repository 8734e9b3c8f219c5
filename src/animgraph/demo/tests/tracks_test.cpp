/*
 * Checks how tracks are thinned, evaluated, written as bits and read again. MakeTrack samples a
 * function once a tick, and WrittenAndRead sends such a track through a buffer and back, so that a
 * test can hold the returned keys against the same function. Thinning is tested apart from the
 * stream, by evaluating the reduced track at the time of each sample. The last test feeds the
 * readers with input that they have to refuse.
 */
#include "animgraph/demo/tracks.h"
#include "mathlib/quaternion.h"

#include <cmath>
#include <gtest/gtest.h>

namespace {

// A power of two, so that i * kTick is exact in a float and the times worked out again from the
// ticks equal those of the samples.
constexpr float kTick = 1.0f / 64;

template <class T, class Function> DemoTrack_t<T> MakeTrack(int count, Function value) {
    DemoTrack_t<T> track;
    for (int i = 0; i < count; ++i) track.m_keys.push_back({T(value(i * kTick)), i * kTick, uint32_t(i)});
    return track;
}

template <class T> DemoTrack_t<T> WrittenAndRead(const DemoTrack_t<T>& track, float tolerance, int* bits = nullptr) {
    std::vector<uint8_t> bytes(20000);
    BitBufferWriter writer(bytes.data(), int(bytes.size()));
    WriteTrack(writer, track, tolerance);
    if (bits) *bits = writer.GetNumBitsWritten();
    DemoTrack_t<T> result;
    BitBufferReader reader(bytes.data(), int(bytes.size()));
    EXPECT_TRUE(ReadTrack(reader, result, kTick, 0));
    // A reader that took more or fewer bits than were written would misread whatever follows the
    // track in a longer stream.
    EXPECT_EQ(reader.GetNumBitsRead(), writer.GetNumBitsWritten());
    return result;
}

} // namespace

TEST(DemoTracks, NumbersTakeAsManyBitsAsTheyNeed) {
    // The values lie at the limits: 15 still fits the 4 bits beside the 2 for the kind, 16 needs 4
    // more, 256 needs 8 more, and from 4096 on 28 more are written.
    for (auto [value, bits] : {std::pair(15u, 6), {16u, 10}, {255u, 10}, {256u, 14}, {4096u, 34}, {0xffffffffu, 34}}) {
        uint32_t bytes[4] = {};
        BitBufferWriter writer(bytes, sizeof bytes);
        WriteUBitVar(writer, value);
        EXPECT_EQ(writer.GetNumBitsWritten(), bits);
        BitBufferReader reader(bytes, sizeof bytes);
        EXPECT_EQ(ReadUBitVar(reader), value);
    }
}

TEST(DemoTracks, ReducedTracksStayWithinTheTolerance) {
    // The z part leaps from 0 to 5 at t = 1, which a smooth spline can only follow with keys close
    // to the leap.
    auto wave = [](float t) { return Vector(std::sin(4 * t), 10 * t, t < 1 ? 0 : 5 * t); };
    auto track = MakeTrack<Vector>(192, wave);
    track.Reduce(0.05f);
    EXPECT_LT(track.m_keys.size(), 120u);
    for (int i = 0; i < 192; ++i) EXPECT_LE((track.Evaluate(i * kTick) - wave(i * kTick)).Length(), 0.0501f) << i;

    auto turn = [](float t) { return AxisAngleQuaternion(200 * t, {0, 0, 1}); };
    auto rotation = MakeTrack<Quaternion>(192, turn);
    rotation.Reduce(0.01f);
    EXPECT_LT(rotation.m_keys.size(), 120u);
    for (int i = 0; i < 192; ++i) EXPECT_LT(QuaternionAngleDiff(rotation.Evaluate(i * kTick), turn(i * kTick)), 1.2f);
}

TEST(DemoTracks, NoMovementIsFartherOffThanAllowed) {
    for (int seed = 0; seed < 50; ++seed) {
        const auto swing = [&](float t) {
            // 7 and 11 share no factor, so the 50 seeds give 50 different pairs of speeds.
            const float slow = 0.5f + float(seed % 7) * 0.5f, fast = 1 + float(seed % 11) * 0.6f;
            return 20 * std::sin(slow * t + float(seed)) + 5 * std::cos(fast * t);
        };
        auto track = MakeTrack<float>(192, swing);
        track.Reduce(0.5f);
        EXPECT_LT(track.m_keys.size(), 96u);
        for (int i = 0; i < 192; ++i) ASSERT_NEAR(track.Evaluate(i * kTick), swing(i * kTick), 0.5001f) << seed;
    }
}

TEST(DemoTracks, RotationsAreAsExactAsWanted) {
    for (float angle : {0.0f, 90.0f, 150.0f, 179.0f, 180.0f, 181.0f}) {
        // Around 180 degrees w is close to 0 and reacts strongly to rounding of x, y and z, so
        // here the tolerance alone may ask for too few bits.
        const auto turn = [&](float t) { return AxisAngleQuaternion(angle, VectorNormalized({1, t, 0.3f})); };
        int bits = 0;
        const auto read = WrittenAndRead(MakeTrack<Quaternion>(100, turn), 0.01f, &bits);
        for (int i = 0; i < 100; ++i) // an error of 0.01 is an angle of 1.15 degrees
            EXPECT_LT(QuaternionAngleDiff(read.m_keys.at(i).m_value, turn(i * kTick)), 1.2f) << angle;
        EXPECT_LT(bits, 130 * 100);
    }
}

TEST(DemoTracks, WhatStandsStillHasOneKeyAndARampTwo) {
    auto still = MakeTrack<float>(100, [](float) { return 1; });
    still.Reduce(0.01f);
    EXPECT_EQ(still.m_keys.size(), 1u);
    auto ramp = MakeTrack<float>(100, [](float t) { return t; });
    // With two keys the spline is a slight S and not a line. It strays by up to 4.8% of the rise,
    // which is 0.074 for a rise of 99 / 64, so a tolerance of 0.1 needs no third key.
    ramp.Reduce(0.1f);
    EXPECT_EQ(ramp.m_keys.size(), 2u);
    EXPECT_NEAR(ramp.Evaluate(99 * kTick), 99 * kTick, 1e-5f);
}

TEST(DemoTracks, StaysAtTheLastKeyAndSurvivesKeysOfOneTime) {
    ScaleTrack_t track;
    EXPECT_EQ(track.Evaluate(1), 0);
    track.m_keys = {{1, 1, 0}, {2, 2, 1}};
    EXPECT_EQ(track.Evaluate(2), 2);
    EXPECT_EQ(track.Evaluate(9), 2);
    // The spline's t is -0.1 here, which gives about 0.966.
    EXPECT_LT(track.Evaluate(0.9f), 1); // the spline goes on before the first key
    // Both keys have the time 1, so the gap between them is 0 and must not become a divisor.
    track.m_keys = {{1, 1, 0}, {2, 1, 1}};
    EXPECT_EQ(track.Evaluate(1), 1);
}

TEST(DemoTracks, AreReadAsTheyWereWritten) {
    const auto turn = [](float t) { return AxisAngleQuaternion(70 * t, {0, 0.6f, 0.8f}); };
    const auto rotation = MakeTrack<Quaternion>(100, turn);
    const auto readRotation = WrittenAndRead(rotation, 0.01f);
    ASSERT_EQ(readRotation.m_keys.size(), 100u);
    // The greatest number is 154.7, so a range of 309.4 at 0.1 makes 3094 steps and 12 bits. One
    // step is 154.7 / 2048 = 0.076, and three axes together stay below 0.14.
    const auto move = [](float t) { return Vector(-100 * t, 3, t); };
    const auto readMove = WrittenAndRead(MakeTrack<Vector>(100, move), 0.1f);
    ASSERT_EQ(readMove.m_keys.size(), 100u);
    for (int i = 0; i < 100; ++i) {
        const float t = i * kTick;
        EXPECT_FLOAT_EQ(readRotation.m_keys[i].m_flTime, t);
        EXPECT_LT(QuaternionAngleDiff(readRotation.m_keys[i].m_value, turn(t)), 4) << i;
        EXPECT_LT((readMove.m_keys[i].m_value - move(t)).Length(), 0.3f);
    }
    // No tolerance at all means as exactly as possible.
    EXPECT_NEAR(WrittenAndRead(MakeTrack<Vector>(3, move), 0).m_keys[2].m_value.x, -200 * kTick, 1e-5f);

    int bits = 0;
    const auto one = WrittenAndRead(MakeTrack<float>(1, [](float) { return 1; }), 0.01f, &bits);
    // For a single scale of 1 just the count 0 is written, and the reader supplies the key.
    EXPECT_EQ(bits, 6);
    EXPECT_EQ(one.m_keys.at(0).m_value, 1);
    // The values spread over 0.125 / 1000, less than the smallest range that is written, so one
    // key stands for all nine.
    const auto nearlyStill = WrittenAndRead(MakeTrack<float>(9, [](float t) { return 2 + t / 1000; }), 0.01f);
    EXPECT_EQ(nearlyStill.m_keys.size(), 1u);
    const auto grown = WrittenAndRead(MakeTrack<float>(9, [](float t) { return 2 + t; }), 0.01f);
    EXPECT_NEAR(grown.m_keys.at(8).m_value, 2 + 8 * kTick, 0.01f);
}

TEST(DemoTracks, DamagedStreamsAreRefused) {
    const uint32_t bytes[] = {0xffffffff, 0xffffffff, 0xffffffff, 0xffffffff}; // counts of four billion keys
    auto isRefused = [&]<class T>(DemoTrack_t<T> track) {
        BitBufferReader reader(bytes, sizeof bytes);
        return !ReadTrack(reader, track, kTick, 0);
    };
    EXPECT_TRUE(isRefused(RotationTrack_t()));
    EXPECT_TRUE(isRefused(TranslationTrack_t()));
    // Two floats made of ones are not numbers, so this reader gives up at the span, before it
    // compares the count with the bits left.
    EXPECT_TRUE(isRefused(ScaleTrack_t()));

    uint32_t written[16] = {};
    BitBufferWriter writer(written, sizeof written);
    // Each value fits a float, but their difference of 6e38 doesn't. The reader refuses the track
    // because of its range.
    WriteTrack(writer, TranslationTrack_t{{{{3e38f, 0, 0}, 0, 0}, {{-3e38f, 0, 0}, kTick, 1}}}, 1e30f);
    BitBufferReader reader(written, sizeof written);
    TranslationTrack_t farAway;
    EXPECT_FALSE(ReadTrack(reader, farAway, kTick, 0)); // no number would come out between the keys
}
