// A prefab becomes a group of the map around it, without the other map.

#include "mapdoc/gamedata/ownkeys.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/mapdoc.h"
#include "mathlib/kmatrix.h"

// By which entities among the nodes can be found.
static std::vector<const char*> GetEntityNames(std::span<CMapNode* const> nodes) {
    std::vector<const char*> names;
    for (CMapNode* node : nodes)
        if (const auto* named = ElementCast<CMapEntityIONode>(node)) named->CollectTargetNames(names);
    return names;
}

// How the copies in a group are called that take the prefab's place, by the names that its map gives them.
class CMapPrefab::CNamesInGroup {
public:
    CNamesInGroup(const CMapWorld& content, CUtlString prefix)
        : m_Prefix(std::move(prefix)), m_Own(GetEntityNames(content.GetAllChildren(MAPWALK_SKIP_WORLDS))) {}
    // The prefab's values are applied after the prefix.
    void AddRenaming(MapEntityRenaming_t renaming) {
        for (const char*& other : renaming.others) other = g_pDataModel->GetSymbol(other).String(); // it may go next
        m_Renamings.push_back(std::move(renaming));
    }

    CUtlString Find(const CUtlString& name) const {
        CUtlString found = WithPrefix(m_Prefix.c_str(), name);
        for (const MapEntityRenaming_t& renaming : m_Renamings) found = renaming.Follow(found.c_str());
        return found;
    }
    // The same for what a connection leads to: those that a pattern doesn't mean any longer are named one by one.
    std::vector<CUtlString> FindTargets(const CUtlString& name) const {
        if (name.find('*') == CUtlString::npos) return {Find(name)};
        const CUtlString pattern = WithPrefix(m_Prefix.c_str(), name);
        std::vector<CUtlString> targets;
        bool isMeant = false;
        for (const char* own : m_Own) {
            if (K_CompareNameWithWildcards(name, own) != 0) continue;
            const CUtlString found = Find(own);
            if (K_CompareNameWithWildcards(pattern, found) == 0)
                isMeant = true;
            else if (!std::ranges::count(targets, found))
                targets.push_back(found);
        }
        if (isMeant || targets.empty()) targets.push_back(pattern);
        return targets;
    }
    // The same for a text that may mean something outside, or no entity at all.
    CUtlString FindIfInside(const CUtlString& name) const {
        const auto isIt = [&](const char* own) { return K_CompareNameWithWildcards(name, own) == 0; };
        return !name.IsEmpty() && std::ranges::any_of(m_Own, isIt) ? Find(name) : name;
    }

private:
    const CUtlString m_Prefix;
    const std::vector<const char*> m_Own;
    std::vector<MapEntityRenaming_t> m_Renamings;
};

using Renamed_t = std::vector<std::pair<CUtlString, CUtlString>>; // from, to

// "room_*" can't follow several rooms that get names of their own. So it names these one by one before they do.
static void NameTargetsApart(std::span<CMapNode* const> nodes, const Renamed_t& renamed) {
    const std::vector<const char*> names = GetEntityNames(nodes);
    for (CMapNode* node : nodes) {
        auto* sender = ElementCast<CMapEntityIONode>(node);
        if (!sender) continue;
        for (const CDmeConnectionData* connection : sender->GetConnections()) {
            MapEntityConnection_t direct = connection->Get();
            const CUtlString pattern = direct.targetName;
            if (pattern.find('*') == CUtlString::npos) continue;
            const auto means = [&](const CUtlString& name) { return K_CompareNameWithWildcards(pattern, name) == 0; };
            const auto goes = [&](const auto& pair) { return means(pair.first) && !means(pair.second); };
            const auto stays = [&](const char* name) {
                const auto isIt = [&](const auto& pair) { return goes(pair) && !K_stricmp_fast(pair.first, name); };
                return means(name) && std::ranges::none_of(renamed, isIt);
            };
            if (std::ranges::none_of(renamed, goes)) continue;
            if (std::ranges::none_of(names, stays)) sender->RemoveConnection(connection);
            for (const auto& pair : renamed) {
                direct.targetName = pair.first;
                if (goes(pair) && !sender->FindConnection(direct)) sender->AddConnection(direct);
            }
        }
    }
}

// What they name is in the map around the prefab. Only a choice is made where the prefab's map is edited, and may name
// something there.
void CMapPrefab::ApplyOverridesTo(const CMapNode& group, CNamesInGroup& names) const {
    const CUtlVector<CMapNode*> nodes = group.GetAllChildren(MAPWALK_SKIP_WORLDS);
    const auto apply = [&](CMapNode& node, const char* key, const CUtlString& value) {
        if (node.IsEntityNameKey(key) && value.IsEmpty()) return; // others in the map still have to find it
        CUtlString old;
        node.GetPropertyValue(key, old);
        if (!node.SetOwnProperty(key, value.c_str()) || !node.IsEntityNameKey(key)) return;
        MapEntityRenaming_t renaming{g_pDataModel->GetSymbol(old).String(), g_pDataModel->GetSymbol(value).String()};
        renaming.others = GetEntityNames(nodes);
        for (CMapNode* other : nodes) other->ReplaceTargetName(renaming); // the map around may have that name, too
        names.AddRenaming(std::move(renaming));
    };
    const CMapVariableSet& variables = *GetTargetRoot()->m_Variables;
    Renamed_t renamed;
    for (const auto& [variable, value, isChosen] :
         variables.FindOverrides(m_VariableOverrideNames, m_VariableOverrideValues))
        for (CMapNode* node : nodes)
            for (const CUtlSymbolLarge key : node->GetBoundKeys(variable.String()))
                if (CUtlString old;
                    node->IsEntityNameKey(key.String()) && *value.String() && node->GetPropertyValue(key.String(), old))
                    renamed.emplace_back(old, value.String());
    NameTargetsApart(nodes, renamed);
    for (const bool areNames : {true, false}) // in this order, so that what names something outside doesn't follow them
        for (const auto& [variable, value, isChosen] :
             variables.FindOverrides(m_VariableOverrideNames, m_VariableOverrideValues)) {
            const FGDType type = variables.GetVariableType(variables.FindVariable(variable.String())).Innermost();
            const CUtlString text =
                isChosen && IsEntityNameType(type) ? names.FindIfInside(value.String()) : value.String();
            for (CMapNode* node : nodes)
                for (const CUtlSymbolLarge key : node->GetBoundKeys(variable.String()))
                    if (node->IsEntityNameKey(key.String()) == areNames) apply(*node, key.String(), text);
        }
}

// What fires the prefab's inputs, in the world or inside, fires what is behind them: nodes of the prefab, and those
// that its own connections lead to. Other inputs are those of the entity that stands for the whole prefab.
void CMapPrefab::ConnectContentDirectly(const CMapNode& group, const CNamesInGroup& names) const {
    CMapWorld& world = *GetParentWorld();
    const CMapWorld& content = *GetTargetRoot()->m_World;
    const CUtlString nameInside = names.Find(content.GetTargetName());
    const auto* standIn = ElementCast<CMapGameDataNode>(content.FindNodeByName("_prefab_interface"));
    CUtlVector<CMapEntityIONode*> nodes = world.GetAllChildrenOfType<CMapEntityIONode>(MAPWALK_SKIP_WORLDS);
    nodes.push_back(&world);
    // Then what fires it goes on to these.
    const bool othersHaveName = std::ranges::any_of(nodes, [this](const CMapEntityIONode* node) {
        return node != this && !K_stricmp_fast(node->GetTargetName(), m_TargetName);
    });
    struct Step {
        CDmeConnectionData* element;
        bool isInside;                  // its names are those of the other map
        std::vector<CUtlString> inputs; // of the prefab that led here
    };
    for (CMapEntityIONode* node : nodes) {
        std::vector<Step> steps;
        for (CDmeConnectionData* element : node->GetConnections())
            steps.push_back({element, node->HasAncestor(&group), {}});
        for (size_t i = 0; i < steps.size(); ++i) { // some lead to further inputs
            auto [element, isInside, inputs] = steps[i];
            const MapEntityConnection_t connection = element->Get();
            const auto leadsTo = [&](const CUtlString& name) {
                return !name.IsEmpty() && K_CompareNameWithWildcards(connection.targetName, name) == 0;
            };
            isInside = isInside && leadsTo(nameInside);
            if (!isInside && !leadsTo(m_TargetName)) continue;
            const auto connect = [&](const MapEntityConnection_t& direct) {
                return node->FindConnection(direct) ? nullptr : node->AddConnection(direct);
            };
            // It may lead to others, too.
            const bool isReplaced = !K_stricmp_fast(connection.targetName, isInside ? nameInside : m_TargetName) &&
                                    (isInside || !othersHaveName);
            if (!HasRelayPlug(connection.inputName.c_str())) {
                if (!standIn || !*standIn->GetTargetName()) continue;
                MapEntityConnection_t direct = connection;
                direct.targetName = names.Find(standIn->GetTargetName());
                connect(direct);
                if (isReplaced) node->RemoveConnection(element);
                continue;
            }
            const auto isSame = [&](const CUtlString& input) { return !K_stricmp_fast(input, connection.inputName); };
            const bool isCircle = std::ranges::any_of(inputs, isSame);
            inputs.push_back(connection.inputName);
            const auto follow = [&](const CMapEntityIONode& relay) {
                const bool leadsInside = &relay == &content;
                for (const CDmeConnectionData* next : relay.GetConnections()) {
                    if (isCircle || !isSame(next->m_OutputName.Get().String())) continue;
                    MapEntityConnection_t second = next->Get();
                    std::vector<CUtlString> targets{second.targetName};
                    if (leadsInside) {
                        targets = names.FindTargets(second.targetName);
                        second.overrideParam = names.FindIfInside(second.overrideParam);
                    }
                    for (const CUtlString& target : targets) {
                        second.targetName = target;
                        if (CDmeConnectionData* joined = connect(JoinConnections(connection, second)))
                            steps.push_back({joined, leadsInside, inputs});
                    }
                }
            };
            follow(content);
            follow(*this);
            if (isReplaced) node->RemoveConnection(element);
        }
    }
}

// What doesn't count in the prefab doesn't count after it.
static void ExcludeFromVis(CMapNode& node) {
    if (auto* entity = ElementCast<CMapGameDataNode>(&node)) SetOwnKey(*entity, "visoccluder", "0");
    for (const char* property : {"Not a Vis Contributor", "visexclude"}) // of meshes, and of prefabs
        if (node.HasProperty(property)) node.SetOwnProperty(property, "1");
}

CMapNode* CMapPrefab::CollapseToGroup() {
    CMapDoc* document = GetMapDoc();
    if (!document || !GetTargetRoot()) return nullptr;
    const CUndoScope undo("Collapse Prefab");
    document->GetEditScopes().CloseBelow(*this); // the copies have the values that a closed prefab shows
    CMapNode* group = document->CreateNodeOfType("CMapGroup", GetName(), GetParent());
    if (!group) return nullptr;
    group->SetOriginAndAngles(GetOrigin(), GetAngles());
    const CMapWorld& world = *GetTargetRoot()->m_World;
    CloneMap copies;
    {
        const CMapOwnValues ownValues(GetTargetRoot()); // whose names are those of the prefab's map
        document->CloneObjects(world.GetChildNodes(),
                               group,
                               CMapDoc::CLONE_SKIP_UNSEEN | CMapDoc::CLONE_SKIP_UNLOADED | CMapDoc::CLONE_KEEP_VALUES,
                               &copies);
    }
    const CUtlString prefix = m_bFixupEntityNames ? GetEntityNamePrefix() : "";
    if (m_bFixupEntityNames) AddEntityNamePrefix(*group, prefix.c_str());
    CNamesInGroup names(world, prefix);
    ApplyOverridesTo(*group, names); // places among them are those of the prefab's map
    const KMatrix toPrefab = KMatrixFrom3x4(GetContentTransform());
    group->BeginTransform(MOVED_BY_EDITOR);
    group->ForEachChildNode([&](CMapNode& child) { child.DoTransform(toPrefab); });
    group->EndTransform();
    ConnectContentDirectly(*group, names);
    for (CMapNode* node : group->GetAllChildren(MAPWALK_SKIP_WORLDS)) {
        node->ClearVariableBindings(); // to variables of the other map
        if (m_bVisExclude) ExcludeFromVis(*node);
    }
    const CUtlString name = GetName();
    ReplaceBy(*group, copies);
    group->RenameNode(name.c_str()); // which was taken until now
    return group;
}
