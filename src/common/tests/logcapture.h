/*
 * Gathers the text of log messages by pushing a logging state, registering itself in it, and
 * popping it when destroyed.
 */
#pragma once
// What is logged while it lives.

#include "morv0/logging.h"

#include <string>

struct LogCapture : ILoggingListener {
    std::string text;

    LogCapture() {
        LoggingSystem_PushLoggingState();
        LoggingSystem_RegisterLoggingListener(this);
    }
    ~LogCapture() { LoggingSystem_PopLoggingState(); }
    void Log(const LoggingContext_t&, const char* message) override { text += message; }
};
