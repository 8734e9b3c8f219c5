/*
 * Keeps one handler for each normalized file name and gets the handlers loaded by jobs of a thread
 * pool. The names are spread over several tables, each with its own mutex, which also guards the
 * creation of handlers in it. A job resolves the file and lists its references, which may ask for
 * further handlers and so start further jobs. What a worker can't list is queued for the main
 * thread, which fetches it with Take and sleeps in WaitForWork. The job counters tell when nothing
 * is left to come.
 */
#include "copyrename/handlermap.h"

#include "copyrename/names.h"
#include "copyrename/plain_files.h"

#include <algorithm>

CCopyRename_HandlerMap::~CCopyRename_HandlerMap() = default;

// The result is owned by the table but not entered under its name; that is up to the caller, who
// must hold the mutex of `names`.
template <class Handler, class... Arguments>
Handler* CCopyRename_HandlerMap::Make(Names& names, const std::string& name, const FileKind_t& kind,
                                      const Arguments&... arguments) {
    auto handler = std::make_unique<Handler>(HandlerOrigin_t{name.c_str(), this, &kind}, arguments...);
    Handler* result = handler.get();
    names.owned.push_back(std::move(handler));
    return result;
}

// The caller holds the mutex and passes a normalized name. The entry is null for a moment after
// try_emplace, which the lock hides from other threads.
CCopyRename_HandlerMap::Found CCopyRename_HandlerMap::FindOrMake(Names& names, const std::string& name) {
    auto [place, isNew] = names.handlers.try_emplace(name);
    if (isNew) {
        ++m_nHandlers;
        const FileKind_t* kind = FindFileKind(name);
        place->second = names.owned.emplace_back(kind->create({name.c_str(), this, kind})).get();
    }
    return {place->second, isNew};
}

CCopyRename_HandlerMap::Found CCopyRename_HandlerMap::FindOrMakeAdditional(const std::string& name) {
    auto [place, isNew] = m_AdditionalNames.handlers.try_emplace(name);
    if (isNew) place->second = Make<CCopyRename_Additional>(m_AdditionalNames, name, g_AdditionalKind);
    return {place->second, isNew};
}

// The lock is kept until the state is set. Otherwise two threads could both find a new or cached
// handler and start two jobs for it.
CCopyRename_HandlerMap::Found CCopyRename_HandlerMap::GetOrCreateHandler(TextView name,
                                                                         const CCopyRename_Base* referencing) {
    const std::string normalName = NormalizeFileName(name);
    Names& names = NamesOf(normalName);
    std::lock_guard lock(names.mutex);
    const Found found = FindOrMake(names, normalName);
    if (!found.isNew && found.handler->m_nState != ECopyRenameState::Cached) return found;
    // Reached for new handlers and for cached ones, which may have to be opened after all. Without
    // m_MustOpen everything is opened, as is a file that was asked for without a referencing one.
    // Otherwise images and whatever a model or its prefab names are opened without asking
    // m_MustOpen.
    if (!m_MustOpen || !referencing || IsBitmapExtension(GetFileExtension(normalName)) ||
        HasExtension("kmdl kmdl_prefab", GetFileExtension(referencing->m_sFileName)) || m_MustOpen(normalName))
        StartJob(found.handler);
    else
        found.handler->m_nState = ECopyRenameState::Cached;
    return found;
}

CCopyRename_HandlerMap::Found CCopyRename_HandlerMap::FindOrCreateAdditional(TextView name) {
    std::lock_guard lock(m_AdditionalNames.mutex);
    const Found found = FindOrMakeAdditional(NormalizeFileName(name));
    if (found.isNew) StartJob(found.handler);
    return found;
}

// The name is used as the key as it is, so it must be normalized already. No job is started:
// whoever created the handler resolves it right here, after releasing the table. Complete is set
// last because resolving changes the state, too.
CCopyRename_Base* CCopyRename_HandlerMap::FindOrCreateLinked(const LinkedFile_t& file) {
    Names& names = NamesOf(file.name);
    std::unique_lock lock(names.mutex);
    const auto [handler, isNew] = FindOrMake(names, file.name);
    handler->SetLink(file);
    lock.unlock();
    if (!isNew) return handler;
    handler->ResolveFileName();
    handler->m_nState = ECopyRenameState::Complete;
    return handler;
}

// Can't be found by name, and each call makes another one.
CCopyRename_Base* CCopyRename_HandlerMap::MakePlaceholder(const char* name) {
    std::lock_guard lock(m_AdditionalNames.mutex);
    CCopyRename_Base* placeholder = Make<CCopyRename_Placeholder>(m_AdditionalNames, name, g_PlaceholderKind);
    placeholder->m_sFileName = name; // for titles, and not that of a file
    return placeholder;
}

CCopyRename_Base* CCopyRename_HandlerMap::FindHandler(TextView name) const {
    const std::string normalName = NormalizeFileName(name);
    const Names& names = NamesOf(normalName);
    std::lock_guard lock(names.mutex);
    auto found = names.handlers.find(normalName);
    return found == names.handlers.end() ? nullptr : found->second;
}

// Sorting by name makes the order independent of how names are spread over the tables. These are
// locked one after the other, so a handler added meanwhile may be absent.
CUtlVector<CCopyRename_Base*> CCopyRename_HandlerMap::GetAllHandlers() const {
    std::vector<std::pair<std::string_view, CCopyRename_Base*>> sorted;
    for (const Names& names : m_Names) {
        std::lock_guard lock(names.mutex);
        sorted.insert(sorted.end(), names.handlers.begin(), names.handlers.end());
    }
    std::ranges::sort(sorted);
    CUtlVector<CCopyRename_Base*> handlers;
    handlers.reserve(sorted.size());
    for (const auto& [name, handler] : sorted) handlers.push_back(handler);
    return handlers;
}

// Copies the handler and all below it into this map. Only a new copy is put into `open`, which
// ends circles; a handler that was here before is used as it is, with the children it has.
CCopyRename_Base* CCopyRename_HandlerMap::CloneHandler(const CCopyRename_Base& source) {
    std::vector<std::pair<const CCopyRename_Base*, CCopyRename_Base*>> open; // copies that have no references yet
    const auto copy = [&](const CCopyRename_Base& from) -> CCopyRename_Base* {
        Names& names = from.IsAdditionalFile() ? m_AdditionalNames : NamesOf(from.m_sFileName);
        std::unique_lock lock(names.mutex);
        const Found to =
            from.IsAdditionalFile() ? FindOrMakeAdditional(from.m_sFileName) : FindOrMake(names, from.m_sFileName);
        lock.unlock();
        if (to.isNew) open.emplace_back(&from, to.handler);
        return to.handler;
    };

    CCopyRename_Base* result = copy(source);
    while (!open.empty()) {
        const auto [from, to] = open.back();
        open.pop_back();
        to->CopySettingsFrom(*from);
        to->m_nFileAction = FileOp::Keep;
        to->m_bMainThreadLoadPending = false;
        // Counts as settled, so no job is needed and the walks over load states stop here.
        to->m_nState = ECopyRenameState::Complete;
        for (const CCopyRename_Base* child : from->GetDirectChildren()) to->AddChild(copy(*child));
        for (const CCopyRename_Base* file : from->GetDirectAdditionalFiles()) to->AddAdditionalFile(copy(*file));
    }
    return result;
}

// --- Work ---

void CCopyRename_HandlerMap::WaitForMainThread(CCopyRename_Base* handler) {
    std::lock_guard lock(m_QueueMutex);
    m_Waiting.push_back(handler);
}

void CCopyRename_HandlerMap::ListOnMainThread(CCopyRename_Base* handler) {
    std::lock_guard lock(m_QueueMutex);
    m_ToList.push_back(handler);
    m_WorkChanged.notify_one();
}

// The job is counted before it is handed over, or it could end before it was counted. It holds a
// shared pointer to the map, which owns the handler, so both outlive the job.
void CCopyRename_HandlerMap::StartJob(CCopyRename_Base* handler) {
    handler->m_nState = ECopyRenameState::Resolving;
    handler->m_bListingFailed = false;
    ++m_nJobsStarted;
    m_pPool->AddJob("Add Children.", [self = shared_from_this(), handler] { self->RunJob(handler); });
}

// After a stop a job does nothing but still counts as finished, so that waiting for the counters
// comes to an end.
void CCopyRename_HandlerMap::RunJob(CCopyRename_Base* handler) {
    if (!m_bStopped) {
        handler->ResolveFileName();
        if (handler->m_nState == ECopyRenameState::Resolved && !(handler->m_Kind.listedByWorkers && handler->Load())) {
            // Set before queueing, since the main thread may take the handler at once.
            handler->m_nState = ECopyRenameState::Queued;
            ListOnMainThread(handler);
        } else {
            ++m_nReferencesListed;
        }
    }
    // After everything that it has started. Waking somebody costs as much as listing a small file.
    if (++m_nJobsFinished < m_nJobsAwaited) return;
    // Without the lock the signal could fall between the waiter's test and its sleep, and be lost.
    std::lock_guard lock(m_QueueMutex);
    m_WorkChanged.notify_one();
}

CCopyRename_Base* CCopyRename_HandlerMap::Take(Queue& queue) {
    std::lock_guard lock(m_QueueMutex);
    if (queue.empty()) return nullptr;
    CCopyRename_Base* handler = queue.front();
    queue.pop_front();
    return handler;
}

CCopyRename_HandlerMap::WorkCounts CCopyRename_HandlerMap::Count() const {
    // In this order: when as many jobs have ended as were begun later, none is left that could add to the queues.
    const int finished = m_nJobsFinished;
    std::lock_guard lock(m_QueueMutex);
    return {finished, int(m_ToList.size()), int(m_Waiting.size()), m_nJobsStarted};
}

void CCopyRename_HandlerMap::WaitForWork(std::chrono::milliseconds timeout) {
    std::unique_lock lock(m_QueueMutex);
    // Wakes after half of the open jobs, rounded up: with 10 started and 4 finished it waits for
    // 7. With none open it returns at once.
    m_nJobsAwaited = m_nJobsFinished + (m_nJobsStarted - m_nJobsFinished + 1) / 2;
    m_WorkChanged.wait_for(lock, timeout, [&] { return m_nJobsFinished >= m_nJobsAwaited || !m_ToList.empty(); });
    // Nobody waits now, so finishing jobs skip the lock and the signal.
    m_nJobsAwaited = INT_MAX;
}
