#pragma once
// What the console knows of entities that are loaded.

#include "morv0_perproject/convar.h"

// The game's libraries read it; the tools only make it known.
#define ENTITY_CONVARS(ROW)                                                                                            \
    ROW(int32_t,                                                                                                       \
        entity_log_load_unserialize,                                                                                   \
        0,                                                                                                             \
        "Output unserialization of entities on map load. 0 - off, 1 - client/server, 2 - server, 3 - client",          \
        0x6000)
CONVARS(ENTITY_CONVARS)
