/*
 * Shows the workspace's assets in a list and offers the tool's operations on the selected ones.
 * One table, kOperations, describes them; each row becomes an action of the toolbar, and the
 * list's context menu shows the same actions. A change of the selection enables or disables them,
 * and a triggered one hands the current selection to its method of the system. The connections
 * keep references to host and system, so both must outlive the window. SetToolStyle stands apart
 * and colours the whole application.
 */
#include "app/main_window.h"

#include "shiftwell/ishiftwellsystem.h"
#include "standin/host.h"
#include "standin_ui/assetlist.h"

#include <QAction>
#include <QApplication>
#include <QCursor>
#include <QEvent>
#include <QMenu>
#include <QScreen>
#include <QStyleFactory>
#include <QToolBar>
#include <QToolButton>

namespace {

constexpr struct {
    const char* label;
    const char* icon; // below tools/images/
    // The method that opens the operation's window; all rows need this signature to be called by
    // the same line in AddOperations.
    void (IShiftwellSystem::*open)(const CUtlVector<IAsset*>&);
    // Zero stands for no shortcut.
    Qt::Key key = {};
} kOperations[] = {
    {"Copy...", "common/document", &IShiftwellSystem::OpenCopyDialog},
    {"Move or Rename...", "common/arrow_right", &IShiftwellSystem::OpenMoveDialog},
    {"Replace...", "common/edit", &IShiftwellSystem::OpenReplaceDialog},
    {"Delete...", "common/delete", &IShiftwellSystem::OpenDeleteDialog, Qt::Key_Delete},
    {"Move Unused...", "common/sub_object_reference", &IShiftwellSystem::OpenMoveUnusedDialog},
    {"Statistics...", "assettypes/data", &IShiftwellSystem::OpenStatsDialog},
    {"Reference Graph...", "assetbrowser/reference_visualization", &IShiftwellSystem::OpenReferenceGraph},
};

} // namespace

MainWindow::MainWindow(const StandInHost& host, IShiftwellSystem& system)
    : m_pList(new AssetList(*host.Get<IAssetSystem>(), {})) {
    CUtlString mod;
    system.GetModName(&mod);
    const QString folder = QString::fromStdString(host.GetWorkspace().folder);
    setWindowTitle(tr("%1 - %2").arg(mod.c_str(), folder));
    constexpr QSize kFrame(10, 40); // which the window gets when it opens
    // resize() sets the size without the frame, so the frame is taken off first: of 1024 × 768
    // available, 1014 × 728 remain, and the window becomes 1014 × 700.
    resize(QSize(1100, 700).boundedTo(screen()->availableSize() - kFrame));
    // The window owns the list from here on, so nothing has to delete it.
    setCentralWidget(m_pList);
    m_pList->setContentsMargins(8, 4, 8, 4);
    AddOperations(host, system);
}

// Other programs don't tell which files they add, move and delete.
void MainWindow::changeEvent(QEvent* event) {
    QMainWindow::changeEvent(event);
    // The event comes when the window loses the focus as well as when it gets it; only a return to
    // the window is a reason to look for changed files.
    if (event->type() == QEvent::ActivationChange && isActiveWindow()) m_pList->RefreshSoon();
}

void MainWindow::AddOperations(const StandInHost& host, IShiftwellSystem& system) {
    QToolBar* bar = addToolBar(tr("Operations"));
    bar->setMovable(false);
    bar->setIconSize({20, 20});
    bar->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    bar->setContextMenuPolicy(Qt::PreventContextMenu); // it would offer to hide the bar
    // Qt's own picture of what opens the rest of a bar in a narrow window is black.
    if (auto* rest = bar->findChild<QToolButton*>("qt_toolbar_ext_button"))
        rest->setIcon(QIcon("game:tools/images/common/dropdown_menu_right.png"));
    for (const auto& operation : kOperations) {
        QAction* action =
            bar->addAction(QIcon(QString("game:tools/images/%1.png").arg(operation.icon)), tr(operation.label));
        // Nothing is selected at first. A disabled action ignores its shortcut too, so the Delete
        // key does nothing until SelectionChanged enables it.
        action->setEnabled(false);
        if (operation.key) action->setShortcut(operation.key);
        // The method is copied out of the row, while the selection is read only when the action is
        // triggered. With the window as context, the connection ends with it.
        connect(action, &QAction::triggered, this, [this, &system, open = operation.open] {
            (system.*open)(m_pList->SelectedAssets());
        });
    }
    connect(m_pList, &AssetList::SelectionChanged, this, [this, bar] {
        const bool canAct = !m_pList->SelectedAssets().empty();
        for (QAction* action : bar->actions()) action->setEnabled(canAct);
    });
    connect(m_pList, &AssetList::MenuRequested, this, [this, &host, bar](const QPoint& position) {
        // addActions doesn't take ownership, so the bar's actions survive this menu. exec() waits
        // until it is closed, and takes a position on the screen, not in the list.
        QMenu menu;
        menu.addActions(bar->actions());
        menu.addSeparator();
        host.Get<IAssetBrowserSystem>()->AddAssetActions(&menu, m_pList->SelectedAssets());
        menu.exec(position);
    });
}

void SetToolStyle(QApplication& application) {
    // Fusion paints everything from the palette; a platform's native style may ignore parts of it.
    application.setStyle(QStyleFactory::create("Fusion"));
    const QColor window(54, 54, 54), field(38, 38, 38), text(200, 200, 200), dim(110, 110, 110), selection(85, 94, 113);
    // The order is window text, button, light, dark, mid, text, bright text, base, window.
    QPalette palette(text, window, window.lighter(), field, dim, text, Qt::white, field, window);
    // Lighter by 12 percent: 38 becomes about 42, just enough to tell rows apart.
    palette.setColor(QPalette::AlternateBase, field.lighter(112));
    palette.setColor(QPalette::ToolTipBase, field);
    palette.setColor(QPalette::ToolTipText, text);
    palette.setColor(QPalette::PlaceholderText, dim);
    palette.setColor(QPalette::Highlight, selection);
    palette.setColor(QPalette::HighlightedText, Qt::white);
    palette.setColor(QPalette::Link, QColor(96, 127, 193).lighter());
    // Comes after the constructor, which gives disabled widgets the same text colour as the
    // others.
    for (QPalette::ColorRole role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
        palette.setColor(QPalette::Disabled, role, dim);
    application.setPalette(palette);
}
