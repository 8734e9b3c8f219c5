/*
 * Declares the cells at which cursors enter a graph. The base holds what they share, the chunk to
 * start in and the registers for the arguments, and each derived cell adds the names that identify
 * its entry. Output handlers and methods also add themselves to the graph's interface, while event
 * handlers and hooks keep the empty default.
 */
#pragma once
// Where cursors enter a graph.

#include "pulse/cells/cell.h"

// One declared parameter. Calls to methods of other graphs use the same type for the arguments
// that they expect.
struct CPulseRuntimeMethodArg {
    FIELDS(CPulseRuntimeMethodArg)
    FIELD(CKV3MemberNameWithStorage, m_Name)
    FIELD(CUtlString, m_Description)
    FIELD(CPulseValueFullType, m_Type)
    END_FIELDS
};

class CPulseCell_Inflow_BaseEntrypoint : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Inflow_BaseEntrypoint)
    FIELD(PulseRuntimeChunkIndex_t, m_EntryChunk)
    FIELD(PulseRegisterMap_t, m_RegisterMap) // m_Outparams: the registers that the arguments go to
    END_FIELDS

protected:
    CPulseCell_Inflow_BaseEntrypoint() = default;
    // Gives the inline descriptions below access to a helper that is local to the source file.
    CUtlString DescribeEntry(const char* name) const;
};

// The source names say which output of which entity is handled; m_TargetInput is the name that the
// interface shows.
class CPulseCell_Inflow_EntOutputHandler : public CPulseCell_Inflow_BaseEntrypoint {
    FIELDS(CPulseCell_Inflow_EntOutputHandler)
    FIELD(PulseSymbol_t, m_SourceEntity)
    FIELD(PulseSymbol_t, m_SourceOutput)
    FIELD(PulseSymbol_t, m_TargetInput)
    FIELD(CPulseValueFullType, m_ExpectedParamType)
    END_FIELDS

    CUtlString GetDescription() const override;
    void AddInterfaceElement(std::vector<PulseInterfacePart_t>& parts) const override;
};

class CPulseCell_Inflow_EventHandler : public CPulseCell_Inflow_BaseEntrypoint {
    FIELDS(CPulseCell_Inflow_EventHandler)
    FIELD(PulseSymbol_t, m_EventName)
    END_FIELDS

    CUtlString GetDescription() const override { return DescribeEntry(m_EventName.String()); }
};

class CPulseCell_Inflow_GraphHook : public CPulseCell_Inflow_BaseEntrypoint {
    FIELDS(CPulseCell_Inflow_GraphHook)
    FIELD(PulseSymbol_t, m_HookName)
    END_FIELDS

    CUtlString GetDescription() const override { return DescribeEntry(m_HookName.String()); }
};

class CPulseCell_Inflow_Method : public CPulseCell_Inflow_BaseEntrypoint {
    FIELDS(CPulseCell_Inflow_Method)
    FIELD(PulseSymbol_t, m_MethodName)
    FIELD(CUtlString, m_Description)
    FIELD(bool, m_bIsPublic)
    FIELD(CPulseValueFullType, m_ReturnType)
    FIELD(CUtlVector<CPulseRuntimeMethodArg>, m_Args)
    END_FIELDS

    CUtlString GetDescription() const override { return DescribeEntry(m_MethodName.String()); }
    void AddInterfaceElement(std::vector<PulseInterfacePart_t>& parts) const override;
};
