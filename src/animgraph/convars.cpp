/*
 * Defines the table behind the animation variables and two commands that flip single bits in the
 * FABRIK iteration masks. Each command passes its variable to ToggleBit, which logs a message and
 * changes nothing unless it gets exactly two arguments.
 */
#include "animgraph/convars.h"

#include "morv0/logging.h"
#include "morv0/parse.h"

CONVAR_TABLE(g_AnimGraphConVars, ANIM_GRAPH_CONVARS)

// Hosts list the channels when somebody wants to filter them, so this one is there before anything is said.
static const LoggingChannelID_t s_IKLog = LoggingSystem_RegisterLoggingChannel("AnimationSystem: IK");

static void ToggleBit(const ConVar<int32_t>& variable, ConCommandArguments_t arguments) {
    if (arguments.size() != 2) {
        LoggingSystem_Log(
            s_IKLog, LogSeverity::Message, "Invalid number of parameters.  Specify a flag you want to toggle.");
        return;
    }
    // Argument "3" turns 0 into 8, and a second call turns it back. The mask keeps the shift
    // within 0 to 31, so "35" also means bit 3.
    const int32_t value = variable.Get() ^ int32_t(1u << (K_atoi(arguments[1]) & 31));
    std::memcpy(variable.m_pData->values, &value, sizeof value);
}

static ConCommandRow s_Commands[] = {
    {"ik_debug_fabrik_forwards_iteration_toggle",
     "",
     [](ConCommandArguments_t arguments) { ToggleBit(ik_debug_fabrik_forwards_iterations, arguments); },
     1},
    {"ik_debug_fabrik_backwards_iteration_toggle",
     "",
     [](ConCommandArguments_t arguments) { ToggleBit(ik_debug_fabrik_backwards_iterations, arguments); },
     1},
};
// The extern declaration in the header gives this const object external linkage. With constinit it
// is ready before any dynamic initialiser runs.
constinit const std::span<ConCommandRow> g_AnimGraphCommands = s_Commands;
