/*
 * Keeps the variables in a single list, a macro that applies whatever is passed as ROW to each
 * entry. An entry has a type, a name, a value, a text or nullptr, and a number. CONVARS uses the
 * list here and CONVAR_TABLE in convars.cpp, so a new variable needs just one new row. The
 * tolerances come in two units: those ending in "tan" are tangents, where 0.04 is about 2.3
 * degrees, and the one ending in "disp" is in inches.
 */
#pragma once
// The console variables of CreateVertexReducedHull.

#include "morv0_perproject/convar.h"

// Nothing reads hullivr_edge_merge_tan; it is there for the configurations that set it.
#define HULL_CONVARS(ROW)                                                                                              \
    ROW(float,                                                                                                         \
        hullivr_edge_merge_tan,                                                                                        \
        0.02f,                                                                                                         \
        "Should we try to straighten two faces connected to this edge? (tangent)",                                     \
        0x2000)                                                                                                        \
    ROW(float,                                                                                                         \
        hullivr_faceisland_merge_disp,                                                                                 \
        0.0f,                                                                                                          \
        "Should we straighten face island if the displacement is this much? (inches)",                                 \
        0x2000)                                                                                                        \
    ROW(float,                                                                                                         \
        hullivr_faceisland_merge_tan,                                                                                  \
        0.04f,                                                                                                         \
        "Should we try to straighten an island of faces deviating from their average normal (tangent)?",               \
        0x2000)                                                                                                        \
    ROW(int32_t, hullivr_version, 3, nullptr, 0x2000)
// HULL_CONVARS is passed by name, without arguments, so that CONVARS can supply its own ROW.
CONVARS(HULL_CONVARS)
