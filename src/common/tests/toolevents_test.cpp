/*
 * Checks in which order a dispatcher calls its listeners and child dispatchers, and that listeners
 * may leave while an event is being sent. Hear appends the listener's letter and the event's text
 * to s_Heard, which the tests compare and empty again. A listener is a pointer paired with a
 * function, and both are needed to remove it.
 */
#include "common/toolevents.h"

#include <gtest/gtest.h>

namespace {

std::string s_Heard;
void Hear(void* listener, const void* event) {
    s_Heard += *static_cast<const char*>(listener) + std::string(static_cast<const char*>(event)) + " ";
}

char s_A = 'a', s_B = 'b', s_C = 'c';

TEST(ToolEvents, ReachListenersInOrderAndThenTheChildren) {
    // Differs in case and storage from the literal below, yet must give the same event.
    const std::string name = "eventmoved_T";
    const ToolEventID moved("EventMoved_t"), same(name.c_str()), other("EventRenamed_t");
    CToolEventDispatcher parent, child;
    parent.AddChildDispatcher(&child);
    child.AddListener(moved, {&s_C, Hear});
    // s_A is added twice and is called twice, in the order of adding.
    for (char* listener : {&s_A, &s_B, &s_A}) parent.AddListener(moved, {listener, Hear});

    parent.Fire(same, "1");
    EXPECT_EQ(std::exchange(s_Heard, ""), "a1 b1 a1 c1 ");
    // Takes away only the first of the two entries, so "b2 a2" remains. The next call names
    // another event and changes nothing.
    parent.RemoveListener(same, {&s_A, Hear});
    parent.RemoveListener(other, {&s_B, Hear});
    parent.Fire(moved, "2");
    EXPECT_EQ(std::exchange(s_Heard, ""), "b2 a2 c2 ");
    parent.Fire(other, "3");
    EXPECT_EQ(s_Heard, "");
    EXPECT_TRUE(parent.GetListeners(other).empty());
}

TEST(ToolEvents, WhoeverIsRemovedMeanwhileIsNotCalled) {
    static const ToolEventID closed("EventWindowClosed_t");
    // Static, so that the lambda can use them without a capture; only then does it convert to a
    // plain function pointer.
    static CToolEventDispatcher parent, child;
    const auto closeOthers = [](void* listener, const void* event) {
        Hear(listener, event);
        // s_A was already called. Removing it from in front of the running listener mustn't make
        // the dispatcher skip the last s_C, while s_B and the child are gone before their turn.
        parent.RemoveListener(closed, {&s_A, Hear});
        parent.RemoveListener(closed, {&s_B, Hear});
        parent.RemoveChildDispatcher(&child);
    };
    parent.AddListener(closed, {&s_A, Hear});
    parent.AddListener(closed, {&s_C, closeOthers});
    parent.AddListener(closed, {&s_B, Hear});
    parent.AddListener(closed, {&s_C, Hear});
    parent.AddChildDispatcher(&child);
    child.AddListener(closed, {&s_B, Hear});
    s_Heard.clear();
    parent.Fire(closed, "1");
    EXPECT_EQ(std::exchange(s_Heard, ""), "a1 c1 c1 ");
}

TEST(ToolEvents, TheEndOfADispatcherIsHeard) {
    struct Watcher : IToolEventDispatcherLifetimeListener {
        void OnDispatcherDestroyed(CToolEventDispatcher* dispatcher) override {
            // The listener leaves while the dispatcher is telling its listeners, and the second
            // watcher must still be reached.
            dispatcher->RemoveLifetimeListener(this);
            ++ended;
        }
        int ended = 0;
    } first, second, gone;
    {
        CToolEventDispatcher dispatcher;
        // The first watcher is added twice but hears the end once.
        for (Watcher* watcher : {&first, &first, &second, &gone}) dispatcher.AddLifetimeListener(watcher);
        dispatcher.RemoveLifetimeListener(&gone);
    }
    EXPECT_EQ(first.ended, 1);
    EXPECT_EQ(second.ended, 1);
    EXPECT_EQ(gone.ended, 0);
}

} // namespace
