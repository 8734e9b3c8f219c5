#include "shiftwell/reportwindow.h"

#include "morv0/text.h"

#include <QScrollBar>
#include <QTextEdit>
#include <QTimer>

void ShowReportWindow(const char* title, const CBufferString& html) {
    auto* window = new QTextEdit;
    window->setAttribute(Qt::WA_DeleteOnClose);
    window->setWindowTitle(title);
    window->setLineWrapMode(QTextEdit::NoWrap);
    window->setReadOnly(true);
    window->resize(800, 400);
    window->setHtml(QString::fromStdString(ReplaceText(html, "&nbspFrom", "&nbsp;From"))); // it obeys no half entities
    window->show();
    window->raise();
    // The verdict stands at the end. How long the text is shows once the window has its place.
    QTimer::singleShot(
        0, window, [window] { window->verticalScrollBar()->triggerAction(QScrollBar::SliderToMaximum); });
}
