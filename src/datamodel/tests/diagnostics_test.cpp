/*
 * Tests the estimate of memory and the listings made for people. The estimate is compared before
 * and after known additions, so that only their sizes matter. The listings are checked through a
 * log listener and through files written to a temporary workspace.
 */
#include "datamodel/diagnostics.h"

#include "morv0/logging.h"
#include "standin/testworkspace.h"
#include "testelements.h"

#include <filesystem>

namespace {

// Catches log messages while it lives. Pushing a state first means that popping it also takes the
// listener away, before its text is gone.
struct LogText : ILoggingListener {
    LogText() {
        LoggingSystem_PushLoggingState();
        LoggingSystem_RegisterLoggingListener(this);
    }
    ~LogText() override { LoggingSystem_PopLoggingState(); }
    void Log(const LoggingContext_t&, const char* message) override { text += message; }
    std::string text;
};

} // namespace

TEST_F(DataModelTest, MemoryIsCountedByTypeAndOnceForEachElement) {
    const CDisableUndo disableUndo;
    CTestNode* child = Create("child");
    // The child refers back to the root and stands twice among its children, so counting by
    // reference would find too many or never end.
    child->SetValue("back", m_pRoot->GetHandle());
    for (int i = 0; i < 2; ++i) m_pRoot->m_Children.AddToTail(child->GetHandle());
    const DmMemoryUsage_t before = EstimateMemoryUsage(m_pRoot);
    EXPECT_EQ(before.inner, 4 * int64_t(sizeof(CDmElement))) << "two nodes, each with a part";
    EXPECT_GE(before.outer, 0);

    child->m_Numbers.CopyArray(std::vector{1, 2, 3});
    child->CreateAttribute("more", DmAttributeType_t::Matrix);
    const DmMemoryUsage_t usage = EstimateMemoryUsage(m_pRoot);
    // Three integers of 4 bytes and a matrix of 64.
    EXPECT_EQ(usage.data - before.data, 3 * 4 + 64);
    // Only "more" adds an attribute; the array of numbers is a member and was there before.
    EXPECT_EQ(usage.atts - before.atts, int64_t(sizeof(CDmAttribute)));
    EXPECT_EQ(usage.attributeCount, before.attributeCount + 1);

    LogText log;
    DisplayMemoryStats();
    EXPECT_NE(log.text.find("TestNode  "), std::string::npos);
    EXPECT_NE(log.text.find("\nTotals  "), std::string::npos);
    log.text.clear();
    DisplayMemoryStats({5});
    EXPECT_EQ(log.text, "CDataModel::DisplayMemoryStats with invalid handle 5\n");
}

TEST_F(DataModelTest, TextsAreListedInANewFileEachTime) {
    const CDisableUndo disableUndo;
    const TestWorkspace workspace{};
    workspace.Host().FillGlobals();
    const auto folder = std::filesystem::current_path();
    // The listings go to the current folder, so it is changed for the test and set back at the
    // end.
    std::filesystem::current_path(workspace.NativePath(""));
    m_pRoot->m_Text = "only here";
    LogText log;
    // The first call finds no listing and writes number 0; the second must leave that one and take
    // number 1.
    for (const char* file : {"DatamodelSymbols0.txt", "DatamodelSymbols1.txt"}) {
        EXPECT_EQ(workspace.Read(file), "");
        DumpSymbolStatistics();
        EXPECT_NE(workspace.Read(file).find("         1,      'only here'\n"), std::string::npos);
    }
    std::filesystem::current_path(folder);
}
