#pragma once
// The console variables of the navigation mesh.

#include "morv0_perproject/convar.h"

// From 2 on, areas are asked to check themselves before and after they are disconnected.
#define NAV_CONVARS(ROW) ROW(int32_t, nav_validate)
CONVARS(NAV_CONVARS)
