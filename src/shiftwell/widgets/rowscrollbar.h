#pragma once
// The scroll bar of a list: its value is a row, and one notch of the wheel leads to the next.

#include <QScrollBar>
#include <QWheelEvent>

class RowScrollBar final : public QScrollBar {
public:
    RowScrollBar() : QScrollBar(Qt::Vertical) {}
    void wheelEvent(QWheelEvent* event) override {
        const int delta = event->angleDelta().y();
        if (delta != 0) setValue(value() + (delta > 0 ? -1 : 1));
        event->accept();
    }
};
