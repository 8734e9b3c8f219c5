/*
 * Exercises sets of named, typed value streams in which one element count is shared by the streams
 * of a set, and the single stream beneath them. The tests cover naming and rejected types,
 * removal, reordering and copying of elements, blending of two values by type, and appending one
 * set to another. Results are mostly read back as whole vectors through Values, so a wrong order
 * shows as clearly as a wrong value.
 */
#include "polygonmesh/meshdatastream.h"

#include "mathlib/transform.h"
#include "morv0/keyvalues3.h"

namespace {

// T is picked by the caller to match the stream's type, such as int for GenericInt. The span is
// copied into a vector so that whole streams can be compared with ==.
template <class T> CUtlVector<T> Values(const CMeshStreamSet& streams, int index) {
    const std::span<const T> values = streams.GetStream(index).GetValues<T>();
    return {values.begin(), values.end()};
}

} // namespace

TEST(MeshStreams, NamesAreUniqueInAnyCase) {
    CMeshStreamSet streams;
    // The two elements exist before any stream does, so a stream added later has to fill both from
    // its default.
    streams.AddValues(2);
    const float radius = 4;
    EXPECT_EQ(streams.AddStream("normal", MeshStreamType::Normal3D), 0);
    EXPECT_EQ(streams.AddStream("Normal", MeshStreamType::Normal3D), -1);
    EXPECT_EQ(streams.AddStream("x", MeshStreamType::Invalid), -1);
    EXPECT_EQ(streams.AddStream("x", MeshStreamType(23)), -1);
    // The three refused calls above used up no index, so this stream becomes number 1.
    EXPECT_EQ(streams.AddStream("radius", MeshStreamType::GenericFloat, 0, &radius), 1);
    EXPECT_EQ(Values<float>(streams, 1), (CUtlVector<float>{4, 4}));
    // A stream's own name counts as taken, so a rename that changes only the letter case fails.
    EXPECT_FALSE(streams.RenameStream(1, "RADIUS"));
    EXPECT_TRUE(streams.RenameStream(1, "size"));
    EXPECT_EQ(streams.FindStreamByName("SIZE"), 1);
    // -1 and 2 lie just outside the valid indices 0 and 1. GetStream then hands out a placeholder
    // stream, while GetStreamName gives null.
    for (int missing : {-1, 2}) {
        EXPECT_EQ(streams.GetStream(missing).GetName(), "InvalidStream");
        EXPECT_EQ(streams.GetStreamName(missing), nullptr);
        EXPECT_EQ(streams.GetStreamType(missing), MeshStreamType::Invalid);
    }
}

TEST(MeshStreams, ValuesFollowTheirElements) {
    CMeshStreamSet streams;
    streams.AddStream("id", MeshStreamType::GenericInt);
    streams.AddValues(5);
    for (int i = 0; i < 5; ++i) streams.GetStream(0).SetValue(i, &i);
    // The last element moves into the gap instead of the rest shifting down: 0 1 2 3 4 without
    // index 2 becomes 0 1 4 3.
    streams.RemoveValue(2);
    EXPECT_EQ(Values<int>(streams, 0), (CUtlVector<int>{0, 1, 4, 3}));
    // The list needs one entry for each of the four elements, so two entries are refused.
    EXPECT_FALSE(streams.ReorderValues(std::array{0, 1}));
    // Entries are old indices. They may repeat, and elements not named are lost: from 0 1 4 3,
    // index 3 is taken twice and the 4 disappears.
    EXPECT_TRUE(streams.ReorderValues(std::array{3, 3, 0, 1}));
    EXPECT_EQ(Values<int>(streams, 0), (CUtlVector<int>{3, 3, 0, 1}));
    // The target comes first and the source second. Source 4 is one past the end.
    EXPECT_FALSE(streams.CopyValue(0, 4));
    EXPECT_TRUE(streams.CopyValue(0, 2));
    EXPECT_EQ(Values<int>(streams, 0)[0], 0);
}

TEST(MeshStreams, BlendingDependsOnTheType) {
    struct Case {
        MeshStreamType type;
        float t;
        std::array<float, 8> a, b, expected;
    };
    // Integers pass through the float arrays by their bits. A blend of two perpendicular unit
    // vectors has length sqrt(0.5) before it is normalized, which leaves sqrt(0.5) in both
    // components.
    const float one = std::bit_cast<float>(1), two = std::bit_cast<float>(2), half = std::sqrt(0.5f);
    // Opposite normals cancel to zero, as no direction is halfway between them. Quaternions with
    // opposite signs mean the same rotation, so they blend to that rotation and not to zero, and a
    // zero quaternion becomes the identity. A transform is laid out as position, scale, rotation.
    const Case cases[] = {
        {MeshStreamType::GenericInt, 0.5f, {one}, {two}, {one}},
        {MeshStreamType::GenericInt, 0.51f, {one}, {two}, {two}},
        {MeshStreamType::BoneIndexAndWeight, 0.5f, {one, 0}, {two, 1}, {one, 0.5f}},
        {MeshStreamType::Texcoord2D, 0.25f, {0, 4}, {4, 0}, {1, 3}},
        {MeshStreamType::Position3D, 0.5f, {2, 0, 0}, {0, 2, 0}, {1, 1, 0}},
        {MeshStreamType::Normal3D, 0.5f, {1, 0, 0}, {0, 1, 0}, {half, half, 0}},
        {MeshStreamType::Normal3D, 0.5f, {1, 0, 0}, {-1, 0, 0}, {0, 0, 0}},
        {MeshStreamType::TangentAndFlip, 0.5f, {1, 0, 0, -1}, {0, 1, 0, -1}, {half, half, 0, -1}},
        {MeshStreamType::GenericQuaternion, 0.5f, {0, 0, 0, 1}, {0, 0, 0, -1}, {0, 0, 0, 1}},
        {MeshStreamType::GenericQuaternion, 0.5f, {0, 0, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 1}},
        {MeshStreamType::Transform,
         0.5f,
         {0, 0, 0, 1, 0, 0, 0, 1},
         {2, 4, 6, 3, 0, 0, 0, -1},
         {1, 2, 3, 2, 0, 0, 0, 1}},
    };
    for (const Case& c : cases) {
        CMeshDataStream stream("", c.type);
        // Two inputs and one target. Index 3 is therefore the first bad target.
        stream.AddValues(3);
        stream.SetValue(0, c.a.data());
        stream.SetValue(1, c.b.data());
        EXPECT_FALSE(stream.InterpolateValue(3, 0, 1, c.t));
        EXPECT_TRUE(stream.InterpolateValue(2, 0, 1, c.t));
        // Zeroed because a short type fills only the first words, while all eight are compared
        // with the table's zero padding.
        std::array<float, 8> result{};
        stream.GetValues(std::array{2}, result.data());
        for (int i = 0; i < 8; ++i)
            EXPECT_NEAR(result[i], c.expected[i], 1e-6f) << stream.GetTypeName() << " t " << c.t << " word " << i;
    }
}

TEST(MeshStreams, AppendingMatchesStreamsByName) {
    const int one = 1, two = 2;
    CMeshStreamSet streams, more, other;
    streams.AddStream("a", MeshStreamType::GenericInt, 0, &one);
    streams.AddValues(1);
    more.AddStream("b", MeshStreamType::GenericInt, 0, &two);
    // This has to meet "a" of the first set by name, although its case and its index differ.
    more.AddStream("A", MeshStreamType::GenericInt, 0, &two);
    more.AddValues(2);
    more.GetStream(1).SetValue(1, &one);
    // The list swaps the two elements, so the values 2 1 of "A" arrive as 1 2.
    EXPECT_TRUE(streams.AppendStreamSet(more, std::array{1, 0}));
    EXPECT_EQ(Values<int>(streams, 0), (CUtlVector<int>{1, 1, 2}));
    EXPECT_EQ(Values<int>(streams, 1), (CUtlVector<int>{2, 2, 2})) << "elements without a value get the default";

    // "a" clashes in type while "c" would be new. The append must fail as a whole, leaving neither
    // "c" nor another element behind.
    other.AddStream("a", MeshStreamType::ColorInt);
    other.AddStream("c", MeshStreamType::ColorInt);
    other.AddValues(1);
    EXPECT_FALSE(streams.HasSameStreamTypes(other));
    EXPECT_FALSE(streams.AppendStreamSet(other));
    EXPECT_EQ(streams.GetStreamCount(), 2);
    EXPECT_EQ(streams.GetValueCount(), 3);
    // Source and target are the same set here, so its three elements must be doubled exactly once
    // while it grows.
    EXPECT_TRUE(streams.AppendStreamSet(streams));
    EXPECT_EQ(Values<int>(streams, 0), (CUtlVector<int>{1, 1, 2, 1, 1, 2}));
}
