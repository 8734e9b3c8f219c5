#pragma once
// Makes what the game's data wants to see at an entity: "studio()", "light(...)", "wirebox(...)".

#include "fgdlib/gamedata.h"
#include "mapdoc/mapnode.h"

// How much a document shows of its entities.
enum class MapHelperLevel { None, ForBuilding, ForViewing, ForEditing };

// Null when the level doesn't need such a helper, or when it can't be made. An unknown name is an error in the game's
// data, which an editor is told of once.
std::unique_ptr<CBaseHelper> CreateMapHelper(const CFGDClassHelper& description, CMapNode& owner, MapHelperLevel level);
// For handles that only some editors have: without one of this name, the node does without.
void AttachEditorHelper(CMapNode& owner, const char* name, const KeyValues3& settings = KeyValues3());
// For nodes that have nothing else to show where they stand.
void AttachEditorModel(CMapNode& owner, const char* model);
