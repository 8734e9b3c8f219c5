/*
 * Checks KeyValues3 through its public calls, from single values up to whole trees. The first
 * tests read and convert scalars, texts and number arrays; later ones change arrays and tables,
 * merge and copy trees, and let a CKeyValues3Context own the values. Some run the same steps on a
 * context's root and on a value that stands alone, as both must behave alike. Several calls return
 * false and still write a usable result, so return value and output are checked separately.
 */
#include "morv0/keyvalues3.h"

#include "mathlib/color.h"
#include "mathlib/transform.h"
#include "morv0/buffer.h"

#include <gtest/gtest.h>

namespace {

using Type = KV3BasicType;
using Specific = KV3SpecificType;

// Builds a value in one expression, so that lists of cases can hold values that need a setter
// call. The callback must take its argument by reference, or the result stays null.
template <class Set> KeyValues3 Make(Set set) {
    KeyValues3 value;
    set(value);
    return value;
}

// One value of each kind, as single numbers and texts see it.
struct Reading {
    const char* what;
    KeyValues3 value;
    bool asBool;
    int64_t asInt;
    double asDouble;
    const char* asText; // null: there is none
};

// The vector copies its rows from an initializer list, so each value has gone through a copy
// before a test reads it. Some rows sit at the edges of conversions: 0.5 reads as the integer 0
// and as false, and 1e300 doesn't fit 64 bits and is expected as INT64_MIN.
std::vector<Reading> Readings() {
    return {
        {"null", KeyValues3(), false, 0, 0, ""},
        {"bool", Make([](auto& v) { v.SetBool(true); }), true, 1, 1, "true"},
        {"int", Make([](auto& v) { v.SetInt(-42); }), true, -42, -42, "-42"},
        {"uint", Make([](auto& v) { v.SetUInt(7); }), true, 7, 7, "7"},
        {"pointer", Make([](auto& v) { v.SetUInt(7, Specific::Pointer); }), false, 0, 0, nullptr},
        {"half", Make([](auto& v) { v.SetDouble(0.5); }), false, 0, 0.5, "0.5"},
        {"huge", Make([](auto& v) { v.SetDouble(1e300); }), true, INT64_MIN, 1e300, "1e+300"},
        {"7 characters", Make([](auto& v) { v.SetString("1234567"); }), true, 1234567, 1234567, "1234567"},
        {"8 characters", Make([](auto& v) { v.SetString("12345678"); }), true, 12345678, 12345678, "12345678"},
        {"external text", Make([](auto& v) { v.SetStringExternal("12345678"); }), true, 12345678, 12345678, "12345678"},
        {"blob", Make([](auto& v) { v.SetBinaryBlob("abc", 3); }), false, 0, 0, nullptr},
        {"four numbers",
         Make([](auto& v) {
             v.SetFloatArray({{1, 2.5f, 3, 4}});
         }),
         false,
         0,
         0,
         "1 2.5 3 4"},
        {"five numbers",
         Make([](auto& v) {
             v.SetFloatArray({{1, 2, 3, 4, 5}});
         }),
         false,
         0,
         0,
         nullptr},
        {"table", Make([](auto& v) { v.SetMemberInt("a", 1); }), false, 0, 0, nullptr},
    };
}

} // namespace

TEST(KeyValues3, EveryValueReadsAsEveryScalar) {
    for (const Reading& r : Readings()) {
        SCOPED_TRACE(r.what);
        EXPECT_EQ(r.value.GetBool(), r.asBool);
        EXPECT_EQ(r.value.GetInt64(), r.asInt);
        EXPECT_EQ(r.value.GetDouble(), r.asDouble);
        CBufferString text;
        EXPECT_STREQ(r.value.ToString(&text), r.asText);

        EXPECT_TRUE(KeyValues3(r.value).IsEqual(r.value));
    }
}

TEST(KeyValues3, TextFormsFollowTheirFlags) {
    KeyValues3 table, text;
    table.SetMemberInt("a", 1);
    text.SetString("text");
    // The text in the buffer shows which calls write to it. With KV3_TEXT_NO_COPY alone the value
    // hands out its own text and "kept " stays. KV3_TEXT_APPEND makes a copy necessary, as "kept
    // text" exists nowhere else.
    CBufferString out("kept ");
    EXPECT_STREQ(text.ToString(&out, KV3_TEXT_NO_COPY), "text");
    EXPECT_EQ(out, "kept ");
    EXPECT_STREQ(text.ToString(&out, KV3_TEXT_NO_COPY | KV3_TEXT_APPEND), "kept text");
    EXPECT_STREQ(table.ToString(&out, KV3_TEXT_ALWAYS), "<table: 1 members>");
    EXPECT_STREQ(table.ToString(&out, KV3_TEXT_ALWAYS | KV3_TEXT_NO_SUBSTITUTE), "");
    CUtlString utl("old");
    // Without flags a table gives null, but the old content of the output string is gone all the
    // same.
    EXPECT_EQ(table.ToUtlString(&utl), nullptr);
    EXPECT_EQ(utl, "");
    EXPECT_STREQ(table.GetMemberAsUtlString("missing", &utl, "default"), "default");

    KeyValues3 numbers;
    numbers.SetInt32Array({{1, 2}});
    // Three elements asked of an array of two: the call returns false, yet the output is complete,
    // with 0 for the missing one. Appending adds no space, so "1 2 0" and "1 2" become "1 2 01 2".
    EXPECT_FALSE(numbers.FloatArrayToString(3, &utl));
    EXPECT_EQ(utl, "1 2 0");
    EXPECT_TRUE(numbers.IntArrayToString(2, &utl, KV3_TEXT_APPEND));
    EXPECT_EQ(utl, "1 2 01 2");
}

TEST(KeyValues3, ValuesOutOfText) {
    const struct {
        const char* text;
        bool ok;
        Type type;
        Specific specific;
    } integers[] = {
        {"", true, Type::Int, Specific::Int32},
        {"+", true, Type::Int, Specific::Int32},
        {"-1", true, Type::Int, Specific::Int64},
        {"18446744073709551615", true, Type::UInt, Specific::UInt64},
        {"12", true, Type::Int, Specific::Int64},
        {"x", false, Type::Int, Specific::Int64},
    };
    // One value serves all rows, so each must replace the type that the row before left.
    // 18446744073709551615 is the largest 64-bit number and needs an unsigned type; "12" after it
    // has to bring back a signed one.
    KeyValues3 value;
    for (const auto& c : integers) {
        SCOPED_TRACE(c.text);
        EXPECT_EQ(value.SetIntFromString(c.text), c.ok);
        EXPECT_EQ(value.GetType(), c.type);
        EXPECT_EQ(value.GetSpecificType(), c.specific);
    }
    EXPECT_TRUE(value.SetDoubleFromString("-INF"));
    EXPECT_EQ(value.GetDouble(), -INFINITY);
    EXPECT_FALSE(value.SetFloatArrayFromString(3, "1.5 2"));
    EXPECT_EQ(value.GetArrayElement(1)->GetDouble(), 2);
    EXPECT_EQ(value.GetArrayElement(2)->GetSpecificType(), Specific::Float32);
}

TEST(KeyValues3, TypesChangeAsTheirRulesSay) {
    KeyValues3 value;
    value.SetInt(42);
    value.ConvertTo(Type::Double);
    EXPECT_EQ(value.GetDouble(), 42);
    EXPECT_EQ(value.GetSpecificType(), Specific::Float64);
    // Converting a number to a string doesn't print it: 42 becomes an empty text. That is what
    // GetString returns, not "none", since the value already is a string.
    value.ConvertTo(Type::String);
    EXPECT_STREQ(value.GetString("none"), ""); // only texts keep their text
    value.SetToEmptyArray();
    value.ArrayAddToTail();
    EXPECT_EQ(value.SetType(Type::Array, Specific::Vector), Specific::Vector);
    EXPECT_EQ(value.GetArrayElementCount(), 1); // an array that is asked to be one stays
    value.SetType(Type::Table);
    EXPECT_EQ(value.GetArrayElementCount(), 0);

    const struct {
        Type type;
        Specific specific;
        const char* error; // empty: valid
    } cases[] = {
        {Type::Table, Specific::SubClass, ""},
        {Type::Int, Specific::Unspecified, "KV3 instances cannot be set to an unspecified specific type"},
        {Type::Int,
         Specific::Resource,
         "Invalid use of KV3 specific type resource with basic type int, must be basic type string"},
        {Type::Int, Specific(37), "Unknown KV3 specific type 37"},
    };
    for (const auto& c : cases) {
        CUtlString error;
        // The expected message doubles as the expected result. As the error string is new in each
        // round, a valid pair must also leave it empty.
        EXPECT_EQ(KeyValues3::ValidateSpecificType(c.type, c.specific, &error), !*c.error);
        EXPECT_EQ(error, c.error);
    }
    EXPECT_STREQ(KeyValues3::GetBasicTypeName(Type::BinaryBlob), "binary_blob");
    EXPECT_STREQ(KeyValues3::GetBasicTypeName(Type(10)), "<unknown>");
}

TEST(KeyValues3, EqualityLooksAtContent) {
    auto number = [](double d) { return Make([=](auto& v) { v.SetDouble(d); }); };
    auto text = [](Specific s) { return Make([=](auto& v) { v.SetString("a", s); }); };
    // A member's value is the first letter of its name, so "a" holds 97 and "b" holds 98 in
    // whichever order they are added, and order is the one difference between such tables.
    auto table = [](const char* first, const char* second) {
        return Make([=](auto& v) {
            v.SetMemberInt(first, first[0]);
            v.SetMemberInt(second, second[0]);
        });
    };
    // These pairs separate form from content. Signed and unsigned 5 are equal, as are float and
    // double arrays, but integer 1 and double 1 are not. 1.00000001 passes for 1.0, and NaN equals
    // NaN, unlike with the == operator. A different specific type of a text or a different flag
    // makes values unequal.
    const struct {
        KeyValues3 a, b;
        bool equal;
    } cases[] = {
        {Make([](auto& v) { v.SetInt(5); }), Make([](auto& v) { v.SetUInt(5); }), true},
        {Make([](auto& v) { v.SetInt(1); }), number(1), false},
        {number(1.0), number(1.00000001), true},
        {number(INFINITY), number(5), false},
        {number(NAN), number(NAN), true},
        {number(5), number(NAN), false},
        {text(Specific::Resource), text(Specific::String), false},
        {table("a", "b"), table("b", "a"), true},
        {table("a", "b"), table("a", "c"), false},
        {Make([](auto& v) {
             v.SetFloatArray({{1, 2}});
         }),
         Make([](auto& v) {
             v.SetDoubleArray({{1, 2}});
         }),
         true},
        {Make([](auto& v) { v.SetFlags(1); }), KeyValues3(), false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.a.IsEqual(c.b), c.equal) << &c - cases;
        EXPECT_EQ(c.b.IsEqual(c.a), c.equal) << &c - cases;
    }
}

TEST(KeyValues3, ShortArraysOfNumbersArePackedUntilAnElementIsAskedFor) {
    std::vector<float> numbers(32, 1.5f);
    KeyValues3 value;
    for (int count : {0, 3, 31, 32}) {
        value.SetFloatArray(std::span(numbers.data(), count), Specific::Vector);
        EXPECT_EQ(value.GetArrayElementCount(), count);
        EXPECT_EQ(value.GetSpecificType(), Specific::Vector);
        std::vector<float> out(count);
        EXPECT_TRUE(value.GetFloatArray(out));
        EXPECT_TRUE(std::ranges::all_of(out, [](float f) { return f == 1.5f; }));
        // An empty array has no last element: count - 1 would be -1.
        if (!count) continue;
        EXPECT_EQ(value.GetArrayElement(count - 1)->GetSpecificType(), Specific::Float32);
        EXPECT_EQ(value.GetArrayElement(count), nullptr);
    }

    int16_t shorts[] = {1, -2, 3, 4, 5};
    for (int count : {4, 5}) {
        value.SetInt16Array(std::span(shorts, count));
        // The copy is compared before an element is asked for, so it meets the array in the form
        // in which SetInt16Array left it.
        EXPECT_TRUE(KeyValues3(value).IsEqual(value));
        EXPECT_EQ(value.GetArrayElement(1)->GetInt(), -2);
        EXPECT_EQ(value.GetArrayElement(1)->GetSpecificType(), Specific::Int16);
    }

    // The nines show which places get written. The text has two numbers, so the call returns
    // false, but the third place must turn from 9 into 0.
    int32_t ints[3] = {9, 9, 9};
    value.SetString("1 -2");
    EXPECT_FALSE(value.GetInt32Array(ints));
    EXPECT_EQ(std::vector(ints, ints + 3), (std::vector{1, -2, 0}));
}

TEST(KeyValues3, ColoursAndTransforms) {
    KeyValues3 value;
    for (Color color : {Color{10, 20, 30, 255}, Color{10, 20, 30, 128}}) {
        value.SetColor(color);
        // Full alpha isn't stored: 10 20 30 255 becomes three elements and must still come back
        // with alpha 255.
        EXPECT_EQ(value.GetArrayElementCount(), color.a == 255 ? 3 : 4);
        EXPECT_EQ(value.GetColor({}), color);
    }
    value.SetString("red");
    EXPECT_EQ(value.GetColor({1, 2, 3, 4}), (Color{1, 2, 3, 4}));

    CTransform transform;
    // Seven numbers are a position and a rotation, and the scale becomes 1. Eight have the scale
    // in fourth place, so below, the second 2 of 1 2 3 2 0 0 0 1 is the scale.
    value.SetFloatArray({{1, 2, 3, 0, 0, 0, 1}});
    EXPECT_TRUE(value.GetTransform(&transform));
    EXPECT_EQ(transform, (CTransform{{1, 2, 3}, 1, {0, 0, 0, 1}}));
    value.SetFloatArray({{1, 2, 3, 2, 0, 0, 0, 1}});
    EXPECT_TRUE(value.GetTransform(&transform));
    EXPECT_EQ(transform.scale, 2);
    EXPECT_EQ(value.GetVector({7, 8, 9}), Vector(7, 8, 9)); // eight numbers are no vector
}

TEST(KeyValues3, ArrayElementsKeepTheirAddresses) {
    CKeyValues3Context context;
    for (KeyValues3* array : {context.Root(), context.AllocValue()}) {
        for (int i = 0; i < 5; ++i) array->ArrayAddToTail()->SetInt(i);
        const KeyValues3* last = array->GetArrayElement(4);
        // From 0 1 2 3 4, two new elements before index 1 give 0 _ _ 1 2 3 4, removing one at
        // index 0 gives _ _ 1 2 3 4, and swapping 0 with 5 gives 4 _ 1 2 3 _. Growing to 8 adds
        // two of type Bool, and what has no number prints as 0.
        array->ArrayInsertElements(1, 2);
        array->ArrayRemoveElements(0, 1);
        array->ArraySwapElements(0, 5);
        // A swap must move the elements themselves, not their content: the pointer taken before
        // the changes still belongs to the element that holds 4.
        EXPECT_EQ(array->GetArrayElement(0), last);
        array->SetArrayElementCount(8, Type::Bool);
        CUtlString text;
        array->IntArrayToString(8, &text);
        EXPECT_EQ(text, "4 0 1 2 3 0 0 0");
        EXPECT_EQ(array->GetArrayElement(7)->GetType(), Type::Bool);
    }
    EXPECT_DEATH(context.Root()->ArrayInsertElements(9, 1), "invalid nBeforeIndex 9");
    EXPECT_DEATH(context.Root()->ArrayInsertElements(0, 0), "invalid nSize 0");
    // One element has to be there for the next check: INT32_MAX on top of none would not pass the
    // limit, 2147483647 + 1 does.
    context.Root()->SetArrayElementCount(1);
    EXPECT_DEATH(context.Root()->ArrayInsertElements(0, INT32_MAX), "add 2147483647 \\+ current 1 > max 2147483647");
}

// More members than a table searches one by one, in a context and without one.
TEST(KeyValues3, MembersAreFoundWhileTablesGrowAndShrink) {
    CKeyValues3Context context;
    KeyValues3 standalone;
    for (KeyValues3* table : {context.Root(), &standalone}) {
        auto name = [](int i) { return "member" + std::to_string(i); };
        for (int i = 0; i < 300; ++i) table->FindOrCreateMember(name(i))->SetInt(i);
        for (int i = 0; i < 300; i += 3) EXPECT_TRUE(table->RemoveMember(name(i)));
        EXPECT_FALSE(table->RemoveMember(name(0)));
        // One hint goes through all the lookups, hits and misses alike. Whatever the call before
        // left in it must not change a result.
        int hint = -1;
        for (int i = 0; i < 300; ++i) {
            const KeyValues3* member = table->FindMember(name(i), &hint);
            ASSERT_EQ(member != nullptr, i % 3 != 0) << i;
            if (member) {
                EXPECT_EQ(member->GetInt(), i);
            }
        }
        EXPECT_EQ(table->GetMemberCount(), 200);
        EXPECT_EQ(table->GetMemberInt("MEMBER4"), 4);
        EXPECT_EQ(table->GetMemberNameWithHash(0).GetHash(), CKV3MemberName("member1").GetHash());

        // A name that another member has, or an empty one, is refused with null. A change of case
        // alone is allowed, although names are found without regard to case and the new one
        // already matches the member itself.
        EXPECT_EQ(table->RenameMember("member1", "member2"), nullptr);
        EXPECT_EQ(table->RenameMember("member1", ""), nullptr);
        EXPECT_EQ(table->RenameMember("member1", "Member1"), table->GetMember(0));
        EXPECT_STREQ(table->GetMemberName(0), "Member1");
        EXPECT_EQ(table->RenameMember("member1", "first"), table->GetMember(0));
        EXPECT_EQ(table->GetMemberInt("first"), 1);
        EXPECT_TRUE(table->RemoveMember(table->GetMember(0)));
        EXPECT_EQ(table->GetMemberInt("first", -1), -1);
    }
}

// Tables go by a hash of 32 bits.
TEST(KeyValues3, NamesWithOneHashAreStillTwoMembers) {
    // The test means something just as long as these two hashes are equal. If the hash function
    // changes, the static_assert stops the build, and another pair of names has to be found.
    constexpr CKV3MemberName first("member94125"), second("member209137");
    static_assert(first.GetHash() == second.GetHash());
    KeyValues3 table;
    table.SetMemberInt(first, 1);
    table.SetMemberInt(second, 2);
    EXPECT_EQ(table.GetMemberInt(first), 1);
    EXPECT_EQ(table.GetMemberInt(second), 2);
    EXPECT_TRUE(KeyValues3(table).IsEqual(table));
}

TEST(KeyValues3, TablesMerge) {
    auto build = [](int a, int inner, int element) {
        return Make([=](KeyValues3& v) {
            v.SetMemberInt("a", a);
            // The number is part of the inner name, so the tables "t" of two builds share no
            // member: joined, they have inner1 and inner2, otherwise one member.
            v.SetMemberEmptyTable("t")->SetMemberInt("inner" + std::to_string(inner), inner);
            v.AddMember("list")->SetInt32Array({{element}});
        });
    };
    KeyValues3 ours = build(1, 1, 1);
    ours.MergeFrom(build(2, 2, 2), true);
    EXPECT_EQ(ours.GetMemberInt("a"), 2);
    EXPECT_EQ(ours.FindMember("t")->GetMemberCount(), 2);
    EXPECT_EQ(ours.FindMember("list")->GetArrayElementCount(), 1);

    ours = build(1, 1, 1);
    ours.MergeMissing(build(2, 2, 2), true, true);
    EXPECT_EQ(ours.GetMemberInt("a"), 1);
    EXPECT_EQ(ours.FindMember("t")->GetMemberCount(), 2);
    EXPECT_EQ(ours.FindMember("list")->GetArrayElementCount(), 2);
    ours.FindMember("a")->SetToNull();
    ours.MergeMissing(build(3, 3, 3), false, false);
    EXPECT_EQ(ours.GetMemberInt("a"), 3) << "null counts as missing";

    ours = build(1, 1, 1);
    ours.MergeFrom(build(2, 2, 2), false);
    EXPECT_EQ(ours.FindMember("t")->GetMemberCount(), 1);
}

TEST(KeyValues3, ATreeMayBeCopiedIntoItself) {
    CKeyValues3Context context;
    KeyValues3 standalone;
    for (KeyValues3* root : {context.Root(), &standalone}) {
        // On the next line the source contains its target. The copy must show the child as it
        // stood before, or it would have to contain itself.
        root->SetMemberEmptyTable("child")->SetMemberString("name", "a longer text");
        *root->FindMember("child")->AddMember("parent") = *root;
        EXPECT_STREQ(root->FindMember("child")->FindMember("parent")->FindMember("child")->GetMemberString("name"),
                     "a longer text");
        *root = *root->FindMember("child");
        // Here the source lay inside the target. Its content has to outlive the root's old
        // content, or the text would be read from freed memory.
        EXPECT_STREQ(root->GetMemberString("name"), "a longer text");
    }
}

TEST(KeyValues3, ContextsOwnTheirValuesAndReuseThem) {
    CKeyValues3Context context, pool(true);
    std::vector<KeyValues3*> values;
    for (int i = 0; i < 200; ++i) {
        values.push_back(context.AllocValue());
        values.back()->SetString("a text of some length");
        EXPECT_EQ(values.back()->GetContext(), &context);
    }
    // Freed values must come back into use: the next AllocValue has to return one of these 200
    // addresses. The old pointers are compared, not followed.
    for (KeyValues3* value : values) context.FreeValue(value);
    EXPECT_TRUE(std::ranges::count(values, context.AllocValue()));
    EXPECT_EQ(context.InternString("name"), context.InternString(std::string("name")));
    EXPECT_NE(context.InternString("name"), context.InternString("Name"));

    context.Root()->SetMemberInt("a", 1);
    context.Clear();
    EXPECT_TRUE(context.Root()->IsNull());
    EXPECT_DEATH(pool.Root(), "FATAL: CKeyValues3Context::Root called on a pool context \\(no root available\\)");
}

TEST(KeyValues3, IteratorVisitsParentsFirst) {
    KeyValues3 root;
    root.SetMemberInt("a", 1);
    root.AddMember("b")->SetInt32Array({{2, 3}});
    std::string visited;
    for (CKeyValues3Iterator it(&root); it.IsValid(); it.Advance()) {
        CBufferString text;
        // Without KV3_TEXT_ALWAYS a table gives null, which can't be appended to a std::string.
        visited += it.Current()->ToString(&text, KV3_TEXT_ALWAYS);
        visited += ';';
    }
    EXPECT_EQ(visited, "<table: 2 members>;1;2 3;2;3;");
}
