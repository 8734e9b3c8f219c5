/*
 * Declares the foot types to the schema system, with the base class or void.
 */
#include "modeldata/feet.h"

CLASS(CFootDefinition, void)
CLASS(CCycleBase, void)
CLASS(CAnimCycle, CCycleBase)
CLASS(CFootCycle, CCycleBase)
CLASS(CFootCycleDefinition, void)
CLASS(CFootTrajectory, void)
CLASS(CFootTrajectories, void)
CLASS(CFootStride, void)
CLASS(CFootMotion, void)
