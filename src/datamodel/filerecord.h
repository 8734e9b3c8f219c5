#pragma once
// What the data model knows of an open file.

#include "datamodel/references.h"

struct DmFileRecord_t {
    CUtlSymbolLarge name, format;
    CDmStrongRef root;
    int64_t timeStamp = 0;
    int elementCount = 0;
    bool isLoaded = true;
    bool orphanCheck = true;
};
