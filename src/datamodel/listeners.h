#pragma once

#include "morv0/vector.h"

// Calls each listener. They may come and go meanwhile: one that has gone, perhaps for good, isn't called.
template <class Listener, class Call> void CallListeners(const CUtlVector<Listener*>& listeners, Call&& call) {
    for (Listener* listener : CUtlVector(listeners))
        if (listeners.HasElement(listener)) call(*listener);
}
