/*
 * Drives a grid that creates panels only for the entries in view and asks a provider for them. The
 * provider records which panels live and for which entry, so the tests can compare that with the
 * scroll position. Clicks are sent to the panels themselves and keys to the view, and the
 * selection is read back from the view.
 */
#include "shiftwell/widgets/gridview.h"

#include <gtest/gtest.h>
#include <map>
#include <QApplication>
#include <QKeyEvent>
#include <QScrollBar>

namespace {

struct Panels : IGridViewWidgetProvider {
    void SetParentWidget(QWidget* viewport) override { parent = viewport; }
    QWidget* CreateWidget(int index) override {
        auto* widget = new QWidget(parent);
        entries[widget] = index;
        return widget;
    }
    void ReleaseWidget(QWidget* widget) override {
        entries.erase(widget);
        delete widget;
    }
    int GetCount() override { return count; }
    bool IsHighlighted(int index) override { return index == 0; }
    // Gives the lowest and highest entry that has a panel, such as "3-9". Panels missing in
    // between wouldn't show here.
    std::string Shown() const {
        std::vector<int> shown;
        for (const auto& [widget, entry] : entries) shown.push_back(entry);
        std::ranges::sort(shown);
        return shown.empty() ? "" : std::to_string(shown.front()) + '-' + std::to_string(shown.back());
    }
    // The entry must have a panel at the moment, because the result of the search is dereferenced
    // unchecked.
    QWidget* Panel(int entry) const {
        return std::ranges::find(entries, entry, [](const auto& row) { return row.second; })->first;
    }

    int count = 10;
    QWidget* parent = nullptr;
    std::map<QWidget*, int> entries;
};

class GridView : public testing::Test {
protected:
    GridView() {
        m_View.setFrameShape(QFrame::NoFrame);
        m_View.setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        m_View.SetPanelSize(100, 64); // three in a row, two rows, with the spacing
        m_View.resize(320, 200);
        m_View.show();
    }
    void Click(int entry, Qt::KeyboardModifiers modifiers = {}, Qt::MouseButton button = Qt::LeftButton) {
        for (QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            QMouseEvent event(type, {5, 5}, button, button, modifiers);
            QApplication::sendEvent(m_Panels.Panel(entry), &event);
        }
    }
    void Press(int key, Qt::KeyboardModifiers modifiers = {}) {
        QKeyEvent event(QEvent::KeyPress, key, modifiers);
        QApplication::sendEvent(&m_View, &event);
    }

    int m_nArguments = 0;
    QApplication m_Application{m_nArguments, nullptr};
    // Declared before the view, so it is destroyed after it and can still take back panels until
    // then.
    Panels m_Panels;
    CQBaseGridView m_View{nullptr, &m_Panels};
};

TEST_F(GridView, OnlyVisiblePanelsExist) {
    EXPECT_EQ(m_Panels.Shown(), "0-8");
    m_View.verticalScrollBar()->setValue(100); // one row
    EXPECT_EQ(m_Panels.Shown(), "3-9");
    EXPECT_EQ(m_Panels.Panel(3)->pos(), QPoint(6, 4));
    // The number of panels depends on the viewport and not on the count: nine remain, however many
    // entries there are.
    m_Panels.count = 100'000;
    m_View.Reset();
    EXPECT_EQ(m_Panels.entries.size(), 9);
    m_Panels.count = 0;
    m_View.Reset();
    EXPECT_EQ(m_Panels.Shown(), "");
}

TEST_F(GridView, Selection) {
    using Selected = CUtlVector<int>;
    Press(Qt::Key_End);
    EXPECT_EQ(m_View.GetSelected(), Selected()) << "nowhere to go on from";
    Click(1);
    Click(4, Qt::ShiftModifier);
    EXPECT_EQ(m_View.GetSelected(), (Selected{1, 2, 3, 4}));
    Click(2, Qt::ControlModifier);
    EXPECT_EQ(m_View.GetSelected(), (Selected{1, 3, 4}));
    // A right click on a selected entry keeps the whole selection, so that a menu can serve all of
    // it. On another entry, as with 5 below, it selects that one alone.
    Click(3, {}, Qt::RightButton);
    EXPECT_EQ(m_View.GetSelected(), (Selected{1, 3, 4}));
    Click(5, {}, Qt::RightButton);
    EXPECT_EQ(m_View.GetSelected(), Selected{5});
    // Down moves by one row of three: 5 to 8. From there it would be 11, beyond the last entry 9,
    // so the selection stays.
    Press(Qt::Key_Down);
    EXPECT_EQ(m_View.GetSelected(), Selected{8});
    Press(Qt::Key_Down);
    EXPECT_EQ(m_View.GetSelected(), Selected{8}) << "below the last one";
    Press(Qt::Key_End);
    EXPECT_EQ(m_View.GetSelected(), Selected{9});
    EXPECT_GT(m_View.verticalScrollBar()->value(), 0);
    m_View.SetMultipleAllowed(false);
    Press(Qt::Key_Home, Qt::ShiftModifier);
    EXPECT_EQ(m_View.GetSelected(), Selected{9});
}

} // namespace
