#pragma once
// A compiled Pulse graph as the host and its tools see it. The data of a loaded "kpulse" resource is an IPulseGraphDef.

#include "pulse/symbols.h"
#include "pulse/valuetype.h"

#include <vector>

// One thing that a graph offers to the entities and tools around it.
struct PulseInterfacePart_t {
    enum Kind : int32_t { NONE = -1, METHOD, OUTPUT, VARIABLE, OUTPUT_CONNECTION, OUTPUT_HANDLER };
    struct Arg_t {
        CUtlString name, description;
        CPulseValueFullType type;
    };

    CUtlString name = {}, description = {};
    Kind kind = NONE;
    bool isPublic = false;
    CPulseValueFullType valueType = {}; // of a variable
    KeyValues3 defaultValue{KV3BasicType::Null};
    std::vector<Arg_t> arguments = {}; // of a method
    CPulseValueFullType returnType = {};
    CUtlString entity = {}, output = {};                            // what an output handler listens to
    CUtlString targetEntity = {}, targetInput = {}, parameter = {}; // what an output connection fires
};

class IPulseBreakpointInstance {
public:
    virtual uint64_t GetOwnerID() const = 0; // the graph's
    virtual uint32_t GetID() const = 0;      // of the editor node where cursors stop
    virtual bool IsEnabled() const = 0;
    virtual void SetEnabled(bool enabled) = 0;

protected:
    ~IPulseBreakpointInstance() = default;
};

class IPulseGraphDef {
public:
    virtual ~IPulseGraphDef() = default;

    // Reads a stored graph into a new definition. False, with a line for each error, when it is damaged.
    virtual bool Load(const KeyValues3& document, CUtlString* error) = 0;

    virtual uint64_t GetGraphID() const = 0; // differs for every definition of this process
    virtual PulseSymbol_t GetDomainIdentifier() const = 0;
    virtual PulseSymbol_t GetParentMapName() const = 0;
    virtual void CollectInterfaceElements(std::vector<PulseInterfacePart_t>& parts) const = 0;

    // "", -1 and the invalid type stand for what isn't there.
    virtual const char* GetPublicOutputName(int index) const = 0;
    virtual const char* GetVariableName(int index) const = 0;
    virtual int FindVariableByName(const char* name) const = 0;
    virtual const CPulseValueFullType& GetVariableType(int index) const = 0;

    virtual void Dump() const = 0; // to the log

    // The definition owns its breakpoints. Each change is told to the host's Pulse system.
    virtual IPulseBreakpointInstance* AddBreakpoint(uint32_t id, bool* created = nullptr) = 0; // or the one that exists
    virtual void RemoveBreakpoint(IPulseBreakpointInstance* breakpoint) = 0;
    virtual IPulseBreakpointInstance* FindBreakpoint(uint32_t id) const = 0;
    virtual void GetAllBreakpoints(std::vector<IPulseBreakpointInstance*>& breakpoints) const = 0;
};
