/*
 * Expands the schema macros for the enums and structs of VR hands.
 */
#include "modeldata/skeletalinput.h"

ENUM_ROWS(AnimVRHand_t, VR_HANDS)
ENUM_ROWS(AnimVRFinger_t, VR_FINGERS)
CLASS(CFingerSource, void)
CLASS(CFingerBone, void)
CLASS(CFingerChain, void)
CLASS(CWristBone, void)
CLASS(CVrSkeletalInputSettings, void)
