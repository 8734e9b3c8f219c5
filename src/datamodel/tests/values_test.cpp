/*
 * Writes values of the data model as text and as binary and reads them back, comparing the exact
 * text as well as the value. Check runs the whole round for one value; the first test calls it
 * under a locale with a decimal comma, the second goes through input in other forms, which the
 * reader accepts or refuses.
 */
#include "datamodel/values.h"

#include <clocale>
#include <gtest/gtest.h>

namespace {

template <class T> std::string ToText(const T& value) {
    CUtlBuffer buffer(CUtlBuffer::TEXT_BUFFER);
    WriteDmValue(buffer, value);
    return std::string(buffer.View());
}

template <class T> std::optional<T> FromText(std::string_view text) {
    CUtlBuffer buffer = CUtlBuffer::Reading(text, CUtlBuffer::TEXT_BUFFER);
    T value{};
    return ReadDmValue(buffer, value) ? std::optional(value) : std::nullopt;
}

// The value reads back from its text and from both binary forms, and no shorter binary form is taken for one.
template <class T> void Check(const T& value, std::string_view text) {
    EXPECT_EQ(ToText(value), text);
    EXPECT_EQ(FromText<T>(text), value) << text;
    for (const bool bigEndian : {false, true}) {
        CUtlBuffer buffer;
        buffer.SetBigEndian(bigEndian);
        WriteDmValue(buffer, value);
        T read = DmValueType<T>::Default();
        EXPECT_TRUE(ReadDmValue(buffer, read)) << text;
        EXPECT_EQ(read, value) << text;

        CUtlBuffer cut = CUtlBuffer::Reading(buffer.View().substr(0, buffer.Size() - 1));
        // A new buffer doesn't know the byte order, and a length read the wrong way round would be
        // refused for the wrong reason.
        cut.SetBigEndian(bigEndian);
        EXPECT_FALSE(ReadDmValue(cut, read)) << text;
    }
}

// Qt switches the user's language on.
TEST(DmValues, EveryTypeReadsBackUnderAGermanLocale) {
    ASSERT_TRUE(setlocale(LC_ALL, "de_DE.UTF-8")) << "./dev installs it";
    char plain[8];
    snprintf(plain, sizeof(plain), "%g", 1.5);
    EXPECT_STREQ(plain, "1,5"); // else this test shows nothing

    Check(true, "1");
    Check(uint8_t(200), "200");
    Check(int32_t(-5), "-5");
    Check(uint64_t(255), "0xff");
    for (const auto& [value, text] :
         {std::pair(1.5f, "1.5"), {2, "2"}, {0, "0"}, {0.1f, "0.1000000015"}, {3e-11f, "0.00000000003"}})
        Check(value, text);
    // A line holds 40 bytes as 80 hex digits, so the 41st byte gets a line of its own.
    Check(CUtlBinaryBlock(41, 0xa5), '\n' + ReplaceText(std::string(40, 'x'), "x", "A5") + "\nA5\n");
    Check(DmeTime_t{12345}, "1.2345");
    Check(Color{1, 2, 3, 255}, "1 2 3 255");
    Check(Vector2D{1, -2.5f}, "1 -2.5");
    Check(Vector{1, 2, 3}, "1 2 3");
    Check(Vector4D{1, 2, 3, 4}, "1 2 3 4");
    Check(QAngle{90, 0, 45}, "90 0 45");
    Check(QuaternionStorage(Quaternion{0, 0, 1, 0}), "0 0 1 0");
    Check(KMatrix{}, "\n1 0 0 0\n0 1 0 0\n0 0 1 0\n0 0 0 1\n");
    // The locale belongs to the whole process and would reach later tests.
    setlocale(LC_ALL, "C");
}

TEST(DmValues, OtherFormsAreReadAndTheRestIsRefused) {
    EXPECT_EQ(FromText<uint64_t>(" FF"), 255);
    // A time counts ten-thousandths: 1.23456 is 12345.6 and becomes 12346, while the -0.5 of the
    // next line becomes 0 and not -1.
    EXPECT_EQ(FromText<DmeTime_t>("1.23456"), DmeTime_t{12346});
    EXPECT_EQ(FromText<DmeTime_t>("-0.00005"), DmeTime_t{0});
    EXPECT_EQ(FromText<QuaternionStorage>("0 0 0 0"), QuaternionStorage(Quaternion{0, 0, 0, 1}));
    // Blanks may even split a byte, as F 0 for f0, and the quote ends the block.
    EXPECT_EQ(FromText<CUtlBinaryBlock>(" 0a\n F 0 \"next\""), (CUtlBinaryBlock{0x0a, 0xf0}));

    EXPECT_FALSE(FromText<CUtlBinaryBlock>("0aF"));
    EXPECT_FALSE(FromText<CUtlVector<CUtlBinaryBlock>>("0a x"));
    EXPECT_FALSE(FromText<Color>("1 2 3"));
    EXPECT_FALSE(FromText<uint8_t>("256"));
    // 3000000000 ten-thousandths don't fit into a signed 32-bit number.
    EXPECT_FALSE(FromText<DmeTime_t>("300000"));
    EXPECT_FALSE(FromText<float>("x"));

    // A length that the file can't hold takes no memory.
    CUtlBuffer buffer;
    buffer.PutInt(INT32_MAX);
    CUtlBinaryBlock block;
    EXPECT_FALSE(ReadDmValue(buffer, block));
    EXPECT_EQ(block.capacity(), 0);
}

} // namespace
