#pragma once
// The latest poses of a character, each with its time and place, so that others can be made in between.

#include "animgraph/pose.h"

#include <array>

struct CPoseCacheEntry {
    CTransform m_transform; // of the character
    CSmartPtr<CAnimPose> m_pPose;
    float m_flTime = 0;
};

// Twelve at most: one more drops the oldest.
class CPoseCache {
public:
    static constexpr int kMaxCount = 12;

    int Count() const { return m_nCount; }
    bool IsEmpty() const { return m_nCount == 0; }
    const CPoseCacheEntry& operator[](int index) const { return At(index); } // 0 is the oldest
    const CPoseCacheEntry& GetNewest() const { return At(m_nCount - 1); }

    void Push(CPoseCacheEntry entry);
    void PushSorted(CPoseCacheEntry entry); // by time, after those of the same
    void SetTransform(int index, const CTransform& transform) { At(index).m_transform = transform; }
    void DropNewest();
    void Clear();

private:
    CPoseCacheEntry& At(int index) { return m_Entries[(m_nHead + index) % kMaxCount]; }
    const CPoseCacheEntry& At(int index) const { return m_Entries[(m_nHead + index) % kMaxCount]; }

    std::array<CPoseCacheEntry, kMaxCount> m_Entries;
    int m_nHead = 0, m_nCount = 0;
};
