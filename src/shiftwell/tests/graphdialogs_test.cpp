// The delete and replace windows, driven as a user does it. Data definitions are lists of references here.

#include "copyrename/messagebox.h"
#include "fresh_cache.h"
#include "iface/assetbrowser.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "shiftwell/deletereplace/deletedialog.h"
#include "shiftwell/deletereplace/replacedialog.h"
#include "shiftwell/referencegraph/graphitems.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>
#include <map>
#include <QApplication>
#include <QContextMenuEvent>
#include <QElapsedTimer>
#include <QMenu>
#include <QPushButton>
#include <QScreen>
#include <QTextEdit>
#include <QTimer>

namespace {

// Each test gets its own application, workspace and cache, so what one test deletes or marks
// doesn't reach the next. Members are built in the order of their declaration before the
// constructor's body runs. So the cache is made from files that are already there, and the
// destructor's body still has a living application to work with.
class GraphDialogs : public testing::Test {
protected:
    GraphDialogs() {
        // A real box would wait for a user, so the hook answers OK at once and keeps the title for
        // the test to compare. It captures `this`, which is why the destructor takes it away
        // again.
        g_MessageBoxAnswer = [this](const QString& title, const QString&) {
            m_Boxes += title;
            return QMessageBox::Ok;
        };
        BuildFreshCache();
    }
    ~GraphDialogs() override {
        g_MessageBoxAnswer = nullptr;
        // Open() leaves its dialogs on the heap, and they are collected here. Widgets have to go
        // before the QApplication, which is destroyed with the other members after this body.
        for (QWidget* window : QApplication::topLevelWidgets()) delete window;
    }

    // Runs the event loop until the condition holds or twenty seconds have passed, since the graph
    // is filled while events are processed. A failed ASSERT leaves only this function: the test
    // counts as failed, but its caller goes on.
    static void WaitFor(const std::function<bool()>& condition) {
        QElapsedTimer timer;
        for (timer.start(); !condition() && timer.elapsed() < 20'000;) QApplication::processEvents();
        ASSERT_TRUE(condition());
    }
    // Returns once the graph has boxes, because the handlers and menus that the tests ask for come
    // with them. The fixture's destructor deletes the dialog.
    template <class Dialog> Dialog* Open(std::initializer_list<const char*> names) {
        CUtlVector<IAsset*> assets;
        for (const char* name : names) assets.push_back(g_pAssetSystem->FindAsset(name));
        auto* dialog = new Dialog;
        dialog->SetAssets(assets);
        dialog->show();
        WaitFor([&] { return !dialog->GetGraph().boxes.empty(); });
        return dialog;
    }
    // The text must match exactly, full stop included. click() does nothing on a disabled button,
    // and without a match nothing happens either, so a test notices a missed press only by its
    // missing effects.
    static void Press(QWidget* dialog, const char* text) {
        for (QPushButton* button : dialog->findChildren<QPushButton*>())
            if (button->text() == text) button->click();
    }
    // What the menu of an asset says; `choice` is carried out.
    static QString Menu(CQAssetGraphDialog* dialog, const char* name, const char* choice = "") {
        QMenu menu;
        // Handlers may be null. The name must equal the handler's whole m_sFileName, so a file
        // that is listed with its path isn't found by its bare name. Without a match the menu
        // stays empty, and so does the result.
        for (CCopyRename_Base* handler : dialog->GetGraph().handlers)
            if (handler && handler->m_sFileName == name)
                dialog->findChild<CQMarkGraphView*>()->FillMenu(&menu, handler);
        QString texts;
        for (QAction* action : menu.actions()) {
            // Entries that can be clicked stand in brackets, mere notes stand without, and each
            // gets a line. That is why the tests cut out single lines with section(): 0, 0 is the
            // first one and 0, 1 the first two.
            if (!action->isSeparator())
                texts += (action->isEnabled() ? "[" + action->text() + "]" : action->text()) + '\n';
            if (action->text() == choice) action->trigger();
        }
        // An action may leave work to the event loop, and that work may queue more. A few rounds
        // let it settle before the caller looks at the dialog again.
        for (int i = 0; i < 3; ++i) QApplication::processEvents();
        return texts;
    }
    // The window is found by its title alone, and the cast relies on result windows being text
    // edits. Without such a window the text is empty, so a search for a message in it fails.
    static QString Report(const char* title) {
        for (QWidget* window : QApplication::topLevelWidgets())
            if (window->windowTitle() == title) return static_cast<QTextEdit*>(window)->toPlainText();
        return {};
    }

    // QApplication keeps a reference to this count, so it is declared first and outlives the
    // application.
    int m_nArguments = 0;
    QApplication m_Application{m_nArguments, nullptr};
    // The house needs the door, the door needs wood and handle, and gate and chest need wood. So
    // the handle belongs to the door alone, while wood is shared by three files. The chest lies in
    // `core` and can't be changed.
    TestWorkspace m_Workspace{{"content/village/door.kdata", "wood.kdata\nhandle.kdata\n"},
                              {"content/village/wood.kdata", ""},
                              {"content/village/handle.kdata", ""},
                              {"content/village/gate.kdata", "wood.kdata\n"},
                              {"content/village/house.kdata", "door.kdata\n"},
                              {"content/core/chest.kdata", "wood.kdata\n"}};
    QStringList m_Boxes;
};

// Goes the whole way of a deletion: marks, remap, preview, run. Deleting the door takes the handle
// along, since nobody else needs it, and leaves wood, which others still use.
TEST_F(GraphDialogs, DeleteWithRemap) {
    auto* dialog = Open<CQAssetDeleteDialog>({"door.kdata"});
    EXPECT_EQ(Menu(dialog, "handle.kdata").section('\n', 0, 0), "handle.kdata will be DELETED");
    // Three files refer to wood, but the door is itself about to go, which leaves gate and chest:
    // 2.
    EXPECT_EQ(
        Menu(dialog, "wood.kdata").section('\n', 0, 1),
        "wood.kdata will NOT be deleted\nNote: There are 2 references to this asset that would break if deleted.");
    EXPECT_EQ(Menu(dialog, "house.kdata"),
              "WARNING: References assets marked for DELETION!.\n[Mark Asset For Deletion]\n");

    Menu(dialog, "door.kdata", "Remap references to this asset...");
    CQRemapDialog* remap = dialog->GetRemapDialog();
    ASSERT_TRUE(remap);
    EXPECT_LE(remap->height(), remap->screen()->size().height());
    remap->GetBrowser()->SelectAsset(g_pAssetSystem->FindAsset("gate.kdata"), true);
    remap->accept();
    // Accepting closes the remap dialog, and the window no longer hands out a pointer to it.
    EXPECT_FALSE(dialog->GetRemapDialog());

    Press(dialog, "Preview.");
    // A preview writes nothing, so the house still names the door. Only the run after it puts in
    // the gate.
    EXPECT_EQ(m_Workspace.Read("content/village/house.kdata"), "door.kdata\n");
    Press(dialog, "Go!");
    EXPECT_EQ(m_Workspace.Read("content/village/house.kdata"), "gate.kdata\n");
    EXPECT_FALSE(g_pFullFileSystem->FileExists("door.kdata", "CONTENT"));
    EXPECT_FALSE(g_pFullFileSystem->FileExists("handle.kdata", "CONTENT"));
    EXPECT_TRUE(g_pFullFileSystem->FileExists("wood.kdata", "CONTENT"));
    EXPECT_TRUE(Report("Delete Result").contains("SUCCESS!"));
    EXPECT_EQ(m_Boxes, QStringList());
}

// The shed is written after the graph was loaded, so no box or mark exists for it. The run must
// find it all the same: its reference to the door is remapped, and its reference to the handle
// saves that file from deletion.
TEST_F(GraphDialogs, DeleteHeedsFilesThatWereSavedMeanwhile) {
    auto* dialog = Open<CQAssetDeleteDialog>({"door.kdata"});
    // The door is the only chosen asset and its handler comes first. Calling the callback directly
    // leaves out the remap dialog.
    dialog->OnRemapChosen(dialog->GetGraph().handlers.front(), "gate.kdata");
    m_Workspace.Write("content/village/shed.kdata", "door.kdata\nhandle.kdata\n");
    g_pAssetSystem->NotifyPathChanged("c:/content/village/shed.kdata");
    Press(dialog, "Go!");
    EXPECT_EQ(m_Workspace.Read("content/village/shed.kdata"), "gate.kdata\nhandle.kdata\n");
    EXPECT_TRUE(g_pFullFileSystem->FileExists("handle.kdata", "CONTENT")); // was only the door's before
    EXPECT_FALSE(g_pFullFileSystem->FileExists("door.kdata", "CONTENT"));
}

// The reverse of the test before: the door drops its reference after loading, so nobody needs the
// handle when the run starts. It was shown as deleted and is still deleted, and a preview in
// between doesn't change the mark.
TEST_F(GraphDialogs, DeletesWhatItShowsAlthoughTheDoorNeedsItNoMore) {
    auto* dialog = Open<CQAssetDeleteDialog>({"door.kdata"});
    m_Workspace.Write("content/village/door.kdata", "wood.kdata\n");
    g_pAssetSystem->NotifyPathChanged("c:/content/village/door.kdata");
    Press(dialog, "Preview.");
    EXPECT_EQ(Menu(dialog, "handle.kdata").section('\n', 0, 0), "handle.kdata will be DELETED");
    Press(dialog, "Go!");
    EXPECT_FALSE(g_pFullFileSystem->FileExists("handle.kdata", "CONTENT"));
}

TEST_F(GraphDialogs, EachClickOpensOneMenu) {
    auto* dialog = Open<CQAssetDeleteDialog>({"door.kdata"});
    auto* view = dialog->findChild<CQMarkGraphView*>();
    // Any box will do. The type is checked because links are items of the scene too, and the last
    // box found wins.
    QPoint place;
    for (const QGraphicsItem* item : view->scene()->items())
        if (item->type() == CQAssetGraphItem::Type) place = view->mapFromScene(item->sceneBoundingRect().center());
    int menus = 0;
    QTimer timer;
    // With an interval of 0 the timer also fires inside a menu's own event loop. There it counts
    // the menu and closes it, and without that a blocking menu would never return.
    QObject::connect(&timer, &QTimer::timeout, [&] {
        if (QWidget* menu = QApplication::activePopupWidget()) ++menus, menu->close();
    });
    timer.start(0);
    // Two left clicks in a row show that a closed menu doesn't swallow the next click, and the
    // last one shows the same after a right click. A right click sends two context menu events
    // here, one after the press and one after the release, and must still open a single menu.
    for (const Qt::MouseButton button : {Qt::LeftButton, Qt::LeftButton, Qt::RightButton, Qt::LeftButton}) {
        const int before = menus;
        const QPoint global = view->viewport()->mapToGlobal(place);
        for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            QMouseEvent event(type, place, global, button, button, Qt::NoModifier);
            QApplication::sendEvent(view->viewport(), &event);
            if (button != Qt::RightButton) continue; // some systems ask with the press, others with the release
            QContextMenuEvent menu(QContextMenuEvent::Mouse, place, global);
            QApplication::sendEvent(view->viewport(), &menu);
        }
        QApplication::processEvents();
        EXPECT_EQ(menus, before + 1);
    }
}

// No asset has the name of such a file, so the host has nothing to add.
TEST_F(GraphDialogs, HiddenFilesHaveAMenu) {
    // The file in `village` hides this one of the same name, so asset lookup by name can't reach
    // it. The workspace is reopened and the cache rebuilt, in this order, so that the graph
    // includes it.
    m_Workspace.Write("content/core/gate.kdata", "wood.kdata\n");
    m_Workspace.Reopen();
    BuildFreshCache();
    auto* dialog = Open<CQAssetDeleteDialog>({"wood.kdata"});
    auto* view = dialog->findChild<CQMarkGraphView*>();
    QStringList actions;
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, [&] {
        QWidget* menu = QApplication::activePopupWidget();
        if (!menu) return;
        for (const QAction* action : menu->actions()) actions += action->text();
        menu->close();
    });
    timer.start(0);
    for (const QGraphicsItem* item : view->scene()->items()) {
        if (item->type() != CQAssetGraphItem::Type) continue;
        const int box = static_cast<const CQAssetGraphItem*>(item)->m_nBox;
        // A hidden file is listed with its path, while the visible one is plain "gate.kdata"
        // without a slash. The ending therefore picks just the hidden one.
        if (!dialog->GetGraph().handlers[box]->m_sFileName.ends_with("/gate.kdata")) continue;
        const QPoint place = view->mapFromScene(item->sceneBoundingRect().center());
        QContextMenuEvent menu(QContextMenuEvent::Mouse, place, view->viewport()->mapToGlobal(place));
        // No events are processed after this, so the timer can read the entries only while the
        // menu runs a loop of its own inside this call.
        QApplication::sendEvent(view->viewport(), &menu);
    }
    EXPECT_TRUE(actions.contains("Mark Asset For Deletion")) << actions.join(", ").toStdString();
}

// With the door remapped to the handle, the handle is needed and loses its mark. When it then
// vanishes from the disk, the run must refuse as a whole and leave door, mark and remap as they
// were. Once the file is back, a second press succeeds without choosing anything again.
TEST_F(GraphDialogs, ARunThatIsRefusedKeepsTheMarks) {
    auto* dialog = Open<CQAssetDeleteDialog>({"door.kdata"});
    EXPECT_EQ(Menu(dialog, "handle.kdata").section('\n', 0, 0), "handle.kdata will be DELETED");
    dialog->OnRemapChosen(dialog->GetGraph().handlers.front(), "handle.kdata");
    EXPECT_EQ(Menu(dialog, "handle.kdata").section('\n', 0, 0), "handle.kdata will NOT be deleted");
    g_pFullFileSystem->RemoveFile("c:/content/village/handle.kdata"); // by somebody else
    g_pAssetSystem->NotifyPathChanged("c:/content/village/handle.kdata");
    Press(dialog, "Go!");
    EXPECT_TRUE(g_pFullFileSystem->FileExists("door.kdata", "CONTENT"));
    EXPECT_TRUE(Report("Delete Result").contains("ERRORS REPORTED!"));
    EXPECT_EQ(Menu(dialog, "door.kdata").section('\n', 0, 0), "door.kdata will be DELETED");
    m_Workspace.Write("content/village/handle.kdata", "");
    g_pAssetSystem->NotifyPathChanged("c:/content/village/handle.kdata");
    Press(dialog, "Go!");
    EXPECT_FALSE(g_pFullFileSystem->FileExists("door.kdata", "CONTENT"));
    EXPECT_EQ(m_Workspace.Read("content/village/house.kdata"), "handle.kdata\n");
}

TEST_F(GraphDialogs, BoxesTellWhatWillHappen) {
    auto* dialog = Open<CQAssetDeleteDialog>({"wood.kdata"});
    // Gives each box its icon and fill color, then adds the color of each link that starts at it,
    // that is, of its references. "edit #000050 #0000ff" is thus an edited file with a blue link.
    // Wood refers to nothing and gets no third part.
    const auto describe = [&] {
        std::map<std::string, std::string> looks;
        for (const GraphBox_t& box : dialog->GetGraph().boxes)
            looks[box.label] = K_FileBase(box.look.icon) + ' ' + QColor(box.look.fill).name().toStdString();
        for (const GraphLink_t& link : dialog->GetGraph().links)
            looks[dialog->GetGraph().boxes[link.ends.from].label] += ' ' + QColor(link.color).name().toStdString();
        return looks;
    };
    using Looks = std::map<std::string, std::string>;
    EXPECT_EQ(describe(),
              (Looks{{"wood.kdata", "delete #005000"},
                     {"door.kdata", "icon_error #500000 #ff0000"},
                     {"gate.kdata", "icon_error #500000 #ff0000"},
                     {"chest.kdata", "icon_error #500000 #ff0000"}}));
    // The remap turns the links blue and the files that can be edited follow. The chest's link
    // turns blue as well, but its box keeps the error because the file can't be written.
    dialog->OnRemapChosen(dialog->GetGraph().handlers.front(), "handle.kdata");
    QApplication::processEvents();
    EXPECT_EQ(describe(),
              (Looks{{"wood.kdata", "delete #005000"},
                     {"door.kdata", "edit #000050 #0000ff"},
                     {"gate.kdata", "edit #000050 #0000ff"},
                     {"chest.kdata", "icon_error #500000 #0000ff"}})); // read-only
    Menu(dialog, "wood.kdata", "Undo delete");
    EXPECT_EQ(describe(),
              (Looks{{"wood.kdata", "document #000000"},
                     {"door.kdata", "document #000000 #c8c8c8"},
                     {"gate.kdata", "document #000000 #c8c8c8"},
                     {"chest.kdata", "icon_warning #000000 #c8c8c8"}}));
}

// The house isn't part of wood's graph at first, since it refers only to the door. Marking the
// door makes it a second chosen asset, and its own referrers have to be loaded, which is what the
// wait is for.
TEST_F(GraphDialogs, ReferrersMarkedLaterShowTheirOwnReferrers) {
    auto* dialog = Open<CQAssetDeleteDialog>({"wood.kdata"});
    Menu(dialog, "door.kdata", "Mark Asset For Deletion");
    WaitFor([&] { return dialog->GetGraph().chosen.size() == 2; });
    EXPECT_EQ(dialog->windowTitle(), "Delete Asset Tree: Multiple Assets:");
    EXPECT_EQ(Menu(dialog, "house.kdata").section('\n', 0, 0), "WARNING: References assets marked for DELETION!.");
    Menu(dialog, "door.kdata", "Undo delete");
    EXPECT_EQ(Menu(dialog, "door.kdata").section('\n', 0, 0), "door.kdata will NOT be deleted");
}

// Here the marks choose which referrers are changed. The gate is taken out and stays as it is, the
// chest can't be written and is left alone without spoiling the success, and the shed, unknown to
// the window, is changed too.
TEST_F(GraphDialogs, ReplaceChangesMarkedReferrers) {
    auto* dialog = Open<CQAssetReplaceDialog>({"wood.kdata"});
    ASSERT_TRUE(dialog->GetRemapDialog());
    Press(dialog, "Go!"); // the remap dialog comes first
    EXPECT_EQ(Menu(dialog, "chest.kdata").section('\n', 1, 1), "Warning: Read only asset.");
    dialog->GetRemapDialog()->GetBrowser()->SelectAsset(g_pAssetSystem->FindAsset("handle.kdata"), true);
    dialog->GetRemapDialog()->accept();
    Menu(dialog, "gate.kdata", "Undo replacement");
    m_Workspace.Write("content/village/shed.kdata", "wood.kdata\n"); // nobody could mark it
    g_pAssetSystem->NotifyPathChanged("c:/content/village/shed.kdata");
    Press(dialog, "Go!");
    EXPECT_EQ(m_Workspace.Read("content/village/shed.kdata"), "handle.kdata\n");
    // Only the reference to wood is exchanged. The door named the handle already, and the two
    // equal lines aren't merged.
    EXPECT_EQ(m_Workspace.Read("content/village/door.kdata"), "handle.kdata\nhandle.kdata\n");
    EXPECT_EQ(m_Workspace.Read("content/village/gate.kdata"), "wood.kdata\n");
    EXPECT_EQ(m_Workspace.Read("content/core/chest.kdata"), "wood.kdata\n");
    EXPECT_TRUE(Report("Replace Result").contains("SUCCESS!"));
}

// Rejecting the remap dialog leaves the window open without a replacement. Pressing the button
// must then give a report that says so, instead of a success with nothing done.
TEST_F(GraphDialogs, ReplacingNeedsAReplacement) {
    auto* dialog = Open<CQAssetReplaceDialog>({"wood.kdata"});
    dialog->GetRemapDialog()->reject();
    Press(dialog, "Go!");
    const QString report = Report("Replace Result");
    EXPECT_TRUE(report.contains("No replacement asset is selected")) << report.toStdString();
    EXPECT_FALSE(report.contains("SUCCESS!"));
}

TEST_F(GraphDialogs, ClosesTogetherWithItsRemapDialog) {
    auto* dialog = Open<CQAssetReplaceDialog>({"wood.kdata"});
    const QPointer<QWidget> remap = dialog->GetRemapDialog();
    ASSERT_TRUE(remap);
    dialog->close();
    // Objects given to deleteLater() go only when their DeferredDelete event is delivered, so it
    // is sent by hand. The QPointer turns null when the remap dialog is destroyed.
    QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_FALSE(remap);
}

// With an empty choice there is no root asset to work on. The buttons are disabled, so Go() is
// called directly to show that it copes with that as well.
TEST_F(GraphDialogs, NothingChosen) {
    CQAssetDeleteDialog dialog;
    dialog.SetAssets({});
    dialog.show();
    for (QPushButton* button : dialog.findChildren<QPushButton*>()) EXPECT_FALSE(button->isEnabled());
    dialog.Go(false);
}

TEST_F(GraphDialogs, ChoosingTheAssetItselfCancels) {
    CCopyRename_LoadContext context("wood.kdata");
    struct Answer : IRemapCallbacks {
        // A null handler is the sign for a cancelled choice, so the name is used only with a
        // handler.
        void OnRemapChosen(CCopyRename_Base* handler, const char* newName) override {
            texts += QString(handler ? newName : "cancelled");
        }
        QStringList texts;
    } answer;
    CQRemapDialog dialog(context.GetRootHandler(), "", &answer);
    EXPECT_EQ(dialog.GetBrowser()->GetSelectedAsset()->GetName(), std::string("wood.kdata"));
    // The browser starts with the asset itself selected, and replacing it by itself would change
    // nothing, so this counts as cancelled. Another asset is reported by name, and closing the
    // window cancels again: three answers from one dialog.
    dialog.accept();
    dialog.GetBrowser()->SelectAsset(g_pAssetSystem->FindAsset("gate.kdata"), true);
    dialog.accept();
    dialog.show();
    dialog.close();
    EXPECT_EQ(answer.texts, QStringList({"cancelled", "gate.kdata", "cancelled"}));
}

} // namespace
