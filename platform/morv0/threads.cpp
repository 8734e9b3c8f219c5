/*
 * Runs jobs on pool threads and on the threads that wait for them. A job can sit both in the
 * pool's queue and with whoever waits for it, and its atomic state decides which thread runs it.
 * ParallelFor builds on ParallelWorkers, and that on CUtlMultiJobProcessor, whose destructor waits
 * for the jobs it was given. Pool and processor guard their lists with a mutex and give it up
 * while a job runs, because jobs may add further ones.
 */
#include "morv0/threads.h"

#include "morv0/platform.h"

#include <algorithm>
#include <unistd.h>

// On Linux the first thread of a process has the process id as its thread id.
bool ThreadInMainThread() { return gettid() == getpid(); }

void CThreadEvent::Set() {
    std::lock_guard lock(m_Mutex);
    m_bSet = true;
    m_Changed.notify_all();
}

void CThreadEvent::Reset() {
    std::lock_guard lock(m_Mutex);
    m_bSet = false;
}

void CThreadEvent::Wait() {
    std::unique_lock lock(m_Mutex);
    m_Changed.wait(lock, [this] { return m_bSet; });
}

bool CThreadEvent::WaitFor(std::chrono::milliseconds timeout) {
    std::unique_lock lock(m_Mutex);
    return m_Changed.wait_for(lock, timeout, [this] { return m_bSet; });
}

// False when another thread was first.
bool CThreadedJob::RunIfWaiting() {
    State expected = State::Waiting;
    // Only one thread can turn Waiting into Running, so a job runs once although the pool and a
    // waiter may both try.
    if (!m_State.compare_exchange_strong(expected, State::Running)) return false;
    Execute();
    m_State = State::Finished;
    m_State.notify_all();
    return true;
}

namespace {

class FunctionJob : public CThreadedJob {
public:
    FunctionJob(std::string description, std::function<void()> work)
        : CThreadedJob(std::move(description)), m_Work(std::move(work)) {}

private:
    void Execute() override {
        m_Work();
        m_Work = nullptr; // what it holds is not kept longer than the work takes
    }
    std::function<void()> m_Work;
};

} // namespace

CThreadPool::CThreadPool(int threadCount, std::string name)
    : m_nThreads(std::max(threadCount, 1)), m_Name(std::move(name)) {}

CThreadPool::~CThreadPool() {
    // Asks all threads to stop before any is joined. The joins come with the destruction of
    // m_Threads, which is declared last and so goes first, while the queue and the mutex still
    // exist.
    for (std::jthread& thread : m_Threads) thread.request_stop();
}

void CThreadPool::AddJob(CSmartPtr<CThreadedJob> job) {
    std::lock_guard lock(m_Mutex);
    m_Jobs.push_back(std::move(job));
    while (int(m_Threads.size()) < m_nThreads)
        m_Threads.emplace_back([this](const std::stop_token& stop) { Work(stop); });
    m_Added.notify_one();
}

void CThreadPool::AddJob(std::string description, std::function<void()> work) {
    AddJob(new FunctionJob(std::move(description), std::move(work)));
}

void CThreadPool::WaitForJob(CThreadedJob* job) {
    // Sleeps while another thread has the job Running; for a finished job it returns at once.
    if (!job->RunIfWaiting()) job->m_State.wait(CThreadedJob::State::Running);
}

void CThreadPool::Work(const std::stop_token& stop) {
    // Linux takes thread names of at most 15 characters.
    pthread_setname_np(pthread_self(), m_Name.substr(0, 15).c_str());
    std::unique_lock lock(m_Mutex);
    // The wait also ends with true when a stop is requested while jobs are queued, so the stop is
    // checked again; that drops those jobs.
    while (m_Added.wait(lock, stop, [this] { return !m_Jobs.empty(); }) && !stop.stop_requested()) {
        CSmartPtr<CThreadedJob> job = std::move(m_Jobs.front());
        m_Jobs.pop_front();
        lock.unlock();
        job->RunIfWaiting();
        job = nullptr; // may be deleted here, which is not done under the lock
        lock.lock();
    }
}

static CThreadPool s_GlobalPool(GetCPUInformation().logicalProcessors - 1, "GlobalPool");
CThreadPool* const g_pThreadPool = &s_GlobalPool;

CUtlMultiJobProcessor::CUtlMultiJobProcessor(std::string description, CThreadPool* pool)
    : m_Description(std::move(description)), m_pPool(pool) {}

void CUtlMultiJobProcessor::AddJob(std::function<void()> work) {
    CSmartPtr<CThreadedJob> job(new FunctionJob(m_Description, std::move(work)));
    {
        std::lock_guard lock(m_Mutex);
        m_Jobs.push_back(job);
    }
    m_pPool->AddJob(std::move(job));
}

// A job adds others before it ends, so once all have been waited for and the list is empty, no more can come.
void CUtlMultiJobProcessor::WaitForFinish() {
    std::unique_lock lock(m_Mutex);
    while (!m_Jobs.empty()) {
        CSmartPtr<CThreadedJob> job = std::move(m_Jobs.back());
        m_Jobs.pop_back();
        lock.unlock();
        CThreadPool::WaitForJob(job.Get());
        lock.lock();
    }
}

void ParallelWorkers(const std::function<void()>& worker, int count, const char* description, CThreadPool* pool) {
    if (count < 0) count = pool->NumThreads() + 1;
    if (count == 0) return;
    CUtlMultiJobProcessor helpers(description, pool);
    // A reference is enough, because the destructor of helpers waits for the jobs before this
    // function returns.
    for (int i = 1; i < count; ++i) helpers.AddJob(std::cref(worker));
    worker();
}

void ParallelFor(int count, const std::function<void(int)>& item, const char* description, CThreadPool* pool) {
    int workers = std::min(count, pool->NumThreads() + 1);
    if (workers <= 0) return;
    // Several items at a time, but few enough that no worker is left alone at the end.
    int64_t step = std::max(count / (16 * workers), 1);
    // Workers that find nothing left still add a step each, which 64 bits hold even for counts
    // near INT_MAX. With 1000 items and 4 workers the step is 1000 / 64 = 15, and the last share,
    // from 990, is cut to 10 items.
    std::atomic<int64_t> next = 0;
    auto work = [&] {
        for (int64_t first; (first = next.fetch_add(step)) < count;)
            for (int64_t i = first; i < std::min<int64_t>(first + step, count); ++i) item(int(i));
    };
    ParallelWorkers(work, workers, description, pool);
}

// The queue holds bare pointers; taking the calls without running them deletes them.
CCallQueue::~CCallQueue() { TakeCalls(); }

std::vector<std::unique_ptr<std::function<void()>>> CCallQueue::TakeCalls() {
    std::vector<std::unique_ptr<std::function<void()>>> calls;
    for (std::function<void()>* call; m_Calls.Pop(call);) calls.emplace_back(call);
    return calls;
}

void CCallQueue::ParallelCallQueued(const char* description, CThreadPool* pool) {
    // Taken out before the first one runs, so calls queued by these wait for the next time.
    const auto calls = TakeCalls();
    ParallelFor(
        int(calls.size()), [&](int i) { (*calls[i])(); }, description, pool ? pool : g_pThreadPool);
}
