/*
 * Makes helpers by looking up their names in the table of map document types, where an entry has a
 * level and a function that creates it. The two attach functions go the same way at the level for
 * editing and give the result to their node.
 */
#include "mapdoc/helperfactory.h"

#include "mapdoc/nodetypes.h"
#include "morv0/logging.h"

#include <set>

static const MapHelperType* FindHelperType(const char* name) {
    for (const MapHelperType& helper : GetMapDocTypes().helpers)
        if (K_stricmp_fast(helper.name, name) == 0) return &helper;
    return nullptr;
}

std::unique_ptr<CBaseHelper> CreateMapHelper(const CFGDClassHelper& description, CMapNode& owner,
                                             MapHelperLevel level) {
    if (const MapHelperType* helper = FindHelperType(description.name.Get())) {
        // Levels are ordered: a helper of ForViewing is made at ForViewing and ForEditing, but not
        // at ForBuilding. None is tested apart, since an entry of that level would pass the
        // comparison.
        const bool isWanted = level != MapHelperLevel::None && helper->level <= level;
        return isWanted && helper->create ? helper->create(description, owner) : nullptr;
    }
    static std::set<std::string> reported{"global"}; // it names a group: CMapDoc::FindActiveEntity
    if (level == MapHelperLevel::ForEditing && reported.insert(LowerText(description.name)).second)
        Warning("Can't find helper '%s' - fgd error?\n", description.name.Get());
    return nullptr;
}

void AttachEditorHelper(CMapNode& owner, const char* name, const KeyValues3& settings) {
    // Looked up first, since CreateMapHelper would warn about a missing name.
    if (FindHelperType(name))
        owner.AttachHelper(CreateMapHelper({name, {}, settings}, owner, MapHelperLevel::ForEditing));
}

void AttachEditorModel(CMapNode& owner, const char* model) {
    CFGDClassHelper description;
    description.name = "editormodel";
    description.parameters = {model};
    owner.AttachHelper(CreateMapHelper(description, owner, MapHelperLevel::ForEditing));
}
