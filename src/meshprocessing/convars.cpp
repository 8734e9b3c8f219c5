/*
 * Builds the table g_HullConVars from the rows of HULL_CONVARS.
 */
#include "convars.h"

CONVAR_TABLE(g_HullConVars, HULL_CONVARS)
