/*
 * Puts itself between the program and its Perforce interface to make the connection fail at a
 * chosen call. It takes the place of g_pP4 while it lives and passes calls on to the object that
 * was there before. Most calls first go through one counter, which decides whether they are
 * forwarded or refused.
 */
#pragma once

#include "iface/globals.h"
#include "iface/p4.h"

#include <functional>

// The connection is lost after some calls: then it answers "no" and "unknown" to everything. With `instead`, that
// happens then, and the connection stays.
class LostPerforce final : public IP4 {
public:
    // The replaced object is kept by reference and put back by the destructor, so it must outlive
    // this one.
    explicit LostPerforce(int calls, std::function<void()> instead = nullptr)
        : m_P4(*g_pP4), m_nCallsLeft(calls), m_Instead(std::move(instead)) {
        g_pP4 = this;
    }
    ~LostPerforce() { g_pP4 = &m_P4; }
    bool WasLost() const { return m_nCallsLeft < 0; }

    bool IsAvailable() override { return Ask(); }
    // Reading records isn't counted and works even after the loss, like setting the description.
    const CUtlVector<P4FileRecord_t>& GetFileRecords(const char* folder, int depot, int most, bool folders) override {
        return m_P4.GetFileRecords(folder, depot, most, folders);
    }
    bool Add(const char* path, int, int) override { return Ask() && m_P4.Add(path); }
    bool Edit(const char* path, int, int) override { return Ask() && m_P4.Edit(path); }
    P4FileStatus_t GetFileStatus(const char* path, int, int) override {
        return Ask() ? m_P4.GetFileStatus(path) : P4_STATUS_UNKNOWN;
    }
    bool Delete(const char* path) override { return Ask() && m_P4.Delete(path); }
    bool Revert(const char* path) override { return Ask() && m_P4.Revert(path); }
    void SetChangelistDescription(const char* text) override { m_P4.SetChangelistDescription(text); }
    bool QueryFile(const char* path, int, int) override { return Ask() && m_P4.QueryFile(path); }
    bool IsFileKnown(const char* path, int, int) override { return Ask() && m_P4.IsFileKnown(path); }
    P4FileState_t GetFileState(const char* path) override {
        return Ask() ? m_P4.GetFileState(path) : P4_STATE_NOT_IN_DEPOT;
    }
    bool FileAction(const char* path, int action, int, int) override { return Ask() && m_P4.FileAction(path, action); }
    bool Integrate(const char* from, const char* to) override { return Ask() && m_P4.Integrate(from, to); }
    bool BranchCopy(const char* from, const char* to) override { return Ask() && m_P4.BranchCopy(from, to); }

private:
    // With 2 calls, the counter goes 2, 1, 0 and the third call makes it -1: that one is the first
    // to fail, or the one before which `m_Instead` runs. The counter then stays at -1, so
    // `m_Instead` runs once, and calls that it makes itself through g_pP4 are let through.
    bool Ask() {
        if (m_nCallsLeft >= 0 && --m_nCallsLeft < 0 && m_Instead) m_Instead();
        return m_nCallsLeft >= 0 || m_Instead;
    }

    IP4& m_P4;
    int m_nCallsLeft;
    const std::function<void()> m_Instead;
};
