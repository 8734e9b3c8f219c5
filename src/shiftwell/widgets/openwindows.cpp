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

bool HasOpenWindows() {
    return std::ranges::any_of(s_Windows, [](const QPointer<QWidget>& window) { return bool(window); });
}

static void CloseOldWindows() {
    if (!HasOpenWindows())
        delete s_pGuard;
    else if (HasHostChangedWorkspace())
        CloseAllWindows();
}

void FitToScreen(QWidget& window) {
    constexpr QSize kFrame(10, 40); // which it gets when it opens
    window.resize(window.size().boundedTo(window.screen()->availableSize() - kFrame));
}

// All that the windows show is made for dark colours. Most editors have them; Qt by itself hasn't.
static void UseDarkColors(QWidget& window) {
    if (window.palette().color(QPalette::Base).lightness() < 128) return;
    const QColor background(54, 54, 54), field(38, 38, 38), text(200, 200, 200), dim(110, 110, 110);
    QPalette palette(text, background, background.lighter(), field, dim, text, Qt::white, field, background);
    palette.setColor(QPalette::AlternateBase, field.lighter(112));
    palette.setColor(QPalette::PlaceholderText, dim);
    for (const QPalette::ColorRole role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
        palette.setColor(QPalette::Disabled, role, dim);
    window.setPalette(palette);
}

void OpenWindow(QWidget* window) {
    std::erase_if(s_Windows, [](const QPointer<QWidget>& other) { return !other; });
    s_Windows.push_back(window);
    if (!s_pGuard) s_pGuard = new WorkspaceGuard;
    UseDarkColors(*window);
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
