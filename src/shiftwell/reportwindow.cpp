#include "shiftwell/reportwindow.h"

#include <QScrollBar>
#include <QTextEdit>

void ShowReportWindow(const char* title, const CBufferString& html) {
    auto* window = new QTextEdit;
    window->setAttribute(Qt::WA_DeleteOnClose);
    window->setWindowTitle(title);
    window->setLineWrapMode(QTextEdit::NoWrap);
    window->setReadOnly(true);
    window->resize(800, 400);
    window->setHtml(QString::fromStdString(html));
    window->show();
    window->raise();
    QScrollBar* scrollBar = window->verticalScrollBar();
    scrollBar->setValue(2 * scrollBar->maximum());
}
