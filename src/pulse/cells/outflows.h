#pragma once
// Cells that choose where a cursor goes on.

#include "pulse/cells/cell.h"

// What an ordered cycle keeps for each instance.
struct CPulseCell_Outflow_CycleOrdered_InstanceState_t {
    FIELDS(CPulseCell_Outflow_CycleOrdered_InstanceState_t)
    FIELD(int32_t, m_nNextIndex)
    END_FIELDS
};

class CPulseCell_Outflow_CycleOrdered : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Outflow_CycleOrdered)
    FIELD(CUtlVector<CPulse_OutflowConnection>, m_Outputs)
    END_FIELDS

    using InstanceState_t = CPulseCell_Outflow_CycleOrdered_InstanceState_t;
    const ClassInfo* GetInstanceStateBinding() const override { return &InstanceState_t::s_classInfo; }
    void Run(PulseCall_t& call) const;
};

class CPulseCell_Outflow_CycleRandom : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Outflow_CycleRandom)
    FIELD(CUtlVector<CPulse_OutflowConnection>, m_Outputs)
    END_FIELDS

    void Run(PulseCall_t& call) const;
};

struct CPulseCell_Outflow_CycleShuffled_InstanceState_t {
    FIELDS(CPulseCell_Outflow_CycleShuffled_InstanceState_t)
    FIELD(CUtlVector<uint8_t>, m_Shuffle) // the outputs in the order of this pass
    FIELD(int32_t, m_nNextShuffle)
    END_FIELDS
};

// Takes every output once in a pass, and none twice in a row between two passes.
class CPulseCell_Outflow_CycleShuffled : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Outflow_CycleShuffled)
    FIELD(CUtlVector<CPulse_OutflowConnection>, m_Outputs) // those beyond 256 are never taken
    END_FIELDS

    using InstanceState_t = CPulseCell_Outflow_CycleShuffled_InstanceState_t;
    const ClassInfo* GetInstanceStateBinding() const override { return &InstanceState_t::s_classInfo; }
    void Run(PulseCall_t& call) const;
};

// The name of a case's outflow is the value that it stands for.
class CPulseCell_Outflow_IntSwitch : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Outflow_IntSwitch)
    FIELD(CPulse_OutflowConnection, m_DefaultCaseOutflow)
    FIELD(CUtlVector<CPulse_OutflowConnection>, m_CaseOutflows)
    END_FIELDS

    void Run(PulseCall_t& call, int32_t value) const;
};

class CPulseCell_Outflow_StringSwitch : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Outflow_StringSwitch)
    FIELD(CPulse_OutflowConnection, m_DefaultCaseOutflow)
    FIELD(CUtlVector<CPulse_OutflowConnection>, m_CaseOutflows)
    END_FIELDS

    void Run(PulseCall_t& call, const char* value) const;
};

class CPulseCell_Outflow_SimultaneousParallel : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Outflow_SimultaneousParallel)
    FIELD(CUtlVector<CPulse_OutflowConnection>, m_Outputs)
    END_FIELDS

    CUtlString GetDescription() const override;
    void Run(PulseCall_t& call) const;
};

class CPulseCell_Outflow_TestRandomYesNo : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Outflow_TestRandomYesNo)
    FIELD(CPulse_OutflowConnection, m_Yes, {}, .label = "Yes", .help = "Randomly taken half of the time")
    FIELD(CPulse_OutflowConnection, m_No, {}, .label = "No", .help = "Randomly taken half of the time")
    END_FIELDS

    void Run(PulseCall_t& call) const;
};
