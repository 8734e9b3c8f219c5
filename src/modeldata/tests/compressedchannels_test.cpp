/*
 * Checks that compressed animation channels give back what was put in. Values are raw bytes, one
 * array for each element with its frames in a row. IsCompressible tells whether a form can hold
 * them, CompressSegment packs the elements, and CCompressedSegment decodes a range of elements for
 * one frame. The first test takes every form down this path, and the others probe the limits.
 */
#include "modeldata/animationdata.h"

#include <gtest/gtest.h>

#include <cstring>
#include <limits>

namespace {

template <class T> std::vector<uint8_t> ToBytes(const std::vector<T>& values) {
    std::vector<uint8_t> bytes(values.size() * sizeof(T));
    std::memcpy(bytes.data(), values.data(), bytes.size());
    return bytes;
}

// The name has to be that of an existing form, as the result of the lookup is dereferenced.
template <class T> bool Holds(const char* form, const std::vector<T>& values, int level = 0) {
    return IsCompressible(*FindCompressedForm(form), ToBytes(values), level);
}

constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

} // namespace

TEST(CompressedChannels, EveryFormGivesBackWhatItHolds) {
    constexpr int kElements = 70, kFrames = 3;
    for (const CompressedForm_t& form : GetCompressedForms()) {
        const int size = GetPoseValueSize(form.m_nType), frames = form.m_bAnimated ? kFrames : 1;
        // These types have to come back bit for bit, while floats may be off by 0.001.
        const bool isWhole =
            form.m_nType == PoseChannelType_t::Int || size == 1 || form.m_nType == PoseChannelType_t::Color;
        // Has its full size from the start, so no entry moves while the input is filled from it.
        std::vector<std::vector<uint8_t>> values(kElements);
        std::vector<CompressorInput_t> input;
        for (int element = 0; element < kElements; ++element) {
            for (int frame = 0; frame < frames; ++frame) {
                // Runs from 0 - 2 * 2 = -4 to 69, which fits a single signed byte too.
                const int number = element - 2 * frame;
                Quaternion floats{number * 0.25f, 0.5f, -0.25f, 1};
                if (form.m_nType == PoseChannelType_t::Quaternion) QuaternionNormalize(floats);
                const auto* bytes =
                    isWhole ? reinterpret_cast<const uint8_t*>(&number) : reinterpret_cast<const uint8_t*>(&floats);
                values[element].insert(values[element].end(), bytes, bytes + size);
            }
            input.push_back({100 + element, values[element]});
            EXPECT_TRUE(IsCompressible(form, values[element], 1)) << form.m_pszName;
        }
        const auto bytes = CompressSegment(form, input);
        ASSERT_TRUE(bytes) << form.m_pszName;
        const CCompressedSegment segment(*bytes);
        EXPECT_EQ(&GetCompressedForms()[segment.GetForm()], &form);
        EXPECT_EQ(segment.GetElementCount(), kElements);
        EXPECT_EQ(segment.GetElement(69), 169);

        std::vector<uint8_t> decoded(kElements * size);
        for (int frame = 0; frame < frames; ++frame) {
            // Decodes from element 1 on, so the output begins with that element and the index
            // below is one less.
            ASSERT_TRUE(segment.Decode(form, frame, 1, kElements - 1, decoded.data())) << form.m_pszName;
            for (int element = 1; element < kElements; ++element) {
                const uint8_t *wanted = &values[element][frame * size], *got = &decoded[(element - 1) * size];
                if (isWhole) {
                    EXPECT_EQ(std::memcmp(got, wanted, size), 0) << form.m_pszName;
                    continue;
                }
                float a[4], b[4];
                std::memcpy(a, got, size);
                std::memcpy(b, wanted, size);
                for (int i = 0; i < size / 4; ++i) ASSERT_NEAR(a[i], b[i], 0.001f) << form.m_pszName;
            }
        }
        EXPECT_FALSE(segment.Decode(form, 0, 1, kElements, decoded.data())) << "more elements than there are";
        EXPECT_FALSE(CCompressedSegment({bytes->data(), bytes->size() - 1})
                         .Decode(form, frames - 1, 0, kElements, decoded.data()))
            << "cut off: " << form.m_pszName;
    }
}

TEST(CompressedChannels, FormsRefuseWhatTheyWouldChange) {
    EXPECT_FALSE(Holds<int>("CCompressedStaticChar", {300, 300}));
    // Cut to one byte, 300 becomes 44, so comparing only the low bytes would take these two for
    // equal.
    EXPECT_FALSE(Holds<int>("CCompressedStaticChar", {44, 300}));
    EXPECT_TRUE(Holds<int>("CCompressedFullChar", {-128, 127}));
    EXPECT_FALSE(Holds<int>("CCompressedFullChar", {128}));
    EXPECT_TRUE(Holds<float>("CCompressedStaticFloat", {1, kNaN}));
    EXPECT_FALSE(Holds<float>("CCompressedStaticFloat", {1, 1.5f}));
    EXPECT_TRUE(Holds<float>("CCompressedFullFloat", {kNaN}));
    EXPECT_FALSE(Holds<Vector2D>("CCompressedFullVector2D", {{1, kNaN}}));
    // A difference of 0.0005 passes as the same value, and one of 0.002 doesn't.
    EXPECT_TRUE(Holds<Vector>("CCompressedStaticFullVector3", {{1, 2, 3}, {1, 2, 3.0005f}}));
    EXPECT_FALSE(Holds<Vector>("CCompressedStaticFullVector3", {{1, 2, 3}, {1, 2, 3.002f}}));
    EXPECT_FALSE(Holds<Vector>("CCompressedAnimVector3", {{1, 2, 3}}, 0));
    EXPECT_TRUE(Holds<Vector>("CCompressedAnimVector3", {{1, 2, 3}}, 2));
    EXPECT_FALSE(Holds<Vector>("CCompressedAnimVector3", {{1000.3f, 0, 0}}, 2));
    // The form above refuses 1000.3, but this one takes such large values when they change by only
    // 0.1.
    EXPECT_TRUE(Holds<Vector>("CCompressedDeltaVector3", {{1000.3f, 0, 0}, {1000.4f, 0, 0}}, 2));
    EXPECT_FALSE(Holds<Quaternion>("CCompressedAnimQuaternion", {{}}, 2));
    EXPECT_TRUE(Holds<Quaternion>("CCompressedAnimQuaternion", {{}}, 1));
}

TEST(CompressedChannels, QuaternionsLeaveOutTheLargestComponent) {
    uint16_t packed[3];
    PackQuaternion48(packed, {0, 0, 0, -1});
    // Zero is stored as 16384, the middle of the 15 bits.
    EXPECT_EQ(packed[0], 16384);
    // The third component is zero as well; the top bit is set here, where the component left out
    // is negative.
    EXPECT_EQ(packed[2], 16384 | 0x8000);
    PackQuaternion48(packed, {0.5f, 0.5f, 0.5f, 0.5f}); // the first of equal ones
    EXPECT_EQ(packed[0] >> 15, 0);
    EXPECT_EQ(packed[1] >> 15, 1);
    // This is 0.5 * 23168 = 11584 above the middle. A component that is kept can't exceed about
    // 0.7071, or it would be the largest, and 0.7071 * 23168 is about 16382, which still fits in
    // 15 bits.
    EXPECT_EQ(packed[0] & 0x7fff, 16384 + 11584);
}

TEST(CompressedChannels, SegmentsSayWhenTheyCannotHoldSomething) {
    const CompressedForm_t& form = *FindCompressedForm("ccompressedfullvector3");
    const std::vector<uint8_t> two(24), one(12), long_(12 * 6000);
    EXPECT_FALSE(CompressSegment(form, {}));
    // One element has two frames of 12 bytes and the other has one, but a segment needs the same
    // number for all.
    EXPECT_FALSE(CompressSegment(form, std::vector<CompressorInput_t>{{0, two}, {1, one}}));
    EXPECT_FALSE(CompressSegment(form, std::vector<CompressorInput_t>{{0, long_}}));
    // The data is fine here, but 70000 is more than 16 bits can hold.
    EXPECT_FALSE(CompressSegment(form, std::vector<CompressorInput_t>{{70000, one}}));
    // Each element takes two frames of 12 bytes and 2 bytes more, and the segment another 8: 26 *
    // 2 + 8 = 60.
    EXPECT_EQ(CompressSegment(form, std::vector<CompressorInput_t>{{0, two}, {1, two}})->size(), (12 * 2 + 2) * 2 + 8);
}
