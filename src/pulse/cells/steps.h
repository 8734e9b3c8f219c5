#pragma once
// Cells that do one thing, after which the cursor goes on.

#include "pulse/cells/entrypoints.h"

// Calls a method of the graph that runs on another entity. The arguments go there by their names.
class CPulseCell_Step_CallExternalMethod : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Step_CallExternalMethod)
    FIELD(PulseSymbol_t, m_MethodName)
    FIELD(CUtlVector<CPulseRuntimeMethodArg>, m_ExpectedArgs)
    END_FIELDS

    CUtlString GetDescription() const override;
    void Run(PulseCall_t& call) const;
};

class CPulseCell_Step_DebugLog : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Step_DebugLog)
    END_FIELDS

    void Run(PulseCall_t& call, const char* message) const;
};

class CPulseCell_Step_PublicOutput : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Step_PublicOutput)
    FIELD(PulseRuntimeOutputIndex_t, m_OutputIndex)
    END_FIELDS

    void Run(PulseCall_t& call) const;
};
