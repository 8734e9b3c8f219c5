/*
 * Checks how KeyValues3 trees are written to text and to the binary encoding and read back. Most
 * cases go in a circle: load or build a tree, save it, load the result and save again, after which
 * both saved forms must match. Others fix the exact error messages with line and column, the
 * survival of comments, and the header that names encoding and format. Random trees and damaged
 * files then cover what the lists of cases don't.
 */
#include "morv0/kv3text.h"

#include "morv0/buffer.h"
#include "morv0/random.h"

#include <gtest/gtest.h>

#include <clocale>
#include <cmath>

namespace {

// Uses EXPECT_TRUE because an ASSERT macro returns without a value and works only in void
// functions. After a failure the caller compares whatever text there is.
std::string Save(const KeyValues3& value) {
    std::string text;
    CUtlString error;
    EXPECT_TRUE(SaveKV3Text_NoHeader(value, &error, &text)) << error;
    return text;
}

// Includes the line break, so a document can be appended directly. Its length also marks where the
// test with damaged files may begin to change bytes.
constexpr std::string_view kHeader = "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                                     "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n";

} // namespace

// The text as people may write it, and as it is saved. The saved one reads back to the same text.
TEST(KV3Text, ReadsWhatPeopleWriteAndSavesOneForm) {
    // The saved form must keep the type as well as the number: 1e5 becomes 100000.0, since without
    // the point it would come back as an integer, and -0.0 keeps its sign. Arrays of numbers stay
    // on one line, while an array with a bool or a text gets a line for each element.
    const struct {
        const char *written, *saved;
    } cases[] = {
        {"null", "null\n"},
        {" true ", "true\n"},
        {"+5", "5\n"},
        {"-9223372036854775808", "-9223372036854775808\n"},
        {"18446744073709551615", "18446744073709551615\n"},
        {"1.50", "1.5\n"},
        {".5", "0.5\n"},
        {"-0.0", "-0.0\n"},
        {"1e5", "100000.0\n"},
        {"1e300", "1e+300\n"},
        {"0.1", "0.1\n"},
        {"5e-324", "5e-324\n"},
        {"[nan inf -inf]", "[ nan, inf, -inf ]\n"},
        {R"("a\n\t\"\\é")", "\"a\\n\\t\\\"\\\\é\"\n"},
        {"resource:\"a.kmat\"", "resource:\"a.kmat\"\n"},
        {"[resource_name: \"a\", orrelane:\"b\", soundevent:\"c\"]",
         "[\n\tresource_name:\"a\",\n\torrelane:\"b\",\n\tsoundevent:\"c\",\n]\n"},
        {"subclass: {}", "subclass:{\n}\n"},
        {"#[00 fF\n7a]", "#[ 00 ff 7a ]\n"},
        {"#[]", "#[ ]\n"},
        {"[]", "[ ]\n"},
        {"[1,2.0 3,]", "[ 1, 2.0, 3 ]\n"},
        {"{a=1 \"b c\"=2, \"3\" = {d.e = [true]}}",
         "{\n\ta = 1\n\t\"b c\" = 2\n\t\"3\" = {\n\t\td.e = [\n\t\t\ttrue,\n\t\t]\n\t}\n}\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.written);
        CKeyValues3Context context;
        CUtlString error;
        EXPECT_TRUE(LoadKV3Text_NoHeader(context.Root(), &error, c.written)) << error;
        EXPECT_EQ(Save(*context.Root()), c.saved);
        EXPECT_TRUE(LoadKV3Text_NoHeader(context.Root(), &error, c.saved)) << error;
        EXPECT_EQ(Save(*context.Root()), c.saved);
    }
}

TEST(KV3Text, LinesOfTextStayLines) {
    // The line break before the closing marks belongs to them and not to the text: three breaks
    // between the marks leave one, as the first ends the opening line and the last goes with the
    // end. Apart from \""" a backslash stands for itself, so \n remains two characters, and \r\n
    // is read as \n.
    const struct {
        const char *written, *text;
    } cases[] = {
        {"\"\"\"\nfirst\n\tsecond\n\"\"\"", "first\n\tsecond"},
        {"\"\"\"\r\nfirst\r\nsecond\r\n\"\"\"", "first\nsecond"},
        {"\"\"\"\n\\\"\"\" \\n \\\n\"\"\"", "\"\"\" \\n \\"},
        {"\"\"\"\n\"\"\"", ""},
        {"\"\"\"\n\n\n\"\"\"", "\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.written);
        CKeyValues3Context context;
        CUtlString error;
        EXPECT_TRUE(LoadKV3Text_NoHeader(context.Root(), &error, c.written)) << error;
        EXPECT_STREQ(context.Root()->GetString(), c.text);
        std::string saved = Save(*context.Root());
        EXPECT_EQ(saved.substr(0, 4), "\"\"\"\n");
        EXPECT_TRUE(LoadKV3Text_NoHeader(context.Root(), &error, saved)) << error;
        EXPECT_STREQ(context.Root()->GetString(), c.text);
    }
}

TEST(KV3Text, ErrorsNameThePlaceAndLeaveNull) {
    const struct {
        // A string_view, as one text holds a zero character and needs its length given: the 5
        // counts both quotation marks, a, the zero and b. Positions count from 1 and name the
        // place where reading failed: in "  b 2" the = is missed at column 5, where the 2 stands.
        std::string_view text;
        const char* error;
    } cases[] = {
        {"", "f(1, 1): a value expected"},
        {"{\n  a = 1\n  b 2\n}", "f(3, 5): '=' expected after the name of a member"},
        {"{ a = 1, a = 2 }", "f(1, 10): the table has two members named 'a'"},
        {"{ 1a = 1 }", "f(1, 3): the name of a member expected"},
        {"{ a = ", "f(1, 7): a value expected"},
        {"{ a = 1", "f(1, 8): the table has no }"},
        {"[ 1", "f(1, 4): the array has no ]"},
        {"[ 1 }", "f(1, 5): a value expected"},
        {"1 2", "f(1, 3): nothing may follow the document's value"},
        {"yes", "f(1, 1): 'yes' is no value; texts stand in quotation marks"},
        {"12abc", "f(1, 1): this is no number"},
        {"-", "f(1, 1): this is no number"},
        {"18446744073709551616", "f(1, 1): the number is out of range"},
        {"1e999", "f(1, 1): the number is out of range"},
        {"\"a", "f(1, 3): the text has no closing quotation mark"},
        {"\"a\nb\"", "f(1, 3): the text has no closing quotation mark"},
        {"\"C:\\maps\"", "f(1, 4): a backslash in a text is written as \\\\"},
        {{"\"a\0b\"", 5}, "f(1, 3): a text can't hold a zero character"},
        {"\"\"\"a\n\"\"\"", "f(1, 1): a text that begins with \"\"\" starts on the next line"},
        {"\"\"\"\na\"\"\"", "f(1, 1): the text has no closing \"\"\" on a line of its own"},
        {"subclass:1", "f(1, 10): a table expected after 'subclass:'"},
        {"resource:1", "f(1, 10): a text expected after 'resource:'"},
        {"#[ 0x ]", "f(1, 4): two hexadecimal digits or ] expected"},
        {"/* 1", "f(1, 1): the comment has no end"},
        {"/ 1", "f(1, 1): a comment starts with // or /*"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        KeyValues3 value;
        // The value starts as 1, so that null afterwards proves that a failed load clears it.
        value.SetInt(1);
        CUtlString error;
        EXPECT_FALSE(LoadKV3Text_NoHeader(&value, &error, c.text, "f"));
        EXPECT_EQ(error, c.error);
        EXPECT_TRUE(value.IsNull());
    }
}

TEST(KV3Text, DeepNestingIsAnError) {
    // 512 brackets are the most that may be open at once. The 513th is refused at its own column,
    // 513, long before the reader gets to the end of the 100000.
    std::string allowed(kKV3MaxDepth, '['), tooDeep(100000, '['), tables;
    allowed.append(kKV3MaxDepth, ']');
    for (int i = 0; i < 100000; ++i) tables += "{a=";
    CUtlString error;
    KeyValues3 value;
    EXPECT_TRUE(LoadKV3Text_NoHeader(&value, &error, allowed)) << error;
    value = KeyValues3(KV3BasicType::Array);
    EXPECT_FALSE(LoadKV3Text_NoHeader(&value, &error, tooDeep));
    EXPECT_EQ(error, "(1, 513): values are nested more than 512 deep");
    EXPECT_FALSE(LoadKV3Text_NoHeader(&value, &error, tables));
}

TEST(KV3Text, CommentsSurvive) {
    // Written exactly as Save would indent it, so that the comparison needs no tolerance. The
    // comments stand in the places that are easy to lose: before the document and after it, behind
    // a value, before a closing bracket and in an empty table.
    constexpr std::string_view kText = "// above the document\n"
                                       "/* two\n"
                                       "   lines */\n"
                                       "{\n"
                                       "\t// above a member\n"
                                       "\t/* in\n"
                                       "\t\t// lines */\n"
                                       "\ta = 1 // behind it\n"
                                       "\tnumbers = [\n"
                                       "\t\t1, // one\n"
                                       "\t\t2,\n"
                                       "\t\t// the end\n"
                                       "\t]\n"
                                       "\tempty = {\n"
                                       "\t\t// nothing yet\n"
                                       "\t} // behind the table\n"
                                       "}\n"
                                       "// below\n";
    CKeyValues3Context context;
    CUtlString error;
    ASSERT_TRUE(LoadKV3Text_NoHeader(context.Root(), &error, kText)) << error;
    EXPECT_EQ(Save(*context.Root()), kText);

    // They go with the value when it changes or is copied within a document.
    context.Root()->FindMember("a")->SetInt(2);
    // The copy brings along the comment of "a", so "behind it" now stands after numbers as well.
    context.Root()->FindMember("numbers")->CopyFrom(*context.Root()->FindMember("a"));
    EXPECT_NE(Save(*context.Root()).find("\tnumbers = 2 // behind it\n"), std::string::npos);
}

TEST(KV3Text, FilesSayWhatTheyAre) {
    CKeyValues3Context context;
    CUtlString error;
    std::string text(kHeader), saved, other;
    text += "{\n\ta = 1\n}\n";
    // A byte order mark before the header is accepted but not kept: the text saved below has none.
    EXPECT_TRUE(LoadKV3(&context, &error, "\xef\xbb\xbf" + text)) << error;
    EXPECT_TRUE(SaveKV3(g_KV3Encoding_Text, g_KV3Format_Generic, *context.Root(), &error, &saved));
    EXPECT_EQ(saved, text);

    EXPECT_TRUE(SaveKV3(g_KV3Encoding_Text, g_KV3Format_ModelDoc, *context.Root(), &error, &other));
    EXPECT_TRUE(LoadKV3(&context, &error, other)) << error; // generic accepts every format
    // The other direction is refused: a caller that asks for modeldoc32 doesn't get a generic
    // file.
    EXPECT_FALSE(LoadKV3(&context, &error, text, g_KV3Format_ModelDoc, "tree.kmdl"));
    EXPECT_EQ(error,
              "tree.kmdl(1, 1): the file has the format 'generic' {7412167c-06e9-4698-aff2-e63eb59037e7}, not "
              "'modeldoc32' {c5dcef98-b629-46ab-88e3-a17c005c935e}");
    EXPECT_FALSE(LoadKV3(&context, &error, "{ a = 1 }", g_KV3Format_Generic, "f"));
    EXPECT_EQ(error, "f(1, 1): the first line of a kv3 file is missing: <!-- kv3 encoding:… format:… -->");
    EXPECT_FALSE(LoadKV3(&context, &error, text + "}", g_KV3Format_Generic, "f"));
    EXPECT_EQ(error, "f(5, 1): nothing may follow the document's value"); // lines count from the file's first

    CUtlBuffer buffer(CUtlBuffer::TEXT_BUFFER);
    EXPECT_TRUE(SaveKV3(g_KV3Encoding_Text, g_KV3Format_Generic, *context.Root(), &error, &buffer));
    EXPECT_TRUE(LoadKV3(&context, &error, buffer)) << error;
}

TEST(KV3Text, WhatTextCannotHoldFailsTheSave) {
    KeyValues3 root;
    root.SetMemberEmptyTable("nodes")->AddMember("list")->SetArrayElementCount(2);
    // Points into the tree, so the changes below make the same element unfit for saving while the
    // path to it, nodes.list[1], stays the same.
    KeyValues3* value = root.FindMember("nodes")->FindMember("list")->GetArrayElement(1);
    std::string out = "kept";
    CUtlString error;
    value->SetUInt(1, KV3SpecificType::Pointer);
    EXPECT_FALSE(SaveKV3Text_NoHeader(root, &error, &out));
    EXPECT_EQ(error, "nodes.list[1]: a pointer can't be saved");
    value->SetType(KV3BasicType::Invalid);
    EXPECT_FALSE(SaveKV3Text_NoHeader(root, &error, &out));
    EXPECT_FALSE(SaveKV3(g_KV3Encoding_BinaryBC, g_KV3Format_Generic, root, &error, &out));
    // Three saves have failed by now, and none may have touched the output.
    EXPECT_EQ(out, "kept");
}

// So many members that some of them share a hash.
TEST(KV3Text, LargeTablesComeBackWhole) {
    CKeyValues3Context context, again;
    for (int i = 0; i < 50000; ++i) context.Root()->SetMemberInt("member" + std::to_string(i), i);
    std::string first = Save(*context.Root());
    CUtlString error;
    ASSERT_TRUE(LoadKV3Text_NoHeader(again.Root(), &error, first)) << error;
    EXPECT_EQ(again.Root()->GetMemberCount(), 50000);
    EXPECT_TRUE(again.Root()->IsEqual(*context.Root()));
    // Equality of tables ignores the order of members; the same text shows that the order came
    // back too.
    EXPECT_EQ(Save(*again.Root()), first);
}

TEST(KV3Text, NumbersDontFollowTheLocale) {
    // The locale holds for the whole process. That is why the results are collected first and
    // compared after the switch back to "C": a check that left the test early would pass German
    // number formats on to the tests after it.
    ASSERT_TRUE(setlocale(LC_ALL, "de_DE.UTF-8")) << "./dev installs it";
    char plain[16];
    snprintf(plain, sizeof(plain), "%g", 1.5);
    KeyValues3 value;
    CUtlString error;
    bool loaded = LoadKV3Text_NoHeader(&value, &error, "[ 1.5, 1e-300, 0.12345678901234566 ]");
    std::string saved = Save(value);
    CUtlString shown;
    value.FloatArrayToString(1, &shown);
    setlocale(LC_ALL, "C");
    EXPECT_STREQ(plain, "1,5"); // else this test shows nothing
    EXPECT_TRUE(loaded) << error;
    EXPECT_EQ(saved, "[ 1.5, 1e-300, 0.12345678901234566 ]\n");
    EXPECT_EQ(shown, "1.5");
}

namespace {

void FillRandom(KeyValues3& value, CUniformRandomStreamImpl& random, int depth) {
    // Characters from 1 to 126 leave out zero, which a text can't hold, and all bytes above ASCII.
    // The length may be 0.
    auto text = [&] {
        std::string result(random.RandomInt(0, 12), ' ');
        for (char& c : result) c = char(random.RandomInt(1, 126));
        return result;
    };
    // From depth 5 on the choice starts at 2, which leaves out tables and arrays, so the recursion
    // ends. The division by depth + 1 below also thins the tree: up to 200 members at the top, up
    // to 100 one level down.
    switch (random.RandomInt(depth < 5 ? 0 : 2, 11)) {
    case 0:
        value.SetToEmptyTable();
        for (int i = random.RandomInt(0, 200) / (depth + 1); i > 0; --i)
            FillRandom(*value.AddMember(text()), random, depth + 1);
        break;
    case 1:
        value.SetToEmptyArray();
        for (int i = random.RandomInt(0, 40) / (depth + 1); i > 0; --i)
            FillRandom(*value.ArrayAddToTail(), random, depth + 1);
        break;
    case 2: value.SetBool(random.RandomInt(0, 1)); break;
    // Shifting by up to 32 bits gives small and large numbers and can't overflow: the lowest,
    // -2^31 shifted by 32, is -2^63, which int64_t just holds.
    case 3: value.SetInt(int64_t(random.RandomInt(INT32_MIN, INT32_MAX)) << random.RandomInt(0, 32)); break;
    // The shift by 33 puts about half of the numbers above INT64_MAX, where an unsigned type is
    // needed.
    case 4: value.SetUInt(uint64_t(random.RandomInt(0, INT32_MAX)) << 33); break;
    case 5: value.SetFloat(std::ldexp(random.RandomFloat(-1, 1), random.RandomInt(-60, 60))); break;
    // Exponents up to 900 either way stay within the range of double, as those up to 60 above do
    // for float, so neither becomes infinite.
    case 6: value.SetDouble(std::ldexp(random.RandomFloat(-1, 1), random.RandomInt(-900, 900))); break;
    case 7: value.SetString(text()); break;
    case 8: value.SetString(text(), KV3SpecificType::Resource); break;
    // The literal has 40 characters, so the length never reaches past it.
    case 9: value.SetBinaryBlob("0123456789012345678901234567890123456789", random.RandomInt(0, 40)); break;
    case 10: value.SetFloatArray({{random.RandomFloat(0, 1), 2, 3}}); break;
    default: value.SetToNull();
    }
}

} // namespace

TEST(KV3Text, AnyTreeComesBackFromBothEncodings) {
    // The seed fixes the whole tree, so the one named in a failure message builds the same tree
    // again.
    for (int seed = 0; seed < 40; ++seed) {
        SCOPED_TRACE(seed);
        CUniformRandomStreamImpl random(seed);
        CKeyValues3Context context;
        KeyValues3* root = context.Root();
        FillRandom(*root, random, 0);
        for (const KV3ID_t& encoding : {g_KV3Encoding_Text, g_KV3Encoding_BinaryBC}) {
            std::string first, second;
            CUtlString error;
            KeyValues3 loaded;
            ASSERT_TRUE(SaveKV3(encoding, g_KV3Format_Generic, *root, &error, &first)) << error;
            ASSERT_TRUE(LoadKV3(&loaded, &error, first)) << error;
            ASSERT_TRUE(SaveKV3(encoding, g_KV3Format_Generic, loaded, &error, &second)) << error;
            // Both encodings must give the same bytes on the second save. The binary one is also
            // held to equality with the original tree, which the text form isn't asked for.
            EXPECT_EQ(first, second);
            if (encoding.name == "binary_bc") {
                EXPECT_TRUE(root->IsEqual(loaded));
            }
        }
    }
}

// Cut and changed files give a value or an error, whatever they hold.
TEST(KV3Text, DamagedFilesAreSafeToRead) {
    CUniformRandomStreamImpl random(1);
    CKeyValues3Context source;
    source.Root()->SetToEmptyTable();
    for (int i = 0; i < 20; ++i) FillRandom(*source.Root()->AddMember("m" + std::to_string(i)), random, 3);
    for (const KV3ID_t& encoding : {g_KV3Encoding_Text, g_KV3Encoding_BinaryBC}) {
        std::string file;
        CUtlString error;
        ASSERT_TRUE(SaveKV3(encoding, g_KV3Format_Generic, *source.Root(), &error, &file));
        for (int i = 0; i < 3000; ++i) {
            // Rounds with an even number cut the file at a random place, possibly within the
            // header; odd ones keep its full length. The loop below then changes up to i % 4
            // bytes, so every fourth round has a cut and no changed byte.
            std::string damaged = file.substr(0, i % 2 ? file.size() : random.RandomInt(0, int(file.size())));
            for (int k = 0; k < i % 4 && damaged.size() > kHeader.size(); ++k)
                damaged[random.RandomInt(int(kHeader.size()), int(damaged.size()) - 1)] =
                    char(random.RandomInt(-128, 127));
            CKeyValues3Context context;
            std::string saved;
            // Either outcome of the load is fine. But a tree that was accepted has to be whole
            // enough to be saved again in the same encoding.
            if (LoadKV3(&context, &error, damaged)) {
                EXPECT_TRUE(SaveKV3(encoding, g_KV3Format_Generic, *context.Root(), &error, &saved)) << error;
            }
        }
    }
}

// A packed array without numbers has no memory of its own, which freeing it would count on.
TEST(KV3Text, EmptyPackedArraysOfBinaryFilesAreRefused) {
    std::string file;
    ASSERT_TRUE(SaveKV3(g_KV3Encoding_BinaryBC, g_KV3Format_Generic, KeyValues3(), nullptr, &file));
    // Keeps the header line with its line break and drops the data, so that the bytes below take
    // its place. They are given as a list because a C string would end at the first zero.
    file.resize(file.find('\n') + 1);
    file.append({'\x48', '\x09', '\0', '\0', '\0', '\0', '\0'}); // floats
    KeyValues3 value;
    CUtlString error;
    EXPECT_FALSE(LoadKV3(&value, &error, file));
    EXPECT_EQ(error, "the binary data is damaged");
}

TEST(KV3Text, BlobsOfBinaryFilesCanBeTaken) {
    KeyValues3 value, loaded;
    value.SetBinaryBlob("abc", 3);
    CUtlBinaryBlock block;
    // A blob that was set by hand can't be taken, while one that came from a binary file can.
    // Taking it hands the bytes to the block and leaves the value null.
    EXPECT_FALSE(value.TakeBinaryBlob(&block));
    std::string file;
    CUtlString error;
    ASSERT_TRUE(SaveKV3(g_KV3Encoding_BinaryBC, g_KV3Format_Generic, value, &error, &file));
    CKeyValues3Context context;
    ASSERT_TRUE(LoadKV3(&context, &error, file)) << error;
    EXPECT_TRUE(context.Root()->TakeBinaryBlob(&block));
    EXPECT_EQ(block.Length(), 3);
    EXPECT_TRUE(context.Root()->IsNull());
}
