/*
 * Loads, copies, upgrades and prepares for saving what a document says. A graph's managers hold
 * the parameters and tags in use, while the local lists are what one file says of them: loading
 * merges a graph's local lists into the managers, and a refresh before saving builds them again
 * from there. Which ones belong in a file follows from the ids that its nodes, components and
 * referenced groups use, compared with what other files have on disk. Nearly all of this reaches
 * the managers through the owner, so SetOwner has to come first.
 */
#include "animgraphdoclib/graph.h"

#include "animgraphdoclib/graphfile.h"
#include "animgraphdoclib/graphwalk.h"
#include "animgraphdoclib/logmanager.h"
#include "common/opendocuments.h"
#include "contentfile.h"
#include "loadcontext.h"

template <class T, class ID>
static void GiveOwnIDs(const CUtlVector<COwnedPtr<T>>& objects, ID T::*member, CKV3TransferLoadContext& context) {
    // Pointers to the ids go in, not copies, so that a new id lands in the object itself.
    std::vector<std::pair<AnimID*, CUtlString>> ids;
    for (const COwnedPtr<T>& object : objects)
        if (object) ids.emplace_back(&((*object).*member), object->GetName());
    GiveOwnIDs(ids, context);
}
static void LoadSubGraph(void* object, CKV3TransferLoadContext& context) {
    RememberStoredForm<CAnimGraphDoc_SubGraph>(object, context);
    auto& subGraph = *static_cast<CAnimGraphDoc_SubGraph*>(object);
    GiveOwnIDs(subGraph.m_localParameters, &CAnimParameterBase::m_id, context);
    GiveOwnIDs(subGraph.m_localTags, &CAnimTagBase::m_tagID, context);
}
REFLECTED_CLASS(CAnimGraphDoc_SubGraph, Reflection::Object, .save = &KeepStoredForm<CAnimGraphDoc_SubGraph>,
                .load = &LoadSubGraph)

// Graphs can be assigned, but not cloned.
static void* CopyGraph(const void* from, void* to) {
    // With a null target nothing is made and null goes back, so a clone fails instead of yielding
    // half a graph.
    if (to) *static_cast<CAnimGraphDoc_Graph*>(to) = *static_cast<const CAnimGraphDoc_Graph*>(from);
    return to;
}
CLASS(CAnimGraphDoc_Graph, CAnimGraphDoc_SubGraph, .load = CALL(CAnimGraphDoc_Graph::OnLoaded), .copy = CopyGraph)

// --- Sub-graphs -----------------------------------------------------------------------------------------

void CAnimGraphDoc_SubGraph::SetOwner(CAnimGraphDoc_DocumentContext* owner) {
    m_pOwner.Set(owner);
    SetOwnerOfParts(*this, owner);
}

void CAnimGraphDoc_SubGraph::ResolveSubGraphs(CUtlVector<CUtlString>& errors) {
    // Only the owner leads to the manager that loads files. A sub-graph outside of a document
    // loads nothing here and adds no error.
    if (GetOwner()) GetOwner()->m_pSubGraphManager->LoadNodeSubGraphs(m_nodeManager, errors);
}

bool CAnimGraphDoc_SubGraph::UpgradeData(const CModel* model) {
    bool isChanged = UpgradeParts(*this, model);
    if (model) // without one, each has been upgraded when it was loaded
        for (CAnimGraphDoc_SubGraph* inside : GetUsedSubGraphs(*this)) isChanged |= UpgradeParts(*inside, model);
    // The calls above are joined by |= because it runs the upgrade of each sub-graph, also after
    // something has changed; || would skip the rest.
    return isChanged;
}

void CAnimGraphDoc_SubGraph::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    m_nodeManager.CollectUsedIDs(used);
    m_componentManager.CollectUsedIDs(used);
    // Groups are looked up among the graph's own parameters and tags. Without an owner, only the
    // ids from nodes and components are found.
    if (!used.m_bGroups || !GetOwner()) return;
    for (const CSmartPtr<CAnimParameterBase>& parameter : GetOwner()->m_Graph.GetParameterManager().m_Parameters)
        if (parameter && m_referencedParamGroups.HasElement(parameter->GetGroup())) used.Add(parameter->m_id);
    for (const CSmartPtr<CAnimTagBase>& tag : GetOwner()->m_Graph.GetTagManager().m_tags)
        if (tag && m_referencedTagGroups.HasElement(tag->GetGroup())) used.Add(tag->m_tagID);
}

// Makes the list hold a copy of each wanted object of the graph. Those that are there already keep their places.
template <class T, class ID, class IsWanted>
static void RefreshList(CUtlVector<COwnedPtr<T>>& local, const CUtlVector<COwnedPtr<T>>& all, ID T::*id,
                        const IsWanted& isWanted) {
    // Points into `all`, which must not change until the list is finished. If two objects share an
    // id, the first one counts.
    std::map<ID, const COwnedPtr<T>*> wanted;
    for (const COwnedPtr<T>& object : all)
        if (object && isWanted((*object).*id)) wanted.try_emplace((*object).*id, &object);
    CUtlVector<COwnedPtr<T>> refreshed;
    auto take = [&](const CUtlVector<COwnedPtr<T>>& order) {
        for (const COwnedPtr<T>& object : order) {
            const auto found = object ? wanted.find((*object).*id) : wanted.end();
            if (found == wanted.end()) continue;
            refreshed.push_back(*found->second);
            // Erased once taken, so the second pass adds only what the first has not. With local
            // 5, 3, 9 and wanted 3, 4, 5 in the graph, the first pass gives 5, 3 and the second
            // adds 4. The content comes from the graph each time, only the order from the local
            // list.
            wanted.erase(found);
        }
    };
    take(local);
    take(all);
    local = std::move(refreshed);
}

void CAnimGraphDoc_SubGraph::SetLocalParametersAndTags(const AnimGraphDocUsedIDs& wanted) {
    // Needs an owner; both callers return early without one. A wanted id that the graph doesn't
    // have is dropped silently.
    const CAnimGraphDoc_Graph& graph = GetOwner()->m_Graph;
    auto isWanted = [&](auto id) { return wanted.Has(id); };
    RefreshList(m_localParameters, graph.GetParameterManager().m_Parameters, &CAnimParameterBase::m_id, isWanted);
    RefreshList(m_localTags, graph.GetTagManager().m_tags, &CAnimTagBase::m_tagID, isWanted);
}

AnimGraphDocUsedIDs CAnimGraphDoc_SubGraph::CollectOwnIDs() const {
    AnimGraphDocUsedIDs own;
    // Groups still count, and for a whole graph the clip data too, since the call below is
    // virtual.
    own.m_bSubGraphs = false;
    CollectUsedIDs(own);
    return own;
}

static void AddAll(const CUtlVector<COwnedPtr<CAnimParameterBase>>& parameters,
                   const CUtlVector<COwnedPtr<CAnimTagBase>>& tags, AnimGraphDocUsedIDs& ids) {
    for (const COwnedPtr<CAnimParameterBase>& parameter : parameters)
        if (parameter) ids.Add(parameter->m_id);
    for (const COwnedPtr<CAnimTagBase>& tag : tags)
        if (tag) ids.Add(tag->m_tagID);
}

// What the document's file has now. Since it was loaded, changes may have been saved and undone again, or another
// document may have saved it.
AnimGraphDocUsedIDs CAnimGraphDoc_SubGraph::ReadSavedIDs() const {
    AnimGraphDocUsedIDs saved;
    const CAnimGraphDoc_Graph& graph = GetOwner()->m_Graph;
    const CUtlString path =
        this == &graph ? CUtlString(GetOpenDocumentPath(this)) : graph.GetSubGraphManager().GetFileName(*this);
    CUtlVector<CUtlString> errors;
    const std::optional<std::string> text = path.IsEmpty() ? std::nullopt : ReadContentFile(path, errors);
    // Sub-graphs inside stay unloaded, as only the local lists matter. A missing path, an
    // unreadable file or a failed load all give an empty set, and the errors end here.
    const std::unique_ptr<CAnimGraphDoc_SubGraph> file = text ? LoadAnimGraphFromKV3(*text, false, errors) : nullptr;
    if (file) AddAll(file->m_localParameters, file->m_localTags, saved);
    return saved;
}

void CAnimGraphDoc_SubGraph::UpdateLocalParametersAndTags() {
    if (!GetOwner()) return;
    AnimGraphDocUsedIDs wanted = CollectOwnIDs();
    // What is in the lists already stays wanted, even when unused, so only objects that the graph
    // has lost fall out.
    AddAll(m_localParameters, m_localTags, wanted);
    SetLocalParametersAndTags(wanted);
}

void CAnimGraphDoc_SubGraph::RefreshLocalParametersAndTags() {
    if (!GetOwner()) return;
    const CAnimGraphDoc_Graph& graph = GetOwner()->m_Graph;
    // `wanted` is what this file uses itself. `unused` starts as all else that it might have to
    // keep, and the steps below take out what is kept elsewhere.
    AnimGraphDocUsedIDs wanted = CollectOwnIDs(), unused;
    if (this == &graph)
        AddAll(graph.GetParameterManager().m_Parameters, graph.GetTagManager().m_tags, unused);
    else
        unused = ReadSavedIDs();
    unused.RemoveIf([&](auto id) { return wanted.Has(id); });

    // Perhaps only this file is saved. It may leave out what another one has and keeps; all else would be gone.
    for (const CAnimGraphDoc_SubGraph* other : GetUsedSubGraphs(graph)) {
        // Each ReadSavedIDs loads a file, so none is read once nothing is left to decide.
        if (other == this || unused.IsEmpty()) continue;
        const AnimGraphDocUsedIDs own = other->CollectOwnIDs(), saved = other->ReadSavedIDs();
        // Both are needed: an id that is used but not saved is not on disk there yet, and one that
        // is saved but not used may go with that file's next save. Say the graph has 1, 2 and 3
        // and uses 1 itself, and a sub-graph uses 2. If 2 is in the sub-graph's file, the graph
        // keeps 1 and 3, otherwise all three.
        unused.RemoveIf([&](auto id) { return own.Has(id) && saved.Has(id); });
    }
    if (this != &graph && !unused.IsEmpty()) {
        const AnimGraphDocUsedIDs saved = graph.ReadSavedIDs();
        // Here being saved is enough, since a graph gives up an unused id only when a sub-graph
        // both uses it and has it on disk.
        unused.RemoveIf([&](auto id) { return saved.Has(id); });
    }
    for (AnimParamID id : unused.m_Parameters) wanted.Add(id);
    for (AnimTagID id : unused.m_Tags) wanted.Add(id);
    SetLocalParametersAndTags(wanted);
}

// --- Graphs ---------------------------------------------------------------------------------------------

CAnimGraphDoc_Graph::CAnimGraphDoc_Graph()
    : m_pScriptEditManager(new CAnimGraphDoc_ScriptEditManager),
      m_pParameterManager(new CAnimGraphDoc_ParameterManager), m_pTagManager(new CAnimGraphDoc_TagManager),
      m_pContext(new CAnimGraphDoc_DocumentContext(*this)) {
    SetOwner(m_pContext.get());
    // The function keeps `this`, so the entry may not outlive the graph; the destructor removes
    // it.
    AddOpenDocument(this, [this](KeyValues3& root) { SaveAnimGraphToKV3(*this, root); });
}
CAnimGraphDoc_Graph::~CAnimGraphDoc_Graph() { RemoveOpenDocument(this); }

CAnimGraphDoc_Graph& CAnimGraphDoc_Graph::operator=(const CAnimGraphDoc_Graph& other) {
    if (this == &other) return *this;
    GetSubGraphManager().SetAsideAllBut(other.GetSubGraphManager());
    // What nodes and components refer to comes first.
    *m_pParameterManager = *other.m_pParameterManager;
    *m_pTagManager = *other.m_pTagManager;
    // Shares the manager itself, while the two lines above copy content into managers that stay
    // this graph's own.
    m_pScriptEditManager = other.m_pScriptEditManager;
    GetSubGraphManager().TakeContent(other.GetSubGraphManager());
    CAnimGraphDoc_SubGraph::operator=(other);
    m_pSettingsManager = other.m_pSettingsManager;
    m_clipDataManager = other.m_clipDataManager;
    m_modelName = other.m_modelName;
    m_previewModelName = other.m_previewModelName;
    // Assignment leaves this graph's own pointer up alone, but copied parts may still point to the
    // other document. This has to follow the last copied member.
    SetOwner(m_pContext.get());
    return *this;
}

void CAnimGraphDoc_Graph::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    CAnimGraphDoc_SubGraph::CollectUsedIDs(used);
    // Only whole graphs have clip data, so the base can't collect its ids.
    CollectIDsOfParts(m_clipDataManager, used);
}

void CAnimGraphDoc_Graph::ResolveSubGraphs(CUtlVector<CUtlString>& errors) {
    CAnimGraphDoc_SubGraph::ResolveSubGraphs(errors);
    GetSubGraphManager().ApplyAllSubGraphs();
    UpgradeData(nullptr); // which may need parameters of the sub-graphs
}

void CAnimGraphDoc_Graph::OnLoaded(CKV3TransferLoadContext&) {
    // The managers are filled first, then the parts get their owner, and only then can an upgrade
    // find the graph and its parameters through it.
    GetSubGraphManager().MergeLocalParametersAndTags(*this);
    SetOwner(m_pContext.get());
    UpgradeData(nullptr);
}
