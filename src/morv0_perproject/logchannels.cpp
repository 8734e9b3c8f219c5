#include "morv0_perproject/logchannels.h"

// Registered while the module loads, so that the host can list them from the start.
static LoggingChannelID_t Register(const char* name, uint32_t color) {
    return LoggingSystem_RegisterLoggingChannel(name, LogSeverity::Message, color);
}
const LoggingChannelID_t LOG_SCRIPT = Register("KScript", 0xFFEEAFF5);
const LoggingChannelID_t LOG_SCRIPT_DEBUG = Register("KScriptDbg", 0xFFC075EE);
const LoggingChannelID_t LOG_ENTITY_SYSTEM = Register("Entity System", 0xFF3A88FE);
