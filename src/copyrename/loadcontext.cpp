/*
 * Drives loading from the user-interface thread, in short steps that take handlers from the two
 * queues of the handler map and list their references, while jobs read files on the pool's
 * threads. Loading has ended when no job is open and both queues are empty; only then are the
 * states of the root's tree settled. The ways to end it early all go through FinishLoading, and
 * the abort flag that it may set stays until EndLoadProgress clears it.
 */
#include "copyrename/loadcontext.h"

#include "iface/assetsystem.h"
#include "morv0/logging.h"
#include "morv0/platform.h"
#include "morv0/text.h"

#include <algorithm>

using namespace std::chrono_literals;

// All contexts share it. It leaves room for the user interface, and is never destroyed: jobs may outlive everything.
static CThreadPool* GetLoadThreadPool() {
    // Two processors are left free, but there is at least one thread: 8 give 6 threads, and 2 give
    // 1 instead of 0.
    static auto* pool = new CThreadPool(std::max(1, GetCPUInformation().logicalProcessors - 2), "Shiftwell");
    return pool;
}

CCopyRename_LoadContext::CCopyRename_LoadContext(TextView assetName, CThreadPool* pool)
    : m_pHandlers(std::make_shared<CCopyRename_HandlerMap>(pool ? pool : GetLoadThreadPool())) {
    if (!assetName.empty()) m_pRootHandler = m_pHandlers->GetOrCreateHandler(assetName).handler;
}

// A single asset becomes the root itself. For several, the other constructor gets "" and makes no
// root, so that the placeholder can take that place here.
CCopyRename_LoadContext::CCopyRename_LoadContext(const CUtlVector<IAsset*>& assets, CThreadPool* pool)
    : CCopyRename_LoadContext(assets.empty()       ? "<ERROR>"
                              : assets.size() == 1 ? assets[0]->GetName()
                                                   : "",
                              pool) {
    if (assets.size() < 2) return;
    m_pRootHandler = m_pHandlers->MakePlaceholder("Multiple Assets:");
    for (const IAsset* asset : assets) m_pRootHandler->AddChildReference(asset->GetName(), EReferenceKind::Required);
    // Set by hand, since the placeholder isn't loaded here like a file; its references are
    // complete after the loop.
    m_pRootHandler->m_nState = ECopyRenameState::Listed;
}

CCopyRename_LoadContext::~CCopyRename_LoadContext() { FinishLoading(true); }

// --- One step of loading ---

bool CCopyRename_LoadContext::ProcessLoadingStep() {
    LogLoadStatus();
    // The time is looked at after each file, so a single slow one can still exceed it.
    const double endTime = Plat_FloatTime() + 0.05;
    CCopyRename_HandlerMap& handlers = *m_pHandlers;
    // Loading a waiting file can bring new work for the first queue, so both are gone through
    // until neither yields anything.
    for (bool didWork = true; didWork;) {
        didWork = false;
        while (CCopyRename_Base* handler = handlers.Take(handlers.m_ToList)) {
            ListOnMainThread(handler);
            // True means that time ran out and work may be left, so the callers go on without
            // waiting.
            if (Plat_FloatTime() > endTime) return true;
            didWork = true;
        }
        didWork |= ProcessWaiting(endTime);
        if (Plat_FloatTime() > endTime) return true;
    }
    return false;
}

void CCopyRename_LoadContext::ListOnMainThread(CCopyRename_Base* handler) {
    if (m_pProgress) m_pProgress->SetDetail(K_UnqualifiedFileName(handler->m_sFileName));
    handler->m_nState = ECopyRenameState::Queued;
    handler->Load();
    // SetProgressText shows this as the number of files done.
    ++m_pHandlers->m_nReferencesListed;
}

// Each waiting file gets its turn. True when one of them was loaded.
bool CCopyRename_LoadContext::ProcessWaiting(double endTime) {
    CCopyRename_HandlerMap& handlers = *m_pHandlers;
    const CCopyRename_HandlerMap::WorkCounts counts = handlers.Count();
    // Models that name each other would wait for ever: when only they are left, one of them goes first.
    const bool isStuck = counts.waiting == counts.ForMainThread() && counts.OpenJobs() == 0;
    if (!isStuck) m_nWaitingInVain = 0;
    bool didWork = false;
    // At most as many turns as files were waiting at the start: those that are put back aren't
    // tried again in the same call.
    for (int turn = 0; turn < counts.waiting && Plat_FloatTime() <= endTime; ++turn) {
        CCopyRename_Base* handler = handlers.Take(handlers.m_Waiting);
        // When stuck, every file must first have had a turn in vain. With two that wait for each
        // other, one call raises the counter to 2, and the next call loads the first of them and
        // starts counting anew.
        if (handler->IsReadyForMainThreadLoad() || (isStuck && m_nWaitingInVain >= counts.waiting)) {
            m_nWaitingInVain = 0;
            ListOnMainThread(handler);
            didWork = true;
        } else {
            m_nWaitingInVain += isStuck; // a job that is open may be what it waits for
            handlers.WaitForMainThread(handler);
        }
    }
    return didWork;
}

void CCopyRename_LoadContext::ProcessLoadingMainThread() {
    if (!m_pProgress) SetProgressTitle("Loading Child Assets");
    if (m_pRootHandler) {
        const CCopyRename_Base* current = m_pRootHandler;
        // For several assets the window names the first that isn't finished. If all are, `current`
        // ends as the last one, and the test below leaves the text alone.
        if (current->IsPlaceholder())
            for (const CCopyRename_Base* child : m_pRootHandler->GetDirectChildren())
                if (current = child; !child->IsFinished()) break;
        if (!current->IsFinished()) SetProgressText(K_UnqualifiedFileName(current->m_sFileName));
    }
    if (!ProcessLoadingStep()) m_pHandlers->WaitForWork(10ms); // the caller's event loop would spin otherwise
    if (IsLoadingDone()) EndLoadProgress();
}

bool CCopyRename_LoadContext::IsIdle() const {
    const CCopyRename_HandlerMap::WorkCounts counts = m_pHandlers->Count();
    return counts.OpenJobs() == 0 && counts.ForMainThread() == 0;
}

// More than a question: once nothing is open, it settles the states of the tree and has
// MarkFindParents called if that is still to be done.
bool CCopyRename_LoadContext::IsLoadingDone() {
    if (!IsIdle()) return false;
    if (!m_pRootHandler) return true;
    if (m_pRootHandler->IsLoadPending()) return false;
    m_pRootHandler->UpdateState();
    if (!m_bParentsRequested) MarkFindParents();
    return true;
}

bool CCopyRename_LoadContext::LoadFiles(const std::function<CCopyRename_Base*()>& next,
                                        const std::function<void()>& report) {
    // Goes on after `next` has run out, until the files that it brought are loaded as well.
    for (bool hasMore = true; hasMore || !IsIdle();) {
        // A stop ends the jobs that wait at once, so that there may be many.
        bool isFull = false;
        while (hasMore) {
            const CCopyRename_HandlerMap::WorkCounts counts = m_pHandlers->Count();
            // Holds back new files while the main thread has four to do or a thousand jobs are
            // open, so that neither pile grows without limit.
            isFull = counts.ForMainThread() >= 4 || counts.OpenJobs() >= 1000;
            if (isFull) break;
            const CCopyRename_Base* handler = next();
            hasMore = handler != nullptr;
            // A map brings thousands of files along, which come first.
            if (handler && HasExtension("kmap", GetFileExtension(handler->m_sFileName))) break;
        }
        report();
        if (IsAborted()) return StopLoading(), false;
        // Waits only when nothing can be added either. After a map there is still more to ask for,
        // so the loop goes round at once.
        if (!ProcessLoadingStep() && (isFull || !hasMore)) m_pHandlers->WaitForWork(2ms);
    }
    return true;
}

// --- The end of loading ---

void CCopyRename_LoadContext::FinishLoading(bool abort) {
    // A stop that was noticed earlier counts even if the caller doesn't ask for an abort. Without
    // a root, the half-loaded tree is not settled below.
    if (abort || m_bAbort) {
        m_bAbort = true;
        m_pRootHandler = nullptr;
        m_pHandlers->m_bStopped = true;
    }
    // Jobs hold the handlers themselves. This is for those that wait for the host, which may be gone soon.
    for (const double endTime = Plat_FloatTime() + 15; Plat_FloatTime() < endTime;) {
        if (m_pHandlers->Count().OpenJobs() == 0) break;
        m_pHandlers->WaitForWork(100ms);
    }
    if (m_pRootHandler) m_pRootHandler->UpdateState();
}

void CCopyRename_LoadContext::CancelLoading() {
    // The jobs come first: one that still ran could put handlers into the queues after they were
    // cleared.
    FinishLoading();
    {
        std::lock_guard lock(m_pHandlers->m_QueueMutex);
        m_pHandlers->m_ToList.clear();
        m_pHandlers->m_Waiting.clear();
    }
    EndLoadProgress();
}

void CCopyRename_LoadContext::StopLoading() { FinishLoading(true); }

void CCopyRename_LoadContext::ResetLoadContext() {
    // The abort also drops the root, which belongs to the old map and must not be used with the
    // new one.
    FinishLoading(true);
    m_pHandlers = std::make_shared<CCopyRename_HandlerMap>(m_pHandlers->m_pPool);
    m_bParentsRequested = false;
    EndLoadProgress();
}

bool CCopyRename_LoadContext::IsAborted() {
    // Once seen, a stop is remembered here and no longer depends on the window.
    m_bAbort |= m_pProgress && m_pProgress->IsStopRequested();
    return m_bAbort;
}

// --- Progress ---

CProgressThread& CCopyRename_LoadContext::GetLoadProgress() {
    if (!m_pProgress) {
        m_pProgress = std::make_unique<CProgressThread>();
        m_pProgress->SetTitle(m_sProgressTitle);
    }
    return *m_pProgress;
}

void CCopyRename_LoadContext::SetProgressTitle(TextView title) {
    m_sProgressTitle = title;
    GetLoadProgress().SetTitle(m_sProgressTitle);
}

// The counts are kept even when no window is open, and SetProgressText applies them once there is
// one.
void CCopyRename_LoadContext::SetProgressCounts(int done, int total) {
    m_nProgressDone = done;
    m_nProgressTotal = total;
    if (m_pProgress && total > 0) m_pProgress->SetCounts(done, total);
}

void CCopyRename_LoadContext::SetProgressText(TextView text) {
    CProgressThread& progress = GetLoadProgress();
    // Without a total of its own, progress is files listed out of files known. Both are at least
    // 1, so an empty map never shows 0 of 0.
    if (m_nProgressTotal > 0)
        progress.SetCounts(m_nProgressDone, m_nProgressTotal);
    else
        progress.SetCounts(std::max<int>(1, m_pHandlers->m_nReferencesListed),
                           std::max<int>(1, m_pHandlers->m_nHandlers));
    progress.SetText(std::string(text));
}

void CCopyRename_LoadContext::EndLoadProgress() {
    m_pProgress.reset();
    m_bAbort = false;
}

void CCopyRename_LoadContext::LogLoadStatus() {
    const CCopyRename_HandlerMap::WorkCounts counts = m_pHandlers->Count();
    const double now = Plat_FloatTime();
    if (m_flStartTime == 0) m_flStartTime = m_flLastStatusTime = now;
    const double elapsed = now - m_flLastStatusTime;
    // A line at most every half second, or every two seconds once there are more than 1000
    // handlers.
    if (elapsed <= (m_pHandlers->m_nHandlers > 1000 ? 2.0 : 0.5)) return;
    m_flLastStatusTime = now;
    // Counted from the first call, while `elapsed` is the time since the last line: 125 seconds
    // are printed as 2:05.
    const int seconds = int(now - m_flStartTime);
    const std::string root = m_pRootHandler ? K_UnqualifiedFileName(m_pRootHandler->m_sFileName) : "";
    Msg("ZURE Info %d:%02d elapsed %.1f %s to list %d, waiting %d, started %d, finished %d\n",
        seconds / 60,
        seconds % 60,
        elapsed,
        root.c_str(),
        counts.toList,
        counts.waiting,
        counts.jobsStarted,
        counts.jobsFinished);
}
