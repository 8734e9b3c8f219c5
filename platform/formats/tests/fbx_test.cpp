/*
 * Tests the reading and writing of both FBX forms through ReadFbxFile, WriteFbxFile and
 * ReadFbxNumbers. The input is a file from the disk, text that stands here, and binary records
 * that FileBuilder puts together, some with wrong counts or lengths. Values are compared as one
 * string from Describe or as lists of numbers, and written files byte for byte with what was read.
 * The last test damages files on purpose and asks above all that the reader comes to an end.
 */
#include "formats/fbx.h"

#include "morv0/files.h"

#include <cstring>
#include <gtest/gtest.h>
#include <zlib.h>

namespace {

// A skinned and animated box with two materials.
std::string ReadCrate() { return ReadWholeFile(FromNativePath("crate.fbx")).value_or(""); }

// Like the crate it has version 7400 and a material whose second value is `wood`, so tests can
// treat the two alike.
constexpr std::string_view TEXT_FILE = R"(; FBX 7.4.0 project file
; a comment
FBXHeaderExtension:  {
	FBXVersion: 7400
}
Objects:  {
	Geometry: 11, "Geometry::", "Mesh" {
		Vertices: *6 {
			a: 0,1.5,2,
3,4,5
		}
	}
	Material: 12, "Material::wood", "" { ; with a path
		Properties70:  {
			P: "kmatPath", "KString", "", "U", "materials/wood.kmat"
		}
	}
}
)";

// --- Binary records, for files that nobody would write ---

template <class T> std::string Bytes(T value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }
// A type letter, the length in four bytes, then the text without an end mark.
std::string Text(std::string_view text) { return 'S' + Bytes(uint32_t(text.size())) + std::string(text); }
std::string Number(int32_t number) { return 'I' + Bytes(number); }

// The count stands apart from the bytes, so that a test can give a wrong one.
struct Properties {
    std::string bytes;
    int count;
};

// The order of the calls makes the tree: what is opened before a record is closed becomes its
// child. Finish closes what is still open.
class FileBuilder {
public:
    // Fields have 8 bytes from version 7500 on and 4 before. The three bytes after the name need
    // their length, or the zero at their beginning would end them. The header has 20 + 3 + 4 = 27
    // bytes.
    explicit FileBuilder(int32_t version)
        : m_IsWide(version >= 7500), m_Bytes("Kaydara FBX Binary  " + std::string("\0\x1a\0", 3) + Bytes(version)) {}

    void Open(std::string_view name, const Properties& properties) {
        m_Open.push_back(m_Bytes.size());
        // Where the record ends isn't known yet, so the first field is 0 until Close fills it in.
        m_Bytes += Field(0) + Field(properties.count) + Field(properties.bytes.size());
        m_Bytes += char(name.size()) + std::string(name) + properties.bytes;
    }
    void Close() {
        std::string end = Field(m_Bytes.size());
        // The new field is as long as the old one, so nothing behind it moves and the offsets
        // written earlier stay right.
        m_Bytes.replace(m_Open.back(), end.size(), end);
        m_Open.pop_back();
    }
    // The end mark is a record of zeros: three fields and the length of a name, which makes 3 * 8
    // + 1 or 3 * 4 + 1 bytes.
    void EndList() { m_Bytes.append(m_IsWide ? 25 : 13, '\0'); }
    // The result refers to the builder's own bytes, so the builder has to live as long as it is
    // used.
    std::string& Finish() {
        while (!m_Open.empty()) Close();
        EndList();
        return m_Bytes;
    }

private:
    std::string Field(uint64_t value) const { return m_IsWide ? Bytes(value) : Bytes(uint32_t(value)); }

    bool m_IsWide;
    std::string m_Bytes;
    std::vector<size_t> m_Open;
};

// The values of a node as "7, Skin, ''".
std::string Describe(const CFbxParseNode& node) {
    std::string out;
    for (const FbxParseValue_t& value : node.values) {
        if (!out.empty()) out += ", ";
        out += value.isString ? '\'' + value.text + '\'' : std::to_string(value.number);
    }
    return out;
}

// Every record with all its bytes but those that say where it ends.
void Flatten(const CFbxParseNode& node, std::vector<std::string>& out) {
    std::string record(node.name);
    for (const FbxParseValue_t& value : node.values) {
        record += std::string(value.before) + value.text + std::string(value.after);
    }
    out.push_back(record + std::string(node.rest));
    for (const CFbxParseNode& child : node.children) Flatten(child, out);
}

// Goes depth first, beginning with the node itself, and gives the first match. The pointer leads
// into the tree, so a test can change the record in place.
CFbxParseNode* Find(CFbxParseNode& node, std::string_view name) {
    if (node.name == name) return &node;
    for (CFbxParseNode& child : node.children) {
        if (CFbxParseNode* found = Find(child, name)) return found;
    }
    return nullptr;
}

} // namespace

TEST(Fbx, AFileThatIsReadAndWrittenStaysTheSame) {
    std::string windowsText(TEXT_FILE);
    // The step of 2 passes the new `\r` and its `\n`. With a step of 1 the same `\n` would be
    // found again without end.
    for (size_t i = 0; (i = windowsText.find('\n', i)) != windowsText.npos; i += 2) windowsText.insert(i, 1, '\r');

    // 64-bit records, one list without its end mark.
    FileBuilder wide(7500);
    wide.Open("Objects", {"", 0});
    // In binary files the name comes before its class, with the bytes 0 and 1 between them. The
    // length of 14 is given because the text contains a zero.
    wide.Open("Material", {Number(12) + Text(std::string_view("wood\0\1Material", 14)), 2});
    wide.Close();

    const std::string& wideFile = wide.Finish();
    for (const std::string& bytes : {ReadCrate(), std::string(TEXT_FILE), windowsText, wideFile}) {
        std::string error;
        std::optional<FbxFile> file = ReadFbxFile(bytes, &error);
        ASSERT_TRUE(file) << error;
        // The class isn't part of the text in either form, though it stands before the name in one
        // and after it in the other.
        EXPECT_EQ(Find(file->root, "Material")->values[1].text, "wood");
        EXPECT_EQ(file->version, bytes == wideFile ? 7500 : 7400);
        EXPECT_TRUE(WriteFbxFile(*file) == bytes);
    }
}

TEST(Fbx, ARenamedObjectChangesNoOtherRecord) {
    for (const std::string& bytes : {ReadCrate(), std::string(TEXT_FILE)}) {
        FbxFile file = *ReadFbxFile(bytes);
        std::vector<std::string> expected, result;
        CFbxParseNode* material = Find(file.root, "Material");
        // Changed before Flatten is called, so `expected` already has the new name.
        material->values[1].text = "materials/village/oak";
        Flatten(file.root, expected);

        std::string written = WriteFbxFile(file);
        std::optional<FbxFile> again = ReadFbxFile(written);
        ASSERT_TRUE(again);
        Flatten(again->root, result);
        EXPECT_EQ(result, expected);
        // The new name has 21 bytes in place of 4. The 17 more would shift the remainder by 1, so
        // the writer has to make up for it. Text has no such rule, and there the size is compared
        // with itself.
        EXPECT_EQ(written.size() % 16, file.isBinary ? bytes.size() % 16 : written.size() % 16); // the footer's place

        Find(again->root, "Material")->values[1].text = "wood";
        EXPECT_TRUE(WriteFbxFile(*again) == bytes);
    }
}

TEST(Fbx, LinesOfTextGiveTheirValues) {
    struct Case {
        const char* line;
        const char* values;
    };
    // 1.5 gives no value, T can't be read as a number and gives 0, and what stands right before an
    // opening brace is left out, like `*24` and -5. Where values go on in further lines, those of
    // the first line count, here 1 and 2.
    const Case cases[] = {
        {R"(Material: 123, "Material::Skin", "")", "123, 'Skin', ''"},
        {"a: 1.5,2, 3", "2, 3"},
        {"Vertices: *24 {", ""},
        {"Shading: T", "0"},
        {R"(P: "a, b: {", -5 {)", "'a, b: {'"},
        {"a: 1,2,\n3,4\n,5", "1, 2"},
        {"a:", ""},
        {"Content: , \n\"iVBO}w0K\",\n\"====\"", ""},
        {"Model: 3, \"Model::hip\" { Version: 232 }", "3, 'hip'"},
        {"Vertices: *6 { a: 0,1.5,2,\n3,4,5 } ; all", ""},
        {"Layer: 0 { Element: { Type: \"UV\" } }", ""},
        {"Layer: 0 {\nElement: { Type: 1 } Other: {\n}\n} ; all: 1", ""},
    };
    for (const Case& c : cases) {
        // The record behind the line shows that the reader found where the line's own record ends.
        std::string text = std::string("; FBX 7.4.0 project file\n") + c.line + "\nNext: 7";
        std::optional<FbxFile> file = ReadFbxFile(text);
        ASSERT_TRUE(file) << c.line;
        EXPECT_EQ(Describe(file->root.children[0]), c.values) << c.line;
        EXPECT_EQ(Describe(*Find(file->root, "Next")), "7") << c.line;
        // A brace that stays open makes Next a child of the record, so the root has one child
        // instead of two.
        bool isOpen = std::string_view(c.line).ends_with('{');
        EXPECT_EQ(file->root.children.size(), isOpen ? 1u : 2u) << c.line;
        EXPECT_EQ(WriteFbxFile(*file), text);
    }
    // Both are refused: a first line in capitals, and a line that is no record because it has no
    // colon.
    EXPECT_FALSE(ReadFbxFile("; FBX 7.4.0 PROJECT FILE\n"));
    EXPECT_FALSE(ReadFbxFile("; FBX 7.4.0 project file\nno colon\n"));
}

TEST(Fbx, BinaryPropertiesGiveTheirValues) {
    struct Case {
        Properties properties;
        const char* values; // null when the record is refused
    };
    std::string longText(2048, 'a'), manyNumbers;
    for (int i = 0; i < 10001; ++i) manyNumbers += 'C', manyNumbers += '\1';
    // `D`, `C`, `R`, arrays and a text of 2048 bytes are passed without giving a value. Arrays
    // aren't unpacked for this: `zip` is no compressed data, yet its record is read. The last four
    // are refused: 10001 properties, fewer than the count says, a byte too many, and a text of
    // 4294967295 bytes.
    const Case cases[] = {
        {{Number(-7) + 'Y' + Bytes(int16_t(3)) + 'L' + Bytes(int64_t(1) << 40), 3}, "-7, 3, 1099511627776"},
        {{'D' + Bytes(1.5) + 'C' + '\1' + Text("b") + 'R' + Bytes(uint32_t(2)) + "xx", 4}, "'b'"},
        {{Text(longText) + Number(1), 2}, "1"},
        {{'i' + Bytes(uint32_t(2)) + Bytes(uint32_t(0)) + Bytes(uint32_t(8)) + "12345678" + Number(1), 2}, "1"},
        {{'d' + Bytes(uint32_t(9)) + Bytes(uint32_t(1)) + Bytes(uint32_t(3)) + "zip" + Number(1), 2}, "1"},
        {{manyNumbers, 10001}, nullptr},
        {{Number(1), 2}, nullptr},
        {{Number(1) + 'x', 1}, nullptr},
        {{'S' + Bytes(uint32_t(-1)), 1}, nullptr},
    };
    for (const Case& c : cases) {
        FileBuilder builder(7400);
        builder.Open("Node", c.properties);
        std::string& bytes = builder.Finish();
        std::optional<FbxFile> file = ReadFbxFile(bytes);
        // `c` refers to an element of `cases`, so the difference is its index, which names the
        // case when a check fails.
        size_t number = &c - cases;
        ASSERT_EQ(file.has_value(), c.values != nullptr) << number;
        if (!file) continue;
        EXPECT_EQ(Describe(file->root.children[0]), c.values) << number;
    }
}

TEST(Fbx, RecordsGiveAllTheirNumbers) {
    using Numbers = std::vector<double>;
    constexpr std::string_view bytes = R"(; FBX 7.4.0 project file
P: "Lcl, 5", "", "A",-1.5e1, 2,nan
KeyTime: *4 {
	a: 0,46186158000,
	+3
,.25
}
Weights: *2 { a: 7,8 }
KeyTime: *0 {}
KeyTime: *0 {
} Next: 9
)";
    std::optional<FbxFile> text = ReadFbxFile(bytes);
    ASSERT_TRUE(text);
    ASSERT_EQ(text->root.children.size(), 6u);
    // The 5 inside quotes and the `*4` are no numbers, -1.5e1 is -15, and `nan` keeps its place as
    // 0. The 9 belongs to a record that begins in the line of a closing brace.
    const Numbers expected[] = {{-15, 2, 0}, {0, 46186158000, 3, .25}, {7, 8}, {}, {}, {9}};
    for (size_t i = 0; i < std::size(expected); ++i)
        EXPECT_EQ(ReadFbxNumbers(*text, text->root.children[i]), expected[i]);

    // Makes what follows the type letter of a compressed array: the count, a 1, the size and the
    // bytes. compressBound gives room for the worst case; compress then sets `size` to what it has
    // used, and the rest is cut off.
    const auto pack = [](uint32_t count, const std::string& numbers) {
        std::string packed(compressBound(numbers.size()), '\0');
        uLongf size = packed.size();
        compress(reinterpret_cast<Bytef*>(packed.data()),
                 &size,
                 reinterpret_cast<const Bytef*>(numbers.data()),
                 numbers.size());
        return Bytes(count) + Bytes(uint32_t(1)) + Bytes(uint32_t(size)) + packed.substr(0, size);
    };
    // Unlike above, decimals and `C` count here and arrays are unpacked. A single number behind an
    // array joins its numbers: -1, 1099511627776 and then 1.
    const struct {
        Properties properties;
        Numbers numbers;
    } cases[] = {
        {{Text("Lcl") + 'D' + Bytes(1.5) + 'F' + Bytes(-2.f) + Number(3) + 'Y' + Bytes(int16_t(4)) + 'C' + '\1', 6},
         {1.5, -2, 3, 4, 1}},
        {{'i' + Bytes(uint32_t(2)) + Bytes(uint32_t(0)) + Bytes(uint32_t(8)) + Bytes(5) + Bytes(6), 1}, {5, 6}},
        {{'l' + pack(2, Bytes(int64_t(-1)) + Bytes(int64_t(1) << 40)) + Number(1), 2}, {-1, 1099511627776, 1}},
        {{'d' + pack(3, Bytes(1.5)), 1}, {}}, // has fewer than it says
    };
    for (const auto& c : cases) {
        FileBuilder builder(7400);
        builder.Open("Node", c.properties);
        std::string& binaryBytes = builder.Finish();
        std::optional<FbxFile> binary = ReadFbxFile(binaryBytes);
        ASSERT_TRUE(binary);
        EXPECT_EQ(ReadFbxNumbers(*binary, binary->root.children[0]), c.numbers) << &c - cases;
    }
}

TEST(Fbx, DamagedFilesEndInAnError) {
    // Nested without end.
    std::string text = "; FBX 7.4.0 project file\n";
    // Far more than MAX_FBX_DEPTH. The text reader gives up at the 65th record instead of building
    // a tree that would be too deep for recursion.
    for (int i = 0; i < 100000; ++i) text += "a: {\n";
    EXPECT_FALSE(ReadFbxFile(text));
    FileBuilder builder(7400);
    for (int i = 0; i < 100000; ++i) builder.Open("a", {"", 0});
    EXPECT_FALSE(ReadFbxFile(builder.Finish()));
    // An array of more numbers than fit into its bytes.
    FileBuilder array(7400);
    // 4000000000 numbers of 8 bytes are 32 GB, far more than 16 compressed bytes can unpack to, so
    // the count alone is reason to refuse the file.
    const std::string header = Bytes(uint32_t(4000000000)) + Bytes(uint32_t(1)) + Bytes(uint32_t(16));
    array.Open("a", {'d' + header + std::string(16, '\1'), 1});
    EXPECT_FALSE(ReadFbxFile(array.Finish()));

    // Each byte in turn is wrong, or the last. Whatever comes of it, the reader stays within the file.
    std::string whole = ReadCrate().substr(0, 6000);
    EXPECT_FALSE(ReadFbxFile(whole));
    // Begins behind the 27 bytes of the header, so that the file is still taken for a binary one,
    // and goes on in steps of 3.
    for (size_t i = 27; i < whole.size(); i += 3) {
        std::string broken = whole;
        broken[i] = '\xff';
        // The results aren't looked at. What can go wrong in these two calls is a crash, a loop
        // without end, or a read outside the bytes that a sanitizer reports.
        ReadFbxFile(broken);
        ReadFbxFile(std::string_view(whole).substr(0, i));
    }
}
