/*
 * Registers the motion and config types for reflection, without base classes.
 */
#include "animgraph/motionconfig.h"

CLASS(MotionIndex, void)
CLASS(ConfigIndex, void)
CLASS(CMotionGraphConfig, void)
