/*
 * Registers the test clip and its instance data with reflection.
 */
#include "testclip.h"

CLASS(TestClipData, void)
REFLECTED_CLASS(CTestClip, CLeafUpdateNode)
