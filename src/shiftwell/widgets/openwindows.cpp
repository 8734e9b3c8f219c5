#include "shiftwell/widgets/openwindows.h"

#include "copyrename/nestedloop.h"

#include <algorithm>
#include <QApplication>
#include <QPointer>
#include <QScreen>
#include <QTimer>
#include <QWidget>
#include <utility>
#include <vector>

static std::vector<QPointer<QWidget>> s_Windows;

static void CloseOldWindows();

namespace {
// Once the host has opened another workspace, the windows of the old one close, and no click or key reaches them before
// that.
class WorkspaceGuard final : public QObject {
public:
    WorkspaceGuard() : QObject(qApp) {
        qApp->installEventFilter(this);
        connect(&m_Timer, &QTimer::timeout, qApp, &CloseOldWindows, Qt::QueuedConnection); // it may delete the timer
        m_Timer.start(300);
    }
    bool eventFilter(QObject* receiver, QEvent* event) override {
        return event->type() != QEvent::DeferredDelete && IsInWindow(receiver) && HasHostChangedWorkspace();
    }

private:
    static bool IsInWindow(const QObject* object) {
        while (object->parent()) object = object->parent();
        return std::ranges::any_of(s_Windows, [&](const QPointer<QWidget>& window) { return window == object; });
    }

    QTimer m_Timer;
};
} // namespace

static QPointer<WorkspaceGuard> s_pGuard; // while there are windows

static void CloseOldWindows() {
    std::erase_if(s_Windows, [](const QPointer<QWidget>& window) { return !window; });
    if (s_Windows.empty())
        delete s_pGuard;
    else if (HasHostChangedWorkspace())
        CloseAllWindows();
}

void FitToScreen(QWidget& window) {
    constexpr QSize kFrame(10, 40); // which it gets when it opens
    window.resize(window.size().boundedTo(window.screen()->availableSize() - kFrame));
}

void OpenWindow(QWidget* window) {
    std::erase_if(s_Windows, [](const QPointer<QWidget>& other) { return !other; });
    s_Windows.push_back(window);
    if (!s_pGuard) s_pGuard = new WorkspaceGuard;
    FitToScreen(*window);
    window->show();
    window->raise();
}

// At once, since the host is gone before the event loop would do it.
void CloseAllWindows() {
    NestedLoop::AbandonAll();
    for (const QPointer<QWidget>& window : std::exchange(s_Windows, {}))
        if (!NestedLoop::IsWaiting(window)) delete window;
    delete s_pGuard;
    UsesHost::EndConnection();
}
