/*
 * Shows the entries of a provider as a scrolling grid, with widgets just for the rows in view and
 * a little more. UpdateLayout works out the columns, slots and scroll range, and UpdatePanels then
 * assigns entries to the slots, again after each scroll. The event filter takes the mouse events
 * of the panels and turns them into scrolling, selection and signals, while highlights and
 * selection frames are painted on the viewport behind the panels.
 */
#include "shiftwell/widgets/gridview.h"

#include "shiftwell/widgets/stylecolors.h"

#include <algorithm>
#include <QApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>

static constexpr int kCaptionHeight = 32;

CQBaseGridView::CQBaseGridView(QWidget* parent, IGridViewWidgetProvider* provider)
    : QAbstractScrollArea(parent), m_pProvider(provider) {
    provider->SetParentWidget(viewport());
    setBackgroundRole(QPalette::NoRole);
    viewport()->setBackgroundRole(QPalette::NoRole);
}

void CQBaseGridView::SetPanelSize(int width, int height) {
    m_nPanelWidth = width;
    // Callers give the height without the caption, which is added here.
    m_nPanelHeight = height + kCaptionHeight;
    UpdateLayout();
}

void CQBaseGridView::SetSpacing(int spacing) {
    m_nSpacing = spacing;
    UpdateLayout();
}

void CQBaseGridView::Reset() {
    ClearSelection();
    UpdateLayout();
}

// --- Layout ---

void CQBaseGridView::ReleasePanels() {
    for (Slot& slot : m_Slots)
        if (slot.widget) m_pProvider->ReleaseWidget(slot.widget);
    m_Slots.clear();
}

void CQBaseGridView::UpdateLayout() {
    // A hidden view skips the work, and showEvent makes up for it.
    if (!isVisible()) return;
    const int oldColumns = m_nColumns, height = viewport()->height();
    // One spacing comes off first, since n columns need n + 1 spacings: a viewport of 1000 with
    // panels of 150 and a spacing of 10 gives 990 / 160 = 6. At least one column remains, as later
    // code divides by this number.
    m_nColumns = std::max(1, (viewport()->width() - m_nSpacing) / (m_nPanelWidth + m_nSpacing));
    // Rounds up, so 13 entries in 6 columns need 18 / 6 = 3 rows.
    const int rows = (m_pProvider->GetCount() + m_nColumns - 1) / m_nColumns;

    // The slot of an entry depends on the number of slots, so all panels are given back before
    // that number changes.
    ReleasePanels();
    // One row more than the rounded-up height, since rows can be cut off at both edges: a height
    // of 500 with rows of 200 gives 3 + 1 = 4 rows.
    m_Slots.resize(m_nColumns * ((height + GetRowHeight() - 1) / GetRowHeight() + 1));
    verticalScrollBar()->setRange(0, std::max(0, GetRowHeight() * rows + 3 * m_nSpacing - height));
    verticalScrollBar()->setPageStep(height);
    verticalScrollBar()->setSingleStep(GetRowHeight() / 2);
    UpdatePanels();
    // With other columns the entries move to other rows, so the anchor may have left the view.
    if (m_nColumns != oldColumns) EnsureVisible(GetAnchor());
}

QRect CQBaseGridView::GetPanelRectangle(int entry) const {
    // Half of the width left over, which centres the grid: 1000 - 7 * 10 - 6 * 150 = 30 gives 15.
    const int margin = (viewport()->width() - (m_nColumns + 1) * m_nSpacing - m_nColumns * m_nPanelWidth) / 2;
    return {(m_nPanelWidth + m_nSpacing) * (entry % m_nColumns) + m_nSpacing + margin,
            GetRowHeight() * (entry / m_nColumns) + m_nSpacing - verticalScrollBar()->value(),
            m_nPanelWidth,
            m_nPanelHeight};
}

void CQBaseGridView::UpdatePanels() {
    const int slotCount = int(m_Slots.size()), count = m_pProvider->GetCount();
    // The division must come first to reach the start of a row: at 450 with rows of 200 and 6
    // columns, row 2 starts with entry 12.
    const int first = verticalScrollBar()->value() / GetRowHeight() * m_nColumns;
    for (int entry = first; entry < first + slotCount; ++entry) {
        // An entry keeps its slot while it stays in range. With 24 slots and 6 columns, scrolling
        // down from the top by one row refills just slots 0 to 5, now for entries 24 to 29.
        Slot& slot = m_Slots[entry % slotCount];
        // Slots past the last entry hold -1 and no widget.
        const int wanted = entry < count ? entry : -1;
        if (slot.entry != wanted) {
            if (slot.widget) m_pProvider->ReleaseWidget(slot.widget);
            slot = {wanted, wanted < 0 ? nullptr : m_pProvider->CreateWidget(wanted)};
            if (slot.widget) slot.widget->installEventFilter(this);
        }
        if (!slot.widget) continue;
        // Panels that kept their entry are moved as well, because the rectangle depends on the
        // scroll position.
        slot.widget->setGeometry(GetPanelRectangle(entry));
        slot.widget->show();
    }
    viewport()->update();
}

void CQBaseGridView::EnsureVisible(int index) {
    if (index < 0) return;
    QScrollBar* bar = verticalScrollBar();
    const int top = index / m_nColumns * GetRowHeight() + m_nSpacing, bottom = top + GetRowHeight();
    // Scrolls no further than needed: an entry above the view goes to the top edge, one below it
    // to the bottom edge.
    if (top < bar->value())
        bar->setValue(top);
    else if (bottom > bar->value() + viewport()->height())
        bar->setValue(bottom - viewport()->height());
}

// Qt calls this when a scroll bar moves, so the other methods only have to set the value of the
// bar.
void CQBaseGridView::scrollContentsBy(int, int) { UpdatePanels(); }

void CQBaseGridView::showEvent(QShowEvent* event) {
    QAbstractScrollArea::showEvent(event);
    UpdateLayout();
}

void CQBaseGridView::resizeEvent(QResizeEvent* event) {
    QAbstractScrollArea::resizeEvent(event);
    UpdateLayout();
}

void CQBaseGridView::paintEvent(QPaintEvent*) {
    QPainter painter(viewport());
    const QColor highlight(89, 96, 114);
    for (const Slot& slot : m_Slots) {
        if (slot.entry < 0) continue;
        const QRect panel = GetPanelRectangle(slot.entry);
        if (m_pProvider->IsHighlighted(slot.entry)) {
            painter.setPen(QPen(highlight, 2));
            painter.setBrush(highlight);
            painter.drawRect(panel.adjusted(-1, -1, 1, 1));
        }
        // Drawn after the highlight, so that the frame stays visible on an entry that has both.
        if (IsSelected(slot.entry)) {
            painter.setPen(QPen(GetStyleColor(kSelectionFrameColor), 3));
            painter.setBrush(Qt::NoBrush);
            painter.drawRect(panel);
        }
    }
}

// --- Mouse and keys ---

void CQBaseGridView::mousePressEvent(QMouseEvent*) {
    ClearSelection();
    viewport()->update();
}

void CQBaseGridView::wheelEvent(QWheelEvent* event) {
    const int step = GetRowHeight() * 3 / 2;
    verticalScrollBar()->setValue(verticalScrollBar()->value() + (event->angleDelta().y() > 0 ? -step : step));
}

void CQBaseGridView::keyPressEvent(QKeyEvent* event) {
    const int anchor = GetAnchor(), last = m_pProvider->GetCount() - 1;
    // Whole rows, so a page step keeps the column unless it is cut off at either end.
    const int page = (viewport()->height() / GetRowHeight() + 1) * m_nColumns;
    const std::pair<int, int> targets[] = {{Qt::Key_Home, 0},
                                           {Qt::Key_End, last},
                                           {Qt::Key_Left, anchor - 1},
                                           {Qt::Key_Right, anchor + 1},
                                           {Qt::Key_Up, anchor - m_nColumns},
                                           {Qt::Key_Down, anchor + m_nColumns},
                                           {Qt::Key_PageUp, std::max(anchor - page, 0)},
                                           {Qt::Key_PageDown, std::min(anchor + page, last)}};
    const auto* target = std::ranges::find(targets, event->key(), &std::pair<int, int>::first);
    if (target == std::end(targets)) return QAbstractScrollArea::keyPressEvent(event);
    // Page steps are limited above, but an arrow key that would leave the list does nothing: Up
    // from entry 3 with 6 columns gives -3. Without an anchor, none of these keys has an effect.
    if (anchor < 0 || target->second < 0 || target->second > last) return;
    if (event->modifiers() & Qt::ShiftModifier)
        SelectRange(target->second);
    else if (event->modifiers() & Qt::ControlModifier)
        Toggle(target->second);
    else
        SelectSingle(target->second);
    EnsureVisible(target->second);
    viewport()->update();
}

bool CQBaseGridView::eventFilter(QObject* object, QEvent* event) {
    const auto slot = std::ranges::find(m_Slots, object, &Slot::widget);
    if (slot == m_Slots.end()) return QAbstractScrollArea::eventFilter(object, event);
    // Copied, as handling the event can scroll the grid and give the slot another entry.
    const int entry = slot->entry;
    switch (event->type()) {
    case QEvent::Wheel: wheelEvent(static_cast<QWheelEvent*>(event)); return true;
    case QEvent::MouseButtonDblClick:
        if (static_cast<QMouseEvent*>(event)->button() != Qt::LeftButton) return true;
        // Starts the time in which ClickPanel swallows clicks, such as the release that ends this
        // double click.
        m_SinceDoubleClick.start();
        emit PanelDoubleClicked(entry);
        return true;
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease: return ClickPanel(entry, event->type(), *static_cast<QMouseEvent*>(event));
    default: return false;
    }
}

bool CQBaseGridView::ClickPanel(int entry, QEvent::Type type, const QMouseEvent& event) {
    // What belongs to a double click must not select anything.
    const bool isAfterDoubleClick =
        m_SinceDoubleClick.isValid() && m_SinceDoubleClick.elapsed() < QApplication::doubleClickInterval() + 100;
    // Other buttons are left to the widget of the panel.
    if (event.button() != Qt::LeftButton && event.button() != Qt::RightButton) return false;
    if (isAfterDoubleClick) return true;

    const Qt::KeyboardModifiers modifiers = event.modifiers() & (Qt::ShiftModifier | Qt::ControlModifier);
    if (event.button() == Qt::RightButton) {
        // A right click on a selected entry keeps the whole selection.
        if (!IsSelected(entry)) SelectSingle(entry);
        if (type == QEvent::MouseButtonRelease) emit RightClick();
    } else if (type == QEvent::MouseButtonPress) {
        if (!modifiers) SelectUnlessSelected(entry); // the others may be dragged along
    } else {
        // A press without modifiers has kept a selected group together; this release reduces it to
        // one entry. Shift wins if Control is held too.
        if (modifiers & Qt::ShiftModifier)
            SelectRange(entry);
        else if (modifiers)
            Toggle(entry);
        else
            SelectSingle(entry);
        EnsureVisible(entry);
    }
    viewport()->update();
    return true;
}
