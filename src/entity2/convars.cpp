/*
 * Makes the table g_EntityConVars from the rows of ENTITY_CONVARS.
 */
#include "convars.h"

CONVAR_TABLE(g_EntityConVars, ENTITY_CONVARS)
