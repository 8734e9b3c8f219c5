#pragma once
// The documents that a model's prefabs show: each file is loaded once, and everyone who refers to it hears of its
// changes.

#include "modeldoc/modeldoc.h"

#include <set>
#include <unordered_map>

class IModelDocumentReference {
public:
    virtual void OnDocumentLoaded(CModelDoc* document) = 0;   // or it was there already
    virtual void OnDocumentReleased(CModelDoc* document) = 0; // drop everything that was taken from it
    virtual void OnSourceNodeAdded(CModelDocNode* node) = 0;
    virtual void OnSourceNodeRemoved(CModelDocNode* node) = 0;
    virtual void OnSourceNodeMoved(CModelDocNode* node) = 0;
    virtual void OnSourceChildrenReordered(CModelDocNode* node) = 0;

protected:
    ~IModelDocumentReference() = default;
};

struct ModelDocChildDocument_t {
    CUtlString m_Path; // full, compared without regard to case
    std::unique_ptr<CModelDoc> m_pDocument;
    CUtlVector<IModelDocumentReference*> m_References;
};

// Whether the node is a prefab without a document that could take nodes. Once it has one, nodes that were made below it
// would belong nowhere.
bool IsPrefabWithoutDocument(const CModelDocNode& node);

class CModelDocChildDocumentRegistry {
public:
    explicit CModelDocChildDocumentRegistry(CModelDoc& owner) : m_Owner(owner) {}

    // Loads the file that the path below the content folders names, unless it is loaded. The reference hears of that
    // with `notify`. Returns the index of the document, or -1 when there is no such file.
    int Register(const char* path, IModelDocumentReference* reference, bool notify);
    void RemoveReference(IModelDocumentReference* reference);          // the last one takes the document along
    int FindReference(const IModelDocumentReference* reference) const; // -1: it is none

    void CopyFrom(const CModelDocChildDocumentRegistry* other); // documents without references; null: none
    void ReleaseUnreferencedDocuments();
    void Clear() { m_Documents.clear(), m_ByReference.clear(); }

    enum Event { NODE_ADDED, NODE_REMOVED, NODE_MOVED, CHILDREN_CHANGED };
    // Tells those who refer to the document. Nothing happens for a document that isn't a prefab's.
    static void Notify(CModelDoc* document, CModelDocNode* node, Event event);

    const std::vector<std::unique_ptr<ModelDocChildDocument_t>>& GetDocuments() const { return m_Documents; }

private:
    CModelDoc& m_Owner;
    std::vector<std::unique_ptr<ModelDocChildDocument_t>> m_Documents; // in the order of their registration
    std::unordered_map<const IModelDocumentReference*, std::set<int>> m_ByReference; // their indices
};
