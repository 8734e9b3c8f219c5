#pragma once
// A member of a node that names another node of its map. It finds the node again in files and copies.
//
//     FIELD(CUtlVector<CMapNodeReference>, m_Sources, {}, .key = "sources", .label = "Sources")
//     …
//     for (const CMapNodeReference& source : m_Sources)
//         if (auto* lamp = source.Find<CMapLamp>(*this)) …
//
// The user chooses it by the number of the node. For that the owner tells its references who it is, whenever they
// change.

#include "mapdoc/mapworld.h"

struct CMapNodeReference {
    FIELDS(CMapNodeReference)
    FIELD(CUtlString, m_Name, {}, .key = "referenceName", .label = "Name", .hidden = true)
    FIELD(uint64_t, m_nTargetReferenceID, 0, .key = "targetReferenceID", .label = "Target", .hidden = true) // 0: none
    PROP(int, "targetNodeID", GetTargetNodeID, SetTargetNodeID, .label = "Source Node", .notStored = true,
         .notCopied = true, .metadata = {{"editor", "TolmerObjectPicker()"}, {"serialization_disabled"}})
    END_FIELDS

    // In the owner's world, or those around it. Null when there is none, or when it is of another class.
    template <class Node = CMapNode> Node* Find(const CMapNode& owner) const {
        return ElementCast<Node>(FindNode(owner));
    }
    void SetTarget(const CMapNode* node) { m_nTargetReferenceID = node ? uint64_t(node->m_nReferenceID) : 0; }
    // For CMapNode::RemapReferences.
    void Remap(const CMapNode::CloneMap& clones, bool dropOthers);

    void GetElementLabel(CUtlString& label) const { label = m_Name; }
    void SetOwner(const CMapNode& owner) { m_hOwner = owner.GetHandle(); }
    int GetTargetNodeID() const;         // 0 when there is none
    void SetTargetNodeID(const int& id); // without such a node, the reference is empty

    bool operator==(const CMapNodeReference& other) const {
        return m_Name == other.m_Name && m_nTargetReferenceID == other.m_nTargetReferenceID;
    }

private:
    CMapNode* FindNode(const CMapNode& owner) const;
    DmElementHandle_t m_hOwner;
};
