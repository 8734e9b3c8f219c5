#pragma once
// Every kind of map node, helper and service there is: whoever opens maps hands them to InitMapDocLib.

#include "mapdoc/nodetypes.h"

const MapDocTypes& GetAllMapTypes();
