/*
 * Keeps a map's variables in parallel lists and writes their values into the node properties bound
 * to them. Adding a variable or setting its value changes the lists first and the nodes of the
 * world after that. A prefab's values are laid over this: ShowOverrides writes them to the nodes
 * and remembers them in m_Shown, while the lists keep the map's own. An edit therefore makes a
 * CMapOwnValues before it touches lists or bindings, which puts the own values back and has the
 * holder take over again at the end.
 */
#include "mapdoc/mapvariables.h"

#include "mapdoc/afterundo.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/resources.h"

CLASS(CMapVariableChoice, CDmElement)
CLASS(CMapVariableChoiceGroup, CDmElement)
CLASS(CMapVariableSet, CDmElement)

static int FindText(std::span<const CUtlSymbolLarge> texts, const char* text) {
    // Null finds nothing. Letter case doesn't matter, and the first of several equal texts counts.
    for (size_t i = 0; text && i < texts.size(); ++i)
        if (!K_stricmp_fast(texts[i].String(), text)) return int(i);
    return -1;
}

// --- Looking up -----------------------------------------------------------------------------------------

CMapVariableChoice* CMapVariableChoiceGroup::FindChoice(const char* name) const {
    for (int i = 0; i < m_Choices.Count(); ++i)
        if (CMapVariableChoice* choice = m_Choices.GetElement(i); choice && !K_stricmp_fast(choice->GetName(), name))
            return choice;
    return nullptr;
}

// The index is good for all four variable lists, which must therefore grow and shrink together.
int CMapVariableSet::FindVariable(const char* name) const { return FindText(m_Names, name); }

const char* CMapVariableSet::GetVariableValue(const char* name) const {
    const int index = FindVariable(name);
    // Relies on m_Values being as long as m_Names, which FinishLoad sees to for lists from a file.
    return index < 0 ? nullptr : m_Values[index].String();
}

CFGDVariableType CMapVariableSet::GetVariableType(int index) const {
    CFGDVariableType type;
    if (index >= 0 && index < m_TypeNames.Count()) type.Parse(m_TypeNames[index].String());
    return type;
}

CMapVariableChoiceGroup* CMapVariableSet::FindChoiceGroup(const char* name) const {
    for (int i = 0; i < m_ChoiceGroups.Count(); ++i)
        if (auto* group = m_ChoiceGroups.GetElement(i); group && !K_stricmp_fast(group->GetName(), name)) return group;
    return nullptr;
}

CMapVariableChoiceGroup* CMapVariableSet::FindChoiceGroupOfVariable(const char* name) const {
    for (int i = 0; i < m_ChoiceGroups.Count(); ++i)
        if (auto* group = m_ChoiceGroups.GetElement(i); group && FindText(group->m_ChoiceVariables, name) >= 0)
            return group;
    return nullptr;
}

CMapRootElement* CMapVariableSet::GetRoot() const {
    // The set has no pointer to its map, so the root is found among the elements that refer to the
    // set. It must do so by m_Variables; another reference doesn't make it the owner.
    for (CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(GetHandle()))
        if (auto* root = ElementCast<CMapRootElement>(attribute.GetOwner()); root && root->m_Variables == this)
            return root;
    return nullptr;
}

CMapWorld* CMapVariableSet::GetWorld() const {
    const CMapRootElement* root = GetRoot();
    return root ? root->m_World.Get() : nullptr;
}

// --- Changes --------------------------------------------------------------------------------------------

// Properties of the map itself can be bound as well.
static CUtlVector<CMapNode*> GetTree(CMapNode& top, uint32_t walk = 0) {
    // The walk flags only choose among the children: the top itself is in the list in any case, at
    // its end.
    CUtlVector<CMapNode*> nodes = top.GetAllChildren(walk);
    nodes.push_back(&top);
    return nodes;
}

// The set keeps its own value.
static void ApplyVariable(CMapWorld& world, const char* name, const char* value, bool withEntityNames = true) {
    for (CMapNode* node : GetTree(world)) node->ApplyVariableValue(name, value, withEntityNames);
}

static void FireEvent(const CMapVariableSet& set, const ToolEventID& event, const void* data) {
    // Without a world or a document, as for a set that no map holds, the event is dropped.
    const CMapWorld* world = set.GetWorld();
    if (const CMapDoc* document = world ? world->GetMapDoc() : nullptr) document->FireEvent(event, data);
}

void CMapVariableSet::AddVariable(const char* name, const char* type, const char* value) {
    // A variable that exists keeps its value and type, also when the name is typed in another
    // letter case.
    if (FindVariable(name) >= 0) return;
    const CMapOwnValues ownValues(GetRoot());
    m_Names.AddToTail(g_pDataModel->GetSymbol(name));
    m_Values.AddToTail(g_pDataModel->GetSymbol(value));
    m_TypeNames.AddToTail(g_pDataModel->GetSymbol(type));
    // An entry without a text, so that this list stays as long as the others.
    m_TypeParameters.AddToTail();
    if (CMapWorld* world = GetWorld()) ApplyVariable(*world, name, value); // nodes may be bound to it already
}

void CMapVariableSet::SetVariableValue(const char* name, const char* value) {
    const int index = FindVariable(name);
    if (index < 0 || TextView(m_Values[index].String()) == value) return;
    const CMapOwnValues ownValues(GetRoot());
    // Copied before the list changes, as the event reports the old value afterwards.
    const CUtlString oldValue = m_Values[index].String();
    m_Values.Set(index, g_pDataModel->GetSymbol(value));
    if (CMapWorld* world = GetWorld()) ApplyVariable(*world, m_Names[index].String(), value);
    // The event lives on the stack, so listeners can use its address only during the call. They
    // are called while ownValues still lives, thus before a prefab's values return.
    const EventMapVariableValueChanged_t event{name, oldValue.c_str(), value};
    FireEvent(*this, kMapVariableValueChanged, &event);
}

bool CMapVariableSet::SetChoiceValue(CMapVariableChoiceGroup& group, int choice, int variable, const char* value) {
    CMapVariableChoice* element = group.m_Choices.GetElement(choice);
    if (!element || variable < 0 || variable >= element->m_ChoiceValues.Count()) return false;
    element->m_ChoiceValues.Set(variable, g_pDataModel->GetSymbol(value));
    // Only the active choice reaches the variable itself; for others the value is just stored. Of
    // choices with equal names, FindChoice takes the first as the active one.
    if (element == group.FindChoice(group.m_ActiveValue.Get().String()) && variable < group.m_ChoiceVariables.Count())
        SetVariableValue(group.m_ChoiceVariables[variable].String(), value);
    FireEvent(*this, kMapChoiceGroupChanged, group.GetName());
    return true;
}

void CMapVariableSet::RemoveVariable(const char* name, bool withReferences) {
    const int index = FindVariable(name);
    if (index < 0) return;
    const CMapOwnValues ownValues(GetRoot());
    if (withReferences) {
        if (CMapWorld* world = GetWorld())
            for (CMapNode* node : GetTree(*world)) node->RemoveVariableBinding(name);
        // Each pass takes out one mention, so this ends, and also covers a variable that is in
        // several groups or twice in one. The value at the same place must leave every choice, or
        // later values would move to the wrong variables.
        while (CMapVariableChoiceGroup* group = FindChoiceGroupOfVariable(name)) {
            const int place = FindText(group->m_ChoiceVariables, name);
            group->m_ChoiceVariables.Remove(place);
            for (int i = 0; i < group->m_Choices.Count(); ++i)
                if (CMapVariableChoice* choice = group->m_Choices.GetElement(i)) choice->m_ChoiceValues.Remove(place);
        }
    }
    for (CDmMemberArray<CUtlSymbolLarge>* list : {&m_Names, &m_Values, &m_TypeNames, &m_TypeParameters})
        list->Remove(index);
    FireEvent(*this, kMapVariablePostRemoved, name);
}

// Of the values, which change with everything else.
void CMapVariableSet::OnAttributeChanged(CDmAttribute*) {
    CallAfterUndo(
        *this, [](CDmElement& set) { FireEvent(static_cast<CMapVariableSet&>(set), kMapAllVariablesChanged, &set); });
}

void CMapVariableSet::FinishLoad() {
    // The names decide the length: with three names and two values, the values get a third entry;
    // with four, the last is dropped.
    for (CDmMemberArray<CUtlSymbolLarge>* list : {&m_Values, &m_TypeNames, &m_TypeParameters})
        if (list->Count() != m_Names.Count()) list->SetCount(m_Names.Count());
}

// --- Nodes take the values ------------------------------------------------------------------------------

void CMapVariableSet::ApplyAllVariables(CMapWorld& world) {
    // Forgotten first, as the nodes show the set's own values from here on. ShowOverrides and
    // CMapOwnValues both build on this.
    m_Shown.reset();
    for (CMapNode* node : GetTree(world))
        for (int i = 0; i < m_Names.Count() && !node->m_VariableNames.IsEmpty(); ++i)
            node->ApplyVariableValue(m_Names[i].String(), m_Values[i].String());
}

// Goes by the bindings of each node and looks up their variables, so a property bound to a
// variable that this set lacks keeps its value.
void CMapVariableSet::ApplyToTree(CMapNode& top) const {
    for (CMapNode* bound : GetTree(top))
        for (int i = 0; i < std::min(bound->m_VariableNames.Count(), bound->m_VariableTargetKeys.Count()); ++i)
            if (const char* value = GetVariableValue(bound->m_VariableNames[i].String()))
                bound->SetOwnProperty(bound->m_VariableTargetKeys[i].String(), value);
}

// Those for variables that the map no longer has are left out.
std::vector<CMapVariableSet::Override_t> CMapVariableSet::FindOverrides(std::span<const CUtlSymbolLarge> names,
                                                                        std::span<const CUtlSymbolLarge> values) const {
    std::vector<Override_t> overrides;
    const size_t count = std::min(names.size(), values.size());
    // A name that is both a group's and a variable's counts as the group's.
    for (size_t i = 0; i < count; ++i)
        if (!FindChoiceGroup(names[i].String()) && FindVariable(names[i].String()) >= 0)
            overrides.push_back({names[i], values[i], false});
    // A second pass puts the values of groups behind all direct ones, whatever the order of the
    // names. With color = red and a group's choice that sets color to blue, the result is red,
    // then blue, and blue wins.
    for (size_t i = 0; i < count; ++i) {
        const CMapVariableChoiceGroup* group = FindChoiceGroup(names[i].String());
        const CMapVariableChoice* choice = group ? group->FindChoice(values[i].String()) : nullptr;
        for (int v = 0; choice && v < std::min(choice->m_ChoiceValues.Count(), group->m_ChoiceVariables.Count()); ++v)
            if (FindVariable(group->m_ChoiceVariables[v].String()) >= 0)
                overrides.push_back({group->m_ChoiceVariables[v], choice->m_ChoiceValues[v], true});
    }
    return overrides;
}

void CMapVariableSet::ShowOverrides(CMapWorld& world, std::span<const CUtlSymbolLarge> names,
                                    std::span<const CUtlSymbolLarge> values) {
    // Takes back what earlier overrides have shown, including those for variables that are no
    // longer overridden.
    ApplyAllVariables(world);
    if (names.empty()) return;
    m_Shown = FindOverrides(names, values);
    // The loop runs over a copy, so that it stays valid if m_Shown changes while nodes take the
    // values.
    for (const Override_t& shown : std::vector(*m_Shown))
        ApplyVariable(world, shown.variable.String(), shown.value.String(), false);
}

bool CMapVariableSet::IsOverridden(const char* variable) const {
    const auto isIt = [&](const Override_t& shown) { return !K_stricmp_fast(shown.variable.String(), variable); };
    return m_Shown && std::ranges::any_of(*m_Shown, isIt);
}

const char* CMapVariableSet::GetShownValue(const char* variable) const {
    const char* value = GetVariableValue(variable);
    // Goes through all of them without stopping at a match, to agree with ShowOverrides, where
    // later values overwrite earlier ones.
    for (const Override_t& shown : m_Shown.value_or(std::vector<Override_t>()))
        if (!K_stricmp_fast(shown.variable.String(), variable)) value = shown.value.String(); // the last one counts
    return value;
}

void CMapVariableSet::KeepShownValues(CMapNode& top) const {
    if (!m_Shown) return;
    for (CMapNode* node : GetTree(top, MAPWALK_SKIP_WORLDS))
        for (const Override_t& override : *m_Shown)
            for (const CUtlSymbolLarge key : node->GetBoundKeys(override.variable.String())) {
                CUtlString shown;
                // Names of entities were left alone by ShowOverrides, so there is nothing to keep.
                // The text is read from the node, not from the override, so a variable that is
                // overridden twice keeps its final value.
                if (node->IsEntityNameKey(key.String()) || !node->GetPropertyValue(key.String(), shown)) continue;
                {
                    const CDisableUndo disableUndo; // as it was shown without a step
                    // The own value goes back unrecorded, so that the next write is a real change
                    // from it. If the map has red and the prefab shows blue, the step goes from
                    // red to blue, and undoing it gives red.
                    node->SetOwnProperty(key.String(), GetVariableValue(override.variable.String()));
                }
                node->SetOwnProperty(key.String(), shown.c_str());
            }
}

CMapOwnValues::CMapOwnValues(const CMapRootElement* root) {
    // ApplyAllVariables below ends the showing of overrides, so a second object made while this
    // one lives returns here, keeps no handle and restores nothing. Only the outermost one does
    // the work.
    if (!root || !root->m_World || !root->m_Variables || !root->m_Variables->ShowsOverrides()) return;
    const CDisableUndo disableUndo; // what a prefab shows is in no step
    m_hRoot = root->GetHandle();
    if (IMapFileReference* holder = root->GetHolder()) holder->PreSave();
    root->m_Variables->ApplyAllVariables(*root->m_World);
}

CMapOwnValues::~CMapOwnValues() {
    // Looked up by its handle, since the root may be gone by now. There is none either when the
    // constructor had nothing to do.
    const auto* root = g_pDataModel->GetElement<CMapRootElement>(m_hRoot);
    if (!root) return;
    const CDisableUndo disableUndo;
    if (IMapFileReference* holder = root->GetHolder()) holder->PostSave();
}

// --- What values refer to -------------------------------------------------------------------------------

// Calls `change` with the type of each variable and the text of each value that it has or may get, and stores the texts
// for which it returns true.
template <class Change> void CMapVariableSet::ForEachValue(const Change& change) {
    const auto visit = [&](FGDType type, CDmArrayRef<CUtlSymbolLarge>& values, int index) {
        // Lists of choices may be shorter than the group's list of variables; what is missing
        // counts as empty and is skipped. `change` works on a copy, so its edits are lost when it
        // returns false.
        CUtlString text = index < values.Count() ? values[index].String() : "";
        if (!text.IsEmpty() && change(type, text)) values.Set(index, g_pDataModel->GetSymbol(text));
    };
    for (int i = 0; i < m_Names.Count(); ++i) {
        const FGDType type = GetVariableType(i).Innermost();
        visit(type, m_Values, i);
        // Choices store no types of their own. Their values are visited with the type of the
        // variable that has the same place in the group.
        for (int g = 0; g < m_ChoiceGroups.Count(); ++g) {
            CMapVariableChoiceGroup* group = m_ChoiceGroups.GetElement(g);
            const int place = group ? FindText(group->m_ChoiceVariables, m_Names[i].String()) : -1;
            for (int c = 0; place >= 0 && c < group->m_Choices.Count(); ++c)
                if (CMapVariableChoice* choice = group->m_Choices.GetElement(c))
                    visit(type, choice->m_ChoiceValues, place);
        }
    }
}

void CMapVariableSet::ProcessResources(IMapResourceReplacementTable& table) {
    ForEachValue([&](FGDType type, CUtlString& text) {
        const bool isResource = type == FGD_RESOURCE || type == FGD_RESOURCE_NAME;
        // Other types are searched too, as their text may still mention a resource, but with the
        // weaker flag.
        return isResource ? ProcessResourceText(table, MAPRESOURCE_USED, text)
                          : ProcessTextOfAnyKind(table, MAPRESOURCE_NOT_NEEDED, text);
    });
}

void CMapVariableSet::ReplaceTargetName(const MapEntityRenaming_t& renaming) {
    ForEachValue([&](FGDType type, CUtlString& text) {
        const CUtlString old = text;
        if (IsEntityNameType(type)) text = renaming.Follow(old.c_str());
        // Only a text that differs is reported, so values that the renaming doesn't touch are not
        // written again.
        return text != old;
    });
}

void CMapVariableSet::RemapReferences(const CMapNode::CloneMap& clones) {
    // The result of RemapNodeIDs decides whether the text is stored.
    ForEachValue([&](FGDType type, CUtlString& text) { return RemapNodeIDs(type, text, clones, false); });
}
