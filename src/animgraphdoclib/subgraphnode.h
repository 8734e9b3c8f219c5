#pragma once
// A node whose inside is a sub-graph file. All nodes that name the file share it.

#include "animgraphdoclib/container.h"
#include "animgraphdoclib/subgraphmanager.h"

class CAnimGraphDoc_SubGraphNode final : public CAnimGraphDoc_ContainerNodeBase {
public:
    using NameMap = CUtlHashtable<CUtlString, CUtlString>;

    FIELDS(CAnimGraphDoc_SubGraphNode)
    FIELD(CUtlString, m_subGraphFilename, {}, .label = "SubGraph File",
          .changed = CHANGED(self.OnSubGraphFilenameChanged()),
          .metadata = {{"MPropertyAttributeEditor", "AssetBrowse( ksubgrph )"}})
    FIELD(NameMap, m_animNameMap, {}, .hidden = true) // animations that the sub-graph names, and those to use instead
    END_FIELDS

    CUtlString GetName() const override; // the file's while the user has given none
    CAnimGraphDoc_NodeManager* GetNodeManager() override;
    void SetOwner(CAnimGraphDoc_DocumentContext* owner) override; // takes the sub-graph along
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override;

    // The file's name alone changes; the old sub-graph stays until the next of these.
    void SetSubGraphFilename(const CUtlString& name) { m_subGraphFilename = name; }
    // False, and the node has none, when the sub-graph would contain itself.
    bool SetSubGraph(const CAnimGraphDoc_SubGraphHandle& subGraph);
    void ReloadSubGraph(); // errors go to the document's log
    int OnSubGraphFilenameChanged() { return ReloadSubGraph(), 1; }
    CAnimGraphDoc_SubGraph* GetSubGraph() const { return m_subGraph.m_pSubGraph; }

private:
    void LogErrors(const CUtlVector<CUtlString>& errors) const;

    CAnimGraphDoc_SubGraphHandle m_subGraph;
};
