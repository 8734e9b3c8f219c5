#pragma once
// One running copy of a compiled Pulse graph: the values of its variables, and the cursors that wait in it.
//
// The host makes an instance of the class that serves the graph's domain, initialises it, and calls the graph's
// methods. One thread at a time uses an instance with its cursors.
//
// Hosts that link nothing of this module use it as the IPulseGraphInstance that it is (pulse/graphinterface.h).

#include "common/resourcehandle.h"
#include "morv0/keyvalues3.h"
#include "pulse/graphinterface.h"
#include "schemalib/decl.h"

#include <functional>
#include <memory>
#include <vector>

class CPulseCell_Inflow_BaseEntrypoint;
class CPulseExecCursor;
class CPulseGraphDef;

// What an instance keeps for its graph.
struct PulseInstanceState_t {
    std::vector<KeyValues3> variables;
    std::vector<std::shared_ptr<void>> cells; // of those cells that keep something for each instance
};

class CBasePulseGraphInstance : public IPulseGraphInstance {
public:
    CBasePulseGraphInstance();
    ~CBasePulseGraphInstance() override;
    CBasePulseGraphInstance(const CBasePulseGraphInstance&) = delete;

    FIELDS(CBasePulseGraphInstance)
    END_ROOT

    // --- For the host -----------------------------------------------------------------------------------

    bool InitInstance(ResourceBinding_t* graph, const KeyValues3* state = nullptr, IPulseInstanceLoadAPI* api = nullptr,
                      int instanceNumber = 0) override;
    void Shutdown() override { Shutdown(false); }
    void StartGraphReload(KeyValues3& savedState, IPulseReloadListener* listener = nullptr) override;
    void EndGraphReload(const KeyValues3& savedState, IPulseReloadListener* listener = nullptr) override;

    bool InvokeMethod(const char* name, const KeyValues3* arguments = nullptr, KeyValues3* result = nullptr) override;
    bool CallGraphHook(const char* name, const KeyValues3* arguments = nullptr, KeyValues3* result = nullptr) override;
    bool FireEvent(const char* name, const KeyValues3* arguments = nullptr) override;
    bool FireEntityOutput(const char* entity, const char* output, const KeyValues3* arguments = nullptr) override;

    void GetVariableValue(int index, KeyValues3& value) const override;
    void SetVariableValue(int index, const KeyValues3& value) override;
    void SetObserver(IPulseInstanceObserver* observer) override { m_pObserver = observer; }
    void SaveState(KeyValues3& savedState, IPulseInstanceSaveAPI* api = nullptr) const override;
    bool LoadState(const KeyValues3& savedState, IPulseInstanceLoadAPI* api = nullptr) override;

    // The whole instance, as members of the context's current table.
    virtual void SaveInstance(CKV3TransferSaveContext& context) const;
    virtual void LoadInstance(CKV3TransferLoadContext& context, bool reloading);

    // Runs the same graph with the same variables from now on, but without the other's cursors and observer. Classes
    // that have more to copy have a CopyFrom of their own, which calls this one.
    void CopyFrom(const CBasePulseGraphInstance& other);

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
    void RunEntryPoint(const CPulseCell_Inflow_BaseEntrypoint& cell, const KeyValues3* arguments, KeyValues3* result);
    template <class Cell, class Fits> bool RunAllEntryPoints(const KeyValues3* arguments, Fits&& fits);
    void Park(std::unique_ptr<CPulseExecCursor> cursor);
    std::unique_ptr<CPulseExecCursor> Unpark(const CPulseExecCursor& cursor); // null when it doesn't wait
    template <class Use> void ForCursorsWaitingAt(const CPulseCell_Base& cell, Use&& use);

    CResourceHandle m_hDefinition;
    std::vector<std::unique_ptr<CPulseExecCursor>> m_YieldedCursors;
    std::vector<CPulseExecCursor*> m_RunningCursors; // of whoever called them
    uint64_t m_nWaits = 0;
    uint64_t m_nStarts = 0; // how often it was initialised
    bool m_bInitialised = false;
    bool m_bRegistered = false; // with the host's Pulse system
    int m_nInstanceNumber = 0;
    IPulseInstanceObserver* m_pObserver = nullptr;
    PulseInstanceState_t m_State;
};

// For .copy in the declarations of instances, which can't be copied member by member.
template <class Instance> void* CopyPulseInstance(const void* from, void* to) {
    auto* copy = to ? static_cast<Instance*>(to) : new Instance;
    copy->CopyFrom(*static_cast<const Instance*>(from));
    return copy;
}
