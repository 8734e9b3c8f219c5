#pragma once
// How one value of a bone moves: a few keys, and a spline through them. Recordings hold the tracks as a stream of bits.
//
//     track.Reduce(0.03f);              // keeps the keys without which the spline would be farther off than that
//     WriteTrack(writer, track, 0.01f); // rounds the values by about that much
//     if (!ReadTrack(reader, track, tickInterval, startTick)) …

#include "mathlib/transform.h"
#include "morv0/bitbuffer.h"

#include <vector>

template <class T> struct DemoTrackKey_t {
    T m_value{};
    float m_flTime = 0;   // in seconds
    uint32_t m_nTick = 0; // since the start of the track
};

template <class T> struct DemoTrack_t {
    std::vector<DemoTrackKey_t<T>> m_keys; // by time

    // Nothing, or no rotation, for a track without keys. The spline goes on before the first key, and stays at the
    // last.
    T Evaluate(float time) const;
    void Reduce(float tolerance);
};

using RotationTrack_t = DemoTrack_t<Quaternion>;
using TranslationTrack_t = DemoTrack_t<Vector>;
using ScaleTrack_t = DemoTrack_t<float>;

void WriteTrack(BitBufferWriter& writer, const RotationTrack_t& track, float tolerance);
void WriteTrack(BitBufferWriter& writer, const TranslationTrack_t& track, float tolerance);
void WriteTrack(BitBufferWriter& writer, const ScaleTrack_t& track, float tolerance);
// Leaves of the keys what `WriteTrack` keeps.
void RoundTrack(RotationTrack_t& track, float tolerance);
// False when the stream is damaged or ends too early. A scale track that was written without keys gets one of 1.
bool ReadTrack(BitBufferReader& reader, RotationTrack_t& track, float tickInterval, uint32_t startTick);
bool ReadTrack(BitBufferReader& reader, TranslationTrack_t& track, float tickInterval, uint32_t startTick);
bool ReadTrack(BitBufferReader& reader, ScaleTrack_t& track, float tickInterval, uint32_t startTick);

// --- Numbers in the stream ------------------------------------------------------------------------------

// Small ones take fewer bits.
void WriteUBitVar(BitBufferWriter& writer, uint32_t value);
inline uint32_t ReadUBitVar(BitBufferReader& reader) { return reader.ReadUBitVarTail(int(reader.ReadUBits(6))); }
// A count of things that take at least so many bits each. What can't be in the rest of the stream marks it as
// overflowed, and gives 0.
int ReadCount(BitBufferReader& reader, int minBitsEach);

// From -range to range. Rounds towards zero.
void WriteQuantizedFloat(BitBufferWriter& writer, float value, float range, int bits);
float ReadQuantizedFloat(BitBufferReader& reader, float range, int bits);
