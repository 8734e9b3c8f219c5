/*
 * Opens report windows with ShowReportWindow and examines them as QApplication lists them among
 * its top-level widgets. One test follows a long report from its first partial state to the full
 * text and a later change of font, the other looks at the font chosen for names with and without
 * combining or Arabic letters. Both need their QApplication before the window and delete the
 * window before the application ends.
 */
#include "shiftwell/widgets/reportwindow.h"

#include <gtest/gtest.h>
#include <QApplication>
#include <QScrollBar>
#include <QTextBlock>
#include <QTextEdit>

namespace {

TEST(ReportWindow, ShowsTheEndOfALongReportFirst) {
    int argumentCount = 0;
    QApplication application(argumentCount, nullptr);
    CBufferString report;
    report.Append("<tt>");
    std::string expected;
    for (int i = 0; i < 1500; ++i) {
        report.AppendFormat("<font color=red>file %d:<br>&nbspFrom: a</font><br>\n", i);
        expected += "file " + std::to_string(i) + ":\n From: a\n";
    }
    report.Append("<h2>SUCCESS!</h2></tt>\n");
    ShowReportWindow("Move Result", report);
    auto* window = qobject_cast<QTextEdit*>(QApplication::topLevelWidgets().value(0));
    ASSERT_TRUE(window);
    EXPECT_TRUE(window->toPlainText().contains("SUCCESS!"));
    // Right after the call the window holds the end of the report but not its start. The start
    // arrives only while events are processed, which is why the loop below runs them until file 0
    // is the first block.
    EXPECT_FALSE(window->toPlainText().contains("file 0:"));

    while (!window->document()->firstBlock().text().startsWith("file 0:")) QApplication::processEvents();
    EXPECT_TRUE(window->toPlainText().startsWith(QString::fromStdString(expected)));
    EXPECT_EQ(window->verticalScrollBar()->value(), window->verticalScrollBar()->maximum());
    // The 1500 entries make 3000 lines, so a maximum of 60,000 takes about 20 pixels a line, which
    // the larger font provides. The view must still be at its end after that new layout.
    window->setStyleSheet("font-size: 40px"); // as the host's may set it, once the window is there
    while (window->verticalScrollBar()->maximum() < 60'000) QApplication::processEvents();
    EXPECT_EQ(window->verticalScrollBar()->value(), window->verticalScrollBar()->maximum());
    delete window;
}

TEST(ReportWindow, ShapesLettersThatNeedIt) {
    int argumentCount = 0;
    QApplication application(argumentCount, nullptr);
    const std::pair<const char*, bool> cases[] = {
        {"caf\u00e9.kmat", false}, {"cafe\u0301.kmat", true}, {"\u0645\u0627\u0621.kmat", true}};
    for (const auto& [name, isShaped] : cases) {
        CBufferString report;
        report.Append(name);
        ShowReportWindow("Move Result", report);
        // Owned here so that each case ends with its window deleted, and value(0) finds the window
        // of the next case.
        const std::unique_ptr<QWidget> window(QApplication::topLevelWidgets().value(0));
        ASSERT_TRUE(window);
        EXPECT_EQ((window->font().styleStrategy() & QFont::PreferNoShaping) == 0, isShaped) << name;
    }
}

} // namespace
