#pragma once
// One running copy of a compiled Pulse graph: the values of its variables, and the cursors that wait in it.
//
// The host makes an instance of the class that serves the graph's domain, initialises it, and calls the graph's
// methods. One thread at a time uses an instance with its cursors.
//
//     CResourceHandle door = g_pResourceSystem->FindOrLoadResource("scripts/door.kpulse", "door");
//     if (instance.InitInstance(door)) instance.InvokeMethod(MakePulseSymbol("Open"), &arguments, &result);
//
// When the graph changes, StartGraphReload saves the instance, the host replaces the resource's data, and
// EndGraphReload goes on with the new graph.

#include "modeldata/resourcehandle.h"
#include "morv0/keyvalues3.h"
#include "pulse/symbols.h"
#include "schemalib/decl.h"

#include <functional>
#include <memory>
#include <vector>

class CPulseCell_Base;
class CPulseExecCursor;
class CPulseGraphDef;
class IPulseInstanceLoadAPI;
class IPulseInstanceObserver;
class IPulseReloadListener;

// What an instance keeps for its graph.
struct PulseInstanceState_t {
    std::vector<KeyValues3> variables;
    std::vector<std::shared_ptr<void>> cells; // of those cells that keep something for each instance
};

class CBasePulseGraphInstance {
public:
    CBasePulseGraphInstance();
    virtual ~CBasePulseGraphInstance();
    CBasePulseGraphInstance(const CBasePulseGraphInstance&) = delete;

    FIELDS(CBasePulseGraphInstance)
    END_ROOT

    // --- For the host -----------------------------------------------------------------------------------

    // False, with the reason in the log, when the graph is damaged or made for another domain. `state` may hold values
    // of variables by name; the others get their defaults.
    bool InitInstance(const CResourceHandle& definition, const KeyValues3* state = nullptr,
                      IPulseInstanceLoadAPI* api = nullptr, int instanceNumber = 0);
    void Shutdown() { Shutdown(false); } // ends all cursors

    // Runs a method until it ends or waits. False when the graph has none of that name.
    bool InvokeMethod(PulseSymbol_t name, const KeyValues3* arguments = nullptr, KeyValues3* result = nullptr);

    void StartGraphReload(KeyValues3& savedState, IPulseReloadListener* listener = nullptr);
    void EndGraphReload(const KeyValues3& savedState, IPulseReloadListener* listener = nullptr);

    // The whole instance, as members of the context's current table.
    virtual void SaveInstance(CKV3TransferSaveContext& context) const;
    virtual void LoadInstance(CKV3TransferLoadContext& context, bool reloading);

    void SetObserver(IPulseInstanceObserver* observer) { m_pObserver = observer; }
    IPulseInstanceObserver* GetObserver() const { return m_pObserver; }
    // Calls `tell` with the observer, if there is one. A running cursor may have ended afterwards.
    void TellObserver(const std::function<void(IPulseInstanceObserver&)>& tell) const;
    const CPulseGraphDef* GetDefinition() const; // null when there is none or it isn't loaded
    const char* GetDefinitionName() const { return m_hDefinition.GetName(); }
    virtual void GetDebugName(CBufferString& name) const;

    // --- The domain -------------------------------------------------------------------------------------

    // A class names its domain in its declaration (pulse/domain.h), and accepts the graphs of its bases' domains too.
    bool IsDomain(const char* domain) const;
    PulseSymbol_t GetDomainIdentifier() const;

    virtual std::unique_ptr<CPulseExecCursor> CreateCursor(const CPulseExecCursor* cause);
    virtual double GetCurrentTime(PulseSymbol_t* clock) const;
    // The graph that runs on an entity; null when there is none.
    virtual CBasePulseGraphInstance* GetEntityGraphInstance(const KeyValues3& /*entity*/) { return nullptr; }
    // A value that the domain offers under a name; false when it has none.
    virtual bool GetDomainValue(const char* /*name*/, KeyValues3& /*value*/) { return false; }
    virtual void OnPublicOutputFired(int /*output*/) {}

    // --- For cells and instructions ---------------------------------------------------------------------

    // Nothing happens for a variable that doesn't exist.
    void GetVariableValue(int index, KeyValues3& value) const;
    void SetVariableValue(int index, const KeyValues3& value);
    void* GetCellInstanceState(const CPulseCell_Base& cell); // null for cells that keep none

    // Those that wait at the cell now. One that waits there again is left alone.
    void ResumeCursorsWaitingAt(const CPulseCell_Base& cell, int chunk, int instruction, bool cancelWake);
    void KillCursorsWaitingAt(const CPulseCell_Base& cell);
    const std::vector<std::unique_ptr<CPulseExecCursor>>& GetYieldedCursors() const { return m_YieldedCursors; }

    void DebugLog(const char* text);

private:
    friend CPulseExecCursor;

    bool InitInstance_Internal(const KeyValues3& state, IPulseInstanceLoadAPI* api, bool reloading);
    void Shutdown(bool reloading);
    void Park(std::unique_ptr<CPulseExecCursor> cursor);
    std::unique_ptr<CPulseExecCursor> Unpark(const CPulseExecCursor& cursor); // null when it doesn't wait
    template <class Use> void ForCursorsWaitingAt(const CPulseCell_Base& cell, Use&& use);

    CResourceHandle m_hDefinition;
    std::vector<std::unique_ptr<CPulseExecCursor>> m_YieldedCursors;
    std::vector<CPulseExecCursor*> m_RunningCursors; // of whoever called them
    uint64_t m_nWaits = 0;
    bool m_bInitialised = false;
    bool m_bRegistered = false; // with the host's Pulse system
    int m_nInstanceNumber = 0;
    IPulseInstanceObserver* m_pObserver = nullptr;
    PulseInstanceState_t m_State;
};
