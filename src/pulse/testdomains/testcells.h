/*
 * Declares cells that carry almost no data or code of their own. The base class sets apart those
 * that take part in the flow from those that yield a value, and testcells.cpp binds the functions
 * that they run.
 */
#pragma once
// The cells of the test domain.

#include "pulse/testdomains/testdomain.h"

class CPulseCell_Step_TestDomainTracepoint : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Step_TestDomainTracepoint)
    END_FIELDS
};

class CPulseCell_Step_TestDomainCreateFakeEntity : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Step_TestDomainCreateFakeEntity)
    END_FIELDS
};

class CPulseCell_Step_TestDomainDestroyFakeEntity : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Step_TestDomainDestroyFakeEntity)
    END_FIELDS
};

// The input is a field, so it belongs to the node, while target and parameter arrive with each
// call.
class CPulseCell_Step_TestDomainEntFire : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Step_TestDomainEntFire)
    FIELD(CUtlString, m_Input)
    END_FIELDS

    void Run(PulseCall_t& call, PulseEntityHandle_t target, const char* parameter) const;
};

class CPulseCell_Val_TestDomainGetEntityName : public CPulseCell_BaseValue {
    FIELDS(CPulseCell_Val_TestDomainGetEntityName)
    END_FIELDS
};

class CPulseCell_Val_TestDomainFindEntityByName : public CPulseCell_BaseValue {
    FIELDS(CPulseCell_Val_TestDomainFindEntityByName)
    END_FIELDS
};

// These differ in the ways that the editor has to lead into them.
class CPulseCell_Test_NoInflow : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Test_NoInflow)
    END_FIELDS
};
// Has the same two inflows as the next class; only the extra arguments with which InflowA is bound
// differ.
class CPulseCell_Test_MultiInflow_WithDefault : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Test_MultiInflow_WithDefault)
    END_FIELDS
};
class CPulseCell_Test_MultiInflow_NoDefault : public CPulseCell_BaseFlow {
    FIELDS(CPulseCell_Test_MultiInflow_NoDefault)
    END_FIELDS
};
