#pragma once
// Undo for element documents.
//
//     CUndoScope undo("Move Node");
//     node->SetOrigin(…); // every change of an element that belongs to a file is recorded
//
// The changes of a scope are one step of the user's. Scopes nest, and the outermost one names the step.

#include "morv0/symbols.h"
#include "morv0/vector.h"

#include <climits>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <utility>
#include <vector>

// One recorded change.
class IUndoElement {
public:
    virtual ~IUndoElement() = default;
    virtual void Undo() = 0;
    virtual void Redo() = 0;
    // Before any change of its step is undone or redone, and after all of them.
    virtual void BeginStep() {}
    virtual void EndStep() {}
    virtual const char* GetDesc() const = 0; // what kind of change it is
    virtual std::string GetDescWithValue() const { return GetDesc(); }

    // Of the step that it belongs to.
    const char* GetUndoDesc() const { return m_UndoDesc.String(); }
    const char* GetRedoDesc() const { return m_RedoDesc.String(); }
    // The first change of its step.
    bool IsEndOfStream() const { return m_bEndOfStream; }

private:
    friend class CHistory;
    friend class CUndoManager;
    CUtlSymbolLarge m_UndoDesc, m_RedoDesc;
    bool m_bEndOfStream = false;
};

// The steps of a document that is undone apart from others: CUndoManager::SetActiveHistory. They go with it.
class CHistory {
public:
    explicit CHistory(int maxSteps = INT_MAX) : m_nMaxSteps(maxSteps) {}
    CHistory(const CHistory&) = delete;
    ~CHistory();

    bool HasUndoData() const { return !m_UndoStack.empty(); }
    bool HasRedoData() const { return !m_RedoStack.empty(); }
    int GetUndoStepCount() const { return m_nUndoSteps; }
    void SetMaxSteps(int maxSteps) { m_nMaxSteps = maxSteps, ForgetOldSteps(); }

private:
    friend class CUndoManager;
    using Stack = std::deque<std::unique_ptr<IUndoElement>>;
    void ForgetOldSteps();

    Stack m_UndoStack, m_RedoStack; // the last to be undone or redone is at the end
    int m_nMaxSteps, m_nUndoSteps = 0;
};

struct UndoInfo_t {
    bool endOfStream;
    const char *desc, *undoDesc, *redoDesc;
    int count; // of the step's changes, at its first one; else 1
};

// What happened since listeners were last told.
enum DmNotifyFlags_t : uint32_t {
    DMNOTIFY_STRUCTURE = 0x1000,   // elements, attributes or references
    DMNOTIFY_VALUE = 0x2000,       // a value
    DMNOTIFY_ARRAY_COUNT = 0x4000, // an array has more or fewer values, or others
    DMNOTIFY_ANY = 0xf000,
};

class IDmNotify {
public:
    virtual void OnDataChanged(const char* reason, uint32_t source, uint32_t flags) = 0;

protected:
    ~IDmNotify() = default;
};

class IDmUndoStateListener {
public:
    virtual void OnUndoStateChanged() = 0;

protected:
    ~IDmUndoStateListener() = default;
};

// Part of the data model: g_pDataModel->Undo().
class CUndoManager {
public:
    // --- Steps ---

    // Steps that follow one another with the same chain id, other than 0, are undone as one.
    void PushUndo(const char* undoDesc, const char* redoDesc = nullptr, int chainId = 0);
    bool PopUndo();                // whether this ended a step with changes
    bool AbortUndoableOperation(); // takes the step's changes back, at the end of the outermost scope
    void ResetChain();
    // For the outermost scope, when it continues a chain that changes the same nodes many times a second: what the
    // chain has kept of them is enough. Such a scope must not be aborted.
    void KeepOnlyFirstStates();

    void Undo();
    void Redo();
    bool HasUndoData() const { return m_pHistory->HasUndoData(); }
    bool HasRedoData() const { return m_pHistory->HasRedoData(); }
    void WipeUndo(); // and redo
    void WipeRedo();

    // Whose steps are undone from now on, and recorded from the next step on. Null: the data model's own, for all
    // elements that belong to no document with a history.
    void SetActiveHistory(CHistory* history);
    CHistory* GetActiveHistory() const { return m_pHistory == &m_OwnHistory ? nullptr : m_pHistory; }

    // --- Recording ---

    // While it is off, nothing is recorded and scopes mean nothing.
    void SetUndoEnabled(bool enabled) { m_bEnabled = enabled; }
    bool IsUndoEnabled() const { return m_bEnabled; }
    // Outside every scope, a change is a step of its own and is reported as a mistake of the caller.
    void AddUndoElement(std::unique_ptr<IUndoElement> element);
    bool HasItemsInCurrentGroup() const { return m_nItemsInGroup > 0; }
    // Another number for each step that is being recorded; 0 outside every scope.
    uint64_t GetOpenStep() const { return m_nDepth > 0 ? m_nOpenStep : 0; }
    bool IsUndoing() const { return m_bUndoing; } // or redoing

    // --- For menus and histories ---

    const char* GetUndoDesc() const { return HasUndoData() ? m_pHistory->m_UndoStack.back()->GetUndoDesc() : ""; }
    const char* GetRedoDesc() const { return HasRedoData() ? m_pHistory->m_RedoStack.back()->GetRedoDesc() : ""; }
    void GetUndoInfo(CUtlVector<UndoInfo_t>& out) const; // appends the changes, newest first
    int GetUndoRecordCount() const { return int(m_pHistory->m_UndoStack.size()); }
    IUndoElement* GetUndoRecord(int index) const { return m_pHistory->m_UndoStack[index].get(); } // 0 is the oldest
    void TraceUndo(bool trace) { m_bTrace = trace; }
    void AddUndoStateListener(IDmUndoStateListener* listener);
    void RemoveUndoStateListener(IDmUndoStateListener* listener);

    // --- Notification of changes ---

    // When the outermost scope ends, the listeners hear what happened, and changed elements are resolved.
    void PushNotificationScope(const char* reason, uint32_t source, uint32_t flags);
    void PopNotificationScope(bool abort = false); // when aborted, listeners hear nothing
    void AddNotifyListener(IDmNotify* listener);
    void RemoveNotifyListener(IDmNotify* listener);
    void AddNotifyFlags(uint32_t flags) { m_nNotifyFlags |= flags; }
    void SetSuppressingNotify(bool suppress) { m_bSuppressNotify = suppress; }
    bool IsSuppressingNotify() const { return m_bSuppressNotify; }

private:
    friend class CHistory;
    using Stack = CHistory::Stack;

    [[gnu::format(printf, 2, 3)]] void Trace(const char* format, ...) const;
    bool CloseGroup(bool joinChain);
    void MoveStep(bool undo);
    void Wipe(Stack& stack, const char* name);
    void NotifyUndoStateListeners();

    CHistory m_OwnHistory;
    CHistory* m_pHistory = &m_OwnHistory;   // the active one
    CHistory* m_pRecording = &m_OwnHistory; // that of the last step, or the open one
    CUtlVector<IDmNotify*> m_NotifyListeners;
    CUtlVector<IDmUndoStateListener*> m_StateListeners;
    int m_nDepth = 0, m_nNotifyDepth = 0, m_nItemsInGroup = 0;
    uint64_t m_nLastStep = 0, m_nOpenStep = 0, m_nChainStep = 0; // numbers; the last one is that of the chain's first
    int m_nChainId = 0, m_nPreviousChainId = 0;
    CUtlSymbolLarge m_UndoDesc, m_RedoDesc;
    const char* m_pNotifyReason = "";
    uint32_t m_nNotifySource = 0, m_nNotifyFlags = 0;
    bool m_bEnabled = true, m_bGroupStarts = false, m_bSuppressNotify = false, m_bTrace = false;
    bool m_bUndoing = false;
};
