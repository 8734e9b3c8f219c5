#pragma once
// Work for several processors.
//
//   ParallelFor(rows, [&](int row) { Shrink(row); });
//
// Whoever waits for work takes part in it: a parallel call also runs on the calling thread, and a job that nobody has
// begun is run by the one who waits for it. So parallel calls may be nested, even on a pool of one thread. A wait
// never runs anything else, so no stack grows by work that has nothing to do with it.

#include "morv0/refcount.h"
#include "morv0/tsqueue.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

using CThreadMutex = std::recursive_mutex;

bool ThreadInMainThread();

// Something that happens once and that others wait for.
class CThreadEvent {
public:
    void Set();
    void Reset();
    void Wait();
    bool WaitFor(std::chrono::milliseconds timeout); // false when it was not set in time

private:
    std::mutex m_Mutex;
    std::condition_variable m_Changed;
    bool m_bSet = false;
};

// A piece of work that runs once. Hold it with a CSmartPtr.
class CThreadedJob : public CRefMT {
public:
    explicit CThreadedJob(std::string description) : m_Description(std::move(description)) {}
    const std::string& Description() const { return m_Description; }
    bool IsFinished() const { return m_State == State::Finished; }

protected:
    virtual void Execute() = 0;

private:
    friend class CThreadPool;
    enum class State { Waiting, Running, Finished };
    bool RunIfWaiting();

    const std::string m_Description;
    std::atomic<State> m_State = State::Waiting;
};

class CThreadPool {
public:
    // The threads start with the first job.
    CThreadPool(int threadCount, std::string name);
    // Waits for the jobs that have begun; the others are dropped.
    ~CThreadPool();

    int NumThreads() const { return m_nThreads; }
    void AddJob(CSmartPtr<CThreadedJob> job);
    void AddJob(std::string description, std::function<void()> work);

    // Returns when the job has finished, on whichever thread.
    static void WaitForJob(CThreadedJob* job);

private:
    void Work(const std::stop_token& stop);

    const int m_nThreads;
    const std::string m_Name;
    std::mutex m_Mutex;
    std::condition_variable_any m_Added;
    std::deque<CSmartPtr<CThreadedJob>> m_Jobs;
    std::vector<std::jthread> m_Threads;
};

// The pool for everything that has none of its own: one thread less than there are processors, at least one.
extern CThreadPool* const g_pThreadPool;

// Jobs that are waited for together. They may add further ones.
class CUtlMultiJobProcessor {
public:
    explicit CUtlMultiJobProcessor(std::string description, CThreadPool* pool = g_pThreadPool);
    ~CUtlMultiJobProcessor() { WaitForFinish(); }

    void AddJob(std::function<void()> work);
    void WaitForFinish();

private:
    const std::string m_Description;
    CThreadPool* const m_pPool;
    std::mutex m_Mutex;
    std::vector<CSmartPtr<CThreadedJob>> m_Jobs;
};

// Calls `item` once for every number from 0 to count - 1, in any order, and returns when all calls have.
void ParallelFor(int count, const std::function<void(int)>& item, const char* description = "ParallelFor",
                 CThreadPool* pool = g_pThreadPool);

// Calls `worker` several times side by side, for work that keeps state from one item to the next. The workers share
// out the items themselves, usually through an atomic counter. -1: one for each thread of the pool and the caller.
void ParallelWorkers(const std::function<void()>& worker, int count = -1, const char* description = "ParallelWorkers",
                     CThreadPool* pool = g_pThreadPool);

// Calls that any number of threads collect first, to run together later.
class CCallQueue {
public:
    ~CCallQueue(); // drops those that have not run
    void QueueCall(std::function<void()> call) { m_Calls.Push(new std::function<void()>(std::move(call))); }
    void ParallelCallQueued(const char* description, CThreadPool* pool = nullptr); // null: the pool for everything

private:
    std::vector<std::unique_ptr<std::function<void()>>> TakeCalls();

    CTSQueue<std::function<void()>*> m_Calls;
};
