#pragma once
// Connections that Pulse graphs make by themselves, for lists of what an entity's outputs do. They can't be changed
// there.

#include "mapdoc/gamedata/gamedatanode.h"

struct GraphConnection_t {
    const CMapGameDataNode* graphOwner; // the entity whose graph has it
    CUtlString sourceName;              // the entity whose output it is
    MapEntityConnection_t connection;
};
// Those of the entity's own graph, and then what the graphs of others listen to.
std::vector<GraphConnection_t> FindGraphConnections(const CMapGameDataNode& entity);
