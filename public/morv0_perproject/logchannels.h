#pragma once
// The log channels that several libraries of the module share.

#include "morv0/logging.h"

extern const LoggingChannelID_t LOG_SCRIPT;
extern const LoggingChannelID_t LOG_SCRIPT_DEBUG;
extern const LoggingChannelID_t LOG_ENTITY_SYSTEM;
