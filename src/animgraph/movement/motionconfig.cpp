/*
 * Gives the header's three index and config structs their CLASS definitions.
 */
#include "animgraph/movement/motionconfig.h"

CLASS(MotionIndex, void)
CLASS(ConfigIndex, void)
CLASS(CMotionGraphConfig, void)
