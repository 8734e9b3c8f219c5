/*
 * Sorts the nodes of a map into named groups by filters, and decides which nodes are hidden
 * because a group is switched off. The constructor fills the list of groups from a table and then
 * from the game's data; after that only their visibility changes. SetGroupVisible flips a flag and
 * queues a refresh, and IsNodeShown gives the answer for a node. Events about added, removed or
 * changed nodes come in through the registrations and go out again as kContentsChanged for the
 * groups concerned.
 */
#include "mapdoc/selection/visibilitygroups.h"

#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/resources.h"
#include "morv0/logging.h"

using Filter = CAutoVisGroupMgr::Filter;

// Rows with the same group add up, and the parent counts only in the row that creates the group.
// An exception beats the filters: an entity tagged PropStatic is in "Static Props" but not in
// "Entities". "World" has no row of its own here, so it serves only to hide the groups below it.
static constexpr struct {
    const char *group, *parent;
    Filter::Kind kind;
    const char* name;
    bool isException = false;
} kDefaultFilters[] = {{"Entities", "", Filter::NodeClass, "CMapEntity"},
                       {"Entities", "", Filter::EntityTag, "PropStatic", true},
                       {"Tool Brushes", "", Filter::ToolsMaterial, ""},
                       {"Static Props", "World", Filter::EntityTag, "PropStatic"},
                       {"Mesh Geometry", "World", Filter::NodeClass, "CMapMesh"},
                       {"Static Overlays", "World", Filter::NodeClass, "CMapStaticOverlay"},
                       {"Tile Meshes", "World", Filter::NodeClass, "CMapTileMesh"},
                       {"Instances", "", Filter::NodeClass, "CMapInstance"},
                       {"Instances", "", Filter::NodeClass, "CMapPrefab", true},
                       {"Prefabs", "", Filter::NodeClass, "CMapPrefab"},
                       {"Visibility Data", "", Filter::NodeClass, "CMapVisData"},
                       {"Locators", "", Filter::NodeClass, "CMapLocator"},
                       {"Smart Props", "", Filter::NodeClass, "CMapSmartProp"},
                       {"Probe Boxes", "Drisk Audio", Filter::NodeClass, "CDriskAudioProbeBoxNode"},
                       {"Probes", "Drisk Audio", Filter::NodeClass, "CDriskAudioProbeNode"}};

// The callbacks get a bare pointer to this object. The registrations are its last members and so
// are destroyed first, while the groups that the callbacks read still exist.
CAutoVisGroupMgr::CAutoVisGroupMgr(CMapDoc& document)
    : m_Document(document), m_OnAdded(document.GetEventDispatcher(), kObjectAdded, {this, &OnTreeChanged}),
      m_OnRemoved(document.GetEventDispatcher(), kObjectRemoved, {this, &OnTreeChanged}),
      m_OnClass(document.GetEventDispatcher(), kMapNodeAttributeListChanged,
                {this,
                 [](void* self, const void* node) { // an entity may be of another class, whose tags are others
                     if (const auto* entity =
                             ElementCast<CMapGameDataNode>(static_cast<CMapNode*>(const_cast<void*>(node))))
                         static_cast<CAutoVisGroupMgr*>(self)->OnNodeChanged(*entity, {Filter::EntityTag});
                 }}),
      m_OnAssets(document.GetEventDispatcher(), kAssetReferencesChanged,
                 {this, [](void* self, const void* node) {
                      if (node) // else whole trees have come or gone
                          static_cast<CAutoVisGroupMgr*>(self)->OnNodeChanged(
                              *static_cast<const CMapNode*>(node), {Filter::ToolsMaterial, Filter::AssetTag});
                  }}) {
    for (const auto& row : kDefaultFilters) {
        // The reference is used at once and not kept, since adding the next group may move the
        // whole vector.
        Group& group = FindOrCreateGroup(row.group, row.parent);
        (row.isException ? group.exceptions : group.filters).push_back({row.kind, row.name});
    }
    // Comes after the defaults, so a game that names one of those groups adds filters to it but
    // can't give it another parent.
    AddGroupsOfGame();
}

CAutoVisGroupMgr* CMapDoc::GetAutoVisGroups() const {
    return GetService<CAutoVisGroupMgr>(MapDocService::AutoVisGroups);
}

std::unique_ptr<IMapDocService> CreateAutoVisGroupMgr(CMapDoc& document) {
    return document.IsFullEditorDocument() ? std::make_unique<CAutoVisGroupMgr>(document) : nullptr;
}

void CAutoVisGroupMgr::AddGroupsOfGame() {
    for (const CFGDVisGroupFilter& filter : GetEditorOptions().GetGameData().m_VisGroupFilters) {
        const KeyValues3& keys = filter.specification;
        const bool isMaterial = filter.type == CFGDVisGroupFilter::TOOLS_MATERIAL;
        const CUtlString group = keys.GetMemberString("group"),
                         name = keys.GetMemberString(isMaterial ? "material" : "tag");
        // A material filter without a name must not get through, as HasToolsMaterial would take it
        // to mean all materials for tools.
        if (group.IsEmpty() || name.IsEmpty()) continue;
        Filter added{isMaterial ? Filter::ToolsMaterial : Filter::EntityTag, name};
        if (filter.type == CFGDVisGroupFilter::ASSET_TAG) {
            if (!g_pAssetSystem) continue;
            // The tag is looked up once here, so that testing a node later compares numbers and
            // not names. A tag that the asset system doesn't know is reported and its filter left
            // out.
            added = {Filter::AssetTag, name, g_pAssetSystem->FindTag(name.c_str())};
            if (added.assetTag == INVALID_ASSET_TAG) {
                Warning("Failed to add filter for asset tag %s, unknown tag.\n", name.c_str());
                continue;
            }
        }
        FindOrCreateGroup(group, keys.GetMemberString("parent_group")).filters.push_back(added);
    }
}

// --- Groups ---------------------------------------------------------------------------------------------

const CAutoVisGroupMgr::Group* CAutoVisGroupMgr::FindGroup(TextView name) const {
    const auto found =
        std::ranges::find_if(m_Groups, [&](const Group& group) { return !K_stricmp_fast(group.name, name); });
    return found == m_Groups.end() ? nullptr : &*found;
}

// The parent is added before the group, so a parent stands earlier in the list than its children.
// An existing group keeps the parent it has: if A was made below B, a later request for B below A
// changes nothing. The chain of parents therefore can't form a loop. The reference is good until
// the next group is added.
CAutoVisGroupMgr::Group& CAutoVisGroupMgr::FindOrCreateGroup(const CUtlString& name, const CUtlString& parent) {
    if (const Group* group = FindGroup(name)) return const_cast<Group&>(*group);
    // A game may name a group as its own parent.
    const bool hasParent = !parent.IsEmpty() && K_stricmp_fast(parent, name) != 0;
    if (hasParent) FindOrCreateGroup(parent, {});
    return m_Groups.emplace_back(Group{name, hasParent ? parent : CUtlString(), {}, {}});
}

// The recursion ends because FindOrCreateGroup lets no group be its own ancestor.
bool CAutoVisGroupMgr::IsGroupVisible(const Group& group) const {
    const Group* parent = group.parent.IsEmpty() ? nullptr : FindGroup(group.parent);
    return group.isVisible && (!parent || IsGroupVisible(*parent));
}

bool CAutoVisGroupMgr::SetGroupVisible(TextView name, bool visible) {
    const Group* group = FindGroup(name);
    if (!group) return false;
    // Only this group's own flag changes. Hiding "World" hides "Static Props" through
    // IsGroupVisible, and showing "World" again brings back whatever state "Static Props" had by
    // itself.
    const_cast<Group*>(group)->isVisible = visible;
    m_bAnyHidden = std::ranges::any_of(m_Groups, [](const Group& other) { return !other.isVisible; });
    m_Document.QueueVisibilityRefresh(nullptr);
    return true;
}

// --- Nodes ----------------------------------------------------------------------------------------------

static bool HasToolsMaterial(const CMapNode& node, const CUtlString& wanted) {
    static constexpr std::string_view kFolder = "materials/tools/";
    const auto* mesh = ElementCast<CMapMesh>(const_cast<CMapNode*>(&node));
    if (!mesh) return false;
    return std::ranges::any_of(mesh->GetPolyMesh().GetMaterialSlots(), [&](const CTolmerPolyMesh::MaterialSlot& slot) {
        // The folder may stand anywhere in the name. For "materials/tools/clip.kmat" it is found
        // at 0, and what follows its 16 characters, "clip.kmat", must equal the wanted name in
        // full, with its extension but in any letter case.
        const size_t folder = K_stristr_fast(slot.name, kFolder);
        if (folder == std::string_view::npos) return false;
        return wanted.IsEmpty() || !K_stricmp_fast(std::string_view(slot.name).substr(folder + kFolder.size()), wanted);
    });
}

static bool UsesAssetWithTag(const CMapNode& node, AssetTag_t tag) {
    if (!g_pAssetSystem) return false;
    // Gathers the resources that the node uses. One with the tag is enough, and a resource without
    // an asset doesn't count.
    CMapResourceRegistrationTable table;
    const_cast<CMapNode&>(node).ProcessResources(table); // which changes nothing with this table
    return std::ranges::any_of(table.GetResources(), [tag](const auto& resource) {
        const IAsset* asset = g_pAssetSystem->FindAsset(resource.name.Get());
        return asset && asset->HasTag(tag);
    });
}

static bool Accepts(const Filter& filter, const CMapNode& node) {
    switch (filter.kind) {
    case Filter::NodeClass:
        // Walks up the base classes, so a filter also accepts nodes of derived classes. That is
        // why a group may need an exception for one of them.
        for (const ClassInfo* info = &node.GetClassInfo(); info; info = info->base)
            if (TextView(info->Name()) == filter.name) return true;
        return false;
    case Filter::EntityTag: {
        const auto* entity = ElementCast<CMapGameDataNode>(const_cast<CMapNode*>(&node));
        // The order matters: a node may have no game class, which has to be ruled out before its
        // tags are asked for. The world itself doesn't count as an entity.
        return entity && !entity->IsWorld() && entity->GetGameClass() && entity->GetGameClass()->HasTag(filter.name);
    }
    case Filter::ToolsMaterial: return HasToolsMaterial(node, filter.name);
    case Filter::AssetTag: return UsesAssetWithTag(node, filter.assetTag);
    }
    return false;
}

bool CAutoVisGroupMgr::Contains(const Group& group, const CMapNode& node) const {
    const auto accepts = [&node](const Filter& filter) { return Accepts(filter, node); };
    // Looks at the group's own filters and not at those of its children, so a group without
    // filters contains nothing.
    return std::ranges::any_of(group.filters, accepts) && std::ranges::none_of(group.exceptions, accepts);
}

// The grid that shows the tiles is what counts.
static bool IsInGroups(const CMapNode& node) {
    const CMapWorld* world = node.GetOwningWorld();
    // A node in a world with tile objects, or one that is a proxy, belongs to no group here:
    // IsNodeShown doesn't hide it and TellGroupsOf passes it over. Contains doesn't check this
    // itself.
    return !(world && world->HasTileObjects()) && node.GetInstanceKind() != MapInstanceKind::Proxy;
}

bool CAutoVisGroupMgr::IsNodeShown(const CMapNode& node) const {
    // One hidden group is enough to hide a node, even if it is in visible ones too. The flag
    // spares the filters while nothing is hidden; it covers hidden parents as well, since they are
    // groups in the same list.
    return !m_bAnyHidden || !IsInGroups(node) || std::ranges::none_of(m_Groups, [&](const Group& group) {
        return !IsGroupVisible(group) && Contains(group, node);
    });
}

void CAutoVisGroupMgr::OnTreeChanged(void* self, const void* node) {
    static_cast<CAutoVisGroupMgr*>(self)->TellGroupsOf(*static_cast<const CMapNode*>(node));
}

void CAutoVisGroupMgr::TellGroupsOf(const CMapNode& top) const {
    // The top node may be a mere container, so all nodes below it are tested as well. A group is
    // told once, however many of them it contains.
    CUtlVector<const CMapNode*> nodes{&top};
    for (const CMapNode* node : top.GetAllChildren()) nodes.push_back(node);
    for (const Group& group : m_Groups)
        if (std::ranges::any_of(nodes,
                                [&](const CMapNode* node) { return IsInGroups(*node) && Contains(group, *node); }))
            m_Document.FireEvent(kContentsChanged, &group);
}

// Tells the groups that have a filter or exception of these kinds, without asking whether they
// contain the node. One that it has just left would no longer accept it, but has to be told too.
void CAutoVisGroupMgr::OnNodeChanged(const CMapNode& node, std::initializer_list<Filter::Kind> kinds) const {
    const auto looksAtThem = [&](const Filter& filter) { return std::ranges::count(kinds, filter.kind) > 0; };
    for (const Group& group : m_Groups)
        if (std::ranges::any_of(group.filters, looksAtThem) || std::ranges::any_of(group.exceptions, looksAtThem))
            m_Document.FireEvent(kContentsChanged, &group);
    // With no group hidden, IsNodeShown is true for all nodes, so there is nothing to refresh.
    if (m_bAnyHidden) m_Document.QueueVisibilityRefresh(const_cast<CMapNode*>(&node));
}
