/*
 * Holds the list of variables as one macro that applies another macro, ROW, to pairs of type and
 * name, so that several expansions can share a single list.
 */
#pragma once
// The console variables of the host's particles.

#include "morv0_perproject/convar.h"

// Each row but the last needs its closing backslash, or the list ends early. The type decides what
// Get returns: cl_particle_fallback_base is an integer, which CParticleMgr::Update turns into a
// float.
#define PARTICLE_CONVARS(ROW)                                                                                          \
    ROW(bool, r_freezeparticles)                                                                                       \
    ROW(float, r_particle_timescale)                                                                                   \
    ROW(bool, r_threaded_particles)                                                                                    \
    ROW(int32_t, cl_particle_batch_mode)                                                                               \
    ROW(int32_t, cl_particle_fallback_base)                                                                            \
    ROW(float, cl_particle_fallback_multiplier)                                                                        \
    ROW(int32_t, cl_particle_max_count)                                                                                \
    ROW(float, cl_particle_retire_cost)                                                                                \
    ROW(float, cl_particle_sim_fallback_base_multiplier)                                                               \
    ROW(float, cl_particle_sim_fallback_threshold_ms)                                                                  \
    ROW(bool, cl_particle_simulate)
// CONVAR_TABLE in convars.cpp expands the same list, so a new row reaches both places at once.
CONVARS(PARTICLE_CONVARS)
