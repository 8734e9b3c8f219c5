/*
 * Collects file operations in the order in which they arrive, under one mutex, and returns them as
 * a copy or as text.
 */
#include "standin/journal.h"

void Journal::Add(JournalEntry entry) {
    std::lock_guard lock(m_Mutex);
    m_Entries.push_back(std::move(entry));
}

std::vector<JournalEntry> Journal::Entries() const {
    std::lock_guard lock(m_Mutex);
    return m_Entries;
}

std::string Journal::Text() const {
    std::string text;
    // Entries locks and copies, so the text is put together without holding the mutex.
    for (const JournalEntry& entry : Entries()) {
        text += entry.operation + ' ' + entry.path;
        if (!entry.source.empty()) text += " from " + entry.source;
        if (!entry.changelist.empty()) text += " in " + entry.changelist;
        text += '\n';
    }
    return text;
}

void Journal::Clear() {
    std::lock_guard lock(m_Mutex);
    m_Entries.clear();
}
