/*
 * Checks how model documents are read from KeyValues3 text and written back, in memory and on
 * disk. Most tests load a text through the fixture's Load, which hands back the error message, and
 * compare the output of SaveModelText with what went in. Some edit nodes between the two and look
 * at which parts of the text change. Several load more than once into the same document, so they
 * also rely on a successful load replacing what was there before.
 */
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "modeldoc/bone.h"
#include "modeldoc/extradata.h"
#include "modeldoc/lists.h"
#include "modeldoc/selectionset.h"
#include "modeldoc/testnode.h"
#include "standin/testworkspace.h"
#include "testdocument.h"

namespace {

class ModelFile : public ModelDocTest {
protected:
    // An empty result means success. The flag and the message are compared on every call, so a
    // failure without a message, or a success with one, fails the test that called this.
    std::string Load(const std::string& text) { // the error
        CUtlString error;
        const bool loaded = m_Document.LoadFromText(text, &error);
        EXPECT_EQ(loaded, error.empty());
        return error;
    }
    CModelDoc m_Document;
};

// As a newer editor may write it.
constexpr const char* kFile =
    R"(<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} format:modeldoc32:version{c5dcef98-b629-46ab-88e3-a17c005c935e} -->
{
	rootNode = {
		_class = "RootNode"
		children = [
			// the bones
			{
				_class = "Skeleton"
				children = [
					{
						_class = "Bone"
						name = "pelvis"
						note = "the lowest"
						dynamic_attributes = {
							weight = 3
						}
						origin = [ 0, 0, 12 ] // measured
						angles = [ 0.0, 0.0, 0.0 ]
						do_not_discard = true
						twist = {
							speed = 1.5
						}
					},
				]
			},
			{
				_class = "Hologram From The Future"
				name = "pelvis"
				children = [
					{
						_class = "Bone"
						name = "ghost"
						origin = [ 0.0, 0.0, 0.0 ]
						angles = [ 0.0, 0.0, 0.0 ]
						do_not_discard = false
					},
				]
				file = resource:"models/ghost.kmdl"
			},
			{
				_class = "WeightListList"
				glow = 5
			},
		]
		model_archetype = resource_name:"props/static.kdata"
		primary_associated_entity = ""
		anim_graph_name = ""
		importer_notes = """
two
lines
"""
	}
	extra_data = [
		{
			view = 7
		},
	]
	written_by = "editor 9"
}
)";

// kFile mixes known nodes with a class that has no type here, extra members at several depths,
// comments, and integers where the writer itself would put floats. All of that has to come back
// character for character, from the document and from a copy of it. Loading, saving and copying
// must not mark the document as modified either.
TEST_F(ModelFile, KeepsEverythingThatItDoesNotKnow) {
    EXPECT_EQ(Load(kFile), "");
    EXPECT_EQ(SaveModelText(m_Document), kFile);
    EXPECT_EQ(SaveModelText(*m_Document.Clone(0)), kFile) << "copies do, too";
    EXPECT_FALSE(m_Document.IsModified());

    // The node of the unknown class is called "pelvis" as well. Finding the bone here shows that
    // the other node does not take the name away from it in NAMES_BONE.
    auto* bone = dynamic_cast<CModelDocBone*>(m_Document.FindNodeByName(NAMES_BONE, "pelvis"));
    ASSERT_TRUE(bone);
    EXPECT_STREQ(bone->GetNote(), "the lowest");
    EXPECT_EQ(bone->m_vOrigin, Vector(0, 0, 12));

    // What changes is written anew, and nothing else.
    bone->SetOrigin({0, 0, 13});
    static_cast<CModelDocRoot*>(m_Document.GetRootNode())->SetAnimGraphName("graphs/crate.kanmgrph");
    std::string expected = kFile;
    // Replaces the first match. If the pattern is not in the text, find returns npos and
    // std::string::replace throws, so a pattern that no longer fits kFile cannot go unnoticed.
    const auto replace = [&](std::string_view from, std::string_view to) {
        expected.replace(expected.find(from), from.size(), to);
    };
    // An edited value loses its old spelling: the integers come out as floats and the comment
    // behind them is gone. The neighbouring angles, note and twist keep their text.
    replace("[ 0, 0, 12 ] // measured", "[ 0.0, 0.0, 13.0 ]");
    replace("anim_graph_name = \"\"", "anim_graph_name = \"graphs/crate.kanmgrph\"");
    EXPECT_EQ(SaveModelText(m_Document), expected);
}

// Members that the structure does not know must travel with their array element, not with its
// index. The three elements get m_Int 10, 20, 30 and an unknown glow of 1, 2, 3, so the glows in
// the output tell which element ended up where.
TEST_F(ModelFile, KeepsUnknownMembersOfStructures) {
    std::string elements;
    for (int i = 1; i <= 3; ++i)
        elements += CUtlString::CreateFormatted("{ m_Int = %d m_Str = resource:\"a\" m_IntArray = [ ] m_TestEnum = "
                                                "\"SingleHull\" m_EnumArray = [ ] glow = %d }",
                                                i * 10,
                                                i);
    EXPECT_EQ(Load(ModelText("{ _class = \"TestNode\" StructArray = [ " + elements + " ] }")), "");
    auto* node = dynamic_cast<CModelDocTestNode*>(m_Document.GetRootNode()->GetChild(0));
    ASSERT_TRUE(node);
    // Serializes the whole document afresh on each call and lists the glow of the elements in
    // order. An element without that member shows up as 0.
    const auto getGlows = [&] {
        KeyValues3 value;
        EXPECT_TRUE(m_Document.Serialize(value));
        std::string glows;
        // This refers into value, which therefore has to live until the loop is done.
        const KeyValues3& array =
            *value.FindMember("rootNode")->FindMember("children")->GetArrayElement(0)->FindMember("StructArray");
        for (int i = 0; i < array.GetArrayElementCount(); ++i)
            glows += std::to_string(array.GetArrayElement(i)->GetMemberInt("glow")) + " ";
        return glows;
    };
    EXPECT_EQ(getGlows(), "1 2 3 ");
    node->m_StructArray[1].m_Int = 8; // in its place
    EXPECT_EQ(getGlows(), "1 2 3 ");
    // The swap turns 1 2 3 into 3 2 1, and removing one element at index 1 leaves 3 1. Data kept
    // by index would give 1 2 here.
    std::swap(node->m_StructArray[0], node->m_StructArray[2]);
    node->m_StructArray.RemoveMultiple(1, 1);
    EXPECT_EQ(getGlows(), "3 1 ");
    // The new element takes index 0, where an element with a glow was before. It must start
    // without one, hence the 0.
    node->m_StructArray.clear();
    node->m_StructArray.AddToTail();
    EXPECT_EQ(getGlows(), "0 ");
}

// A new document already has its lists, as the singleton lookups below show, but they stay out of
// the text while there is nothing in them to save. A changed member or a note is enough to have a
// list written, even without children.
TEST_F(ModelFile, WritesNoEmptyLists) {
    const std::string text = SaveModelText(m_Document);
    EXPECT_EQ(text.find("children"), std::string::npos) << text;
    dynamic_cast<CModelDocSoftbody*>(m_Document.FindSingletonNode("Softbody"))->m_bPerBoneScaleEnabled = true;
    m_Document.FindSingletonNode("Skeleton")->SetNote("to do");
    const std::string changed = SaveModelText(m_Document);
    EXPECT_NE(changed.find("cloth_per_bone_scale_enabled = true"), std::string::npos);
    EXPECT_EQ(Load(changed), "");
    EXPECT_STREQ(m_Document.FindSingletonNode("Skeleton")->GetNote(), "to do");
}

// A set stores its members as names in the text. A bone gets its namespace in front, as in
// "Bone:b", while a node of the general namespace is written with its bare name, as in "n". The
// order given to SetNodes is kept.
TEST_F(ModelFile, FindsMembersOfSelectionSetsByName) {
    m_Document.CreateNode("Bone", "b");
    m_Document.CreateNode("Folder", "n");
    auto* set = m_Document.Create<CModelDocSelectionSet>("set");
    CModelDocNode* nodes[] = {m_Document.FindNodeByName(NAMES_BONE, "b"),
                              m_Document.FindNodeByName(NAMES_GENERAL, "n")};
    set->SetNodes(nodes, SELECTION_SET_REPLACE);
    const std::string text = SaveModelText(m_Document);
    EXPECT_NE(text.find("\"Bone:b\",\n\t\t\t\t\t\t\t\"n\","), std::string::npos) << text;
    EXPECT_EQ(Load(text), "");
    EXPECT_EQ(SaveModelText(m_Document), text);

    // Names that nobody could type.
    const std::string odd = ReplaceText(text, "\"b\"", "\"arm.L\"", true);
    EXPECT_EQ(Load(ReplaceText(odd, "Bone:b", "Bone:arm.L", true)), "");
    EXPECT_NE(SaveModelText(m_Document).find("\"Bone:arm.L\""), std::string::npos);
    EXPECT_EQ(SaveModelText(*m_Document.Clone(MODELDOC_NO_UNDO)), SaveModelText(m_Document));
}

// Unknown classes are no error: the load succeeds and the names are collected for whoever asks.
// "Skeletn" occurs twice, at the top and inside a folder, but is listed once, and "Fin" follows in
// the order of the text.
TEST_F(ModelFile, TellsWhichTypesItDoesNotHave) {
    EXPECT_EQ(Load(ModelText(R"({ _class = "Skeletn" children = [ { _class = "Bone" name = "b" } ] },
                                { _class = "Folder" children = [ { _class = "Skeletn" }, { _class = "Fin" } ] })")),
              "");
    EXPECT_EQ(m_Document.GetUnknownTypes(), (CUtlVector<CUtlString>{"Skeletn", "Fin"}));
    EXPECT_EQ(CModelDoc().GetUnknownTypes(), CUtlVector<CUtlString>());
}

TEST_F(ModelFile, SaysWhatIsWrong) {
    std::string deep;
    // 70 nested folders exceed the limit of 64 named in the expected message. The brackets are
    // closed again below, so that the depth is what fails and not the syntax.
    for (int i = 0; i < 70; ++i) deep += "{ _class = \"Folder\" children = [ ";
    for (int i = 0; i < 70; ++i) deep += " ] }";
    // The counts 8 and 9 are the lengths of rootNode and of "RootNode with its opening quote; the
    // closing quote stays in the text. The text that is no KeyValues3 at all has to come first,
    // because the others throw away the bone that the loop looks for.
    const std::pair<std::string, const char*> cases[] = {
        {"nonsense", "Failed to load document kv3 data: "},
        {ModelText("{ name = \"x\" }"), "Tried to load a polymorphic pointer with no '_class' key"},
        {ModelText(deep), "Stack depth limit hit (64)"},
        {ModelText("").replace(ModelText("").find("rootNode"), 8, "somenode"), "No root node - malformed document?"},
        {ModelText("").replace(ModelText("").find("\"RootNode"), 9, "\"Bone"), "Cannot add node before root"},
    };
    m_Document.CreateNode("Bone", "b");
    for (const auto& [text, message] : cases) {
        EXPECT_NE(Load(text).find(message), std::string::npos) << Load(text);
        EXPECT_FALSE(m_Document.LoadFromText(text)) << "also when nobody asks why";
        // Even after a failed load the document still has its lists and can be used.
        EXPECT_TRUE(m_Document.FindSingletonNode("Skeleton"));
        // The bindings are references, so comparing addresses tells whether this is the first
        // case. There the bone must still exist; from the second case on it must be gone.
        EXPECT_EQ(m_Document.FindNodeByName(NAMES_BONE, "b") != nullptr, &text == &cases[0].first)
            << "only a text that is no model at all leaves the old one";
    }
}

// The text has a class name in lower case, a null child, elements without commas between them, two
// skeletons and two bones of the same name. Loading must accept all this and lose none of the
// three bones.
TEST_F(ModelFile, SurvivesWhatTheEditorWouldNotAllow) {
    // Names with blanks, two of them equal, and a second list.
    EXPECT_EQ(Load(ModelText(R"({ _class = "skeleton" children = [ null
        { _class = "Bone" name = "left arm" } { _class = "Bone" name = "left arm" } ] }
        { _class = "Skeleton" children = [ { _class = "Bone" name = "right arm" } ] })")),
              "");
    CUtlVector<CModelDocNode*> bones;
    m_Document.FindNodesOfClass("Bone", &bones);
    EXPECT_EQ(bones.Count(), 3);
    const std::string text = SaveModelText(m_Document);
    EXPECT_EQ(Load(text), "");
    // The comparison is with the first saved text and not with the input, which may be put in
    // order while loading. What was saved once must not change any more.
    EXPECT_EQ(SaveModelText(m_Document), text);

    EXPECT_EQ(Load(ModelText(R"({ _class = "Skeletn" name = "left arm" })")), "");
    EXPECT_EQ(SaveModelText(*m_Document.Clone(0)), SaveModelText(m_Document));
}

TEST_F(ModelFile, IsReadFromAndWrittenToTheDisk) {
    TestWorkspace workspace({});
    CUtlString error;
    EXPECT_FALSE(m_Document.LoadFromFile("c:/missing.kmdl", &error));
    EXPECT_EQ(error, "Failed to read file: c:/missing.kmdl\n");
    EXPECT_EQ(Load(kFile), "");
    EXPECT_TRUE(m_Document.SaveToFile("c:/new.kmdl", &error)) << error;
    // Saving also takes over the time of the written file, so that the document and the file on
    // disk agree afterwards.
    EXPECT_EQ(m_Document.GetFileTime(), g_pFullFileSystem->GetFileTime("c:/new.kmdl"));
    CModelDoc loaded;
    EXPECT_TRUE(loaded.LoadFromFile("c:/new.kmdl", &error)) << error;
    EXPECT_EQ(SaveModelText(loaded), kFile);
    // new.kmdl is a file, so nothing can be created below it. The exact comparison of the message
    // also shows that no text from earlier calls is left in front of it.
    EXPECT_FALSE(m_Document.SaveToFile("c:/new.kmdl/below.kmdl", &error));
    EXPECT_EQ(error, "Failed to write file: c:/new.kmdl/below.kmdl\n");
}

} // namespace
