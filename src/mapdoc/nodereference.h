#pragma once
// A member of a node that names another node of its map. It finds the node again in files and copies.
//
//     FIELD(CUtlVector<CMapNodeReference>, m_Sources, {}, .key = "sources", .label = "Sources")
//     …
//     for (const CMapNodeReference& source : m_Sources)
//         if (auto* lamp = source.Find<CMapLamp>(*this)) …

#include "mapdoc/mapworld.h"

struct CMapNodeReference {
    FIELDS(CMapNodeReference)
    FIELD(CUtlString, m_Name, {}, .key = "referenceName", .label = "Name", .hidden = true)
    FIELD(uint64_t, m_nTargetReferenceID, 0, .key = "targetReferenceID", .label = "Target", .hidden = true) // 0: none
    END_FIELDS

    // In the owner's world, or those around it. Null when there is none, or when it is of another class.
    template <class Node = CMapNode> Node* Find(const CMapNode& owner) const {
        return ElementCast<Node>(FindNode(owner));
    }
    void SetTarget(const CMapNode* node) { m_nTargetReferenceID = node ? uint64_t(node->m_nReferenceID) : 0; }
    // By the number that users see. Without such a node, the reference is empty.
    void SetTargetNodeID(const CMapNode& owner, int id);
    // For CMapNode::RemapReferences.
    void Remap(const CMapNode::CloneMap& clones, bool dropOthers);

    bool operator==(const CMapNodeReference&) const = default;

private:
    CMapNode* FindNode(const CMapNode& owner) const;
};
