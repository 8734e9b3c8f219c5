#include "mapdoc/nodereference.h"

CLASS(CMapNodeReference, void)

CMapNode* CMapNodeReference::FindNode(const CMapNode& owner) const {
    if (m_nTargetReferenceID)
        for (const CMapWorld* world = owner.GetOwningWorld(); world; world = world->GetParentWorld())
            if (CMapNode* node = world->FindNodeByReferenceID(m_nTargetReferenceID)) return node;
    return nullptr;
}

void CMapNodeReference::SetTargetNodeID(const CMapNode& owner, int id) {
    if (const CMapWorld* world = owner.GetOwningWorld()) SetTarget(world->FindNodeByID(id));
}

void CMapNodeReference::Remap(const CMapNode::CloneMap& clones, bool dropOthers) {
    if (!m_nTargetReferenceID) return;
    for (const auto& [source, clone] : clones)
        if (source->m_nReferenceID == m_nTargetReferenceID) return SetTarget(clone);
    if (dropOthers) m_nTargetReferenceID = 0;
}
