/*
 * Keeps the type, name and default of each variable in a single list, TILE_CONVARS. CONVARS
 * expands it below for whoever includes this header, and tileconvars.cpp passes the same list to
 * CONVAR_TABLE, so the two can't differ.
 */
#pragma once
// The console variables of tiles and tile grids. Those that nothing here reads are for the displays of editors.

#include "morv0_perproject/convar.h"

// A new variable needs just one more row here. Each row but the last has to end with a backslash,
// or the list would stop there.
#define TILE_CONVARS(ROW)                                                                                              \
    ROW(bool, tolmer_gridnav_always_update, false)                                                                     \
    ROW(int, tolmer_gridnav_preview_radius, 15)                                                                        \
    ROW(bool, tolmer_gridnav_show_creature_blocking, true)                                                             \
    ROW(bool, tolmer_gridnav_show_hero_blocking, true)                                                                 \
    ROW(bool, tolmer_gridnav_show_impassable, true)                                                                    \
    ROW(bool, tolmer_gridnav_show_obstructions, true)                                                                  \
    ROW(bool, tolmer_gridnav_show_ward_blocking, true)                                                                 \
    ROW(float, tolmer_trel_path_falloff, 1)                                                                            \
    ROW(float, tolmer_trel_path_opacity, 0)                                                                            \
    ROW(float, tolmer_trel_path_width, 150)                                                                            \
    ROW(float, tolmer_trel_path_sharpness, 0.5f)                                                                       \
    ROW(bool, tolmer_trel_path_use_material_settings, true)                                                            \
    ROW(bool, tolmer_trel_path_fixup, true)
// Has to come after the list, which it expands. Code that includes this header gets its access to
// the variables from here.
CONVARS(TILE_CONVARS)
