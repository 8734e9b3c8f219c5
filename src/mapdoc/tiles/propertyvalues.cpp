/*
 * Keeps what a node says about tile properties at nine places of a tile, and serves it by
 * component index or by names such as "ground#edge2". The store is one array of names beside nine
 * arrays of values, joined by index. Lookups try it first and then fall back to the first value
 * that the tile set declares, so a stored value outlives its declaration. Setting by name ends in
 * SetValue, which tells helpers and listeners. Init has to run first: it binds the arrays to the
 * node and supplies the function that finds the tile set anew for each call.
 */
#include "mapdoc/tiles/propertyvalues.h"

#include "mapdoc/helperfactory.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/properties.h"
#include "mapdoc/tiles/tileset.h"
#include "morv0/logging.h"

// The order matters: index 0 is the whole tile, 1 to 4 are the corners and 5 to 8 the edges.
// FindSource calculates with these positions, and callers pass them as the component.
static constexpr struct {
    const char *attribute, *name, *label;
    uint32_t type;
} kComponents[kTileComponents] = {
    {"propertyValues", "tile", "Tile", TILE_WHOLE},
    {"cornerPropertyValues0", "corner0", "Bottom Left Corner", TILE_CORNERS},
    {"cornerPropertyValues1", "corner1", "Bottom Right Corner", TILE_CORNERS},
    {"cornerPropertyValues2", "corner2", "Top Right Corner", TILE_CORNERS},
    {"cornerPropertyValues3", "corner3", "Top Left Corner", TILE_CORNERS},
    {"edgePropertyValues0", "edge0", "Bottom Edge", TILE_EDGES},
    {"edgePropertyValues1", "edge1", "Right Edge", TILE_EDGES},
    {"edgePropertyValues2", "edge2", "Top Edge", TILE_EDGES},
    {"edgePropertyValues3", "edge3", "Left Edge", TILE_EDGES},
};

void CTilePropertyValues::Init(CMapNode& node, const char* prefix, uint32_t targets, FindTileSet findTileSet) {
    m_pNode = &node;
    m_Prefix = prefix;
    m_nTargets = targets;
    m_FindTileSet = findTileSet;
    // The prefix "a" gives arrays such as "a_propertyNames" here, while the names of properties
    // join it with '#'.
    const CUtlString start = m_Prefix.IsEmpty() ? CUtlString() : m_Prefix + "_";
    m_Names.Init(&node, start + "propertyNames");
    for (int i = 0; i < kTileComponents; ++i) m_Values[size_t(i)].Init(&node, start + kComponents[i].attribute);
}

// --- Values ---------------------------------------------------------------------------------------------

int CTilePropertyValues::FindStored(const char* property) const {
    // The index found holds for the nine value arrays as well.
    for (int i = 0; i < m_Names.Count(); ++i)
        if (K_stricmp_fast(m_Names[i].String(), property) == 0) return i;
    return -1;
}

std::optional<std::array<const char*, kTileComponents>> CTilePropertyValues::GetValues(const char* property) const {
    std::array<const char*, kTileComponents> values;
    // What is stored comes first, so a node still answers when its tile set is gone or has dropped
    // the property.
    if (const int stored = FindStored(property); stored >= 0) {
        for (size_t i = 0; i < values.size(); ++i) // the arrays of a file may be too short
            values[i] = stored < m_Values[i].Count() ? m_Values[i][stored].String() : "";
        return values;
    }
    const CMapTileSet* set = GetTileSet();
    const CTileSetProperty* declared = set ? set->FindProperty(property) : nullptr;
    if (!declared) return {};
    // Asking stores nothing: all nine places share the declared first value until SetValue makes
    // an entry.
    values.fill(declared->GetFirstValue());
    return values;
}

// A component outside 0 to 8 gives null too.
const char* CTilePropertyValues::GetValue(const char* property, int component) const {
    const auto values = GetValues(property);
    return values && component >= 0 && component < kTileComponents ? (*values)[size_t(component)] : nullptr;
}

bool CTilePropertyValues::SetValue(const char* property, int component, const char* value) {
    const CMapTileSet* set = GetTileSet();
    // The validity check also has to turn down undeclared properties, because FindProperty is
    // dereferenced right after it.
    if (!set || component < 0 || component >= kTileComponents || !set->IsValidPropertyValue(property, value))
        return false;
    const CTileSetProperty& declared = *set->FindProperty(property);
    int stored = FindStored(property);
    if (stored < 0) {
        stored = m_Names.AddToTail(g_pDataModel->GetSymbol(declared.GetName()));
        const CUtlSymbolLarge first = g_pDataModel->GetSymbol(declared.GetFirstValue());
        for (auto& values : m_Values) {
            // SetCount cuts or pads each array to the index of the new name, so that AddToTail
            // lands exactly there. With two names stored before and an array of only one value,
            // the array grows to two and the new value gets index 2.
            values.SetCount(stored);
            values.AddToTail(first);
        }
    }
    auto& values = m_Values[size_t(component)];
    // An array from a file may end before this index even though the name is stored, so it has to
    // grow before it is read.
    values.EnsureCount(stored + 1);
    const CUtlSymbolLarge symbol = g_pDataModel->GetSymbol(value);
    // An unchanged value is a success, but nobody is told.
    if (values[stored] == symbol) return true;
    values.Set(stored, symbol);

    // The others hear of the value only once it is stored, so reading it back gives the new one.
    // They get the name as the tile set spells it, whatever case the caller used.
    const CUtlString name = MakePropertyName(declared.GetName(), component);
    for (const auto& helper : m_pNode->GetHelpers()) helper->OnKeyValueChanged(name.c_str(), value);
    m_pNode->InvalidateBounds();
    const EventMapNodeAttributeValueChanged_t event{m_pNode, name.c_str(), false};
    if (const CMapDoc* document = m_pNode->GetMapDoc()) document->FireEvent(kMapNodeAttributeValueChanged, &event);
    return true;
}

// Unlike SetValue, this tells neither helpers nor listeners. Without a tile set nothing can be
// judged, so everything stays.
void CTilePropertyValues::ResetInvalidValues() {
    const CMapTileSet* set = GetTileSet();
    if (!set) return;
    for (int stored = 0; stored < m_Names.Count(); ++stored) {
        const CTileSetProperty* declared = set->FindProperty(m_Names[stored].String());
        if (!declared) continue; // it may come back
        for (auto& values : m_Values) {
            if (stored >= values.Count() || set->IsValidPropertyValue(declared->GetName(), values[stored].String()))
                continue;
            // The warning quotes the old value, so it has to come before Set.
            Warning("Resetting value of tile property '%s' from invalid value '%s' to default value '%s'\n",
                    declared->GetName(),
                    values[stored].String(),
                    declared->GetFirstValue());
            values.Set(stored, g_pDataModel->GetSymbol(declared->GetFirstValue()));
        }
    }
}

std::vector<TilePropertyRecord_t> CTilePropertyValues::GetRecords() const {
    std::vector<TilePropertyRecord_t> records;
    const CMapTileSet* set = GetTileSet();
    if (!set) return records;
    for (const CTileSetProperty* property : set->GetProperties(0, m_nTargets, CMapTileSet::Procedural::Any)) {
        TilePropertyRecord_t& record = records.emplace_back();
        record.name = property->GetName();
        // GetValues has an answer here even for what isn't stored, since the tile set has just
        // listed the property.
        std::ranges::copy(*GetValues(property->GetName()), record.values.begin());
        record.componentTypeFlags = uint32_t(property->m_nComponentTypeFlags);
        record.targetTypeFlags = uint32_t(property->m_nTargetTypeFlags);
    }
    return records;
}

// --- Matching -------------------------------------------------------------------------------------------

// Which of a tile's corners or edges gets to a place. The corners are 0 to 3 around the tile, and so are the edges.
static int FindSource(int component, int quarterTurns, bool mirrored) {
    if (component == 0) return 0;
    const bool isCorner = component < 5;
    const int first = isCorner ? 1 : 5;
    // Undoes the turns. Adding 4 keeps the sum from going negative for up to three of them. For
    // corner 0 after one turn, (0 + 4 - 1) % 4 = 3: the tile's corner 3 is there now.
    int source = (component - first + 4 - quarterTurns) % 4;
    // Mirroring came before turning, so it is undone last. Corners swap as 0 with 1 and 2 with 3.
    // Edges 0 and 2 stay, as (4 - 2) % 4 = 2, while 1 and 3 swap.
    if (mirrored) source = isCorner ? source ^ 1 : (4 - source) % 4;
    return first + source;
}

bool CTilePropertyValues::Matches(const TilePropertyRecord_t& place, int quarterTurns, bool mirrored) const {
    // FindSource relies on this range.
    if (quarterTurns < 0 || quarterTurns > 3) return false;
    const auto values = GetValues(place.name.c_str());
    if (!values) return false;
    for (int i = 0; i < kTileComponents; ++i) {
        // A place that asks for no component is content with any tile that knows the property.
        if (!(kComponents[i].type & place.componentTypeFlags)) continue;
        const char* own = (*values)[size_t(FindSource(i, quarterTurns, mirrored))];
        const char* wanted = place.values[size_t(i)].c_str();
        // Only the first character counts, so "*any" is open as well.
        if (*own == '*' || *wanted == '*') continue;
        const bool isAnyOther = *own == '~';
        // With '~' the comparison skips that character and its result is turned around. "~sand"
        // against "sand" gives true == true, which is no fit; plain "sand" against "rock" gives
        // false == false, which is none either.
        if ((K_stricmp_fast(own + isAnyOther, wanted) == 0) == isAnyOther) return false;
    }
    return true;
}

bool CTilePropertyValues::IsEqualTo(const CTilePropertyValues& other) const {
    if (m_nTargets != other.m_nTargets || K_stricmp_fast(m_Prefix, other.m_Prefix) != 0 ||
        m_Names.Count() != other.m_Names.Count())
        return false;
    // The order of the names doesn't matter, but being stored does: a property stored with its
    // default differs from one that isn't stored.
    return std::ranges::all_of(m_Names.Get(), [&](CUtlSymbolLarge name) {
        // FindStored has to come first, as it ensures that GetValues of the other has something to
        // dereference.
        return other.FindStored(name.String()) >= 0 &&
               std::ranges::equal(*GetValues(name.String()),
                                  *other.GetValues(name.String()),
                                  [](const char* a, const char* b) { return K_stricmp_fast(a, b) == 0; });
    });
}

void CTilePropertyValues::CreateHelpers(int valueSet) const {
    const CMapTileSet* set = GetTileSet();
    const CMapDoc* document = m_pNode ? m_pNode->GetMapDoc() : nullptr;
    if (!set || !document || !document->IsFullEditorDocument()) return;
    for (const CTileSetProperty* property : set->GetProperties(0, m_nTargets, CMapTileSet::Procedural::Any)) {
        CFGDClassHelper description;
        description.name = property->m_HelperName->String();
        // No helper name means that the property isn't shown. Otherwise each component it has gets
        // its own helper, eight for one with corners and edges.
        if (description.name.IsEmpty()) continue;
        const Color color = property->m_HelperColor;
        for (int i = 0; i < kTileComponents; ++i) {
            if (!(kComponents[i].type & uint32_t(property->m_nComponentTypeFlags))) continue;
            description.parameters = {
                CUtlString(std::to_string(valueSet)),
                property->GetName(),
                kComponents[i].name,
                CUtlString::CreateFormatted("%f", double(property->m_flHelperOffset)),
                CUtlString::CreateFormatted("%i %i %i %i", color.r, color.g, color.b, color.a),
            };
            m_pNode->AttachHelper(CreateMapHelper(description, *m_pNode, MapHelperLevel::ForEditing));
        }
    }
}

// --- Properties by name ---------------------------------------------------------------------------------

CUtlString CTilePropertyValues::MakePropertyName(const char* property, int component) const {
    const CUtlString start = m_Prefix.IsEmpty() ? CUtlString() : m_Prefix + "#";
    return start + property + "#" + kComponents[component].name;
}

CTilePropertyValues::Part_t CTilePropertyValues::ParsePropertyName(const char* name) const {
    const CMapTileSet* set = GetTileSet();
    if (!set) return {};
    std::string_view text = name;
    // The prefix may be left out. When several sets share a node, a bare name goes to the first
    // one that declares the property.
    if (!m_Prefix.IsEmpty() && StartsWithNoCase(text, m_Prefix + "#")) text.remove_prefix(m_Prefix.size() + 1);
    const size_t end = std::min(text.find('#'), text.size());
    // The first '#' ends the property's name: "ground#Edge2" gives "ground" and component 7. A
    // missing or unknown ending leaves component 0, the whole tile, instead of failing.
    Part_t part{set->FindProperty(std::string(text.substr(0, end)).c_str())};
    if (end < text.size())
        for (int i = 0; i < kTileComponents; ++i)
            if (K_stricmp_fast(kComponents[i].name, text.substr(end + 1)) == 0) part.component = i;
    return part;
}

bool CTilePropertyValues::HasProperty(const char* name) const { return ParsePropertyName(name).property; }

// Lists just the components that a property has, whereas lookups by name also answer for the rest.
void CTilePropertyValues::GetPropertyNames(CUtlVector<CUtlString>& names) const {
    for (const TilePropertyRecord_t& record : GetRecords())
        for (int i = 0; i < kTileComponents; ++i)
            if (kComponents[i].type & record.componentTypeFlags)
                names.push_back(MakePropertyName(record.name.c_str(), i));
}

bool CTilePropertyValues::GetPropertyValue(const char* name, CUtlString& value) const {
    const Part_t part = ParsePropertyName(name);
    // An unknown name leaves the caller's value as it was.
    if (part.property) value = GetValue(part.property->GetName(), part.component);
    return part.property;
}

bool CTilePropertyValues::SetPropertyValue(const char* name, const char* value) {
    const Part_t part = ParsePropertyName(name);
    return part.property && SetValue(part.property->GetName(), part.component, value);
}

bool CTilePropertyValues::GetPropertyType(const char* name, CFGDVariableType& type) const {
    if (!HasProperty(name)) return false;
    // Plain text, since "~sand" and "*" are values too.
    type = {FGD_STRING, {}, {}};
    return true;
}

bool CTilePropertyValues::GetPropertyInfo(const char* name, MapPropertyInfo_t& info) const {
    const auto [property, component] = ParsePropertyName(name);
    if (!property) return false;
    // A property of whole tiles is one entry under its own name. Others form a group with an entry
    // for each component: "Top Edge" in "ground", or in "a/ground" with the prefix "a".
    if (uint32_t(property->m_nComponentTypeFlags) == TILE_WHOLE) {
        if (!m_Prefix.IsEmpty()) info.group = m_Prefix;
        info.displayName = property->GetName();
    } else {
        info.group = m_Prefix.IsEmpty() ? CUtlString(property->GetName()) : m_Prefix + "/" + property->GetName();
        info.displayName = kComponents[component].label;
    }
    info.type = {FGD_STRING, {}, {}};
    info.constraint = MapPropertyInfo_t::CHOICES;
    info.choiceCount = property->m_Values.Count();
    info.defaultText = property->GetFirstValue();
    // The text decides, so a first value that was set explicitly counts as the default too.
    info.isDefault = K_stricmp_fast(GetValue(property->GetName(), component), info.defaultText) == 0;
    return true;
}

bool CTilePropertyValues::GetPropertyChoices(const char* name, CUtlVector<ToolAttrStringChoice_t>& choices) const {
    const CTileSetProperty* property = ParsePropertyName(name).property;
    if (!property) return false;
    // Cleared only once the name is known, so a failed call leaves the caller's list alone. Three
    // values make 3 + 3 + 1 = 7 choices.
    choices.clear();
    for (const CUtlSymbolLarge value : property->m_Values) choices.push_back({value.String(), value.String(), "", 0});
    for (const CUtlSymbolLarge value : property->m_Values)
        choices.push_back({CUtlString("~") + value.String(), CUtlString("Not ") + value.String(), "", 0});
    choices.push_back({"*", "* - Match Any", "", 0});
    return true;
}
