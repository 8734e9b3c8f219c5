/*
 * Collects what nodes make when they are expanded: a replacement is created first and takes over
 * the children only when it is produced. Nodes that don't override the two compile steps do
 * nothing.
 */
#include "modeldoc/compile.h"

CModelDocErrorList& ModelDocCompileExpansion::GetErrors() {
    thread_local CModelDocErrorList unread;
    // Assigning an empty list at each call keeps unread errors from piling up on the thread.
    return m_pErrors ? *m_pErrors : unread = {};
}

CModelDocNode* ModelDocCompileExpansion::Create(const ModelDocClassID& type, CModelDocNode& maker, const char* name,
                                                CModelDocNode* parent) {
    CUtlString reason;
    CModelDocNode* node = maker.GetDocument()->CreateNode(type, name, parent, 0, &reason);
    if (!node) GetErrors().ReportError(&maker, "%s", reason.Get());
    return node;
}

CModelDocNode* ModelDocCompileExpansion::Replace(const ModelDocClassID& type, CModelDocNode& replaced,
                                                 CModelDocNode* parent, const char* name) {
    const bool hasName = *replaced.GetName();
    // Created without a name, since the replaced node still has it until MoveName passes it on.
    CModelDocNode* node = Create(type, replaced, hasName ? "" : name, parent);
    if (!node) return nullptr;
    if (hasName) replaced.GetDocument()->MoveName(replaced, *node);
    m_pReplaced = &replaced;
    return m_pReplacement = node;
}

ModelDocCompileStatus_t ModelDocCompileExpansion::Produce(CModelDocNode* node) {
    // Only the latest replacement is remembered, so produce it before the next Replace, or it gets
    // no children.
    if (node == m_pReplacement) node->TakeChildrenFrom(*m_pReplaced);
    m_Nodes.push_back(node);
    m_bProduced = true;
    return MODELDOC_COMPILE_PRODUCED;
}

ModelDocCompileStatus_t CModelDocNode::PrepareCompile(IModelDocMeshFileLoader&, ModelDocCompileExpansion&) {
    return MODELDOC_COMPILE_NOTHING;
}

ModelDocCompileStatus_t CModelDocNode::GenerateData(IModelDocMeshFileLoader&, ModelDocCompileExpansion&) {
    return MODELDOC_COMPILE_NOTHING;
}
