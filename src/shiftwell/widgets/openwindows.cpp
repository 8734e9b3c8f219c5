#include "shiftwell/widgets/openwindows.h"

#include "copyrename/nestedloop.h"

#include <QPointer>
#include <QScreen>
#include <QWidget>
#include <utility>
#include <vector>

static std::vector<QPointer<QWidget>> s_Windows;

void FitToScreen(QWidget& window) {
    constexpr QSize kFrame(10, 40); // which it gets when it opens
    window.resize(window.size().boundedTo(window.screen()->availableSize() - kFrame));
}

void OpenWindow(QWidget* window) {
    std::erase_if(s_Windows, [](const QPointer<QWidget>& other) { return !other; });
    s_Windows.push_back(window);
    FitToScreen(*window);
    window->show();
    window->raise();
}

// At once, since the host is gone before the event loop would do it.
void CloseAllWindows() {
    NestedLoop::AbandonAll();
    for (const QPointer<QWidget>& window : std::exchange(s_Windows, {}))
        if (!NestedLoop::IsWaiting(window)) delete window;
}
