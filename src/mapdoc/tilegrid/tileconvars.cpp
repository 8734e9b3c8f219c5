/*
 * Defines the variables that TILE_CONVARS lists, in one table.
 */
#include "mapdoc/tilegrid/tileconvars.h"

CONVAR_TABLE(g_TileConVars, TILE_CONVARS)
