#pragma once
// The log of what happens to running graphs. It is off unless the host turns details on for the channel.

#include "morv0/logging.h"

extern const LoggingChannelID_t LOG_PULSE;

#define LogPulse(...) LoggingSystem_Log(LOG_PULSE, LogSeverity::Detail, __VA_ARGS__)
