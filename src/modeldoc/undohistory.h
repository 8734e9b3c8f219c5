#pragma once
// What an editor needs to take changes back.
//
// A document has two histories, for undo and for redo. Before an object changes, it is recorded; what is recorded
// between two positions is a group, which is undone as one:
//
//     history.MarkUndoPosition("Move nodes");
//     history.AddUndoElement(node);
//     node->SetPosition(…);
//
// The document takes a group back itself, and keeps its opposite in the other history.

#include "morv0/text.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

class IUndoable;

struct CUndoRecord {
    enum Kind : uint8_t {
        STATE,       // the object is about to change
        HELD_OBJECT, // the object is removed from its document, and the history keeps it
        NEW_OBJECT,  // the object was just made
    };

    Kind m_nKind;
    bool m_bDone = false; // its objects belong to somebody else now
    IUndoable* m_pObject;
    IUndoable* m_pState = nullptr; // may be null: there was nothing to keep
    IUndoable* m_pParent = nullptr;
    int m_nIndex = -1; // in the parent
};

// An object whose changes can be undone. The history talks to it only through this interface.
class IUndoable {
public:
    // A new object that holds what this one is like now, or null when there is nothing to keep.
    virtual IUndoable* CreateUndoState() = 0;
    virtual void RestoreUndoState(IUndoable* state) = 0;
    virtual void DestroyUndoable(bool wasHeld) = 0; // false: it is a state
    // A record refers to the object, or no longer does.
    virtual void AddUndoRef() {}
    virtual void ReleaseUndoRef() {}
    virtual void SetHeldByUndo(bool /*isHeld*/) {} // it lives only in the history now
    virtual void OnUndoRedoApplied() {}
    virtual bool ShouldRecordUndo(int /*groupCount*/) { return true; }
    virtual IUndoable* GetUndoParent() { return nullptr; }
    virtual void RestoreUndoParent(IUndoable* /*parent*/) {}
    virtual int GetIndexInUndoParent() { return -1; }
    virtual void MarkModified(const CUndoRecord* /*record*/) {}
    virtual ~IUndoable() = default;

    // No two objects ever have the same, unlike their addresses.
    uint64_t GetUndoId() const { return m_UndoId.value; }

private:
    struct Id {
        inline static std::atomic<uint64_t> s_nLast = 0;
        uint64_t value = ++s_nLast;
        Id() = default;
        Id(const Id&) {} // a copy is another object
        Id& operator=(const Id&) { return *this; }
    };
    Id m_UndoId;
};

class IUndoListener {
public:
    static constexpr int GROUP_STARTED = 2;
    virtual void OnUndoHistoryChanged(int event) = 0;

protected:
    ~IUndoListener() = default;
};

class CUndoGroup {
public:
    explicit CUndoGroup(TextView name);
    ~CUndoGroup(); // lets go of the objects, unless m_bRelease is false
    CUndoGroup(const CUndoGroup&) = delete;
    CUndoGroup& operator=(const CUndoGroup&) = delete;

    const CUtlString& GetName() const { return m_Name; }
    // The group that brings back what its objects are like now. Those that it holds are then the caller's.
    std::unique_ptr<CUndoGroup> TakeOpposite();

    std::vector<CUndoRecord> m_Records;
    bool m_bRelease = true;

private:
    friend class CUndoHistory;
    bool MarkCaptured(const IUndoable& object, CUndoRecord::Kind kind);

    CUtlString m_Name;
    std::unordered_map<uint64_t, uint8_t> m_Captured; // by the objects' ids: a bit for each kind
};

class CUndoHistory {
public:
    static constexpr uint32_t IDLE = 0, ADDING = 1, APPLYING = 2;

    // In any state but IDLE nothing is recorded. Beyond `levelLimit` groups, from 1 to 10000, the oldest are dropped.
    CUndoHistory(uint32_t state, int levelLimit);
    virtual ~CUndoHistory() { // the objects that are let go may still ask for records
        m_bEnabled = false;
        m_Groups.clear();
    }
    CUndoHistory(const CUndoHistory&) = delete;
    CUndoHistory& operator=(const CUndoHistory&) = delete;

    // A group that starts on the undo side empties the redo side.
    void SetPartner(bool isUndoSide, CUndoHistory* partner);

    bool IsRecording() const { return m_nState == IDLE && m_bEnabled; }
    // Starts a group. False when none may start now. The first record starts one by itself if need be.
    bool MarkUndoPosition(TextView name);

    // Each object is recorded once in a group for each kind.
    void AddUndoElement(IUndoable* object) { Add(CUndoRecord::STATE, object); }
    void AddNewObjectElement(IUndoable* object) { Add(CUndoRecord::NEW_OBJECT, object); }
    // The history holds the object from now on.
    enum Result : int { NOT_RECORDED = 0, RECORDED = 1, ALREADY_RECORDED = 2 };
    virtual int AddUndoElementChecked(IUndoable* object) { return Add(CUndoRecord::HELD_OBJECT, object); }

    void AddListener(IUndoListener* listener) { m_Listeners.push_back(listener); }
    void RemoveListener(IUndoListener* listener);
    void NotifyListeners(int event); // the partner's too

    // For the document that undoes and redoes. The last group is the newest.
    std::vector<std::unique_ptr<CUndoGroup>> m_Groups;
    uint32_t m_nState;
    bool m_bEnabled = true;
    int m_nGroupSuspension = 0; // while it isn't 0, no group starts

private:
    Result Add(CUndoRecord::Kind kind, IUndoable* object);
    CUndoGroup* GetCurrentGroup();
    void BeginGroup(TextView name);

    const int m_nLevelLimit;
    bool m_bUndoSide = false;
    CUndoHistory* m_pPartner = nullptr;
    bool m_bOpeningGroup = false;
    std::vector<IUndoListener*> m_Listeners;
};
