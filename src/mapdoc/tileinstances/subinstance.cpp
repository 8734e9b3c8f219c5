/*
 * Shows one node of a prefab's map, found there by its ID, and can bend it by a deformation.
 * ResolveTarget looks the node up again when the prefab or the ID changes, when the instance
 * enters a document and when a node it depends on changes. If SetOwner has named an owner, hits
 * and IDs are reported in terms of that owner, its set and its item; otherwise the base class
 * answers.
 */
#include "mapdoc/tileinstances/subinstance.h"

#include "mapdoc/hittest.h"

CLASS(CMapPrefabSubInstance, CMapInstance)

void CMapPrefabSubInstance::OnConstruction() {
    CMapInstance::OnConstruction();
    m_Target.GetAttribute()->AddFlag(DMATTRIBUTE_NOT_SAVED); // it is in another file
}

void CMapPrefabSubInstance::ResolveTarget() {
    CMapPrefab* prefab = m_TargetPrefab;
    // Registers even if the prefab has no world yet: its next change then leads to
    // OnNodeItDependsOnChanged, which tries again.
    if (prefab && GetMapDoc()) prefab->AddDependentNode(this);
    const CMapWorld* world = prefab ? prefab->GetTargetWorld() : nullptr;
    CMapNode* target = world && m_nTargetNodeID > 0 ? world->FindNodeByID(m_nTargetNodeID) : nullptr;
    if (target != GetTarget()) SetTarget(target);
}

void CMapPrefabSubInstance::SetDeformation(std::shared_ptr<const TileDeformation_t> deformation) {
    // Two deformations are compared by value, so an equal one in another object causes no change.
    // If either is null, the pointers are compared: null and null are the same.
    const bool isSame = m_pDeformation && deformation ? *m_pDeformation == *deformation : m_pDeformation == deformation;
    m_pDeformation = std::move(deformation);
    if (!isSame) OnNodeChanged(MAPNODE_CHANGED);
}

// Props, which aren't bent with the meshes beside them.
static AABB_t GetBoundsOfProps(CMapNode& shown) {
    AABB_t bounds;
    VisitSeenNodes(shown, [&](CMapNode& node, const CMapInstancePath&, const matrix3x4_t& toShown) {
        if (!node.IsVisible()) return false;
        AABB_t own, others, placed;
        // Meshes are left out, since the caller covers them with the bent box. Helpers still count
        // for each visible node.
        if (!node.GetMeshNode() && !node.IsInstance()) node.ComputeOwnBounds(own, others);
        for (const auto& helper : node.GetHelpers()) helper->AddBounds(others, own, others, others);
        if (!own.IsValid()) return true;
        TransformAABB(toShown, own.m_vMinBounds, own.m_vMaxBounds, placed.m_vMinBounds, placed.m_vMaxBounds);
        bounds.AddBox(placed);
        return true;
    });
    return bounds;
}

void CMapPrefabSubInstance::AddInstanceContentBounds(AABB_t& full) const {
    CMapNode* target = GetTarget();
    if (!m_pDeformation || !target || !target->GetSeenBounds().IsValid())
        return CMapInstance::AddInstanceContentBounds(full);
    matrix3x4_t back;
    ConcatTransforms(GetContentTransform(), m_pDeformation->back, back);
    full.AddBox(DeformBox(m_pDeformation->frame, m_pDeformation->intoTile, back, target->GetSeenBounds()));
    // Props keep their shape and may stick out of the bent box, so they get a second box, placed
    // by the content transform alone.
    const AABB_t props = GetBoundsOfProps(*target);
    if (!props.IsValid()) return;
    AABB_t placed;
    TransformAABB(
        GetContentTransform(), props.m_vMinBounds, props.m_vMaxBounds, placed.m_vMinBounds, placed.m_vMaxBounds);
    full.AddBox(placed);
}

void CMapPrefabSubInstance::SetOwner(DmElementHandle_t owner, int set, int item) {
    m_hOwner = owner;
    m_nSet = set;
    m_nItem = item;
}

CMapNode* CMapPrefabSubInstance::GetSeenParent() const {
    // The owner is looked up by its handle each time, so one that no longer exists gives null and
    // the parent takes its place.
    auto* owner = g_pDataModel->GetElement<CMapNode>(m_hOwner);
    return owner ? owner : GetParent();
}

void CMapPrefabSubInstance::TakeHit(HitTestResult_t& hit) {
    CMapInstance::TakeHit(hit);
    auto* owner = g_pDataModel->GetElement<CMapNode>(m_hOwner);
    if (!owner) return;
    hit.owner = owner;
    hit.part = uint32_t(m_nSet);
}

void CMapPrefabSubInstance::AppendIDs(std::vector<int>& ids) const {
    const auto* owner = g_pDataModel->GetElement<CMapNode>(m_hOwner);
    if (!owner) return CMapInstance::AppendIDs(ids);
    // Replaces what the list had. Owner 12, set 3 and item 0 give {12, 3, 0}; if the owner's map
    // is placed by a prefab with ID 7, the loop makes it {7, 12, 3, 0}, and so on outwards. Where
    // several prefabs place the same map, the first one counts.
    ids = {owner->m_nNodeID, m_nSet, m_nItem};
    // Other maps may have the same numbers.
    for (const CMapWorld* world = owner->GetParentWorld(); world;) {
        const CUtlVector<CMapInstance*> prefabs = world->GetReferencingInstances(MAPINSTANCE_REGULAR);
        if (prefabs.empty()) return;
        ids.insert(ids.begin(), prefabs[0]->m_nNodeID);
        world = prefabs[0]->GetParentWorld();
    }
}

std::vector<int> CMapPrefabSubInstance::GetFullIDs() const {
    const auto* owner = dynamic_cast<const IMapTileOwner*>(g_pDataModel->GetElement(m_hOwner));
    return owner ? owner->GetTilePartIDs(m_nSet, m_nItem) : CMapInstance::GetFullIDs();
}

void CMapPrefabSubInstance::OnAttributeChanged(CDmAttribute* attribute) {
    CMapInstance::OnAttributeChanged(attribute);
    const bool isOfTarget = attribute == m_TargetPrefab.GetAttribute() || attribute == m_nTargetNodeID.GetAttribute();
    // While a file is read, the prefab and the ID may not both be there yet; OnAddedToMapDoc
    // resolves the target later.
    if (isOfTarget && !g_pDataModel->IsUnserializing()) ResolveTarget();
}

void CMapPrefabSubInstance::OnAddedToMapDoc(CMapDoc* document) {
    CMapInstance::OnAddedToMapDoc(document);
    ResolveTarget();
}

void CMapPrefabSubInstance::OnNodeItDependsOnChanged(CMapNode* node, MapNodeChange_t change) {
    CMapInstance::OnNodeItDependsOnChanged(node, change);
    const CDisableUndo disableUndo; // it follows what has been recorded
    ResolveTarget();
}
