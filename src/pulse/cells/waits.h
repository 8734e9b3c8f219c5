#pragma once
// Cells at which cursors wait.

#include "pulse/cells/cell.h"

class CPulseCell_BaseYieldingInflow : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_BaseYieldingInflow)
    END_FIELDS

    // What the cell has to know of a waiting cursor, in the context's current table. False when the cursor can't be
    // kept.
    virtual bool SaveCursorState(const CPulseExecCursor&, CKV3TransferSaveContext&) const { return true; }
    virtual bool RestoreCursorState(CPulseExecCursor&, CKV3TransferLoadContext&) const { return true; }

    void Abort(PulseCall_t& call) const; // ends the cursors that wait here

protected:
    CPulseCell_BaseYieldingInflow() = default;
};

class CPulseCell_Inflow_Wait : public CPulseCell_BaseYieldingInflow {
    FIELDS(CPulseCell_Inflow_Wait)
    FIELD(CPulse_ResumePoint, m_WakeResume)
    END_FIELDS

    void Wait(PulseCall_t& call, float seconds) const;
    void ImmediateWake(PulseCall_t& call) const;

    CUtlString GetDescription() const override { return "Wait, Resume=" + DescribeResumeTarget(m_WakeResume); }
    bool SaveCursorState(const CPulseExecCursor& cursor, CKV3TransferSaveContext& context) const override;
    bool RestoreCursorState(CPulseExecCursor& cursor, CKV3TransferLoadContext& context) const override;
};

class CPulseCell_Inflow_Yield : public CPulseCell_BaseYieldingInflow {
    FIELDS(CPulseCell_Inflow_Yield)
    FIELD(CPulse_ResumePoint, m_UnyieldResume)
    END_FIELDS

    void Pause(PulseCall_t& call) const;
    void Resume(PulseCall_t& call) const;

    CUtlString GetDescription() const override { return "Yield, Resume=" + DescribeResumeTarget(m_UnyieldResume); }
};
