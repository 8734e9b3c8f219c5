// Older documents, from the file through the tool and back into a file.

#include "datamodel/graph.h"
#include "formatupdaters/datamodeltier.h"
#include "iface/globals.h"
#include "iface/processutils.h"
#include "morv0/files.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

// Starts the tool where this build has it.
class Tool : public IProcessUtils {
public:
    // Runs what the library asks for through the host's own process utilities, but counts the runs
    // and exchanges the program, so that tests can tell whether a document went through the tool
    // or was read directly.
    explicit Tool(IProcessUtils* host) : m_pHost(host) {}
    int Run(const CUtlVector<CUtlString>& arguments, CUtlString* output, int timeoutSeconds) override {
        ++m_nRuns;
        CUtlVector<CUtlString> words = arguments;
        // Only the first word, the program, is exchanged. The others go on just as the library
        // made them, so its quoting and its choice of arguments are tested too.
        words[0] = FromNativePath(ELBRANT);
        return m_pHost->Run(words, output, timeoutSeconds);
    }
    int m_nRuns = 0;

private:
    IProcessUtils* const m_pHost;
};

class ElbrantTest : public testing::Test {
protected:
    ElbrantTest() {
        m_Workspace.Host().FillGlobals();
        // Set after FillGlobals, so whatever that puts there, the counting tool is what stays in
        // the global while documents are loaded.
        g_pProcessUtils = &m_Tool;
        ConnectDataModelTier(&StandInHost::CreateInterface);
        InitDataModelTier();
    }
    CDmElement* Load(const char* encodingHint = "") {
        CDmElement* root;
        // The root isn't initialised here: the result relies on RestoreFromFile to write null when
        // it fails, as the last test expects.
        m_File = g_pDataModel->RestoreFromFile(NAME, "CONTENT", encodingHint, &root, DmIdConflictPolicy_t::NewId);
        return root;
    }

    // Both name one file, PATH from the workspace's root and NAME from the mod's content folder. A
    // shell would split it at the spaces, end the command at the semicolon and run what is in the
    // brackets, so it arrives whole only if no shell takes part.
    static constexpr const char* PATH = "content/village/maps/a \"b\"; $(touch x).kmap";
    static constexpr const char* NAME = "maps/a \"b\"; $(touch x).kmap";
    TestWorkspace m_Workspace{{"content/village/maps/other.kmap", ""}};
    Tool m_Tool{g_pProcessUtils};
    DmFileId_t m_File;
    const CDisableUndo m_DisableUndo;
};

} // namespace

TEST_F(ElbrantTest, OldDocumentsAreReadChangedAndWrittenAsNewOnes) {
    const struct {
        const char *firstLine, *newFirstLine;
    } cases[] = {
        {"<!-- dmx encoding keyvalues2 1 format kmap 1 -->", "<!-- dmx encoding keyvalues2 4 format kmap 35 -->"},
        {"<!-- dmx encoding keyvalues2 4 format pcf 1 -->", "<!-- dmx encoding keyvalues2 4 format pcf 2 -->"},
        {"<!-- DMXVersion keyvalues2_v1 -->", "<!-- dmx encoding keyvalues2 4 format dmx 22 -->"},
    };
    for (const auto& [firstLine, newFirstLine] : cases) {
        SCOPED_TRACE(firstLine);
        // The fixture serves all cases, so each has to count its own run from zero.
        m_Tool.m_nRuns = 0;
        m_Workspace.Write(PATH, std::string(firstLine) + R"(
"CMapRootElement"
{
	"id" "elementid" "00000000-0000-0000-0000-000000000001"
	"world" "CMapWorld"
	{
		"children" "element_array" [ "CMapOther" { "sound" "string" "sounds/old.ksnd" } ]
	}
}
)");
        CDmElement* root = Load();
        ASSERT_TRUE(root);
        EXPECT_EQ(m_Tool.m_nRuns, 1);
        DmWalk walk(root);
        while (CDmElement* element = walk.Next())
            if (element->HasAttribute("sound")) element->SetValue("sound", "sounds/new.ksnd");
        // Saved in the format that the file has after loading rather than the one it came in:
        // "kmap 1" has become "kmap 35" by then, which the first line is checked for below.
        EXPECT_TRUE(g_pDataModel->SaveToFile(NAME, "CONTENT", "keyvalues2", g_pDataModel->GetFileFormat(m_File), root));
        // The file has to be forgotten, so that the next Load reads what was written to the disk.
        g_pDataModel->RemoveFileId(m_File);

        const std::string saved = m_Workspace.Read(PATH);
        EXPECT_TRUE(saved.starts_with(newFirstLine)) << saved;
        EXPECT_NE(saved.find("00000000-0000-0000-0000-000000000001"), std::string::npos) << "elements keep their ids";
        EXPECT_NE(saved.find("sounds/new.ksnd"), std::string::npos);
        EXPECT_TRUE(Load());
        EXPECT_EQ(m_Tool.m_nRuns, 1) << "it is new by now";
        g_pDataModel->RemoveFileId(m_File);
    }
}

TEST_F(ElbrantTest, TextsOfOtherProgramsBecomeDocuments) {
    // This text has no first line that tells its encoding, so Load has to pass it on as a hint.
    m_Workspace.Write(PATH, R"("block" { "number" "5" })");
    const CDmElement* root = Load("keyvalues");
    ASSERT_TRUE(root);
    EXPECT_EQ(m_Tool.m_nRuns, 1);
    g_pDataModel->RemoveFileId(m_File);
}

TEST_F(ElbrantTest, WhatTheToolCantReadStaysClosed) {
    // Nothing follows the first line, so the tool is started once and fails. No file and no
    // element may be left over from the attempt.
    m_Workspace.Write(PATH, "<!-- dmx encoding binary 9 format kmap 34 -->\n");
    EXPECT_FALSE(Load());
    EXPECT_FALSE(m_File);
    EXPECT_EQ(m_Tool.m_nRuns, 1);
    EXPECT_EQ(g_pDataModel->GetElementCount(), 0);
}
