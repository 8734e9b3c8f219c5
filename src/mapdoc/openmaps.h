#pragma once
// Open maps use files that nothing on disk tells of, and name some by names that these had before. So they take the new
// ones after a move, and every map before it is saved, wherever there is no file of the old name. That is no step of
// undo.

#include "mapdoc/resources.h"

class CMapRootElement;

void ProcessMapResources(CMapRootElement& map, IMapResourceReplacementTable& table); // those of all nodes and variables

// For as long as the program runs, since undo may bring old names back.
void RememberMovedResource(TextView from, TextView to);
void ForgetMovedResources(); // for another workspace
void FollowMovedResources(CMapRootElement& map);
void LetOpenMapsFollowMovedResources();
