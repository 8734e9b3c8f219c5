#pragma once
// The types of nodes and helpers that a program has which links some modules of maps alone.

#include "mapdoc/nodetypes.h"

const MapDocTypes& GetLinkedMapTypes();
