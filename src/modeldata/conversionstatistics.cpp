/*
 * Holds the running totals of model conversions and a console command that logs their number,
 * their time and the mean.
 */
#include "modeldata/conversionstatistics.h"

#include "morv0/logging.h"
#include "morv0_perproject/convar.h"

#include <algorithm>

ModelConversionStatistics g_ModelConversions;

static void DumpModelConversions(ConCommandArguments_t) {
    const int count = g_ModelConversions.count;
    const double seconds = g_ModelConversions.seconds;
    // The divisor is at least 1, so the mean is 0.000ms before the first conversion.
    Msg("Model conversion: %d conversions in %.3fsec (%.3fms each)\n",
        count,
        seconds,
        seconds * 1000 / std::max(count, 1));
}

static ConCommandRow s_Commands[] = {
    {"model_dump_convert_info", "Print model load-time conversion info", &DumpModelConversions}};
constinit const std::span<ConCommandRow> g_ModelDataCommands = s_Commands;
