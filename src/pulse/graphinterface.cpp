/*
 * Supplies the ENUM_ROWS of PulseValueType_t from the PULSE_VALUE_TYPES list.
 */
#include "pulse/graphinterface.h"

ENUM_ROWS(PulseValueType_t, PULSE_VALUE_TYPES)
