// The copy and move window as a user works with it. Data definitions are lists of references here.

#include "shiftwell/rename/renamedialog.h"

#include "copyrename/messagebox.h"
#include "fresh_cache.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "lost_perforce.h"
#include "morv0/files.h"
#include "morv0/kv3text.h"
#include "morv0/tests/temp_folder.h"
#include "shiftwell/rename/renamelistview.h"
#include "shiftwell/rename/renamerow.h"
#include "shiftwell/runs/assetrun.h"
#include "shiftwell/widgets/filterbox.h"
#include "standin/testworkspace.h"

#include <chrono>
#include <filesystem>
#include <gtest/gtest.h>
#include <QApplication>
#include <QCheckBox>
#include <QElapsedTimer>
#include <QLineEdit>
#include <QPointer>
#include <QProgressDialog>
#include <QPushButton>
#include <QScrollBar>
#include <QTextEdit>
#include <QTimer>
#include <QWheelEvent>

namespace {

// Runs a real dialog in the test's own thread. The tests find widgets by the text a user sees,
// press them, and let WaitUntil run the event loop until the work is done. A test creates its
// workspace before it calls Open, because Open reads the assets from it.
class RenameDialog : public testing::Test {
protected:
    // The answer that Open installs captures this fixture, so it must not stay behind for the next
    // test.
    void TearDown() override { g_MessageBoxAnswer = nullptr; }

    // The cache comes first, since FindAsset needs it. Message boxes are answered with "Ok" and
    // their texts gathered in m_Boxes, which isn't cleared here: a test that wants the texts of a
    // later step alone clears it itself.
    void Open(const char* asset, bool isMove) {
        BuildFreshCache();
        g_MessageBoxAnswer = [this](const QString& title, const QString& text) {
            m_Boxes += title + ": " + text + '\n';
            return QMessageBox::Ok;
        };
        m_pDialog = new CQRenameDialog({g_pAssetSystem->FindAsset(asset)}, isMove);
        m_pDialog->show();
        WaitUntil([this] { return Button("Preview.")->isEnabled() || !Rows().empty(); });
    }

    // Gives up after 20 seconds. The assertion leaves just this function, so the test is marked as
    // failed but goes on with its next line.
    static void WaitUntil(const std::function<bool()>& condition) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (!condition()) {
            ASSERT_LT(std::chrono::steady_clock::now(), end);
            QApplication::processEvents(QEventLoop::AllEvents, 10);
            // processEvents leaves out deferred deletes when no event loop runs around it. Without
            // this line a dialog that closes through deleteLater would stay, and waiting for
            // m_pDialog to become null would time out.
            QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        }
        // A few more turns for work that was queued by the time the condition came true.
        for (int turn = 0; turn < 5; ++turn) QApplication::processEvents();
    }

    // The text must match in full, with the dot in "Preview.", or the result is null.
    QPushButton* Button(const char* text) const {
        for (auto* button : m_pDialog->findChildren<QPushButton*>())
            if (button->text() == text) return button;
        return nullptr;
    }
    // Does nothing, and reports nothing, if no box has this text.
    void Check(const char* text, bool isChecked) const {
        for (auto* box : m_pDialog->findChildren<QCheckBox*>())
            if (box->text() == text) box->setChecked(isChecked);
    }
    // Finds a field by what it contains at the moment. After setText the same field must be looked
    // up by its new text, as the tests do with "props/move_to", then "", and so on. If several
    // match, the first one is taken.
    QLineEdit* Field(const char* text) const {
        for (auto* field : m_pDialog->findChildren<QLineEdit*>())
            if (field->text() == text) return field;
        return nullptr;
    }
    std::vector<CQAssetFileToRenameRow*> Rows() const {
        std::vector<CQAssetFileToRenameRow*> rows;
        // isHidden tells whether the row itself was hidden, whatever the state of the windows
        // around it.
        for (auto* row : m_pDialog->findChildren<CQAssetFileToRenameRow*>())
            if (!row->isHidden()) rows.push_back(row);
        return rows;
    }
    // The report of the last run, whose window closes.
    static QString TakeReport() {
        // topLevelWidgets returns a list of its own, so deleting a window inside the loop is fine.
        // The deletion also keeps an old report from being taken for that of the next run. Without
        // a report the text is empty.
        QString report;
        for (QWidget* window : QApplication::topLevelWidgets())
            if (auto* text = qobject_cast<QTextEdit*>(window)) {
                report = text->toPlainText();
                delete text;
            }
        return report;
    }

    // QApplication refers to the count and the array for as long as it lives. Members are
    // destroyed in reverse order, so these three must stay above m_Application.
    int m_nArguments = 1;
    char m_Name[5] = "test";
    char* m_Arguments[2] = {m_Name, nullptr};
    QApplication m_Application{m_nArguments, m_Arguments};
    // Becomes null when the dialog is deleted, which the tests use as the sign that a move is
    // complete. It doesn't own the dialog: a test that ends with the window still open has to
    // delete it.
    QPointer<CQRenameDialog> m_pDialog;
    QString m_Boxes;
};

// house.kdata takes wall.kdata along. shared.tga, which street.kdata names as well, stays where it
// is, and street.kdata stays too but gets the new path of the house.
TEST_F(RenameDialog, MovesFilesAndAllReferencesToThem) {
    const TestWorkspace workspace{{"content/village/props/house.kdata", "props/wall.kdata\nprops/shared.tga\n"},
                                  {"content/village/props/wall.kdata", "props/house.kdata\n"},
                                  {"content/village/props/shared.tga", ""},
                                  {"content/village/street.kdata", "props/house.kdata\nprops/shared.tga\n"}};
    Open("props/house.kdata", true);
    EXPECT_EQ(m_pDialog->windowTitle(), "Asset Move (house.kdata)");
    EXPECT_TRUE(m_Boxes.startsWith("Moved Asset References: ")) << m_Boxes.toStdString();
    // This is the one in street.kdata. wall.kdata names the house too, but it moves along and
    // isn't counted.
    EXPECT_TRUE(m_Boxes.contains("1 additional asset reference to a moved asset was found:"));

    Check("Compile Resulting Resources?", false); // these lists are no documents
    // The suggested folder is the asset's own with "move_to" below it. Once the field is empty,
    // the row's target has no folder at all and reads just "house.kdata".
    ASSERT_TRUE(Field("props/move_to"));
    Field("props/move_to")->setText("");
    EXPECT_TRUE(Field("house.kdata")); // the row follows at once
    Field("")->setText("estate");
    Button("Preview.")->click();
    // The button being visible again is taken as the end of the run, here and in the tests below.
    WaitUntil([this] { return Button("Preview.")->isVisible(); });
    const QString preview = TakeReport();
    EXPECT_TRUE(preview.contains("(PREVIEW)") && preview.contains("SUCCESS!")) << preview.toStdString();
    // A preview reports success but must leave the references as they are and create no folder.
    EXPECT_EQ(workspace.Read("content/village/street.kdata"), "props/house.kdata\nprops/shared.tga\n");
    EXPECT_FALSE(std::filesystem::exists(workspace.NativePath("content/village/estate")));

    // Looking for a file changes nothing.
    for (const char* word : {"shared", ""}) {
        m_pDialog->findChild<CQFilterBox*>()->findChild<QLineEdit*>()->setText(word);
        QApplication::processEvents();
    }
    Button("Go!")->click();
    // After a successful move the dialog closes by itself, so there is nothing to delete at the
    // end.
    WaitUntil([this] { return !m_pDialog; });
    const QString report = TakeReport();
    EXPECT_TRUE(report.contains("SUCCESS!")) << report.toStdString();
    EXPECT_EQ(workspace.Read("content/village/street.kdata"), "estate/house.kdata\nprops/shared.tga\n");
    EXPECT_EQ(workspace.Read("content/village/estate/house.kdata"), "estate/wall.kdata\nprops/shared.tga\n");
    EXPECT_EQ(workspace.Read("content/village/estate/wall.kdata"), "estate/house.kdata\n");
    EXPECT_FALSE(std::filesystem::exists(workspace.NativePath("content/village/props/house.kdata")));
    EXPECT_TRUE(std::filesystem::exists(workspace.NativePath("content/village/props/shared.tga")));
}

TEST_F(RenameDialog, ChangesNothingWhenAFileWasRemovedMeanwhile) {
    const TestWorkspace workspace{{"content/village/house.kdata", "wall.kdata\n"}, {"content/village/wall.kdata", ""}};
    Open("house.kdata", true);
    // Removed behind the back of the asset system, after the dialog has listed the file. The run
    // itself has to notice it, and before it changes the house.
    std::filesystem::remove(workspace.NativePath("content/village/wall.kdata"));
    Button("Go!")->click();
    WaitUntil([this] { return Button("Preview.")->isVisible(); });
    const QString report = TakeReport();
    EXPECT_TRUE(report.contains("ERROR: Source File Does Not Exist") && report.contains("village/wall.kdata"));
    EXPECT_TRUE(report.contains("ERRORS REPORTED!")) << report.toStdString();
    EXPECT_EQ(workspace.Read("content/village/house.kdata"), "wall.kdata\n");
    delete m_pDialog;
}

TEST_F(RenameDialog, AMoveCanBeCancelledAnywhereAndGoneOnWith) {
    // "step" is how the progress text starts when the run is cancelled; the other two say where
    // each file is then. At "Processing 2" the house has its copy and the wall doesn't, at
    // "Updating 2" both have one, and at "Removing 2" the old house is already gone while the old
    // wall is still there.
    const struct {
        const char *step, *house, *wall;
    } cases[] = {{"Checking 2", "old ", "old "},
                 {"Processing 2", "old new", "old "},
                 {"Updating 2", "old new", "old new"},
                 {"Removing 2", "new", "old new"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.step);
        const TestWorkspace workspace{{"content/village/house.kdata", "wall.kdata\n"},
                                      {"content/village/wall.kdata", "house.kdata\n"}, // a circle
                                      {"content/village/street.kdata", "house.kdata\n"}};
        // Gives "old ", "new", "old new" for a file in both places, or an empty text for one in
        // neither.
        const auto find = [&](const std::string& name) {
            const bool isOld = std::filesystem::exists(workspace.NativePath("content/village/" + name));
            const bool isNew = std::filesystem::exists(workspace.NativePath("content/village/move_to/" + name));
            return std::string(isOld ? "old " : "") + (isNew ? "new" : "");
        };
        Open("house.kdata", true);
        Check("Compile Resulting Resources?", false);
        // Drops the boxes from opening, so that the check below sees those of the run alone.
        m_Boxes.clear();
        QTimer canceller;
        // With the dialog as context, the connection ends together with it.
        QObject::connect(&canceller, &QTimer::timeout, m_pDialog, [&] {
            auto* progress = m_pDialog->findChild<QProgressDialog*>();
            if (progress && progress->labelText().startsWith(c.step)) progress->cancel();
        });
        // An interval of 0 fires on each turn of the event loop, so the timer sees the progress
        // text whenever the run lets events through.
        canceller.start(0);
        Button("Go!")->click();
        WaitUntil([this] { return Button("Preview.")->isVisible(); });
        // Otherwise the second run would be cancelled at the same step.
        canceller.stop();
        const QString report = TakeReport();
        EXPECT_TRUE(report.contains("ERROR: Operation Cancelled")) << report.toStdString();
        EXPECT_EQ(find("house.kdata"), c.house);
        EXPECT_EQ(find("wall.kdata"), c.wall);
        const bool hasBegun = QString(c.step) != "Checking 2";
        // The hint how to go on appears once files have been written. When cancelled while
        // checking, nothing has changed and there is nothing to complete.
        EXPECT_EQ(m_Boxes.contains("\"Overwrite Existing Files?\" completes the work"), hasBegun);

        // The first attempt may have left files at the target, which would be in the way of the
        // second. Wherever it stopped, the end must be the same: no old files, and new paths in
        // all three lists.
        Check("Overwrite Existing Files?", true);
        Button("Go!")->click();
        WaitUntil([this] { return !m_pDialog; });
        EXPECT_TRUE(TakeReport().contains("SUCCESS!"));
        EXPECT_EQ(find("house.kdata") + find("wall.kdata"), "newnew");
        EXPECT_EQ(workspace.Read("content/village/street.kdata"), "move_to/house.kdata\n");
        EXPECT_EQ(workspace.Read("content/village/move_to/house.kdata"), "move_to/wall.kdata\n");
        EXPECT_EQ(workspace.Read("content/village/move_to/wall.kdata"), "move_to/house.kdata\n");
    }
}

// A model and its graph name each other, and the old ones name the new ones by then.
TEST_F(RenameDialog, AStoppedMoveIsCompletedInANewWindow) {
    // Builds a real KV3 document, unlike the plain lists elsewhere: a header with the ids of the
    // encoding and the format, then one reference. For a.kmdl the body is { a =
    // resource:"a.kanmgrph" }.
    const auto document = [](const KV3ID_t& format, const char* reference) {
        std::string text = "<!-- kv3 encoding:text:version{";
        text.append(g_KV3Encoding_Text.identifier).append("} format:").append(format.name).append(":version{");
        return text.append(format.identifier).append("} -->\n{ a = resource:\"").append(reference).append("\" }\n");
    };
    const TestWorkspace workspace{{"content/village/a.kmdl", document(g_KV3Format_ModelDoc, "a.kanmgrph")},
                                  {"content/village/a.kanmgrph", document(g_KV3Format_AnimGraph, "a.kmdl")}};
    const auto open = [&](const char* name) {
        Open(name, true);
        Check("Compile Resulting Resources?", false);
    };
    const auto isLeft = [&](const char* name) {
        return std::filesystem::exists(workspace.NativePath(std::string("content/village/") + name));
    };
    open("a.kmdl");
    // Emits the list's signal as if the user had chosen "Move" for all rows, so both files move
    // whatever the dialog proposed for them.
    emit m_pDialog->findChild<CQRenameListView*>()->AllOperationsChosen(FileOp::Move);
    QTimer canceller;
    QObject::connect(&canceller, &QTimer::timeout, m_pDialog, [&] {
        auto* progress = m_pDialog->findChild<QProgressDialog*>();
        if (progress && progress->labelText().startsWith("Removing 2")) progress->cancel();
    });
    canceller.start(0);
    Button("Go!")->click();
    WaitUntil([this] { return Button("Preview.")->isVisible(); });
    canceller.stop();
    TakeReport();
    // The second window must work from what is on disk, with nothing remembered by the first.
    delete m_pDialog;
    // Two unequal booleans mean that exactly one old file is left. Which one depends on the order
    // of the run, so the test doesn't assume it.
    ASSERT_NE(isLeft("a.kmdl"), isLeft("a.kanmgrph"));

    // Opens the one that is left. Its partner exists in move_to alone by now, and must still end
    // up with a correct reference.
    open(isLeft("a.kmdl") ? "a.kmdl" : "a.kanmgrph");
    Check("Overwrite Existing Files?", true);
    ASSERT_TRUE(Button("Go!")->isEnabled());
    Button("Go!")->click();
    WaitUntil([this] { return !m_pDialog; });
    const QString report = TakeReport();
    EXPECT_TRUE(report.contains("SUCCESS!")) << report.toStdString();
    EXPECT_FALSE(isLeft("a.kmdl") || isLeft("a.kanmgrph"));
    // Both new names begin with "move_to/a.k", so one search fits either document.
    for (const char* name : {"a.kmdl", "a.kanmgrph"})
        EXPECT_NE(workspace.Read(std::string("content/village/move_to/") + name).find("resource:\"move_to/a.k"),
                  std::string::npos);
}

// The files there are called like those of the old one, and have not moved.
TEST_F(RenameDialog, AMoveEndsWhenTheHostOpensAnotherWorkspace) {
    const std::pair<std::string, std::string> files[] = {{"content/village/house.kdata", "wall.kdata\n"},
                                                         {"content/village/wall.kdata", ""},
                                                         {"content/village/street.kdata", "house.kdata\n"}};
    const TestWorkspace workspace{files[0], files[1], files[2]};
    const TempFolder other;
    for (const auto& [name, content] : files) other.Put(name, content);
    OpenHostWorkspace();
    Open("house.kdata", true);
    bool hasChanged = false;
    QTimer host;
    // Changes the workspace once, in the middle of removing the old files. From then on a path
    // that is worked out anew would lead to the file of the same name in the other folder.
    // hasChanged keeps later ticks from doing it again.
    QObject::connect(&host, &QTimer::timeout, m_pDialog, [&] {
        auto* progress = m_pDialog->findChild<QProgressDialog*>();
        if (hasChanged || !progress || !progress->labelText().startsWith("Removing 2")) return;
        hasChanged = true;
        SetWorkspaceFolder(other.path);
    });
    host.start(0);
    Button("Go!")->click();
    // Needs both: a run that ended before the change would prove nothing.
    WaitUntil([&] { return hasChanged && !CAssetRun::IsActive(); });
    for (const auto& [name, content] : files) EXPECT_EQ(other.Get(name), content) << name;
    delete m_pDialog;
    // Pairs with OpenHostWorkspace above, after the dialog is gone.
    CloseHostWorkspace();
}

// A box is as high as its text, and "OK" must stay on the screen.
TEST_F(RenameDialog, NamesOnlySomeOfManyCoreFiles) {
    TestWorkspace workspace{{"content/village/map.kdata", ""}};
    std::string names;
    // 25 files, c100 to c124. The box names 20 of them, up to c119, and counts the remaining 5.
    for (int i = 100; i < 125; ++i) {
        const std::string name = "c" + std::to_string(i) + ".tga";
        workspace.Write("content/core/" + name, "");
        names += name + '\n';
    }
    workspace.Write("content/village/map.kdata", names);
    // The files were written after the workspace was set up, so it is opened again before the
    // dialog looks for them.
    workspace.Reopen();
    Open("map.kdata", false);
    emit m_pDialog->findChild<CQRenameListView*>()->AllOperationsChosen(FileOp::Copy);
    WaitUntil([this] { return m_Boxes.contains("Core assets"); });
    EXPECT_TRUE(m_Boxes.contains("c118.tga, c119.tga and 5 others<br>")) << m_Boxes.toStdString();
    delete m_pDialog;
}

TEST_F(RenameDialog, AsksBeforeItWorksWithoutVersionControl) {
    const TestWorkspace workspace({{"content/village/house.kdata", ""}}, true);
    const LostPerforce perforce(0);
    Open("house.kdata", true);
    Check("Compile Resulting Resources?", false);
    m_Boxes.clear();
    Button("Go!")->click(); // the answer isn't "Yes"
    // Checked right after click() without waiting, so the question has to come up before the click
    // returns. Any answer but "Yes" leaves the file and the button as they were.
    EXPECT_TRUE(m_Boxes.contains("Version control can't be reached.")) << m_Boxes.toStdString();
    EXPECT_TRUE(Button("Go!")->isEnabled());
    EXPECT_TRUE(std::filesystem::exists(workspace.NativePath("content/village/house.kdata")));

    // Replaces the answer from Open, so later boxes no longer reach m_Boxes.
    g_MessageBoxAnswer = [](const QString&, const QString&) { return QMessageBox::Yes; };
    Button("Go!")->click();
    WaitUntil([this] { return !m_pDialog; });
    EXPECT_TRUE(TakeReport().contains("SUCCESS!"));
    EXPECT_FALSE(std::filesystem::exists(workspace.NativePath("content/village/house.kdata")));
}

// A run in another window writes them, for example, for which this one waits.
TEST_F(RenameDialog, FilesThatWereSavedMeanwhileFollowToo) {
    const TestWorkspace workspace{{"content/village/house.kdata", ""}};
    Open("house.kdata", true);
    // Writes a new list that names the house and tells the asset system about it, as a save in an
    // editor would.
    const auto save = [&](const std::string& name) {
        workspace.Write("content/village/" + name, "house.kdata\n");
        g_pAssetSystem->NotifyPathChanged(("c:/content/village/" + name).c_str());
    };
    save("street.kdata");
    Check("Compile Resulting Resources?", false);
    Button("Go!")->click();
    // The click has returned but the move isn't finished. This list didn't exist when the run
    // began, and its reference must follow all the same.
    save("alley.kdata");
    WaitUntil([this] { return !m_pDialog; });
    EXPECT_TRUE(TakeReport().contains("SUCCESS!"));
    for (const char* name : {"street", "alley"})
        EXPECT_EQ(workspace.Read("content/village/" + std::string(name) + ".kdata"), "move_to/house.kdata\n");
}

TEST_F(RenameDialog, AMoveIsOverWhenOnlyTheCompileFails) {
    // Compiling stays switched on here, and the text is no document that could be compiled. The
    // files are moved by then, so the window closes as after a success and the report mentions the
    // compile.
    const TestWorkspace workspace{{"content/village/door.kdata", "no document\n"}};
    Open("door.kdata", true);
    Button("Go!")->click();
    WaitUntil([this] { return !m_pDialog; });
    const QString report = TakeReport();
    EXPECT_TRUE(report.contains("Only the compile isn't complete.")) << report.toStdString();
    EXPECT_EQ(workspace.Read("content/village/move_to/door.kdata"), "no document\n");
}

TEST_F(RenameDialog, ShowsALongListThroughFewRows) {
    constexpr int kFiles = 5000;
    TestWorkspace workspace{{"content/village/other.txt", ""}};
    std::string names;
    // Starts at 1, so there are 4999 images, which make 5000 files together with all.kdata.
    for (int i = 1; i < kFiles; ++i) {
        const std::string name = "props/" + std::to_string(i) + ".tga";
        names += name + '\n';
        workspace.Write("content/village/" + name, "");
    }
    workspace.Write("content/village/all.kdata", names);
    workspace.Reopen();
    Open("all.kdata", false);
    ASSERT_FALSE(Rows().empty());
    // The number of row widgets must depend on what fits into the window, not on the number of
    // files.
    EXPECT_LT(m_pDialog->findChildren<CQAssetFileToRenameRow*>().size(), 50);

    // Takes the second word of the field that contains " mod '", which is the row's number, such
    // as "#10/5000".
    const auto source = [](const CQAssetFileToRenameRow* row) {
        QString text;
        for (auto* field : row->findChildren<QLineEdit*>())
            if (field->text().contains(" mod '")) text = field->text();
        return text.section(' ', 1, 1);
    };
    auto* bar = m_pDialog->findChild<QScrollBar*>();
    bar->setValue(bar->maximum());
    EXPECT_EQ(source(Rows().back()), "#5000/5000");
    // Value 7 puts #8 at the top, as the numbers start at 1. One wheel notch over the list and one
    // over the bar move on by one row each, so #10 is at the top afterwards.
    bar->setValue(7);
    for (QWidget* place : std::initializer_list<QWidget*>{m_pDialog->findChild<CQRenameListView*>(), bar}) {
        // An angle of -120 is one notch downwards.
        QWheelEvent notch({}, {}, {}, {0, -120}, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
        QApplication::sendEvent(place, &notch);
    }
    EXPECT_EQ(source(Rows().front()), "#10/5000");

    Check("Replace:", true);
    // The replacement is set first. The search text then changes the targets of all 4999 images
    // with a single setText, and that is the one being timed.
    Field("all.kdata_2")->setText("trees");
    QElapsedTimer keystroke;
    keystroke.start();
    Field("all.kdata")->setText("props");
    EXPECT_LT(keystroke.elapsed(), 3000); // some 20 on a quiet machine, and more under sanitizers
    // With all.kdata as #1, props/9.tga is #10, the row that was scrolled to the top, so its new
    // target has to be in a visible field.
    EXPECT_TRUE(Field("trees/9.tga"));
    delete m_pDialog;
}

TEST_F(RenameDialog, ACopyLeavesTheWindowReadyForTheNextOne) {
    const TestWorkspace workspace{{"content/village/door.kdata", "wood.tga\n"},
                                  {"content/village/wood.tga", "oak"},
                                  {"content/village/gate.kdata", "door.kdata\n"}};
    Open("door.kdata", false);
    EXPECT_FALSE(Button("Go!")->isEnabled()) << "the files would land on themselves";
    Check("Compile Resulting Resources?", false);
    // This box must be checked for a copy to use the folder. Its field starts empty, so Field("")
    // finds it.
    Check("Destination Folder:", true);
    Field("")->setText("new");
    workspace.Write("content/village/latch.tga", "");
    // The copy must be made from the text as it is now, not as it was when the window opened.
    workspace.Write("content/village/door.kdata", "wood.tga\n./latch.tga\n"); // while the window is open
    Button("Go!")->click();
    WaitUntil([this] { return Button("Enable Re-Run")->isVisible(); });
    EXPECT_TRUE(TakeReport().contains("SUCCESS!"));
    // wood.tga is copied too, so its reference leads to the copy. latch.tga came too late for the
    // list and stays, and "./" would mean the new folder from there, so the path is written out in
    // full.
    EXPECT_EQ(workspace.Read("content/village/new/door.kdata"), "new/wood.tga\nlatch.tga\n");
    // A copy leaves the original and those who refer to it alone, so gate.kdata still names the
    // old door.
    EXPECT_EQ(workspace.Read("content/village/door.kdata"), "wood.tga\n./latch.tga\n");
    EXPECT_EQ(workspace.Read("content/village/gate.kdata"), "door.kdata\n");
    // After a copy the button stays locked until "Enable Re-Run" is pressed, and even then until
    // the target is free: "new" is taken by the first copies, "newer" isn't.
    EXPECT_FALSE(Button("Go!")->isEnabled());

    Button("Enable Re-Run")->click();
    EXPECT_FALSE(Button("Go!")->isEnabled()) << "the copies are in the way";
    Field("new")->setText("newer");
    EXPECT_TRUE(Button("Go!")->isEnabled());
    delete m_pDialog;
}

} // namespace
