#pragma once

#include <vector>

class CMapGameDataNode;

// By which characters find their way: it has a number under "nodeid", which links name.
bool IsInfoNode(const CMapGameDataNode& entity);

// By which numbers its keys name other nodes, whether these are there or not.
std::vector<int> GetNamedNumbers(CMapGameDataNode& entity);
