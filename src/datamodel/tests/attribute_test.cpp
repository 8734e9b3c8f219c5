/*
 * Tests single attributes: how values convert between types, how they are written as text and
 * bytes and read back, which texts are refused, and what a change of type or name keeps. The tests
 * with tables put their cases one after another on an attribute called "value" of the test's root,
 * created with the type of the case. A refusal is checked by comparing the value's text before and
 * after.
 */
#include "testelements.h"

#include <limits>

using Type = DmAttributeType_t;

TEST_F(DataModelTest, NumbersAndRotationsConvertIntoEachOther) {
    struct Case {
        Type type;
        const char* text;
        int32_t asInt;
        float asFloat;
        bool asBool;
        int32_t asTicks;
    };
    // Times count ten thousand ticks to one, so 1.23456 is rounded to 12346 ticks and reads as
    // 1.2346. Integers stand for ticks in both directions, while floats and bools count as whole
    // units: true becomes 10000 ticks. Fractions are cut towards zero, -2.7 to -2, and what an
    // integer can't hold becomes INT32_MIN.
    const Case cases[] = {
        {Type::Int, "12345", 12345, 12345, true, 12345},
        {Type::Float, "-2.7", -2, -2.7f, true, -27000},
        {Type::Float, "nan", INT32_MIN, std::numeric_limits<float>::quiet_NaN(), false, INT32_MIN},
        {Type::Float, "1e30", INT32_MIN, 1e30f, true, INT32_MIN},
        {Type::Bool, "1", 1, 1, true, 10000},
        {Type::Time, "1.23456", 12346, 1.2346f, true, 12346},
        {Type::Time, "0", 0, 0, false, 0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.text);
        CDmAttribute* attribute = m_pRoot->CreateAttribute("value", c.type);
        attribute->SetValueFromString(c.text);
        EXPECT_EQ(attribute->GetValue<int32_t>(), c.asInt);
        // NaN equals nothing, not even itself, so the case that expects it has to be let through
        // separately.
        EXPECT_TRUE(attribute->GetValue<float>() == c.asFloat || std::isnan(c.asFloat)) << attribute->GetValue<float>();
        EXPECT_EQ(attribute->GetValue<bool>(), c.asBool);
        EXPECT_EQ(attribute->GetValue<DmeTime_t>().m_nTicks, c.asTicks);
    }

    const QAngle angles(10, 20, 30);
    CDmAttribute* turn = m_pRoot->CreateAttribute("turn", Type::Quaternion);
    turn->SetValue(angles);
    EXPECT_EQ(turn->GetValue<QuaternionStorage>(), QuaternionStorage(AngleQuaternion(angles)));
    // The way through a quaternion and back costs some precision, hence the tolerance.
    EXPECT_NEAR(turn->GetValue<QAngle>().y, 20, 1e-3);

    // Anything else is left alone, and reads as a new value would.
    turn->SetValue(int32_t(5));
    EXPECT_EQ(turn->GetValue<QuaternionStorage>(), QuaternionStorage(AngleQuaternion(angles)));
    EXPECT_EQ(turn->GetValue<Color>(), (Color{0, 0, 0, 255}));
    // The target of a conversion that doesn't exist isn't written to at all, not even with a
    // default.
    int32_t untouched = 7;
    turn->ConvertValue(&untouched);
    EXPECT_EQ(untouched, 7);
}

TEST_F(DataModelTest, ValuesReadBackFromTextAndBytes) {
    struct Case {
        Type type;
        const char *text, *written;
        int bytes;
    };
    // The sizes follow from the layout: a string has a closing zero byte, so "two words" takes 9 +
    // 1, and binary data and arrays begin with a count of 4 bytes, so three integers take 4 + 3 *
    // 4 = 16. Quaternions are brought to length one, with 0 0 0 1 in place of all zeros, and small
    // floats are written without an exponent.
    const Case cases[] = {
        {Type::Int, "-3", "-3", 4},
        {Type::Float, "0.1", "0.1000000015", 4},
        {Type::Float, "2.0", "2", 4},
        {Type::Float, "1.23456784e-05", "0.000012345678", 4},
        {Type::Float, "-2.9999999e-11", "-0.00000000003", 4},
        {Type::Bool, "5", "1", 1},
        {Type::String, "two words", "two words", 10},
        {Type::Binary, "01 fF\n30", "\n01FF30\n", 7},
        {Type::Time, "-214748.3647", "-214748.3647", 4},
        {Type::Color, "1 2 3 4", "1 2 3 4", 4},
        {Type::Vector2, "1 2.5", "1 2.5", 8},
        {Type::Vector3, "1 2 3", "1 2 3", 12},
        {Type::Vector4, "1 2 3 4", "1 2 3 4", 16},
        {Type::QAngle, "1 2 3", "1 2 3", 12},
        {Type::Quaternion, "0 0 3 0", "0 0 1 0", 16},
        {Type::Quaternion, "0 0 0 0", "0 0 0 1", 16},
        {Type::Matrix, "1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16", "\n1 2 3 4\n5 6 7 8\n9 10 11 12\n13 14 15 16\n", 64},
        {Type::UInt64, "ff", "0xff", 8},
        {Type::UInt8, "200", "200", 1},
        {Type::IntArray, " 1\n2 3 ", "\n1\n2\n3\n", 16},
        {Type::FloatArray, " ", "\n", 4},
        {Type::BoolArray, "1 0", "\n1\n0\n", 6},
        {Type::Vector3Array, "1 2 3 4 5 6", "\n1 2 3\n4 5 6\n", 28},
        {Type::StringArray, "word", "\nword\n", 9},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(std::string(CDmAttribute::GetTypeString(c.type)) + " " + c.text);
        CDmAttribute* attribute = m_pRoot->CreateAttribute("value", c.type);
        attribute->SetValueFromString(c.text);
        EXPECT_EQ(attribute->GetValueAsString(), c.written);

        CUtlBuffer bytes;
        EXPECT_TRUE(attribute->Serialize(bytes));
        EXPECT_EQ(bytes.Size(), c.bytes);
        EXPECT_TRUE(attribute->MatchesSerializedValue(bytes));
        for (int64_t length = 0; length < bytes.Size(); ++length) { // a damaged file changes nothing
            // Cut after each possible number of bytes, none at all included, reading has to fail.
            CUtlBuffer cut = CUtlBuffer::Reading(bytes.View().substr(0, length));
            EXPECT_FALSE(attribute->Unserialize(cut)) << length;
        }
        EXPECT_EQ(attribute->GetValueAsString(), c.written);

        CDmAttribute* copy = m_pRoot->CreateAttribute("copy", c.type);
        // The copy has to start at the first byte, wherever the comparison above left the
        // position.
        bytes.SeekGet(CUtlBuffer::SEEK_HEAD, 0);
        EXPECT_TRUE(copy->Unserialize(bytes));
        EXPECT_TRUE(copy->IsEqual(*attribute));
        // Reading must stop exactly at the value's end, as more data can follow it in a document.
        EXPECT_EQ(bytes.GetBytesRemaining(), 0);
    }
}

TEST_F(DataModelTest, TextsThatAreNoValueAreRefused) {
    // 256 is one more than a byte holds, and 300000 would be 3,000,000,000 ticks, beyond 32 bits
    // with a sign. Bytes need pairs of digits, so three are refused, and one bad value refuses the
    // whole array.
    const std::pair<Type, const char*> cases[] = {
        {Type::Int, "x"},
        {Type::UInt8, "256"},
        {Type::Time, "300000"},
        {Type::Vector3, "1 2"},
        {Type::IntArray, "1 2 x"},
        {Type::Binary, "123"},
        {Type::UInt64, "0x"},
    };
    for (const auto& [type, text] : cases) {
        CDmAttribute* attribute = m_pRoot->CreateAttribute("value", type);
        const std::string before = attribute->GetValueAsString();
        // Marked as text, since the same call would otherwise take the characters for the bytes of
        // a value.
        CUtlBuffer buffer = CUtlBuffer::Reading(text, CUtlBuffer::TEXT_BUFFER);
        EXPECT_FALSE(attribute->Unserialize(buffer)) << attribute->GetTypeString() << " " << text;
        EXPECT_EQ(attribute->GetValueAsString(), before);
    }
}

TEST_F(DataModelTest, AnotherTypeKeepsTheValueAsFarAsItCan) {
    struct Case {
        Type from;
        const char* text;
        Type to;
        const char* result; // null: refused
    };
    // An empty result means that the type changes but the value is lost, as from integer to
    // string; null means that the type stays as well. The integers 10000 and 20000 are taken as
    // ticks and become 1.0000 and 2.0000. Single values and arrays never turn into each other
    // here.
    const Case cases[] = {
        {Type::Float, "2.5", Type::Time, "2.5000"},
        {Type::Int, "7", Type::Float, "7"},
        {Type::Int, "7", Type::String, ""},
        {Type::IntArray, "10000 20000", Type::TimeArray, "\n1.0000\n2.0000\n"},
        {Type::IntArray, "1", Type::FloatArray, nullptr},
        {Type::IntArray, "1", Type::Int, nullptr},
        {Type::Int, "1", Type::IntArray, nullptr},
    };
    for (const Case& c : cases)
        for (const uint32_t flag : {DMATTRIBUTE_NOT_SAVED, DMATTRIBUTE_READ_ONLY}) {
            CDmAttribute* attribute = m_pRoot->CreateAttribute("value", c.from);
            attribute->SetValueFromString(c.text);
            // Both flags have to outlast the change, and being read-only doesn't prevent it.
            attribute->AddFlag(flag);
            const std::string before = attribute->GetValueAsString();
            EXPECT_EQ(attribute->ChangeType(c.to), c.result != nullptr);
            EXPECT_EQ(attribute->GetType(), c.result ? c.to : c.from);
            EXPECT_EQ(attribute->GetValueAsString(), c.result ? c.result : before);
            EXPECT_TRUE(attribute->IsFlagSet(flag));
        }
    EXPECT_FALSE(m_pRoot->GetAttribute("size")->ChangeType(Type::Int)) << "a member can't change its type";
}

TEST_F(DataModelTest, TypeNamesWorkBothWays) {
    // The case of the letters doesn't matter when a type is looked up by name.
    EXPECT_EQ(CDmAttribute::FindType("Float_Array"), Type::FloatArray);
    EXPECT_EQ(CDmAttribute::FindType("uint8"), Type::UInt8);
    EXPECT_EQ(CDmAttribute::FindType("unknown"), Type::Unknown);
    EXPECT_STREQ(CDmAttribute::GetTypeString(Type::MatrixArray), "matrix_array");
    // A number that belongs to no type still gives a printable name.
    EXPECT_STREQ(CDmAttribute::GetTypeString(Type(17)), "unknown");
}

TEST_F(DataModelTest, RenamingKeepsNamesApart) {
    CDmAttribute* one = m_pRoot->CreateAttribute("one", Type::Int);
    m_pRoot->CreateAttribute("two", Type::Int);
    m_pRoot->RenameAttribute("one", "two");
    // The name is taken, so the call changes nothing.
    EXPECT_STREQ(one->GetName(), "one");
    // The new name differs only in case, and the attribute must not be taken for a conflict with
    // itself.
    m_pRoot->RenameAttribute("one", "ONE");
    EXPECT_STREQ(one->GetName(), "ONE");
}
