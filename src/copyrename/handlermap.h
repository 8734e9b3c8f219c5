#pragma once
// The files that are loaded together: one handler for each, and the work that is still to be done for them. Any thread
// may use it. The worker jobs hold it too, so it outlives a load context that is destroyed while they run.

#include "copyrename/handler.h"

#include <climits>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <unordered_map>

class CCopyRename_HandlerMap : public std::enable_shared_from_this<CCopyRename_HandlerMap> {
public:
    struct Found {
        CCopyRename_Base* handler;
        bool isNew;
    };

    // Whether a file must be opened that another file names; without a rule all are. The others stay in the state
    // Cached. What models name is always opened, since they take over materials, and so are images, which say what
    // belongs to them. Only set it while no job runs. It is called from all threads.
    using OpenRule = std::function<bool(const std::string& name)>;
    void SetOpenRule(OpenRule mustOpen) { m_MustOpen = std::move(mustOpen); }

    // The handler of a file. A new one is loaded, see above. `referencing` is the file that names it.
    Found GetOrCreateHandler(TextView name, const CCopyRename_Base* referencing = nullptr);
    CCopyRename_Base* FindHandler(TextView name) const;   // or null
    CUtlVector<CCopyRename_Base*> GetAllHandlers() const; // sorted by name
    Found FindOrCreateAdditional(TextView name);

    // The same for a file that belongs to another one. Nothing of a new one is read.
    CCopyRename_Base* FindOrCreateLinked(const LinkedFile_t& file);

    // The handler of the same file in this map, with copies of everything below it. Nothing of it is loaded again. For
    // the main thread.
    CCopyRename_Base* CloneHandler(const CCopyRename_Base& source);

    // What an editor would save, which is read instead of the file; there need not be one. Only set it while no job
    // runs.
    void SetUnsavedContent(const std::string& name, std::string content) { m_Unsaved[name] = std::move(content); }
    const std::string* FindUnsavedContent(const std::string& name) const {
        const auto found = m_Unsaved.find(name);
        return found == m_Unsaved.end() ? nullptr : &found->second;
    }

    // Files that have just left their places, by name. References that others haven't changed yet still mean them. Only
    // set it while no job runs.
    void SetLeftFiles(std::unordered_set<std::string> names) { m_Left = std::move(names); }
    bool HasLeft(TextView name) const { return !m_Left.empty() && m_Left.contains(std::string(name)); }

    // Reads a file once more that has changed since. No job may run.
    void Reload(CCopyRename_Base* handler) { StartJob(handler); }

    // Has its references listed once more by the main thread, as soon as it is ready.
    void WaitForMainThread(CCopyRename_Base* handler);
    // The same at once, for a file of which more became known.
    void ListOnMainThread(CCopyRename_Base* handler);

    explicit CCopyRename_HandlerMap(CThreadPool* pool) : m_pPool(pool) {}
    ~CCopyRename_HandlerMap();

private:
    friend class CCopyRename_LoadContext;
    using Queue = std::deque<CCopyRename_Base*>;

    // Thousands of names are looked up in a second, so the table is in parts that are locked each by itself. These
    // functions are called under the part's mutex.
    struct Names {
        mutable std::mutex mutex;
        std::unordered_map<std::string, CCopyRename_Base*> handlers;
        std::vector<std::unique_ptr<CCopyRename_Base>> owned;
    };
    template <class Handler, class... Arguments>
    Handler* Make(Names& names, const std::string& name, const FileKind_t& kind, const Arguments&... arguments);
    Found FindOrMake(Names& names, const std::string& name);
    Found FindOrMakeAdditional(const std::string& name);
    void StartJob(CCopyRename_Base* handler);

    const Names& NamesOf(const std::string& name) const { return m_Names[std::hash<std::string>()(name) % kParts]; }
    Names& NamesOf(const std::string& name) { return const_cast<Names&>(std::as_const(*this).NamesOf(name)); }
    CCopyRename_Base* MakePlaceholder(const char* name);
    void RunJob(CCopyRename_Base* handler);
    CCopyRename_Base* Take(Queue& queue); // null when it is empty

    struct WorkCounts {
        int jobsFinished, toList, waiting, jobsStarted;

        int OpenJobs() const { return jobsStarted - jobsFinished; }
        int ForMainThread() const { return toList + waiting; }
    };
    WorkCounts Count() const;
    // Until half of the jobs have ended or the main thread has something to do, but no longer than this.
    void WaitForWork(std::chrono::milliseconds timeout);

    CThreadPool* const m_pPool;
    OpenRule m_MustOpen;
    std::unordered_map<std::string, std::string> m_Unsaved; // by name
    std::unordered_set<std::string> m_Left;

    static constexpr int kParts = 64;
    Names m_Names[kParts], m_AdditionalNames;

    std::atomic<int> m_nHandlers = 0, m_nReferencesListed = 0, m_nJobsStarted = 0, m_nJobsFinished = 0;
    std::atomic<int> m_nJobsAwaited = INT_MAX; // how many must have finished before WaitForWork ends
    std::atomic<bool> m_bStopped = false;

    mutable std::mutex m_QueueMutex;
    Queue m_ToList, m_Waiting; // for the main thread
    std::condition_variable m_WorkChanged;
};
