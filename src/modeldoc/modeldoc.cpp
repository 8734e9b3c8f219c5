/*
 * Keeps the nodes of a document and everything that finds them: the node list, a name table per
 * namespace, and the singletons. A new node goes from CreateNode through CreateNodeInternal,
 * AddNode and RegisterNode, is then put below its parent and recorded for undo. Nodes shown from
 * the file of a prefab are links; creating or deleting there is passed on to the document they
 * come from. In a name table the document's own nodes go before links, and a link that loses its
 * name waits as shadowed until the name is free. The root has to exist before any other node.
 */
#include "modeldoc/modeldoc.h"

#include "common/names.h"
#include "common/opendocuments.h"
#include "modeldoc/childdocuments.h"
#include "modeldoc/nodetypes.h"
#include "modeldoc/quietscope.h"
#include "modeldoc/selectionset.h"
#include "morv0/fatal.h"

#include <algorithm>
#include <ranges>

// --- Life -----------------------------------------------------------------------------------------------

CModelDoc::CModelDoc(uint32_t createFlags, const CModelDoc* copySource, CModelDoc* parent)
    : m_nCreateFlags(createFlags), m_pParent(parent) {
    if (!IsModelDocLibInitialized()) Plat_FatalErrorFunc("Must call InitModelDocLib before using the library.");
    // Documents with a parent have no registry, which is why other methods test the pointer.
    if (!parent) m_pChildDocuments = std::make_unique<CModelDocChildDocumentRegistry>(*this);
    // Copied singletons are in place before the next step, which then creates just those that are
    // missing.
    if (copySource) CopyFrom(*copySource);
    EnsureRootAndSingletons();
    // Made after the nodes above, so that undo can't take away the root or a singleton.
    CreateUndoHistories();
    if (!(createFlags & MODELDOC_NO_UNDO)) AddOpenDocument(this, [this](KeyValues3& root) { Serialize(root); });
}

CModelDoc::~CModelDoc() {
    // The callback given to AddOpenDocument uses this object, so it is withdrawn while the
    // document is still whole.
    RemoveOpenDocument(this);
    Clear();
}

// Detaches all nodes before it deletes the first, so that none is found through the document
// meanwhile. It leaves the document without a root; Reset makes one again.
void CModelDoc::Clear() {
    m_bReady = false;
    m_pUndo.reset();
    m_pRedo.reset();
    const QuietScope quiet(*this);
    const CUtlVector<CModelDocNode*> nodes = std::move(m_Nodes);
    // A list that was moved from has no guaranteed content, so it is emptied explicitly.
    m_Nodes.clear();
    for (CModelDocNode* node : nodes) {
        // Cleared before the call, so the node already counts as removed and gets its old document
        // as an argument.
        node->m_pDocument = nullptr;
        node->OnRemovedFromDocument(this);
    }
    m_pRoot = m_pCurrentSource = nullptr;
    // The nodes don't go through UnregisterNode here, so the tables are emptied at once and no
    // name passes to a shadowed link.
    for (NameTable& names : m_Names) names.clear();
    m_Singletons.clear();
    m_ShadowedNodes.clear();
    m_PendingChanges.clear();
    m_ChangedLinks.clear();
    // Nodes are deleted one by one, and none looks for the others.
    for (CModelDocNode* node : nodes) {
        node->m_pParent = nullptr;
        node->m_Children.clear();
    }
    for (CModelDocNode* node : nodes) node->DestroyUndoable(false); // the top document's history may know it
    if (m_pChildDocuments) m_pChildDocuments->Clear();
    m_pStored.reset();
    m_nFileTime = 0;
    m_bModified = false;
}

void CModelDoc::EnsureRootAndSingletons() {
    const QuietScope quiet(*this);
    // Comes first because FindRefusal turns down any other type as long as there is no root.
    GetOrCreateSingletonNode("RootNode");
    for (const ModelDocNodeTypeInfo_t* type : GetModelDocNodeTypes())
        if (type->kind == MODELDOC_SINGLETON) GetOrCreateSingletonNode(type->GetClassID());
    // Creating these nodes isn't a change to the document that would need saving.
    m_bModified = false;
}

void CModelDoc::Reset() {
    Clear();
    EnsureRootAndSingletons();
    CreateUndoHistories();
}

// --- Finding nodes --------------------------------------------------------------------------------------

CModelDocNode* CModelDoc::FindNodeByName(ModelDocNames_t names, const char* name) const {
    // Nodes without a name can't be found by name, since empty text ends here.
    if (!name || !*name || names < 0 || names >= NAMES_COUNT) return nullptr;
    const auto found = m_Names[names].find(CUtlStringToken(name));
    return found == m_Names[names].end() ? nullptr : found->second;
}

CModelDocNode* CModelDoc::FindNodeByQualifiedName(const char* name) const {
    const std::optional<ModelDocQualifiedName> parsed = ParseNameWithNamespace(name, true);
    // The parsed name is a view that needn't end with a zero, hence the copy.
    return parsed ? FindNodeByName(parsed->names, std::string(parsed->name).c_str()) : nullptr;
}

CModelDocNode* CModelDoc::FindSingletonNode(const ModelDocClassID& type) const {
    const auto found = m_Singletons.find(type.m_Token);
    return found == m_Singletons.end() ? nullptr : found->second;
}

CUtlVector<CUtlString> CModelDoc::GetUnknownTypes() const {
    CUtlVector<CUtlString> types;
    for (const CModelDocNode* node : m_Nodes)
        if (node->GetNameNamespace() == NAMES_UNKNOWN && !types.HasElement(node->GetTypeName()))
            types.emplace_back(node->GetTypeName());
    return types;
}

// Takes derived types along. The order is that of the node list, which changes when nodes are
// removed, and not that of the tree.
void CModelDoc::FindNodesOfClass(const ModelDocClassID& type, CUtlVector<CModelDocNode*>* out) const {
    out->clear();
    std::ranges::copy_if(m_Nodes, std::back_inserter(*out), [&](CModelDocNode* node) { return node->IsA(type); });
}

CModelDocPrimarySelectionSet* CModelDoc::GetPrimarySelectionSet() const {
    return static_cast<CModelDocPrimarySelectionSet*>(FindSingletonNode("PrimarySelectionSet"));
}

// Takes the first allowed parent that is a singleton, looking at the type itself and then at its
// bases. Unknown and abstract types, and those without such a parent, go to the root.
CModelDocNode* CModelDoc::FindDefaultParent(const ModelDocClassID& name) const {
    const ModelDocNodeTypeInfo_t* type = FindModelDocNodeType(name);
    if (!type || type->kind == MODELDOC_ABSTRACT) return m_pRoot;
    for (; type; type = type->base)
        for (const char* parent : type->parents) {
            const ModelDocNodeTypeInfo_t* parentType = parent ? FindModelDocNodeType(parent) : nullptr;
            if (parentType && parentType->kind == MODELDOC_SINGLETON) return FindSingletonNode(parent);
        }
    return m_pRoot;
}

// Finds a place where all of the nodes may stand, or null if there is none that is clear.
CModelDocNode* CModelDoc::FindCommonParent(std::span<CModelDocNode* const> nodes) const {
    if (nodes.empty()) return nullptr;
    std::vector<ModelDocClassID> candidates;
    CollectAllowedParents(nodes[0]->GetTypeDescriptor(), candidates);
    for (const CModelDocNode* node : nodes.subspan(1)) {
        std::vector<ModelDocClassID> allowed;
        CollectAllowedParents(node->GetTypeDescriptor(), allowed);
        // Keeps what all have in common, in the order of the first node: if that allows A, B and C
        // and the next one C and B, then B and C remain.
        std::erase_if(candidates, [&](const ModelDocClassID& candidate) {
            return std::ranges::find(allowed, candidate) == allowed.end();
        });
    }
    // Singletons are tried first. In the second round a type counts if the document has exactly
    // one node of it: with two folders it would be unclear which is meant.
    for (const bool singletons : {true, false})
        for (const ModelDocClassID& candidate : candidates) {
            const ModelDocNodeTypeInfo_t* type = FindModelDocNodeType(candidate);
            if (!type || (type->kind == MODELDOC_SINGLETON) != singletons) continue;
            if (singletons) return FindSingletonNode(candidate);
            CUtlVector<CModelDocNode*> found;
            FindNodesOfClass(candidate, &found);
            if (found.Count() == 1) return found[0];
        }
    return nullptr;
}

// --- Names ----------------------------------------------------------------------------------------------

CUtlString CModelDoc::MakeUniqueNodeName(ModelDocNames_t names, const char* name, const CModelDocNode* except) const {
    const CUtlString valid = MakeValidModelDocName(name ? name : "");
    if (names < 0 || names >= NAMES_COUNT) return valid;
    const auto isTaken = [&](const std::string& wanted) {
        // The node given as exception may keep its own name. A link that holds the name counts as
        // taken, too, while a shadowed link isn't in the table and doesn't.
        const CModelDocNode* holder = FindNodeByName(names, wanted.c_str());
        return holder && holder != except;
    };
    return MakeUniqueName(valid.empty() ? "Node" : valid, isTaken);
}

// Enters the node under the given name and frees the one it has, so it has to be called before the
// node's own name is changed. It fails when two nodes that aren't links want the same name.
bool CModelDoc::RegisterNodeName(CModelDocNode* node, const char* name) {
    NameTable* names = FindNameTable(node->GetNameNamespace());
    // While names are put off this succeeds without doing anything; RegisterAllNames enters them
    // afterwards.
    if (!names || m_nStateFlags & NAMES_LATER) return true;
    const CUtlStringToken token(name);
    const auto findHolder = [&]() -> CModelDocNode* {
        const auto found = names->find(token);
        return token.m_nHashCode && found != names->end() && found->second != node ? found->second : nullptr;
    };
    const CModelDocNode* holder = findHolder();
    // Refused before anything is changed, so the node keeps its old entry.
    if (holder && !node->IsLinked() && !holder->IsLinked()) return false;

    UnregisterNodeName(node); // which may give the name to a link
    // Looked up again, as the holder may be another one now. If an own node "arm" is registered
    // anew while a link "arm" is shadowed, the line above hands the name to the link; here the
    // link is shadowed again and the node gets the name back.
    CModelDocNode* link = findHolder();
    if (link && !node->IsLinked()) SetLinkedNodeShadowed(link, true);
    if (node->IsLinked()) {
        SetLinkedNodeShadowed(node, link != nullptr);
        // Links take free names in the order they arrive, which may differ from the tree. The mark
        // stays until RegisterAllNames has gone through them in tree order.
        m_bLinksMoved = true;
    }
    if (token.m_nHashCode && !node->IsNameShadowed()) (*names)[token] = node;
    return true;
}

// The places among the children of each node from the root on.
static std::vector<int> GetTreePosition(const CModelDocNode* node) {
    // The third child of the root's second child gives {1, 2}, and the root an empty list.
    // Compared as vectors, parents come before their children and siblings in their order.
    std::vector<int> position;
    for (; node->GetParent(); node = node->GetParent()) position.push_back(node->GetParent()->FindChildIndex(node));
    std::ranges::reverse(position);
    return position;
}

// Frees the name that the node has at this moment and passes it on to the first shadowed link in
// the tree that wants it.
void CModelDoc::UnregisterNodeName(CModelDocNode* node) {
    NameTable* names = FindNameTable(node->GetNameNamespace());
    const CUtlStringToken token(node->GetName());
    if (!names || m_nStateFlags & NAMES_LATER) return;
    const auto found = names->find(token);
    // A node that isn't the holder has nothing to give back, and mustn't take the entry from the
    // one that is.
    if (found == names->end() || found->second != node) return;
    names->erase(found);

    CModelDocNode* heir = nullptr;
    for (CModelDocNode* link : m_ShadowedNodes)
        if (link != node && link->GetNameNamespace() == node->GetNameNamespace() &&
            CUtlStringToken(link->GetName()) == token && (!heir || GetTreePosition(link) < GetTreePosition(heir)))
            heir = link;
    if (!heir) return;
    // The heir leaves the shadowed list before it is entered, so that it isn't in both places.
    SetLinkedNodeShadowed(heir, false);
    (*names)[token] = heir;
}

void CModelDoc::RegisterAllNames() {
    for (NameTable& names : m_Names) names.clear();
    // Nodes of this document have their names before links, and of these the first in the tree.
    for (CModelDocNode* node : m_Nodes) {
        // Links are left for the second round, when the names of all own nodes are settled.
        if (node->IsLinked()) continue;
        if (RegisterNodeName(node, node->GetName())) continue;
        // Set directly, since the node has no entry in the table that would have to be freed.
        node->m_Name = MakeUniqueNodeName(node->GetNameNamespace(), node->GetName()); // it was a link
        RegisterNodeName(node, node->GetName());
    }
    // A lambda has no name for itself inside, so it is passed along as an argument. Parents are
    // entered before their children, which makes the first in the tree win.
    const auto registerLinks = [this](auto& self, const CModelDocNode* node) -> void {
        for (CModelDocNode* child : node->GetChildren()) {
            if (child->IsLinked()) RegisterNodeName(child, child->GetName());
            self(self, child);
        }
    };
    if (m_pRoot) registerLinks(registerLinks, m_pRoot);
    m_bLinksMoved = false;
}

// Keeps the mark on the node and the list in step. The first test prevents double entries and the
// removal of a node that isn't listed. Removal disturbs the order of the list, so an heir is
// chosen by its place in the tree.
void CModelDoc::SetLinkedNodeShadowed(CModelDocNode* node, bool shadowed) {
    if (node->IsNameShadowed() == shadowed) return;
    node->SetNameShadowed(shadowed);
    if (shadowed)
        m_ShadowedNodes.push_back(node);
    else
        m_ShadowedNodes.FastRemove(m_ShadowedNodes.Find(node));
}

// A link whose source is gone is an ordinary node from now on, and needs a name of its own.
void CModelDoc::OnUnlinked(CModelDocNode* node) {
    // A link that wasn't shadowed holds its name already and keeps it.
    if (!m_ShadowedNodes.FindAndRemove(node)) return;
    // Set directly, because the node has just left the list.
    node->m_bNameShadowed = false;
    const CUtlString name = MakeUniqueNodeName(node->GetNameNamespace(), node->GetName());
    // If the name has become free, the unique name equals the old one, and RenameNode would return
    // at once without entering it. With an empty name it goes through.
    node->m_Name.clear();
    RenameNode(node, name.Get());
}

bool CModelDoc::RenameNode(CModelDocNode* node, const char* newName, bool keepExact) {
    if (std::string_view(node->GetName()) == newName) return true;
    if (node->IsSingleton() || node->m_pDocument != this || !IsValidModelDocName(newName)) return false;
    // An empty name stays empty, and an exact one may still be refused by GiveName if another node
    // holds it. Otherwise the name is adapted until it is free.
    const CUtlString name =
        keepExact || !*newName ? CUtlString(newName) : MakeUniqueNodeName(node->GetNameNamespace(), newName, node);
    return GiveName(node, name.Get());
}

// Renames without asking whether the name is valid, which RenameNode does before.
bool CModelDoc::GiveName(CModelDocNode* node, const char* name) {
    if (std::string_view(node->GetName()) == name) return true;
    // Has to come before SetName, as the old name is needed to free its entry.
    if (!RegisterNodeName(node, name)) return false;
    const CUtlString oldName = node->GetName();
    node->SetName(name);
    if (node->IsA("Bone")) node->MarkDirty(MODELDOC_BONE_NAME);
    // The file of a prefab knows what is in prefabs inside by name alone.
    if (node->IsLinked() && !(m_nStateFlags & NO_CHANGES))
        for (auto* set : m_pRoot->GetChildrenOfType<CModelDocSelectionSet>(ModelDocDepth::All))
            if (set->IsLinked() && set->Contains({.m_hAtom = node->GetHandle()})) set->MarkModified();
    // Sent last, when node and table agree for those who listen.
    SendEvent(ModelDocEvent_NodeRenamed_t{node, oldName.Get(), node->GetName()});
    return true;
}

// Files may hold names that nobody could type: they go as they are.
void CModelDoc::MoveName(CModelDocNode& from, CModelDocNode& to) {
    const CUtlString name = from.GetName();
    // The first node gives the name up before the second asks for it; two own nodes can't hold it
    // at the same time.
    GiveName(&from, "");
    GiveName(&to, name.Get());
}

// --- Adding and removing --------------------------------------------------------------------------------

// Why there can't be such a node; empty when there can.
CUtlString CModelDoc::FindRefusal(const ModelDocNodeTypeInfo_t& type, const char* name, bool isLinked,
                                  bool anyName) const {
    if (!m_pRoot && !type.IsA(CUtlStringToken("RootNode")))
        return CUtlString::CreateFormatted("Cannot add node before root: %s", name);
    if (m_Singletons.contains(type.token))
        return CUtlString::CreateFormatted("Cannot add multiple instances of singleton node type: %s", type.name);
    if (!anyName && !IsValidModelDocName(name))
        return CUtlString::CreateFormatted("Node cannot be added with invalid name: %s", name);
    // A link is no obstacle to an own node, nor an own node to a link: one of them gets shadowed.
    const CModelDocNode* holder = FindNodeByName(type.names, name);
    if (holder && !holder->IsLinked() && !isLinked)
        return CUtlString::CreateFormatted(
            "Cannot add node with duplicate name: %s (Namespace '%s')", name, GetNameNamespaceName(type.names));
    return {};
}

// Adds a node with all below it. A node that is in a document already is refused without an error
// text.
bool CModelDoc::AddNode(CModelDocNode* node, CUtlString* error, bool notify, uint32_t flags) {
    if (node->m_pDocument) return false;
    const ModelDocNodeTypeInfo_t& type = node->GetTypeDescriptor();
    const CModelDocNode* holder = FindNodeByName(type.names, node->GetName());
    // A clash between own nodes is settled by another name, so it doesn't lead to the refusal for
    // duplicates.
    if (holder && !holder->IsLinked() && !node->IsLinked())
        node->m_Name = MakeUniqueNodeName(type.names, node->GetName());
    const bool isKnown = FindModelDocNodeType(type.GetClassID()) || type.names == NAMES_UNKNOWN;
    CUtlString refusal = isKnown ? FindRefusal(type, node->GetName(), node->IsLinked())
                                 : CUtlString::CreateFormatted("Invalid node type: %s", type.name);
    // What comes with its parent stays with it: files may hold more than an editor would allow.
    if (node->m_pParent && node->m_pParent->m_pDocument == this) refusal.clear();
    if (!refusal.empty()) {
        if (error) *error = refusal;
        return false;
    }
    // A copy, since the calls that follow may change the list of children.
    const CUtlVector<CModelDocNode*> children = node->m_Children;
    if (!RegisterNode(node, flags)) return false;
    // The parent is registered by now, which is what lets its children in despite a refusal. They
    // send no event of their own; the one for the top node stands for the whole branch.
    for (CModelDocNode* child : children) AddNode(child, nullptr, false, flags);
    if (notify) SendEvent(ModelDocEvent_NodeAddedToDocument_t{node});
    return true;
}

bool CModelDoc::RegisterNode(CModelDocNode* node, uint32_t flags) {
    if (!RegisterNodeName(node, node->GetName())) return false;
    // The node remembers its place in the list, so that UnregisterNode can remove it without a
    // search.
    node->m_nDocumentIndex = m_Nodes.AddToTail(node);
    if (node->IsSingleton()) m_Singletons.try_emplace(node->GetTypeDescriptor().token, node);
    node->m_pDocument = this;
    node->SetHeldByUndo(false);
    if (IsSourceTracking()) node->SetSourceNode(m_pCurrentSource);
    if (!m_pRoot) m_pRoot = node; // nothing else is allowed before it
    // Called when list, name, document and root are set, so the node can use them.
    node->OnAddedToDocument(flags);
    if (!(m_nStateFlags & NO_HELPERS)) node->ResetHelpers(m_pHelperFactory);
    // Nodes that are restored don't count as new for the child documents.
    if (flags != ADD_RESTORED)
        CModelDocChildDocumentRegistry::Notify(this, node, CModelDocChildDocumentRegistry::NODE_ADDED);
    return true;
}

// Takes out the children first, and then the node. The pointers between parent and children aren't
// touched here, so AddNode can bring the branch back. Singletons stay registered.
void CModelDoc::RemoveNode(CModelDocNode* node) {
    if (node->m_pDocument != this || node->IsSingleton()) return;
    for (CModelDocNode* child : CUtlVector<CModelDocNode*>(node->m_Children)) RemoveNode(child);
    UnregisterNode(node, ADD_NEW);
}

void CModelDoc::UnregisterNode(CModelDocNode* node, uint32_t flags) {
    node->m_bLinkModified = false; // sets have lost what left before them
    RemoveFromSelectionSets({&node, 1});
    // The last node moves into the gap. With five nodes and number 1 leaving, number 4 becomes
    // number 1; this has to be noted before the list shrinks. If the node is the last itself,
    // nothing changes.
    m_Nodes.back()->m_nDocumentIndex = node->m_nDocumentIndex;
    m_Nodes.FastRemove(node->m_nDocumentIndex);
    // A shadowed link has no entry in the table, just one in the shadowed list; others pass their
    // name on.
    if (node->IsNameShadowed())
        SetLinkedNodeShadowed(node, false);
    else
        UnregisterNodeName(node);
    node->m_pDocument = nullptr;
    node->OnRemovedFromDocument(this);
    node->ResetHelpers(nullptr);
    if (flags != ADD_RESTORED)
        CModelDocChildDocumentRegistry::Notify(this, node, CModelDocChildDocumentRegistry::NODE_REMOVED);
    SendEvent(ModelDocEvent_NodeRemovedFromDocument_t{node});
    // Comes after the calls above, which could have noted another change. An entry left here would
    // outlive the node.
    m_PendingChanges.erase(node);
}

// Sets that leave together with the nodes are passed over and keep their content.
void CModelDoc::RemoveFromSelectionSets(std::span<CModelDocNode* const> nodes) {
    if (CModelDocPrimarySelectionSet* selection = GetPrimarySelectionSet()) selection->RemoveReferencesTo(nodes);
    for (CModelDocSelectionSet* set : GetSelectionSets())
        if (std::ranges::find(nodes, set) == nodes.end()) set->RemoveReferencesTo(nodes);
}

CUtlVector<CModelDocSelectionSet*> CModelDoc::GetSelectionSets() const {
    CUtlVector<CModelDocSelectionSet*> sets;
    for (const char* list : {"SelectionSetList", "ScratchArea"})
        if (const CModelDocNode* node = FindSingletonNode(list))
            for (CModelDocSelectionSet* set : node->GetChildrenOfType<CModelDocSelectionSet>(ModelDocDepth::Folders))
                sets.push_back(set);
    return sets;
}

// Goes through the child documents first, and through theirs in turn, then through the sets of
// this one.
void CModelDoc::FindMissingNodesOfSelectionSets() {
    if (m_pChildDocuments)
        for (const auto& child : m_pChildDocuments->GetDocuments())
            if (child->m_pDocument) child->m_pDocument->FindMissingNodesOfSelectionSets();
    for (CModelDocSelectionSet* set : GetSelectionSets()) set->FindMissingNodes();
}

// --- Making nodes ---------------------------------------------------------------------------------------

CModelDocNode* CModelDoc::GetOrCreateSingletonNode(const ModelDocClassID& type) {
    CModelDocNode* node = FindSingletonNode(type);
    return node ? node : CreateNodeInternal(type, "", nullptr, CREATE_INTERNAL);
}

// Decides which document the node is made in. Without a prefab above it, or with an unknown type,
// it is this one, and CreateNodeInternal reports what is wrong.
CModelDocNode* CModelDoc::CreateNode(const ModelDocClassID& typeName, const char* name, CModelDocNode* parent,
                                     uint32_t flags, CUtlString* error) {
    const ModelDocNodeTypeInfo_t* type = FindModelDocNodeType(typeName);
    CModelDoc* linked = parent ? parent->GetLinkSourceDocument() : nullptr;
    if (parent && !(flags & CREATE_INTERNAL) && IsPrefabWithoutDocument(*parent)) {
        if (error) *error = "The prefab has no file yet that could hold nodes";
        return nullptr;
    }
    if (!type || !linked) return CreateNodeInternal(typeName, name, parent, flags, error);

    // What is made below a prefab belongs to its document, and shows up here as a link.
    FlushPendingChanges(); // names that nodes have got here are taken there, too
    CUtlString unique = name;
    // Must be unique in the document of the prefab, where the node will live, and not here.
    if (!(flags & CREATE_EXACT_NAME) && !unique.empty()) unique = linked->MakeUniqueNodeName(type->names, name);
    CModelDocNode* source = parent->GetLinkSource();
    // A source in another document can't be the parent there. Without one, the other document
    // picks the default parent.
    if (source && source->GetDocument() != linked) source = nullptr;
    // The place may again lie in a prefab of that document, and then the request is passed on once
    // more.
    CModelDocNode* node = linked->CreateNode(typeName, unique.Get(), source, flags, error);
    // The caller gets the link in this document, or null if none has appeared below the parent.
    return node ? node->FindLinkedNodeUnder(parent) : nullptr;
}

CModelDocNode* CModelDoc::CreateNodeInternal(const ModelDocClassID& typeName, const char* wantedName,
                                             CModelDocNode* parent, uint32_t flags, CUtlString* error) {
    const auto refuse = [&](const CUtlString& reason) {
        if (error) *error = reason;
        return nullptr;
    };
    // Where sources are tracked, nodes are made within a source scope or internally.
    if (!(flags & CREATE_INTERNAL) && IsSourceTracking() && m_nSourceScopes == 0)
        return refuse("Nodes of this document are made on behalf of others only");
    const ModelDocNodeTypeInfo_t* type = FindModelDocNodeType(typeName);
    if (!type || type->kind == MODELDOC_ABSTRACT) return refuse("This game has no such type of nodes");
    if (parent && parent->m_pDocument != this) return refuse("The parent belongs to another document");
    CUtlString name = type->kind == MODELDOC_SINGLETON ? "" : wantedName;
    if (!name.empty() && !(flags & CREATE_EXACT_NAME)) name = MakeUniqueNodeName(type->names, name.Get());
    constexpr uint32_t kAnyName = CREATE_EXACT_NAME | CREATE_INTERNAL;
    // An invalid name is let through if it is wanted exactly and the call is internal. Either flag
    // alone isn't enough.
    const bool isOdd = (flags & kAnyName) == kAnyName && !IsValidModelDocName(name);
    if (const CUtlString refusal = FindRefusal(*type, name.Get(), false, isOdd); !refusal.empty())
        return refuse(refusal);

    CModelDocNode* node = CreateModelDocNode(*type);
    // AddNode would refuse an invalid name, so such a node is added without one and named
    // afterwards by GiveName.
    if (!isOdd) node->m_Name = name;
    if (!parent && m_pRoot) parent = FindDefaultParent(typeName);
    const bool notify = !(m_nStateFlags & NO_NODE_EVENTS);
    if (!AddNode(node, error, notify)) {
        // The node was not taken in, so it still belongs to this method.
        delete node;
        return nullptr;
    }
    if (isOdd) GiveName(node, name.Get());
    return AnnounceNewNode(node, parent, notify);
}

// Null when a listener has deleted it.
CModelDocNode* CModelDoc::AnnounceNewNode(CModelDocNode* node, CModelDocNode* parent, bool notify) {
    // Listeners may delete the node during the calls below. The pointer couldn't tell, but the
    // handle no longer resolves then.
    const CModelDocAtomHandle handle = node->GetHandle();
    if (parent) parent->InsertChild(node, parent->GetChildCount(), false);
    // Recorded before the parent's listeners are told, so what they change comes later in the
    // history.
    if (CUndoHistory* history = GetRecordingHistory()) history->AddNewObjectElement(node);
    if (parent && notify) parent->NotifyChildListChanged(parent->GetChildCount() - 1);
    return handle.Resolve() && node->m_pDocument == this ? node : nullptr;
}

// --- Deleting -------------------------------------------------------------------------------------------

// With all below them that goes along: singletons stay, also those that stand in a folder.
static void CollectLeaving(CModelDocNode* node, CUtlVector<CModelDocNode*>& leaving) {
    // Stops at a singleton, with everything below it.
    if (node->IsSingleton()) return;
    leaving.push_back(node);
    for (CModelDocNode* child : node->GetChildren()) CollectLeaving(child, leaving);
}

// Deletes what can be deleted; false means that singletons were among the nodes, not that nothing
// happened.
bool CModelDoc::DeleteNodes(std::span<CModelDocNode* const> nodes) {
    CUtlVector<CModelDocNode*> ordinary;
    for (CModelDocNode* node : nodes)
        if (node && !node->IsSingleton()) ordinary.push_back(node);
    const bool hasSingletons =
        std::ranges::any_of(nodes, [](const CModelDocNode* node) { return node && node->IsSingleton(); });

    // With a parent and its child both given, the parent alone is deleted and takes the child
    // along.
    const CUtlVector<CModelDocNode*> topmost = CModelDocNode::GetTopmostNodes(ordinary);
    CUtlVector<CModelDocNode*> leaving;
    for (CModelDocNode* node : topmost) CollectLeaving(node, leaving);
    if (CModelDocPrimarySelectionSet* selection = GetPrimarySelectionSet(); selection && !leaving.empty())
        selection->SetNodes(leaving, SELECTION_SET_REMOVE); // which listeners hear of
    // Done once for the whole group, while all of the nodes still exist.
    RemoveFromSelectionSets(leaving);
    std::vector<CModelDocAtomHandle> handles; // a node may be gone with its copy in another prefab
    for (const CModelDocNode* node : topmost) handles.push_back(node->GetHandle());
    // From the end on, since those behind a node hear that their place has changed.
    for (const CModelDocAtomHandle& handle : std::views::reverse(handles))
        if (CModelDocAtom* node = handle.Resolve()) DeleteNode(node->GetNode());
    return !hasSingletons;
}

// Deletes a link at its source, in the document that owns it.
bool CModelDoc::DeleteNode(CModelDocNode* node) {
    const CModelDocAtomHandle handle = node->GetHandle();
    PropagateLinks();                   // what was changed below it stays in the files of prefabs
    if (!handle.Resolve()) return true; // its prefab shows another file now
    CModelDoc* document = this;
    // A source may be a link itself when prefabs are nested, so this goes on to the node that
    // isn't one.
    while (node->IsLinked()) {
        node = node->GetLinkSource();
        document = node->GetDocument();
        if (!document) return false;
    }
    return document->DeleteInThisDocument(node);
}

// Takes away the link in this document and leaves its source alone, unlike DeleteNode.
bool CModelDoc::DeleteLinkedNode(CModelDocNode* node) { return node->IsLinked() && DeleteInThisDocument(node); }

bool CModelDoc::DeleteInThisDocument(CModelDocNode* node) {
    if (node->IsSingleton() || node->m_pDocument != this || !node->GetParent()) return false;
    CModelDocPrimarySelectionSet* selection = GetPrimarySelectionSet();
    // Brackets the moves and the removal, so that they make up one update of the selection.
    if (selection) selection->BeginUpdate(true);
    // Singletons stay, also those that stand in a folder.
    CUtlVector<CModelDocNode*> below;
    // Collected beforehand, because moving a child changes the tree that would be walked.
    node->GetChildrenOfClass("Node", ModelDocDepth::All, 0, below);
    // Each goes in front of the node and pushes it back by one, which keeps their order: with the
    // node at 3, the first lands at 3 and the second at 4.
    for (CModelDocNode* child : below)
        if (child->IsSingleton()) node->GetParent()->InsertChild(child, node->GetParent()->FindChildIndex(node));
    node->GetParent()->DestroyChild(node);
    if (selection) selection->EndUpdate();
    node->DestroyDetached(true); // unless undo keeps it
    return true;
}

// Gives an empty list when the document has no such singleton.
CUtlVector<CModelDocNode*> GetListedNodes(const CModelDoc& document, const char* list, const char* type,
                                          ModelDocDepth depth) {
    CUtlVector<CModelDocNode*> nodes;
    if (const CModelDocNode* singleton = document.FindSingletonNode(list))
        singleton->GetChildrenOfClass(type, depth, 0, nodes);
    return nodes;
}
