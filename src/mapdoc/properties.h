#pragma once
// What an editor is told about a property of a map node: CMapNode::GetPropertyInfo.

#include "fgdlib/types.h"
#include "morv0/strings.h"

struct MapPropertyInfo_t {
    enum Constraint : uint8_t { NONE, RANGE, CHOICES, SUGGESTIONS, MINIMUM = 5, MAXIMUM = 6 };

    CFGDVariableType type;
    CUtlString displayName, group;
    CUtlString boundVariable; // of the map; empty when there is none
    CUtlString defaultText;
    CUtlString editorHint;          // for the editor of its type
    CUtlString locTokenSet, locKey; // where its name in other languages is
    Constraint constraint = NONE;
    double minimum = 0, maximum = 0, step = 0;
    int choiceCount = 0;
    int sortPriority = 0;
    bool allowsLinking = false;
    bool affectsChildren = false;
    bool isDefault = false;
    bool isDeclared = true; // false: a key that the game's data doesn't know
    bool isTyped = false;   // the map says of which type the key's value is in the game
    bool isBiased = false;  // of a range: low values get more room
    bool isImportant = false;
    bool isReadOnly = false;
    bool isHidden = false;
    bool addsTag = false; // stands for a new tag of the user's
};
