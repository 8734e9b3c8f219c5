#include "testclip.h"

REFLECTED_CLASS(CTestClip, CLeafUpdateNode)
