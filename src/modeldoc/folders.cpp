/*
 * Registers the folder node and the node that holds a whole document of its own, which is created
 * on first use and cloned when the node is copied. Its model path comes from the parent model's
 * path and the node's name.
 */
#include "modeldoc/folders.h"

MODEL_NODE(Folder, CModelDocFolder, CModelDocNode, .parents = {"Node"}, .icon = "folder",
           .description = "Group of nodes for organizational purposes.", .traits = MODELDOC_TRAIT_2)
MODEL_NODE(ChildDocument, CModelDocChildDocument, CModelDocNode, .parents = {"ChildDocumentList"},
           .icon = "child_document", .traits = MODELDOC_TRAIT_1 | MODELDOC_TRAIT_2)

bool CModelDocFolder::GetDisplayText(CUtlString* text, int) const {
    text->Format("(%d)", GetChildCount());
    return true;
}

CModelDoc* CModelDocChildDocument::GetOrCreateDocument() {
    if (m_pOwnDocument) return m_pOwnDocument.get();
    // The owner's source tracking is read only now; later calls return the same document without
    // looking again.
    uint32_t flags = MODELDOC_NO_UNDO;
    if (GetDocument() && GetDocument()->IsSourceTracking()) flags |= MODELDOC_TRACKS_SOURCES;
    m_pOwnDocument = std::make_unique<CModelDoc>(flags);
    return m_pOwnDocument.get();
}

CUtlString CModelDocChildDocument::BuildModelPath(const char* parentModelPath) const {
    const std::string folder = StripExtension(parentModelPath);
    const CUtlString path = CUtlString::CreateFormatted("%s/%s.kmdl", folder.c_str(), GetName());
    return path.find('@') == path.npos ? path : CUtlString();
}

void CModelDocChildDocument::CopyFrom(const CModelDocNode& source, uint32_t flags) {
    if (const auto* other = dynamic_cast<const CModelDocChildDocument*>(&source); other && other != this) {
        const CModelDoc* document = other->m_pOwnDocument.get();
        // The clone keeps the flags of the document this node already had, and takes the source's
        // only when there was none.
        const CModelDoc* former = m_pOwnDocument ? m_pOwnDocument.get() : document;
        m_pOwnDocument = document ? document->Clone(former->GetCreateFlags()) : nullptr;
    }
    CModelDocNode::CopyFrom(source, flags);
}
