#pragma once
// The log channels that several libraries of the module share.

#include "morv0/logging.h"

extern const LoggingChannelID_t LOG_SCRIPT;
extern const LoggingChannelID_t LOG_SCRIPT_DEBUG;
extern const LoggingChannelID_t LOG_ENTITY_SYSTEM;
extern const LoggingChannelID_t LOG_ENTITY_LOAD;
extern const LoggingChannelID_t LOG_DUAL_HULL;
extern const LoggingChannelID_t LOG_LIGHT_MAPPER; // with the tag "MapBuilder"
extern const LoggingChannelID_t LOG_NAV_MESH;
extern const LoggingChannelID_t LOG_PARTICLES;
