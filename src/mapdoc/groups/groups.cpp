/*
 * Gives groups their names in the built map and decides whether a world layer is seen in the
 * editor. Build info is handed up the chain of classes, each of which overwrites the layer's name
 * with its own. A world layer settles its visibility when it joins a document, by looking for an
 * entity that shows it, and can later take over the state of the layer from which it was copied.
 */
#include "mapdoc/groups/groups.h"

#include "mapdoc/buildrecords.h"
#include "mapdoc/mapdoc.h"

CLASS(CMapWeightedGroup, CMapGroup, .label = "Weighted Group")
CLASS(CMapSpawnGroup, CMapGroup, .label = "Spawn Group")
CLASS(CMapWorldLayer, CMapSpawnGroup, .label = "World Layer")

// Older maps have whole numbers under another name.
void CMapWeightedGroup::OnElementUnserialized() {
    CMapGroup::OnElementUnserialized();
    const CDmAttribute* weight = GetAttribute("selectionWeight");
    // Only a whole number is converted: 3 becomes a probability of 3.0, and the old attribute
    // goes.
    if (!weight || weight->GetType() != DmAttributeType_t::Int) return;
    m_flProbability = float(weight->GetValue<int>());
    RemoveAttribute("selectionWeight");
}

MapBuildInfo_t CMapSpawnGroup::GetBuildInfo() const {
    MapBuildInfo_t info = CMapGroup::GetBuildInfo();
    info.layerName = CUtlString("map_sg_") + GetName();
    return info;
}

MapBuildInfo_t CMapWorldLayer::GetBuildInfo() const {
    MapBuildInfo_t info = CMapSpawnGroup::GetBuildInfo();
    // A layer called "cave" gets "world_layer_cave" for both names, in place of the one that the
    // spawn group has set.
    info.layerName = info.worldLayerName = "world_layer_" + GetOwnLayerName();
    return info;
}

CUtlString CMapSpawnGroup::GetDisplayName() const {
    return CUtlString::CreateFormatted("Spawn Group (%d objects)", m_Children.Count());
}

CUtlString CMapWorldLayer::GetDisplayName() const {
    const CUtlString name = GetOwnLayerName();
    return CUtlString::CreateFormatted("World Layer <%s>", name.IsEmpty() ? "unnamed" : name.Get());
}

void CMapWorldLayer::SetOwnLayerName(const CUtlString& name) { m_WorldLayerName = g_pDataModel->GetSymbol(name); }

void CMapWorldLayer::OnAttributeChanged(CDmAttribute* attribute) {
    CMapSpawnGroup::OnAttributeChanged(attribute);
    // The displayed name contains the layer's name, so a change of it must be announced, though
    // not while loading.
    const CMapDoc* document = attribute == m_WorldLayerName.GetAttribute() && !IsLoading() ? GetMapDoc() : nullptr;
    if (document) document->FireEvent(kMapNodeDescriptionChanged, this);
}

void CMapWorldLayer::OnAddedToMapDoc(CMapDoc* document) {
    CMapSpawnGroup::OnAddedToMapDoc(document);
    const CMapWorld* world = GetParentWorld(); // a prefab shows the same as the map by itself
    const CUtlString name = GetOwnLayerName();
    // Shown only if a visible entity names this layer and the lowest bit of its spawnflags is set:
    // 3 shows it, 2 doesn't. A layer without a world or a name is left out.
    m_bLeftOut = !world || name.IsEmpty() ||
                 std::ranges::none_of(world->FindEntitiesByKeyValue("layerName", name.Get()),
                                      [](const CMapGameDataNode* entity) {
                                          return entity->IsVisible() && entity->GetKeyValueInt("spawnflags") & 1;
                                      });
}

// What is copied out of a prefab comes before its entity, or after it.
void CMapWorldLayer::TakeLookOfView(const CMapNode& source, const std::vector<int>& view, const std::vector<int>& now) {
    CMapSpawnGroup::TakeLookOfView(source, view, now);
    const auto* layer = ElementCast<CMapWorldLayer>(const_cast<CMapNode*>(&source));
    // Equal states return early, which saves refreshing the whole tree below.
    if (!layer || m_bLeftOut == layer->m_bLeftOut) return;
    m_bLeftOut = layer->m_bLeftOut;
    if (CMapDoc* document = GetMapDoc()) document->RefreshNodeVisibilityTree(this);
}
