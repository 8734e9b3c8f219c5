#include "animgraphdoclib/graph.h"

#include "animgraphdoclib/logmanager.h"
#include "animgraphdoclib/subgraphnode.h"
#include "createbyname.h"

REFLECTED_CLASS(CAnimGraphDoc_SubGraph, Reflection::Object, KEEPS_STORED_FORM(CAnimGraphDoc_SubGraph))

// Graphs can be assigned, but not cloned.
static void* CopyGraph(const void* from, void* to) {
    if (to) *static_cast<CAnimGraphDoc_Graph*>(to) = *static_cast<const CAnimGraphDoc_Graph*>(from);
    return to;
}
CLASS(CAnimGraphDoc_Graph, CAnimGraphDoc_SubGraph, .load = CALL(CAnimGraphDoc_Graph::OnLoaded), .copy = CopyGraph)

// --- Sub-graphs -----------------------------------------------------------------------------------------

void CAnimGraphDoc_SubGraph::SetOwner(CAnimGraphDoc_DocumentContext* owner) {
    m_pOwner = owner;
    m_nodeManager.SetOwner(owner);
    m_componentManager.SetOwner(owner);
}

void CAnimGraphDoc_SubGraph::ResolveSubGraphs(CUtlVector<CUtlString>& errors) {
    if (m_pOwner) m_pOwner->m_pSubGraphManager->LoadNodeSubGraphs(m_nodeManager, errors);
}

void CAnimGraphDoc_SubGraph::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    m_nodeManager.CollectUsedIDs(used);
    m_componentManager.CollectUsedIDs(used);
    if (!used.m_bGroups || !m_pOwner) return;
    for (const CSmartPtr<CAnimParameterBase>& parameter : m_pOwner->m_Graph.GetParameterManager().m_Parameters)
        if (parameter && m_referencedParamGroups.HasElement(parameter->GetGroup())) used.Add(parameter->m_id);
    for (const CSmartPtr<CAnimTagBase>& tag : m_pOwner->m_Graph.GetTagManager().m_tags)
        if (m_referencedTagGroups.HasElement(tag->GetGroup())) used.Add(tag->m_tagID);
}

// Makes the list hold a copy of each wanted object of the graph. Those that are there already keep their places.
template <class T, class ID, class IsWanted>
static void RefreshList(CUtlVector<CSmartPtr<T>>& local, const CUtlVector<CSmartPtr<T>>& all, ID T::*id,
                        const IsWanted& isWanted) {
    std::map<ID, CSmartPtr<T>> copies;
    CUtlVector<ID> order;
    for (const CSmartPtr<T>& object : all) {
        if (!object || !isWanted((*object).*id)) continue;
        if (copies.try_emplace((*object).*id, CloneAs(*object)).second) order.push_back((*object).*id);
    }
    CUtlVector<CSmartPtr<T>> refreshed;
    auto take = [&](ID which) {
        if (auto copy = copies.extract(which)) refreshed.push_back(copy.mapped());
    };
    for (const CSmartPtr<T>& object : local)
        if (object) take((*object).*id);
    for (ID which : order) take(which);
    local = std::move(refreshed);
}

void CAnimGraphDoc_SubGraph::RefreshLocalParametersAndTags() {
    if (!m_pOwner) return;
    const CAnimGraphDoc_Graph& graph = m_pOwner->m_Graph;
    const bool keepsAll = &graph == this;
    AnimGraphDocUsedIDs used, inside;
    if (!keepsAll) CollectUsedIDs(used);
    for (const CAnimGraphDoc_ContainerNodeBase* container : m_nodeManager.GetContainerNodes())
        if (dynamic_cast<const CAnimGraphDoc_SubGraphNode*>(container)) container->CollectUsedIDs(inside);

    auto isWanted = [&](const auto& usedHere, const auto& usedInside) {
        return [&, keepsAll](auto id) { return (keepsAll || usedHere.HasElement(id)) && !usedInside.HasElement(id); };
    };
    RefreshList(m_localParameters,
                graph.GetParameterManager().m_Parameters,
                &CAnimParameterBase::m_id,
                isWanted(used.m_Parameters, inside.m_Parameters));
    RefreshList(
        m_localTags, graph.GetTagManager().m_tags, &CAnimTagBase::m_tagID, isWanted(used.m_Tags, inside.m_Tags));
}

// --- Graphs ---------------------------------------------------------------------------------------------

CAnimGraphDoc_Graph::CAnimGraphDoc_Graph()
    : m_pScriptEditManager(new CAnimGraphDoc_ScriptEditManager),
      m_pParameterManager(new CAnimGraphDoc_ParameterManager), m_pTagManager(new CAnimGraphDoc_TagManager),
      m_pContext(new CAnimGraphDoc_DocumentContext(*this)) {
    SetOwner(m_pContext.get());
}
CAnimGraphDoc_Graph::~CAnimGraphDoc_Graph() = default;

CAnimGraphDoc_Graph& CAnimGraphDoc_Graph::operator=(const CAnimGraphDoc_Graph& other) {
    if (this == &other) return *this;
    CAnimGraphDoc_SubGraph::operator=(other);
    m_pSettingsManager = other.m_pSettingsManager;
    m_clipDataManager = other.m_clipDataManager;
    m_modelName = other.m_modelName;
    m_previewModelName = other.m_previewModelName;
    m_pScriptEditManager = other.m_pScriptEditManager;
    m_pParameterManager = other.m_pParameterManager;
    m_pTagManager = other.m_pTagManager;
    // What knows its document can't be shared between two.
    for (CSmartPtr<CAnimGraphDoc_Component>& component : m_componentManager.m_components)
        if (component) component = CloneAs(*component);
    for (int slot = 0; slot < m_clipDataManager.m_itemTable.SlotCount(); ++slot)
        if (CSmartPtr<CAnimGraphDoc_ClipData>& clip = m_clipDataManager.m_itemTable.Value(slot)) clip = CloneAs(*clip);
    SetOwner(m_pContext.get());
    return *this;
}

void CAnimGraphDoc_Graph::SetOwner(CAnimGraphDoc_DocumentContext* owner) {
    m_clipDataManager.SetOwner(owner);
    CAnimGraphDoc_SubGraph::SetOwner(owner);
}

void CAnimGraphDoc_Graph::ResolveSubGraphs(CUtlVector<CUtlString>& errors) {
    CAnimGraphDoc_SubGraph::ResolveSubGraphs(errors);
    GetSubGraphManager().ApplyAllSubGraphs();
}

void CAnimGraphDoc_Graph::OnLoaded(CKV3TransferLoadContext&) {
    GetSubGraphManager().MergeLocalParametersAndTags(*this);
    SetOwner(m_pContext.get());
}
