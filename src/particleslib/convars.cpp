/*
 * Defines the particle console variables and two commands that print the particle list.
 */
#include "particleslib/convars.h"

#include "iface/globals.h"
#include "iface/particlesystem.h"

CONVAR_TABLE(g_ParticleConVars, PARTICLE_CONVARS)

// Of all particle systems, or of those whose name holds the one word behind the command.
static void DumpParticles(ConCommandArguments_t arguments, bool simulatingOnly) {
    // The command's own name is the first argument, so size 2 means one word was given; any other
    // number passes null and lists without a filter.
    if (g_pParticleSystemMgr)
        g_pParticleSystemMgr->DumpParticleList(arguments.size() == 2 ? arguments[1] : nullptr, simulatingOnly);
}

static ConCommandRow s_Commands[] = {
    {"cl_particles_dumplist",
     "Dump all new particles, optional name substring.",
     [](ConCommandArguments_t arguments) { DumpParticles(arguments, false); },
     1},
    {"cl_particles_dumpsimlist",
     "Dump all simulating particles, optional name substring.",
     [](ConCommandArguments_t arguments) { DumpParticles(arguments, true); },
     1},
};
// A const at namespace scope has internal linkage unless it was declared extern before, so this
// declaration must come first.
extern const std::span<ConCommandRow> g_ParticleCommands;
constinit const std::span<ConCommandRow> g_ParticleCommands = s_Commands;
