#pragma once
// Data that a game reads from its compiled models. The game declares it in the FGD file that the "ModelDoc" section of
// gameinfo.gi names; nodes hold the keys of one class as a table.

#include "fgdlib/gamedata.h"
#include "modeldoc/node.h"

// Once, when the library starts. What can't be read is a warning, and nodes of missing classes keep their keys.
void LoadModelGameData();
CFGDGameData& GetModelGameData();

const CFGDClass* FindModelGameDataClass(const char* name);                             // exact; null when there is none
const CFGDVariable* FindModelGameDataVariable(const char* className, const char* key); // the key in any letter case
// What the header of a class says under a name; null for null and when it says nothing.
const CFGDClassHelper* FindClassHelper(const CFGDClass* fgdClass, const char* name);

// A node with such keys.
class IModelDocGameKeys {
public:
    virtual const CFGDClass* GetKeyClass() const = 0; // null when the game has no such class
    virtual KeyValues3& GetKeys() = 0;

protected:
    ~IModelDocGameKeys() = default;
};

// As the node's class has its keys. False when it has no such key; one that the node hasn't got is empty, and isn't
// made.
bool GetGameKeyText(const CFGDClass* fgdClass, const KeyValues3& keys, const char* key, CUtlString* text);
void SetGameKeyText(const CFGDClass* fgdClass, KeyValues3& keys, const char* key, const char* text);
// Keys that only the former class has go, unless somebody has changed them; new ones get their defaults.
void ChangeGameKeyClass(KeyValues3& keys, const CFGDClass* former, const CFGDClass* current);

// Attributes for all keys of the node's class, and for what else the node has.
void AppendGameKeyAttributes(IModelDocGameKeys& node, CUtlVector<IBaseToolAttr*>& attributes);

// A new element at the end of an array, which the table gets when it hasn't got it.
KeyValues3& AppendToArray(KeyValues3& table, const char* name);
