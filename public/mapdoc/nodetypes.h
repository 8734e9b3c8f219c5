#pragma once
// Which types of nodes a map can hold.

#include <vector>

class CMapNode;
struct ClassInfo;
struct ClassList;

extern const ClassList g_MapDocClasses; // with the elements that nodes own

// Once, after the data model has started and before any map is opened.
void InitMapDocLib();

// In no particular order. A class's label is its name for users, and its metadata says what else editors want to know.
std::vector<const ClassInfo*> GetMapNodeTypes();

// A node of a type that this program doesn't know: it has the class of a base, and keeps what its file says.
bool IsStandInForType(const CMapNode& node);
