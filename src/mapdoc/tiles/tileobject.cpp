/*
 * Looks up tile sets in another map and marks that map's world as one that holds tile objects. The
 * mark is set when the target changes, and from then on CMapTile::IsShownAsTile is false for the
 * tiles there. Copies and resource handling depend on whether the document manages the object.
 */
#include "mapdoc/tiles/tileobject.h"

#include "mapdoc/tiles/tileset.h"

CLASS(CMapTileObject, CMapPrefab)

CMapTileSet* CMapTileObject::FindTileSet(const char* name) const {
    const CMapWorld* world = GetTargetWorld();
    if (!world || !name || !*name) return nullptr;
    // The first set with the name wins if there are several.
    for (CMapTileSet* set : world->GetAllChildrenOfType<CMapTileSet>(MAPWALK_SKIP_WORLDS))
        if (K_stricmp_fast(set->GetName(), name) == 0) return set;
    return nullptr;
}

void CMapTileObject::OnAttributeChanged(CDmAttribute* attribute) {
    CMapPrefab::OnAttributeChanged(attribute);
    if (attribute != m_Target.GetAttribute()) return;
    CMapWorld* world = GetTargetWorld();
    // Once the world is marked, its nodes needn't be told again.
    if (!world || world->HasTileObjects()) return;
    world->SetHasTileObjects(true);
    // What these nodes show depends on the mark, so it must be set before they are told.
    for (CMapNode* node : world->GetAllChildren(MAPWALK_SKIP_WORLDS)) node->OnDisplayOptionsChanged();
}

void CMapTileObject::CopyFrom(const CMapNode& source, uint32_t flags) {
    // The base class would overwrite the flag with that of the source, so it is kept here and put
    // back unless the state is copied too.
    const bool isManaged = m_bManaged;
    CMapPrefab::CopyFrom(source, flags);
    if (!(flags & MAPCOPY_STATE)) m_bManaged = isManaged; // the document didn't make the copy
}

void CMapTileObject::ProcessResources(IMapResourceReplacementTable& table) {
    if (!m_bManaged) CMapPrefab::ProcessResources(table); // who needs the map names it
}
