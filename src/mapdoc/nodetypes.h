#pragma once
// Which types of nodes a map can hold, and what may be shown at them.

#include "mapdoc/helperfactory.h"
#include "schemalib/class_list.h"

class IMapDocService;
using MapDocServiceFactory = std::unique_ptr<IMapDocService> (*)(CMapDoc& document);

struct MapHelperType {
    const char* name;                                                                            // in the game's data
    std::unique_ptr<CBaseHelper> (*create)(const CFGDClassHelper& description, CMapNode& owner); // null: not linked in
    MapHelperLevel level; // the lowest that shows it
};
struct MapDocTypes {
    const ClassList& classes; // with the elements that nodes own
    std::span<const MapHelperType> helpers;
    // In the order of MapDocService. Null: not linked in; and what they make may be null.
    std::span<const MapDocServiceFactory> services;
    void (*showStoredLight)(const CMapDoc& document) = nullptr; // null: not linked in
};

// Once, after the data model has started and before any map is opened.
void InitMapDocLib(const MapDocTypes& types);
const MapDocTypes& GetMapDocTypes(); // those, or none

// In no particular order. A class's label is its name for users, and its metadata says what else editors want to know.
std::vector<const ClassInfo*> GetMapNodeTypes();

// A node of a type that this program doesn't know: it has the class of a base, and keeps what its file says.
bool IsStandInForType(const CMapNode& node);
