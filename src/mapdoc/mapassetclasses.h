#pragma once
// The classes that assets describe by themselves, for the keys of entities that name such assets.

#include "fgdlib/assetclasses.h"

CFGDFromAssetRegistry& GetMapAssetClasses();
