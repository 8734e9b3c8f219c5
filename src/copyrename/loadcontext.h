#pragma once
// Loads assets and everything that they refer to, for as long as the window lives that asked for it:
//
//     CCopyRename_LoadContext context(selectedAssets);
//     … from the event loop: context.ProcessLoadingMainThread(); until context.IsLoadingDone()
//     context.UpdateParentLinks(); // when it matters who refers to the files
//
// All of it is for the user-interface thread. Reading happens on worker threads.

#include "copyrename/handlermap.h"
#include "copyrename/progress.h"

class IAsset;

class CCopyRename_LoadContext {
public:
    explicit CCopyRename_LoadContext(const CUtlVector<IAsset*>& assets, CThreadPool* pool = nullptr);
    // "" loads nothing and has no root: such a context holds copies of other contexts' handlers, see CloneHandler, or
    // what LoadFiles loads. Without a pool it uses the threads that all contexts share.
    explicit CCopyRename_LoadContext(TextView assetName, CThreadPool* pool = nullptr);
    ~CCopyRename_LoadContext(); // with all handlers, once no job uses them any more
    CCopyRename_LoadContext(const CCopyRename_LoadContext&) = delete;

    // The asset, or a placeholder whose children are the assets. Null after a stop.
    CCopyRename_Base* GetRootHandler() const { return m_pRootHandler; }
    CCopyRename_HandlerMap& GetHandlers() { return *m_pHandlers; }
    CCopyRename_Base* FindHandler(TextView name) const { return m_pHandlers->FindHandler(name); }
    CUtlVector<CCopyRename_Base*> GetAllHandlers() const { return m_pHandlers->GetAllHandlers(); }
    // The handler of the same file in this context, with copies of all below it.
    CCopyRename_Base* CloneHandler(const CCopyRename_Base& source) { return m_pHandlers->CloneHandler(source); }

    // --- Loading ---

    // One step of at most a twentieth of a second or so. Shows the progress window.
    void ProcessLoadingMainThread();
    // Includes that the tree's states are settled. When it is true, the progress window is closed.
    bool IsLoadingDone();
    // Waits for the jobs, and settles the tree.
    void FinishLoading(bool abort = false);
    // FinishLoading, and drops the work that is left. The handlers stay.
    void CancelLoading();
    // The user wants no more of it: drops the root and waits for the jobs. The handlers stay.
    void StopLoading();
    // Drops everything, so that the context can be used again.
    void ResetLoadContext();

    // Whether the user has clicked the progress window's stop, or StopLoading was called. EndLoadProgress forgets it.
    bool IsAborted();

    // --- Who refers to the files ---

    // Adds files to the tree, such as those that the user also wants to delete. Those that are in it already stay where
    // they are, and one that nothing names any more goes below the root. Load on until IsLoadingDone, then
    // update the links.
    void AddHandlersToRoot(const CUtlVector<CCopyRename_Base*>& handlers);
    // Loads the files that refer to those of the tree that leave their place, as the dependency cache knows them, and
    // fills m_Parents of all handlers. Blocks until then, or until the user stops it; then there is no root.
    void UpdateParentLinks();
    // Reads the files again that other programs have saved since, which UpdateParentLinks does, too. There is no root
    // when the user stops it.
    void ReloadSavedFiles();

    // --- Progress window ---

    CProgressThread& GetLoadProgress(); // opens it
    void SetProgressTitle(TextView title);
    void SetProgressCounts(int done, int total); // a total below 1: count the handlers
    void SetProgressText(TextView text);
    void EndLoadProgress(); // closes it, and clears IsAborted

    // --- For the dependency cache ---

    // Loads more and more files, as fast as the earlier ones are done. `next` makes a handler, or answers null when
    // there are no more; `report` is called between them, for the progress window. False when the user has stopped it.
    bool LoadFiles(const std::function<CCopyRename_Base*()>& next, const std::function<void()>& report);

private:
    bool ProcessLoadingStep();
    bool ProcessWaiting(double endTime);
    void ListOnMainThread(CCopyRename_Base* handler);
    bool IsIdle() const;
    void MarkFindParents();
    void LinkParents() const;
    void LogLoadStatus();

    std::shared_ptr<CCopyRename_HandlerMap> m_pHandlers;
    CCopyRename_Base* m_pRootHandler = nullptr;
    bool m_bAbort = false;
    bool m_bParentsRequested = false;

    std::unique_ptr<CProgressThread> m_pProgress;
    CUtlString m_sProgressTitle;
    int m_nProgressDone = 0, m_nProgressTotal = 0;
    int m_nWaitingInVain = 0; // files that weren't ready when their turn came, since the last one that was
    double m_flStartTime = 0, m_flLastStatusTime = 0;
};
