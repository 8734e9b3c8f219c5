/*
 * Turns three floats per key into 16-bit steps with run lengths, and back. CompressChannels picks
 * a step for each channel, has AppendRuns write the streams one after the other and fills in the
 * header last, when their places are known. Readers walk a stream with ForEachRun. Streams have no
 * end mark, so a reader of the first two has to stop by itself once it has its keys.
 * FindCompressedPlaces notes the runs for every 64th key, which lets DecompressChannels start
 * close to the key it wants.
 */
#include "compression.h"

#include "morv0/logging.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

// Header and numbers are read with memcpy, which gives the right values only where memory has the
// block's byte order.
static_assert(std::endian::native == std::endian::little);

static constexpr float kPi = 3.1415927f;

template <> Vector ToChannels(const Vector& value) { return value; }
template <> Vector FromChannels(const Vector& channels) { return channels; }

template <> Vector ToChannels(const QuaternionStorage& value) {
    RadianEulerAngles angles;
    QuaternionToRadianEuler(value, angles);
    const auto wrap = [](float angle) {
        // Brings an angle up to one turn off into the range from -pi to just below pi: 3.5 becomes
        // about -2.78.
        return angle >= kPi ? angle - 2 * kPi : angle < -kPi ? angle + 2 * kPi : angle;
    };
    return {wrap(angles.x), wrap(angles.y), wrap(angles.z)};
}
template <> QuaternionStorage FromChannels(const Vector& channels) {
    return AngleQuaternion(RadianEulerAngles{channels.x, channels.y, channels.z}.ToQAngle());
}

namespace {

struct BlockHeader {
    float steps[3] = {};
    float base[3] = {};
    uint32_t laterStreams[2] = {};
};
// The header is copied as raw bytes and the first stream begins right behind it, so its size is
// part of the format.
static_assert(sizeof(BlockHeader) == 32);

constexpr int kLongestRun = 255;

// A number that repeats once and then changes is stored again: a run that repeats its last number can store no others.
void AppendRuns(std::span<const int16_t> numbers, CUtlBinaryBlock& block) {
    size_t run = 0; // where it begins
    const auto store = [&](int16_t number) {
        const uint8_t bytes[]{uint8_t(number), uint8_t(number >> 8)};
        block.insert(block.end(), bytes, bytes + 2);
        ++block[run], ++block[run + 1];
    };
    for (size_t i = 0; i < numbers.size(); ++i) {
        // The test of i comes first: before the first run exists, block[run + 1] is a byte of the
        // header.
        const bool isFull = i == 0 || block[run + 1] == kLongestRun;
        const bool repeats = !isFull && block[run + 1] > block[run];
        const bool isSame = i > 0 && numbers[i] == numbers[i - 1];
        const bool staysSame = isSame && (i + 1 == numbers.size() || numbers[i + 1] == numbers[i]);
        // 5 5 5 7 becomes a run with one number for three keys and a run with the 7. 5 5 7 becomes
        // one run with three numbers for three keys.
        if (!isFull && isSame && (repeats || staysSame)) {
            ++block[run + 1];
            continue;
        }
        if (isFull || repeats) {
            run = block.size();
            block.insert(block.end(), 2, 0);
        }
        store(numbers[i]);
    }
}

} // namespace

CUtlBinaryBlock CompressChannels(std::span<const Vector> keys, float smallestRange, float tolerance) {
    if (keys.size() < 3 || !std::ranges::all_of(keys, &Vector::IsValid)) return {};
    BlockHeader header{.base = {keys[0].x, keys[0].y, keys[0].z}};
    CUtlBinaryBlock block(sizeof(header));
    std::vector<int16_t> numbers(keys.size());
    for (int channel = 0; channel < 3; ++channel) {
        float min = -smallestRange, max = smallestRange;
        for (const Vector& key : keys) {
            min = std::min(min, key[channel] - keys[0][channel]);
            max = std::max(max, key[channel] - keys[0][channel]);
        }
        // The larger side decides, so that both ends fit into 16 bits: from -4 to 2 the step is 4
        // / 32768, and the ends become -32768 and 16384.
        const float step = -min > max ? -min / 32768 : max / 32767;
        // The conversion to int16_t below cuts off fractions, so a key can be off by almost a
        // whole step. As a negation, the test also turns down a step that is no number.
        if (!(step <= tolerance)) {
            Warning("compression error would be too large %f [%f %f]\n", step, min, max);
            return {};
        }
        header.steps[channel] = step;
        if (channel > 0) header.laterStreams[channel - 1] = uint32_t(block.size());
        for (size_t i = 0; i < keys.size(); ++i)
            numbers[i] = int16_t(std::clamp((1 / step) * (keys[i][channel] - keys[0][channel]), -32768.0f, 32767.0f));
        AppendRuns(numbers, block);
    }
    std::memcpy(block.data(), &header, sizeof(header));
    return block;
}

// --- Reading --------------------------------------------------------------------------------------------

static constexpr int kKeysPerPlace = 64;

static BlockHeader ReadHeader(const CUtlBinaryBlock& block) {
    BlockHeader header;
    if (block.size() >= sizeof(header)) std::memcpy(&header, block.data(), sizeof(header));
    return header;
}
static CompressedPlace_t GetFirstPlace(const BlockHeader& header) {
    return {{{sizeof(header), 0}, {header.laterStreams[0], 0}, {header.laterStreams[1], 0}}};
}

// Calls `use` with the run, how many numbers it stores and for how many keys they are, until it answers false or the
// stream ends.
template <class Use> static void ForEachRun(const CUtlBinaryBlock& block, size_t run, Use&& use) {
    while (run + 2 <= block.size()) {
        const int stored = block[run], covered = block[run + 1];
        // A count of zero or numbers that reach past the block end the walk, so `use` can rely on
        // at least one stored number.
        if (stored == 0 || covered == 0 || run + 2 + 2 * stored > block.size() || !use(run, stored, covered)) return;
        run += 2 + 2 * stored;
    }
}

int CountCompressedKeys(const CUtlBinaryBlock& block) {
    int count = 0;
    // Only the third stream ends with the block. A walk along another one would run on into the
    // next and count its keys too.
    ForEachRun(block, ReadHeader(block).laterStreams[1], [&](size_t, int, int covered) { return count += covered; });
    return count;
}

std::vector<CompressedPlace_t> FindCompressedPlaces(const CUtlBinaryBlock& block, int keyCount) {
    std::vector<CompressedPlace_t> places((keyCount + kKeysPerPlace - 1) / kKeysPerPlace,
                                          GetFirstPlace(ReadHeader(block)));
    for (int channel = 0; channel < 3 && !places.empty(); ++channel) {
        int key = 0;
        size_t next = 0;
        ForEachRun(block, places[0].streams[channel].run, [&](size_t run, int, int covered) {
            // A run can serve several places: one for the keys 0 to 254 is noted for 0, 64, 128
            // and 192.
            for (; next < places.size() && int(next) * kKeysPerPlace < key + covered; ++next)
                places[next].streams[channel] = {uint32_t(run), key};
            key += covered;
            return next < places.size();
        });
    }
    return places;
}

void DecompressChannels(const CUtlBinaryBlock& block, int first, std::span<Vector> keys,
                        std::span<const CompressedPlace_t> places) {
    const BlockHeader header = ReadHeader(block);
    std::ranges::fill(keys, Vector(header.base[0], header.base[1], header.base[2]));
    const int end = first + int(keys.size());
    const size_t place = size_t(first) / kKeysPerPlace;
    const CompressedPlace_t start = place < places.size() ? places[place] : GetFirstPlace(header);
    for (int channel = 0; channel < 3; ++channel) {
        int key = start.streams[channel].key; // the run's first
        ForEachRun(block, start.streams[channel].run, [&](size_t run, int stored, int covered) {
            for (int i = std::max(first, key); i < std::min(end, key + covered); ++i) {
                int16_t number;
                std::memcpy(&number, &block[run + 2 + 2 * std::min(i - key, stored - 1)], 2);
                keys[i - first][channel] += float(number) * header.steps[channel];
            }
            key += covered;
            // Ends the walk before it gets into the next channel's stream.
            return key < end;
        });
    }
}
