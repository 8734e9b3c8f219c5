// Connections between entities, and the names by which they find each other.

#include "mapdoc/connections/entityionode.h"

#include "mapdoc/afterundo.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/events.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/resources.h"
#include "morv0/logging.h"

// Handles the connections by which an output of one entity fires inputs of others, and the names
// and relay plugs that they go through. Connections are data elements; Get and Set turn them into
// plain values that can be compared, joined and written back. New names reach properties and
// connections through MapEntityRenaming_t::Follow, prefixes through WithPrefix.
// CollapseRelayConnections first traces every connection below its root through the plugs and only
// then puts direct ones in place of those that entered a relay. A plug list compares itself with
// what it last told and fires an event for each difference.
CLASS(CMapEntityIONode, CMapNode)
CLASS(CDmeConnectionData, CDmElement, .name = "DmeConnectionData")
CLASS(CDmePlugList, CDmElement, .name = "DmePlugList")

bool MapEntityConnection_t::DoesTheSameAs(const MapEntityConnection_t& other) const {
    return !K_stricmp_fast(outputName, other.outputName) && !K_stricmp_fast(targetName, other.targetName) &&
           !K_stricmp_fast(inputName, other.inputName) && !K_stricmp_fast(overrideParam, other.overrideParam) &&
           delay == other.delay && timesToFire == other.timesToFire;
}

MapEntityConnection_t CDmeConnectionData::Get() const {
    return {.outputName = m_OutputName.Get().String(),
            .targetName = m_TargetName.Get().String(),
            .inputName = m_InputName.Get().String(),
            .overrideParam = m_OverrideParam.Get().String(),
            .targetType = m_nTargetType,
            .delay = m_flDelay,
            .timesToFire = m_nTimesToFire};
}

void CDmeConnectionData::Set(const MapEntityConnection_t& connection) {
    m_OutputName = connection.outputName.c_str();
    m_TargetName = connection.targetName.c_str();
    m_InputName = connection.inputName.c_str();
    m_OverrideParam = connection.overrideParam.c_str();
    m_nTargetType = connection.targetType;
    m_flDelay = connection.delay;
    m_nTimesToFire = connection.timesToFire;
}

// The list is a separate one, without entries whose element can't be found, so callers needn't
// test for null and may remove connections while they walk through it.
CUtlVector<CDmeConnectionData*> CMapEntityIONode::GetConnections() const {
    CUtlVector<CDmeConnectionData*> connections;
    for (int i = 0; i < m_ConnectionsData.Count(); ++i)
        if (CDmeConnectionData* connection = m_ConnectionsData.GetElement(i)) connections.push_back(connection);
    return connections;
}

CDmeConnectionData* CMapEntityIONode::AddConnection(const MapEntityConnection_t& connection) {
    auto* element = g_pDataModel->CreateElement<CDmeConnectionData>("", GetFileId());
    if (!element) return nullptr;
    // Filled before it joins the array, so the node doesn't get a connection that is still empty.
    element->Set(connection);
    m_ConnectionsData.AddToTail(element->GetHandle());
    return element;
}

CDmeConnectionData* CMapEntityIONode::FindConnection(const MapEntityConnection_t& connection) const {
    for (CDmeConnectionData* own : GetConnections())
        if (own->Get().DoesTheSameAs(connection)) return own;
    return nullptr;
}

void CMapEntityIONode::RemoveConnection(const CDmeConnectionData* connection) {
    // The handle is taken first because it is needed after the array has let go of the element. A
    // connection that isn't in this node's array is neither removed nor destroyed.
    const DmElementHandle_t handle = connection->GetHandle();
    const int index = m_ConnectionsData.Find(handle);
    if (index < 0) return;
    m_ConnectionsData.Remove(index);
    g_pDataModel->DestroyElement(handle);
}

// A plug takes no value, hence FGD_IO_NONE, while an empty result means that there is no such
// input. CRelayTracer relies on this difference to tell plugs from other inputs.
std::optional<int> CMapEntityIONode::GetInputType(const char* name) const {
    if (HasRelayPlug(name)) return FGD_IO_NONE;
    return {};
}

// --- Relay plugs ----------------------------------------------------------------------------------------

int CDmePlugList::Find(const char* name) const {
    for (int i = 0; i < m_Names.Count(); ++i)
        if (!K_stricmp_fast(m_Names[i].String(), name)) return i;
    return -1;
}

CDmePlugList::Plugs CDmePlugList::GetPlugs() const {
    Plugs plugs;
    // The names decide how many plugs there are. Where the descriptions are fewer, the rest count
    // as empty.
    for (int i = 0; i < m_Names.Count(); ++i)
        plugs.emplace_back(m_Names[i].String(), i < m_Descriptions.Count() ? m_Descriptions[i].String() : "");
    return plugs;
}

// While an undo runs, the arrays may be halfway between two states, so the comparison waits until
// it is over. Otherwise unequal counts show that an addition or removal isn't complete: after a
// third name is added to two plugs there are 3 names and 2 descriptions, and nothing is told until
// the third description follows.
void CDmePlugList::OnAttributeChanged(CDmAttribute*) {
    if (g_pDataModel->IsUndoing())
        CallAfterUndo(*this, [](CDmElement& plugs) { static_cast<CDmePlugList&>(plugs).TellChanges(); });
    else if (m_Names.Count() == m_Descriptions.Count()) // the arrays change one by one
        TellChanges();
}

void CDmePlugList::TellChanges() {
    // What was told is replaced before any event is fired, and even when there is no document to
    // tell. A listener that changes the plugs again is thus compared with the new state, and no
    // difference is told twice.
    const Plugs plugs = GetPlugs(), told = std::exchange(m_Told, plugs);
    CMapEntityIONode* node = nullptr;
    for (CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(GetHandle()))
        if (auto* owner = ElementCast<CMapEntityIONode>(attribute.GetOwner())) node = owner;
    const CMapDoc* document = node ? node->GetMapDoc() : nullptr;
    if (!document) return;
    const auto tell = [&](const ToolEventID& event, const CUtlString& plug) {
        const EventRelayPlug_t data{node, plug.c_str()};
        document->FireEvent(event, &data);
    };
    const auto find = [](const Plugs& in, const CUtlString& name) {
        return std::ranges::find_if(in, [&](const auto& plug) { return !K_stricmp_fast(plug.first, name); });
    };
    // Plugs are matched by name in any letter case, so one that is renamed from "open" to "shut"
    // is told as removed and then as added. A change of letter case alone tells nothing.
    for (const auto& [name, description] : told)
        if (find(plugs, name) == plugs.end()) tell(kPlugRemovedFromNode, name);
    for (const auto& [name, description] : plugs)
        if (const auto old = find(told, name); old == told.end())
            tell(kPlugAddedToNode, name);
        else if (old->second != description)
            tell(kPlugDescriptionChanged, name);
}

// Without a name it tries "relayPlug", "relayPlug1", "relayPlug2" and so on until one is free. A
// given name is never altered: if it is taken, in any letter case, nothing is added. The element
// that holds the plugs is made when the first one is needed.
bool CMapEntityIONode::AddRelayPlug(const char* name, const char* description) {
    constexpr int kRelayPlug = 3;
    if (!m_RelayPlugData) m_RelayPlugData = g_pDataModel->CreateElement<CDmePlugList>("", GetFileId());
    CDmePlugList& plugs = *m_RelayPlugData;
    std::string unique = name ? name : "relayPlug";
    for (int i = 1; !name && plugs.Find(unique.c_str()) >= 0; ++i) unique = "relayPlug" + std::to_string(i);
    if (plugs.Find(unique.c_str()) >= 0) return false;
    // Arrays of a damaged file may have different lengths.
    const int index = plugs.m_Names.Count();
    // The other arrays are cut or filled up to the number of names, so that the new entries get
    // the same index in all four.
    plugs.m_DataTypes.SetCount(index);
    plugs.m_PlugTypes.SetCount(index);
    plugs.m_Descriptions.SetCount(index);
    plugs.m_Names.AddToTail(g_pDataModel->GetSymbol(unique));
    plugs.m_DataTypes.AddToTail(FGD_IO_NONE);
    plugs.m_PlugTypes.AddToTail(kRelayPlug);
    // The description goes last: with it the counts are equal again, so listeners hear of the plug
    // when its types are in place too.
    plugs.m_Descriptions.AddToTail(g_pDataModel->GetSymbol(description));
    return true;
}

bool CMapEntityIONode::RemoveRelayPlug(const char* name) {
    CDmePlugList* plugs = m_RelayPlugData;
    const int index = plugs ? plugs->Find(name) : -1;
    if (index < 0) return false;
    // An array that is too short has no entry for this plug, and the others still lose theirs.
    const auto remove = [index](auto& array) {
        if (index < array.Count()) array.Remove(index);
    };
    remove(plugs->m_Names);
    remove(plugs->m_DataTypes);
    remove(plugs->m_PlugTypes);
    remove(plugs->m_Descriptions);
    return true;
}

// --- Names ----------------------------------------------------------------------------------------------

bool CanPrefixEntityName(const char* name) {
    // Excludes the empty name, patterns and special names by their first letter, and classes of
    // the game data. With the prefix "a_", a name "door1" that is no class becomes "a_door1",
    // while "!self" and "*door" stay.
    return *name && std::string_view("!*?@").find(*name) == std::string_view::npos &&
           !GetEditorOptions().GetGameData().FindClass(name);
}

CUtlString WithPrefix(const char* prefix, const CUtlString& name) {
    return CanPrefixEntityName(name.c_str()) ? CUtlString(prefix + name) : name;
}

// Returns the reference unchanged unless it means the renamed entity and no other. When "lamp"
// becomes "light", "lamp" turns into "light" and, if names inside count too, "lamp_bulb" into
// "light_bulb". An empty new name changes nothing, since the reference would be lost.
CUtlString MapEntityRenaming_t::Follow(const char* reference) const {
    const std::string_view text = reference;
    const auto means = [reference](const char* name) { return K_CompareNameWithWildcards(reference, name) == 0; };
    const size_t length = strlen(oldName);
    // The '_' has to follow at once, so that "lamppost" isn't taken for something inside of
    // "lamp".
    const bool isInside = isPrefix && text.size() > length && text[length] == '_' && StartsWithNoCase(text, oldName);
    if (text.empty() || !*newName || (!isInside && !means(oldName))) return reference;
    const auto isOldName = [this](const char* name) { return !K_stricmp_fast(name, oldName); };
    // A pattern that also finds one of the others has to go on finding it. A name with the prefix
    // stays too when another entity has the old name, because it could belong to that one.
    if (std::ranges::any_of(others, means) || (isInside && std::ranges::any_of(others, isOldName))) return reference;
    if (isInside) return newName + std::string(text.substr(length));
    // A pattern keeps as many letters as it had before the star: "la*" becomes "li*" when "lamp"
    // is renamed to "light". If the new name is shorter than that, all of it is used.
    const size_t star = text.find('*');
    if (star == std::string_view::npos) return newName;
    // Without a letter before it, it means others as well.
    return star == 0 ? CUtlString(reference) : CUtlString(std::string(newName).substr(0, star) + "*");
}

bool IsEntityNameType(FGDType type) {
    return type == FGD_TARGET_DESTINATION || type == FGD_TARGET_NAME_OR_CLASS || type == FGD_NPCCLASS ||
           type == FGD_FILTERCLASS || type == FGD_POINTENTITYCLASS;
}

// Properties such as the place where a mesh is lit.
template <class Rename> static void RenameInProperties(CMapNode& node, const Rename& rename) {
    for (IBaseToolAttr* attribute : GetToolAttributes(node.GetClassInfo(), g_MapNodeAttributes)) {
        IToolAttr_Value* value = attribute->AsValue();
        if (!value || !IsEntityNameType(FGDType(attribute->GetMetadata()->GetMemberInt("fgd_type", FGD_NONE))))
            continue;
        CUtlString name;
        value->GetValueAsString(node.GetPath(), &name);
        // Only a name that differs is written, so that properties the renaming doesn't touch
        // aren't set on the node.
        if (const CUtlString renamed = rename(name); renamed != name)
            node.SetOwnProperty(attribute->GetName(), renamed.c_str());
    }
}

void CMapNode::ReplaceTargetName(const MapEntityRenaming_t& renaming) {
    RenameInProperties(*this, [&](const CUtlString& name) { return renaming.Follow(name.c_str()); });
}

void CMapNode::AddNamePrefix(const char* prefix, std::span<const CUtlString>) {
    RenameInProperties(*this, [&](const CUtlString& name) { return WithPrefix(prefix, name); });
}

void CMapEntityIONode::ReplaceTargetName(const MapEntityRenaming_t& renaming) {
    CMapNode::ReplaceTargetName(renaming);
    // The parameter is treated like the target because an input may take the name of an entity.
    // Follow leaves it alone when it doesn't mean the renamed one.
    for (CDmeConnectionData* connection : GetConnections())
        for (CDmMemberVar<CUtlSymbolLarge>* name : {&connection->m_TargetName, &connection->m_OverrideParam})
            *name = renaming.Follow(name->Get().String()).c_str();
}

void CMapEntityIONode::ProcessResources(IMapResourceReplacementTable& table) {
    CMapNode::ProcessResources(table);
    for (CDmeConnectionData* connection : GetConnections())
        if (CUtlString parameter = connection->m_OverrideParam.Get().String();
            ProcessTextOfAnyKind(table, MAPRESOURCE_NOT_NEEDED, parameter))
            connection->m_OverrideParam = parameter.c_str();
}

void CMapEntityIONode::OnPropertyChangedByVariable(const char* name, const char* oldValue, const char* newValue) {
    CMapNode::OnPropertyChangedByVariable(name, oldValue, newValue);
    // Only the target name matters to others, and a node without a world has nobody to tell. The
    // old name has to be passed along, since references still contain it.
    CMapWorld* world = K_stricmp_fast(name, "targetname") == 0 ? GetOwningWorld() : nullptr;
    if (world) world->FollowRenaming({oldValue, newValue, IsTargetNamePrefix()});
}

void CMapEntityIONode::CollectTargetNames(std::vector<const char*>& names) const {
    if (*GetTargetName()) names.push_back(GetTargetName());
}

// A name that an input doesn't take for one isn't followed by the game's other names.
static void CheckParameter(const CMapEntityIONode& node, const MapEntityConnection_t& connection, const char* target) {
    const CMapWorld* world = node.GetOwningWorld();
    if (!world) return;
    // Entities that don't know the input are passed over; the warning needs an input whose type is
    // known and isn't a target name.
    for (const CMapGameDataNode* entity : world->FindEntitiesByName(target))
        if (const auto type = entity->GetInputType(connection.inputName.c_str()); type && *type != FGD_IO_TARGET)
            Warning("Parameter '%s' corresponds to an entity target name, but is sent to input '%s' on '%s' which is "
                    "not marked as being a target name. (FGD Error?)\n",
                    connection.overrideParam.c_str(),
                    connection.inputName.c_str(),
                    connection.targetName.c_str());
}

// Targets get the prefix wherever they can have one, unless the connection keeps its target's
// name. A parameter may be any text, so it gets the prefix only if it equals one of the names
// inside: with "door1" among them, "door1" changes and "25" doesn't.
void CMapEntityIONode::AddNamePrefix(const char* prefix, std::span<const CUtlString> inside) {
    CMapNode::AddNamePrefix(prefix, inside);
    if (CanPrefixEntityName(GetTargetName())) SetTargetName(WithPrefix(prefix, GetTargetName()).c_str());
    for (CDmeConnectionData* connection : GetConnections()) {
        const MapEntityConnection_t old = connection->Get();
        MapEntityConnection_t changed = old;
        if (!connection->m_bKeepsTargetName) changed.targetName = WithPrefix(prefix, old.targetName);
        const auto isParameter = [&](const CUtlString& name) { return !K_stricmp_fast(name, old.overrideParam); };
        if (CanPrefixEntityName(old.overrideParam.c_str()) && std::ranges::any_of(inside, isParameter)) {
            changed.overrideParam = prefix + old.overrideParam;
            // Nodes are renamed one after the other, so the target may still have its old name or
            // already the new one, and both are looked up. If they are equal, one look is enough
            // and a warning isn't repeated.
            for (const CUtlString& target : {old.targetName, changed.targetName}) {
                CheckParameter(*this, old, target.c_str());
                if (changed.targetName == old.targetName) break;
            }
        }
        connection->Set(changed);
    }
}

void AddEntityNamePrefix(CMapNode& root, const char* prefix) {
    CUtlVector<CMapNode*> nodes = root.GetAllChildren(MAPWALK_SKIP_WORLDS);
    nodes.push_back(&root);
    // All names are collected before the first node is renamed. Otherwise parameters that refer to
    // a node that was already renamed would no longer be found among them.
    std::vector<CUtlString> names;
    for (CMapNode* node : nodes)
        if (const auto* named = ElementCast<CMapEntityIONode>(node); named && *named->GetTargetName())
            names.emplace_back(named->GetTargetName());
    for (CMapNode* node : nodes) node->AddNamePrefix(prefix, names);
}

// --- Relays ---------------------------------------------------------------------------------------------

MapEntityConnection_t JoinConnections(const MapEntityConnection_t& first, const MapEntityConnection_t& second) {
    MapEntityConnection_t joined = second;
    joined.outputName = first.outputName;
    joined.targetType = ENTITY_IO_TARGET_ENTITYNAME_OR_CLASSNAME;
    joined.delay = first.delay + second.delay;
    if (second.overrideParam.IsEmpty()) joined.overrideParam = first.overrideParam;
    if (second.timesToFire <= 0 || (first.timesToFire > 0 && first.timesToFire < second.timesToFire))
        joined.timesToFire = first.timesToFire > 0 ? first.timesToFire : -1;
    return joined;
}

namespace {

// The flag ends up in m_bKeepsTargetName, where AddNamePrefix looks at it.
struct DirectConnection {
    MapEntityConnection_t connection;
    bool keepsTargetName;
};

// Follows connections through relay plugs to what they fire in the end. The constructor gathers
// relays, prefabs and named entities once, as pointers to nodes and to their names, so traces have
// to be done before the map changes.
class CRelayTracer {
public:
    explicit CRelayTracer(CMapWorld& world) {
        CUtlVector<CMapEntityIONode*> nodes = world.GetAllChildrenOfType<CMapEntityIONode>();
        // The world can have plugs itself, and it isn't among its own children.
        nodes.push_back(&world);
        for (const CMapEntityIONode* node : nodes) {
            // Connections find their target by name, so a node without one can't be entered.
            if (!*node->GetTargetName()) continue;
            const CDmePlugList* plugs = node->m_RelayPlugData;
            if (node->IsInstance())
                m_Prefabs.push_back(node); // their plugs lead into other maps
            else if (plugs && plugs->m_Names.Count() > 0)
                m_Relays.push_back(node);
        }
        for (const CMapGameDataNode* entity : world.FindEntitiesByName("*", CMapWorld::FIND_IN_PREFABS))
            m_Entities.emplace_back(entity->GetTargetName(), entity);
    }

    // Collects all that the connection does in the end. False, and nothing, when it enters no relay.
    bool Trace(const MapEntityConnection_t& connection, std::vector<DirectConnection>& direct) {
        if (!EnterRelays(connection, false, direct)) return false;
        FireOthers(connection, true, false, direct); // its target may be a pattern
        return true;
    }

private:
    // Goes through each relay that the target name and input fit, and on through its connections
    // from that plug, as deep as they lead. Returns whether any relay was entered, even if nothing
    // came out of it, so that the caller doesn't keep the relay's name as a target.
    bool EnterRelays(const MapEntityConnection_t& in, bool keepsName, std::vector<DirectConnection>& direct) {
        bool entersRelay = false;
        for (const CMapEntityIONode* relay : m_Relays) {
            const std::pair step(relay, relay->m_RelayPlugData->Find(in.inputName.c_str()));
            if (step.second < 0 || K_CompareNameWithWildcards(in.targetName, relay->GetTargetName()) != 0) continue;
            const auto leadsOn = [&](const CDmeConnectionData* out) {
                return !K_stricmp_fast(out->m_OutputName.Get().String(), in.inputName);
            };
            // What the map itself doesn't pass on goes to the prefab that shows it in the game.
            if (relay->IsWorld() && std::ranges::none_of(relay->GetConnections(), leadsOn)) continue;
            // Set before the test for circles: a relay that is already on the path still counts as
            // entered, so its name isn't taken for an unknown target.
            entersRelay = true;
            if (std::ranges::count(m_Path, step)) continue; // relays that feed each other in a circle
            m_Path.push_back(step);
            // Once a relay's name begins with '@', all connections found behind it keep their
            // target's name, however many relays follow.
            const bool keeps = keepsName || *relay->GetTargetName() == '@';
            for (const CDmeConnectionData* out : relay->GetConnections()) {
                if (!leadsOn(out)) continue;
                // Each step joins onto what was joined before, so delays and limits add up along
                // the path. An "OnTrigger" that reaches a plug after 1 second and a door 2 seconds
                // later becomes an "OnTrigger" to the door with a delay of 3.
                MapEntityConnection_t joined = JoinConnections(in, out->Get());
                // The joined connection will belong to another node, where "!self" would mean that
                // one instead of the relay.
                if (!K_stricmp_fast(joined.targetName, "!self")) joined.targetName = relay->GetTargetName();
                // The relays further on are entered first, as the result is an argument here; it
                // tells whether an unmatched target was a relay.
                FireOthers(joined, EnterRelays(joined, keeps, direct), keeps, direct);
            }
            m_Path.pop_back();
        }
        return entersRelay;
    }

    // Gives one connection for each match, with its full name instead of the pattern: "door*"
    // yields one to "door1" and one to "door2". The connection is passed by value because its
    // target is overwritten for each of them.
    void FireOthers(MapEntityConnection_t connection, bool entersRelay, bool keepsName,
                    std::vector<DirectConnection>& direct) {
        std::vector<const CMapEntityIONode*> targets;
        for (const CMapEntityIONode* prefab : m_Prefabs)
            if (K_CompareNameWithWildcards(connection.targetName, prefab->GetTargetName()) == 0)
                targets.push_back(prefab);
        for (const auto& [name, entity] : m_Entities)
            if (K_CompareNameWithWildcards(connection.targetName, name) == 0) targets.push_back(entity);
        // "!activator", a class, or what the game only makes while it runs.
        if (targets.empty() && !entersRelay && !connection.targetName.IsEmpty())
            direct.push_back({connection, keepsName});
        // An entity that doesn't know the input gives an empty result, which differs from
        // FGD_IO_NONE too, so its connection is kept. Only targets that have the input as a plug
        // drop out, as EnterRelays deals with them.
        for (const CMapEntityIONode* target : targets)
            if (target->IsInstance() ||
                target->GetInputType(connection.inputName.c_str()) != FGD_IO_NONE) { // which only a plug has
                connection.targetName = target->GetTargetName();
                direct.push_back({connection, keepsName});
            }
    }

    std::vector<const CMapEntityIONode*> m_Relays, m_Prefabs;
    std::vector<std::pair<const char*, const CMapEntityIONode*>> m_Entities; // with their names, in the whole map
    std::vector<std::pair<const CMapEntityIONode*, int>> m_Path; // each with the plug by which it was entered
};

} // namespace

// Works in two passes: the first finds what each connection does in the end, the second replaces
// it. Connections that enter no relay stay as they are, and one whose relays lead nowhere is
// removed without a replacement. A root outside of a world is left alone.
void CollapseRelayConnections(CMapNode& root) {
    CMapWorld* world = root.GetOwningWorld();
    if (!world) return;
    CUtlVector<CMapEntityIONode*> nodes = root.GetAllChildrenOfType<CMapEntityIONode>();
    if (auto* self = ElementCast<CMapEntityIONode>(&root)) nodes.push_back(self);
    struct Replacement {
        CMapEntityIONode* node;
        CDmeConnectionData* connection;
        std::vector<DirectConnection> direct;
    };
    std::vector<Replacement> replacements; // all are found before the first relay loses a connection
    CRelayTracer tracer(*world);
    for (CMapEntityIONode* node : nodes)
        for (CDmeConnectionData* connection : node->GetConnections())
            if (Replacement found{node, connection, {}}; tracer.Trace(connection->Get(), found.direct))
                replacements.push_back(std::move(found));
    for (const Replacement& replacement : replacements) {
        replacement.node->RemoveConnection(replacement.connection); // one of the others may be the same
        // Two entities of the same name, or two ways to the same target, give equal connections,
        // of which one is enough. One that was there before stays with its own flag.
        for (const auto& [connection, keepsTargetName] : replacement.direct)
            if (!replacement.node->FindConnection(connection))
                replacement.node->AddConnection(connection)->m_bKeepsTargetName = keepsTargetName;
    }
}
