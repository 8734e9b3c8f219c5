#pragma once
// An animation-graph document: what the graph editor changes, and what a running graph is compiled from.
//
//     CUtlVector<CUtlString> errors;
//     std::unique_ptr<CAnimGraphDoc_SubGraph> document = LoadAnimGraphByName("guard.kanmgrph", true, errors);
//     if (!document) … // each error is a text for people
//
// graphfile.h loads and saves documents.

#include "animgraph/settings.h"
#include "animgraphdoclib/clipdata.h"
#include "animgraphdoclib/component.h"
#include "animgraphdoclib/nodemanager.h"
#include "animgraphdoclib/parametermanager.h"
#include "animgraphdoclib/scriptfiles.h"
#include "animgraphdoclib/subgraphmanager.h"

// A sub-graph file, or the part that a whole graph has in common with it.
class CAnimGraphDoc_SubGraph : public Reflection::Object, public RemembersStoredForm {
public:
    FIELDS(CAnimGraphDoc_SubGraph)
    FIELD(CAnimGraphDoc_NodeManager, m_nodeManager)
    FIELD(CAnimGraphDoc_ComponentManager, m_componentManager)
    // What the file says of parameters and tags: copies of the graph's. May hold null.
    FIELD(CUtlVector<COwnedPtr<CAnimParameterBase>>, m_localParameters)
    FIELD(CUtlVector<COwnedPtr<CAnimTagBase>>, m_localTags)
    FIELD(CUtlVector<CUtlString>, m_referencedParamGroups) // everything in these groups counts as used
    FIELD(CUtlVector<CUtlString>, m_referencedTagGroups)
    END_FIELDS

    void SetOwner(CAnimGraphDoc_DocumentContext* owner);
    CAnimGraphDoc_DocumentContext* GetOwner() const { return m_pOwner.Get(); }

    // Before saving: makes the local parameters and tags copies of what the graph has now. A sub-graph keeps those that
    // it uses itself, a graph all but those that only the sub-graphs inside use. What no other file has on disk stays,
    // too, so that nothing is lost when just one of them is saved.
    void RefreshLocalParametersAndTags();
    // The same for a copy that isn't saved: reads no files, and only drops what the graph doesn't have any more.
    void UpdateLocalParametersAndTags();
    virtual void CollectUsedIDs(AnimGraphDocUsedIDs& used) const;

    // Brings all that old files say into its present form; true when something changed. Loading does so as far as that
    // is possible without the model. Whoever has it calls this again before compiling.
    bool UpgradeData(const CModel* model);

    // Loads the files of all sub-graphs inside. Each error is a text of its own.
    virtual void ResolveSubGraphs(CUtlVector<CUtlString>& errors);

private:
    AnimGraphDocUsedIDs CollectOwnIDs() const; // without the sub-graphs inside
    AnimGraphDocUsedIDs ReadSavedIDs() const;
    void SetLocalParametersAndTags(const AnimGraphDocUsedIDs& wanted);

    AnimGraphDocPointerUp<CAnimGraphDoc_DocumentContext> m_pOwner;
};

class CAnimGraphDoc_Graph final : public CAnimGraphDoc_SubGraph {
public:
    CAnimGraphDoc_Graph();
    ~CAnimGraphDoc_Graph() override;
    // The copy only shares the texts of script files. Sub-graphs that are loaded here already get the other's content,
    // so that a copy of the graph can bring back all of it.
    CAnimGraphDoc_Graph& operator=(const CAnimGraphDoc_Graph& other);

    FIELDS(CAnimGraphDoc_Graph)
    FIELD(COwnedPtr<CAnimGraphSettingsManager>, m_pSettingsManager, new CAnimGraphSettingsManager) // may be null
    FIELD(CAnimGraphDoc_ClipDataManager, m_clipDataManager)
    FIELD(CUtlString, m_modelName) // the model that the graph is made for
    FIELD(CUtlString, m_previewModelName)
    END_FIELDS

    CAnimGraphDoc_ParameterManager& GetParameterManager() const { return *m_pParameterManager; }
    CAnimGraphDoc_TagManager& GetTagManager() const { return *m_pTagManager; }
    CAnimGraphDoc_ScriptEditManager& GetScriptEditManager() const { return *m_pScriptEditManager; }
    CAnimGraphDoc_SubGraphManager& GetSubGraphManager() const { return *m_pContext->m_pSubGraphManager; }
    CAnimGraphLogManager& GetLogManager() const { return *m_pContext->m_pLogManager; }

    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override;
    void ResolveSubGraphs(CUtlVector<CUtlString>& errors) override;
    void OnLoaded(CKV3TransferLoadContext&); // brings the managers up to date with the local lists

private:
    CSmartPtr<CAnimGraphDoc_ScriptEditManager> m_pScriptEditManager;
    CSmartPtr<CAnimGraphDoc_ParameterManager> m_pParameterManager;
    CSmartPtr<CAnimGraphDoc_TagManager> m_pTagManager;
    std::unique_ptr<CAnimGraphDoc_DocumentContext> m_pContext;
};
