#pragma once
// Nodes that several others need and make once.
//
// Nodes that expand into the same helpers when a model is compiled find each other's by a tag: an attribute that is
// added to the node and holds a text.

#include "modeldoc/modeldoc.h"

struct ModelDocSharedNode_t {
    ModelDocClassID m_Type;
    ModelDocClassID m_List; // the singleton where it goes
    const char* m_pTagName;
    const char* m_pTagValue; // letter case counts
    const char* m_pNewName = "";
};

// Looks below the break piece that the node is part of, or below the list, and makes the node there when there is none
// with the tag. Null when there can't be one. `created` tells whether it is new.
CModelDocNode* FindOrCreateSharedNode(const CModelDocNode& asking, const ModelDocSharedNode_t& shared,
                                      bool* created = nullptr);
