// Defines `const MapDocTypes MAP_DOC_TYPES`, the types that InitMapDocLib takes. No #pragma once: see
// make_class_list.h, also for ONLY_LINKED_CLASSES.

#include "mapdoc/mapdoc.h"
#include "mapdoc/nodetypes.h"

#ifdef ONLY_LINKED_CLASSES
// A weak function that nothing linked defines has a null address instead of failing the link, so
// entries of the tables below can be null.
#define MAP_HELPER_REFERENCE [[gnu::weak]]
#else
#define MAP_HELPER_REFERENCE
#endif

#define CLASS_LIST g_MapDocClasses
#define CLASS_LIST_FILE "mapdoc/classes.inc"
#include "schemalib/make_class_list.h"

// The same list is read twice. Here each row declares a factory function, and below it becomes a
// table entry, so a helper added to the list gets both.
#define HELPER(name, function, level)                                                                                  \
    MAP_HELPER_REFERENCE std::unique_ptr<CBaseHelper> function(const CFGDClassHelper& description, CMapNode& owner);
#include "mapdoc/maphelpers.inc"
#undef HELPER

static constinit const MapHelperType kMapHelpers[] = {
#define HELPER(name, function, level) {name, function, MapHelperLevel::level},
#include "mapdoc/maphelpers.inc"
#undef HELPER
};

MAP_HELPER_REFERENCE void PreviewStoredLighting(const CMapDoc& document);
MAP_HELPER_REFERENCE std::unique_ptr<IMapDocService> CreateMapSelection(CMapDoc& document);
MAP_HELPER_REFERENCE std::unique_ptr<IMapDocService> CreateAutoVisGroupMgr(CMapDoc& document);
MAP_HELPER_REFERENCE std::unique_ptr<IMapDocService> CreateCordonMgr(CMapDoc& document);
MAP_HELPER_REFERENCE std::unique_ptr<IMapDocService> CreateTileSetMapMgr(CMapDoc& document);
static constinit const MapDocServiceFactory kMapServices[] = {
    CreateMapSelection, CreateAutoVisGroupMgr, CreateCordonMgr, CreateTileSetMapMgr};

// With constinit, the build fails if one of these tables needs code to run at startup, so they are
// ready before the constructors of other static objects run.
static constinit const MapDocTypes MAP_DOC_TYPES{g_MapDocClasses, kMapHelpers, kMapServices, PreviewStoredLighting};

#undef MAP_HELPER_REFERENCE
#undef MAP_DOC_TYPES
