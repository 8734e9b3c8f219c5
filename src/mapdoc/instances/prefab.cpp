/*
 * Shows the content of another map file inside this map and keeps it in step with the prefab's
 * fields. m_Map holds the root that is shown; a changed path or nesting flag goes through
 * ReloadTarget, and a root that arrives passes OnMapChanging, which sets the target, and then
 * OnMapChanged, which applies the variables and places the nodes. Overrides live in two parallel
 * arrays that are matched by index, and a change of either leads to ApplyVariables once their
 * counts agree. While a map has its own values in place, m_bSavesTarget is set, and prefabs inside
 * of it queue their reloads until ReloadWaiting. As the shown nodes belong to another file, the
 * target is taken out while this one is saved.
 */
#include "mapdoc/instances/prefab.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "mapdoc/buildrecords.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/instances/copylimit.h"
#include "mapdoc/instances/putnodes.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/properties.h"
#include "mapdoc/resources.h"
#include "morv0/logging.h"

CLASS(CMapPrefab, CMapInstance, .label = "Prefab")

std::string GetContentPathOfMap(TextView path) {
    CBufferString relative;
    std::string text(path);
    // A path that can't be expressed below CONTENT goes on to the next steps as it was written.
    if (g_pFullFileSystem && g_pFullFileSystem->FullPathToRelativePath(text.c_str(), "CONTENT", &relative))
        text = relative.Get();
    FixupPathName(text, '/');
    text = TrimText(text);
    // Leading slashes go, so "/maps/room.kmap" gives "maps/room.kmap". For an empty text, or one
    // of slashes alone, the search gives npos, and min turns that into the size, because substr
    // throws for a start beyond the end.
    return text.substr(std::min(text.find_first_not_of('/'), text.size()));
}

void CMapPrefab::OnConstruction() {
    CMapInstance::OnConstruction();
    if (!g_pDataModel->IsUnserializing()) m_DisplayColor = PickRandomGroupColor(); // the same file is read the same way
}

void CMapPrefab::OnDestruction() {
    // m_Map was made with references to this prefab, so it ends before the base class takes down
    // its part.
    m_Map.OnDestruction();
    CMapInstance::OnDestruction();
}

// --- The map that it shows ------------------------------------------------------------------------------

void CMapPrefab::SetTargetMapPath(const CUtlString& path) {
    const std::string newPath = GetContentPathOfMap(path);
    // Compared after the path was put in order, and without regard to case: another way of writing
    // the same file neither marks the map as modified nor loads it again.
    if (!K_stricmp_fast(newPath, m_TargetMapPath)) return;
    MarkModified();
    // Must be asked before the path is overwritten. Only a prefab that had no map takes the name
    // fixup flag from the one that comes; a change from one map to another keeps what was set
    // here.
    m_bTakesDefaults = m_TargetMapPath.IsEmpty();
    m_TargetMapPath = newPath;
    ReloadTarget();
}

std::optional<Color> CMapPrefab::GetGroupColor() const {
    return GetEditorOptions().m_Prefabs.m_bWireframeColor ? std::optional(m_DisplayColor) : std::nullopt;
}

void CMapPrefab::SetLoadIfNested(const bool& load) {
    if (m_bLoadIfNested == load) return;
    MarkModified();
    m_bLoadIfNested = load;
    // GetWantedMap ignores the flag outside of other prefabs, so nothing else would be shown
    // there.
    if (IsNested()) ReloadTarget();
}

void CMapPrefab::SetLoadAtRuntime(const bool& load) {
    if (m_bLoadAtRuntime == load) return;
    MarkModified();
    m_bLoadAtRuntime = load;
    // The flag changes what the build makes of the prefab, not which map is shown, so listeners
    // are told but nothing is reloaded.
    if (const CMapDoc* document = GetMapDoc()) document->FireEvent(kMapTopologyChanged, this);
}

bool CMapPrefab::IsInSavedMap() const {
    const auto around = [](const CMapNode& node) {
        const CMapWorld* world = node.GetParentWorld();
        return world && world->GetHolder() ? ElementCast<CMapPrefab>(world->GetHolder()->GetHolderNode()) : nullptr;
    };
    // Climbs from the world around a node to the prefab that holds it, until a world has no holder
    // or is held by something else. The prefab itself isn't asked. True as soon as one on the way
    // is being saved or is in the middle of ApplyVariables.
    for (const CMapPrefab* prefab = around(*this); prefab; prefab = around(*prefab))
        if (prefab->m_bSavesTarget) return true;
    return false;
}

// Those that wait until the map around them has been saved.
static std::vector<DmElementHandle_t>& GetWaiting() {
    static auto& waiting = *new std::vector<DmElementHandle_t>; // prefabs may outlive every static object
    return waiting;
}

// To be called after the path or the flag has changed. Inside a map that has its own values for
// the moment, it only notes the handle, and ReloadWaiting calls it again later. The same handle
// may be noted more than once.
void CMapPrefab::ReloadTarget() {
    // A variable may have chosen this for the file alone, and chooses again what is shown.
    if (IsInSavedMap()) return GetWaiting().push_back(GetHandle());
    m_Map.Reload();
    const CMapDoc* document = GetMapDoc();
    if (!document) return;
    document->FireEvent(kMapNodeDescriptionChanged, this);
    document->FireEvent(kMapTopologyChanged, this);
}

bool CMapPrefab::IsNested() const {
    const CMapWorld* world = GetParentWorld();
    // A world held directly by the document is the top level. Without a world or a document the
    // prefab counts as not nested, and then its map is wanted whatever m_bLoadIfNested says.
    return world && GetMapDoc() && world->GetHolder() != GetMapDoc();
}

bool CMapPrefab::LoadsIfNested() const {
    // Also false where the error map stands in for a map that is already shown around this prefab,
    // since loading it would repeat it without end.
    return m_bLoadIfNested && !(m_Map.IsErrorMap() && g_pMapFileManager->IsShownIn(m_TargetMapPath.Get(), *this));
}

std::string CMapPrefab::GetWantedMap() const {
    // Empty when nothing is to be shown: either there is no path, or the prefab is nested and
    // isn't to load there.
    return m_bLoadIfNested || !IsNested() ? std::string(m_TargetMapPath) : "";
}

void CMapPrefab::OnMapChanging(CMapRootElement* root) {
    // The exchange is skipped for a null root, so the wish for the map's default waits until a
    // root comes, and is then used up.
    if (root && std::exchange(m_bTakesDefaults, false)) m_bFixupEntityNames = root->m_World->m_bFixupEntityNames;
    // The mark belongs to the root that is leaving. If it stayed, prefabs in the new one would
    // queue their reloads instead of loading.
    m_bSavesTarget = false;
    SetTarget(root ? root->m_World.Get() : nullptr);
    if (root) HideEndlessContent(); // before prefabs in it ask where they are seen
}

void CMapPrefab::OnMapChanged(CMapRootElement*) {
    // Variables can decide what the nodes inside look like, so they are applied before the content
    // is placed.
    ApplyVariables();
    PlaceContent();
}

// A document that is opened looks at all of them together. Later, only what repeats the prefab itself concerns others.
void CMapPrefab::HideEndlessContent() const {
    const CMapDoc* document = GetMapDoc();
    if (!document || document->IsLoading() || !document->GetWorld()) return;
    const CNoMapEdits noEdits;
    // When the prefab can be reached by several paths, its new content turns up in several places
    // and the document's whole world is searched. With a single path, its own target is enough.
    // That target must be set already, as it is in OnMapChanging.
    HideEndlessCopies(GetInstancePaths().size() > 1 ? *document->GetWorld() : *GetTargetWorld());
}

void CMapPrefab::OnAddedToMapDoc(CMapDoc* document) {
    CMapInstance::OnAddedToMapDoc(document);
    m_Map.OnAddedToMapDoc();
}

void CMapPrefab::RefreshAfterLoadOrUndo() {
    CMapInstance::RefreshAfterLoadOrUndo();
    m_Map.RefreshAfterLoadOrUndo();
}

void CMapPrefab::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapInstance::OnRemovedFromMapDoc(document);
    m_Map.OnRemovedFromMapDoc();
}

bool CMapPrefab::AddChild(CMapNode* child) {
    if (m_Map.IsErrorMap()) return false; // all who miss a map would show it
    // An open prefab, or a null child, needs nothing beyond the base class. The rest is for
    // putting a node into a closed one.
    if (IsOpen() || !child) return CMapInstance::AddChild(child);
    // Taking the newest map may replace nodes, among them the child, so it is held by its handle
    // and looked up again. The lookup can give null, which the lines below allow for.
    const DmElementHandle_t handle = child->GetHandle();
    m_Map.TakeNewestForEdit(); // else it would join an old map
    child = g_pDataModel->GetElement<CMapNode>(handle);
    // Asked before the move, because the child has another parent afterwards. One that had no
    // parent isn't recorded, as it was taken from nowhere.
    const CMapNode* parent = child ? child->GetParent() : nullptr;
    if (!CMapInstance::AddChild(child)) return false;
    if (parent) RecordPutNode(*this, *parent, *child);
    m_Map.TakeNewest();
    return true;
}

// The file says which map it is by its path alone.
void CMapPrefab::PreSaveToFile() {
    CMapInstance::PreSaveToFile();
    // Without this the file would refer to nodes of the other map. m_Map keeps its root meanwhile.
    SetTarget(nullptr);
}
void CMapPrefab::PostSaveToFile() {
    // Put back from the root that m_Map has kept, so nothing is loaded again. It happens before
    // the base class goes on, in reverse of the order in PreSaveToFile.
    SetTarget(GetTargetRoot() ? GetTargetRoot()->m_World.Get() : nullptr);
    CMapInstance::PostSaveToFile();
}
void CMapPrefab::PostLoadFromFile() {
    CMapInstance::PostLoadFromFile();
    // A target that came with the file is dropped; OnMapChanging sets the right one when the map
    // is there.
    SetTarget(nullptr);
}

void CMapPrefab::OnMapSaving(bool begins) {
    // The mark is cleared before ApplyVariables runs, so that it finds no save going on and, at
    // its end, loads the prefabs that have waited.
    m_bSavesTarget = begins;
    if (!begins) ApplyVariables(); // the map was saved with its own values
}

void CMapPrefab::ReloadWaiting() {
    // The list is emptied before the walk, because ReloadTarget puts a prefab back into it when a
    // map around it is still being saved. Handles are kept instead of pointers, so one that was
    // deleted while it waited gives null.
    for (const DmElementHandle_t handle : std::exchange(GetWaiting(), {})) {
        auto* prefab = g_pDataModel->GetElement<CMapPrefab>(handle);
        // A variable may have changed the path for the file and then changed it back for display.
        // The right map is there already in that case, and nothing is loaded.
        if (prefab && !prefab->m_Map.IsWanted()) prefab->ReloadTarget();
    }
}

// Of entities, only a closed prefab shows other names than the map has.
void CMapPrefab::OnOpening() {
    // This may exchange the root, and ApplyVariables writes into whichever root is there, so the
    // order matters. The same holds in OnClosed.
    m_Map.TakeNewestForEdit();
    ApplyVariables();
}

void CMapPrefab::OnClosed() {
    m_Map.TakeNewest();
    ApplyVariables();
}

void CMapPrefab::CopyFrom(const CMapNode& source, uint32_t flags) {
    // The base class doesn't load another map for this prefab, so the old values are kept to see
    // afterwards whether one is wanted.
    const CUtlString oldPath = m_TargetMapPath;
    const bool wasLoaded = m_bLoadIfNested;
    CMapInstance::CopyFrom(source, flags);
    // The target may have been copied from the source. Unless state is copied too, this prefab
    // goes on with the root of its own m_Map.
    if (!(flags & MAPCOPY_STATE)) SetTarget(GetTargetRoot() ? GetTargetRoot()->m_World.Get() : nullptr);
    const bool isOther = oldPath != m_TargetMapPath || (wasLoaded != m_bLoadIfNested && IsNested());
    if (isOther && GetHandle()) ReloadTarget();
}

void CMapPrefab::PostCloneFixup(CMapNode& clone, const CloneMap& clones) const {
    CMapInstance::PostCloneFixup(clone, clones);
    static_cast<CMapPrefab&>(clone).m_DisplayColor = PickRandomGroupColor();
}

void CMapPrefab::ProcessResources(IMapResourceReplacementTable& table) {
    CMapInstance::ProcessResources(table);
    // The same condition as in GetWantedMap. A nested prefab that isn't loaded still names its
    // map, but as a resource that isn't needed.
    const bool isNeeded = m_bLoadIfNested || !IsNested();
    CUtlString path = m_TargetMapPath;
    if (ProcessResourceText(table, isNeeded ? MAPRESOURCE_NEEDED_FIRST : MAPRESOURCE_NOT_NEEDED, path))
        SetTargetMapPath(path);
    for (int i = 0; i < m_VariableOverrideValues.Count(); ++i) {
        CUtlString value = m_VariableOverrideValues[i].String();
        // Each value that is set here is notified, so the variables are applied again after every
        // replacement.
        if (ProcessTextOfAnyKind(table, MAPRESOURCE_USED, value))
            m_VariableOverrideValues.Set(i, g_pDataModel->GetSymbol(value));
    }
}

CUtlString CMapPrefab::GetDisplayName() const {
    return CUtlString::CreateFormatted("Prefab (%s)", m_TargetMapPath.c_str());
}

bool CMapPrefab::IsEquivalentTo(const CMapNode& other) const {
    const auto* prefab = ElementCast<CMapPrefab>(const_cast<CMapNode*>(&other));
    // Case is ignored, as in SetTargetMapPath. Two prefabs without a path are equivalent as well.
    return prefab && K_stricmp_fast(prefab->m_TargetMapPath, m_TargetMapPath) == 0;
}

CUtlString CMapPrefab::GetScopeName() const {
    // "maps/room.kmap" gives "Prefab: room.kmap"; without a file name, the node's number tells
    // prefabs apart.
    const std::string file = K_UnqualifiedFileName(m_TargetMapPath);
    return file.empty() ? CUtlString::CreateFormatted("Prefab: %i", int(m_nNodeID)) : "Prefab: " + file;
}

CUtlString CMapPrefab::GetEntityNamePrefix() const {
    // The target name "hall" gives "hall_".
    if (GetUseTargetNameAsPrefix()) return m_TargetName + "_";
    CUtlString prefix;
    // Uses the whole path of numbers and not just the last one: 12 and 7 give "12_7_".
    for (const int id : GetNodeIDPath()) prefix += std::to_string(id) + "_";
    return prefix;
}

// --- Variables of that map ------------------------------------------------------------------------------

static int FindOverride(std::span<const CUtlSymbolLarge> names, const char* name) {
    // The first match counts, without regard to case.
    for (size_t i = 0; i < names.size(); ++i)
        if (!K_stricmp_fast(names[i].String(), name)) return int(i);
    return -1;
}

const char* CMapPrefab::GetVariableOverride(const char* name) const {
    const int index = FindOverride(m_VariableOverrideNames, name);
    // There may be a name without its value while the arrays change one after the other. Null
    // means that there is no override; an empty text is an override like others.
    return index >= 0 && index < m_VariableOverrideValues.Count() ? m_VariableOverrideValues[index].String() : nullptr;
}

void CMapPrefab::SetVariableOverride(const char* name, const char* value) {
    const int index = FindOverride(m_VariableOverrideNames, name);
    // Copied before the value is replaced, for the renaming at the end. A missing override counts
    // as an empty text.
    const CUtlString old = GetVariableOverride(name) ? GetVariableOverride(name) : "";
    // Fills up missing values, so that a new pair lands at the same index: with three names and
    // two values there are three of both, and the new ones go to index 3.
    m_VariableOverrideValues.EnsureCount(m_VariableOverrideNames.Count());
    if (index >= 0) {
        m_VariableOverrideValues.Set(index, g_pDataModel->GetSymbol(value));
    } else {
        // After this line there is one more name than there are values, so OnAttributeChanged lets
        // the first notification pass. The second one, from the value, applies the pair.
        m_VariableOverrideNames.AddToTail(g_pDataModel->GetSymbol(name));
        m_VariableOverrideValues.AddToTail(g_pDataModel->GetSymbol(value));
    }
    const std::optional<Variable_t> variable = FindVariable(name);
    if (variable && variable->type.type == FGD_TARGET_SOURCE) // of an entity that the map around finds by it
        if (CMapWorld* world = GetParentWorld()) world->FollowRenaming({old.c_str(), value});
}

void CMapPrefab::RemoveVariableOverride(const char* name) {
    const int index = FindOverride(m_VariableOverrideNames, name);
    if (index < 0) return;
    m_VariableOverrideNames.Remove(index);
    m_VariableOverrideValues.Remove(index);
}

// Whoever has changed them: the user, or undo.
void CMapPrefab::OnAttributeChanged(CDmAttribute* attribute) {
    CMapInstance::OnAttributeChanged(attribute);
    const bool isOverride =
        attribute == m_VariableOverrideNames.GetAttribute() || attribute == m_VariableOverrideValues.GetAttribute();
    // The arrays change one by one.
    if (isOverride && m_VariableOverrideNames.Count() == m_VariableOverrideValues.Count()) ApplyVariables();
}

// Values for variables that the map no longer has are kept: it may be the error map that is shown.
void CMapPrefab::ApplyVariables() {
    if (!GetTargetRoot()) return;
    const CDisableUndo disableUndo;                             // the nodes belong to another file
    const CNoMapEdits noEdits;                                  // which isn't changed by it
    // The old state is remembered, because an override may change in the middle of a save. The
    // mark then stays, and the queue is left for the end of that save.
    const bool wasSaving = std::exchange(m_bSavesTarget, true); // the map's own values are there for a moment
    // The complete set is handed over and not the single change, so a variable whose override was
    // removed follows the map again.
    GetTargetRoot()->m_Variables->ShowOverrides(
        *GetTargetRoot()->m_World, m_VariableOverrideNames, m_VariableOverrideValues);
    m_bSavesTarget = wasSaving;
    // New values may have changed the paths of prefabs inside, which could only queue themselves
    // until now.
    if (!wasSaving) ReloadWaiting();
}

// What editors see of a variable: those of a choice group are set by it.
std::optional<CMapPrefab::Variable_t> CMapPrefab::FindVariable(const char* name) const {
    // The result points into the map that is shown, so it must not be kept across a reload.
    const CMapVariableSet* set = GetTargetRoot() ? GetTargetRoot()->m_Variables.Get() : nullptr;
    if (!set) return {};
    // Groups are asked first, so a group hides a single variable of the same name.
    if (const CMapVariableChoiceGroup* group = set->FindChoiceGroup(name))
        return Variable_t{{FGD_CHOICES, {}, {}}, group->m_ActiveValue.Get().String(), group};
    const int index = set->FindVariable(name);
    if (index < 0) return {};
    return Variable_t{set->GetVariableType(index), set->m_Values[index].String(), nullptr};
}

bool CMapPrefab::HasProperty(const char* name) { return CMapInstance::HasProperty(name) || FindVariable(name); }

void CMapPrefab::GetPropertyNames(CUtlVector<CUtlString>& names) {
    CMapInstance::GetPropertyNames(names);
    const CMapVariableSet* set = GetTargetRoot() ? GetTargetRoot()->m_Variables.Get() : nullptr;
    if (!set) return;
    // A variable that belongs to a choice group isn't listed, as the group stands for it.
    // FindVariable still answers to its name.
    for (const CUtlSymbolLarge name : set->m_Names)
        if (!set->FindChoiceGroupOfVariable(name.String())) names.push_back(name.String());
    for (int i = 0; i < set->m_ChoiceGroups.Count(); ++i)
        if (const CMapVariableChoiceGroup* group = set->m_ChoiceGroups.GetElement(i)) names.push_back(group->GetName());
}

bool CMapPrefab::GetPropertyValue(const char* name, CUtlString& value) {
    // The prefab's own properties go before variables of the same name, here and in the methods
    // below.
    if (CMapInstance::GetPropertyValue(name, value)) return true;
    const std::optional<Variable_t> variable = FindVariable(name);
    if (!variable) return false;
    // An empty override still counts; only its absence lets the map's value through.
    const char* own = GetVariableOverride(name);
    value = own ? own : variable->value;
    return true;
}

bool CMapPrefab::StoreProperty(const char* name, const char* value) {
    if (CMapInstance::StoreProperty(name, value)) return true;
    // Its map may not be loaded now.
    if (!FindVariable(name) && !GetVariableOverride(name) && !GetBoundVariable(name)) return false;
    // The notification of the arrays applies the value to the shown nodes, so no further call is
    // needed here.
    SetVariableOverride(name, value);
    return true;
}

bool CMapPrefab::ResetPropertyToDefault(const char* name) {
    const std::optional<Variable_t> variable = FindVariable(name);
    // The base class gets its own properties and also names that nobody knows.
    if (CMapInstance::HasProperty(name) || !variable) return CMapInstance::ResetPropertyToDefault(name);
    // Removing the override would leave the binding as it is, so the map's value is set like any
    // other.
    if (GetBoundVariable(name)) return SetPropertyValue(name, variable->value);
    RemoveVariableOverride(name);
    return true;
}

bool CMapPrefab::GetPropertyType(const char* name, CFGDVariableType& type) {
    if (CMapInstance::GetPropertyType(name, type)) return true;
    const std::optional<Variable_t> variable = FindVariable(name);
    if (variable) type = variable->type;
    return variable.has_value();
}

bool CMapPrefab::GetPropertyInfo(const char* name, MapPropertyInfo_t& info) {
    if (CMapInstance::GetPropertyInfo(name, info)) return true;
    const std::optional<Variable_t> variable = FindVariable(name);
    if (!variable) return false;
    info.type = variable->type;
    info.displayName = name;
    info.defaultText = variable->value;
    // An override that equals the map's value still counts as set.
    info.isDefault = !GetVariableOverride(name);
    DescribeBinding(name, info);
    CUtlVector<ToolAttrStringChoice_t> choices;
    // Asked for this type only, as the search for choices may walk through the nodes of the map.
    // Without choices the constraint stays as it was.
    if (variable->type.type == FGD_CHOICES && GetPropertyChoices(name, choices)) info.choiceCount = choices.Count();
    if (info.choiceCount > 0) info.constraint = MapPropertyInfo_t::CHOICES;
    return true;
}

bool CMapPrefab::GetPropertyChoices(const char* name, CUtlVector<ToolAttrStringChoice_t>& choices) {
    const std::optional<Variable_t> variable = FindVariable(name);
    // Past this line the variable is known, so a target root exists and can be used below without
    // a check.
    if (!variable || CMapInstance::HasProperty(name)) return CMapInstance::GetPropertyChoices(name, choices);
    if (variable->group) {
        // The name of a choice serves both as its value and as its label.
        for (int i = 0; i < variable->group->m_Choices.Count(); ++i)
            if (const CMapVariableChoice* choice = variable->group->m_Choices.GetElement(i))
                choices.push_back({choice->GetName(), choice->GetName(), "", 0});
        return true;
    }
    // Those of the first property that takes the variable's value.
    for (CMapNode* node : GetTargetRoot()->m_World->GetAllChildren())
        if (const char* key = node->GetBoundKey(name)) return node->GetPropertyChoices(key, choices);
    return false;
}

// --- Its inputs, and names ------------------------------------------------------------------------------

const CDmePlugList* CMapPrefab::GetRelayPlugs() const {
    return GetTargetRoot() ? GetTargetRoot()->m_World->GetRelayPlugs() : nullptr;
}

// Calls `change` with the type and text of each value for a variable, and stores the texts for which it returns true.
template <class Change> void CMapPrefab::ForEachOverride(const Change& change) {
    // Values whose variable isn't in the shown map are passed over and stay as they are, for
    // instance while the error map is shown. Empty ones are passed over, too. The callback works
    // on a copy, which is stored only if it returns true.
    for (int i = 0; i < std::min(m_VariableOverrideNames.Count(), m_VariableOverrideValues.Count()); ++i) {
        const std::optional<Variable_t> variable = FindVariable(m_VariableOverrideNames[i].String());
        CUtlString value = m_VariableOverrideValues[i].String();
        if (variable && !value.IsEmpty() && change(variable->type.Innermost(), value))
            m_VariableOverrideValues.Set(i, g_pDataModel->GetSymbol(value));
    }
}

void CMapPrefab::CollectTargetNames(std::vector<const char*>& names) const {
    CMapInstance::CollectTargetNames(names);
    for (int i = 0; i < std::min(m_VariableOverrideNames.Count(), m_VariableOverrideValues.Count()); ++i) {
        const std::optional<Variable_t> variable = FindVariable(m_VariableOverrideNames[i].String());
        // Only values that give an entity its name are collected, not those that refer to one. The
        // list gets pointers to their texts and no copies.
        if (variable && variable->type.type == FGD_TARGET_SOURCE) names.push_back(m_VariableOverrideValues[i].String());
    }
}

void CMapPrefab::AddNamePrefix(const char* prefix, std::span<const CUtlString> inside) {
    CMapInstance::AddNamePrefix(prefix, inside);
    ForEachOverride([&](FGDType type, CUtlString& text) {
        // Names and references to them get the prefix alike, else a reference would miss its
        // entity: with "3_", "door" becomes "3_door" in both.
        const bool isName = (type == FGD_TARGET_SOURCE || IsEntityNameType(type)) && CanPrefixEntityName(text.c_str());
        if (isName) text = prefix + text;
        return isName;
    });
}

void CMapPrefab::ReplaceTargetName(const MapEntityRenaming_t& renaming) {
    CMapInstance::ReplaceTargetName(renaming);
    ForEachOverride([&](FGDType type, CUtlString& text) {
        // Compared with the old text, so that a value which the renaming doesn't touch isn't
        // stored and causes no new run of ApplyVariables.
        const CUtlString old = text;
        if (IsEntityNameType(type)) text = renaming.Follow(old.c_str());
        return text != old;
    });
}

void CMapPrefab::RemapReferences(const CloneMap& clones, bool dropOthers) {
    CMapInstance::RemapReferences(clones, dropOthers);
    // A value may refer to nodes by their numbers, and has to follow them to their clones like the
    // prefab's own references.
    ForEachOverride([&](FGDType type, CUtlString& text) { return RemapNodeIDs(type, text, clones, dropOthers); });
}

// --- For the map's build --------------------------------------------------------------------------------

bool CMapPrefab::WriteEntityKeyValues(KeyValues& keys) const {
    if (!m_bLoadAtRuntime) return false;
    std::string_view path = m_TargetMapPath;
    // Five is the length of "maps/": "maps/room.kmap" becomes "room.kmap", and "room" once the
    // extension is off.
    if (path.starts_with("maps/")) path.remove_prefix(5);
    keys.SetString("classname", "point_prefab");
    keys.SetString("targetname", m_TargetName);
    keys.SetInt("fixupNames", m_bFixupEntityNames);
    keys.SetString("targetMapName", StripExtension(path));
    return true;
}

void CMapPrefab::CollectEntityRecords(std::vector<MapEntityRecord_t>& records) const {
    KeyValues keys("entity");
    // Asked before a record is added, so a prefab that is baked into the map leaves none behind.
    if (!WriteEntityKeyValues(keys)) return;
    MapEntityRecord_t& record = records.emplace_back();
    record.className = "point_prefab";
    record.origin = GetOrigin();
    record.angles = GetAngles();
    record.scales = GetScales();
    record.keyValues = MakeRecordKeys(keys);
}

MapBuildInfo_t CMapPrefab::GetBuildInfo() const {
    MapBuildInfo_t info = CMapInstance::GetBuildInfo();
    info.mustExistAtRuntime = MustExistAtRuntime();
    return info;
}

// Templates of the game name what they make copies of.
bool CMapPrefab::MustExistAtRuntime() const {
    const CMapWorld* world = GetParentWorld();
    // Decided without a search if the flag is set, or if there is no name or no world by which a
    // template could find the prefab.
    if (m_bLoadAtRuntime || m_TargetName.IsEmpty() || !world) return m_bLoadAtRuntime;
    // Looks through the world that the prefab stands in. One key that begins with "template", such
    // as "Template01", and has the target name as its value is enough; case is ignored in both.
    for (const CMapGameDataNode* entity : world->FindEntitiesByClass("point_template"))
        for (const auto& [key, value] : entity->GetAllKeyValues())
            if (StartsWithNoCase(key, "template") && !K_stricmp_fast(value, m_TargetName)) return true;
    return false;
}
