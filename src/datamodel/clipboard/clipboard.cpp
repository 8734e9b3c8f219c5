/*
 * Keeps the trees that tools copied and mirrors the text of the first one to the system's
 * clipboard. SetData first passes through Clear, which tells the previous cleanup, and only then
 * stores the new trees. Reading prefers these trees and turns to the system's text when there are
 * none.
 */
#include "datamodel/clipboard.h"

#include <QClipboard>
#include <QGuiApplication>

// Null in programs without windows.
static QClipboard* GetSystemClipboard() {
    return qobject_cast<QGuiApplication*>(QCoreApplication::instance()) ? QGuiApplication::clipboard() : nullptr;
}

static void SetSystemText(const std::vector<KeyValues>& data) {
    QClipboard* clipboard = GetSystemClipboard();
    if (!clipboard) return;
    const char* text = data.empty() ? "" : data[0].GetString("text");
    *text ? clipboard->setText(QString::fromUtf8(text)) : clipboard->clear();
}

void CDmClipboard::Clear() {
    // The callback is handed the trees themselves, so it has to run before they are cleared.
    if (m_pCleanup) m_pCleanup->OnClipboardEmptied(m_Data);
    m_pCleanup = nullptr;
    m_Data.clear();
}

void CDmClipboard::Empty() {
    Clear();
    // m_Data is empty by now, which makes SetSystemText clear the system's clipboard.
    SetSystemText(m_Data);
}

void CDmClipboard::SetData(std::vector<KeyValues> data, IDmClipboardCleanup* cleanup) {
    Clear();
    m_Data = std::move(data);
    m_pCleanup = cleanup;
    SetSystemText(m_Data);
}

void CDmClipboard::AddData(KeyValues data) {
    m_Data.push_back(std::move(data));
    // Only the first tree supplies the text; without one there, the system's clipboard keeps what
    // it has.
    if (*m_Data[0].GetString("text")) SetSystemText(m_Data);
}

std::vector<KeyValues> CDmClipboard::GetData() const {
    const QClipboard* clipboard = m_Data.empty() ? GetSystemClipboard() : nullptr;
    const std::string text = clipboard ? clipboard->text().toStdString() : "";
    if (text.empty()) return m_Data;
    KeyValues tree("ClipBoard");
    tree.SetString("text", text);
    return {tree};
}

CDmClipboard& GetDmClipboard() {
    static CDmClipboard& clipboard = *new CDmClipboard; // whoever cleans up may be gone at the end of the program
    return clipboard;
}
