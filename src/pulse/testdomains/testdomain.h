#pragma once
// The domain in which tests run graphs without a game. Graphs make entities that exist only here, and record what
// happens as lines of text, which a test compares with what it expects.

#include "pulse/cells/cell.h"
#include "pulse/cursor.h"
#include "pulse/indices.h"
#include "pulse/instance.h"

DECLARE_PULSE_INDEX(PulseTestEHandle_t, int32_t, -1)

struct PulseTestFakeEntity_t {
    int handle; // its place in the list plus 10000
    CUtlString name, className;
    bool isDestroyed = false;
    CBasePulseGraphInstance* graph = nullptr; // that runs on it
};

class CPulseGraphInstance_TestDomain : public CBasePulseGraphInstance {
public:
    explicit CPulseGraphInstance_TestDomain(bool isRunningUnitTests = true)
        : m_bIsRunningUnitTests(isRunningUnitTests) {}

    FIELDS(CPulseGraphInstance_TestDomain)
    FIELD(bool, m_bIsRunningUnitTests, true)
    FIELD(bool, m_bExplicitTimeStepping) // time is s_flExplicitCurTime
    FIELD(bool, m_bExpectingToDestroyWithYieldedCursors)
    FIELD(int32_t, m_nNextValidateIndex)
    FIELD(CUtlVector<CUtlString>, m_Tracepoints)
    END_FIELDS
    static inline double s_flExplicitCurTime = 0;

    void CopyFrom(const CPulseGraphInstance_TestDomain& other);

    int CreateFakeEntity(const char* className, const char* name, CBasePulseGraphInstance* graph = nullptr);
    void DestroyFakeEntity(int handle);                           // which is never used again
    const PulseTestFakeEntity_t* GetFakeEntity(int handle) const; // null for a destroyed one
    int FindFakeEntityByName(const char* name) const;             // the oldest, destroyed or not; -1 when there is none
    void AddTracepoint(const char* text) { m_Tracepoints.push_back(text); }

    double GetCurrentTime(PulseSymbol_t* clock) const override;
    CBasePulseGraphInstance* GetEntityGraphInstance(const KeyValues3& entity) override;
    void OnPublicOutputFired(int output) override;

private:
    std::vector<PulseTestFakeEntity_t> m_FakeEntities;
};

// A domain whose cursors carry a number of their own.
class CPulseGraphInstance_TestDomain_Derived : public CPulseGraphInstance_TestDomain {
public:
    FIELDS(CPulseGraphInstance_TestDomain_Derived)
    END_FIELDS

    std::unique_ptr<CPulseExecCursor> CreateCursor(const CPulseExecCursor* cause) override;
};

class CTestDomainDerived_Cursor final : public CPulseExecCursor {
public:
    using CPulseExecCursor::CPulseExecCursor;
    bool SaveYieldedCursor(CKV3TransferSaveContext& context) const override;
    bool RestoreYieldedCursor(CKV3TransferLoadContext& context) override;

    int32_t m_nCursorValueA = 0;
};

struct CPulseTestFuncs_DerivedDomain {
    FIELDS(CPulseTestFuncs_DerivedDomain)
    END_FIELDS

    static void SetCursorValueA(PulseCall_t& call, int32_t value);
    static int32_t GetCursorValueA(PulseCall_t& call);
};
