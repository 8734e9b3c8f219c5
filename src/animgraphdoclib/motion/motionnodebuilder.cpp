/*
 * Describes CAnimGraphDoc_MotionNodeBuilder to reflection as a root class without fields.
 */
#include "animgraphdoclib/motion/motionnodebuilder.h"

CLASS(CAnimGraphDoc_MotionNodeBuilder, void)
