#pragma once
// Compiled and running Pulse graphs as the host and its tools see them, without linking anything of this module.
//
// The data of a loaded "kpulse" resource is an IPulseGraphDef. An instance runs a graph. It is made through the schema
// system, as an object of the class that serves the graph's domain:
//
//     CSchemaClassInfo* doors = scope->FindClass("CPulseGraphInstance_Doors");
//     std::unique_ptr<IPulseGraphInstance> instance(static_cast<IPulseGraphInstance*>(
//         doors->m_pOperate(*doors, SchemaClassOperation::Allocate, nullptr, nullptr)));
//     if (instance->InitInstance(g_pResourceSystem->FindOrLoadResource("scripts/door.kpulse", "door")))
//         instance->InvokeMethod("Open", &arguments, &result);

#include "pulse/symbols.h"
#include "pulse/valuetype.h"

#include <vector>

class CPulseCell_Base;
class CSchemaClassInfo;
class IPulseInstanceLoadAPI;
class IPulseInstanceObserver;
class IPulseInstanceSaveAPI;
class IPulseReloadListener;
struct ResourceBinding_t;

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

    // All cells of the class and of those that derive from it, for example "CPulseCell_Inflow_GraphHook". The schema
    // tells their members. They live as long as the definition.
    virtual void FindCellsOfClass(const CSchemaClassInfo& cellClass,
                                  std::vector<const CPulseCell_Base*>& cells) const = 0;
};

// One thread at a time uses an instance.
class IPulseGraphInstance {
public:
    virtual ~IPulseGraphInstance() = default;

    // False, with the reason in the log, when the graph is damaged or made for another domain. `state` may hold values
    // of variables by name; the others get their defaults.
    virtual bool InitInstance(ResourceBinding_t* graph, const KeyValues3* state = nullptr,
                              IPulseInstanceLoadAPI* api = nullptr, int instanceNumber = 0) = 0;
    virtual void Shutdown() = 0; // ends all cursors

    // When the graph changes: the first saves the instance, the host replaces the resource's data, and the second goes
    // on with the new graph.
    virtual void StartGraphReload(KeyValues3& savedState, IPulseReloadListener* listener = nullptr) = 0;
    virtual void EndGraphReload(const KeyValues3& savedState, IPulseReloadListener* listener = nullptr) = 0;

    // Each runs the graph until it ends or waits. Arguments are a table by name. False when the graph has no such
    // entry. A hook has the whole name of its record ("CPulseGraphInstance_TestDomain!Graph_GenerateInt"). Whatever
    // handles an event or an output runs, in the order of the graph.
    virtual bool InvokeMethod(const char* name, const KeyValues3* arguments = nullptr,
                              KeyValues3* result = nullptr) = 0;
    virtual bool CallGraphHook(const char* name, const KeyValues3* arguments = nullptr,
                               KeyValues3* result = nullptr) = 0;
    virtual bool FireEvent(const char* name, const KeyValues3* arguments = nullptr) = 0;
    virtual bool FireEntityOutput(const char* entity, const char* output, const KeyValues3* arguments = nullptr) = 0;

    // By IPulseGraphDef::FindVariableByName. Nothing happens for a variable that doesn't exist.
    virtual void GetVariableValue(int index, KeyValues3& value) const = 0;
    virtual void SetVariableValue(int index, const KeyValues3& value) = 0;

    virtual void SetObserver(IPulseInstanceObserver* observer) = 0; // null for none

    // With a saved game: the first leaves the graph running, and the second goes on from there, with the graph that the
    // state names. It answers whether that runs; one that had ended stays so. Hosts save between calls of the graph: of
    // a script that runs just then, the rest is lost. The services (pulse/savedstate.h) translate times and entity
    // handles, which stay as they are without them.
    virtual void SaveState(KeyValues3& savedState, IPulseInstanceSaveAPI* api = nullptr) const = 0;
    virtual bool LoadState(const KeyValues3& savedState, IPulseInstanceLoadAPI* api = nullptr) = 0;
};
