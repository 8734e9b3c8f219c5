/*
 * Turns a stored reference ID into a node, looking in the owner's world first and then outwards,
 * and translates between that ID and the number that the user picks. Without an owner that still
 * exists, the number reads as 0 and setting it does nothing.
 */
#include "mapdoc/nodereference.h"

CLASS(CMapNodeReference, void, .elementLabel = CALL(CMapNodeReference::GetElementLabel))

CMapNode* CMapNodeReference::FindNode(const CMapNode& owner) const {
    if (m_nTargetReferenceID)
        for (const CMapWorld* world = owner.GetOwningWorld(); world; world = world->GetParentWorld())
            if (CMapNode* node = world->FindNodeByReferenceID(m_nTargetReferenceID)) return node;
    return nullptr;
}

int CMapNodeReference::GetTargetNodeID() const {
    const auto* owner = g_pDataModel->GetElement<CMapNode>(m_hOwner);
    const CMapNode* target = owner ? FindNode(*owner) : nullptr;
    return target ? int(target->m_nNodeID) : 0;
}

void CMapNodeReference::SetTargetNodeID(const int& id) {
    const auto* owner = g_pDataModel->GetElement<CMapNode>(m_hOwner);
    if (const CMapWorld* world = owner ? owner->GetOwningWorld() : nullptr) SetTarget(world->FindNodeByID(id));
}

void CMapNodeReference::Remap(const CMapNode::CloneMap& clones, bool dropOthers) {
    if (!m_nTargetReferenceID) return;
    // Returns at the first match, so the new ID is never compared with the remaining sources.
    for (const auto& [source, clone] : clones)
        if (source->m_nReferenceID == m_nTargetReferenceID) return SetTarget(clone);
    if (dropOthers) m_nTargetReferenceID = 0;
}
