/*
 * Each constant gets its ID by registering its channel during static initialization, in the order
 * written here. A static initializer in another source file may run earlier and then reads an ID
 * that isn't set yet.
 */
#include "morv0_perproject/logchannels.h"

// Registered while the module loads, so that the host can list them from the start.
static LoggingChannelID_t Register(const char* name, uint32_t color) {
    return LoggingSystem_RegisterLoggingChannel(name, LogSeverity::Message, color);
}
const LoggingChannelID_t LOG_SCRIPT = Register("KScript", 0xFFEEAFF5);
const LoggingChannelID_t LOG_SCRIPT_DEBUG = Register("KScriptDbg", 0xFFC075EE);
const LoggingChannelID_t LOG_ENTITY_SYSTEM = Register("Entity System", 0xFF3A88FE);
const LoggingChannelID_t LOG_ENTITY_LOAD = Register("Entity Load Unserialize", 0);
const LoggingChannelID_t LOG_DUAL_HULL = Register("DualHull", 0xFF80FF80);
// The tag call needs the ID, so the lambda registers first and hands the ID on afterwards.
const LoggingChannelID_t LOG_LIGHT_MAPPER = [] {
    const LoggingChannelID_t channel = Register("LightMapper", 0);
    LoggingSystem_AddTagToChannel(channel, "MapBuilder");
    return channel;
}();
const LoggingChannelID_t LOG_NAV_MESH = Register("NavMesh", 0);
const LoggingChannelID_t LOG_PARTICLES = Register("ParticlesLib", 0);
