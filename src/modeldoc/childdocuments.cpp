/*
 * Loads the files that prefabs refer to, shares each document among its references and passes
 * source changes on to them. Register ties a reference to an index in m_Documents, and
 * RemoveReference unties it. Entries stay in place when their document is released, because the
 * index sets in m_ByReference depend on their positions.
 */
#include "modeldoc/childdocuments.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "modeldoc/quietscope.h"

#include <algorithm>

bool IsPrefabWithoutDocument(const CModelDocNode& node) {
    return node.IsExactClass("Prefab") && !node.GetLinkSourceDocument();
}

int CModelDocChildDocumentRegistry::Register(const char* path, IModelDocumentReference* reference, bool notify) {
    CBufferString found;
    if (!*path || !g_pFullFileSystem || !g_pFullFileSystem->RelativePathToFullPath(path, "CONTENT", &found)) return -1;
    CUtlString fullPath = found.Get();
    FixSlashes(fullPath); // so that no file is loaded twice
    auto place = std::ranges::find_if(m_Documents,
                                      [&](const auto& child) { return K_stricmp_fast(child->m_Path, fullPath) == 0; });
    if (place == m_Documents.end()) {
        m_Documents.push_back(std::make_unique<ModelDocChildDocument_t>());
        place = m_Documents.end() - 1;
        (*place)->m_Path = fullPath;
    }
    const int index = int(place - m_Documents.begin());
    ModelDocChildDocument_t& child = **place;
    // Without a reference the path only gets its entry, and nothing is loaded. A reference that is
    // already tied to this index isn't added or notified again.
    if (!reference || !m_ByReference[reference].insert(index).second) return index;
    child.m_References.push_back(reference);
    if (!child.m_pDocument) {
        // Nobody hears of the nodes that it is filled with.
        auto document = std::make_unique<CModelDoc>(m_Owner.GetCreateFlags(), nullptr, &m_Owner);
        // On failure the entry and the reference stay, and the index is returned all the same. The
        // next new reference to this path tries to load again.
        if (!document->LoadFromFile(child.m_Path.Get())) return index;
        child.m_pDocument = std::move(document);
    }
    if (notify) reference->OnDocumentLoaded(child.m_pDocument.get());
    return index;
}

int CModelDocChildDocumentRegistry::FindReference(const IModelDocumentReference* reference) const {
    const auto found = m_ByReference.find(reference);
    // The set is ordered, so a reference with several documents gets the lowest index.
    return found == m_ByReference.end() ? -1 : *found->second.begin();
}

// Unties one document per call: a reference tied to 2 and 5 gives up 2 and keeps 5.
void CModelDocChildDocumentRegistry::RemoveReference(IModelDocumentReference* reference) {
    const int index = FindReference(reference);
    if (index < 0) return;
    ModelDocChildDocument_t& child = *m_Documents[index];
    // Told while the document still exists, so that the reference can drop what it took from it.
    if (child.m_pDocument) reference->OnDocumentReleased(child.m_pDocument.get());
    child.m_References.FindAndRemove(reference);
    // An empty set must not remain, because FindReference reads its first element unchecked.
    if (std::set<int>& indices = m_ByReference[reference]; indices.erase(index), indices.empty())
        m_ByReference.erase(reference);
    // Only the document goes. Erasing the entry would shift the indices of those behind it.
    if (child.m_References.empty()) child.m_pDocument.reset();
}

// The order is kept, so an index means the same path in both registries. The copied documents
// belong to this registry's owner and wait for references to register.
void CModelDocChildDocumentRegistry::CopyFrom(const CModelDocChildDocumentRegistry* other) {
    Clear();
    if (!other) return;
    for (const auto& child : other->m_Documents) {
        auto copy = std::make_unique<ModelDocChildDocument_t>();
        copy->m_Path = child->m_Path;
        if (child->m_pDocument)
            copy->m_pDocument =
                std::make_unique<CModelDoc>(m_Owner.GetCreateFlags(), child->m_pDocument.get(), &m_Owner);
        m_Documents.push_back(std::move(copy));
    }
}

// Drops documents that nobody has claimed, such as those left after CopyFrom. Their entries and
// paths remain.
void CModelDocChildDocumentRegistry::ReleaseUnreferencedDocuments() {
    for (const auto& child : m_Documents)
        if (child->m_References.empty()) child->m_pDocument.reset();
}

void CModelDocChildDocumentRegistry::Notify(CModelDoc* document, CModelDocNode* node, Event event) {
    // A document without a parent gives null here and ends the call.
    CModelDoc* top = document && document->GetParentDocument() ? document->GetTopDocument() : nullptr;
    if (!top) return;
    const CModelDocChildDocumentRegistry& registry = *top->GetChildDocuments();
    for (size_t i = 0; i < registry.m_Documents.size(); ++i) {
        const ModelDocChildDocument_t& child = *registry.m_Documents[i];
        if (child.m_pDocument.get() != document) continue;
        // A copy, since the callbacks may register or remove references while the loop runs. The
        // check against m_ByReference then skips those that have been untied from this document
        // meanwhile.
        CUtlVector<IModelDocumentReference*> references = child.m_References;
        // The first copy has the name of all. When it went first, each would have to be asked who is next.
        if (event == NODE_REMOVED) std::ranges::reverse(references);
        for (IModelDocumentReference* reference : references) {
            const auto current = registry.m_ByReference.find(reference); // they may come and go
            if (current == registry.m_ByReference.end() || !current->second.contains(int(i))) continue;
            switch (event) {
            case NODE_ADDED: reference->OnSourceNodeAdded(node); break;
            case NODE_REMOVED: reference->OnSourceNodeRemoved(node); break;
            case NODE_MOVED: reference->OnSourceNodeMoved(node); break;
            case CHILDREN_CHANGED: reference->OnSourceChildrenReordered(node); break;
            }
        }
        return;
    }
}
