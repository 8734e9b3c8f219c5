#pragma once
// What nodes and components ask while a document becomes a running graph.
//
//     CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_AddNode::Compile(CAnimGraphDoc_CompileContext& context) const {
//         CSmartPtr<CAddUpdateNode> node(new CAddUpdateNode);
//         CopySettings(*this, *node);
//         node->m_bResetChild1 = m_bResetBase; // the exceptions
//         node->m_pChild1 = context.CompileInput(m_baseInput, *this, "Add node is missing a child.");
//         return node;
//     }
//
// Problems never stop the compile. They go to the document's log with the name of the object that has them.

#include "animgraph/graph.h"
#include "animgraph/scripts.h"
#include "animgraphdoclib/floatvalue.h"
#include "animgraphdoclib/graphwalk.h"
#include "animgraphdoclib/logmanager.h"

#include <optional>

class CModel;
class ISequence;

// A text, or the file that holds it, for the graph's scripts.
struct AnimGraphDocScript_t {
    CUtlString m_Code{};
    CUtlString m_FileName{};
    const Reflection::Object* m_pObject = nullptr; // that it belongs to
    AnimScriptType m_eType = AnimScriptType::ANIMSCRIPT_TYPE_INVALID;
};

struct AnimGraphDocFloat_t {
    float m_flConstant = 0;
    CAnimParamHandle m_hParam; // valid: counts instead
};

// What an object of a document and the one that it becomes call by the same name, and have as the same type, is the
// same setting. Ids of parameters, which become handles, stay as they are.
void CopySettings(ObjectRef from, ObjectRef to);

class CAnimGraphDoc_CompileContext {
public:
    // The shared data has its parameters, tags and index of nodes already. All of them outlive the context.
    CAnimGraphDoc_CompileContext(const CAnimGraphDoc_Graph& graph, CAnimUpdateSharedData& sharedData,
                                 const CModel* model)
        : m_Graph(graph), m_SharedData(sharedData), m_pModel(model) {}

    // --- Nodes -------------------------------------------------------------------------------------------

    int CompileChildNode(const CAnimGraphDoc_NodeConnection& connection) const; // its index; -1 when there is none
    // The same for an input that should be connected: when it isn't, or its node was deleted, the warning says so.
    CAnimUpdateNodeRef CompileInput(const CAnimGraphDoc_NodeConnection& connection, const Reflection::Object& object,
                                    const char* warning);
    const CAnimNodePath& GetCurrentPath() const { return m_CurrentPath; } // of the containers around the node

    // --- Parameters, tags and components. Null, -1 and invalid handles are answers for what doesn't exist --

    CAnimParameterBase* FindParameter(AnimParamID id) const; // that of the graph which is being made
    CAnimParamHandle GetParamHandle(AnimParamID id) const;
    void CheckParameterNetworked(AnimParamID id); // the node needs it on clients too
    AnimGraphDocFloat_t CompileFloatValue(const CFloatAnimValue& value, const Reflection::Object& object);
    int GetTagIndex(AnimTagID id) const;
    bool HasComponent(AnimComponentID id) const; // compiled already or not
    template <class Component> const Component* FindComponentOfClass() const {
        return m_SharedData.FindComponentOfClass<Component>();
    }

    // --- The model ---------------------------------------------------------------------------------------

    const CModel* GetModel() const { return m_pModel; }
    const CUtlString& RemapAnimName(const CUtlString& name) const { return FindAnimName(m_AnimNameMap, name); }
    int FindSequenceIndex(const CUtlString& name) const;
    const ISequence* GetSequence(int sequence) const;
    CPoseHandle AddStaticPose(int sequence, float cycle); // invalid for an animation that the model doesn't have

    CAnimUpdateSharedData& GetSharedData() const { return m_SharedData; }
    const CAnimGraphDoc_Graph& GetGraph() const { return m_Graph; }

    // --- Scripts. The handle is invalid for an empty text ---------------------------------------------------

    AnimScriptHandle AddScriptFile(const Reflection::Object& object, AnimScriptType type, const CUtlString& fileName);
    AnimScriptHandle AddScriptCode(const Reflection::Object& object, AnimScriptType type, const CUtlString& code);
    const CUtlVector<AnimGraphDocScript_t>& GetScripts() const { return m_Scripts; }
    const AnimGraphDocScriptNames& GetScriptNames() {
        if (!m_ScriptNames) m_ScriptNames.emplace(m_Graph);
        return *m_ScriptNames;
    }
    // Warns about names in a text of the user's that several parameters or tags have.
    void CheckTypedNames(const Reflection::Object* object, std::string_view text);
    // Knows the graph's parameters and tags.
    const CAnimScriptCompiler& GetScriptCompiler() {
        if (!m_ScriptCompiler) m_ScriptCompiler.emplace(m_SharedData);
        return *m_ScriptCompiler;
    }

    // --- Messages. The object may be null -------------------------------------------------------------------

    [[gnu::format(printf, 3, 4)]] void Message(const Reflection::Object* object, const char* format, ...);
    [[gnu::format(printf, 3, 4)]] void Warning(const Reflection::Object* object, const char* format, ...);
    [[gnu::format(printf, 3, 4)]] void Error(const Reflection::Object* object, const char* format, ...);
    [[gnu::format(printf, 3, 4)]] void CriticalError(const Reflection::Object* object, const char* format, ...);

    // For who drives the compile, before each node.
    void SetCurrentPath(const CAnimNodePath& path) { m_CurrentPath = path; }
    void SetAnimNameMap(const AnimNameMap& map) { m_AnimNameMap = map; }

private:
    AnimScriptHandle AddScript(AnimGraphDocScript_t script);
    void Log(AnimGraphLogSeverity severity, const Reflection::Object* object, std::string text);

    const CAnimGraphDoc_Graph& m_Graph;
    CAnimUpdateSharedData& m_SharedData;
    const CModel* m_pModel;
    AnimNameMap m_AnimNameMap;
    CAnimNodePath m_CurrentPath;
    CUtlVector<AnimGraphDocScript_t> m_Scripts;
    std::optional<CAnimScriptCompiler> m_ScriptCompiler; // made at first use
    std::optional<AnimGraphDocScriptNames> m_ScriptNames;
};
