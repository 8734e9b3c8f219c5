/*
 * Expands the NAV_CONVARS list into g_NavConVars, the navigation mesh's table of console
 * variables.
 */
#include "navmesh/convars.h"

CONVAR_TABLE(g_NavConVars, NAV_CONVARS)
