#include "shiftwell/widgets/reportwindow.h"

#include "morv0/text.h"
#include "shiftwell/widgets/openwindows.h"

#include <algorithm>
#include <QScrollBar>
#include <QShortcut>
#include <QTextBlock>
#include <QTextEdit>
#include <QTimer>

// Parts of a report that can be read one by one: they end with a line, outside of all fonts and headings. One takes
// some 20 ms to show.
static std::vector<QString> SplitReport(std::string_view html) {
    static constexpr size_t kPartSize = 32'000;
    std::vector<QString> parts;
    size_t begin = 0;
    int depth = 0;
    const auto addPart = [&](size_t end) {
        parts.push_back("<tt>" + QString::fromUtf8(html.data() + begin, int(end - begin)));
        begin = end;
    };
    for (size_t tag = html.find('<'); tag != html.npos; tag = html.find('<', tag + 1)) {
        const std::string_view name = html.substr(tag + 1, html.find_first_of(" >", tag) - tag - 1);
        if (name == "tt" || name == "/tt" || name == "hr") continue; // the whole report has the first
        if (name != "br")
            depth = std::max(0, depth + (name.starts_with('/') ? -1 : 1));
        else if (depth == 0 && tag - begin > kPartSize) {
            addPart(tag);
            begin += std::string_view("<br>").size(); // the parts are paragraphs
        }
    }
    addPart(html.size());
    return parts;
}

static void AddAbove(QTextEdit& window, const QString& part) {
    QScrollBar& bar = *window.verticalScrollBar();
    const int below = bar.maximum() - bar.value(); // what the user is reading stays in place
    QTextCursor cursor(window.document());
    cursor.beginEditBlock();
    cursor.insertBlock();
    cursor.setPosition(0);
    cursor.setBlockFormat({});
    cursor.insertHtml(part);
    cursor.endEditBlock();
    bar.setValue(bar.maximum() - below);
}

void ShowReportWindow(const char* title, const CBufferString& html) {
    auto* window = new QTextEdit;
    window->setAttribute(Qt::WA_DeleteOnClose);
    window->setWindowTitle(title);
    window->setLineWrapMode(QTextEdit::NoWrap);
    window->setReadOnly(true);
    QObject::connect(new QShortcut(QKeySequence::Cancel, window), &QShortcut::activated, window, &QWidget::close);
    window->resize(800, 400);
    // Shaping takes half of the time. Letters below U+0300 look the same without it: they have no byte from 0xCC on.
    if (std::ranges::none_of(html, [](char c) { return uint8_t(c) >= 0xCC; })) {
        QFont font = window->font();
        font.setStyleStrategy(QFont::PreferNoShaping);
        window->setFont(font);
    }
    std::vector<QString> parts = SplitReport(ReplaceText(html, "&nbspFrom", "&nbsp;From")); // it obeys no half entities
    window->setHtml(parts.back());
    parts.pop_back();
    OpenWindow(window);
    // The verdict stands at the end. How long the text is shows once the window has its place.
    QTimer::singleShot(0, window, [window, parts = std::move(parts)]() mutable {
        QScrollBar* bar = window->verticalScrollBar();
        bar->triggerAction(QScrollBar::SliderToMaximum);
        // It stays there when fonts and margins come later, such as those of the host's style sheet.
        QObject::connect(bar, &QScrollBar::rangeChanged, bar, [bar, end = bar->maximum()](int, int maximum) mutable {
            if (bar->value() >= std::min(end, maximum)) bar->setValue(maximum);
            end = maximum;
        });
        auto* timer = new QTimer(window);
        QObject::connect(timer, &QTimer::timeout, window, [=, parts = std::move(parts)]() mutable {
            if (parts.empty()) return timer->deleteLater();
            AddAbove(*window, parts.back());
            parts.pop_back();
        });
        timer->start(0);
    });
}
