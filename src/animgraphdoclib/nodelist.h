#pragma once
// Nodes on the clipboard.

#include "animgraphdoclib/node.h"

class CAnimGraphDoc_NodeList : public Reflection::Object {
public:
    FIELDS(CAnimGraphDoc_NodeList)
    FIELD(CUtlVector<COwnedPtr<CAnimGraphDoc_Node>>, m_nodes) // may hold null
    END_FIELDS
};
