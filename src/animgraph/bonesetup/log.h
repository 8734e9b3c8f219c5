/*
 * Registers the log channel on the first call and returns that same ID afterwards.
 */
#pragma once
#include "morv0/logging.h"

inline LoggingChannelID_t GetBoneSetupLog() {
    static const LoggingChannelID_t channel = LoggingSystem_RegisterLoggingChannel("BoneSetup");
    return channel;
}
