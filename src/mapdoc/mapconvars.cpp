/*
 * Expands the rows of MAP_CONVARS through CONVAR_TABLE, under the name g_MapConVars.
 */
#include "mapconvars.h"

CONVAR_TABLE(g_MapConVars, MAP_CONVARS)
