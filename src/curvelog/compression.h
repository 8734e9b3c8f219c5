#pragma once
// Compressed values: three numbers for each key, each as steps of 16 bits from the first key's. Runs of equal numbers
// are stored once.
//
// In a block, all numbers are little-endian: the three sizes of a step, the first key's three numbers, the places of
// the second and the third stream, and the streams. A stream consists of runs: how many numbers are stored (a byte),
// for how many keys (a byte), and the numbers. The last one stands for all keys that have none of their own.

#include "curvelog/layer.h"

#include <span>

// Vectors as they are, quaternions as roll, pitch and yaw in radians.
template <class T>
inline constexpr bool kIsCompressible = std::is_same_v<T, Vector> || std::is_same_v<T, QuaternionStorage>;
template <class T> Vector ToChannels(const T& value);
template <class T> T FromChannels(const Vector& channels);

// Empty for fewer than three keys, and, with a warning, when the steps would be larger than the tolerance. The steps
// are never smaller than what a range from -smallestRange to smallestRange needs.
CUtlBinaryBlock CompressChannels(std::span<const Vector> keys, float smallestRange, float tolerance);

// The keys from `first` on. Those that the block doesn't have are as the first key. Without places, all before them are
// passed over one by one.
void DecompressChannels(const CUtlBinaryBlock& block, int first, std::span<Vector> keys,
                        std::span<const CompressedPlace_t> places = {});
int CountCompressedKeys(const CUtlBinaryBlock& block);
std::vector<CompressedPlace_t> FindCompressedPlaces(const CUtlBinaryBlock& block, int keyCount);
