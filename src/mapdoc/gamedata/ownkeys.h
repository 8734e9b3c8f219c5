#pragma once

class CMapGameDataNode;

// Changes the entity alone. CMapGameDataNode::SetKeyValue changes the variable of the map to which the key is bound, if
// there is one, as what a user types does.
void SetOwnKey(CMapGameDataNode& entity, const char* key, const char* value);
void SetOwnKeyInt(CMapGameDataNode& entity, const char* key, int value);
