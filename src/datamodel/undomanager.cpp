/*
 * Collects changes into steps, undoes and redoes them, and tells listeners. PushUndo opens a step,
 * AddUndoElement appends records to the history in m_pRecording, and PopUndo closes the step when
 * the outermost scope ends; MoveStep then carries a step's records between the undo and redo
 * stacks of the active history. Step borders are kept only as a mark on the first record of a
 * step, and m_nUndoSteps must agree with the number of marks on the undo stack. A push and its pop
 * must meet the same enabled state, since neither counts while recording is off.
 */
#include "datamodel/datamodel.h"
#include "datamodel/framework.h"
#include "datamodel/listeners.h"
#include "datamodel/undorecords.h"
#include "morv0/logging.h"

#include <algorithm>
#include <cstdarg>

void CUndoManager::Trace(const char* format, ...) const {
    if (!m_bTrace) return;
    va_list arguments;
    va_start(arguments, format);
    Msg("%*s%s", 3 * m_nDepth, "", FormatText(format, arguments).c_str());
    va_end(arguments);
}

// --- Histories ------------------------------------------------------------------------------------------

CHistory::~CHistory() {
    CUndoManager& manager = *g_pDataModel;
    if (manager.m_pHistory == this) manager.SetActiveHistory(nullptr);
    if (manager.m_pRecording == this) {
        manager.m_pRecording = &manager.m_OwnHistory;
        // What is left of an open step doesn't join a step of others, nor do later steps.
        manager.m_bGroupStarts = true;
        manager.m_nChainId = manager.m_nPreviousChainId = 0;
    }
    // Left to the members' own destructors, the records would go in no set order and with
    // recording still on.
    manager.Wipe(m_UndoStack, "WipeUndo");
    manager.Wipe(m_RedoStack, "WipeRedo");
    g_pDataModel->RequestOrphanSearch();
}

void CHistory::ForgetOldSteps() {
    Stack old;
    // At least one step stays, whatever the limit, so a marked record follows the last one
    // removed. With a limit of 3 and four steps, the first marked record goes and those behind it
    // up to the next mark.
    for (; m_nUndoSteps > std::max(m_nMaxSteps, 1); --m_nUndoSteps) do {
            old.push_back(std::move(m_UndoStack.front()));
            m_UndoStack.pop_front();
        } while (!m_UndoStack.front()->m_bEndOfStream);
    g_pDataModel->Wipe(old, "WipeUndo");
}

void CUndoManager::SetActiveHistory(CHistory* history) {
    m_pHistory = history ? history : &m_OwnHistory;
    NotifyUndoStateListeners();
}

// --- Steps ----------------------------------------------------------------------------------------------

void CUndoManager::PushUndo(const char* undoDesc, const char* redoDesc, int chainId) {
    if (!m_bEnabled) return;
    Trace("[%d] Pushing undo '%s'\n", m_nDepth + 1, undoDesc);
    if (m_nDepth++ > 0) return;
    m_nOpenStep = ++m_nLastStep;
    // A chain doesn't reach from one history into another.
    if (std::exchange(m_pRecording, m_pHistory) != m_pHistory) m_nChainId = 0;
    m_nPreviousChainId = std::exchange(m_nChainId, chainId);
    // Steps 5, 6 and 7 of one chain all have 5 here, which KeepOnlyFirstStates hands out as their
    // number.
    if (chainId == 0 || chainId != m_nPreviousChainId) m_nChainStep = m_nOpenStep;
    m_UndoDesc = g_pDataModel->GetSymbol(undoDesc);
    m_RedoDesc = redoDesc ? g_pDataModel->GetSymbol(redoDesc) : m_UndoDesc;
    m_bGroupStarts = true;
    m_nItemsInGroup = 0;
}

// Whether this was the outermost scope, with changes.
bool CUndoManager::CloseGroup(bool joinChain) {
    if (!m_bEnabled || m_nDepth == 0) return false;
    Trace("[%d] Popping undo '%s'\n", m_nDepth, m_UndoDesc.String());
    if (--m_nDepth > 0) return false;
    if (std::exchange(m_nItemsInGroup, 0) == 0) {
        m_nChainId = m_nPreviousChainId; // there is no step that others could join
        return false;
    }
    Wipe(m_pRecording->m_RedoStack, "WipeRedo");
    // Joining moves no records: the newest mark is taken away, so the step runs on from the one
    // before. After 3 and 4 in chain 7, two marks become one, and a single undo takes back both.
    if (joinChain && m_nChainId != 0 && m_nChainId == m_nPreviousChainId && m_pRecording->m_nUndoSteps > 1) {
        const Stack& undo = m_pRecording->m_UndoStack;
        const auto first = std::ranges::find_if(
            undo.rbegin(), undo.rend(), [](const auto& element) { return element->m_bEndOfStream; });
        (*first)->m_bEndOfStream = false;
        --m_pRecording->m_nUndoSteps;
    }
    return true;
}

bool CUndoManager::PopUndo() {
    if (!CloseGroup(true)) return false;
    // Only after joining, or a chain at the limit would push out an old step with each of its
    // parts.
    m_pRecording->ForgetOldSteps();
    NotifyUndoStateListeners();
    return true;
}

bool CUndoManager::AbortUndoableOperation() {
    Trace("[%d] Aborting undo '%s'\n", m_nDepth, m_UndoDesc.String());
    // The step stays apart from the one before it, which must not be taken back as well.
    if (!CloseGroup(false)) return false;
    // The scope may have switched histories, so undo is pointed at the one that the step was
    // recorded in.
    CHistory* active = std::exchange(m_pHistory, m_pRecording);
    Undo();
    // The step has just moved to the redo stack, and an aborted one must not come back from there.
    WipeRedo();
    m_pHistory = active;
    return true;
}

void CUndoManager::ResetChain() {
    if (m_nDepth == 0) m_nChainId = m_nPreviousChainId = 0;
}

void CUndoManager::KeepOnlyFirstStates() {
    if (m_nDepth == 1) m_nOpenStep = m_nChainStep;
}

void CUndoManager::AddUndoElement(std::unique_ptr<IUndoElement> element) {
    if (!element) return;
    const bool isStep = m_nDepth == 0;
    if (isStep) {
        Warning("%s was made outside every undo scope and is a step of its own.\n", element->GetDesc());
        m_UndoDesc = m_RedoDesc = g_pDataModel->GetSymbol(element->GetDesc());
        m_bGroupStarts = true;
        m_pRecording = m_pHistory;
        ResetChain(); // later steps don't join what is before it
    } else {
        // A step of its own isn't counted, as no CloseGroup follows to set the counter back.
        ++m_nItemsInGroup;
    }
    CHistory& history = *m_pRecording;
    Wipe(history.m_RedoStack, "WipeRedo");
    Trace("AddUndoElement '%s'\n", element->GetDesc());
    element->m_UndoDesc = m_UndoDesc;
    element->m_RedoDesc = m_RedoDesc;
    element->m_bEndOfStream = std::exchange(m_bGroupStarts, false);
    history.m_nUndoSteps += element->m_bEndOfStream;
    history.m_UndoStack.push_back(std::move(element));
    if (!isStep) return;
    history.ForgetOldSteps();
    NotifyUndoStateListeners();
}

// --- Undo and redo --------------------------------------------------------------------------------------

void CUndoManager::MoveStep(bool undo) {
    CHistory& history = *m_pHistory;
    Stack& from = undo ? history.m_UndoStack : history.m_RedoStack;
    Stack& to = undo ? history.m_RedoStack : history.m_UndoStack;
    if (from.empty()) return;
    {
        const CDisableUndo disableUndo; // also while the changed elements are resolved
        const CNotifyScope notify(undo ? "CUndoManager::Undo" : "CUndoManager::Redo", 1, 0x100);
        m_bUndoing = true;
        Trace(undo ? "Undo\n======\n" : "Redo\n======\n");
        // A step begins with the change so marked: undo ends with it, redo before the next one.
        auto end = std::find_if(from.rbegin() + !undo, from.rend(), [](const auto& e) { return e->m_bEndOfStream; });
        // With records A, B and C on the undo stack and A and B marked, undo stops at B and
        // includes it: C, then B. They lie on the redo stack as C, B, so redo skips the mark at
        // the end and runs to the next mark or the start: B, then C.
        if (undo && end != from.rend()) ++end;
        const ptrdiff_t count = end - from.rbegin();
        std::for_each(from.rbegin(), end, [](const auto& element) { element->BeginStep(); });
        for (ptrdiff_t i = 0; i < count; ++i) {
            std::unique_ptr<IUndoElement> element = std::move(from.back());
            from.pop_back();
            Trace("  %s\n", element->GetDesc());
            undo ? element->Undo() : element->Redo();
            to.push_back(std::move(element));
        }
        std::for_each(to.rbegin(), to.rbegin() + count, [](const auto& element) { element->EndStep(); });
        Trace("======\n\n");
        history.m_nUndoSteps += undo ? -1 : 1;
        m_bUndoing = false;
        // A later step with the same id must not join a step that lies before the undone one.
        ResetChain();
    }
    NotifyUndoStateListeners();
}

void CUndoManager::Undo() { MoveStep(true); }
void CUndoManager::Redo() { MoveStep(false); }

// Oldest changes first: what a later one hides or keeps goes last.
void CUndoManager::Wipe(Stack& stack, const char* name) {
    if (stack.empty()) return;
    const CDisableUndo disableUndo;
    // The stack is emptied first, so a record's destructor that looks at the history finds none of
    // those being destroyed.
    for (auto& element : std::exchange(stack, {})) {
        Trace("%s '%s'\n", name, element->GetDesc());
        element.reset();
    }
}

void CUndoManager::WipeUndo() {
    Wipe(m_pHistory->m_UndoStack, "WipeUndo");
    m_pHistory->m_nUndoSteps = 0;
    ResetChain();
    WipeRedo();
    g_pDataModel->RequestOrphanSearch();
}

void CUndoManager::WipeRedo() { Wipe(m_pHistory->m_RedoStack, "WipeRedo"); }

void CUndoManager::GetUndoInfo(CUtlVector<UndoInfo_t>& out) const {
    int count = 0;
    const Stack& undo = m_pHistory->m_UndoStack;
    for (auto element = undo.rbegin(); element != undo.rend(); ++element) {
        const IUndoElement& change = **element;
        ++count;
        out.push_back({change.m_bEndOfStream,
                       change.GetDesc(),
                       change.GetUndoDesc(),
                       change.GetRedoDesc(),
                       change.m_bEndOfStream ? count : 1});
        // Going backwards, the mark comes last in its step, where the count is complete: two
        // changes give 1 and then 2.
        if (change.m_bEndOfStream) count = 0;
    }
}

// --- Listeners ------------------------------------------------------------------------------------------

template <class Listener> static void AddOnce(CUtlVector<Listener*>& listeners, Listener* listener) {
    if (!listeners.HasElement(listener)) listeners.push_back(listener);
}

void CUndoManager::AddUndoStateListener(IDmUndoStateListener* listener) { AddOnce(m_StateListeners, listener); }
void CUndoManager::RemoveUndoStateListener(IDmUndoStateListener* listener) { m_StateListeners.FindAndRemove(listener); }
void CUndoManager::NotifyUndoStateListeners() {
    CallListeners(m_StateListeners, [](IDmUndoStateListener& listener) { listener.OnUndoStateChanged(); });
}

void CUndoManager::AddNotifyListener(IDmNotify* listener) { AddOnce(m_NotifyListeners, listener); }
void CUndoManager::RemoveNotifyListener(IDmNotify* listener) { m_NotifyListeners.FindAndRemove(listener); }

void CUndoManager::PushNotificationScope(const char* reason, uint32_t source, uint32_t flags) {
    // A nested scope adds nothing, not even its reason or flags.
    if (m_nNotifyDepth++ > 0) return;
    m_pNotifyReason = reason;
    m_nNotifySource = source;
    m_nNotifyFlags |= flags; // changes from before the scope are reported with it
}

void CUndoManager::PopNotificationScope(bool abort) {
    if (m_nNotifyDepth == 0 || --m_nNotifyDepth > 0) return;
    // Cleared before the calls, so changes that a listener makes are left for the next report.
    const uint32_t source = std::exchange(m_nNotifySource, 0), flags = std::exchange(m_nNotifyFlags, 0);
    // The 0x100 of undo and redo lies outside DMNOTIFY_ANY: a step that changed nothing isn't
    // reported.
    if (!abort && !m_bSuppressNotify && flags & DMNOTIFY_ANY)
        CallListeners(m_NotifyListeners,
                      [&](IDmNotify& listener) { listener.OnDataChanged(m_pNotifyReason, source, flags); });
    // Runs after an abort as well, since that silences only the listeners.
    if (g_pDmElementFramework->GetPhase() == DmFrameworkPhase_t::Edit) g_pDmElementFramework->BeginEdit();
}
