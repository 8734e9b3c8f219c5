#include "mapdoc/mapvariables.h"

#include "mapdoc/afterundo.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/resources.h"

CLASS(CMapVariableChoice, CDmElement)
CLASS(CMapVariableChoiceGroup, CDmElement)
CLASS(CMapVariableSet, CDmElement)

static int FindText(std::span<const CUtlSymbolLarge> texts, const char* text) {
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

int CMapVariableSet::FindVariable(const char* name) const { return FindText(m_Names, name); }

const char* CMapVariableSet::GetVariableValue(const char* name) const {
    const int index = FindVariable(name);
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

// To the nodes below the root. The set keeps its own value.
static void ApplyVariable(const CMapNode& root, const char* name, const char* value, bool withEntityNames = true) {
    for (CMapNode* node : root.GetAllChildren()) node->ApplyVariableValue(name, value, withEntityNames);
}

static void FireEvent(const CMapVariableSet& set, const ToolEventID& event, const void* data) {
    const CMapWorld* world = set.GetWorld();
    if (const CMapDoc* document = world ? world->GetMapDoc() : nullptr) document->FireEvent(event, data);
}

void CMapVariableSet::AddVariable(const char* name, const char* type, const char* value) {
    if (FindVariable(name) >= 0) return;
    const CMapOwnValues ownValues(GetRoot());
    m_Names.AddToTail(g_pDataModel->GetSymbol(name));
    m_Values.AddToTail(g_pDataModel->GetSymbol(value));
    m_TypeNames.AddToTail(g_pDataModel->GetSymbol(type));
    m_TypeParameters.AddToTail();
    if (CMapWorld* world = GetWorld()) ApplyVariable(*world, name, value); // nodes may be bound to it already
}

void CMapVariableSet::SetVariableValue(const char* name, const char* value) {
    const int index = FindVariable(name);
    if (index < 0 || TextView(m_Values[index].String()) == value) return;
    const CMapOwnValues ownValues(GetRoot());
    const CUtlString oldValue = m_Values[index].String();
    m_Values.Set(index, g_pDataModel->GetSymbol(value));
    if (CMapWorld* world = GetWorld()) ApplyVariable(*world, m_Names[index].String(), value);
    const EventMapVariableValueChanged_t event{name, oldValue.c_str(), value};
    FireEvent(*this, kMapVariableValueChanged, &event);
}

bool CMapVariableSet::SetChoiceValue(CMapVariableChoiceGroup& group, int choice, int variable, const char* value) {
    CMapVariableChoice* element = group.m_Choices.GetElement(choice);
    if (!element || variable < 0 || variable >= element->m_ChoiceValues.Count()) return false;
    element->m_ChoiceValues.Set(variable, g_pDataModel->GetSymbol(value));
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
        if (const CMapWorld* world = GetWorld())
            for (CMapNode* node : world->GetAllChildren()) node->RemoveVariableBinding(name);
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
    for (CDmMemberArray<CUtlSymbolLarge>* list : {&m_Values, &m_TypeNames, &m_TypeParameters})
        if (list->Count() != m_Names.Count()) list->SetCount(m_Names.Count());
}

// --- Nodes take the values ------------------------------------------------------------------------------

CDmMemberVar<CUtlSymbolLarge>* CMapVariableSet::FollowingName_t::Find() const {
    auto* element = g_pDataModel->GetElement<CDmeConnectionData>(connection);
    return element ? &(element->*name) : nullptr;
}

CMapVariableSet::Values CMapVariableSet::GetValues() const {
    Values values;
    for (int i = 0; i < m_Names.Count(); ++i) values.emplace_back(m_Names[i], m_Values[i]);
    return values;
}

void CMapVariableSet::ApplyAllVariables(CMapWorld& world) {
    const auto apply = [&world](const Values& values) {
        for (CMapNode* node : world.GetAllChildren())
            if (!node->m_VariableNames.IsEmpty())
                for (const auto& [name, value] : values) node->ApplyVariableValue(name.String(), value.String());
    };
    std::vector<FollowingName_t> unedited = std::exchange(m_FollowingNames, {});
    std::erase_if(unedited, [](const FollowingName_t& following) {
        const auto* name = following.Find();
        return !name || name->Get() != following.shown;
    });
    const Values before = std::exchange(m_ValuesBefore, {}).value_or(Values()), values = GetValues();
    apply(before);
    for (const FollowingName_t& following : unedited)
        if (auto* name = following.Find()) *name = following.own;
    if (values != before) apply(values);
}

void CMapVariableSet::ApplyToTree(CMapNode& top) const {
    CUtlVector<CMapNode*> nodes = top.GetAllChildren();
    nodes.push_back(&top);
    for (CMapNode* bound : nodes)
        for (int i = 0; i < std::min(bound->m_VariableNames.Count(), bound->m_VariableTargetKeys.Count()); ++i)
            if (const char* value = GetVariableValue(bound->m_VariableNames[i].String()))
                bound->SetPropertyValue(bound->m_VariableTargetKeys[i].String(), value);
}

void CMapVariableSet::ApplyOverrides(CMapWorld& world, std::span<const CUtlSymbolLarge> names,
                                     std::span<const CUtlSymbolLarge> values, bool isEdited) {
    ApplyAllVariables(world);
    if (names.empty()) return;
    m_ValuesBefore = GetValues();
    CUtlVector<CMapEntityIONode*> nodes = world.GetAllChildrenOfType<CMapEntityIONode>();
    nodes.push_back(&world);
    for (const CMapEntityIONode* node : nodes)
        for (CDmeConnectionData* connection : node->GetConnections())
            for (const auto name : {&CDmeConnectionData::m_TargetName, &CDmeConnectionData::m_OverrideParam})
                m_FollowingNames.push_back({connection->GetHandle(), name, connection->*name, {}});
    // Those for variables that the map no longer has are left out.
    const size_t count = std::min(names.size(), values.size());
    for (size_t i = 0; i < count; ++i)
        if (!FindChoiceGroup(names[i].String()) && FindVariable(names[i].String()) >= 0)
            ApplyVariable(world, names[i].String(), values[i].String(), !isEdited);
    for (size_t i = 0; i < count; ++i) {
        const CMapVariableChoiceGroup* group = FindChoiceGroup(names[i].String());
        const CMapVariableChoice* choice = group ? group->FindChoice(values[i].String()) : nullptr;
        for (int v = 0; choice && v < std::min(choice->m_ChoiceValues.Count(), group->m_ChoiceVariables.Count()); ++v)
            ApplyVariable(world, group->m_ChoiceVariables[v].String(), choice->m_ChoiceValues[v].String(), !isEdited);
    }
    for (FollowingName_t& following : m_FollowingNames)
        if (const auto* name = following.Find()) following.shown = *name;
}

CMapOwnValues::CMapOwnValues(const CMapRootElement* root) {
    if (!root || !root->m_World || !root->m_Variables || !root->m_Variables->ShowsOverrides()) return;
    const CDisableUndo disableUndo; // what a prefab shows is in no step
    m_hRoot = root->GetHandle();
    if (IMapFileReference* holder = root->GetHolder()) holder->PreSave();
    root->m_Variables->ApplyAllVariables(*root->m_World);
}

CMapOwnValues::~CMapOwnValues() {
    const auto* root = g_pDataModel->GetElement<CMapRootElement>(m_hRoot);
    if (!root) return;
    const CDisableUndo disableUndo;
    root->m_Variables->ApplyToTree(*root->m_World); // undo may have brought nodes with names of the prefab
    if (IMapFileReference* holder = root->GetHolder()) holder->PostSave();
}

// --- Resources ------------------------------------------------------------------------------------------

// Values that name resources, and all that choices would give them.
void CMapVariableSet::ProcessResources(IMapResourceReplacementTable& table) {
    const auto process = [&](CDmArrayRef<CUtlSymbolLarge>& values, int index) {
        if (index >= values.Count()) return;
        CUtlString text = values[index].String();
        if (ProcessResourceText(table, MAPRESOURCE_USED, text)) values.Set(index, g_pDataModel->GetSymbol(text));
    };
    for (int i = 0; i < m_Names.Count(); ++i) {
        const FGDType type = GetVariableType(i).Innermost();
        if (type != FGD_RESOURCE && type != FGD_RESOURCE_NAME) continue;
        process(m_Values, i);
        for (int g = 0; g < m_ChoiceGroups.Count(); ++g) {
            CMapVariableChoiceGroup* group = m_ChoiceGroups.GetElement(g);
            const int place = group ? FindText(group->m_ChoiceVariables, m_Names[i].String()) : -1;
            for (int c = 0; place >= 0 && c < group->m_Choices.Count(); ++c)
                if (CMapVariableChoice* choice = group->m_Choices.GetElement(c)) process(choice->m_ChoiceValues, place);
        }
    }
}
