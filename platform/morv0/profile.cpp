/*
 * Measures scopes by the steady clock and logs the slow ones, and hands out named counters.
 */
#include "morv0/profile.h"

#include "morv0/logging.h"

#include <map>
#include <mutex>
#include <string>

ToolsStallMonitorScope::ToolsStallMonitorScope(const char* name, std::chrono::milliseconds threshold)
    : m_pName(name), m_Threshold(threshold), m_Start(std::chrono::steady_clock::now()) {}

ToolsStallMonitorScope::~ToolsStallMonitorScope() {
    auto taken = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - m_Start);
    if (taken >= m_Threshold) Msg("%s took %lld ms\n", m_pName, (long long)taken.count());
}

// The lock covers only the lookup; counting itself is atomic. Map nodes never move, so references
// stay valid as names are added, and the map is never destroyed, so even static destructors may
// count.
std::atomic<int64_t>& FindOrCreateCounter(const char* name) {
    static std::mutex mutex;
    static auto& counters = *new std::map<std::string, std::atomic<int64_t>, std::less<>>;
    std::lock_guard lock(mutex);
    return counters.try_emplace(name).first->second;
}
