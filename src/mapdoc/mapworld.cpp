/*
 * Keeps the lookup tables of a map's root node in step with the tree below it, and answers
 * searches for nodes and entities. Loading has a fixed order: instances are mended, nodes are
 * loaded while the number counters rise past what they use, then each top node gets its identity
 * and enters the tables with its tree. Putting trees in or taking them out also drops the cached
 * entity names and tells ray tracing and the simulation. The tables hold element handles, which
 * are resolved at each lookup. Nodes of prefabs belong to other worlds, so searches reach them
 * only on request.
 */
#include "mapdoc/mapworld.h"

#include "common/names.h"
#include "datamodel/savedids.h"
#include "mapdoc/gamedata/entitykeys.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/mergednumbers.h"
#include "mapdoc/ownelements.h"

#include "mapdoc/worldraytrace.h"
#include "morv0/keyvalues.h"
#include "morv0/logging.h"
#include "morv0/parse.h"
#include "morv0/text.h"

#include <climits>

CLASS(CMapWorld, CMapGameDataNode, .label = "World")

CMapWorld::CMapWorld() = default;
CMapWorld::~CMapWorld() = default;

// The first entry is also the fallback for unknown types, so "standard" has to stay in front.
static constexpr struct {
    const char *name, *label;
} kMapUsageTypes[] = {{"standard", "Standard"}, {"background", "UI Background"}, {"skybox", "3D Skybox"}};

const ToolAttrHooks CMapWorld::s_MapUsageHooks{
    .textChoices = [](void*, const ToolAttrPath&, IBaseToolAttr*, CUtlVector<ToolAttrStringChoice_t>& choices) {
        for (const auto& [name, label] : kMapUsageTypes) choices.push_back({name, label, {}});
        return true;
    }};

// Compares in any letter case but returns the spelling of the table: "SkyBox" gives "skybox", and
// "arena" gives "standard".
static const char* FindMapUsageType(const char* type) {
    for (const auto& [name, label] : kMapUsageTypes)
        if (K_stricmp_fast(name, type) == 0) return name;
    return kMapUsageTypes[0].name;
}
// What is stored may be unknown or in other letters, so it is matched on reading, too.
// WriteEntityKeyValues relies on this when it compares with "background".
CUtlString CMapWorld::GetMapUsageType() const { return FindMapUsageType(m_MapUsageType.Get().String()); }
void CMapWorld::SetMapUsageType(const CUtlString& type) {
    m_MapUsageType = g_pDataModel->GetSymbol(FindMapUsageType(type.Get()));
}

// --- Transform ------------------------------------------------------------------------------------------

void CMapWorld::SetOrigin(const Vector& origin) { SetOriginAndAngles(origin, GetAngles()); }
void CMapWorld::SetAngles(const QAngle& angles) { SetOriginAndAngles(GetOrigin(), angles); }

// The old place is read before it is overwritten, because the children are moved by the difference
// between old and new.
void CMapWorld::SetOriginAndAngles(const Vector& origin, const QAngle& angles) {
    const Vector oldOrigin = GetOrigin();
    const QAngle oldAngles = GetAngles();
    // The base versions are named explicitly: the setters of this class lead back here and would
    // recurse without end.
    CMapGameDataNode::SetOrigin(origin);
    CMapGameDataNode::SetAngles(angles);
    TransformChildrenByDelta(oldOrigin, oldAngles);
    for (const CMapInstance* instance : GetReferencingInstances()) // whose way to where it is seen is another one now
        if (CMapWorld* world = instance->GetParentWorld()) world->OnNodeChangedInWorld(*instance);
}

// --- Loading --------------------------------------------------------------------------------------------

// Merged and older files may have instances that show themselves, and such whose target is nowhere in the map.
void CMapWorld::MendInstances() {
    // A copy to which adopted nodes are added, so that the stored list stays as it is during the
    // walk.
    std::vector<DmElementHandle_t> children(m_Children.begin(), m_Children.end());
    for (CMapInstance* instance : GetAllChildrenOfType<CMapInstance>(MAPWALK_SKIP_WORLDS)) {
        CMapNode* target = instance->GetTarget();
        if (target && instance->IsInside(target)) {
            Warning("%s: instance %i can't show what it is a part of.\n",
                    g_pDataModel->GetFileName(GetFileId()),
                    int(instance->m_nNodeID));
            instance->SetTarget(nullptr);
        } else if (target && !target->GetOwningWorld()) {
            if (instance->GetInstanceKind() == MapInstanceKind::Proxy) { // a deleted node
                instance->SetTarget(nullptr);
                continue;
            }
            while (target->m_pParent) target = target->m_pParent;
            // The topmost ancestor is adopted, not the target alone, so a detached group comes in
            // whole. Its handle is noted as well because the stored list is rewritten from this
            // copy.
            target->SetParent(this);
            children.push_back(target->GetHandle());
        }
    }
    // Nothing is ever taken out of the copy, so an equal count means that no node was adopted and
    // the stored list can stay.
    if (int(children.size()) != m_Children.Count()) SetWrittenChildren(children);
}

void CMapWorld::PostLoadFromFile() {
    CMapGameDataNode::PostLoadFromFile();
    // Has to come before the nodes are collected, so that adopted ones are loaded and numbered
    // like the others.
    MendInstances();
    SetGameClassName("worldspawn");
    // With 1000 nodes, every tenth is reported. Below 100 the division gives 0, and max makes it
    // 1, which reports each node and avoids a modulo by zero.
    const auto report = [](MapLoadStage_t stage, int i, int count) { // a hundred times
        if (i % std::max(count / 100, 1) == 0) ReportMapLoadProgress(stage, float(i) / float(count));
    };
    constexpr int kMaxID = INT_MAX / 2; // so that there are always further ones
    // Raises a counter past a number in use: after 41 the next is at least 42. Numbers from kMaxID
    // on are ignored, else a single huge one would bring the counter close to overflowing.
    const auto countOn = [](int& next, int taken) {
        if (taken < kMaxID) next = std::max(next, taken + 1);
    };
    const CUtlVector<CMapNode*> nodes = GetAllChildren();
    for (int i = 0; i < nodes.Count(); ++i) {
        nodes[i]->PostLoadFromFile();
        countOn(m_nNextNodeID, nodes[i]->m_nNodeID);
        if (const auto* entity = ElementCast<CMapGameDataNode>(nodes[i]))
            countOn(m_nNextEntityNodeID, entity->GetKeyValueInt("nodeid", -1));
        report(MAPLOAD_NODES, i, nodes.Count());
    }
    // 1 is the number of the world itself. Other nodes start at 2, and AssignIdentity takes
    // anything lower as no number.
    m_nNodeID = 1;
    const CUtlVector<CMapNode*> ownNodes = GetAllChildren(MAPWALK_SKIP_WORLDS, true);
    // These numbers were not counted above. With 0, the node gets a new one from AssignIdentity.
    for (CMapNode* node : ownNodes)
        if (node->m_nNodeID >= kMaxID) node->m_nNodeID = 0;
    // Gets the nodes before AssignIdentity hands out new numbers and names; Follow comes when all
    // of them have theirs.
    CMergedNumbers merged(ownNodes);
    const CUtlVector<CMapNode*> children = GetChildNodes();
    for (int i = 0; i < children.Count(); ++i) {
        // Identity comes first, since AddTree enters the node under the numbers and the name that
        // it has by then.
        AssignIdentity(children[i]);
        AddTree(children[i]);
        report(MAPLOAD_TREE, i, children.Count());
    }
    merged.Follow();
    // A second pass, so that each node is refreshed only when the whole tree is in the tables.
    for (CMapNode* node : GetAllChildren()) node->RefreshAfterLoadOrUndo();
}

// The document is asked for twice on purpose: the nodes leave the one they had under the old
// holder, then join the one that the new holder leads to. Setting the same holder again does
// nothing.
void CMapWorld::SetHolder(IMapFileReference* holder) {
    if (m_pHolder == holder) return;
    const CNoMapEdits noEdits;
    if (CMapDoc* document = GetMapDoc()) document->DeactivateNodeTree(this);
    m_pHolder = holder;
    if (CMapDoc* document = GetMapDoc()) document->ActivateNodeTree(this);
}

// --- What is in it --------------------------------------------------------------------------------------

static uint64_t MakeReferenceID(const DmElementId_t& id) {
    uint64_t halves[2];
    static_assert(sizeof(id) == sizeof(halves));
    memcpy(halves, &id, sizeof(id));
    // The two halves of the ID are folded into one number. Equal halves would give 0, which stands
    // for a node without a reference ID, so the least result is 1.
    return std::max<uint64_t>(halves[0] ^ halves[1], 1);
}

// What is in the world is saved and closed with it. False: the node is there already.
static bool TakeIntoFile(CMapNode& node, DmFileId_t file) {
    if (node.GetFileId() == file) return false;
    // The list has all elements to move, so each is set on its own without following its
    // references.
    for (CDmElement* element : CollectOwnElements(node)) element->SetFileId(file, DmTraversalDepth_t::None);
    return true;
}

// Counters only go up: with 10 here and 25 there, the next node here gets 25.
void CMapWorld::AvoidNodeIDsOf(const CMapWorld& other) {
    m_nNextNodeID = std::max(m_nNextNodeID, other.m_nNextNodeID);
    m_nNextEntityNodeID = std::max(m_nNextEntityNodeID, other.m_nNextEntityNodeID);
}

// A node is entered in the tables before its children are visited, so that they already find its
// name and reference ID taken.
void CMapWorld::AssignIdentity(CMapNode* node) {
    // A number from another file may belong to a different node here, so it is dropped and the
    // next line gives a new one.
    if (TakeIntoFile(*node, GetFileId())) node->m_nNodeID = 0;
    if (node->m_nNodeID < 2) node->m_nNodeID = m_nNextNodeID++;
    // Finding the node itself is no conflict; only a different node with this name forces a new
    // one.
    if (const CMapNode* other = FindNodeByName(node->GetName()); other && other != node)
        node->SetName(MakeUniqueNodeName(node->GetName()));
    const auto isTaken = [&] {
        const CMapNode* other = FindNodeByReferenceID(node->m_nReferenceID);
        return other && other != node;
    };
    if (node->m_nReferenceID == 0) node->m_nReferenceID = MakeReferenceID(GetSavedId(*node)); // for all the same
    while (isTaken()) node->m_nReferenceID = MakeReferenceID(CreateUniqueId());
    // Those below it, which join the world together with it, get others.
    m_NodesByReferenceID.insert_or_assign(node->m_nReferenceID, node->GetHandle());
    if (*node->GetName()) m_NodesByName.insert_or_assign(LowerText(node->GetName()), node->GetHandle());
    node->ForEachChildNode([this](CMapNode& child) { AssignIdentity(&child); });
}

// Enters the node and then all below it. With emplace, an existing entry for a number stays, while
// a name leads to the node that came last.
void CMapWorld::AddTree(CMapNode* node) {
    TakeIntoFile(*node, GetFileId()); // undo may have brought it from another map
    m_NodesByReferenceID.emplace(node->m_nReferenceID, node->GetHandle());
    m_NodesByID.emplace(node->m_nNodeID, node->GetHandle());
    if (*node->GetName()) m_NodesByName.insert_or_assign(LowerText(node->GetName()), node->GetHandle());
    ForgetEntityNames();
    OnNodeChangedInWorld(*node);
    node->OnAddedToWorld(this);
    // A nested world is entered as a node, but what it holds belongs in its own tables.
    if (!node->IsWorld()) node->ForEachChildNode([this](CMapNode& child) { AddTree(&child); });
}

// The reverse of AddTree: children leave before their parent.
void CMapWorld::RemoveTree(CMapNode* node) {
    if (!node->IsWorld()) node->ForEachChildNode([this](CMapNode& child) { RemoveTree(&child); });
    // An entry is erased only if it leads to this very node. Another node with the same number or
    // name keeps its entry.
    if (FindNodeByReferenceID(node->m_nReferenceID) == node) m_NodesByReferenceID.erase(node->m_nReferenceID);
    if (FindNodeByID(node->m_nNodeID) == node) m_NodesByID.erase(node->m_nNodeID);
    if (FindNodeByName(node->GetName()) == node) m_NodesByName.erase(LowerText(node->GetName()));
    ForgetEntityNames();
    OnNodeChangedInWorld(*node);
    node->OnRemovedFromWorld(this);
    node->TellEdit({.leftWorld = this});
}

bool CMapWorld::RenameEntity(CMapEntityIONode& entity, const char* name) {
    // A name bound to a variable is set through the property, and the result is returned without
    // following references here.
    if (entity.GetBoundVariable("targetname")) return entity.SetPropertyValue("targetname", name);
    const CMapOwnValues ownValues(GetRootElement()); // what refers to it does so here, whatever a prefab shows
    // Has to be a copy made before the change: the renaming gets a pointer to this text and needs
    // it until FollowRenaming is done.
    const CUtlString oldName = entity.GetTargetName();
    entity.SetTargetName(name);
    FollowRenaming({oldName.c_str(), name, entity.IsTargetNamePrefix()});
    return true;
}

void CMapWorld::FollowRenaming(MapEntityRenaming_t renaming) {
    if (!*renaming.oldName || TextView(renaming.oldName) == renaming.newName) return;
    const CUtlVector<CMapNode*> nodes = GetAllChildren(MAPWALK_SKIP_WORLDS);
    // From "Door" to "door" no other entity comes into play. For a real change, the names in use
    // are collected before the first reference is replaced, since replacing could alter them.
    if (K_stricmp_fast(renaming.oldName, renaming.newName) != 0) { // else it is the same one that is meant
        CollectTargetNames(renaming.others);
        for (CMapNode* node : nodes)
            if (const auto* named = ElementCast<CMapEntityIONode>(node)) named->CollectTargetNames(renaming.others);
    }
    ReplaceTargetName(renaming);
    for (CMapNode* node : nodes) node->ReplaceTargetName(renaming);
    if (const CMapRootElement* root = GetRootElement(); root && root->m_Variables)
        root->m_Variables->ReplaceTargetName(renaming);
}

CMapNode* CMapWorld::FindNodeByReferenceID(uint64_t id) const {
    const auto found = m_NodesByReferenceID.find(id);
    return found == m_NodesByReferenceID.end() ? nullptr : g_pDataModel->GetElement<CMapNode>(found->second);
}

CMapNode* CMapWorld::FindNodeByID(int id) const {
    const auto found = m_NodesByID.find(id);
    return found == m_NodesByID.end() ? nullptr : g_pDataModel->GetElement<CMapNode>(found->second);
}

CMapNode* CMapWorld::FindNodeByName(const char* name) const {
    // An empty name is never looked up, so unnamed nodes can't be found by it.
    const auto found = *name ? m_NodesByName.find(LowerText(name)) : m_NodesByName.end();
    if (found == m_NodesByName.end()) return nullptr;
    auto* node = g_pDataModel->GetElement<CMapNode>(found->second);
    const bool isCurrent = node && K_stricmp_fast(node->GetName(), name) == 0; // it may have got another one
    return isCurrent ? node : nullptr;
}

// Its old name leads nowhere from now on.
void CMapWorld::OnNodeRenamed(const CMapNode& node) {
    // The old entry may remain in the table. FindNodeByName compares it with the node's present
    // name and rejects it.
    if (*node.GetName()) m_NodesByName.insert_or_assign(LowerText(node.GetName()), node.GetHandle());
}

// As mappers know it: after "door007" comes "door8".
template <class Test> static CUtlString CountNameUp(const std::string& name, const Test& isTaken) {
    if (!isTaken(name)) return name;
    // For a name of digits only, nothing is found and npos + 1 wraps to 0, so the whole name is
    // the number. Without digits at the end, counting starts from 0.
    const size_t digits = name.find_last_not_of("0123456789") + 1;
    const auto compose = [&](int64_t number) { return name.substr(0, digits) + std::to_string(number); };
    return compose(FindFreeNumber(std::max(K_atoi(name.substr(digits)), 0),
                                  [&](int64_t number) { return isTaken(compose(number)); }));
}

CUtlString CMapWorld::MakeUniqueNodeName(const char* name) const {
    return CountNameUp(name, [this](const std::string& wanted) { return FindNodeByName(wanted.c_str()) != nullptr; });
}

// Compares with the reserved names and those in this world, not with those inside prefabs. All are
// put in lower case, so "Door1" also blocks "door1".
CUtlString CMapWorld::MakeUniqueEntityName(const char* name, std::span<const CUtlString> reserved) const {
    std::unordered_set<std::string> taken;
    for (const CUtlString& text : reserved) taken.insert(LowerText(text));
    for (const CMapGameDataNode* node : GetAllChildrenOfType<CMapGameDataNode>(MAPWALK_SKIP_WORLDS))
        taken.insert(LowerText(node->GetTargetName()));
    return CountNameUp(*name ? name : "entity",
                       [&](const std::string& wanted) { return taken.contains(LowerText(wanted)); });
}

// Goes one level deep; FindEntities gets further down by calling it for each world found. A map
// shown by several instances is listed once.
CUtlVector<CMapWorld*> CMapWorld::GetSubWorlds(bool onlyVisible) const {
    CUtlVector<CMapWorld*> worlds;
    const auto add = [&](const CMapWorld& top) {
        for (CMapNode* node : top.GetAllChildren(MAPWALK_SKIP_WORLDS))
            if (CMapWorld* world = onlyVisible && !node->IsVisible() ? nullptr : GetMapShownBy(*node);
                world && !std::ranges::count(worlds, world))
                worlds.push_back(world);
    };
    add(*this);
    const CMapDoc* document = GetMapDoc();
    if (document && document->GetWorld() == this)
        for (const CMapWorld* beside : document->GetServiceWorlds()) add(*beside);
    return worlds;
}

CMapWorldRayTracing& CMapWorld::GetRayTracing() {
    if (!m_pRayTracing) m_pRayTracing = std::make_unique<CMapWorldRayTracing>(*this);
    return *m_pRayTracing;
}

void CMapWorld::OnNodeChangedInWorld(const CMapNode& node) {
    // Without ray tracing there is nothing to mark: GetRayTracing creates it from the world on
    // first use.
    if (m_pRayTracing) m_pRayTracing->MarkChanged(node);
    const CMapDoc* document = GetMapDoc();
    if (document && document->GetSimulation()) document->GetSimulation()->OnNodeChanged(node);
}

// Own matches come first in tree order, then those of each inner world, searched with the same
// flags and test.
template <class Test>
static CUtlVector<CMapGameDataNode*> FindEntities(const CMapWorld& world, uint32_t flags, const Test& test) {
    const bool onlyVisible = flags & CMapWorld::FIND_VISIBLE;
    CUtlVector<CMapGameDataNode*> found;
    for (auto* node : world.GetAllChildrenOfType<CMapGameDataNode>(MAPWALK_SKIP_WORLDS))
        if ((!onlyVisible || node->IsVisible()) && test(*node)) found.push_back(node);
    if (flags & CMapWorld::FIND_IN_PREFABS)
        for (const CMapWorld* inner : world.GetSubWorlds(onlyVisible))
            for (CMapGameDataNode* node : FindEntities(*inner, flags, test)) found.push_back(node);
    return found;
}

CUtlVector<CMapGameDataNode*> CMapWorld::FindEntitiesByName(const char* name, uint32_t flags) const {
    // The cache has only exact names of this world, so wildcards and flags need a full walk.
    if (flags || std::string_view(name).find('*') != std::string_view::npos)
        return FindEntities(*this, flags, [name](const CMapGameDataNode& node) {
            // Entities without a name are left out even for "*".
            return *node.GetTargetName() && K_CompareNameWithWildcards(name, node.GetTargetName()) == 0;
        });
    // Built on the first question and kept until ForgetEntityNames. Whoever changes an entity's
    // name has to call that, or the old name is still found.
    if (!m_EntitiesByName) {
        m_EntitiesByName.emplace();
        for (const auto* node : GetAllChildrenOfType<CMapGameDataNode>(MAPWALK_SKIP_WORLDS))
            if (*node->GetTargetName())
                (*m_EntitiesByName)[LowerText(node->GetTargetName())].push_back(node->GetHandle());
    }
    CUtlVector<CMapGameDataNode*> entities;
    if (const auto found = m_EntitiesByName->find(LowerText(name)); found != m_EntitiesByName->end())
        for (const DmElementHandle_t handle : found->second)
            if (auto* entity = g_pDataModel->GetElement<CMapGameDataNode>(handle)) entities.push_back(entity);
    return entities;
}

CUtlVector<CMapGameDataNode*> CMapWorld::FindEntitiesByClass(const char* gameClass, uint32_t flags) const {
    return FindEntities(
        *this, flags, [gameClass](const CMapGameDataNode& node) { return node.GameClassMatches(gameClass); });
}

CUtlVector<CMapGameDataNode*> CMapWorld::FindEntitiesByKeyValue(const char* key, const char* value,
                                                                uint32_t flags) const {
    return FindEntities(*this, flags, [&](const CMapGameDataNode& node) {
        // Null means that the entity lacks the key. Without a value to compare, having the key is
        // enough.
        const char* stored = node.GetKeyValue(key);
        return stored && (!value || K_stricmp_fast(stored, value) == 0);
    });
}

bool CMapWorld::WriteEntityKeyValues(KeyValues& keys) const {
    keys.SetString("classname", GetGameClassName());
    // Connections are left out in any letter case, so they don't end up as a plain key.
    for (const auto& [key, value] : GetAllKeyValues())
        if (K_stricmp_fast(key, "connections") != 0) SetEntityKey(keys, key, value);
    WriteNestedKeys(keys);
    if (GetMapUsageType() == "background") keys.SetInt("backgroundMap", 1);
    return true;
}
