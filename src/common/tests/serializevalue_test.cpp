/*
 * Checks that values survive the way to text and to binary in either byte order, that unusable
 * text is refused, and that times round to ticks and count frames as expected. ToText and FromText
 * each go one way through a text buffer, and Check joins them and adds the binary forms. The
 * locale and the string delimiter are global, so the test that changes them puts them back at its
 * end.
 */
#include "common/serializevalue.h"

#include <clocale>
#include <gtest/gtest.h>

namespace {

template <class T> std::string ToText(const T& value) {
    CUtlBuffer buffer(CUtlBuffer::TEXT_BUFFER);
    EXPECT_TRUE(SerializeValue(buffer, value));
    return std::string(buffer.View());
}

// An empty optional keeps a refused text apart from one that reads as the default value.
template <class T> std::optional<T> FromText(std::string_view text) {
    CUtlBuffer buffer = CUtlBuffer::Reading(text, CUtlBuffer::TEXT_BUFFER);
    T value{};
    return UnserializeValue(buffer, value) ? std::optional(value) : std::nullopt;
}

// The value reads back from its text and from both binary forms, and no shorter binary form is taken for one.
template <class T> void Check(const T& value, std::string_view text) {
    EXPECT_EQ(ToText(value), text);
    EXPECT_EQ(FromText<T>(text), value) << text;
    for (const bool bigEndian : {false, true}) {
        CUtlBuffer buffer;
        buffer.SetBigEndian(bigEndian);
        EXPECT_TRUE(SerializeValue(buffer, value));
        T read{};
        EXPECT_TRUE(UnserializeValue(buffer, read)) << text;
        EXPECT_EQ(read, value) << text;

        CUtlBuffer cut = CUtlBuffer::Reading(buffer.View().substr(0, buffer.Size() - 1));
        // The bytes don't say which order they are in, so the reader must be told again; otherwise
        // it could fail for the wrong reason.
        cut.SetBigEndian(bigEndian);
        EXPECT_FALSE(UnserializeValue(cut, read)) << text;
    }
}

// Qt switches the user's language on.
TEST(SerializeValue, EveryTypeReadsBackUnderAGermanLocale) {
    ASSERT_TRUE(setlocale(LC_ALL, "de_DE.UTF-8")) << "./dev installs it";
    char plain[8];
    snprintf(plain, sizeof(plain), "%g", 1.5);
    EXPECT_STREQ(plain, "1,5"); // else this test shows nothing

    SetSerializationDelimiter(GetCStringCharConversion());
    Check(true, "1");
    Check(uint8_t(200), "200");
    Check(int32_t(-5), "-5");
    Check(uint64_t(255), "0xff");
    Check(1.5f, "1.5");
    Check(2.0f, "2");
    Check(0.0f, "0");
    // Ten significant digits are written, enough to show that the float nearest to 0.1 lies a
    // little above it.
    Check(0.1f, "0.1000000015");
    Check(CUtlString("say \"hi\"\n"), R"("say \"hi\"\n")");
    // A line holds 40 bytes, so the 41st goes to a line of its own. The text begins with a line
    // break and ends with one.
    Check(CUtlBinaryBlock(41, 0xa5), '\n' + ReplaceText(std::string(40, 'x'), "x", "A5") + "\nA5\n");
    // A tick is a ten-thousandth of a second.
    Check(DmeTime_t{12345}, "1.2345");
    Check(Color{1, 2, 3, 255}, "1 2 3 255");
    Check(Vector2D{1, -2.5f}, "1 -2.5");
    Check(Vector{1, 2, 3}, "1 2 3");
    Check(Vector4D{1, 2, 3, 4}, "1 2 3 4");
    Check(QAngle{90, 0, 45}, "90 0 45");
    Check(Quaternion{0, 0, 1, 0}, "0 0 1 0");
    Check(KMatrix{}, "\n1 0 0 0\n0 1 0 0\n0 0 1 0\n0 0 0 1\n");
    SetSerializationDelimiter(nullptr);
    setlocale(LC_ALL, "C");
}

TEST(SerializeValue, ReadsOtherFormsAndRefusesTheRest) {
    EXPECT_EQ(FromText<uint64_t>(" FF"), 255);
    // 1.23456 seconds are 12345.6 ticks and round to 12346.
    EXPECT_EQ(FromText<DmeTime_t>("1.23456"), DmeTime_t{12346});
    EXPECT_EQ(FromText<DmeTime_t>("-0.00005"), DmeTime_t{0});
    // Four zeros describe no rotation and become the identity.
    EXPECT_EQ(FromText<Quaternion>("0 0 0 0"), (Quaternion{0, 0, 0, 1}));
    // Reading stops at the first character that is no hex digit, and the F without a partner is
    // dropped.
    EXPECT_EQ(FromText<CUtlBinaryBlock>("0aF \"next\""), (CUtlBinaryBlock{0x0a}));
    EXPECT_EQ(ToText(CUtlBinaryBlock()), "\n");

    EXPECT_FALSE(FromText<Color>("1 2 3"));
    EXPECT_FALSE(FromText<uint8_t>("256"));
    // 300000 seconds would be 3,000,000,000 ticks, more than an int32_t holds.
    EXPECT_FALSE(FromText<DmeTime_t>("300000"));
    EXPECT_FALSE(FromText<float>("x"));

    // A length that the file can't hold takes no memory.
    CUtlBuffer buffer;
    buffer.PutInt(INT32_MAX);
    CUtlBinaryBlock block;
    EXPECT_FALSE(UnserializeValue(buffer, block));
    EXPECT_EQ(block.capacity(), 0);
}

TEST(DmeTime, RoundsToTheNearestTick) {
    EXPECT_EQ(DmeTime_t::FromSeconds(1 / 12.0f).m_nTicks, 833);
    EXPECT_EQ(DmeTime_t::FromSeconds(-0.00005).m_nTicks, 0);
    // A time out of range gives INT32_MIN, even if it was positive.
    EXPECT_EQ(DmeTime_t::FromSeconds(1e9).m_nTicks, INT32_MIN);
    DmeTime_t time{5};
    // Halves go up: 5 * 0.5 = 2.5 gives 3, then 3 / 2 = 1.5 gives 2, and the -0.5 ticks above give
    // 0.
    EXPECT_EQ((time *= 0.5f).m_nTicks, 3);
    EXPECT_EQ((time /= 2).m_nTicks, 2);

    const DmeTime_t start{100}, end{200};
    // The fraction is (150 - 100) / (200 - 100). The last argument limits it to 0 to 1, and a
    // range without length gives 0 instead of a division by zero.
    EXPECT_EQ(DmeTime_t{150}.GetFractionBetween(start, end, false), 0.5f);
    EXPECT_EQ(DmeTime_t{300}.GetFractionBetween(start, end, false), 2);
    EXPECT_EQ(DmeTime_t{300}.GetFractionBetween(start, end, true), 1);
    EXPECT_EQ(DmeTime_t{50}.GetFractionBetween(start, end, true), 0);
    EXPECT_EQ(DmeTime_t{50}.GetFractionBetween(start, start, false), 0);
    EXPECT_TRUE(start.IsInRange(start, end));
    // The start belongs to the range, the end doesn't.
    EXPECT_FALSE(end.IsInRange(start, end));
}

TEST(DmeTime, CountsFrames) {
    // 24 frames in 10000 ticks, so a frame lasts 416.67 ticks.
    const DmeFramerate_t film{24, 10000};
    // -300 ticks are -0.72 frames: roundings 0 and 1 go to -1, the others to 0. The last one drops
    // the fraction, which is why only it puts tick 416 in frame 0.
    const struct {
        int ticks;
        int64_t frames[5]; // by way of rounding
    } cases[] = {
        {0, {0, 0, 0, 0, 0}},
        {416, {1, 1, 1, 1, 0}}, // 0.9984
        {417, {1, 1, 1, 1, 1}}, // 1.0008
        {-417, {-1, -1, -1, -1, -1}},
        {-300, {-1, -1, 0, 0, 0}},
    };
    for (const auto& [ticks, frames] : cases)
        for (int rounding = 0; rounding < 5; ++rounding)
            EXPECT_EQ(DmeTime_t{ticks}.CurrentFrame(film, rounding), frames[rounding]) << ticks << ' ' << rounding;
    EXPECT_EQ(DmeTime_t{-1}.CurrentFrame({1, 2}, 1), -1);
    // Tick 417 is in frame 1, and frame 2 starts at 2 * 10000 / 24 = 833.33.
    EXPECT_EQ(DmeTime_t{417}.NextFrameTime(film).m_nTicks, 833);
}

} // namespace
