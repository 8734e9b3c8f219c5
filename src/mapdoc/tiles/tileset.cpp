/*
 * Implements tile sets: the properties and materials they define, and the choice of a tile for a
 * place. FindMatchingTiles asks each tile at each quarter turn, and ChooseTileMatch steps or draws
 * among the results through PickTileIndex. Tiles get their variation number on joining the set or
 * when the set joins a world, using the same search. After a copy without state, TellChange
 * informs first the tiles and then the document's listeners.
 */
#include "mapdoc/tiles/tileset.h"

#include "mapdoc/mapdoc.h"
#include "mapdoc/resources.h"
#include "morv0/random.h"

CLASS(CTileSetProperty, CDmElement)
CLASS(CPerLayerGrassData, CDmElement)
CLASS(CGrassMaterialSlot, CDmElement)
CLASS(CTileSetGrassParameters, CDmElement)
CLASS(CTileSetMaterialSet, CDmElement)
CLASS(CMapTileSet, CMapGroup, .label = "Tile Set")

const ToolAttrHooks CMapTileSet::s_RampRuleHooks{.choices = [](const void*, CUtlVector<ToolAttrIntChoice_t>& choices) {
    choices.push_back({0, "Per-Tile", {}});
    choices.push_back({1, "Per-Edge", {}});
}};

// --- Properties and materials ---------------------------------------------------------------------------

int CTileSetProperty::FindValueIndex(const char* value) const {
    for (int i = 0; i < m_Values.Count(); ++i)
        if (K_stricmp_fast(m_Values[i].String(), value) == 0) return i;
    return -1;
}

// The position in this table is the slot number. GetMaterial and ProcessResources both go through
// it, so the four fields needn't be spelled out in either.
static constexpr CDmMemberVar<CUtlSymbolLarge> CTileSetGrassParameters::*kGrassMaterials[] = {
    &CTileSetGrassParameters::m_MaterialName0,
    &CTileSetGrassParameters::m_MaterialName1,
    &CTileSetGrassParameters::m_MaterialName2,
    &CTileSetGrassParameters::m_MaterialName3,
};

CMaterialHandle CTileSetGrassParameters::GetMaterial(int slot) const {
    // Must agree with the four rows of the table, which is read without any further check.
    if (slot < 0 || slot > 3) return {};
    return LoadMaterial((this->*kGrassMaterials[slot]).Get().String());
}

// Gives null for a slot or layer outside 0 to 3, for a slot that was never filled, and for a layer
// that the slot doesn't have.
const CPerLayerGrassData* CTileSetGrassParameters::GetLayerData(int slot, int layer) const {
    if (slot < 0 || slot > 3 || layer < 0 || layer > 3) return nullptr;
    const CGrassMaterialSlot* const slots[] = {m_Slot0, m_Slot1, m_Slot2, m_Slot3};
    const CGrassMaterialSlot* found = slots[slot];
    if (!found) return nullptr;
    const CPerLayerGrassData* const layers[] = {
        found->m_LayerData0, found->m_LayerData1, found->m_LayerData2, found->m_LayerData3};
    return layers[layer];
}

CMaterialHandle CTileSetMaterialSet::GetMaterial(int index) const {
    if (index < 0 || index >= m_MaterialNames.Count()) return {};
    return LoadMaterial(m_MaterialNames[index].String());
}

int CTileSetMaterialSet::FindMaterial(const char* name) const {
    // An empty name ends the loop at once and so is never found, even if the list has an empty
    // entry.
    for (int i = 0; *name && i < m_MaterialNames.Count(); ++i)
        if (IsSameMaterial(m_MaterialNames[i].String(), name)) return i;
    return -1;
}

CTileSetProperty* CMapTileSet::FindProperty(const char* name) const {
    for (int i = 0; i < m_Properties.Count(); ++i)
        if (CTileSetProperty* property = m_Properties.GetElement(i);
            property && K_stricmp_fast(property->GetName(), name) == 0)
            return property;
    return nullptr;
}

CUtlVector<CTileSetProperty*> CMapTileSet::GetProperties(uint32_t components, uint32_t targets,
                                                         Procedural procedural) const {
    CUtlVector<CTileSetProperty*> found;
    for (int i = 0; i < m_Properties.Count(); ++i) {
        CTileSetProperty* property = m_Properties.GetElement(i);
        // Each bit of a mask must be present, so a mask of 0 accepts all. Asking for TILE_WHOLE
        // and TILE_EDGES (5) turns down a property with only TILE_WHOLE, as 1 & 5 is 1.
        if (property && (uint32_t(property->m_nComponentTypeFlags) & components) == components &&
            (uint32_t(property->m_nTargetTypeFlags) & targets) == targets &&
            (procedural == Procedural::Any || property->m_bProcedural == (procedural == Procedural::Yes)))
            found.push_back(property);
    }
    return found;
}

bool CMapTileSet::IsValidPropertyValue(const char* name, const char* value) const {
    const CTileSetProperty* property = FindProperty(name);
    // "*" is valid for each property the set knows, even one without values, and for no other.
    if (!property || *value == '*') return property;
    // "~sand" is looked up as "sand", since excluding a value makes sense only if the property has
    // it.
    return property->FindValueIndex(*value == '~' ? value + 1 : value) >= 0;
}

// The caller passes how to store the result, as names lie partly in an array and partly in single
// fields. It is called only when ProcessResourceText reports true; empty names are skipped.
static void ProcessMaterialName(IMapResourceReplacementTable& table, const char* name, const auto& store) {
    CUtlString text = name;
    if (!text.IsEmpty() && ProcessResourceText(table, MAPRESOURCE_USED, text)) store(g_pDataModel->GetSymbol(text));
}

void CMapTileSet::ProcessResources(IMapResourceReplacementTable& table) {
    CMapGroup::ProcessResources(table);
    for (int i = 0; i < m_MaterialSets.Count(); ++i) {
        CTileSetMaterialSet* set = m_MaterialSets.GetElement(i);
        if (!set) continue;
        for (int k = 0; k < set->m_MaterialNames.Count(); ++k)
            ProcessMaterialName(table, set->m_MaterialNames[k].String(), [&](CUtlSymbolLarge name) {
                set->m_MaterialNames.Set(k, name);
            });
        // Grass is optional. Its four names are handled like those of the list.
        if (CTileSetGrassParameters* grass = set->m_GrassParams)
            for (const auto material : kGrassMaterials)
                ProcessMaterialName(
                    table, (grass->*material).Get().String(), [&](CUtlSymbolLarge name) { grass->*material = name; });
    }
}

// --- Tiles ----------------------------------------------------------------------------------------------

template <class Call> static void ForEachTile(const CMapTileSet& set, const Call& call) {
    set.ForEachChildNode([&](CMapNode& child) {
        // Children that aren't tiles are passed over. The call gets both views of the same object,
        // because ITileOfSet offers no way back to the node.
        if (auto* tile = dynamic_cast<ITileOfSet*>(&child)) call(child, *tile);
    });
}

CUtlVector<CMapNode*> CMapTileSet::GetTiles(std::span<const TilePropertyPair_t> filter) const {
    CUtlVector<CMapNode*> tiles;
    ForEachTile(*this, [&](CMapNode& node, const ITileOfSet& tile) {
        if (tile.MatchesFilter(filter)) tiles.push_back(&node);
    });
    return tiles;
}

// Lists each way in which a tile fits the place, the unmirrored ones first. A tile that fits at
// turns 0 and 2 appears twice, and ChooseTileMatch then counts its weight for each entry.
std::vector<TileMatch_t> CMapTileSet::FindMatchingTiles(std::span<const TilePropertyRecord_t> place,
                                                        bool allowMirror) const {
    std::vector<TileMatch_t> matches;
    for (const bool mirrored : {false, true}) {
        if (mirrored && !allowMirror) continue;
        ForEachTile(*this, [&](CMapNode& node, const ITileOfSet& tile) {
            const size_t first = matches.size();
            for (int rotation = 0; rotation < 4; ++rotation)
                if (tile.Matches(place, rotation, mirrored)) matches.push_back({&node, rotation, mirrored});
            // A tile that fits at all four turns is folded into a single entry. Left as four, it
            // would be drawn four times as often as its probability says.
            if (matches.size() < first + 4) return;
            matches.resize(first);
            matches.push_back({&node, TileMatch_t::ANY_ROTATION, mirrored});
        });
    }
    return matches;
}

// Tiles for the same place are numbered, so that a map keeps its choice when others are added.
void CMapTileSet::AssignTileVariationId(ITileOfSet& tile) const {
    // A number once given is kept, as maps may refer to it.
    if (tile.GetVariationId() != ITileOfSet::NO_VARIATION) return;
    // Makes the first tile for a place number 0.
    int highest = -1;
    // The tile can find itself here, but its number is still NO_VARIATION and is ignored. Others
    // with 0 and 2 lead to 3; gaps aren't filled. After 254 comes NO_VARIATION itself, so the tile
    // stays without a number.
    for (const TileMatch_t& match : FindMatchingTiles(tile.GetPropertyRecords()))
        if (const int id = dynamic_cast<ITileOfSet*>(match.tile)->GetVariationId(); id < ITileOfSet::NO_VARIATION)
            highest = std::max(highest, id);
    tile.SetVariationId(highest + 1);
}

void CMapTileSet::OnChildAdded(CMapNode* child) {
    CMapGroup::OnChildAdded(child);
    if (auto* tile = dynamic_cast<ITileOfSet*>(child)) AssignTileVariationId(*tile);
}

void CMapTileSet::OnAddedToWorld(CMapWorld* world) {
    CMapGroup::OnAddedToWorld(world);
    // Catches tiles that have no number yet. They are handled one after the other, so each sees
    // the numbers given just before.
    ForEachTile(*this, [&](CMapNode&, ITileOfSet& tile) { AssignTileVariationId(tile); });
}

void CMapTileSet::CopyFrom(const CMapNode& source, uint32_t flags) {
    CMapGroup::CopyFrom(source, flags);
    // A copy that includes the state doesn't announce itself here.
    if (!(flags & MAPCOPY_STATE)) TellChange();
}

void CMapTileSet::TellChange() {
    const CMapDoc* document = GetMapDoc();
    if (!document) return;
    // The tiles come first, so they have already reacted when listeners get the event.
    ForEachTile(*this, [](CMapNode&, ITileOfSet& tile) { tile.OnTileSetChanged(); });
    document->FireEvent(kTileSetModified, this);
}

// Gives an index from 0 to count - 1, or -1 for an empty list or when the draw exceeds chance. If
// weights are given, there must be one for each index.
int PickTileIndex(int count, int current, TilePick how, std::span<const float> weights, float chance,
                  CUniformRandomStreamImpl* random) {
    if (count <= 0) return -1;
    // Draws come from the caller's stream if there is one, otherwise from the shared generator.
    const auto pickFloat = [random](float max) { return random ? random->RandomFloat(0, max) : RandomFloat(0, max); };
    const auto pickInt = [random](int min, int max) {
        return random ? random->RandomInt(min, max) : RandomInt(min, max);
    };
    const bool isListed = current >= 0 && current < count;
    switch (how) {
    case TilePick::Next: return isListed ? (current + 1) % count : 0;
    // Adding count - 1 avoids a negative remainder: with 3 tiles, 0 goes to (2 + 0) % 3 = 2.
    case TilePick::Previous: return isListed ? (count - 1 + current) % count : 0;
    case TilePick::KeepOrRandom:
        if (isListed) return current;
        // With nothing to keep, it goes on to the random draw below.
        break;
    case TilePick::Random: break;
    }
    // Comes before the case of a single tile, so that one can be left out by chance as well.
    if (pickFloat(1) > chance) return -1;
    // The only tile is chosen even if it is the current one; the code below relies on there being
    // another.
    if (count == 1) return 0;
    if (weights.empty()) {
        if (!isListed) return pickInt(0, count - 1);
        // Draws among the others evenly without a second try. With 4 tiles and 2 as the current
        // one, 1 and 3 stand as drawn and 2 is replaced by 0, so each has one chance in three.
        const int other = pickInt(1, count - 1);
        return other == current ? 0 : other;
    }
    float total = 0;
    for (int i = 0; i < count; ++i)
        if (i != current) total += weights[size_t(i)];
    // Walks through the weights until the draw is used up. Weights 0, 1, 0, 3 add up to 4; a draw
    // of 2.5 leaves 1.5 after index 1 and falls below zero at index 3.
    float left = pickFloat(total);
    int last = -1;
    for (int i = 0; i < count; ++i) {
        if (i == current) continue;
        last = i;
        left -= weights[size_t(i)];
        if (left <= 0) break;
    }
    return last; // also where rounding left a bit over
}

TileMatch_t CMapTileSet::ChooseTileMatch(std::span<const TileMatch_t> matches, const TileMatch_t& current, TilePick how,
                                         CUniformRandomStreamImpl* random) {
    std::vector<float> weights;
    // The weights must stay in the order of the matches. Each match needs a tile that is an
    // ITileOfSet, as those from FindMatchingTiles are.
    for (const TileMatch_t& match : matches) weights.push_back(dynamic_cast<ITileOfSet*>(match.tile)->GetProbability());
    const auto found = std::ranges::find(matches, current);
    // A current match that no longer fits the place counts as none.
    const int shown = found == matches.end() ? -1 : int(found - matches.begin());
    // A chance of 1 means that something is picked whenever there are matches.
    const int index = PickTileIndex(int(matches.size()), shown, how, weights, 1, random);
    return index < 0 ? TileMatch_t() : matches[size_t(index)];
}

// --- Documents ------------------------------------------------------------------------------------------

CUtlVector<CMapTileSet*> GetTileSets(const CMapDoc& document) {
    const CMapWorld* world = document.GetWorld();
    // A document without a world has no sets, so callers can loop over the result without a check.
    return world ? world->GetAllChildrenOfType<CMapTileSet>(MAPWALK_SKIP_WORLDS) : CUtlVector<CMapTileSet*>();
}

CMapTileSet* FindTileSetByName(const CMapDoc& document, const char* name) {
    // Ignores letter case and returns the first match, so a later set of the same name can't be
    // reached this way.
    for (CMapTileSet* set : GetTileSets(document))
        if (K_stricmp_fast(set->GetName(), name) == 0) return set;
    return nullptr;
}
