// The load states of a handler and of everything below it. Files refer to each other in circles and in long chains, so
// these walks remember where they have been and keep their path themselves.

#include "copyrename/handler.h"

namespace {

// Incomplete is left out on purpose: more may have been opened below such a file since, so the
// walks enter it again.
bool IsSettled(ECopyRenameState state) {
    return state == ECopyRenameState::Cached || state == ECopyRenameState::Complete;
}

} // namespace

bool CCopyRename_Base::IsFinished() const { return IsSettled(m_nState) || m_nState == ECopyRenameState::Incomplete; }

bool CCopyRename_Base::IsLoadPending() const {
    HandlerVisitSet visited;
    std::vector<const CCopyRename_Base*> open{this};
    while (!open.empty()) {
        const CCopyRename_Base* handler = open.back();
        open.pop_back();
        if (!visited.insert(handler).second || IsSettled(handler->m_nState)) continue;
        // Cached stands before Listed in the enum, so the test for settled states has to come
        // first, or a cached file would count as pending forever.
        if (handler->m_nState < ECopyRenameState::Listed || handler->m_bMainThreadLoadPending) return true;
        for (const CCopyRename_Base* child : handler->GetDirectChildren()) open.push_back(child);
        for (const CCopyRename_Base* file : handler->GetDirectAdditionalFiles()) open.push_back(file);
    }
    return false;
}

// Goes depth first and gives a file its state after its children. When A names B and B names a
// cached C, B becomes Incomplete and then A.
ECopyRenameState CCopyRename_Base::UpdateState() {
    struct Step {
        CCopyRename_Base* handler;
        CUtlVector<CCopyRename_Base*> children;
        int next = 0;
        ECopyRenameState state = ECopyRenameState::Complete;
    };
    if (IsSettled(m_nState)) return m_nState;
    HandlerVisitSet visited{this}, done;
    std::vector<Step> path;
    path.push_back({this, GetDirectChildren()});
    while (!path.empty()) {
        Step& step = path.back();
        if (step.next == step.children.Count()) {
            step.handler->m_nState = step.state;
            done.insert(step.handler);
            // Read before pop_back, which destroys `step`.
            const bool isComplete = step.state == ECopyRenameState::Complete;
            path.pop_back();
            if (!path.empty() && !isComplete) path.back().state = ECopyRenameState::Incomplete;
            continue;
        }
        CCopyRename_Base* child = step.children[step.next++];
        // A child that is still on the path closes a circle. It is in `visited` but not in `done`,
        // so it is passed over and decides nothing. The push may move the steps, so `step` must
        // not be used after it.
        const ECopyRenameState state = child->m_nState;
        if (state == ECopyRenameState::Cached || (done.contains(child) && state != ECopyRenameState::Complete))
            step.state = ECopyRenameState::Incomplete;
        else if (state != ECopyRenameState::Complete && visited.insert(child).second)
            path.push_back({child, child->GetDirectChildren()});
    }
    return m_nState;
}
