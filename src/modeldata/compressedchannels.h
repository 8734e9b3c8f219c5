#pragma once
// How compiled animations store their values: segments, each with the same kind of values for some elements of a pose.
//
// A segment holds one value an element, or one an element and frame. Its first number tells the form: which type the
// values have, and how they are packed. Animations name the forms that they use, so that files outlive this list.

#include "mathlib/packed.h"
#include "mathlib/vector.h"

#include <optional>
#include <span>
#include <string_view>
#include <vector>

// The numbers are those in files.
enum class PoseChannelType_t : uint8_t {
    Float = 1,
    Vector = 3,
    Quaternion = 4,
    Int = 5,
    Bool = 6,
    Color = 9,
    Vector2D = 25,
    Vector4D = 27,
    Factor = 74, // a float that leaves things alone when it is 1, such as a scale
};
int GetPoseValueSize(PoseChannelType_t type); // in bytes; 0 for types that poses can't have

struct CompressedForm_t {
    enum class Packing : uint8_t { None, Int8, Int16, Half, HalfFromFirst, Quaternion48 };

    const char* m_pszName;
    PoseChannelType_t m_nType;
    Packing m_nPacking;
    bool m_bAnimated; // a value for each frame
};
std::span<const CompressedForm_t> GetCompressedForms();
const CompressedForm_t* FindCompressedForm(std::string_view name); // in any letter case; null when there is none

// A segment as a file has it. Nothing in it has to be right: whoever reads it asks whether it is there.
class CCompressedSegment {
public:
    explicit CCompressedSegment(std::span<const uint8_t> bytes) : m_Bytes(bytes) {}

    int GetForm() const { return int16_t(ReadWord(0)); } // in the list of the animation that has the segment
    int GetElementCount() const;                         // 0 when the bytes end before the last element
    int GetElement(int i) const { return ReadWord(4 + i); }

    // The values of `count` elements from `first` on, one after the other. False when the segment is too short for
    // them. Segments that aren't animated have the same values in all frames.
    bool Decode(const CompressedForm_t& form, int frame, int first, int count, void* out) const;

private:
    uint16_t ReadWord(int i) const;
    std::span<const uint8_t> m_Bytes;
};

// Values of one element, one for each frame, as GetPoseValueSize has them.
struct CompressorInput_t {
    int m_nElement = 0;
    std::span<const uint8_t> m_Values;
};

// Whether the form keeps the values as they are, or close enough. `level` is how much may be lost: 0 is nothing, and
// only 1 allows rotations to be packed.
bool IsCompressible(const CompressedForm_t& form, std::span<const uint8_t> values, int level);

// All elements have as many values as the first. Nothing when there are no elements or no values, when their numbers
// differ, or when a segment can't hold so much.
std::optional<std::vector<uint8_t>> CompressSegment(const CompressedForm_t& form,
                                                    std::span<const CompressorInput_t> elements);

void PackQuaternion48(uint16_t out[3], const Quaternion& q);
