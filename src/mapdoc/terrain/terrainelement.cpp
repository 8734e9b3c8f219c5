/*
 * Resolves how terrain elements read one another and where they belong. An input stores a node ID
 * and an output name; FindSource looks the ID up among the elements of the same set, and FindLayer
 * asks that element for the layer behind the output. An element has no place of its own: it takes
 * the transform and bounds of the outermost terrain around it, and keeps a copy of that transform
 * to notice changes. Outside loading, a change to an element queues it for an update.
 */
#include "mapdoc/terrain/terrainelement.h"

#include "mapdoc/mapdoc.h"
#include "mapdoc/memberattributes.h"
#include "mapdoc/resources.h"
#include "mapdoc/terrain/group.h"
#include "mapdoc/terrain/prefab.h"
#include "mapdoc/terrain/terrain.h"

CLASS(CTerrainInput, void, .elementLabel = CALL(CTerrainInput::GetElementLabel))
CLASS(CMapTerrainElement, CMapNode)
CLASS(CMapTerrainFeature, CMapTerrainElement, .label = "Terrain Feature")

// --- Inputs ---------------------------------------------------------------------------------------------

CMapTerrainElement* CTerrainInput::FindSource(const CMapTerrainElement& owner) const {
    // IDs from 1 up name a source; 0 stands for none, as in the list of choices below.
    const CMapNode* set = m_nSourceNodeID > 0 ? owner.GetElementSet() : nullptr;
    const CMapWorld* world = set ? set->GetParentWorld() : nullptr;
    auto* source = world ? ElementCast<CMapTerrainElement>(world->FindNodeByID(m_nSourceNodeID)) : nullptr;
    // The world may have the ID in another group or terrain; such an element doesn't count as a
    // source.
    return source && source->GetElementSet() == set ? source : nullptr;
}

CMapTerrainLayer* CTerrainInput::FindLayer(const CMapTerrainElement& owner, int depth) const {
    constexpr int kDeepest = 64; // groups may lead back to themselves
    const CMapTerrainElement* source = depth < kDeepest ? FindSource(owner) : nullptr;
    // Each step to a source adds to the depth, so a circle of inputs ends with null instead of
    // endless recursion.
    return source ? source->FindOutput(m_SourceOutputName.Get(), depth + 1) : nullptr;
}

void CTerrainInput::Connect(const CMapTerrainElement& source, const char* output) {
    m_nSourceNodeID = source.m_nNodeID;
    m_SourceOutputName = output;
}

bool CTerrainInput::HasSourceOf(const CTerrainInput& other) const {
    return m_nSourceNodeID == other.m_nSourceNodeID &&
           K_stricmp_fast(m_SourceOutputName, other.m_SourceOutputName) == 0;
}

void CTerrainInput::TakeSource(const CTerrainInput& other) {
    if (HasSourceOf(other)) return;
    m_nSourceNodeID = other.m_nSourceNodeID;
    m_SourceOutputName = other.m_SourceOutputName;
}

// The input stands in the element that the path's root is.
static const CMapTerrainElement* FindOwner(const ToolAttrPath& path) {
    // Null when the root is something else; both lists of choices below allow for that.
    return dynamic_cast<const CMapTerrainElement*>(path.m_pRoot);
}

const ToolAttrHooks g_TerrainSourceChoices{
    .textChoices = [](void*, const ToolAttrPath& path, IBaseToolAttr*, CUtlVector<ToolAttrStringChoice_t>& choices) {
        choices.push_back({"0", "None", {}});
        const CMapTerrainElement* owner = FindOwner(path);
        for (const CMapTerrainElement* element : GetTerrainElements(owner ? owner->GetElementSet() : nullptr, false)) {
            // An element isn't offered to itself, and one without outputs has nothing to read. A
            // layer with ID 12 and the name Hills is listed as "(12) Hills" with the value 12.
            if (element == owner || !element->HasOutputs()) continue;
            const int id = element->m_nNodeID;
            choices.push_back({CUtlString::CreateFormatted("%i", id),
                               CUtlString::CreateFormatted("(%i) %s", id, element->GetGraphName().Get()),
                               {}});
        }
        return true;
    }};

const ToolAttrHooks g_TerrainOutputChoices{
    .textChoices = [](void*, const ToolAttrPath& path, IBaseToolAttr*, CUtlVector<ToolAttrStringChoice_t>& choices) {
        const CMapTerrainElement* owner = FindOwner(path);
        const auto* input = static_cast<const CTerrainInput*>(path.m_pObject);
        const CMapTerrainElement* source = owner && input ? input->FindSource(*owner) : nullptr;
        CUtlVector<CUtlString> names;
        if (source) source->GetOutputNames(names);
        for (const CUtlString& name : names) choices.push_back({name, name, {}});
        return true;
    }};

// --- Names ----------------------------------------------------------------------------------------------

void CMapTerrainElement::OnMemberChanged(const void* member) {
    CMapNode::OnMemberChanged(member);
    // The document is looked up only for a change of the name, so other members fire nothing here.
    const CMapDoc* document = member == &m_DisplayName ? GetMapDoc() : nullptr;
    if (document) document->FireEvent(kMapNodeDescriptionChanged, this);
}

CUtlString CMapTerrainElement::GetGraphName() const {
    const char* type = GetClassInfo().options.label;
    return !m_DisplayName.IsEmpty() ? m_DisplayName : CUtlString(type ? type : "");
}

CUtlString CMapTerrainElement::GetDisplayName() const {
    const std::string type = CMapNode::GetDisplayName();
    return m_DisplayName.IsEmpty() ? type : type + ": " + m_DisplayName;
}

// --- Where it belongs -----------------------------------------------------------------------------------

CMapNode* GetNodeAroundInTerrain(const CMapNode& node) {
    const auto* terrain = ElementCast<CMapTerrain>(const_cast<CMapNode*>(&node));
    // From a terrain shown by a prefab, the way up continues at that prefab in the other map, not
    // at the terrain's parent in its own.
    CMapNode* prefab = terrain ? terrain->GetPrefab() : nullptr;
    return prefab ? prefab : node.GetParent();
}

CMapTerrain* CMapTerrainElement::GetTerrain() const {
    CMapTerrain* terrain = nullptr;
    // Climbs to the top and keeps the last terrain found, so elements inside a prefab belong to
    // the terrain that the prefab stands in.
    for (CMapNode* node = GetParent(); node; node = GetNodeAroundInTerrain(*node))
        if (auto* found = ElementCast<CMapTerrain>(node)) terrain = found;
    return terrain;
}

const CMapNode* CMapTerrainElement::GetElementSet() const {
    // Follows plain parents, so unlike GetTerrain it doesn't leave the map through a prefab, and
    // it stops at the nearest terrain or group.
    for (CMapNode* node = GetParent(); node; node = node->GetParent())
        if (ElementCast<CMapTerrain>(node) || ElementCast<CMapTerrainGroup>(node)) return node;
    return nullptr;
}

bool CMapTerrainElement::AcceptsChild(const CMapNode& child) const {
    // Only an element that is its own content node takes other elements; one whose content lies
    // elsewhere or is missing refuses them.
    return GetContentNode() == this || !child.IsA(CMapTerrainElement::s_classInfo);
}

void CMapTerrainElement::GetSourceLayers(CUtlVector<CMapTerrainLayer*>& layers) {
    CUtlVector<CTerrainInput*> inputs;
    GetInputs(inputs);
    // Adds one entry for each input, null where nothing is found; UpdateTerrainElements compares
    // these lists position by position.
    for (const CTerrainInput* input : inputs) layers.push_back(input->FindLayer(*this));
}

bool CMapTerrainElement::HasOutputs() const {
    CUtlVector<CUtlString> names;
    GetOutputNames(names);
    return !names.empty();
}

CUtlVector<CMapTerrainElement*> GetTerrainElements(const CMapNode* node, bool nested) {
    CUtlVector<CMapTerrainElement*> elements;
    const auto add = [&](auto& self, const CMapNode& parent) -> void {
        parent.ForEachChildNode([&](CMapNode& child) {
            auto* element = ElementCast<CMapTerrainElement>(&child);
            if (!element) return;
            elements.push_back(element);
            // An element comes before what it contains. The content is what GetContentNode gives,
            // so a prefab yields the elements of the terrain it shows.
            if (const CMapNode* content = nested ? element->GetContentNode() : nullptr) self(self, *content);
        });
    };
    if (node) add(add, *node);
    return elements;
}

bool CMapTerrainElement::UpdateTerrainTransform() {
    const CMapTerrain* terrain = GetTerrain();
    const TerrainTransform_t now =
        terrain ? TerrainTransform_t{terrain->GetOrigin(), terrain->GetAngles(), terrain->GetScales()}
                : TerrainTransform_t();
    if (now == m_TerrainTransform) return false;
    // Stored before the call, so that the handler finds the new transform in the member and gets
    // the old one as its argument.
    const TerrainTransform_t before = std::exchange(m_TerrainTransform, now);
    OnTerrainTransformChanged(before);
    InvalidateBounds();
    return true;
}

void CMapTerrainElement::OnParentChanged() {
    UpdateTerrainTransform();
    // Elements inside have kept their own parents, yet their outermost terrain may be another one
    // now.
    for (CMapTerrainElement* inside : GetTerrainElements(GetContentNode(), true)) inside->UpdateTerrainTransform();
}

matrix3x4_t CMapTerrainElement::GetTransformMatrix() const {
    const CMapTerrain* terrain = GetTerrain();
    return terrain ? terrain->GetTransformMatrix() : g_MatrixIdentity;
}

void CMapTerrainElement::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    // Without a terrain, both boxes are left as the caller passed them.
    if (const CMapTerrain* terrain = GetTerrain()) terrain->ComputeOwnBounds(world, local);
}

// --- Changes --------------------------------------------------------------------------------------------

void CMapTerrainElement::PostLoadFromFile() {
    CMapNode::PostLoadFromFile();
    // Whatever a file holds here is reset, since the place comes from the terrain.
    m_vecOrigin = {};
    m_angAngles = {};
    m_vecScales = {1, 1, 1};
}

void CMapTerrainElement::OnAddedToWorld(CMapWorld* world) {
    CMapNode::OnAddedToWorld(world);
    UpdateTerrainTransform();
    QueueUpdate();
}

// Editors, undo and copies all come by here.
void CMapTerrainElement::OnNodeChanged(MapNodeChange_t change) {
    CMapNode::OnNodeChanged(change);
    // Nothing is queued here while loading; OnAddedToWorld queues an update regardless.
    if (!IsLoading()) QueueUpdate();
}

std::vector<AABB_t> TerrainUpdateRecord_t::GetSourceRegions() const {
    std::vector<AABB_t> regions;
    for (const TerrainUpdateRecord_t* source : sources)
        regions.insert(regions.end(), source->dirtyRegions.begin(), source->dirtyRegions.end());
    return regions;
}

void CMapTerrainElement::RemapReferences(const CloneMap& clones, bool dropOthers) {
    std::unordered_map<int, int> ids;
    for (const auto& [source, clone] : clones) ids[source->m_nNodeID] = clone->m_nNodeID;
    CUtlVector<CTerrainInput*> inputs;
    GetStoredInputs(inputs);
    MarkModified();
    // If node 5 was cloned as 12, an input reading 5 now reads 12; one reading 7, which wasn't
    // cloned, keeps it unless dropOthers is set.
    for (CTerrainInput* input : inputs)
        if (const auto found = ids.find(input->m_nSourceNodeID); found != ids.end())
            input->m_nSourceNodeID = found->second;
        else if (dropOthers)
            input->Disconnect();
    OnNodeChanged(MAPNODE_DATA_CHANGED);
}

void CMapTerrainElement::ProcessResources(IMapResourceReplacementTable& table) {
    CMapNode::ProcessResources(table);
    ForEachMember(*this, [&](const FieldInfo& field, char* part) {
        if (field.property || field.options.editor != EDIT_RESOURCE || field.type->kind != TypeKind::Text) return;
        // The offset counts from the part that holds the field, which needn't be the element
        // itself. The cast relies on the check for a text type above.
        auto& member = *reinterpret_cast<CUtlString*>(part + field.offset);
        CUtlString name = member;
        // Works on a copy, so the element is marked and told only when this returns true.
        if (!ProcessResourceText(table, MAPRESOURCE_USED, name)) return;
        MarkModified();
        member = name;
        OnNodeChanged(MAPNODE_CHANGED);
    });
}
