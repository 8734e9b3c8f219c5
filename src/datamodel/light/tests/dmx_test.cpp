/*
 * Checks UnserializeDMX and VisitDmxElements on small files that the tests put together
 * themselves. Each test owns a TestWorkspace with one file, replaces its content through Read and
 * looks at the records in a CDmxContext, often flattened to one line by Describe. Text files are a
 * header with a body behind it, while BinaryFile and SampleFile lay out the bytes of a given
 * binary version. Reading again into the same context replaces the earlier tree, so pointers into
 * that must not be kept.
 */
#include "datamodel/light/dmx.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

constexpr char kPath[] = "content/village/a.dmx";

bool Read(const TestWorkspace& workspace, std::string_view content, CDmxContext* context,
          DmxContents contents = DmxContents::All) {
    workspace.Write(kPath, content);
    return UnserializeDMX("a.dmx", "CONTENT", context, contents);
}

// "type name=text child{…} list[…]", with a '*' for an element that was shown before.
std::string Describe(const CDmxElement* element, std::vector<const CDmxElement*>& shown) {
    if (!element) return "null";
    if (std::ranges::find(shown, element) != shown.end()) return "*";
    // Noted before its attributes are described, so that an element reached again from below
    // itself gives '*' and the recursion ends. Attributes with neither texts nor elements leave
    // just their name.
    shown.push_back(element);
    std::string text(element->type);
    for (const CDmxAttribute& attribute : element->attributes) {
        text += ' ' + std::string(attribute.name);
        const char* separator = "=";
        for (const std::string_view value : attribute.GetStrings())
            text += separator + std::string(value), separator = ",";
        for (const CDmxElement* value : attribute.GetElements())
            text += separator + ('{' + Describe(value, shown) + '}'), separator = ",";
    }
    return text;
}
std::string Describe(const CDmxContext& context) {
    std::vector<const CDmxElement*> shown;
    return Describe(context.GetRoot(), shown);
}

constexpr char kHeader[] = "<!-- dmx encoding keyvalues2 4 format model 22 -->\n";
std::string TextFile(std::string_view elements) { return std::string(kHeader).append(elements); }

TEST(DmxText, KeepsEveryKindOfValue) {
    TestWorkspace workspace{{kPath, ""}};
    CDmxContext file;
    ASSERT_TRUE(Read(workspace,
                     TextFile(R"("Values" // comment
{
    "int" "Int" "-7" "float" "float" "0.5" "yes" "bool" "1" "text" "string" "a \"b\"\n"
    "bytes" "binary" "
        00fF" "time" "time" "1.5" "color" "color" "1 2 3 255" "position" "vector3" "1 2 3"
    "matrix" "matrix" "1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16" "big" "uint64" "0xffffffffffffffff" "small" "uint8" "200"
    "hex" "uint64_array" [ "10", "ff" ] "turn" "quaternion" "0 0 0 2"
    "points" "vector2_array" [ "1 2", "3 4" ] "none" "int_array" [ ] "words" "string_array" [ "a", "\\b" ]
})"),
                     &file));
    const CDmxElement& root = *file.GetRoot();
    // The second argument is there for its type alone, which picks the GetValues to call. The
    // attribute must exist and hold a value.
    const auto first = [&]<class T>(const char* name, T) { return root.FindAttribute(name)->GetValues<T>()[0]; };
    EXPECT_EQ(first("int", int32_t()), -7);
    EXPECT_EQ(first("float", float()), 0.5f);
    EXPECT_TRUE(first("yes", bool()));
    EXPECT_EQ(root.FindString("text"), "a \"b\"\n");
    // The digits in the file follow a line break and spaces and mix upper and lower case. The
    // length is given because the expected bytes begin with a zero.
    EXPECT_EQ(root.FindAttribute("bytes")->GetBinaries()[0], std::string_view("\0\xff", 2));
    // Times are kept as whole ticks, 10000 to the unit of the text: 1.5 becomes 15000.
    EXPECT_EQ(first("time", DmeTime_t()), (DmeTime_t{15000}));
    EXPECT_EQ(first("color", Color()), (Color{1, 2, 3, 255}));
    EXPECT_EQ(first("position", Vector()), Vector(1, 2, 3));
    // The sixteen numbers fill the matrix row by row, so [3][0] is number 3 * 4 + 0 + 1 = 13.
    EXPECT_EQ(first("matrix", KMatrix())[3][0], 13);
    EXPECT_EQ(first("big", uint64_t()), ~uint64_t());
    EXPECT_EQ(first("small", uint8_t()), 200);
    // Without a 0x in front, uint64 texts still count as hexadecimal: "10" is 16.
    EXPECT_TRUE(std::ranges::equal(root.FindAttribute("hex")->GetValues<uint64_t>(), std::vector<uint64_t>{16, 255}));
    EXPECT_EQ(first("turn", QuaternionStorage()).w, 1);
    EXPECT_EQ(root.FindAttribute("points")->GetValues<Vector2D>()[1], Vector2D(3, 4));
    EXPECT_TRUE(root.FindAttribute("none")->GetValues<int32_t>().empty());
    EXPECT_EQ(root.FindAttribute("words")->GetStrings()[1], "\\b");
    EXPECT_TRUE(root.FindAttribute("int")->GetValues<float>().empty()) << "another type";
    EXPECT_EQ(root.FindAttribute("Int"), nullptr) << "letter case counts";
}

TEST(DmxText, ReferencesLeadToElementsAnywhereInTheFile) {
    TestWorkspace workspace{{kPath, ""}};
    CDmxContext file;
    const std::string content = TextFile(R"(
"$prefix_element$" { "map" "string" "village" }
"Root"
{
    "id" "elementid" "00000000-0000-0000-0000-000000000001"
    "later" "element" "00000000-0000-0000-0000-000000000002"
    "inline" "Child" { "name" "string" "c" "back" "element" "00000000-0000-0000-0000-000000000001" }
    "list" "element_array"
    [
        "element" "00000000-0000-0000-0000-000000000002",
        "Item" { "name" "string" "i" },
        "element" "",
        "element" "00000000-0000-0000-0000-000000000009"
    ]
    "unset" "element" ""
}
"Later" { "id" "elementid" "00000000-0000-0000-0000-000000000002" "Name" "string" "l" })");
    ASSERT_TRUE(Read(workspace, content, &file));
    // Attributes come out by name and not in file order, so back stands before name. Later is
    // spelled out at its first mention and is a '*' in the list. Both the empty reference and the
    // id that no element has end as null.
    EXPECT_EQ(Describe(file),
              "Root inline={Child back={*} name=c} later={Later Name=l} "
              "list={*},{Item name=i},{null},{null} unset={null}");
    EXPECT_EQ(file.GetPrefixElement()->FindString("map"), "village");

    ASSERT_TRUE(Read(workspace, content, &file, DmxContents::Prefix));
    EXPECT_EQ(file.GetRoot(), nullptr);
    EXPECT_EQ(file.GetPrefixElement()->FindString("map"), "village");
}

class WarningText : public ILoggingListener {
public:
    WarningText() {
        // The listener is registered within a pushed logging state, so that the pop in the
        // destructor removes it and each case collects its own warnings.
        LoggingSystem_PushLoggingState();
        LoggingSystem_RegisterLoggingListener(this);
    }
    ~WarningText() { LoggingSystem_PopLoggingState(); }
    void Log(const LoggingContext_t&, const char* message) override { text += message; }
    std::string text;
};

TEST(DmxText, BrokenFilesAreRefusedWithTheirLine) {
    TestWorkspace workspace{{kPath, ""}};
    const struct {
        const char* text;
        const char* message;
    } cases[] = {
        {"\"A\" { \"b\" \"int\" \"x\" }", "a.dmx(2) : Error reading attribute \"b\"\n\n"},
        {"\"A\" { \"b\" \"binary\" \"00f\" }", "a.dmx(2) : Error reading attribute \"b\"\n\n"},
        {"\"A\" { \"b\" \"uint8\" \"256\" }", "a.dmx(2) : Error reading attribute \"b\"\n\n"},
        {"\"A\" { \"b\" \"uint8\" \"-1\" }", "a.dmx(2) : Error reading attribute \"b\"\n\n"},
        {"\"A\" { \"b\" \"time\" \"1e9\" }", "a.dmx(2) : Error reading attribute \"b\"\n\n"},
        {"\"A\"\n{\n// c\n\"b\" \"B\" { \"c\" }",
         "a.dmx(5) : Expecting attribute type for attribute c, didn't find it!\nA, \n"},
        {"\"A\" { \"b\" \"int\" \"1\" \"b\" \"int\" \"1\" }",
         "a.dmx(2) : Encountered duplicate attribute definition for attribute \"b\"!\n\n"},
        {"\"A\" { \"b\" \"int_array\" [ \"1\" \"2\" ] }", "a.dmx(2) : Expecting ',', didn't find it!\n\n"},
        {"\"A\" { \"b\" \"int", "a.dmx(2) : Unexpected EOF in quoted string\n\n"},
        {"\"A\" { \"b\" \"element_array\" [ \"B\" {", "a.dmx(2) : Expecting '}', didn't find it!\nA, \n"},
    };
    for (const auto& c : cases) {
        WarningText warnings;
        CDmxContext file;
        EXPECT_FALSE(Read(workspace, TextFile(c.text), &file)) << c.text;
        // Just the beginning is compared, since one fault may log twice: an unended text is
        // reported as such and then again as a missing value.
        EXPECT_EQ(warnings.text.substr(0, strlen(c.message)), c.message);
        EXPECT_EQ(file.GetRoot(), nullptr);
    }
}

TEST(DmxText, NestingHasNoLimit) {
    TestWorkspace workspace{{kPath, ""}};
    constexpr int kDepth = 100000;
    std::string text = kHeader;
    // Adding 4 to the literal skips its first four characters, the quoted c and the space, so the
    // outermost element has a type but no attribute name.
    for (int i = 0; i < kDepth; ++i) text += "\"c\" \"E\" { " + 4 * (i == 0);
    text += std::string(kDepth, '}');
    CDmxContext file;
    ASSERT_TRUE(Read(workspace, text, &file));
    int count = 0;
    // Each element also names the root, which closes a circle at every depth, and the innermost
    // one names null because it has no c. Neither may raise the count above kDepth.
    VisitDmxElements(file.GetRoot(), false, [&](const CDmxElement& element, bool state, const DmxNextFn& next) {
        ++count;
        next(element.FindElement("c"), state);
        next(file.GetRoot(), state);
    });
    EXPECT_EQ(count, kDepth);
}

// --- Binary ---

class BinaryFile {
public:
    explicit BinaryFile(int version) : m_nVersion(version) {
        bytes = "<!-- dmx encoding binary " + std::to_string(version) + " format model 22 -->\n";
        bytes += '\0';
    }
    BinaryFile& Int(int32_t value) { return Put(value); }
    BinaryFile& Byte(int value) { return Put(uint8_t(value)); }
    BinaryFile& Text(std::string_view text) { return bytes.append(text) += '\0', *this; }
    // An index takes two bytes before version 5 and four from there on.
    BinaryFile& Index(int index) { return m_nVersion < 5 ? Put(int16_t(index)) : Put(index); }
    BinaryFile& Id(char last) { return bytes.append(15, '\0') += last, *this; }
    template <class T> BinaryFile& Put(T value) {
        return bytes.append(reinterpret_cast<const char*>(&value), sizeof value), *this;
    }
    std::string bytes;

private:
    int m_nVersion;
};

// A root with a text, a number, an empty reference, and a list of itself, a child and nothing.
std::string SampleFile(int version) {
    const bool hasTable = version >= 2;
    const std::vector<const char*> texts = {"Root", "Child", "r", "c", "path", "x.tga", "size", "none", "list"};
    BinaryFile file(version);
    // The number of prefix elements, here none; PrefixElementComesFirst writes one.
    if (version >= 7) file.Int(0);
    if (version >= 4) file.Int(int(texts.size()));
    if (version == 2 || version == 3) file.Put(int16_t(texts.size()));
    if (hasTable)
        for (const char* text : texts) file.Text(text);
    // Writes a number into the table or the text itself. Types and attribute names use the table
    // from version 2, element names and text values from version 4.
    const auto text = [&](int index, bool inTable) { inTable ? file.Index(index) : file.Text(texts[size_t(index)]); };

    file.Int(2);
    for (int i = 0; i < 2; ++i) {
        text(i, hasTable);
        if (version == 6 || version == 7) file.Index(-1);
        text(i + 2, version >= 4);
        file.Id(char(i + 1));
    }
    file.Int(4);
    text(4, hasTable), file.Byte(5), text(5, version >= 4);
    text(6, hasTable), file.Byte(10), file.Put(1.f).Put(2.f).Put(3.f);
    text(7, hasTable), file.Byte(1).Int(-1);
    // References are positions in the element list: 0 is the root itself, 1 the child and -1 null.
    // The byte for an element array is 15 before version 9 and 33 in version 9.
    text(8, hasTable), file.Byte(version < 9 ? 15 : 33).Int(3).Int(0).Int(1).Int(-1);
    file.Int(0);
    return file.bytes;
}

TEST(DmxBinary, EveryVersionGivesTheSameTree) {
    TestWorkspace workspace{{kPath, ""}};
    for (int version = 0; version <= 9; ++version) {
        CDmxContext file;
        ASSERT_TRUE(Read(workspace, SampleFile(version), &file)) << version;
        EXPECT_EQ(Describe(file), "Root list={*},{Child name=c},{null} name=r none={null} path=x.tga size") << version;
        EXPECT_EQ(file.GetRoot()->FindAttribute("size")->GetValues<Vector>()[0], Vector(1, 2, 3));
        EXPECT_EQ(file.GetRoot()->id.m_Value[15], 1);
        // Reading for references drops size, which is a vector, and must skip exactly its bytes to
        // find the attributes behind it.
        ASSERT_TRUE(Read(workspace, SampleFile(version), &file, DmxContents::References));
        EXPECT_EQ(Describe(file), "Root list={*},{Child name=c},{null} name=r none={null} path=x.tga") << version;
    }
    CDmxContext file;
    EXPECT_FALSE(Read(workspace, SampleFile(10), &file));
}

TEST(DmxBinary, PrefixElementComesFirst) {
    TestWorkspace workspace{{kPath, ""}};
    BinaryFile binary(9);
    // One prefix element with one attribute, then an empty text table and no elements. The prefix
    // texts are written out in place although version 9 has a table.
    binary.Int(1).Int(1).Text("map").Byte(5).Text("village").Int(0).Int(0);
    for (const DmxContents contents : {DmxContents::Prefix, DmxContents::All}) {
        CDmxContext file;
        ASSERT_TRUE(Read(workspace, binary.bytes, &file, contents));
        EXPECT_EQ(file.GetPrefixElement()->FindString("map"), "village");
        EXPECT_EQ(file.GetRoot(), nullptr);
    }
}

TEST(DmxBinary, CutAndAlteredFilesDoNoHarm) {
    TestWorkspace workspace{{kPath, ""}};
    const std::string whole = SampleFile(9);
    const size_t start = whole.find('\0') + 1;
    CDmxContext file;
    // Every shorter length must be refused, in both ways of reading: values that are skipped need
    // their length checked as well.
    for (size_t size = start; size < whole.size(); ++size)
        for (const DmxContents contents : {DmxContents::All, DmxContents::References})
            EXPECT_FALSE(Read(workspace, whole.substr(0, size), &file, contents));
    // Puts the bytes of 0x7fffffff, lowest first, over each run of four in turn. Either result is
    // fine, since some places hold plain values; what counts is that an accepted tree can be
    // walked.
    for (size_t i = start; i + 4 <= whole.size(); ++i) {
        std::string altered = whole;
        altered.replace(i, 4, "\xff\xff\xff\x7f");
        if (Read(workspace, altered, &file)) Describe(file);
    }
    std::string altered = whole;
    altered.replace(whole.size() - 4, 4, "\xff\xff\xff\xff"); // so many attributes has the last element
    EXPECT_FALSE(Read(workspace, altered, &file));
}

TEST(Dmx, HeadersDecide) {
    TestWorkspace workspace{{kPath, ""}};
    // Read leaves flatText at Refuse, so keyvalues2_flat fails, while the DMXVersion form of
    // keyvalues2_flat_v1 is still read. A byte order mark ahead of the header is passed over.
    const std::pair<const char*, bool> cases[] = {
        {"<!-- dmx encoding keyvalues2_noids 4 format ktex 1 -->", true},
        {"\xef\xbb\xbf<!-- dmx encoding keyvalues2 4 format ktex 1 -->", true},
        {"<!-- dmx encoding keyvalues2_flat 4 format ktex 1 -->", false},
        {"<!-- DMXVersion keyvalues2_flat_v1 -->", true},
        {"<!-- DMXVersion sfm_v1 -->", false},
        {"", false},
    };
    for (const auto& [header, isRead] : cases) {
        CDmxContext file;
        EXPECT_EQ(Read(workspace, std::string(header) + "\"A\" { }", &file), isRead) << header;
    }
    CDmxContext file;
    EXPECT_FALSE(UnserializeDMX("missing.dmx", "CONTENT", &file));
}

} // namespace
