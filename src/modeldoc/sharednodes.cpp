/*
 * Searches one parent for a node of the wanted class and tag, and creates and tags one there when
 * none matches, so that a later call with the same values finds it.
 */
#include "modeldoc/sharednodes.h"

CModelDocNode* FindOrCreateSharedNode(const CModelDocNode& asking, const ModelDocSharedNode_t& shared, bool* created) {
    if (created) *created = false;
    CModelDoc* document = asking.GetDocument();
    if (!document) return nullptr;
    // Nodes below different break pieces get separate helpers even when class, tag name and tag
    // value are equal.
    CModelDocNode* parent = asking.FindAncestorOfClass("BreakPiece");
    if (!parent) parent = document->FindSingletonNode(shared.m_List);
    if (!parent) return nullptr;

    CUtlVector<CModelDocNode*> candidates;
    parent->GetChildrenOfClass(shared.m_Type, ModelDocDepth::Folders, 0, candidates);
    for (CModelDocNode* node : candidates)
        if (node->HasDynamicAttribute(shared.m_pTagName) &&
            node->GetDynamicAttributeAsString(shared.m_pTagName, TOOLATTR_STRING) == shared.m_pTagValue)
            return node;

    CModelDocNode* node = document->CreateNode(shared.m_Type, shared.m_pNewName, parent);
    if (!node) return nullptr;
    node->SetDynamicAttributeFromString(shared.m_pTagName, shared.m_pTagValue, TOOLATTR_STRING);
    if (created) *created = true;
    return node;
}
