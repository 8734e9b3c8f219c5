/*
 * Instantiates the reflection macros for the capture settings and their two enums.
 */
#include "animgraph/demo/democapture.h"

ENUM_ROWS(IKChannelMode, IK_CHANNEL_MODES)
ENUM_ROWS(EDemoBoneSelectionMode, DEMO_BONE_SELECTIONS)
CLASS(BoneDemoCaptureSettings_t, void)
CLASS(IKDemoCaptureSettings_t, void)
CLASS(CAnimDemoCaptureSettings, void)
