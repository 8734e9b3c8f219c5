/*
 * Packs animated values into segments of bytes and reads them back. A segment has four header
 * words, the numbers of its elements, for one packing the first value of each element, and then
 * the packed values, frame after frame. CompressSegment writes this layout and
 * CCompressedSegment::Decode computes the same offsets, so the two have to change together. Pack
 * and Unpack are the two directions, and IsCompressible runs both on a value to see what a form
 * would lose. CompressSegment doesn't check that itself, so ask IsCompressible first.
 */
#include "modeldata/compressedchannels.h"

#include "mathlib/float16.h"
#include "morv0/text.h"

#include <algorithm>
#include <cstring>

using Packing = CompressedForm_t::Packing;
using Type = PoseChannelType_t;

// A type without a case gives 0. IsCompressible divides by the result, so a type that a form uses
// needs a case here.
int GetPoseValueSize(PoseChannelType_t type) {
    switch (type) {
    case Type::Bool: return 1;
    case Type::Float:
    case Type::Int:
    case Type::Color:
    case Type::Factor: return 4;
    case Type::Vector2D: return 8;
    case Type::Vector: return 12;
    case Type::Quaternion:
    case Type::Vector4D: return 16;
    }
    return 0;
}

// --- The forms ------------------------------------------------------------------------------------------

// New segments name their form by its place here.
static constexpr CompressedForm_t kForms[] = {
    {"CCompressedStaticFloat", Type::Float, Packing::None, false},
    {"CCompressedFullFloat", Type::Float, Packing::None, true},
    {"CCompressedStaticVector3", Type::Vector, Packing::Half, false},
    {"CCompressedStaticFullVector3", Type::Vector, Packing::None, false},
    {"CCompressedAnimVector3", Type::Vector, Packing::Half, true},
    {"CCompressedDeltaVector3", Type::Vector, Packing::HalfFromFirst, true},
    {"CCompressedFullVector3", Type::Vector, Packing::None, true},
    {"CCompressedStaticQuaternion", Type::Quaternion, Packing::Quaternion48, false},
    {"CCompressedAnimQuaternion", Type::Quaternion, Packing::Quaternion48, true},
    {"CCompressedFullQuaternion", Type::Quaternion, Packing::None, true},
    {"CCompressedStaticChar", Type::Int, Packing::Int8, false},
    {"CCompressedFullChar", Type::Int, Packing::Int8, true},
    {"CCompressedStaticShort", Type::Int, Packing::Int16, false},
    {"CCompressedFullShort", Type::Int, Packing::Int16, true},
    {"CCompressedStaticInt", Type::Int, Packing::None, false},
    {"CCompressedFullInt", Type::Int, Packing::None, true},
    {"CCompressedStaticBool", Type::Bool, Packing::None, false},
    {"CCompressedFullBool", Type::Bool, Packing::None, true},
    {"CCompressedStaticColor32", Type::Color, Packing::None, false},
    {"CCompressedFullColor32", Type::Color, Packing::None, true},
    {"CCompressedStaticVector2D", Type::Vector2D, Packing::None, false},
    {"CCompressedFullVector2D", Type::Vector2D, Packing::None, true},
    {"CCompressedStaticVector4D", Type::Vector4D, Packing::None, false},
    {"CCompressedFullVector4D", Type::Vector4D, Packing::None, true},
};

std::span<const CompressedForm_t> GetCompressedForms() { return kForms; }

// The result points into kForms, so that CompressSegment gets a form's number by subtracting the
// start of the table.
const CompressedForm_t* FindCompressedForm(std::string_view name) {
    const auto found =
        std::ranges::find_if(kForms, [&](const CompressedForm_t& form) { return NoCaseEqual()(form.m_pszName, name); });
    return found == std::end(kForms) ? nullptr : &*found;
}

// Bytes of one stored value. Three halves take 6, as do the 48 bits of a rotation. The first
// values that HalfFromFirst needs are stored once for an element and aren't counted here.
static int GetPackedSize(const CompressedForm_t& form) {
    switch (form.m_nPacking) {
    case Packing::Int8: return 1;
    case Packing::Int16: return 2;
    case Packing::Half:
    case Packing::HalfFromFirst:
    case Packing::Quaternion48: return 6;
    case Packing::None: break;
    }
    return GetPoseValueSize(form.m_nType);
}

// --- Packing --------------------------------------------------------------------------------------------

void PackQuaternion48(uint16_t out[3], const Quaternion& q) {
    // The largest component isn't stored, since in a unit quaternion its size follows from the
    // other three. They get 15 bits each, which leaves one spare bit in each word: two tell which
    // component is missing and one tells its sign.
    int largest = 0;
    for (int i = 1; i < 4; ++i)
        if (std::abs(q[i]) > std::abs(q[largest])) largest = i;
    // The stored three begin after the missing one and wrap around: when w (3) is the largest,
    // first is 0 and x, y and z are stored.
    const int first = (largest + 1) % 4;
    for (int i = 0; i < 3; ++i) {
        // In this order what is no number becomes one.
        const float scaled = std::max(-16384.0f, std::min(29952.0f, q[(first + i) % 4] * 23168));
        // Beside a larger component, none of a unit quaternion exceeds about 0.7071, which scales
        // to about 16382. The sum thus stays between 2 and 32766 and fits in 15 bits. 0 becomes
        // 16384 and 0.5 becomes 27968.
        out[i] = uint16_t((16384 + int(scaled)) & 0x7fff);
    }
    // The high bit of `first` goes to the first word and its low bit to the second: 2 sets only
    // the first, 3 sets both.
    out[0] |= uint16_t(first >> 1 << 15);
    out[1] |= uint16_t((first & 1) << 15);
    out[2] |= uint16_t((q[largest] < 0) << 15);
}

// One value. `base` is the element's first.
static void Pack(Packing packing, int size, const uint8_t* value, const uint8_t* base, uint8_t* out) {
    // Halves get coarser as numbers grow: between 64 and 128 they step by 0.0625. Storing the
    // difference from the first value keeps more of a small movement far from zero. The first
    // value itself becomes 0.
    const auto packHalves = [&](bool fromFirst) {
        float v[3], first[3] = {};
        uint16_t halves[3];
        std::memcpy(v, value, sizeof v);
        if (fromFirst) std::memcpy(first, base, sizeof first);
        for (int i = 0; i < 3; ++i) halves[i] = float16::ConvertFloatTo16bits(v[i] - first[i]);
        std::memcpy(out, halves, sizeof halves);
    };
    switch (packing) {
    case Packing::None: std::memcpy(out, value, size); break;
    case Packing::Int8: std::memcpy(out, value, 1); break; // the low bytes
    case Packing::Int16: std::memcpy(out, value, 2); break;
    case Packing::Half: packHalves(false); break;
    case Packing::HalfFromFirst: packHalves(true); break;
    case Packing::Quaternion48: {
        Quaternion q;
        uint16_t packed[3];
        std::memcpy(&q, value, sizeof q);
        PackQuaternion48(packed, q);
        std::memcpy(out, packed, sizeof packed);
    }
    }
}

// Many values. The bases are of the same elements.
static void Unpack(Packing packing, int size, const uint8_t* in, const uint8_t* bases, int count, void* out) {
    // Both users store 6 bytes for an element, so they share the loop. 70 elements go through as
    // 32, 32 and 6.
    constexpr int kChunk = 32; // the decoders want their input aligned
    const auto inChunks = [&](int outSize, auto decode) {
        uint16_t words[kChunk * 3];
        for (int i = 0; i < count; i += kChunk) {
            const int n = std::min(kChunk, count - i);
            std::memcpy(words, in + i * 6, n * 6);
            decode(static_cast<uint8_t*>(out) + i * outSize, words, n);
        }
    };
    // The argument only chooses the type. Widening keeps the sign, so the byte 0xff becomes -1.
    const auto extend = [&]<class T>(T value) {
        for (int i = 0; i < count; ++i) {
            std::memcpy(&value, in + i * sizeof value, sizeof value);
            const int32_t wide = value;
            std::memcpy(static_cast<uint8_t*>(out) + i * sizeof wide, &wide, sizeof wide);
        }
    };
    switch (packing) {
    case Packing::None: std::memcpy(out, in, size_t(size) * count); break;
    case Packing::Int8: extend(int8_t()); break;
    case Packing::Int16: extend(int16_t()); break;
    case Packing::Half:
    case Packing::HalfFromFirst:
        inChunks(12, [](uint8_t* to, const uint16_t* words, int n) {
            float values[kChunk * 3];
            HalfToFloatArray(values, words, n * 3);
            std::memcpy(to, values, n * 12);
        });
        // Adds the first values to the differences that are already in `out`. `bases` has three
        // whole floats for each element, in the same order.
        for (int i = 0; packing == Packing::HalfFromFirst && i < count * 3; ++i) {
            float value, base;
            uint8_t* to = static_cast<uint8_t*>(out) + i * 4;
            std::memcpy(&value, to, 4);
            std::memcpy(&base, bases + i * 4, 4);
            value += base;
            std::memcpy(to, &value, 4);
        }
        break;
    case Packing::Quaternion48:
        inChunks(16, [](uint8_t* to, const uint16_t* words, int n) {
            Quaternion values[kChunk];
            DecodeQuaternion48Array(values, words, n);
            std::memcpy(to, values, n * 16);
        });
    }
}

// --- Segments -------------------------------------------------------------------------------------------

// The form, the type of the values, the number of elements, and the size, which nobody needs and large segments cut
// off. The numbers of the elements follow.
static constexpr int kHeaderWords = 4;

// 0 beyond the end, so an empty segment has no elements.
uint16_t CCompressedSegment::ReadWord(int i) const {
    uint16_t word = 0;
    if (size_t(i) * 2 + 2 <= m_Bytes.size()) std::memcpy(&word, m_Bytes.data() + size_t(i) * 2, 2);
    return word;
}

// The count holds only if the numbers of the elements fit in the segment: three need (4 + 3) * 2 =
// 14 bytes. Otherwise it is 0, and Decode then refuses to read any element.
int CCompressedSegment::GetElementCount() const {
    const int count = ReadWord(2);
    return size_t(kHeaderWords + count) * 2 <= m_Bytes.size() ? count : 0;
}

// `out` needs GetPoseValueSize bytes for each of the `count` elements, which is more than their
// packed size in some forms.
bool CCompressedSegment::Decode(const CompressedForm_t& form, int frame, int first, int count, void* out) const {
    const size_t elements = GetElementCount(), size = GetPackedSize(form);
    if (first < 0 || count < 0 || frame < 0 || size_t(first) + count > elements) return false;
    const size_t bases = (kHeaderWords + elements) * 2;
    const size_t values = bases + (form.m_nPacking == Packing::HalfFromFirst ? elements * 12 : 0);
    // Forms that aren't animated store one frame, which serves for any frame number. For
    // HalfFromFirst with two elements, frame 3 and element 1, the bases begin at 12, the values at
    // 36 and the wanted one at 36 + (3 * 2 + 1) * 6 = 78.
    const size_t begin = values + ((form.m_bAnimated ? frame : 0) * elements + first) * size;
    // The header has no number of frames, so a frame past the last is noticed only by running over
    // the end.
    if (begin + count * size > m_Bytes.size()) return false;
    Unpack(form.m_nPacking, int(size), m_Bytes.data() + begin, m_Bytes.data() + bases + first * 12, count, out);
    return true;
}

// --- Compressing ----------------------------------------------------------------------------------------

bool IsCompressible(const CompressedForm_t& form, std::span<const uint8_t> values, int level) {
    const int size = GetPoseValueSize(form.m_nType), count = int(values.size()) / size;
    const bool isWhole = form.m_nType == Type::Int || form.m_nType == Type::Bool || form.m_nType == Type::Color;
    const bool isVector = form.m_nType == Type::Vector, isPackedRotation = form.m_nPacking == Packing::Quaternion48;
    if (!count) return true;
    // For animated packed rotations the level alone decides; the values aren't looked at.
    if (form.m_bAnimated && isPackedRotation) return level == 1;
    if (form.m_bAnimated && isVector && form.m_nPacking != Packing::None && level == 0) return false;

    const uint8_t* first = values.data();
    uint8_t packedFirst[16];
    Pack(form.m_nPacking, size, first, first, packedFirst);
    for (int i = 0; i < count; ++i) {
        const uint8_t* value = first + i * size;
        uint8_t packed[16];
        alignas(16) uint8_t unpacked[16];
        // A static form stores only the first value. For whole numbers that one is packed each
        // time and compared with the current value, so one that differs fails. So does one that
        // doesn't fit: 300 as Int8 comes back as 44.
        Pack(form.m_nPacking, size, isWhole && !form.m_bAnimated ? first : value, first, packed);
        if (isPackedRotation && level == 1) {
            // Compares the packed bytes, so rotations that differ by less than the packing can
            // tell still count as constant.
            if (std::memcmp(packed, packedFirst, GetPackedSize(form)) != 0) return false;
            continue;
        }
        Unpack(form.m_nPacking, size, packed, first, 1, unpacked);
        if (isWhole) {
            if (std::memcmp(unpacked, value, size) != 0) return false;
            continue;
        }
        // In a static form the current value, packed and unpacked, has to match the first one,
        // since that is what gets stored.
        const uint8_t* wanted = form.m_bAnimated ? value : first;
        // What is no number differs from everything. Single floats and whole vectors may have it.
        const bool isAnything = form.m_bAnimated && form.m_nPacking == Packing::None &&
                                form.m_nType != Type::Vector2D && form.m_nType != Type::Vector4D;
        float a[4], b[4], distance = 0;
        std::memcpy(a, unpacked, size);
        std::memcpy(b, wanted, size);
        for (int k = 0; k < size / 4 && !isAnything; ++k) {
            if (isVector)
                distance += (a[k] - b[k]) * (a[k] - b[k]);
            else if (form.m_nType == Type::Float ? a[k] < b[k] || a[k] > b[k] : a[k] != b[k])
                return false;
        }
        // The limit is for the whole vector: 0.0008 off in both x and y is about 0.00113 and
        // fails. A distance that is no number isn't greater than the limit, so it passes. For
        // other types the distance stays 0.
        if (std::sqrt(distance) > 0.001f) return false;
    }
    return true;
}

std::optional<std::vector<uint8_t>> CompressSegment(const CompressedForm_t& form,
                                                    std::span<const CompressorInput_t> elements) {
    const size_t valueSize = GetPoseValueSize(form.m_nType), size = GetPackedSize(form), count = elements.size();
    if (elements.empty() || elements[0].m_Values.size() < valueSize || count > 0xffff) return {};
    // A static form writes only the first value, however many come in. For animated ones the first
    // element sets the number of frames: 120 bytes of Vector are 10. The loop below refuses
    // elements of another length.
    const size_t bytes = elements[0].m_Values.size(), frames = form.m_bAnimated ? bytes / valueSize : 1;
    for (const CompressorInput_t& element : elements)
        if (element.m_Values.size() != bytes || element.m_nElement < 0 || element.m_nElement > 0xffff) return {};

    const bool hasBases = form.m_nPacking == Packing::HalfFromFirst;
    // Ten elements with 100 frames take 28 + 6000 bytes as Half, and 120 more for the bases as
    // HalfFromFirst.
    const size_t total = (kHeaderWords + count) * 2 + (hasBases ? count * 12 : 0) + frames * count * size;
    if (total > 0xffff) return {};
    std::vector<uint8_t> segment(total);
    uint8_t* out = segment.data();
    const auto writeWord = [&](size_t word) {
        const uint16_t value = uint16_t(word);
        std::memcpy(out, &value, 2);
        out += 2;
    };
    const CompressedForm_t* known = FindCompressedForm(form.m_pszName);
    for (size_t word : {known ? size_t(known - kForms) : 0, size_t(form.m_nType), count, total}) writeWord(word);
    for (const CompressorInput_t& element : elements) writeWord(element.m_nElement);
    // All bases come before the first frame, as unpacked floats, which is where Decode looks for
    // them.
    for (const CompressorInput_t& element : elements)
        if (hasBases) out = std::copy_n(element.m_Values.data(), 12, out);
    // Frames are the outer loop, so that Decode can read neighbouring elements of one frame in a
    // single run.
    for (size_t frame = 0; frame < frames; ++frame)
        for (const CompressorInput_t& element : elements) {
            const uint8_t* first = element.m_Values.data();
            Pack(form.m_nPacking, int(size), first + frame * valueSize, first, out);
            out += size;
        }
    return segment;
}
