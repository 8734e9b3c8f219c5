/*
 * Defines the table of console variables from the rows of MESH_UTILS_CONVARS.
 */
#include "convars.h"

CONVAR_TABLE(g_MeshUtilsConVars, MESH_UTILS_CONVARS)
