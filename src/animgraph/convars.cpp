#include "animgraph/convars.h"

CONVAR_TABLE(g_AnimGraphConVars, ANIM_GRAPH_CONVARS)
