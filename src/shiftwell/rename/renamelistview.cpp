/*
 * Shows a long file list with only as many row widgets as fit into the window. ShowList keeps
 * pointers to the list and the filter, and UpdateRows fills the rows from them whenever a list is
 * passed in, the scroll bar moves or the widget is resized. A row has no line of its own: the
 * scroll bar's value plus the row's place gives the line, both for drawing and for the signals
 * that are passed on. The list is read-only here, so choices and typed names only leave as
 * signals.
 */
#include "shiftwell/rename/renamelistview.h"

#include "copyrename/nestedloop.h"
#include "iface/assetbrowser.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "shiftwell/rename/renamerow.h"
#include "shiftwell/widgets/rowscrollbar.h"

#include <algorithm>
#include <QCursor>
#include <QHBoxLayout>
#include <QLabel>
#include <QMenu>
#include <QPushButton>

namespace {

// The order is that of the first three columns. CQAssetFileToRenameRow creates its radio buttons
// as Copy, Move, Keep too, so a change here without one there would put a head above the wrong
// buttons.
constexpr struct {
    const char* label;
    const char* toolTip;
    FileOp operation;
} kOperations[] = {
    {"Copy", "Copy (Leave original intact. P4 branch or filesystem copy.)", FileOp::Copy},
    {"Move", "Move/Rename (P4 branch or filesystem copy, and P4 delete or recycle original.)", FileOp::Move},
    {"Keep", "Keep (Keep source file and leave references to it unchanged.)", FileOp::Keep},
};

QLabel* CreateHead(const QString& text) {
    auto* label = new QLabel(text);
    QFont font = label->font();
    font.setPixelSize(15);
    font.setBold(true);
    label->setFont(font);
    label->setAlignment(Qt::AlignCenter);
    return label;
}

} // namespace

CQRenameListView::CQRenameListView(bool isMove, QWidget* parent)
    : QWidget(parent), m_pRowArea(new QWidget), m_pScrollBar(new RowScrollBar) {
    // The rows follow the height of the window, and never the other way round.
    m_pRowArea->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Ignored);
    // The Ignored policy leaves the size hint of the rows out of account, so this minimum is what
    // keeps the area from shrinking to nothing.
    m_pRowArea->setMinimumHeight(60);
    m_pRowLayout = new QVBoxLayout(m_pRowArea);
    m_pRowLayout->setContentsMargins(0, 0, 0, 0);
    m_pRowLayout->setSpacing(1);
    // Takes up the height below the last row. AddRow inserts each row before it, so the rows stay
    // at the top.
    m_pRowLayout->addStretch();

    auto* columns = new QVBoxLayout;
    columns->addWidget(CreateHeads(isMove));
    columns->addWidget(m_pRowArea, 1);
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addLayout(columns, 1);
    layout->addWidget(m_pScrollBar);

    m_pScrollBar->hide();
    connect(m_pScrollBar, &QScrollBar::valueChanged, this, &CQRenameListView::UpdateRows);
}

QWidget* CQRenameListView::CreateHeads(bool isMove) {
    std::array<QWidget*, 6> heads;
    for (int i = 0; i < 3; ++i) {
        const auto& operation = kOperations[i];
        // Only "Move" depends on the mode: when copying, its button stays in its column as a
        // disabled "n/a", so the other columns keep their places.
        const bool isOffered = isMove || operation.operation != FileOp::Move;
        auto* button = new QPushButton(isOffered ? tr(operation.label) : tr("n/a"));
        button->setToolTip(tr(operation.toolTip));
        button->setEnabled(isOffered);
        // Capturing the entry by reference is fine, since kOperations is static and outlives the
        // button.
        connect(
            button, &QPushButton::clicked, this, [this, &operation] { emit AllOperationsChosen(operation.operation); });
        heads[i] = button;
    }
    heads[3] = CreateHead(tr("Source"));
    heads[4] = new QWidget;
    heads[4]->setFixedWidth(16);
    heads[5] = CreateHead(tr("Destination"));
    auto* widget = new QWidget;
    CQAssetFileToRenameRow::CreateColumns(widget, heads);
    return widget;
}

void CQRenameListView::ShowList(const RenameList& list, const NameFilter& filter, bool colorizeDuplicates) {
    m_pList = &list;
    m_pFilter = &filter;
    m_bColorize = colorizeDuplicates;
    UpdateRows();
}

// Appends one row widget and wires it once. Rows are reused for other lines while scrolling and
// are never removed, only hidden by UpdateRows.
void CQRenameListView::AddRow() {
    auto* row = new CQAssetFileToRenameRow;
    const int index = int(m_Rows.size());
    const auto line = [this, index] { return m_pScrollBar->value() + index; };
    connect(row, &CQAssetFileToRenameRow::OperationChosen, this, [=, this](FileOp operation) {
        emit OperationChosen(line(), operation);
    });
    connect(row, &CQAssetFileToRenameRow::SwitchClicked, this, [=, this] { emit SwitchClicked(line()); });
    connect(
        row, &CQAssetFileToRenameRow::NameLocked, this, [=, this](bool isTyped) { emit NameLocked(line(), isTyped); });
    connect(row, &CQAssetFileToRenameRow::NameTyped, this, [=, this](const QString& name) {
        emit NameTyped(line(), name);
    });
    connect(row, &CQAssetFileToRenameRow::MenuRequested, this, [=, this] { ShowAssetMenu(line()); });
    m_pRowLayout->insertWidget(index, row);
    m_Rows.push_back(row);
}

void CQRenameListView::UpdateRows() {
    if (!m_pList) return;
    if (m_Rows.empty()) AddRow();
    // Needs a real row to measure, which is why the first one is created even for an empty list.
    const int rowHeight = m_Rows[0]->sizeHint().height() + m_pRowLayout->spacing();
    const int count = m_pList->lines.Count();
    const int visible = std::min(count, std::max(1, m_pRowArea->height() / rowHeight));
    while (int(m_Rows.size()) < visible) AddRow();

    {
        // setRange may move the value, and valueChanged is connected to this very method. The rows
        // are filled below anyway, with the value that results.
        const QSignalBlocker blocker(m_pScrollBar);
        m_pScrollBar->setRange(0, count - visible); // also leads back from behind the end
        m_pScrollBar->setPageStep(std::max(1, visible));
        m_pScrollBar->setVisible(count > visible);
    }
    const int first = m_pScrollBar->value();
    for (int i = 0; i < int(m_Rows.size()); ++i) {
        m_Rows[i]->setVisible(i < visible);
        if (i < visible)
            m_Rows[i]->Show(m_pList->lines[first + i], GetRenameLook(*m_pList, first + i, *m_pFilter, m_bColorize));
    }
}

void CQRenameListView::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    layout()->activate(); // the room for the rows counts, and not what it was
    UpdateRows();
}

void CQRenameListView::wheelEvent(QWheelEvent* event) { m_pScrollBar->wheelEvent(event); }

void CQRenameListView::ShowAssetMenu(int line) {
    // Headings have no handler, so they get no menu, like files that the asset system doesn't
    // find.
    const CCopyRename_Base* file = m_pList->lines[line].handler;
    IAsset* asset = file ? g_pAssetSystem->FindAsset(file->m_sFileName.c_str()) : nullptr;
    if (!asset || !g_pAssetBrowserSystem) return;
    // The menu is owned here. The loop object is declared after it and so is destroyed before it.
    // Nothing of the list is read once exec returns.
    const std::unique_ptr<QMenu> menu(g_pAssetBrowserSystem->CreateAssetContextMenu({asset}));
    if (!menu) return;
    const NestedLoop loop(this, menu.get());
    menu->exec(QCursor::pos());
}
