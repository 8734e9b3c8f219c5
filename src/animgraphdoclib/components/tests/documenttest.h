/*
 * Base of the document tests: it owns a graph, listens to its log and offers short ways to add
 * parameters and components and to compile them. Compile starts with an empty message list, so a
 * test sees what the latest run said.
 */
#pragma once
// A new document, and what its log says while it is compiled.

#include "animgraphdoclib/compile.h"
#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/graphfile.h"
#include "animgraphdoclib/logmanager.h"
#include "modeldata/model.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct DocumentTest : testing::Test, IAnimGraphLogListener {
    std::unique_ptr<CAnimGraphDoc_Graph> graph = CreateAnimGraphDoc();
    // Taken from the graph, so it must be declared after it.
    CAnimGraphDoc_ParameterManager& parameters = graph->GetParameterManager();
    std::vector<std::string> messages; // without that of the missing final pose

    DocumentTest() { graph->GetLogManager().AddListener(this); }
    void OnLogMessage(AnimGraphLogSeverity, const CAnimNodePath&, const CUtlString& text) override {
        if (text != "The graph has no final pose") messages.push_back(text);
    }
    AnimParamID AddParameter(const char* className, const char* name, bool isGraphWritable = true) {
        CAnimParameterBase* parameter = parameters.AddParameter(className);
        parameter->SetName(name);
        parameter->m_bGraphWritable = isGraphWritable;
        return parameter->m_id;
    }
    template <class Component> Component* AddComponent() {
        // Null stays null when the manager refuses the component, as with a second one of a class
        // limited to one.
        return static_cast<Component*>(graph->m_componentManager.AddComponent(Component::s_classInfo.Name()));
    }
    CSmartPtr<CAnimUpdateSharedData> Compile(const CModel* model = nullptr) {
        messages.clear();
        return CompileAnimGraph(*graph, model);
    }
    // The graph's only component of the class.
    template <class Updater> CSmartPtr<Updater> CompileComponent(const CModel* model = nullptr) {
        const auto compiled = Compile(model);
        // The smart pointer returned keeps the updater when the rest of the compiled graph goes.
        for (const CSmartPtr<CAnimComponentUpdater>& component : compiled->m_components)
            if (auto* updater = dynamic_cast<Updater*>(component.Get())) return updater;
        // Also the result when the component's own compile gave nothing.
        return nullptr;
    }
};
