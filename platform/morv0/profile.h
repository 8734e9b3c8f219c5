#pragma once
// What long work leaves behind for whoever looks into its speed.

#include <atomic>
#include <chrono>

// Tells the log when a scope held up its thread for longer than it should.
class ToolsStallMonitorScope {
public:
    ToolsStallMonitorScope(const char* name, std::chrono::milliseconds threshold);
    ~ToolsStallMonitorScope();

private:
    const char* const m_pName;
    const std::chrono::milliseconds m_Threshold;
    const std::chrono::steady_clock::time_point m_Start;
};

// A counter that lives as long as the process; the same name gives the same one. Keep the reference in a static.
std::atomic<int64_t>& FindOrCreateCounter(const char* name);
