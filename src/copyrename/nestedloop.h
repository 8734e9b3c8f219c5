#pragma once
// Boxes, menus and progress windows let events through while the code that shows them waits. The host may leave in one
// of these events, or open another workspace. Then the waiting code must come to its end without it:
//
//     ShowMessageBox(this, …);
//     if (IsHostGone()) return; // see UsesHost

#include "copyrename/hostconnection.h"

#include <algorithm>
#include <QDialog>
#include <QEvent>
#include <QPointer>
#include <vector>

class NestedLoop {
public:
    // `owner` is the widget whose code waits, `shown` what ends the loop when it closes. Both may be null.
    NestedLoop(QWidget* owner, QWidget* shown) : m_pWindow(owner ? owner->window() : nullptr), m_pShown(shown) {
        s_Loops.push_back(this);
    }
    // Nothing is deleted before the waiting code has returned to the event loop.
    ~NestedLoop() {
        std::erase(s_Loops, this);
        if (m_bIsAbandoned && m_pWindow && !IsWaiting(m_pWindow)) m_pWindow->deleteLater();
    }
    NestedLoop(const NestedLoop&) = delete;

    // Whether the window's code waits in a loop.
    static bool IsWaiting(const QWidget* window) {
        return std::ranges::any_of(s_Loops, [&](const NestedLoop* loop) { return loop->m_pWindow == window; });
    }

    // Ends all loops. Their windows disappear, hear of no events, and are deleted once their code has returned.
    static void AbandonAll() {
        const std::vector<NestedLoop*> loops(s_Loops.rbegin(), s_Loops.rend());
        for (NestedLoop* loop : loops) {
            loop->m_bIsAbandoned = true;
            if (auto* dialog = qobject_cast<QDialog*>(loop->m_pShown.data()))
                dialog->reject();
            else if (loop->m_pShown)
                loop->m_pShown->close();
        }
        for (NestedLoop* loop : loops) {
            if (!loop->m_pWindow) continue;
            loop->m_pWindow->hide();
            auto* filter = new OnlyDeletion(loop->m_pWindow);
            for (QObject* object : loop->m_pWindow->findChildren<QObject*>()) object->installEventFilter(filter);
            loop->m_pWindow->installEventFilter(filter);
        }
    }

private:
    struct OnlyDeletion : QObject {
        using QObject::QObject;
        bool eventFilter(QObject*, QEvent* event) override { return event->type() != QEvent::DeferredDelete; }
    };

    inline static std::vector<NestedLoop*> s_Loops;

    const QPointer<QWidget> m_pWindow, m_pShown;
    bool m_bIsAbandoned = false;
};
