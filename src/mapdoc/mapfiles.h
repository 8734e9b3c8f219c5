#pragma once
// The map files that are open. Each is loaded once, for the first document or prefab that shows it, and closed with the
// last.

#include "mapdoc/mapdoc.h"

// The reference gets the root of the file, and loses the one that it had. False, after a warning, when the file can't
// be read or is no map.
bool OpenMapFile(IMapFileReference& reference, const char* path);
// The same with an empty map, which isn't on disk yet.
bool OpenNewMapFile(IMapFileReference& reference, const char* path);
void CloseMapFile(IMapFileReference& reference);
// Where it came from, or at another path. The old file stays as it was when that fails.
bool SaveMapFile(IMapFileReference& reference, const char* path, MapEncoding encoding);
