#include "particleslib/convars.h"

#include "iface/globals.h"
#include "iface/particlesystem.h"

CONVAR_TABLE(g_ParticleConVars, PARTICLE_CONVARS)

static void DumpParticles(bool simulatingOnly) {
    if (g_pParticleSystemMgr) g_pParticleSystemMgr->DumpParticleList(nullptr, simulatingOnly);
}

static ConCommandRow s_Commands[] = {
    {"cl_particles_dumplist", "Dump all new particles.", [](ConCommandArguments_t) { DumpParticles(false); }, 1},
    {"cl_particles_dumpsimlist",
     "Dump all simulating particles.",
     [](ConCommandArguments_t) { DumpParticles(true); },
     1},
};
extern const std::span<ConCommandRow> g_ParticleCommands;
constinit const std::span<ConCommandRow> g_ParticleCommands = s_Commands;
