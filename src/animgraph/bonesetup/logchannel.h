#pragma once
#include "morv0/logging.h"

// Hosts list the channels when somebody wants to filter them, so this one is there before anything is said.
inline const LoggingChannelID_t g_BoneSetupLog = LoggingSystem_RegisterLoggingChannel("BoneSetup");
