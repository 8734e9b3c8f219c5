#pragma once
// Message boxes that tests can answer.

#include "copyrename/nestedloop.h"
#include "iface/globals.h"

#include <functional>
#include <QMessageBox>

// While this is set, it answers instead of the user, and no box is shown.
using MessageBoxAnswerFn = std::function<QMessageBox::StandardButton(const QString& title, const QString& text)>;
inline MessageBoxAnswerFn g_MessageBoxAnswer;

// Shows the box until the user presses a button, and answers which. None when the host is gone, and the user with it.
// `details` is plain text of any length, which the user may open.
inline QMessageBox::StandardButton ShowMessageBox(QWidget* parent, QMessageBox::Icon icon, const QString& title,
                                                  const QString& text,
                                                  QMessageBox::StandardButtons buttons = QMessageBox::Ok,
                                                  QMessageBox::StandardButton defaultButton = QMessageBox::NoButton,
                                                  const QString& details = {}) {
    if (g_MessageBoxAnswer) return g_MessageBoxAnswer(title, text);
    const auto* user = parent ? dynamic_cast<const UsesHost*>(parent->window()) : nullptr;
    if (!g_pAssetSystem || (user && user->IsHostGone())) return QMessageBox::NoButton;
    QMessageBox box(icon, title, text, buttons, parent);
    box.setAttribute(Qt::WA_WindowPropagation); // the texts have colours for those of the window
    box.setDefaultButton(defaultButton);
    box.setDetailedText(details);
    const NestedLoop loop(parent, &box);
    return QMessageBox::StandardButton(box.exec());
}
