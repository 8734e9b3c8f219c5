/*
 * Keeps the sub-graph files of a document in a table by name, and counts who uses them. Loading a
 * file or taking it from another document ends in MakeHandle, directly or through Add, and the
 * receipt in the handle leads back to ReleaseSubGraph, which drops the file with its last use. The
 * parameters and tags that a file brings are copied into the owner's graph by id, and this has to
 * happen before the sub-graph gets its owner. Once the owner is gone, these copies are skipped.
 */
#include "animgraphdoclib/subgraphmanager.h"

#include "animgraphdoclib/graphfile.h"
#include "animgraphdoclib/graphwalk.h"
#include "animgraphdoclib/subgraphnode.h"
#include "common/opendocuments.h"
#include "contentfile.h"

CAnimGraphDoc_SubGraphManager::~CAnimGraphDoc_SubGraphManager() {
    // The open documents know each sub-graph by its pointer, so it has to be taken out of them
    // before the table frees it.
    for (const auto& [name, entry] : m_SubGraphs) RemoveOpenDocument(entry.subGraph.get());
}

CUtlString MakeCircleError(const CUtlString& subGraphFile) {
    return CUtlString::CreateFormatted("Sub-graph contains itself: %s", subGraphFile.Get());
}

// --- Files ----------------------------------------------------------------------------------------------

CAnimGraphDoc_SubGraphHandle CAnimGraphDoc_SubGraphManager::MakeHandle(const CUtlString& name) {
    // This would make an empty entry for an unknown name, so callers make sure first that the file
    // is in the table.
    Entry& entry = m_SubGraphs[name];
    ++entry.useCount;
    if (entry.isSetAside) { // and perhaps those inside, which it has held since
        CUtlVector<CAnimGraphDoc_SubGraph*> used = GetUsedSubGraphs(*entry.subGraph);
        used.push_back(entry.subGraph.get());
        // While the file was set aside, the graph may have lost what it and the files inside it
        // use. The exchange clears the mark and gives its old value, so each file is merged only
        // once, and one that wasn't set aside is left alone.
        for (auto& [file, other] : m_SubGraphs)
            if (used.HasElement(other.subGraph.get()) && std::exchange(other.isSetAside, false))
                MergeLocalParametersAndTags(*other.subGraph);
    }
    // The receipt holds the manager, so that it is still there for the last release. The name is
    // copied because the receipt outlives the argument.
    auto release = [name, manager = CSmartPtr<CAnimGraphDoc_SubGraphManager>(this)](void*) {
        manager->ReleaseSubGraph(name);
    };
    // The table owns the sub-graph, and the receipt's deleter only gives the use back. Copies of
    // one handle share a receipt and count as one use: a file loaded twice has a count of 2,
    // however often the two handles are copied.
    return {entry.subGraph.get(), name, std::shared_ptr<void>(entry.subGraph.get(), release)};
}

void CAnimGraphDoc_SubGraphManager::ReleaseSubGraph(const CUtlString& name) {
    auto found = m_SubGraphs.find(name);
    // The count goes down within the condition, and the rest runs only for the last use.
    if (found == m_SubGraphs.end() || --found->second.useCount > 0) return;
    // Its nodes may release other sub-graphs, so that it must be out of the table before it goes.
    const std::unique_ptr<CAnimGraphDoc_SubGraph> subGraph = std::move(found->second.subGraph);
    m_SubGraphs.erase(found);
    RemoveOpenDocument(subGraph.get());
}

CAnimGraphDoc_SubGraphHandle CAnimGraphDoc_SubGraphManager::LoadAnimGraphFile(const CUtlString& name,
                                                                              CUtlVector<CUtlString>& errors) {
    if (name.IsEmpty()) return {};
    // This must come before the look into the table, where a file is already found while its inner
    // files load. When a contains b and b contains a, the list is a, b when a is asked for again,
    // which is an error and not another handle.
    if (m_Loading.HasElement(name)) {
        errors.push_back(MakeCircleError(name));
        return {};
    }
    if (m_SubGraphs.contains(name)) return MakeHandle(name);

    const std::optional<std::string> text = ReadContentFile(name, errors, "Missing file '%s'");
    std::unique_ptr<CAnimGraphDoc_SubGraph> subGraph = text ? LoadAnimGraphFromKV3(*text, false, errors) : nullptr;
    // A file that is missing or can't be read as a graph has left its errors in the list, and the
    // caller gets an empty handle.
    if (!subGraph) return {};
    // Components make the parameters that are missing, so that the file's come first.
    MergeLocalParametersAndTags(*subGraph);
    // The handle keeps the file in the table while the files inside it are loaded.
    const CAnimGraphDoc_SubGraphHandle handle = Add(name, std::move(subGraph));
    m_Loading.push_back(name);
    LoadNodeSubGraphs(handle.m_pSubGraph->m_nodeManager, errors);
    m_Loading.pop_back();
    return handle;
}

CAnimGraphDoc_SubGraphHandle CAnimGraphDoc_SubGraphManager::Add(const CUtlString& name,
                                                                std::unique_ptr<CAnimGraphDoc_SubGraph> subGraph) {
    CAnimGraphDoc_SubGraph& added = *subGraph;
    // The function refers to the sub-graph itself, so the open document must be removed before the
    // sub-graph is freed. Moving the pointer into the table below doesn't move the object.
    AddOpenDocument(&added, [&added](KeyValues3& root) { SaveAnimGraphToKV3(added, root); });
    SetOpenDocumentPath(&added, name);
    m_SubGraphs[name].subGraph = std::move(subGraph);
    // MakeHandle reads the table, so the sub-graph must be in it by now. The owner comes last,
    // when the file has its place and its first use.
    CAnimGraphDoc_SubGraphHandle handle = MakeHandle(name);
    added.SetOwner(m_pOwner.Get());
    added.UpgradeData(nullptr);
    return handle;
}

CAnimGraphDoc_SubGraphHandle CAnimGraphDoc_SubGraphManager::TakeSubGraph(const CAnimGraphDoc_SubGraphHandle& subGraph) {
    if (!subGraph) return subGraph;
    if (m_SubGraphs.contains(subGraph.m_FileName)) return MakeHandle(subGraph.m_FileName);
    // The lists are brought up to date in the copy, so that the other document's sub-graph isn't
    // changed. The merge needs the current ones, and only after it are the original's put back.
    auto copy = std::make_unique<CAnimGraphDoc_SubGraph>(*subGraph.m_pSubGraph);
    copy->UpdateLocalParametersAndTags(); // to what its document has now
    MergeLocalParametersAndTags(*copy);
    copy->m_localParameters = subGraph.m_pSubGraph->m_localParameters; // the copy is like the original
    copy->m_localTags = subGraph.m_pSubGraph->m_localTags;
    return Add(subGraph.m_FileName, std::move(copy));
}

void CAnimGraphDoc_SubGraphManager::TakeContent(const CAnimGraphDoc_SubGraphManager& other) {
    // The handles keep every file loaded until the end. Replacing a file's content can drop nodes
    // that had the last use of another file in this list.
    std::vector<std::pair<CAnimGraphDoc_SubGraphHandle, const CAnimGraphDoc_SubGraph*>> files;
    for (const auto& [name, entry] : other.m_SubGraphs)
        if (m_SubGraphs.contains(name)) files.emplace_back(MakeHandle(name), entry.subGraph.get());
    // While only some of them have changed, one could seem to contain itself, or to have no inputs. Outside of the
    // document, their nodes still show the other's files.
    for (const auto& [file, content] : files) file.m_pSubGraph->SetOwner(nullptr);
    // The content is assigned to the existing object, so pointers in handles stay valid.
    for (const auto& [file, content] : files) *file.m_pSubGraph = *content;
    for (const auto& [file, content] : files) file.m_pSubGraph->SetOwner(m_pOwner.Get());
}

void CAnimGraphDoc_SubGraphManager::SetAsideAllBut(const CAnimGraphDoc_SubGraphManager& other) {
    for (auto& [name, entry] : m_SubGraphs) {
        const bool wasSetAside = std::exchange(entry.isSetAside, !other.m_SubGraphs.contains(name));
        // Only a file that is newly set aside takes note of its parameters and tags. One that was
        // so before keeps its older lists, as the graph may have lost those entries since.
        if (entry.isSetAside && !wasSetAside) entry.subGraph->UpdateLocalParametersAndTags();
    }
}

void CAnimGraphDoc_SubGraphManager::LoadNodeSubGraphs(CAnimGraphDoc_NodeManager& nodes,
                                                      CUtlVector<CUtlString>& errors) {
    for (CAnimGraphDoc_ContainerNodeBase* container : nodes.GetContainerNodes()) {
        if (auto* node = dynamic_cast<CAnimGraphDoc_SubGraphNode*>(container)) {
            // What is inside the file is loaded by this call, so only other containers are
            // searched below. A node without a file name gives neither a handle nor an error.
            const CAnimGraphDoc_SubGraphHandle subGraph = LoadAnimGraphFile(node->m_subGraphFilename, errors);
            // The node can refuse the sub-graph even though it was loaded, and the handle made
            // here is then given back.
            if (subGraph && !node->SetSubGraph(subGraph)) errors.push_back(MakeCircleError(node->m_subGraphFilename));
        } else if (CAnimGraphDoc_NodeManager* inside = container->GetNodeManager()) {
            LoadNodeSubGraphs(*inside, errors);
        }
    }
}

CUtlVector<CAnimGraphDoc_SubGraph*> CAnimGraphDoc_SubGraphManager::GetLoadedSubGraphs() const {
    CUtlVector<CAnimGraphDoc_SubGraph*> subGraphs;
    for (const auto& [name, entry] : m_SubGraphs) subGraphs.push_back(entry.subGraph.get());
    return subGraphs;
}

CUtlString CAnimGraphDoc_SubGraphManager::GetFileName(const CAnimGraphDoc_SubGraph& subGraph) const {
    for (const auto& [name, entry] : m_SubGraphs)
        if (entry.subGraph.get() == &subGraph) return name;
    return {};
}

// --- Parameters and tags --------------------------------------------------------------------------------

void CAnimGraphDoc_SubGraphManager::MergeLocalParametersAndTags(const CAnimGraphDoc_SubGraph& subGraph) {
    if (!m_pOwner.Get()) return;
    CAnimGraphDoc_ParameterManager& parameters = m_pOwner.Get()->m_Graph.GetParameterManager();
    CAnimGraphDoc_TagManager& tags = m_pOwner.Get()->m_Graph.GetTagManager();
    // The id decides, not the name: a parameter whose id the graph has already stays as it is
    // there, even if the file's differs.
    for (const CSmartPtr<CAnimParameterBase>& parameter : subGraph.m_localParameters)
        if (parameter && !parameters.GetParameterByID(parameter->m_id)) parameters.AddParameterCopy(*parameter);
    for (const CSmartPtr<CAnimTagBase>& tag : subGraph.m_localTags)
        if (tag && !tags.GetTagByID(tag->m_tagID)) tags.AddTagCopy(*tag);
}

void CAnimGraphDoc_SubGraphManager::ApplySubGraphParametersAndTags(const CAnimGraphDoc_SubGraph& subGraph) {
    if (!m_pOwner.Get()) return;
    CAnimGraphDoc_ParameterManager& parameters = m_pOwner.Get()->m_Graph.GetParameterManager();
    CAnimGraphDoc_TagManager& tags = m_pOwner.Get()->m_Graph.GetTagManager();
    // A known parameter is replaced at its own index, so the order in the graph stays. The same
    // goes for the tags.
    for (const CSmartPtr<CAnimParameterBase>& parameter : subGraph.m_localParameters)
        if (const auto* known = parameter ? parameters.GetParameterByID(parameter->m_id) : nullptr)
            parameters.ReplaceParameterAt(parameters.m_Parameters.Find(known), *parameter);
    for (const CSmartPtr<CAnimTagBase>& tag : subGraph.m_localTags)
        if (const auto* known = tag ? tags.GetTagByID(tag->m_tagID) : nullptr)
            tags.ReplaceTagAt(tags.m_tags.Find(known), *tag);
    // What was replaced is now found by its id and skipped, so this adds only what the graph
    // didn't have.
    MergeLocalParametersAndTags(subGraph);
}

void CAnimGraphDoc_SubGraphManager::ApplyAllSubGraphs() {
    if (!m_pOwner.Get()) return;
    CAnimGraphDoc_SubGraph& graph = m_pOwner.Get()->m_Graph;
    ForEachSubGraph(graph, [&](const CAnimGraphDoc_SubGraph& subGraph) {
        // The walk also visits the document's own graph, which has nothing to apply to itself.
        if (&subGraph != &graph) ApplySubGraphParametersAndTags(subGraph);
    });
}
