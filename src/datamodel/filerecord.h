#pragma once
// What the data model knows of an open file.

#include "datamodel/references.h"

class IDmFileListener;

struct DmFileRecord_t {
    CUtlSymbolLarge name, format;
    CDmStrongRef root;
    int64_t timeStamp = 0;
    int elementCount = 0;
    IDmFileListener* listener = nullptr;
    bool isLoaded = true;
    bool orphanCheck = true;
};
