/*
 * Puts the CLASS line of PhysFeModelDesc_t in one source file.
 */
#include "modeldata/clothmodel.h"

CLASS(PhysFeModelDesc_t, void)
