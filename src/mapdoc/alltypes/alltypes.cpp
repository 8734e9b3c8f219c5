/*
 * Holds the table that make_types.h builds under the name s_AllTypes.
 */
#include "mapdoc/alltypes/alltypes.h"

#define MAP_DOC_TYPES s_AllTypes
#include "mapdoc/make_types.h"

const MapDocTypes& GetAllMapTypes() { return s_AllTypes; }
