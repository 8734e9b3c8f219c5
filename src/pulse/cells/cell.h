#pragma once
// Cells are the nodes of a Pulse graph that do more than plain instructions can: cursors enter the graph at them, wait,
// branch, or get values.
//
// An instruction calls a cell's methods, which its class lists in its declaration (pulse/domain.h). All instances of a
// graph share its cells; what differs between them is an object of the class that GetInstanceStateBinding names.

#include "pulse/chunk.h"
#include "pulse/domain.h"
#include "pulse/graphinterface.h"

class CPulseCell_Base {
public:
    virtual ~CPulseCell_Base() = default;

    FIELDS(CPulseCell_Base)
    FIELD(PulseDocNodeID_t, m_nEditorNodeID, {}, .metadata = {{"MFgdFromSchemaCompletelySkipField"}})
    END_ROOT

    // For people who read the dump of a graph.
    virtual CUtlString GetDescription() const { return GetClassInfo().Name(); }
    // What the cell adds to what the graph offers.
    virtual void AddInterfaceElement(std::vector<PulseInterfacePart_t>&) const {}
    virtual const ClassInfo* GetInstanceStateBinding() const { return nullptr; }
    // A table whose values are registers that the cell reads besides its arguments.
    virtual const KeyValues3& GetReadRegisters() const {
        static const KeyValues3 none;
        return none;
    }
    // Called once the graph is loaded.
    virtual void Prepare() {}

    // Where an instance keeps the cell's state, and the name under which it is saved. Preparing the graph sets them.
    PulseRuntimeStateOffset_t m_nInstanceStateOffset;
    CKV3MemberNameWithStorage m_InstanceStateName;

protected:
    CPulseCell_Base() = default;
};

class CPulseCell_BaseFlow : public CPulseCell_Base {
    FIELDS(CPulseCell_BaseFlow)
    END_FIELDS

protected:
    CPulseCell_BaseFlow() = default;
};

class CPulseCell_BaseValue : public CPulseCell_Base {
    FIELDS(CPulseCell_BaseValue)
    END_FIELDS

protected:
    CPulseCell_BaseValue() = default;
};

// The metadata that every cell has, from the list of its methods.
#define PULSE_CELL(bindings)                                                                                           \
    {"MCellForDomain", (bindings).domain}, { "MPulseCellMethodBindings", (bindings).domain }
