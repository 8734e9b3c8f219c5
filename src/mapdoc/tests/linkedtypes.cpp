/*
 * Fills s_LinkedTypes by including make_types.h, which reads the macros set before it.
 */
#include "mapdoc/tests/linkedtypes.h"

#define ONLY_LINKED_CLASSES
#define MAP_DOC_TYPES s_LinkedTypes
#include "mapdoc/make_types.h"

const MapDocTypes& GetLinkedMapTypes() { return s_LinkedTypes; }
