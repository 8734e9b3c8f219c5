#pragma once
// The classes that assets describe by themselves, for the keys of entities that name such assets.

#include "fgdlib/assetclasses.h"

CFGDFromAssetRegistry& GetMapAssetClasses();
// Before the host goes. Another one may have other assets of the same names.
void ForgetMapAssetClasses();
