/*
 * Puts the pool, the parallel loops, the call queue and CTSQueue under load and checks the results
 * by counting. Pools of one thread are used where a wait that took no part in the work would hang.
 * Counters shared by workers are atomic and are compared after the parallel call has returned.
 */
#include "morv0/threads.h"
#include "morv0/tsqueue.h"

#include <algorithm>
#include <gtest/gtest.h>

// Three levels of ten calls make 10 * 10 * 10 = 1000, although the single pool thread may itself
// be waiting for an inner loop.
TEST(Threads, NestedParallelCallsFinishOnOneWorker) {
    CThreadPool pool(1, "Test");
    std::atomic<int> count = 0;
    auto inner = [&](int) {
        ParallelFor(
            10, [&](int) { ++count; }, "inner", &pool);
    };
    auto middle = [&](int) { ParallelFor(10, inner, "middle", &pool); };
    ParallelFor(10, middle, "outer", &pool);
    EXPECT_EQ(count, 1000);
}

TEST(Threads, EveryItemRunsOnce) {
    // 100'003 is prime, so with any step above 1 the last share of items is cut short.
    for (int items : {0, 1, 7, 100'003}) {
        std::vector<std::atomic<int>> runs(items);
        ParallelFor(items, [&](int i) { ++runs[i]; });
        EXPECT_TRUE(std::ranges::all_of(runs, [](int n) { return n == 1; })) << items;
    }
    std::atomic<int> workers = 0;
    ParallelWorkers([&] { ++workers; }, 8);
    EXPECT_EQ(workers, 8);
}

TEST(Threads, AWaitRunsItsOwnJobAndNoOther) {
    CThreadPool pool(1, "Test");
    CThreadEvent begun, release;
    pool.AddJob("blocks the only thread", [&] { begun.Set(), release.Wait(); });
    // Without this wait the pool thread might not have taken the blocking job yet, and could run
    // the later ones.
    begun.Wait();
    std::thread::id other, own;
    pool.AddJob("unrelated", [&] { other = std::this_thread::get_id(); });
    {
        CUtlMultiJobProcessor jobs("ours", &pool);
        jobs.AddJob([&] { jobs.AddJob([&] { own = std::this_thread::get_id(); }); });
    }
    EXPECT_EQ(own, std::this_thread::get_id());
    EXPECT_EQ(other, std::thread::id());
    release.Set();
}

TEST(Threads, QueuedCallsRunTogetherAndOnlyOnce) {
    std::atomic<int> sum = 0;
    CCallQueue queue;
    ParallelFor(101, [&](int i) { queue.QueueCall([&sum, i] { sum += i; }); });
    EXPECT_EQ(sum, 0);
    queue.ParallelCallQueued("sum");
    queue.ParallelCallQueued("nothing");
    EXPECT_EQ(sum, 5050);
    queue.QueueCall([&] { ++sum; });
    queue.ParallelCallQueued("in the pool for everything", nullptr);
    EXPECT_EQ(sum, 5051);
}

TEST(Threads, TheQueueLosesNothingAndKeepsTheOrderOfEachThread) {
    constexpr int kEach = 10'000;
    CTSQueue<int> queue;
    std::vector<std::atomic<int>> seen(4 * kEach);
    std::atomic<int> producers = 0;
    ParallelWorkers(
        [&] {
            int first = kEach * producers++;
            for (int i = 0, value; i < kEach; ++i) {
                queue.Push(first + i);
                // A worker pops after every second push, so the queue can't be empty here, and
                // 40'000 - 20'000 = 20'000 values remain.
                if (i % 2 && queue.Pop(value)) ++seen[value];
            }
        },
        4);
    EXPECT_EQ(queue.Count(), 2 * kEach);
    int last[4] = {-1, -1, -1, -1};
    // exchange returns the last value seen from the same producer, so the values of each must
    // rise; the initial -1 lets 0 pass.
    for (int value; queue.Pop(value); ++seen[value]) EXPECT_GT(value, std::exchange(last[value / kEach], value));
    EXPECT_TRUE(std::ranges::all_of(seen, [](int n) { return n == 1; }));
}

TEST(Threads, KnowsTheMainThread) {
    EXPECT_TRUE(ThreadInMainThread());
    std::jthread([] { EXPECT_FALSE(ThreadInMainThread()); });
    CThreadEvent event;
    EXPECT_FALSE(event.WaitFor(std::chrono::milliseconds(1)));
}
