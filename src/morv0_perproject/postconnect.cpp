#include "morv0_perproject/interfaces.h"

#include <algorithm>
#include <vector>

// In the order of registration. Ready before any static object registers itself.
static constinit std::vector<CPostConnectCallback*> s_Callbacks;

CPostConnectCallback::CPostConnectCallback(int priority) : m_nPriority(priority) { s_Callbacks.push_back(this); }

void RunPostConnectCallbacks() {
    std::vector<CPostConnectCallback*> callbacks;
    callbacks.swap(s_Callbacks); // a callback may register others
    std::ranges::stable_sort(callbacks, {}, &CPostConnectCallback::m_nPriority);
    for (CPostConnectCallback* callback : callbacks)
        if (callback->OnPostConnect() == 1) s_Callbacks.push_back(callback);
}
