#pragma once
// A compiled Pulse graph, as documents hold it.
//
// Prepare checks it and connects its parts; loading does so by itself. Afterwards any number of instances share the
// graph, on any threads, and nobody changes it.

#include "pulse/cells/entrypoints.h"
#include "pulse/cells/waits.h"
#include "pulse/chunk.h"
#include "pulse/graphinterface.h"
#include "pulse/instance.h"

#include <map>

#define PULSE_CALL_MODES(ROW)                                                                                          \
    ROW(SYNC_WAIT_FOR_COMPLETION,                                                                                      \
        0,                                                                                                             \
        "Wait For Completion",                                                                                         \
        "Synchronous - wait for the method to fully complete before returning")                                        \
    ROW(ASYNC_FIRE_AND_FORGET,                                                                                         \
        1,                                                                                                             \
        "Fire And Forget",                                                                                             \
        "Asynchronous - returns and continues despite the called method yielding")
ENUM(PulseMethodCallMode_t, int32_t, PULSE_CALL_MODES)

struct CPulse_Variable {
    FIELDS(CPulse_Variable)
    FIELD(PulseSymbol_t, m_Name)
    FIELD(CUtlString, m_Description)
    FIELD(CPulseValueFullType, m_Type)
    FIELD(KeyValues3, m_DefaultValue)
    FIELD(bool, m_bIsPublic)
    END_FIELDS
};

struct CPulse_PublicOutput {
    FIELDS(CPulse_PublicOutput)
    FIELD(PulseSymbol_t, m_Name)
    FIELD(CUtlString, m_Description)
    END_FIELDS
};

struct CPulse_OutputConnection {
    FIELDS(CPulse_OutputConnection)
    FIELD(PulseSymbol_t, m_SourceOutput)
    FIELD(PulseSymbol_t, m_TargetEntity)
    FIELD(PulseSymbol_t, m_TargetInput)
    FIELD(PulseSymbol_t, m_Param)
    END_FIELDS
};

// What an instruction calls: the method of a cell, or a library's function.
struct CPulse_InvokeBinding {
    FIELDS(CPulse_InvokeBinding)
    FIELD(PulseRegisterMap_t, m_RegisterMap)
    FIELD(PulseSymbol_t, m_FuncName)
    FIELD(PulseRuntimeCellIndex_t, m_nCellIndex)
    FIELD(PulseRuntimeChunkIndex_t, m_nSrcChunk) // where it is called
    FIELD(int32_t, m_nSrcInstruction, -1)
    END_FIELDS
};

// A call of one of the graph's own methods.
struct CPulse_CallInfo {
    FIELDS(CPulse_CallInfo)
    FIELD(PulseSymbol_t, m_PortName)
    FIELD(PulseDocNodeID_t, m_nEditorNodeID)
    FIELD(PulseRegisterMap_t, m_RegisterMap)
    FIELD(PulseDocNodeID_t, m_CallMethodID) // the editor node of the method
    FIELD(PulseRuntimeChunkIndex_t, m_nSrcChunk)
    FIELD(int32_t, m_nSrcInstruction, -1)
    END_FIELDS
};

// An instruction at which cursors wait: at a cell, or until a method that they call returns.
struct PulseWaitingPlace_t {
    int chunk, instruction;
    const CPulseCell_BaseYieldingInflow* cell; // null at calls
};

class CPulseGraphDef final : public IPulseGraphDef {
public:
    CPulseGraphDef();

    FIELDS(CPulseGraphDef)
    FIELD(PulseSymbol_t, m_DomainIdentifier)
    FIELD(PulseSymbol_t, m_ParentMapName)
    FIELD(CUtlVector<std::unique_ptr<CPulse_Chunk>>, m_Chunks)
    FIELD(CUtlVector<std::unique_ptr<CPulseCell_Base>>, m_Cells)
    FIELD(CUtlVector<CPulse_Variable>, m_Vars)
    FIELD(CUtlVector<CPulse_PublicOutput>, m_PublicOutputs)
    FIELD(CUtlVector<std::unique_ptr<CPulse_InvokeBinding>>, m_InvokeBindings)
    FIELD(CUtlVector<std::unique_ptr<CPulse_CallInfo>>, m_CallInfos)
    FIELD(CUtlVector<std::unique_ptr<CPulse_OutputConnection>>, m_OutputConnections)
    END_ROOT

    // After loading, or when the members were filled by hand. What is wrong with the graph then stands in
    // GetPrepareError; such a graph can't run.
    void Prepare();
    const char* GetPrepareError() const { return m_PrepareError.c_str(); } // "" when the graph can run
    // The domains whose cells and functions the graph uses.
    const std::vector<const char*>& GetUsedDomains() const { return m_UsedDomains; }

    // --- Parts by number; null when there is none -------------------------------------------------------

    const CPulse_Chunk* GetChunk(int index) const { return Get(m_Chunks, index); }
    const CPulseCell_Base* GetCell(int index) const { return Get(m_Cells, index); }
    const CPulse_CallInfo* GetCallInfo(int index) const { return Get(m_CallInfos, index); }
    const CPulse_InvokeBinding* GetInvokeBinding(int index) const { return Get(m_InvokeBindings, index); }
    const CPulse_Variable* GetVariable(int index) const {
        return m_Vars.IsValidIndex(index) ? &m_Vars[index] : nullptr;
    }
    const PGDInstruction_t* GetInstruction(int chunk, int instruction) const;

    // --- Searches: the first that fits, or null ---------------------------------------------------------

    const CPulse_CallInfo* GetCallInfoForInstruction(int chunk, int instruction) const; // of a call that waits
    const CPulseCell_Base* FindCellByEditorNodeID(int editorNode) const;
    const CPulseCell_Inflow_Method* FindMethodCell(PulseSymbol_t name) const;
    const CPulseCell_Inflow_GraphHook* FindGraphHookCell(PulseSymbol_t name) const;
    // The method that a call info calls.
    const CPulseCell_Inflow_Method* FindCalledMethod(const CPulse_CallInfo& callInfo) const;
    // The binding through which a method of a cell is called, when cursors can wait at that cell.
    const CPulse_InvokeBinding* GetYieldingInvokeForInstruction(int chunk, int instruction,
                                                                const CPulseCell_BaseYieldingInflow** cell) const;
    // Where cursors wait at a node of the editor, for each wire that leads to it. The port is that of a call, or the
    // function of a cell.
    std::vector<PulseWaitingPlace_t> FindWaitingPlaces(int editorNode, PulseSymbol_t port) const;

    // --- What instances keep ----------------------------------------------------------------------------

    PulseInstanceState_t MakeInstanceState() const;
    // A table with the variables by name, and the cells' states in "_cells".
    void SaveInstanceStateToKV3(const PulseInstanceState_t& state, KeyValues3& stored,
                                IPulseInstanceSaveAPI* api) const;
    // Variables that are missing get their defaults.
    void LoadInstanceStateFromKV3(PulseInstanceState_t& state, const KeyValues3& stored,
                                  IPulseInstanceLoadAPI* api) const;

    // --- IPulseGraphDef ---------------------------------------------------------------------------------

    bool Load(const KeyValues3& document, CUtlString* error) override;
    uint64_t GetGraphID() const override { return m_nGraphID; }
    PulseSymbol_t GetDomainIdentifier() const override { return m_DomainIdentifier; }
    PulseSymbol_t GetParentMapName() const override { return m_ParentMapName; }
    void CollectInterfaceElements(std::vector<PulseInterfacePart_t>& parts) const override;
    const char* GetPublicOutputName(int index) const override;
    const char* GetVariableName(int index) const override;
    int FindVariableByName(const char* name) const override;
    const CPulseValueFullType& GetVariableType(int index) const override;
    void Dump() const override;
    IPulseBreakpointInstance* AddBreakpoint(uint32_t id, bool* created = nullptr) override;
    void RemoveBreakpoint(IPulseBreakpointInstance* breakpoint) override;
    IPulseBreakpointInstance* FindBreakpoint(uint32_t id) const override;
    void GetAllBreakpoints(std::vector<IPulseBreakpointInstance*>& breakpoints) const override;
    void FindCellsOfClass(const CSchemaClassInfo& cellClass, std::vector<const CPulseCell_Base*>& cells) const override;

    void OnLoaded(CKV3TransferLoadContext&) { Prepare(); }

private:
    template <class T> static const T* Get(const CUtlVector<std::unique_ptr<T>>& list, int index) {
        return list.IsValidIndex(index) ? list[index].get() : nullptr;
    }
    void PrepareCells();

    struct Breakpoint;
    std::map<uint32_t, std::shared_ptr<IPulseBreakpointInstance>> m_Breakpoints;
    std::vector<const CPulseCell_Base*> m_StatefulCells;
    std::vector<const char*> m_UsedDomains;
    CUtlString m_PrepareError = "it was not prepared";
    const uint64_t m_nGraphID;
};
