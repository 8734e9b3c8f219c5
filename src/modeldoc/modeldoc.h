#pragma once
// An editable model: the tree of nodes that a kmdl file holds.
//
//     CModelDoc model(MODELDOC_NO_UNDO);
//     CUtlString error;
//     if (!model.LoadFromFile(path, &error)) …
//     CModelDocNode* bone = model.FindNodeByName(NAMES_BONE, "pelvis");
//     if (!model.SaveToFile(path, &error)) …
//
// Every document has a root and one node of each singleton type, such as the list of bones. It owns all its nodes. A
// document and its nodes belong to one thread at a time; different threads may have different documents.

#include "modeldoc/events.h"
#include "modeldoc/node.h"

#include <deque>
#include <unordered_map>

class CModelDocChildDocumentRegistry;
class CModelDocPrimarySelectionSet;
class CModelDocSelectionSet;
class CUtlBuffer;

// How a document is made.
enum ModelDocCreate_t : uint32_t {
    MODELDOC_HOST_FLAG = 1, // means something to the host only
    MODELDOC_NO_UNDO = 2,
    MODELDOC_TRACKS_SOURCES = 4, // nodes remember on whose behalf they were made
};

// How nodes are made.
enum ModelDocNodeCreate_t : uint32_t {
    CREATE_EXACT_NAME = 1, // fails when the name is taken, instead of changing it
    CREATE_INTERNAL = 2,   // whatever the document says about sources; an exact name may be one that only files have
};

// How nodes come into a document, and leave it.
enum ModelDocAdd_t : uint32_t {
    ADD_NEW = 0,
    ADD_RESTORED = 1, // by undo
    ADD_LOADED = 2,   // from a file
};

// Nodes to be copied or pasted: each once, in their order.
using CModelDocNodeSet = CUtlOrderedSet<CModelDocNode*>;

class CModelDoc final : private IUndoListener {
public:
    explicit CModelDoc(uint32_t createFlags = 0, const CModelDoc* copySource = nullptr, CModelDoc* parent = nullptr);
    ~CModelDoc();
    CModelDoc(const CModelDoc&) = delete;
    CModelDoc& operator=(const CModelDoc&) = delete;

    // --- Files ------------------------------------------------------------------------------------------

    // On failure `error` says why. A file that can't be read or isn't a model leaves the document as it was; one that
    // is damaged leaves it empty. Nodes of unknown types, and members that nobody knows, are kept and saved again.
    bool LoadFromFile(const char* path, CUtlString* error = nullptr);
    bool LoadFromText(std::string_view text, CUtlString* error = nullptr);
    bool SaveToFile(const char* path, CUtlString* error = nullptr);
    bool SaveToText(std::string* text, CUtlString* error = nullptr) const;
    bool Serialize(KeyValues3& root, CUtlString* error = nullptr) const;
    int64_t GetFileTime() const { return m_nFileTime; } // of the file last loaded or saved; 0 when there is none

    // --- Finding nodes ----------------------------------------------------------------------------------

    CModelDocNode* GetRootNode() const { return m_pRoot; }
    int GetNodeCount() const { return m_Nodes.Count(); }
    CModelDocNode* GetNode(int index) const { return m_Nodes.IsValidIndex(index) ? m_Nodes[index] : nullptr; }
    // Names in any letter case. Null when there is none.
    CModelDocNode* FindNodeByName(ModelDocNames_t names, const char* name) const;
    CModelDocNode* FindNodeByQualifiedName(const char* name) const; // "Bone:pelvis"
    CModelDocNode* FindSingletonNode(const ModelDocClassID& type) const;
    void FindNodesOfClass(const ModelDocClassID& type, CUtlVector<CModelDocNode*>* out) const; // replaces `out`
    // Whose nodes this version or game only keeps: a model is compiled without them. Each once.
    CUtlVector<CUtlString> GetUnknownTypes() const;
    void WarnOfUnknownTypes(const char* path) const; // in the log
    CModelDocPrimarySelectionSet* GetPrimarySelectionSet() const;
    CModelDocNode* GetSelectionSetList() const { return FindSingletonNode("SelectionSetList"); }

    // --- Making and changing nodes ----------------------------------------------------------------------

    // At the end of the parent's children, or of the list where such nodes belong. Null when there can be no such node;
    // `error` says why.
    CModelDocNode* CreateNode(const ModelDocClassID& type, const char* name = "", CModelDocNode* parent = nullptr,
                              uint32_t flags = 0, CUtlString* error = nullptr);
    template <class Node> Node* Create(const char* name = "", CModelDocNode* parent = nullptr, uint32_t flags = 0) {
        return dynamic_cast<Node*>(CreateNode(Node::s_classInfo.Name(), name, parent, flags));
    }
    CModelDocNode* GetOrCreateSingletonNode(const ModelDocClassID& type);
    // Where nodes of the type go by default.
    CModelDocNode* FindDefaultParent(const ModelDocClassID& type) const;
    // The only node under which all of them may stand; null when there is none.
    CModelDocNode* FindCommonParent(std::span<CModelDocNode* const> nodes) const;

    // Takes a node that is in no document, with all below it. A taken name becomes a free one.
    bool AddNode(CModelDocNode* node, CUtlString* error = nullptr, bool notify = true, uint32_t flags = 0);

    // `except` doesn't count.
    CUtlString MakeUniqueNodeName(ModelDocNames_t names, const char* name, const CModelDocNode* except = nullptr) const;
    // False for singletons and invalid names. A taken name becomes a free one, or is refused with `keepExact`.
    bool RenameNode(CModelDocNode* node, const char* name, bool keepExact = false);
    bool SetNodeNameExact(CModelDocNode* node, const char* name) { return RenameNode(node, name, true); }
    bool GiveName(CModelDocNode* node, const char* name);  // also one that only files have; false when it is taken
    void MoveName(CModelDocNode& from, CModelDocNode& to); // of the same kind; the first one has none then

    // With all below them. Singletons stay, and the answer is false then.
    bool DeleteNodes(std::span<CModelDocNode* const> nodes);
    bool DeleteNode(CModelDocNode* node);
    bool DeleteLinkedNode(CModelDocNode* node);                             // only the link
    CModelDocNode* MoveNode(CModelDocNode* node, CModelDocNode* newParent); // the node that is there then, or null

    // --- Copies -----------------------------------------------------------------------------------------

    // Copies nodes of any document here: under the parent, or where their parent's namesake or their list is. `created`
    // gets the copies. What was made before an error stays.
    bool PasteNodes(const CModelDocNodeSet& nodes, CModelDocNode* parent = nullptr, uint32_t flags = 0,
                    CUtlString* error = nullptr, CModelDocNodeSet* created = nullptr);

    using ClassList = CUtlVector<ModelDocClassID>;
    // Without nodes of the excluded types.
    void CopyNodeTree(const CModelDocNode& source, CModelDocNode* destination, const ClassList* excluded = nullptr);
    void CopyFrom(const CModelDoc& other, const ClassList* excluded = nullptr); // adds to what is here
    void InitFrom(const CModelDoc& other, const ClassList* excluded = nullptr); // instead of it
    std::unique_ptr<CModelDoc> Clone(uint32_t createFlags) const;
    // Shows the nodes below one of another document here, as links.
    void CreateLinkedTree(CModelDocNode* source, CModelDocNode* destination);

    // --- Undo -------------------------------------------------------------------------------------------

    // Starts a step of the user's: what changes from now on is taken back as one.
    [[gnu::format(printf, 2, 3)]] void BeginUndoGroup(const char* format, ...);
    bool Undo() { return ApplyHistory(false); } // false: there is nothing to take back
    bool Redo() { return ApplyHistory(true); }
    CUndoHistory* GetUndoHistory() const; // that of the top document; null when it has none

    // --- Changes and events: see events.h ---------------------------------------------------------------

    bool IsModified() const { return m_bModified; } // since it was made or loaded; saving doesn't change that
    void ClearModified() { m_bModified = false; }
    void SetModified();
    void MarkNodeDirty(CModelDocNode* node, uint32_t flags);
    // What has changed since the host last emptied it: ModelDocDirty_t by node.
    std::unordered_map<CModelDocNode*, uint32_t>& GetPendingChanges() { return m_PendingChanges; }
    void FlushPendingChanges(); // brings links up to date
    void OnChildListChanged(CModelDocNode* node);

    CToolEventDispatcher& GetEventDispatcher() { return m_Dispatcher; }
    void SetEventParent(CToolEventDispatcher* parent) { m_pEventParent = parent; } // without one there are no events
    template <class Event> void SendEvent(const Event& event) {
        if (!m_pEventParent || m_nEventSuspension > 0) return;
        m_Dispatcher.Fire(Event::kID, &event);
        if (m_pEventParent) m_pEventParent->Fire(Event::kID, &event);
    }

    // --- Other documents --------------------------------------------------------------------------------

    CModelDoc* GetParentDocument() const { return m_pParent; } // of a prefab's document
    CModelDoc* GetTopDocument() { return m_pParent ? m_pParent->GetTopDocument() : this; }
    CModelDocChildDocumentRegistry* GetChildDocuments() const { return m_pChildDocuments.get(); } // null in one of them
    uint32_t GetCreateFlags() const { return m_nCreateFlags; }
    uint8_t m_nHostByte = 0; // means something to the host only; copies have the same
    bool IsSourceTracking() const { return m_nCreateFlags & MODELDOC_TRACKS_SOURCES; }

    void SetHelperFactory(IModelDocHelperFactory* factory) { m_pHelperFactory = factory; }

    void Clear(); // leaves it without any node: only for what fills it again

private:
    friend class CModelDocNode;
    friend class CModelDocSourceScope;

    // While it exists, nothing is recorded or announced; for work that fills a document.
    class QuietScope;
    enum StateFlags : uint32_t { NO_HELPERS = 1, NO_CHANGES = 2, NO_NODE_EVENTS = 4, NAMES_LATER = 8 };
    // Names are hashed without regard to case.
    using NameTable = std::unordered_map<CUtlStringToken, CModelDocNode*>;

    static constexpr int UNDO_STARTED = 0, UNDO_ENDED = 1; // what the listeners of the history hear
    void OnUndoHistoryChanged(int event) override;
    bool ApplyHistory(bool redo);
    struct UndoStep;
    class NamesLaterScope;
    static CUtlVector<CModelDocNode*> RestoreChildren(const UndoStep& step);
    void RestoreNodes(const UndoStep& step);
    void CreateUndoHistories();
    void PropagateLinks();
    CUndoHistory* GetRecordingHistory(); // for a change that is about to come; null when nothing records it

    CModelDocNode* CreateNodeInternal(const ModelDocClassID& type, const char* name, CModelDocNode* parent,
                                      uint32_t flags, CUtlString* error = nullptr);
    CModelDocNode* AnnounceNewNode(CModelDocNode* node, CModelDocNode* parent, bool notify);
    CUtlString FindRefusal(const ModelDocNodeTypeInfo_t& type, const char* name, bool isLinked,
                           bool anyName = false) const;
    CModelDocNode* CreateCopy(const CModelDocNode& node, CModelDocNode* parent, uint32_t flags = 0);
    bool RegisterNode(CModelDocNode* node, uint32_t flags);
    void RemoveNode(CModelDocNode* node); // with all below it
    void UnregisterNode(CModelDocNode* node, uint32_t flags);
    bool RegisterNodeName(CModelDocNode* node, const char* name);
    void UnregisterNodeName(CModelDocNode* node);
    void RegisterAllNames(); // after NAMES_LATER, and when links have changed their order
    void SetLinkedNodeShadowed(CModelDocNode* node, bool shadowed);
    void OnUnlinked(CModelDocNode* node);
    bool DeleteInThisDocument(CModelDocNode* node);
    void EnsureRootAndSingletons();
    void Reset();
    CUtlVector<CModelDocSelectionSet*> GetSelectionSets() const; // those that users keep
    void RemoveFromSelectionSets(std::span<CModelDocNode* const> nodes);
    void FindMissingNodesOfSelectionSets(); // once all copies are there
    void CreateLinkedTreeRecursive(CModelDocNode* source, CModelDocNode* destination);

    NameTable* FindNameTable(ModelDocNames_t names) {
        return names >= 0 && names < NAMES_COUNT ? &m_Names[names] : nullptr;
    }

    CToolEventDispatcher* m_pEventParent = nullptr;
    CToolEventDispatcher m_Dispatcher;
    int m_nEventSuspension = 0;
    CUtlVector<CModelDocNode*> m_Nodes;         // in the order of their registration, until one is removed
    CUtlVector<CModelDocNode*> m_ShadowedNodes; // links whose name belongs to another node
    NameTable m_Names[NAMES_COUNT];
    std::unordered_map<CUtlStringToken, CModelDocNode*> m_Singletons;
    std::unordered_map<CModelDocNode*, uint32_t> m_PendingChanges;
    std::deque<CModelDocAtomHandle> m_ChangedLinks; // that others don't know of yet; the top document has them all
    uint32_t m_nStateFlags = 0;
    bool m_bModified = false;
    bool m_bReady = false;       // it has its histories, or none
    bool m_bLinksMoved = false;  // another link may now be the first of its name
    bool m_bStartsGroup = false; // the next change does, since the last group was taken back or done again
    CModelDocNode* m_pRoot = nullptr;
    std::unique_ptr<CUndoHistory> m_pUndo, m_pRedo;
    IModelDocHelperFactory* m_pHelperFactory = nullptr;
    uint32_t m_nCreateFlags;
    CModelDocNode* m_pCurrentSource = nullptr; // null when it is gone
    int m_nSourceScopes = 0;
    CModelDoc* m_pParent;
    std::unique_ptr<CModelDocChildDocumentRegistry> m_pChildDocuments;
    std::shared_ptr<const KeyValues3> m_pStored; // what its file said; null for new documents
    int64_t m_nFileTime = 0;
};

// Nodes that are made while it exists are made on behalf of the given one, in a document that tracks sources.
class CModelDocSourceScope {
public:
    CModelDocSourceScope(CModelDoc& document, CModelDocNode* node);
    ~CModelDocSourceScope();
    CModelDocSourceScope(const CModelDocSourceScope&) = delete;

private:
    CModelDoc& m_Document;
    CModelDocNode* m_pPrevious;
};

// Those of the type in a list of the document and in its folders, or at any depth. None when there is no such list.
CUtlVector<CModelDocNode*> GetListedNodes(const CModelDoc& document, const char* list, const char* type,
                                          ModelDocDepth depth = ModelDocDepth::Folders);
