/*
 * Thins tracks, evaluates the spline through their keys and packs them into a stream of bits.
 * Reduce starts with the two end keys and puts back the worst missing one, measured with the same
 * Evaluate that playback uses, until all samples are near enough. Writing turns each value into
 * whole steps of a range and each step count into a number of variable length; reading goes the
 * same way back, in the same order. Damage is mostly noted as an overflow in the reader, which
 * ReadTicks reports at the end. Evaluate needs the keys sorted by time, so Reduce inserts in order
 * and ReadTicks checks it.
 */
#include "animgraph/demo/tracks.h"

#include <algorithm>
#include <cmath>

// --- Numbers --------------------------------------------------------------------------------------------

void WriteUBitVar(BitBufferWriter& writer, uint32_t value) {
    static constexpr int kMoreBits[]{0, 4, 8, 28};
    const uint32_t kind = value < 16 ? 0 : value < 256 ? 1 : value < 4096 ? 2 : 3;
    // 300 is of kind 2: its low bits 12, the kind as 2 << 4 = 32 and the rest as 18 << 6 = 1152
    // make 1196, written in 14 bits. The first 6 bits tell the reader how many follow. The longest
    // form has 34 bits, hence the 64-bit type.
    const uint64_t bits = (value & 15) | kind << 4 | uint64_t(value >> 4) << 6;
    writer.WriteBits(&bits, 6 + kMoreBits[kind]);
}

int ReadCount(BitBufferReader& reader, int minBitsEach) {
    const uint32_t count = ReadUBitVar(reader);
    // With 100 bits left and 25 for each, 4 passes and 5 doesn't. Callers make room for that many
    // keys before they read one, so a wild count must end here.
    if (count <= uint32_t(reader.GetNumBitsLeft() / minBitsEach)) return int(count);
    reader.SetOverflowed();
    return 0;
}

// Smaller ranges are nothing: the values aren't written.
static constexpr float kMinRange = 0.001f;
// A value of 1 is then 2^30 steps, which fits an int32_t and leaves room for the sign when it is
// folded into the lowest bit.
static constexpr int kMaxBits = 31;

static int BitsForSteps(float range, float tolerance) {
    const float steps = range / std::max(tolerance, 0.0f); // endless without a tolerance
    // Phrased so that 0 / 0 ends here too, for a range and a tolerance of 0: NaN must not reach
    // the conversion to int.
    if (!(steps > 1)) return 1;
    // Rounds the logarithm to the nearest whole number. A range of 2 at 0.01 has 200 steps, log2
    // gives 7.64, and so 8 bits make steps of 1 / 128. Endless steps end at kMaxBits.
    return int(std::min(std::log2(std::ceil(double(steps))) + 0.5, double(kMaxBits)));
}
// A sign and all bits but one for a value of 1.
static float UnitOf(int bits) { return std::ldexp(1.0f, bits - 1); }

static int ReadBitsPerValue(BitBufferReader& reader) {
    const uint32_t bits = ReadUBitVar(reader);
    if (bits >= 1 && bits <= kMaxBits) return int(bits);
    reader.SetOverflowed();
    // A usable number, so that callers can read on and leave the check to ReadTicks.
    return 1;
}

static int32_t GetSteps(float value, float range, int bits) {
    const float part = std::abs(range) > kMinRange ? value / range : 0;
    // The cast drops the fraction, so the error stays below one step: 0.3 of a range of 1 with 8
    // bits is 38.4, stored as 38 and read as 0.297. What isn't finite becomes 0, as the cast would
    // be undefined for it.
    return std::isfinite(part) ? int32_t(std::clamp(part, -1.0f, 1.0f) * UnitOf(bits)) : 0;
}

static float FromSteps(int32_t steps, float range, int bits) { return float(steps) / UnitOf(bits) * range; }

void WriteQuantizedFloat(BitBufferWriter& writer, float value, float range, int bits) {
    const int32_t steps = GetSteps(value, range, bits);
    // Folds the sign into the lowest bit, so that small negative steps stay short as well: 0, -1,
    // 1, -2 become 0, 1, 2, 3. Steps from -8 to 7 take 6 bits.
    WriteUBitVar(writer, uint32_t(steps) << 1 ^ uint32_t(steps >> 31));
}

float ReadQuantizedFloat(BitBufferReader& reader, float range, int bits) {
    const uint32_t code = ReadUBitVar(reader);
    return FromSteps(int32_t(code >> 1 ^ -(code & 1)), range, bits);
}

// --- The spline -----------------------------------------------------------------------------------------

template <class V> static V CatmullRom(const V& p0, const V& p1, const V& p2, const V& p3, float t) {
    // Gives p1 at t = 0 and p2 at t = 1, with a slope of 0.5 * (p2 - p0) at p1. The outer points
    // only shape the curve, and how far apart the keys are in time plays no part.
    return (((0.5f * (p3 - p0) + 1.5f * (p1 - p2)) * t + (p0 - 2.5f * p1 + 2.0f * p2 - 0.5f * p3)) * t +
            0.5f * (p2 - p0)) *
               t +
           p1;
}

static Vector4D AsVector(const Quaternion& q) { return {q.x, q.y, q.z, q.w}; }
// q or -q, which are the same rotation: whichever is nearer.
static Vector4D OnSideOf(const Vector4D& side, const Vector4D& q) { return DotProduct(side, q) < 0 ? -q : q; }

static float Interpolate(float a, float b, float c, float d, float t) { return CatmullRom(a, b, c, d, t); }
static Vector Interpolate(const Vector& a, const Vector& b, const Vector& c, const Vector& d, float t) {
    return CatmullRom(a, b, c, d, t);
}
static Quaternion Interpolate(const Quaternion& a, const Quaternion& b, const Quaternion& c, const Quaternion& d,
                              float t) {
    const Vector4D from = AsVector(b);
    // All four have to be on one side, or the sum would run through the middle of the sphere
    // instead of along the short way.
    const Vector4D sum =
        CatmullRom(OnSideOf(from, AsVector(a)), from, OnSideOf(from, AsVector(c)), OnSideOf(from, AsVector(d)), t);
    Quaternion q{sum.x, sum.y, sum.z, sum.w};
    // A sum of unit quaternions is not of length 1 itself.
    QuaternionNormalize(q);
    return DotProduct(AsVector(q), from) < 0 ? -q : q;
}

static float Distance(float a, float b) { return std::abs(a - b); }
static float Distance(const Vector& a, const Vector& b) { return (a - b).Length(); }
static float Distance(const Quaternion& a, const Quaternion& b) {
    // For small differences this is half the angle in radians: 0.03 is about 3.4 degrees.
    const Vector4D difference = AsVector(a) - OnSideOf(AsVector(a), AsVector(b));
    return std::sqrt(DotProduct(difference, difference));
}

template <class T> T DemoTrack_t<T>::Evaluate(float time) const {
    const int count = int(m_keys.size());
    if (count == 0) return T();
    if (count == 1) return m_keys[0].m_value;
    // The first key not before the time. A time that is exactly a key's therefore ends a gap, with
    // t = 1, except at the first key, where t = 0.
    const auto next = std::ranges::lower_bound(m_keys, time, {}, &DemoTrackKey_t<T>::m_flTime);
    if (next == m_keys.end()) return m_keys.back().m_value;
    // Before the first key this is still the first gap, and t becomes negative.
    const int from = std::max(int(next - m_keys.begin()) - 1, 0), to = from + 1;
    const float length = m_keys[to].m_flTime - m_keys[from].m_flTime;
    // Keys may share a time, as ReadTicks lets them.
    if (!(length > 0)) return m_keys[from].m_value;
    // At either end the outer key stands in for the neighbour that isn't there.
    return Interpolate(m_keys[std::max(from - 1, 0)].m_value,
                       m_keys[from].m_value,
                       m_keys[to].m_value,
                       m_keys[std::min(to + 1, count - 1)].m_value,
                       (time - m_keys[from].m_flTime) / length);
}

// --- Fewer keys -----------------------------------------------------------------------------------------

// Adds the key between two others from which the spline is farthest off, and says which. 0: all are near enough.
template <class T>
static size_t AddWorstKey(DemoTrack_t<T>& track, const std::vector<DemoTrackKey_t<T>>& all, size_t first, size_t last,
                          float tolerance) {
    const auto findTime = [&](float time) {
        return std::ranges::lower_bound(track.m_keys, time, {}, &DemoTrackKey_t<T>::m_flTime);
    };
    // 0 can mean none, because the search begins after `first` and so never finds index 0.
    size_t worst = 0;
    float greatest = tolerance;
    for (size_t i = first + 1; i < last; ++i) {
        const float time = all[i].m_flTime, error = Distance(all[i].m_value, track.Evaluate(time));
        // Times that have a key already are passed over. Otherwise rounding could pick the same
        // key again and again with a tiny tolerance. The last sample is always in the track, so
        // findTime has something to point at.
        if (error > greatest && findTime(time)->m_flTime != time) worst = i, greatest = error;
    }
    if (worst != 0) track.m_keys.insert(findTime(all[worst].m_flTime), all[worst]);
    return worst;
}

template <class T>
static void AddKeysBetween(DemoTrack_t<T>& track, const std::vector<DemoTrackKey_t<T>>& all, size_t first, size_t last,
                           float tolerance) {
    while (const size_t worst = AddWorstKey(track, all, first, last, tolerance)) {
        // Finishes the part before the new key, then the loop goes on with the part after it.
        AddKeysBetween(track, all, first, worst, tolerance);
        first = worst;
    }
}

template <class T> void DemoTrack_t<T>::Reduce(float tolerance) {
    if (m_keys.size() < 2) return;
    const std::vector<DemoTrackKey_t<T>> all = std::exchange(m_keys, {});
    // These two stay throughout, so each sample between them lies in a gap.
    m_keys = {all.front(), all.back()};
    AddKeysBetween(*this, all, 0, all.size() - 1, tolerance);
    // The loop ends because each round adds a sample whose time had no key yet.
    while (AddWorstKey(*this, all, 0, all.size() - 1, tolerance) != 0) { // each key has bent the spline beside it
    }
    // What never moves needs one key only.
    const bool isStill = std::ranges::all_of(
        all, [&](const DemoTrackKey_t<T>& key) { return Distance(key.m_value, all[0].m_value) <= tolerance; });
    if (isStill) m_keys.resize(1);
}

// --- In the stream --------------------------------------------------------------------------------------

template <class T> static void WriteTicks(BitBufferWriter& writer, const DemoTrack_t<T>& track) {
    for (const DemoTrackKey_t<T>& key : track.m_keys) WriteUBitVar(writer, key.m_nTick);
}

template <class T>
static bool ReadTicks(BitBufferReader& reader, DemoTrack_t<T>& track, float tickInterval, uint32_t startTick) {
    for (DemoTrackKey_t<T>& key : track.m_keys) {
        key.m_nTick = ReadUBitVar(reader);
        key.m_flTime = float(key.m_nTick + startTick) * tickInterval;
    }
    // Evaluate searches by halves and needs this order. Equal times pass.
    return !reader.IsOverflowed() && std::ranges::is_sorted(track.m_keys, {}, &DemoTrackKey_t<T>::m_flTime);
}

// What WriteUBitVar takes at least. Multiplied by the numbers in a key, it limits the count that a
// stream can hold.
static constexpr int kMinNumberBits = 6;

// A rotation is x, y and z, and whether w is positive.
static Quaternion CompleteRotation(const Vector& xyz, bool isPositive) {
    // Rounded or damaged parts may be longer than 1 together; w is then 0 and not the root of a
    // negative number.
    const float w = std::sqrt(std::max(1 - xyz.LengthSqr(), 0.0f));
    return {xyz.x, xyz.y, xyz.z, isPositive ? w : -w};
}
static Quaternion RoundRotation(const Quaternion& rotation, int bits) {
    Vector rounded;
    // The same steps as in writing and reading, so the result is what a reader will get.
    for (int i = 0; i < 3; ++i) rounded[i] = FromSteps(GetSteps(rotation[i], 1, bits), 1, bits);
    return CompleteRotation(rounded, rotation.w >= 0);
}

// Half a turn has little left for w, which so depends much on the others.
static int BitsForRotations(const RotationTrack_t& track, float tolerance) {
    int bits = BitsForSteps(2, tolerance);
    // With 8 bits an x of 0.999 becomes 127 / 128, and w grows from 0.045 to 0.125, far beyond a
    // tolerance of 0.01. One such key raises the bits for the whole track. `bits` is captured by
    // reference, so each test sees the current number.
    const auto isNear = [&](const DemoTrackKey_t<Quaternion>& key) {
        return Distance(key.m_value, RoundRotation(key.m_value, bits)) <= tolerance;
    };
    while (bits < kMaxBits && !std::ranges::all_of(track.m_keys, isNear)) ++bits;
    return bits;
}

void RoundTrack(RotationTrack_t& track, float tolerance) {
    const int bits = BitsForRotations(track, tolerance);
    for (DemoTrackKey_t<Quaternion>& key : track.m_keys) key.m_value = RoundRotation(key.m_value, bits);
}

// The order is count, bits, then x, y, z and the sign of w for each key, and all ticks last.
// ReadTrack depends on it.
void WriteTrack(BitBufferWriter& writer, const RotationTrack_t& track, float tolerance) {
    const int bits = BitsForRotations(track, tolerance);
    WriteUBitVar(writer, uint32_t(track.m_keys.size()));
    WriteUBitVar(writer, uint32_t(bits));
    for (const DemoTrackKey_t<Quaternion>& key : track.m_keys) {
        for (int i = 0; i < 3; ++i) WriteQuantizedFloat(writer, key.m_value[i], 1, bits);
        const uint8_t isPositive = key.m_value.w >= 0;
        writer.WriteBits(&isPositive, 1);
    }
    WriteTicks(writer, track);
}
bool ReadTrack(BitBufferReader& reader, RotationTrack_t& track, float tickInterval, uint32_t startTick) {
    track.m_keys.assign(ReadCount(reader, 4 * kMinNumberBits + 1), {});
    const int bits = ReadBitsPerValue(reader);
    for (DemoTrackKey_t<Quaternion>& key : track.m_keys) {
        Vector xyz;
        for (int i = 0; i < 3; ++i) xyz[i] = ReadQuantizedFloat(reader, 1, bits);
        key.m_value = CompleteRotation(xyz, reader.ReadUBits(1) != 0);
    }
    return ReadTicks(reader, track, tickInterval, startTick);
}

void WriteTrack(BitBufferWriter& writer, const TranslationTrack_t& track, float tolerance) {
    float range = 0;
    for (const DemoTrackKey_t<Vector>& key : track.m_keys)
        for (int i = 0; i < 3; ++i) range = std::max(range, std::abs(key.m_value[i]));
    // Values reach from -range to range, so the steps are counted over twice the range.
    const int bits = BitsForSteps(range + range, tolerance);
    WriteUBitVar(writer, uint32_t(track.m_keys.size()));
    writer.WriteFloat(range);
    WriteUBitVar(writer, uint32_t(bits));
    for (const DemoTrackKey_t<Vector>& key : track.m_keys)
        for (int i = 0; i < 3; ++i) WriteQuantizedFloat(writer, key.m_value[i], range, bits);
    WriteTicks(writer, track);
}
bool ReadTrack(BitBufferReader& reader, TranslationTrack_t& track, float tickInterval, uint32_t startTick) {
    track.m_keys.assign(ReadCount(reader, 4 * kMinNumberBits), {});
    const float range = reader.ReadFloat();
    const int bits = ReadBitsPerValue(reader);
    for (DemoTrackKey_t<Vector>& key : track.m_keys)
        for (int i = 0; i < 3; ++i) key.m_value[i] = ReadQuantizedFloat(reader, range, bits);
    constexpr float kMaxRange = 1e18f; // the spline and the bones around it have to stay numbers, too
    // NaN fails this comparison as well.
    return ReadTicks(reader, track, tickInterval, startTick) && std::abs(range) <= kMaxRange;
}

// Most bones are never scaled: they only have the count 0.
void WriteTrack(BitBufferWriter& writer, const ScaleTrack_t& track, float tolerance) {
    if (track.m_keys.empty() || (track.m_keys.size() == 1 && std::abs(track.m_keys[0].m_value - 1) <= kMinRange))
        return WriteUBitVar(writer, 0);
    const auto [least, greatest] = std::ranges::minmax(track.m_keys, {}, &DemoTrackKey_t<float>::m_value);
    const float min = least.m_value, span = greatest.m_value - min;
    WriteUBitVar(writer, uint32_t(track.m_keys.size()));
    writer.WriteFloat(greatest.m_value);
    writer.WriteFloat(min);
    // The reader gets the same span from the same two floats and so stops at the same place.
    if (!(span > kMinRange)) return; // all keys are `min`
    const int bits = BitsForSteps(span, tolerance);
    WriteUBitVar(writer, uint32_t(bits));
    for (const DemoTrackKey_t<float>& key : track.m_keys) WriteQuantizedFloat(writer, key.m_value - min, span, bits);
    WriteTicks(writer, track);
}
bool ReadTrack(BitBufferReader& reader, ScaleTrack_t& track, float tickInterval, uint32_t startTick) {
    // This key remains when no others follow: with the scale 1 for a count of 0, or with `min` for
    // a tiny span.
    track.m_keys.assign(1, {1, float(startTick) * tickInterval, 0});
    const uint32_t count = ReadUBitVar(reader);
    if (count == 0) return !reader.IsOverflowed();
    const float max = reader.ReadFloat(), min = reader.ReadFloat(), span = max - min;
    track.m_keys[0].m_value = min;
    if (!std::isfinite(span)) return false;
    if (std::abs(span) <= kMinRange) return !reader.IsOverflowed();
    const int bits = ReadBitsPerValue(reader);
    // Checked only here, because a count without keys behind it may be larger than the rest of the
    // stream. Each key takes a value and a tick.
    if (count > uint32_t(reader.GetNumBitsLeft() / (2 * kMinNumberBits))) return false;
    track.m_keys.resize(count);
    for (DemoTrackKey_t<float>& key : track.m_keys) key.m_value = ReadQuantizedFloat(reader, span, bits) + min;
    return ReadTicks(reader, track, tickInterval, startTick);
}

// The members are defined in this file, so other files can link only with the types named here.
template struct DemoTrack_t<Quaternion>;
template struct DemoTrack_t<Vector>;
template struct DemoTrack_t<float>;
