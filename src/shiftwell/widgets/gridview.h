#pragma once
// A scrolling grid of equal panels for lists of any length. Only the panels that can be seen exist.

#include "shiftwell/widgets/assetselection.h"

#include <QAbstractScrollArea>
#include <QElapsedTimer>
#include <QEvent>
#include <vector>

class IGridViewWidgetProvider {
public:
    virtual void SetParentWidget(QWidget* viewport) = 0; // of all panels; once, before the others
    // The panel of an entry, until it is released. It belongs to the provider, which may use it again.
    virtual QWidget* CreateWidget(int index) = 0;
    virtual void ReleaseWidget(QWidget* widget) = 0;
    virtual int GetCount() = 0;
    virtual bool IsHighlighted(int index) = 0;

protected:
    ~IGridViewWidgetProvider() = default;
};

class CQBaseGridView : public QAbstractScrollArea, public CAssetSelection {
    Q_OBJECT

public:
    // The provider must live longer.
    CQBaseGridView(QWidget* parent, IGridViewWidgetProvider* provider);

    void SetPanelSize(int width, int height); // of the picture; the caption comes below it
    void SetSpacing(int spacing);
    void EnsureVisible(int index);

public slots:
    void Reset(); // the list has changed: nothing is selected any more

signals:
    void PanelDoubleClicked(int nIndex);
    void RightClick(); // on a panel, which is selected now

protected:
    void showEvent(QShowEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void scrollContentsBy(int dx, int dy) override;
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    struct Slot {
        int entry = -1; // -1: empty
        QWidget* widget = nullptr;
    };
    void ReleasePanels();
    void UpdateLayout();
    void UpdatePanels();
    QRect GetPanelRectangle(int entry) const;
    int GetRowHeight() const { return m_nPanelHeight + m_nSpacing; }
    bool ClickPanel(int entry, QEvent::Type type, const QMouseEvent& event);

    IGridViewWidgetProvider* const m_pProvider;
    std::vector<Slot> m_Slots; // entry i is always in slot i modulo their number
    int m_nColumns = 1;
    int m_nPanelWidth = 200, m_nPanelHeight = 232, m_nSpacing = 4;
    QElapsedTimer m_SinceDoubleClick;
};
