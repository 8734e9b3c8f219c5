#pragma once
// The sub-graph files that a document uses. Each is loaded once, and kept while somebody holds a handle to it.

#include "animgraphdoclib/documentobject.h"

#include <map>
#include <memory>

class CAnimGraphDoc_NodeManager;
class CAnimGraphDoc_SubGraph;

struct CAnimGraphDoc_SubGraphHandle {
    CAnimGraphDoc_SubGraph* m_pSubGraph = nullptr; // null when the file couldn't be loaded
    CUtlString m_FileName;
    std::shared_ptr<void> m_pReceipt; // gives the use back with the last copy of the handle

    explicit operator bool() const { return m_pSubGraph; }
};

CUtlString MakeCircleError(const CUtlString& subGraphFile); // for one that would contain itself

class CAnimGraphDoc_SubGraphManager : public CRefMT {
public:
    explicit CAnimGraphDoc_SubGraphManager(CAnimGraphDoc_DocumentContext& owner) { m_pOwner.Set(&owner); }
    ~CAnimGraphDoc_SubGraphManager() override;

    // The name is relative to the content folders. Each error is a text of its own; an empty name is none. The
    // sub-graphs inside are loaded too, except for one that would contain itself.
    CAnimGraphDoc_SubGraphHandle LoadAnimGraphFile(const CUtlString& name, CUtlVector<CUtlString>& errors);
    // The same sub-graph in this document, which the handle may not be from: the file's when it is loaded already, else
    // a copy. Nothing is read, so that what wasn't saved yet is there too.
    CAnimGraphDoc_SubGraphHandle TakeSubGraph(const CAnimGraphDoc_SubGraphHandle& subGraph);
    // Makes the files that both managers have loaded the same as the other's. Handles to them stay.
    void TakeContent(const CAnimGraphDoc_SubGraphManager& other);
    // Before the graph gets the parameters and tags of the other's: a file that only this one has loaded remembers
    // those that it uses, and brings them along when somebody uses it again.
    void SetAsideAllBut(const CAnimGraphDoc_SubGraphManager& other);
    // Loads the files of all sub-graph nodes at this level and below.
    void LoadNodeSubGraphs(CAnimGraphDoc_NodeManager& nodes, CUtlVector<CUtlString>& errors);
    CUtlVector<CAnimGraphDoc_SubGraph*> GetLoadedSubGraphs() const;
    CUtlString GetFileName(const CAnimGraphDoc_SubGraph& subGraph) const; // "" for one that isn't loaded here

    // The graph gets the sub-graph's parameters and tags. Those that it has already stay, or are replaced.
    void MergeLocalParametersAndTags(const CAnimGraphDoc_SubGraph& subGraph);
    void ApplySubGraphParametersAndTags(const CAnimGraphDoc_SubGraph& subGraph);
    // The latter for all loaded sub-graphs of the document; an inner one replaces what those around it say.
    void ApplyAllSubGraphs();

private:
    struct Entry {
        std::unique_ptr<CAnimGraphDoc_SubGraph> subGraph;
        int useCount = 0;
        bool isSetAside = false;
    };
    CAnimGraphDoc_SubGraphHandle Add(const CUtlString& name, std::unique_ptr<CAnimGraphDoc_SubGraph> subGraph);
    CAnimGraphDoc_SubGraphHandle MakeHandle(const CUtlString& name);
    void ReleaseSubGraph(const CUtlString& name);

    AnimGraphDocPointerUp<CAnimGraphDoc_DocumentContext> m_pOwner; // gone when only handles keep the manager
    std::map<CUtlString, Entry> m_SubGraphs;
    CUtlVector<CUtlString> m_Loading; // from the outermost file on
};
