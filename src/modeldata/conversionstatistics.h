#pragma once
// The time that it takes to bring older compiled models up to date while they load. The console command
// model_dump_convert_info prints it.

#include "morv0_perproject/convar.h"

#include <atomic>

struct ModelConversionStatistics {
    std::atomic<int> count = 0;
    std::atomic<double> seconds = 0;
};
extern ModelConversionStatistics g_ModelConversions;

extern const std::span<ConCommandRow> g_ModelDataCommands; // shows them
