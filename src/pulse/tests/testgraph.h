/*
 * Wraps short KV3 snippets into a complete graph, loads it and starts an instance on it, so that a
 * test can call methods and compare results as text. GraphText builds the text, FromText parses
 * it, and TestGraph hands the result to its definition, which the instance reaches through a
 * resource binding. Failures on the way are reported as gtest expectations and don't stop the
 * test, so `runs` tells whether the instance started.
 */
#pragma once
// Graphs from their text, and instances that run them.
//
//     TestGraph graph("m_Chunks = [ … ]");
//     EXPECT_EQ(graph.Call("Go").GetInt(), 5);
//
// Cell 0 is always the method "Go", which begins at chunk 0; `cells` come after it.

#include "iface/globals.h"
#include "morv0/kv3text.h"
#include "morv0/logging.h"
#include "pulse/graphdef.h"
#include "pulse/testdomains/testdomain.h"
#include "schemalib/class_list.h"
#include "schemalib/serialize.h"
#include "standin/pulsesystem.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

extern const ClassList g_PulseClasses;

// What is logged while it exists.
struct CaughtLog final : ILoggingListener {
    // The listener belongs to the pushed state, so popping that state in the destructor ends its
    // use; objects of this type must therefore be nested like scopes.
    CaughtLog() {
        LoggingSystem_PushLoggingState(true);
        LoggingSystem_RegisterLoggingListener(this);
    }
    ~CaughtLog() { LoggingSystem_PopLoggingState(); }
    void Log(const LoggingContext_t&, const char* message) override { text += message; }
    std::string text;
};

inline KeyValues3 FromText(const std::string& text) {
    KeyValues3 value;
    CUtlString error;
    EXPECT_TRUE(LoadKV3Text_NoHeader(&value, &error, text)) << error << text;
    return value;
}

// Tabs vanish and newlines become spaces, so an expected value can be written on one line,
// whatever the nesting depth.
inline std::string ToText(const KeyValues3& value) {
    std::string text;
    CUtlString error;
    EXPECT_TRUE(SaveKV3Text_NoHeader(value, &error, &text)) << error;
    std::erase_if(text, [](char c) { return c == '\t'; });
    std::ranges::replace(text, '\n', ' ');
    while (!text.empty() && text.back() == ' ') text.pop_back();
    return text;
}

inline std::string GraphText(const std::string& members, const std::string& cells = "",
                             const char* domain = "TestDomain") {
    return "{ m_DomainIdentifier = \"" + std::string(domain) +
           "\" m_Cells = [ { _class = \"CPulseCell_Inflow_Method\" m_MethodName = \"Go\" m_EntryChunk = 0 "
           "m_nEditorNodeID = 1 m_RegisterMap = { m_Outparams = { x = 0 } } } " +
           cells + " ] " + members + " }";
}

template <class Instance = CPulseGraphInstance_TestDomain> struct TestGraph {
    explicit TestGraph(const std::string& members, const std::string& cells = "", const char* domain = "TestDomain") {
        // The classes must be known before Load, which meets their names in `_class`.
        RegisterClasses(g_PulseClasses);
        CUtlString error;
        EXPECT_TRUE(definition.Load(FromText(GraphText(members, cells, domain)), &error)) << error;
        runs = instance.InitInstance(&resource);
    }
    KeyValues3 Call(const char* method, const char* arguments = "null") {
        KeyValues3 result;
        const KeyValues3 table = FromText(arguments);
        EXPECT_TRUE(instance.InvokeMethod(method, &table, &result));
        return result;
    }
    StandInPulseSystem& System() { return static_cast<StandInPulseSystem&>(*g_pPulseSystem); }

    // Members are destroyed in reverse order: the instance goes first, then the binding and the
    // definition it points to, and the workspace last. Keep this order.
    TestWorkspace workspace{};
    CPulseGraphDef definition;
    ResourceBinding_t resource{.data = static_cast<IPulseGraphDef*>(&definition), .name = "scripts/test.kpulse"};
    Instance instance;
    bool runs = false;
};
