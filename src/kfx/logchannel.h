#pragma once

#include "morv0/logging.h"

// The log channel of everything that concerns shaders.
LoggingChannelID_t GetKfxLogChannel();

// A warning that stands out in red.
template <class... Arguments> void LogKfxError(const char* format, Arguments... arguments) {
    LoggingSystem_Log(
        {.channel = GetKfxLogChannel(), .severity = LogSeverity::Warning, .color = 0xff0000ff}, format, arguments...);
}
