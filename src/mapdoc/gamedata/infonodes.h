#pragma once

class CMapGameDataNode;

// By which characters find their way: it has a number under "nodeid", which links name.
bool IsInfoNode(const CMapGameDataNode& entity);
