/*
 * Offers, as candidates of a proxy, those tiles of one tile set that match the wanted values. The
 * set is kept as a node id, and its name is looked up through that id at each read, so renaming
 * the set doesn't cut the link. A new id has two effects: OnAttributeChanged rebuilds the helpers
 * and tells the document, and OnEdited replaces a preview that came from the old set.
 */
#include "mapdoc/tileinstances/tileproxy.h"

#include "mapdoc/mapdoc.h"
#include "mapdoc/tiles/tile.h"

CLASS(CMapTileProxy, CMapProxy, .label = "Tile Proxy")

static constexpr const char* kNoTileSet = "No Tile Set";

const ToolAttrHooks CMapTileProxy::s_TileSetHooks{
    .textChoices = [](void*, const ToolAttrPath& path, IBaseToolAttr*, CUtlVector<ToolAttrStringChoice_t>& choices) {
        const auto* proxy = static_cast<const CMapNode*>(path.m_pObject);
        if (const CMapDoc* document = proxy ? proxy->GetMapDoc() : nullptr)
            for (const CMapTileSet* set : GetTileSets(*document))
                choices.push_back({set->GetName(), set->GetName(), "", 0});
        // Comes last, and also without a document. Choosing it finds no set of that name, unless
        // one is called so, and SetTileSetName then stores -1.
        choices.push_back({kNoTileSet, kNoTileSet, "", 0});
        return true;
    }};

void CMapTileProxy::OnConstruction() {
    CMapProxy::OnConstruction();
    m_Wanted.Init(*this, "", TILE_OF_GRID, [](const CMapNode& node) {
        return static_cast<const CMapTileProxy&>(node).GetTargetTileSet();
    });
}

CMapTileSet* CMapTileProxy::GetTargetTileSet() const {
    // A negative id means no set and needs no search. An id of a node that isn't a tile set gives
    // null as well.
    const CMapWorld* world = m_nTargetTileSetNodeID >= 0 ? GetParentWorld() : nullptr;
    return world ? ElementCast<CMapTileSet>(world->FindNodeByID(m_nTargetTileSetNodeID)) : nullptr;
}

CUtlString CMapTileProxy::GetTileSetName() const {
    const CMapTileSet* set = GetTargetTileSet();
    return set ? set->GetName() : kNoTileSet;
}

void CMapTileProxy::SetTileSetName(const CUtlString& name) {
    const CMapDoc* document = GetMapDoc();
    const CMapTileSet* set = document ? FindTileSetByName(*document, name.c_str()) : nullptr;
    m_nTargetTileSetNodeID = set ? int(set->m_nNodeID) : -1;
}

void CMapTileProxy::OnAttributeChanged(CDmAttribute* attribute) {
    CMapProxy::OnAttributeChanged(attribute);
    const CMapDoc* document = attribute == m_nTargetTileSetNodeID.GetAttribute() ? GetMapDoc() : nullptr;
    // Nothing is rebuilt while elements are being read, when the set with this id may not be there
    // yet.
    if (!document || g_pDataModel->IsUnserializing()) return;
    RebuildHelpers();
    document->FireEvent(kMapNodeAttributeListChanged, this);
}

void CMapTileProxy::OnEdited(const MapNodeEdit_t& edit) {
    CMapProxy::OnEdited(edit);
    if (edit.attribute != m_nTargetTileSetNodeID.GetAttribute() || !GetPreview()) return; // which is of the old one
    RemovePreview();
    UpdatePreview();
}

CMapProxy::Candidates_t CMapTileProxy::GetCandidates() const {
    Candidates_t candidates;
    const CMapTileSet* set = GetTargetTileSet();
    if (!set) return candidates;
    for (const TileMatch_t& match : set->FindMatchingTiles(m_Wanted.GetRecords())) {
        if (IsInside(match.tile)) continue; // it would show itself
        candidates.nodes.push_back(match.tile);
        // Goes in step with the nodes: weights[i] belongs to nodes[i], so a tile must be skipped
        // before either list grows.
        candidates.weights.push_back(dynamic_cast<const ITileOfSet*>(match.tile)->GetProbability());
    }
    return candidates;
}

bool CMapTileProxy::IsEquivalentTo(const CMapNode& other) const {
    const auto* proxy = ElementCast<CMapTileProxy>(const_cast<CMapNode*>(&other));
    return proxy && proxy->m_nTargetTileSetNodeID == m_nTargetTileSetNodeID && m_Wanted.IsEqualTo(proxy->m_Wanted);
}

void CMapTileProxy::RemapReferences(const CloneMap& clones, bool dropOthers) {
    CMapProxy::RemapReferences(clones, dropOthers);
    // If the set was cloned too, the proxy follows the clone. Otherwise it keeps the old set,
    // unless dropOthers is true.
    for (const auto& [source, clone] : clones) {
        if (source->m_nNodeID != m_nTargetTileSetNodeID || !dynamic_cast<const CMapTileSet*>(source)) continue;
        m_nTargetTileSetNodeID = clone ? int(clone->m_nNodeID) : -1;
        return;
    }
    if (dropOthers) m_nTargetTileSetNodeID = -1;
}

void CMapTileProxy::CreateHelpers() {
    const CMapWorld* world = GetParentWorld();
    if (!world || world->HasTileObjects()) return;
    m_Wanted.CreateHelpers(1); // the first are those of every proxy
    CMapProxy::CreateHelpers();
}
