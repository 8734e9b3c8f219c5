/*
 * Tests how documents are written, read, saved to files and converted from older formats. Most
 * tests build a small graph of "Thing" elements, write it to a string, read that back as another
 * file and compare the two. The data model is shared, so a test closes the files it has read
 * before it reads another under the same name. Many cases are about ids: a document can be read
 * while the elements it was written from are still there, and the policy for conflicts then
 * decides who keeps an id.
 */
#include "common/tests/logcapture.h"
#include "datamodel/derivedids.h"
#include "datamodel/graph.h"
#include "datamodel/savedids.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/processutils.h"
#include "morv0/files.h"
#include "standin/testworkspace.h"
#include "testelements.h"

#include <csignal>
#include <random>
#include <set>
#include <sys/resource.h>

namespace {

// Raised by the update step, so that a test can tell how often it ran.
int s_nUpdates = 0;
// A single step leads from version 1 to version 2, which makes 2 the current version of the format
// "newer". The comma expression counts, marks the root and reports success.
constexpr DmUpdateStep_t kSteps[] = {[](CDmElement* root) { return ++s_nUpdates, root->SetValue("updated", 1), true; }};
constexpr DmFormat_t kFormats[] = {{"test", "Test documents", "dmx", "binary", {}},
                                   {"newer", "Documents with two versions", "dmx", "keyvalues2", kSteps}};

// "Thing" has no class, so that its attributes are those of the document.
class DocumentTest : public DataModelTest {
protected:
    DocumentTest() {
        g_pDataModel->Init();
        // The formats stay registered from one test to the next, so they are added only once.
        if (!g_pDataModel->FindFormat("test")) g_pDataModel->AddFormats(kFormats);
        // Off, so that what the tests create and read isn't recorded; the destructor turns it on
        // again for tests that need it.
        g_pDataModel->SetUndoEnabled(false);
    }
    ~DocumentTest() override { g_pDataModel->SetUndoEnabled(true); }

    CDmElement* MakeThing(const char* name) {
        return g_pDataModel->GetElement(g_pDataModel->CreateElement("Thing", name, m_File));
    }
    static std::string Write(const CDmElement* root, const char* encoding) {
        // Comparing six characters covers "binary_seqids" too. In a text buffer lines end with a
        // bare line feed, which makes the results easy to compare.
        CUtlBuffer buffer(strncmp(encoding, "binary", 6) == 0 ? 0 : CUtlBuffer::TEXT_BUFFER);
        EXPECT_TRUE(g_pDataModel->Serialize(buffer, encoding, "test", root->GetHandle()));
        return std::string(buffer.View());
    }
    // Gives the root, or null when the document is refused. By default all elements get new ids,
    // so that a document can be read beside the elements it was written from.
    static CDmElement* Read(std::string_view document, const char* file = "z:/read.dmx",
                            DmIdConflictPolicy_t conflict = DmIdConflictPolicy_t::AllNewIds) {
        CUtlBuffer buffer = CUtlBuffer::Reading(document);
        DmElementHandle_t root;
        // Encoding and format are left empty, so that the document's first line decides.
        g_pDataModel->Unserialize(buffer, "", "", file, conflict, &root);
        return g_pDataModel->GetElement(root);
    }
    // Elements that were read from the file go with it, so what Read returned must not be used
    // after this.
    static void Close(const char* file = "z:/read.dmx") { g_pDataModel->RemoveFileId(g_pDataModel->FindFileId(file)); }
};

// Every type of value, empty and long arrays, circles, empty references and references to other files.
void FillRandomly(const std::vector<CDmElement*>& elements, const std::vector<DmElementHandle_t>& references) {
    // A fixed seed gives the same document in each run, so that a failure can be repeated. The
    // plain remainder is used because the library's distributions may give other numbers
    // elsewhere.
    std::mt19937 random(5);
    const auto number = [&](int end) { return int(random() % end); };
    for (CDmElement* element : elements)
        for (int i = 0; i < 6; ++i) {
            // One of the 16 types of single values; the matching array type is derived from it
            // below.
            auto type = DmAttributeType_t(1 + number(16));
            const bool isArray = number(3) == 0;
            CDmAttribute* attribute =
                element->CreateAttribute("value" + std::to_string(i), isArray ? ArrayTypeOf(type) : type);
            for (int values = isArray ? number(4) : 1; values > 0; --values) {
                std::string text;
                // Gives one whole number and fifteen with a fraction, such as "12 7.5 90.5". That
                // is enough for a matrix, and shorter types read only as many as they need. All
                // are below 200, so the first also fits into a byte.
                for (int j = 0; j < 16; ++j) text += std::to_string(number(200)) + (j == 0 ? " " : ".5 ");
                // These types can't read the numbers: bytes need pairs of hexadecimal digits, and
                // a colour needs whole numbers throughout.
                if (type == DmAttributeType_t::Binary) text = "0123AB";
                if (type == DmAttributeType_t::Color) text = "1 2 3 " + std::to_string(number(200));
                // The quotes, the line break and the backslash are what a text encoding has to
                // escape.
                if (type == DmAttributeType_t::String) text = "a \"quoted\"\n\\ text " + text;
                CUtlBuffer buffer = CUtlBuffer::Reading(text, CUtlBuffer::TEXT_BUFFER);
                const DmElementHandle_t target = references[number(int(references.size()))];
                // References are set directly, from the given list. AddToTail returns an index, so
                // its branch is cast to void to fit the other one.
                if (type == DmAttributeType_t::Element)
                    isArray ? void(CDmArrayRef<DmElementHandle_t>(attribute).AddToTail(target))
                            : attribute->SetValue(target);
                else
                    EXPECT_TRUE(isArray ? attribute->UnserializeElement(buffer) : attribute->Unserialize(buffer));
            }
        }
}

} // namespace

TEST_F(DocumentTest, AllEncodingsHoldTheSameDocument) {
    std::vector<CDmElement*> elements;
    // One in three has no name, so that empty names are covered as well.
    for (int i = 0; i < 40; ++i) elements.push_back(MakeThing(i % 3 ? "thing" : ""));
    // Index 0 is the empty reference, 1 to 40 are the elements, and the last will be the one in
    // the other file.
    std::vector<DmElementHandle_t> references{{}};
    for (const CDmElement* element : elements) references.push_back(element->GetHandle());
    const DmFileId_t other = g_pDataModel->FindOrCreateFileId("z:/other.dmx");
    references.push_back(g_pDataModel->CreateElement("Elsewhere", "", other));
    FillRandomly(elements, references);
    // Only what the root can reach is written, so it refers to all 40; the span leaves out the
    // empty reference and the other file's element.
    CDmArrayRef<DmElementHandle_t>(elements[0], "all", true).CopyArray(std::span(references).subspan(1, 40));
    // Types and attribute names need escaping just as values do.
    elements[0]->SetValue("a \"quoted\" \\name", g_pDataModel->CreateElement("a \"quoted\" type", "", m_File));
    elements[0]->SetValue("elsewhere", references.back());
    elements[0]->SetValue("not kept", 1);
    elements[0]->GetAttribute("not kept")->AddFlag(DMATTRIBUTE_NOT_SAVED);

    const CDmElement* root = Read(Write(elements[0], "binary"));
    ASSERT_TRUE(root);
    EXPECT_FALSE(root->HasAttribute("not kept"));
    // The description of the source must list the same attributes as the one of the copy, which
    // doesn't have this one.
    elements[0]->RemoveAttribute("not kept");
    const std::string document = DescribeDocument(elements[0]);
    EXPECT_EQ(DescribeDocument(root), document);
    // Each round writes what the round before has read, so a loss in one encoding would also show
    // in those after it.
    for (const char* encoding : {"keyvalues2", "keyvalues2_flat", "keyvalues2_noids", "binary_seqids", "binary"}) {
        // Written before closing, as that takes the root away.
        const std::string written = Write(root, encoding);
        Close();
        root = Read(written);
        ASSERT_TRUE(root) << encoding;
        EXPECT_EQ(DescribeDocument(root), document) << encoding;
    }
    EXPECT_EQ(Write(root, "binary_seqids"), Write(elements[0], "binary_seqids")) << "whatever the ids are";
    Close();
    Close("z:/other.dmx");
}

TEST_F(DocumentTest, TextIsLaidOutForPeople) {
    CDmElement *a = MakeThing("a"), *b = MakeThing(""), *prefix = MakeThing("");
    a->SetValue("text", "say \"hi\"");
    a->SetValue("size", 2.5f);
    CDmArrayRef<int32_t>(a, "numbers", true).CopyArray(std::vector{1, 2});
    CDmArrayRef<DmElementHandle_t>(a, "children", true).CopyArray(std::vector{b->GetHandle(), DmElementHandle_t()});
    b->SetValue("turn", KMatrix());
    prefix->SetValue("about", "all");
    // This element goes to the front of the document, under a type name of its own, and is not
    // written as an attribute of the root.
    a->SetValue("$prefix_attribute$", prefix->GetHandle());
    // An element that is referred to once stands in place of the reference, and an empty reference
    // is "element" with no id. The nameless ones get no "name" line. The space after a type whose
    // value starts on the next line is part of the layout.
    const std::string expected = R"(<!-- dmx encoding keyvalues2_noids 4 format test 1 -->
"$prefix_element$"
{
	"about" "string" "all"
}
"Thing"
{
	"name" "string" "a"
	"text" "string" "say \"hi\""
	"size" "float" "2.5"
	"numbers" "int_array" 
	[
		"1",
		"2"
	]
	"children" "element_array" 
	[
		"Thing"
		{
			"turn" "matrix" 
			"
				1 0 0 0
				0 1 0 0
				0 0 1 0
				0 0 0 1
			"
		},
		"element" ""
	]
}

)";
    std::string written = Write(a, "keyvalues2_noids");
    EXPECT_EQ(written, expected);
    CUtlBuffer file; // where each line ends with a carriage return, too
    EXPECT_TRUE(g_pDataModel->Serialize(file, "keyvalues2_noids", "test", a->GetHandle()));
    std::string inFile;
    // Builds the expected file by putting a carriage return before each line feed.
    for (const char c : expected) inFile += c == '\n' ? std::string("\r\n") : std::string(1, c);
    EXPECT_EQ(file.View(), inFile);
    CDmElement* read = Read(written);
    ASSERT_TRUE(read);
    // Reading puts the element from the front back under the attribute it came from.
    EXPECT_STREQ(read->GetValueElement("$prefix_attribute$")->GetValue<CUtlSymbolLarge>("about").String(), "all");
    EXPECT_EQ(Write(read, "keyvalues2_noids"), expected);
    Close();

    CUtlBuffer buffer = CUtlBuffer::Reading(written);
    DmElementHandle_t root;
    EXPECT_TRUE(g_pDataModel->Unserialize(
        buffer, "", "", "z:/read.dmx", DmIdConflictPolicy_t::NewId, &root, DMREAD_PREFIX_ONLY | DMREAD_NO_UPDATE));
    EXPECT_STREQ(g_pDataModel->GetElementType(root).String(), "$prefix_element$");
    // With only the prefix wanted, the rest of the document makes no elements, and the prefix
    // takes the place of the root.
    EXPECT_EQ(g_pDataModel->GetFileElementCount(g_pDataModel->FindFileId("z:/read.dmx")), 1);
    Close();

    // One that others refer to stands among them as well.
    a->SetValue("also", prefix->GetHandle());
    for (const char* encoding : {"binary", "keyvalues2"}) {
        read = Read(Write(a, encoding));
        ASSERT_TRUE(read && read->GetValueElement("also"));
        EXPECT_STREQ(read->GetValueElement("also")->GetValue<CUtlSymbolLarge>("about").String(), "all");
        Close();
    }
    // The prefix can hold plain values only, so a single reference in it has the whole document
    // refused.
    prefix->SetValue("other", a->GetHandle());
    EXPECT_FALSE(g_pDataModel->Serialize(buffer, "binary", "test", a->GetHandle())) << "it can't hold references";
}

TEST_F(DocumentTest, OldBinaryDocumentsCanBeRead) {
    // "Thing" "a" with an int, a string and a float array, as each version wrote it.
    for (const int version : {0, 2, 4, 5, 6, 7, 8, 9}) {
        SCOPED_TRACE(version);
        CUtlBuffer file;
        file.Printf("<!-- dmx encoding binary %d format test 1 -->\n", version);
        // The first line is closed by a zero byte, after which the binary data begins.
        file.PutChar('\0');
        // The texts in the order of the table that later versions have; the functions below take
        // an index into it. The last one stands for no linked type.
        const char* texts[] = {"Thing", "a", "number", "text", "hello", "floats", ""};
        // Counts and indices take two or four bytes, depending on the version.
        const auto number = [&](int bytes, int value) {
            bytes == 2 ? file.PutShort(int16_t(value)) : file.PutInt(value);
        };
        // Versions 0 and 1 have the text itself in place. From 2 on there is an index into the
        // table, with two bytes before version 5 and four since.
        const auto name = [&](int text) { // the type of an element or the name of an attribute
            if (version < 2)
                file.PutString(texts[text]);
            else
                number(version < 5 ? 2 : 4, text);
        };
        // Texts of values moved into the table later than names did: up to version 3 they stand in
        // place.
        const auto value = [&](int text) {
            if (version < 4)
                file.PutString(texts[text]);
            else
                number(version < 5 ? 2 : 4, text);
        };
        if (version >= 7) file.PutInt(0); // no prefix
        if (version >= 2) {
            // The table's length grew to four bytes with version 4, one version before the indices
            // did.
            number(version < 4 ? 2 : 4, std::size(texts));
            for (const char* text : texts) file.PutString(text);
        }
        // The document has a single element.
        file.PutInt(1);
        name(0);
        if (version == 6 || version == 7) name(6); // no linked type
        value(1);
        file.Put(CreateUniqueId().m_Value.data(), 16);
        // Documents up to version 2 carry one attribute more, of the type numbered 7, which is
        // written below.
        file.PutInt(version <= 2 ? 4 : 3);
        name(2), file.PutUnsignedChar(2), file.PutInt(7);
        name(3), file.PutUnsignedChar(5), value(4);
        if (version <= 2) name(4), file.PutUnsignedChar(7), file.Put(CreateUniqueId().m_Value.data(), 16);
        // The number for an array of floats changed with version 9, from 17 to 35.
        name(5), file.PutUnsignedChar(version < 9 ? 17 : 35), file.PutInt(1), file.PutFloat(0.5f);

        const CDmElement* root = Read(file.View());
        ASSERT_TRUE(root);
        // The result is the same for every version, so the extra attribute of the early ones must
        // have been dropped.
        EXPECT_EQ(DescribeDocument(root), "\n#0 Thing:  floats=\n0.5\n  name=a  number=7  text=hello");
        Close();
    }
}

TEST_F(DocumentTest, DamagedDocumentsAreRefusedAsAWhole) {
    std::vector<CDmElement*> elements;
    for (int i = 0; i < 5; ++i) elements.push_back(MakeThing("thing"));
    std::vector<DmElementHandle_t> references;
    for (const CDmElement* element : elements) references.push_back(element->GetHandle());
    FillRandomly(elements, references);
    CDmArrayRef<DmElementHandle_t>(elements[0], "all", true).CopyArray(references);
    // Counted before anything is read, to show afterwards that refused documents left no elements
    // behind.
    const int count = g_pDataModel->GetElementCount();

    const std::string binary = Write(elements[0], "binary"), text = Write(elements[0], "keyvalues2");
    // Cut after any number of bytes the document must be refused. An assertion stops at the first
    // failure instead of reporting thousands.
    for (size_t length = 0; length < binary.size(); ++length)
        ASSERT_FALSE(Read(std::string_view(binary).substr(0, length))) << length;
    for (const char* type : {"int", "Float_Array", "elementid"}) { // which texts would take for a value's
        const DmElementHandle_t element = g_pDataModel->CreateElement(type, "", m_File);
        EXPECT_FALSE(Read(Write(g_pDataModel->GetElement(element), "binary"))) << type;
        g_pDataModel->DestroyElement(element);
    }
    EXPECT_EQ(g_pDataModel->GetElementCount(), count) << "nothing of them stays";
    EXPECT_FALSE(g_pDataModel->FindFileId("z:/read.dmx"));

    std::mt19937 random(3);
    // Only that reading comes to an end matters here: a flipped bit may leave a document that can
    // still be read.
    for (int i = 0; i < 3000; ++i) { // any answer will do
        // Odd rounds take the binary document, even ones the text with up to 99 characters cut
        // from its end.
        std::string damaged = i % 2 ? binary : text.substr(0, text.size() - random() % 100);
        // Flips one bit. The first line is shorter than 60 bytes in both encodings, so it stays
        // whole and the damage reaches the reader of the contents.
        damaged[60 + random() % (damaged.size() - 60)] ^= char(1 << random() % 8);
        Read(damaged);
        Close();
    }
    g_pDataModel->SetFileRoot(m_File, {});
}

TEST_F(DocumentTest, WhatHasNoIdNeverTakesThatOfAnother) {
    const DmElementId_t source = CreateUniqueId();
    const auto read = [&](const std::string& childId) {
        // While this object lives, ids for elements without one are derived from the source, so
        // the same text gets the same ids each time.
        const CDmDerivedIds ids(source);
        // The root and "a" have no ids. "b" refers to an element that stands later in the text and
        // has the given id.
        const std::string text = "<!-- dmx encoding keyvalues2_noids 4 format test 1 -->\n\"Thing\" { \"a\" \"Thing\" "
                                 "{ } \"b\" \"element\" \"" +
                                 childId + "\" }\n\"Thing\" { \"id\" \"elementid\" \"" + childId +
                                 "\" \"name\" \"string\" \"b\" }";
        return Read(text, "z:/read.dmx", DmIdConflictPolicy_t::NewId);
    };
    const CDmElement* root = read(UniqueIdToString(CreateUniqueId()));
    ASSERT_TRUE(root);
    // The first reading only serves to learn which id "a" is given.
    const DmElementId_t rootId = root->GetId(), madeUp = root->GetValueElement("a")->GetId();
    Close();
    // Now the text itself gives that id to "b", but only after "a" has been read. "b" must keep
    // it, and "a" has to get another one.
    root = read(UniqueIdToString(madeUp));
    ASSERT_TRUE(root);
    EXPECT_EQ(root->GetId(), rootId) << "the same each time";
    ASSERT_TRUE(root->GetValueElement("b"));
    EXPECT_STREQ(root->GetValueElement("b")->GetName(), "b");
    EXPECT_EQ(root->GetValueElement("b")->GetId(), madeUp);
    Close();
}

// As when a colleague's version of a map arrives that had no ids when it was opened.
TEST_F(DocumentTest, ATextThatIsReadAgainWhileItIsOpenKeepsItsIds) {
    const DmElementId_t source = CreateUniqueId();
    const auto read = [&](const std::string& root, const char* file) {
        // The same source for all three files makes them derive the same ids, which is what could
        // bring new elements into conflict with old ones.
        const CDmDerivedIds ids(source);
        return Read("<!-- dmx encoding keyvalues2_noids 4 format test 1 -->\n\"Thing\" { " + root + " }",
                    file,
                    DmIdConflictPolicy_t::NewId);
    };
    // Stays open during the rest of the test, so the later files can't have its ids as their
    // elements' own.
    const CDmElement* first = read(R"("a" "Thing" { } "b" "Thing" { } "c" "Thing" { })", "z:/first.dmx");
    ASSERT_TRUE(first);
    const auto getIdLine = [](const CDmElement* element) {
        return "\"id\" \"elementid\" \"" + UniqueIdToString(element->GetId()) + "\" ";
    };
    // The second text has the ids that the first reading made up. Two new elements without ids
    // stand before the known ones, which come in another order, so an id derived from the position
    // alone would hit one of theirs.
    std::string text = getIdLine(first) + R"("new" "Thing" { } "new too" "Thing" { })";
    for (const char* name : {"b", "a", "c"})
        text += '"' + std::string(name) + "\" \"Thing\" { " + getIdLine(first->GetValueElement(name)) + "}";
    for (const char* file : {"z:/second.dmx", "z:/third.dmx"}) {
        const CDmElement* again = read(text, file);
        ASSERT_TRUE(again);
        // The own id is the first file's, so what counts is the id with which the element would be
        // saved.
        EXPECT_EQ(GetSavedId(*again), first->GetId());
        std::set<DmElementId_t> ids;
        for (const char* name : {"a", "b", "c", "new", "new too"}) {
            const CDmElement* element = again->GetValueElement(name);
            // No two elements of one file may be saved with the same id, and the known ones must
            // still have that of the first file.
            EXPECT_TRUE(ids.insert(GetSavedId(*element)).second) << name;
            if (first->HasAttribute(name)) EXPECT_EQ(GetSavedId(*element), first->GetValueElement(name)->GetId());
        }
    }
    for (const char* file : {"z:/first.dmx", "z:/second.dmx", "z:/third.dmx"}) Close(file);
}

TEST_F(DocumentTest, OfTwoElementsWithOneIdTheSecondGetsTheSameNewOneEachTime) {
    const DmElementId_t source = CreateUniqueId();
    // "first" and "second" have the same id in the text, and "without" has none.
    const std::string id = R"("id" "elementid" ")" + UniqueIdToString(CreateUniqueId()) + "\"",
                      text = "<!-- dmx encoding keyvalues2 4 format test 1 -->\n\"Thing\" { \"first\" \"Thing\" { " +
                             id + " } \"second\" \"Thing\" { " + id + " } \"without\" \"Thing\" { } }";
    const char* const files[] = {"z:/first.dmx", "z:/second.dmx"};
    const CDmElement* roots[2];
    for (const int i : {0, 1}) {
        const CDmDerivedIds ids(source);
        roots[i] = Read(text, files[i], DmIdConflictPolicy_t::NewId);
        ASSERT_TRUE(roots[i]);
    }
    for (const char* name : {"first", "second", "without"})
        EXPECT_EQ(GetSavedId(*roots[0]->GetValueElement(name)), GetSavedId(*roots[1]->GetValueElement(name))) << name;
    for (const char* file : files) Close(file);
}

TEST_F(DocumentTest, MarksOfAMergeAmongBytesAreRefused) {
    CDmElement* terrain = MakeThing("terrain");
    // A hundred equal bytes give a long row of digits that can be found by its beginning.
    terrain->SetValue("painting", CUtlBinaryBlock(100, 0xa5));
    CDmArrayRef<CUtlBinaryBlock>(terrain, "layers", true).AddToTail(CUtlBinaryBlock(100, 0x5b));
    const std::string whole = Write(terrain, "keyvalues2");
    // Read once unchanged, to show that the marks alone are the reason for the refusal below.
    EXPECT_TRUE(Read(whole));
    Close();
    for (const char* bytes : {"A5A5", "5B5B"}) {
        std::string merged = whole;
        // Forty characters further on is in the middle of the digits. The inserted line is what
        // version control leaves in a text where two changes collide.
        merged.insert(merged.find(bytes) + 40, "\n<<<<<<< ours\n");
        EXPECT_FALSE(Read(merged)) << bytes;
    }
}

TEST_F(DocumentTest, OneIsToldWhatADamagedReferenceHasLost) {
    CDmElement *root = MakeThing("root"), *fence = MakeThing("fence"), *post = MakeThing("post");
    root->SetValue("child", fence->GetHandle());
    // The fence is known only to the root, and the post to the fence. With the root's reference
    // lost, the fence alone has nobody referring to it, which makes the 1 in the message.
    fence->SetValue("child", post->GetHandle());
    post->SetValue("owner", root->GetHandle());
    const std::string toFence = UniqueIdToString(fence->GetId());
    const struct {
        const char* encoding;
        std::string reference, damaged; // what the root says
    } cases[] = {{"binary", {"\1\1\0\0\0", 5}, {"\1\2\0\0\0", 5}},
                 {"keyvalues2_flat", toFence, (toFence[0] == '1' ? '2' : '1') + toFence.substr(1)}};
    // In the text the first digit of the id becomes 1, or 2 if it was 1 already, so that it surely
    // differs and belongs to no element.
    for (const auto& [encoding, reference, damagedReference] : cases) {
        const std::string whole = Write(root, encoding);
        std::string damaged = whole;
        // The first match is the root's reference, as the root is written before the others.
        damaged.replace(whole.find(reference), reference.size(), damagedReference);
        LogCapture log;
        ASSERT_TRUE(Read(whole)) << encoding;
        Close();
        // The undamaged document must not cause a message.
        EXPECT_EQ(log.text, "") << encoding;
        // The damaged one is still read; the message only tells what can't be reached any more.
        ASSERT_TRUE(Read(damaged)) << encoding;
        Close();
        EXPECT_NE(log.text.find("refers to 1 of its elements, such as the Thing 'fence'"), log.text.npos) << log.text;
    }
}

TEST_F(DocumentTest, ElementsWithTheSameIdAreToldApart) {
    struct Case {
        DmIdConflictPolicy_t policy;
        bool keepsExisting, hasSameId;
    };
    for (const char* encoding : {"binary", "keyvalues2"})
        for (const Case& c : {Case{DmIdConflictPolicy_t::KeepExisting, true, true},
                              Case{DmIdConflictPolicy_t::Replace, false, true},
                              Case{DmIdConflictPolicy_t::NewId, true, false},
                              Case{DmIdConflictPolicy_t::AllNewIds, true, false}}) {
            SCOPED_TRACE(std::string(encoding) + std::to_string(int(c.policy)));
            CDmElement *root = MakeThing("root"), *child = MakeThing("before");
            root->SetValue("child", child->GetHandle());
            const std::string document = Write(root, encoding);
            const DmElementHandle_t handle = child->GetHandle();
            const DmElementId_t id = child->GetId();
            // Frees the root's id, so that only the child is in conflict when the document is
            // read.
            g_pDataModel->DestroyElement(root->GetHandle());
            // The document says "before" and the living child "after", so a name tells which of
            // the two one has got.
            child->SetName("after");
            m_pRoot->SetValue("child", handle);

            // Keeping the existing one gives the new root the living child. Replacing puts the
            // document's child behind the old handle, where the other root sees it too. The other
            // two policies give the document's child a new id and leave the living one alone.
            const CDmElement* read = Read(document, "z:/read.dmx", c.policy);
            ASSERT_TRUE(read);
            const CDmElement* readChild = read->GetValueElement("child");
            ASSERT_TRUE(readChild);
            EXPECT_STREQ(readChild->GetName(), c.policy == DmIdConflictPolicy_t::KeepExisting ? "after" : "before");
            EXPECT_EQ(readChild->GetId() == id, c.hasSameId);
            EXPECT_STREQ(m_pRoot->GetValueElement("child")->GetName(), c.keepsExisting ? "after" : "before");
            Close();
            g_pDataModel->DestroyElement(handle);
        }
}

TEST_F(DocumentTest, OnesThatAreOpenTwiceKeepTheirIds) {
    for (const char* encoding : {"binary", "keyvalues2", "keyvalues2_flat", "keyvalues2_noids"})
        for (const auto policy : {DmIdConflictPolicy_t::NewId, DmIdConflictPolicy_t::AllNewIds}) {
            SCOPED_TRACE(std::string(encoding) + std::to_string(int(policy)));
            CDmElement *root = MakeThing("root"), *part = MakeThing("part");
            // Two references to the part, and one from it back to the root, keep it from being
            // simply a nested element.
            for (const char* name : {"child", "again"}) root->SetValue(name, part->GetHandle());
            part->SetValue("owner", root->GetHandle());
            const DmElementId_t partId = part->GetId();
            const std::string document = Write(root, encoding), id = UniqueIdToString(partId);
            const CDmElement* copy = Read(document, "z:/read.dmx", policy);
            ASSERT_TRUE(copy && copy->GetValueElement("child"));
            // The copy's elements have other ids of their own, yet they are written with those of
            // the document, so the result is the same to the byte.
            EXPECT_EQ(Write(copy, encoding), document);

            CDmElement* copiedPart = copy->GetValueElement("child");
            // Moves the copy to the file of the part it was made from. Its saved id would be that
            // part's there, so it is written with its own.
            copiedPart->SetFileId(m_File);
            root->SetValue("another", copiedPart->GetHandle());
            const CDmElement* both = Read(Write(root, "keyvalues2"), "z:/both.dmx");
            ASSERT_TRUE(both);
            EXPECT_NE(both->GetValueElement("another"), both->GetValueElement("child")) << "they are in one file now";
            root->RemoveAttribute("another");
            // Back in its own file it is written with the former id again.
            copiedPart->SetFileId(copy->GetFileId());
            EXPECT_EQ(Write(copy, encoding), document);
            Close("z:/both.dmx");

            // Another file refers to the copy, also when that has been closed and the first one as well.
            m_pRoot->SetValue("other", copiedPart->GetHandle());
            // A reference to another file is written as an id; this tells whether it is the one
            // from the document.
            const auto tellsId = [&] { return Write(m_pRoot, "keyvalues2").find(id) != std::string::npos; };
            EXPECT_TRUE(tellsId());
            // With the first part gone no element has this id as its own, so the search has to
            // find the copy by its saved id.
            DestroyElementRecursive(root);
            EXPECT_EQ(g_pDataModel->FindOrCreateElementHandle(partId), copiedPart->GetHandle());
            Close();
            // The copy is unloaded now, and its saved id must still be known by its handle, or the
            // reference would be written with an id that no file has.
            EXPECT_TRUE(tellsId());
            copy = Read(document, "z:/read.dmx", DmIdConflictPolicy_t::NewId);
            ASSERT_TRUE(copy);
            // The element that is read now takes up the reference that was left waiting for this
            // id.
            EXPECT_EQ(m_pRoot->GetValueElement("other"), copy->GetValueElement("child"));
            m_pRoot->RemoveAttribute("other");
            Close();
        }
}

TEST_F(DocumentTest, UndoFindsAttributesOfElementsThatWereReadAgain) {
    const CDmStrongRef keepsRoot(m_pRoot->GetHandle());
    for (const bool isInDocument : {false, true}) {
        CDmElement* thing = MakeThing("thing");
        m_pRoot->SetValue("thing", thing->GetHandle());
        const DmElementHandle_t handle = thing->GetHandle();
        // In the second round the document brings a "number" itself, which the undo steps know
        // nothing about.
        if (isInDocument) thing->SetValue("number", 7);
        const std::string document = Write(thing, "binary");
        thing->RemoveAttribute("number");
        // Recording starts only here, so that there are exactly the two steps below.
        g_pDataModel->SetUndoEnabled(true);
        {
            const CUndoScope undo("add");
            thing->SetValue("number", 1);
        }
        {
            const CUndoScope undo("remove");
            thing->RemoveAttribute("number");
        }
        // Puts another element behind the same handle, while the recorded steps were made on
        // attributes of the former one.
        ASSERT_TRUE(Read(document, "z:/test.dmx", DmIdConflictPolicy_t::Replace));
        // The old pointer is no longer valid after that; the handle is.
        thing = g_pDataModel->GetElement(handle);
        ASSERT_TRUE(thing);
        // Going through all steps twice shows that undo and redo still find the attributes they
        // have restored themselves.
        for (int i = 0; i < 2; ++i) {
            while (g_pDataModel->HasUndoData()) g_pDataModel->Undo();
            while (g_pDataModel->HasRedoData()) g_pDataModel->Redo();
        }
        g_pDataModel->SetUndoEnabled(false);
        thing->SetValue("another", 2);
        // The last step redone removes the attribute that the steps added. One more is left where
        // the document had a number of its own.
        EXPECT_EQ(thing->AttributeCount(), isInDocument ? 3 : 2);
        EXPECT_FALSE(thing->HasAttribute("missing"));
        g_pDataModel->WipeUndo();
    }
}

// As when two people's changes are merged.
TEST_F(DocumentTest, TextsCanRepeatAnId) {
    // The root states its id twice and the child has the same one, so three lines claim it.
    constexpr const char* kDocument = R"(<!-- dmx encoding keyvalues2 4 format test 1 -->
"Thing"
{
	"id" "elementid" "00000000-0000-0000-0000-000000000001"
	"id" "elementid" "00000000-0000-0000-0000-000000000001"
	"child" "Thing" { "id" "elementid" "00000000-0000-0000-0000-000000000001" "size" "int" "5" }
	"self" "element" "00000000-0000-0000-0000-000000000001"
}
)";
    // The policies are about conflicts with elements that are already there; within a document all
    // four must give the same.
    for (const int policy : {0, 1, 2, 3}) {
        const CDmElement* root = Read(kDocument, "z:/read.dmx", DmIdConflictPolicy_t(policy));
        ASSERT_TRUE(root && root->GetValueElement("child")) << policy;
        EXPECT_EQ(root->GetValueElement("child")->GetValue<int32_t>("size"), 5);
        // The reference goes to the first element with the id, and the child is still one of its
        // own.
        EXPECT_EQ(root->GetValueElement("self"), root);
        Close();
    }
}

TEST_F(DocumentTest, ElementsThatShareAnIdStayApartWhenTheyAreSavedAsText) {
    CDmElement *root = MakeThing("root"), *first = MakeThing("first");
    // Created on purpose with the id of the first.
    const DmElementHandle_t second = g_pDataModel->CreateElement("Thing", "second", m_File, &first->GetId());
    const DmElementHandle_t children[] = {first->GetHandle(), second, first->GetHandle(), second};
    CDmArrayRef<DmElementHandle_t>(root, "children", true).CopyArray(children);
    // Binary references are indices, so the document can hold both elements; a text refers by id
    // and would merge them.
    const std::string binary = Write(root, "binary");
    DestroyElementRecursive(root);
    for (const int policy : {0, 1, 2, 3}) {
        const CDmElement* read = Read(binary, "z:/read.dmx", DmIdConflictPolicy_t(policy));
        ASSERT_TRUE(read) << policy;
        const CDmElement* again = Read(Write(read, "keyvalues2"), "z:/again.dmx");
        ASSERT_TRUE(again) << policy;
        std::string names;
        for (const DmElementHandle_t child : again->GetArray<DmElementHandle_t>("children"))
            names += g_pDataModel->GetElementName(child);
        // The order shows that each of the four references still leads to its own element after
        // the way through the text.
        EXPECT_EQ(names, "firstsecondfirstsecond") << policy;
        Close();
        Close("z:/again.dmx");
    }
}

TEST_F(DocumentTest, ReferencesFromOtherFilesReachElementsThatAreReadLater) {
    struct Listener : IDmElementListener {
        void OnElementChanged(CDmElement*, uint32_t) override { ++changes; }
        int changes = 0;
    } listener;
    m_pRoot->AddListener(&listener, DMEVENT_STRUCTURE);
    for (const char* encoding : {"binary", "keyvalues2"}) {
        SCOPED_TRACE(encoding);
        CDmElement* thing = MakeThing("thing");
        const DmElementId_t id = thing->GetId();
        const std::string document = Write(thing, encoding);
        g_pDataModel->DestroyElement(thing->GetHandle());
        // The id belongs to no loaded element, so the handle is one that waits for it.
        m_pRoot->SetValue("other", g_pDataModel->FindOrCreateElementHandle(id));
        EXPECT_FALSE(m_pRoot->GetValueElement("other"));

        // Keeping the ids of the document is needed here, since the reference can only be met by
        // the id it asks for.
        CDmElement* read = Read(document, "z:/read.dmx", DmIdConflictPolicy_t::KeepExisting);
        ASSERT_TRUE(read);
        EXPECT_EQ(m_pRoot->GetValueElement("other"), read);
        // Delivers what the reading itself has caused, so that the count below is for the new
        // attribute alone.
        ResolveChanges();
        listener.changes = 0;
        read->CreateAttribute("news", DmAttributeType_t::Int);
        ResolveChanges();
        // The listener is on the other root and still hears of it, so the element belongs to what
        // that root watches.
        EXPECT_EQ(listener.changes, 1);
        Close();
    }
    // The listener lives on the stack and must be taken off before it goes.
    m_pRoot->RemoveListener(&listener);
}

TEST_F(DocumentTest, FilesAreReplacedAsAWholeOrNotAtAll) {
    TestWorkspace workspace{{"content/village/maps/old.dmx", "old"}};
    workspace.Host().FillGlobals();
    m_pRoot->m_flSize = 7;
    // An empty encoding asks for the one that the format prefers.
    EXPECT_TRUE(g_pDataModel->SaveToFile("maps/old.dmx", "CONTENT", "", "test", m_pRoot));
    CDmElement* read;
    DmxHeader_t header;
    const DmFileId_t file =
        g_pDataModel->RestoreFromFile("maps/old.dmx", "CONTENT", "", &read, DmIdConflictPolicy_t::NewId, &header);
    ASSERT_TRUE(read);
    EXPECT_EQ(header.encoding, "binary") << "the format's own";
    EXPECT_EQ(ElementCast<CTestNode>(read)->m_flSize, 7);
    EXPECT_EQ(g_pDataModel->GetFileRoot(file), read->GetHandle());
    EXPECT_TRUE(g_pDataModel->IsFileFormatCurrent("maps/old.dmx", "CONTENT"));

    // A document that can't be read doesn't harm the open one.
    CDmElement* none;
    for (const char* encoding : {"binary", "keyvalues2"}) {
        EXPECT_TRUE(g_pDataModel->SaveToFile("maps/old.dmx", "CONTENT", encoding, "test", read));
        const std::string saved = workspace.Read("content/village/maps/old.dmx");
        // Four bytes missing at the end are noticed only after nearly everything has been read.
        workspace.Write("content/village/maps/old.dmx", saved.substr(0, saved.size() - 4));
        // Makes the open document differ from the file, so that a partial replacement would show.
        ElementCast<CTestNode>(read)->m_flSize = 8;
        const std::string open = DescribeDocument(read);
        for (const int policy : {0, 1, 2, 3}) {
            EXPECT_FALSE(
                g_pDataModel->RestoreFromFile("maps/old.dmx", "CONTENT", "", &none, DmIdConflictPolicy_t(policy)));
            // The same pointer is expected, so an equal copy in its place wouldn't do.
            ASSERT_EQ(g_pDataModel->GetElement(g_pDataModel->GetFileRoot(file)), read) << encoding << policy;
            EXPECT_EQ(DescribeDocument(read), open) << encoding << policy;
        }
    }
    g_pDataModel->RemoveFileId(file);

    // Nor does a save that ends before the file does.
    workspace.Write("content/village/maps/old.dmx", "old");
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // Without this the system would end the process at the size limit; now the write fails and can
    // be handled.
    signal(SIGXFSZ, SIG_IGN);
    // A hundred bytes are too few for the document, so writing ends partway as on a full disk.
    // Only the soft limit is lowered, which lets it be raised again.
    const rlimit fullDisk{100, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &fullDisk);
    EXPECT_FALSE(g_pDataModel->SaveToFile("maps/old.dmx", "CONTENT", "", "test", m_pRoot));
    // Set back at once, as the limit applies to whatever the process writes.
    setrlimit(RLIMIT_FSIZE, &limit);
    // The previous contents survive, so they can't have been overwritten in place.
    EXPECT_EQ(workspace.Read("content/village/maps/old.dmx"), "old");

    g_pFullFileSystem->SetFileWritable("maps/old.dmx", false, "CONTENT");
    EXPECT_FALSE(g_pDataModel->SaveToFile("maps/old.dmx", "CONTENT", "", "test", m_pRoot));
    g_pFullFileSystem->SetFileWritable("maps/old.dmx", true, "CONTENT");
    EXPECT_FALSE(g_pDataModel->SaveToFile("maps/old.dmx", "CONTENT", "", "test", nullptr));
    EXPECT_EQ(workspace.Read("content/village/maps/old.dmx"), "old");
    EXPECT_FALSE(g_pDataModel->RestoreFromFile("maps/none.dmx", "CONTENT", "", &none, DmIdConflictPolicy_t::NewId));
}

TEST_F(DocumentTest, AFileIsSavedWithAFormatThatOthersCanRead) {
    TestWorkspace workspace{{"content/village/a.dmx", "old"}};
    workspace.Host().FillGlobals();
    // The file is known to the data model beforehand, so that its recorded format can be checked
    // after the refusals.
    const DmFileId_t file = g_pDataModel->FindOrCreateFileId("c:/content/village/a.dmx");
    // The format is written as one word into the first line. Being empty, having a space or
    // holding the line's end mark would make that line unreadable, and too long a name is refused
    // as well.
    for (const std::string& format :
         {std::string(), std::string("two words"), std::string("-->"), std::string(64, 'a')})
        for (const char* encoding : {"binary", "keyvalues2"})
            EXPECT_FALSE(g_pDataModel->SaveToFile("a.dmx", "CONTENT", encoding, format, m_pRoot)) << format;
    EXPECT_EQ(workspace.Read("content/village/a.dmx"), "old");
    // A refused save leaves no trace, neither on the disk nor in what is known of the file.
    EXPECT_STREQ(g_pDataModel->GetFileFormat(file), "");
    EXPECT_TRUE(g_pDataModel->SaveToFile("a.dmx", "CONTENT", "", "test", m_pRoot));
    EXPECT_STREQ(g_pDataModel->GetFileFormat(file), "test");
    g_pDataModel->RemoveFileId(file);
}

TEST_F(DocumentTest, ACopyOfAnOpenFileIsADocumentOfItsOwn) {
    TestWorkspace workspace{{"content/village/a.dmx", ""}};
    workspace.Host().FillGlobals();
    for (const char* encoding : {"binary", "binary_seqids", "keyvalues2"}) {
        m_pRoot->m_flSize = 1;
        CDmElement* roots[2];
        for (const int i : {0, 1}) {
            const std::string name = "copy" + std::to_string(i) + ".dmx";
            ASSERT_TRUE(g_pDataModel->SaveToFile(name, "CONTENT", encoding, "test", m_pRoot));
            // Both files were written from the same open elements, so every id in them is in
            // conflict with the root and with the other copy.
            ASSERT_TRUE(g_pDataModel->RestoreFromFile(name, "CONTENT", "", &roots[i], DmIdConflictPolicy_t::NewId));
        }
        // If the two shared an element, the change would show in the first copy as well.
        ElementCast<CTestNode>(roots[1])->m_flSize = 2;
        EXPECT_EQ(ElementCast<CTestNode>(roots[0])->m_flSize, 1) << encoding;
        for (const CDmElement* root : roots) g_pDataModel->RemoveFileId(root->GetFileId());
    }
}

TEST_F(DocumentTest, NewFilesLieWhereTheyAreFoundAgain) {
    TestWorkspace workspace{{"content/village/maps/old.dmx", "old"}};
    workspace.Host().FillGlobals();
    CDmElement* root = MakeThing("thing");
    CDmArrayRef<int32_t>(root, "numbers", true).SetCount(50000); // too long for one piece of the file
    for (const char* encoding : {"binary", "keyvalues2"})
        for (const std::string name : {"top.dmx", "new/folder/a.dmx", "maps/old.dmx"}) {
            SCOPED_TRACE(name + encoding);
            // The second save has to replace what the first one wrote; the number tells which of
            // them is read.
            for (const int number : {1, 2}) {
                root->SetValue("number", number);
                ASSERT_TRUE(g_pDataModel->SaveToFile(name, "CONTENT", encoding, "test", root));
                // Compared as a condition, so that a failure doesn't print two documents of this
                // length.
                EXPECT_TRUE(workspace.Read("content/village/" + name) == Write(root, encoding));
                CDmElement* read;
                const DmFileId_t file =
                    g_pDataModel->RestoreFromFile(name, "CONTENT", "", &read, DmIdConflictPolicy_t::NewId);
                ASSERT_TRUE(read);
                EXPECT_EQ(read->GetValue<int32_t>("number"), number);
                EXPECT_EQ(read->GetArray<int32_t>("numbers").Count(), 50000);
                g_pDataModel->RemoveFileId(file);
            }
        }
    EXPECT_FALSE(g_pDataModel->SaveToFile("a.dmx", "NOWHERE", "", "test", root));
    // Makes the document one that can't be written, as a prefix must not hold references.
    root->SetValue("$prefix_attribute$", m_pRoot->GetHandle()); // which refers to elements
    EXPECT_FALSE(g_pDataModel->SaveToFile("top.dmx", "CONTENT", "keyvalues2", "test", root));
    // The refused save left the long document of the loop above in place.
    EXPECT_GT(workspace.Read("content/village/top.dmx").size(), 50000u);
}

TEST_F(DocumentTest, OldFormatsAreConvertedByTheTool) {
    // Does what the tool does, in this process, and keeps what it was told.
    struct Tool : IProcessUtils {
        int Run(const CUtlVector<CUtlString>& arguments, CUtlString*, int) override {
            // Leaves out the program itself, so each index in the checks below is one less than
            // here: the document to read is 3 here and 2 there, the result 7 and 6.
            called = {arguments.begin() + 1, arguments.end()};
            std::optional<std::string> document = ReadWholeFile(arguments[3]);
            // Reports failure as a process would, with an exit code other than zero.
            if (!document || fails) return 1;
            // Raising the version in the first line is all the conversion needed for this test.
            document->replace(document->find("newer 1"), 7, "newer 2");
            return WriteWholeFile(arguments[7], *document) ? 0 : 1;
        }
        std::vector<std::string> called;
        bool fails = false;
    } tool;
    TestWorkspace workspace{};
    workspace.Host().FillGlobals();
    std::exchange(g_pProcessUtils, &tool);
    // Spaces, quotes, a semicolon and a substitution would all be changed if the arguments went
    // through a shell.
    const std::string name = "c:/a \"b\"; $(x).dmx";
    CDmElement* thing = MakeThing("thing");
    std::string document = Write(thing, "binary");
    // Write uses the format "test"; the header is turned into one of version 1 of "newer", which
    // is older than the current 2.
    document.replace(document.find("test 1"), 6, "newer 1");
    ASSERT_TRUE(WriteWholeFile(name, document));

    CDmElement* read;
    EXPECT_TRUE(g_pDataModel->RestoreFromFile(name, nullptr, "", &read, DmIdConflictPolicy_t::NewId));
    EXPECT_STREQ(read ? read->GetName() : "", "thing");
    ASSERT_EQ(tool.called.size(), 11u);
    EXPECT_EQ(FromNativePath(ToNativePath(tool.called[2])), name);
    EXPECT_EQ(tool.called[10], "newer");
    EXPECT_FALSE(GetFileStatus(tool.called[6]).exists) << "temporary files go";
    g_pDataModel->RemoveFileId(g_pDataModel->FindFileId(name));
    // The text in memory differs from the file with the same name, and it is the text that has to
    // be converted.
    const CDmElement* changed = Read(ReplaceText(document, "thing", "other"), name.c_str());
    EXPECT_STREQ(changed ? changed->GetName() : "", "other") << "not what the file of that name holds";
    g_pDataModel->RemoveFileId(g_pDataModel->FindFileId(name));
    // From here on the tool would refuse, so a later success proves that it wasn't called.
    tool.fails = true;
    EXPECT_FALSE(g_pDataModel->RestoreFromFile(name, nullptr, "", &read, DmIdConflictPolicy_t::NewId));

    // The tool itself runs the update.
    s_nUpdates = 0;
    // In this mode the process does the tool's work and runs the update steps itself.
    g_pDataModel->SetDefaultFactoryForAllTypes(true);
    EXPECT_TRUE(g_pDataModel->RestoreFromFile(name, nullptr, "", &read, DmIdConflictPolicy_t::NewId));
    EXPECT_EQ(s_nUpdates, 1);
    EXPECT_TRUE(read && read->HasAttribute("updated"));
    g_pDataModel->SetDefaultFactoryForAllTypes(false);
    g_pDataModel->RemoveFileId(g_pDataModel->FindFileId(name));
    // Version 3 is one more than the single update step leads to.
    document.replace(document.find("newer 1"), 7, "newer 3");
    EXPECT_FALSE(Read(document)) << "from a later version of ours";
    g_pProcessUtils = nullptr;
}

TEST_F(DocumentTest, FirstLinesAreRecognised) {
    struct Case {
        const char *line, *encoding, *format;
        int encodingVersion, formatVersion;
    };
    // The old kind of first line names only a format, so its encoding is binary 0 and the format
    // has no version, given as -1. A byte order mark is skipped, and spaces may be doubled or
    // tabs. A line that lacks the format's version is refused.
    const Case cases[] = {
        {"<!-- dmx encoding binary 9 format kmap 35 -->\n", "binary", "kmap", 9, 35},
        {"<!-- dmx  encoding\tkeyvalues2 4 format dmx 1-->", "keyvalues2", "dmx", 4, 1},
        {"<!-- DMXVersion tqm_v2 -->", "binary", "tqm_v2", 0, -1},
        {"\xef\xbb\xbf<!-- dmx encoding keyvalues2 4 format ktex 1 -->\n", "keyvalues2", "ktex", 4, 1},
        {"<!-- dmx encoding keyvalues2 4 format dmx -->", nullptr, nullptr, 0, 0},
        {"<!-- DMXVersion other_v2 -->", nullptr, nullptr, 0, 0},
        {"", nullptr, nullptr, 0, 0},
    };
    for (const Case& c : cases) {
        CUtlBuffer buffer = CUtlBuffer::Reading(c.line);
        DmxHeader_t header;
        ASSERT_EQ(CDmDocuments::ReadDmxHeader(buffer, &header), c.encoding != nullptr) << c.line;
        // For a refused line there is nothing to compare, and the expected names are null.
        if (!c.encoding) continue;
        EXPECT_EQ(header.encoding, c.encoding);
        EXPECT_EQ(header.format, c.format);
        EXPECT_EQ(header.encodingVersion, c.encodingVersion);
        EXPECT_EQ(header.formatVersion, c.formatVersion);
    }
}

TEST_F(DocumentTest, LongChainsCanBeWrittenAndRead) {
    const auto length = [](const CDmElement* element) {
        int count = 0;
        for (; element; element = element->GetValueElement("next")) ++count;
        return count;
    };
    // The texts nest each element in the one before it, so they are tried with a shorter chain
    // than the binary document, where the elements lie side by side.
    constexpr int kShort = 5'000, kLong = 300'000;
    CDmElement* root = MakeThing("");
    CDmElement* last = root;
    for (int i = 1; i < kLong; ++i) {
        CDmElement* next = MakeThing("");
        last->SetValue("next", next->GetHandle());
        last = next;
        // At i = 4999 the chain has exactly 5000 elements, counting the root. The texts are tried
        // then, and the chain grows on afterwards.
        if (i + 1 != kShort) continue;
        for (const char* encoding : {"keyvalues2", "keyvalues2_noids"}) {
            EXPECT_EQ(length(Read(Write(root, encoding))), kShort);
            Close();
        }
    }
    // Each of the 300,000 elements is reached only through the one before, so anything that went
    // one call deeper for each would need that much stack.
    EXPECT_EQ(length(Read(Write(root, "binary"))), kLong);
    Close();
}
