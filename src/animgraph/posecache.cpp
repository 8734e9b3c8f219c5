/*
 * Keeps entries in a ring: index 0 is at the head, and a push into a full ring moves the head, not
 * the entries.
 */
#include "animgraph/posecache.h"

#include <utility>

void CPoseCache::Push(CPoseCacheEntry entry) {
    if (m_nCount < kMaxCount)
        ++m_nCount;
    else
        m_nHead = (m_nHead + 1) % kMaxCount; // the oldest one's place is that of the newest
    At(m_nCount - 1) = std::move(entry);
}

void CPoseCache::PushSorted(CPoseCacheEntry entry) {
    // In a full cache this drops the oldest entry first, even when the new one is older still.
    Push(std::move(entry));
    for (int i = m_nCount - 1; i > 0 && At(i - 1).m_flTime > At(i).m_flTime; --i) std::swap(At(i - 1), At(i));
}

void CPoseCache::DropNewest() {
    // Needs an entry. Emptying it lets go of its pose now, not when the place is next used.
    At(m_nCount - 1) = {};
    --m_nCount;
}

void CPoseCache::Clear() {
    while (m_nCount > 0) DropNewest();
    m_nHead = 0;
}
