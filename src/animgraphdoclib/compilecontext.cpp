/*
 * Answers what nodes and components of a document ask while they are turned into their running
 * counterparts, and gathers what they leave behind. Parameters, tags and node indices are looked
 * up in the shared data, while HasComponent reads the document itself. The answers are mostly
 * indices and handles, where -1 or an invalid handle stands for something that wasn't found.
 * Scripts collect in a list whose positions serve as their handles, and messages pass through Log
 * to the document's log manager.
 */
#include "animgraphdoclib/compilecontext.h"

#include "animgraphdoclib/graphwalk.h"
#include "modeldata/model.h"
#include "modeldata/sequence.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>

// --- Settings -------------------------------------------------------------------------------------------

static void* GetMember(void* object, const FieldInfo& field) { return static_cast<char*>(object) + field.offset; }

// Null when the object has no such member.
static const void* FindSetting(ObjectRef object, const FieldInfo& wanted) {
    // Runs from the object's own class towards its bases, so that a member of a derived class is
    // found before one of the same name and type in a base.
    for (const ClassInfo* info = object.info; info; info = info->base) {
        for (const FieldInfo& field : info->fields)
            if (field.type == wanted.type && !field.property && !std::strcmp(field.name, wanted.name))
                return GetMember(object.object, field);
        // Offsets count from the start of the class that declares the member. The pointer has to
        // move to the base part together with info, or GetMember would give a wrong address.
        object.object = info->operate(ClassOperation::ToBase, object.object);
    }
    return nullptr;
}

// The target's members lead: the source is searched for each of them, and one without a match
// keeps its value. Call this before setting exceptions by hand, since a match overwrites what is
// there. Properties are skipped on both sides, and a float doesn't match an int32_t of the same
// name.
void CopySettings(ObjectRef from, ObjectRef to) {
    for (const ClassInfo* info = to.info; info; info = info->base) {
        for (const FieldInfo& field : info->fields)
            if (const void* setting = field.property ? nullptr : FindSetting(from, field))
                CopyValue(*field.type, GetMember(to.object, field), setting);
        to.object = info->operate(ClassOperation::ToBase, to.object);
    }
}

// --- Nodes ----------------------------------------------------------------------------------------------

int CAnimGraphDoc_CompileContext::CompileChildNode(const CAnimGraphDoc_NodeConnection& connection) const {
    // A copy, since the node's ID is appended to it while the current path has to stay that of the
    // containers.
    CAnimNodePath path = m_CurrentPath;
    const CAnimGraphDoc_Node* node = FindNodeByConnection(connection, path, m_Graph);
    // Append can fail, and the input then counts as unconnected.
    return node && path.Append(node->m_nNodeID) ? m_SharedData.GetNodeIndex(path) : -1;
}

CAnimUpdateNodeRef CAnimGraphDoc_CompileContext::CompileInput(const CAnimGraphDoc_NodeConnection& connection,
                                                              const Reflection::Object& object, const char* warning) {
    const int index = CompileChildNode(connection);
    // The text is passed as an argument, since a percent sign in it would otherwise be read as
    // part of a format.
    if (index < 0) Warning(&object, "%s", warning);
    return {index};
}

// --- Parameters, tags and components --------------------------------------------------------------------

CAnimParameterBase* CAnimGraphDoc_CompileContext::FindParameter(AnimParamID id) const {
    const auto& list = m_SharedData.m_pParamListUpdater;
    // The map is read in two steps: Find gives a slot of the hash map, and the value in that slot
    // is the index into m_parameters. The slot itself must not be used as that index.
    const int slot = list && id.IsValid() ? list->m_idToIndexMap.Find(id, HashKey(id)) : -1;
    return slot < 0 ? nullptr : list->m_parameters[list->m_idToIndexMap.Value(slot)].Get();
}
CAnimParamHandle CAnimGraphDoc_CompileContext::GetParamHandle(AnimParamID id) const {
    // A parameter that was found also proves that the list exists, which the dereference relies
    // on.
    return FindParameter(id) ? m_SharedData.m_pParamListUpdater->GetHandle(id) : CAnimParamHandle();
}

void CAnimGraphDoc_CompileContext::CheckParameterNetworked(AnimParamID id) {
    CAnimParameterBase* parameter = FindParameter(id);
    if (!parameter) return;
    if (parameter->m_eNetworkSetting == AnimParamNetworkSetting::Never)
        Message(nullptr,
                "Parameter %s is being asked by a node to get networked, but its is set to never get networked. \n"
                "Make sure that the client code will set this parameter to the correct value",
                parameter->GetName().Get());
    // Set even for a parameter that is never networked: the message informs, and the request is
    // recorded regardless.
    parameter->m_bNetworkingRequested = true;
}

// The result is either a constant or a handle. A float parameter with default 2.5 that nothing may
// write becomes the constant 2.5 with an invalid handle; a writable one becomes 0 with its handle.
// A missing parameter gives 0 without a message, one of another type gives 0 with an error.
AnimGraphDocFloat_t CAnimGraphDoc_CompileContext::CompileFloatValue(const CFloatAnimValue& value,
                                                                    const Reflection::Object& object) {
    if (value.IsConstant()) return {value.m_flConstValue, {}};
    const CAnimParameterBase* parameter = value.IsParameter() ? FindParameter(value.m_paramID) : nullptr;
    if (!parameter) return {};
    if (parameter->GetType() != AnimParamType_t::ANIMPARAM_FLOAT) {
        Error(&object,
              "Value set to an invalid type of parameter.  Param is of type %s, expected %s",
              GetAnimParamTypeName(parameter->GetType()),
              GetAnimParamTypeName(AnimParamType_t::ANIMPARAM_FLOAT));
        return {};
    }
    // Comes after the type check, since the default is read as a float, and before the networking
    // request, which a constant doesn't need.
    if (!parameter->GetWritableFlags()) return {parameter->GetDefaultValue().Get<float>(), {}}; // it never changes
    CheckParameterNetworked(value.m_paramID);
    return {0, GetParamHandle(value.m_paramID)};
}

int CAnimGraphDoc_CompileContext::GetTagIndex(AnimTagID id) const {
    const auto& tags = m_SharedData.m_pTagManagerUpdater;
    return tags && id.IsValid() ? tags->FindTagIndex(id) : -1;
}

// Searches the document's main graph and its used sub-graphs, so the answer doesn't depend on how
// far the compile has come. An invalid ID is refused first, or it could match a component whose ID
// was never set.
bool CAnimGraphDoc_CompileContext::HasComponent(AnimComponentID id) const {
    auto has = [id](const CAnimGraphDoc_SubGraph& subGraph) {
        return std::ranges::any_of(subGraph.m_componentManager.m_components,
                                   [id](const auto& component) { return component && component->m_id == id; });
    };
    return id.IsValid() && (has(m_Graph) || std::ranges::any_of(GetUsedSubGraphs(m_Graph),
                                                                [&](const auto* subGraph) { return has(*subGraph); }));
}

// --- The model ------------------------------------------------------------------------------------------

int CAnimGraphDoc_CompileContext::FindSequenceIndex(const CUtlString& name) const {
    // The name is remapped here, so callers pass it as the document has it.
    return m_pModel && !name.IsEmpty() ? m_pModel->LookupSequence(RemapAnimName(name)) : -1;
}
const ISequence* CAnimGraphDoc_CompileContext::GetSequence(int sequence) const {
    return m_pModel && m_pModel->IsValidSequence(sequence) ? &m_pModel->GetSequence(sequence) : nullptr;
}
// Poses can be added just while the cache is a builder. The cast gives null for another kind of
// cache, and also when there is none.
CPoseHandle CAnimGraphDoc_CompileContext::AddStaticPose(int sequence, float cycle) {
    auto* poses = dynamic_cast<CStaticPoseCacheBuilder*>(m_SharedData.m_pStaticPoseCache.Get());
    return poses ? poses->AddPose(sequence, cycle) : CPoseHandle();
}

// --- Scripts --------------------------------------------------------------------------------------------

AnimScriptHandle CAnimGraphDoc_CompileContext::AddScript(AnimGraphDocScript_t script) {
    if (script.m_Code.IsEmpty() && script.m_FileName.IsEmpty()) return {};
    // The handle is the position in m_Scripts: 0 for the first script, 1 for the second. Entries
    // must therefore keep their order. Equal texts aren't merged.
    return AnimScriptHandle(uint32_t(m_Scripts.AddToTail(std::move(script))));
}
AnimScriptHandle CAnimGraphDoc_CompileContext::AddScriptFile(const Reflection::Object& object, AnimScriptType type,
                                                             const CUtlString& fileName) {
    // The entry keeps the object's address and no copy, so the object has to live as long as the
    // entry is used.
    return AddScript({.m_FileName = fileName, .m_pObject = &object, .m_eType = type});
}
AnimScriptHandle CAnimGraphDoc_CompileContext::AddScriptCode(const Reflection::Object& object, AnimScriptType type,
                                                             const CUtlString& code) {
    return AddScript({.m_Code = code, .m_pObject = &object, .m_eType = type});
}

void CAnimGraphDoc_CompileContext::CheckTypedNames(const Reflection::Object* object, std::string_view text) {
    for (const std::string& name : GetScriptNames().FindAmbiguous(text))
        Warning(object,
                "Several parameters or tags are called %s in expressions, and this one means the first of them",
                name.c_str());
}

// --- Messages -------------------------------------------------------------------------------------------

void CAnimGraphDoc_CompileContext::Log(AnimGraphLogSeverity severity, const Reflection::Object* object,
                                       std::string text) {
    // For a text of nothing but white space, find_last_not_of gives npos, and npos + 1 wraps to 0,
    // so the whole text is erased.
    text.erase(text.find_last_not_of(" \t\r\n") + 1);
    if (object) text = GetAnimGraphDocObjectName(*object) + ": " + text + "\n";
    // Null for a null object and for one that isn't a node, such as a component. The message then
    // carries an empty path.
    auto* node = dynamic_cast<const CAnimGraphDoc_Node*>(object);
    // A name may not end the command and begin another one.
    const bool hasLink = m_pModel && m_pModel->m_sName.find_first_of(";\"\r\n") == std::string::npos;
    m_Graph.GetLogManager().SendLogMessage(severity,
                                           node ? GetNodePath(m_Graph, *node) : CAnimNodePath(),
                                           text,
                                           hasLink ? "open_asset " + m_pModel->m_sName : CUtlString());
}

// A variadic function can't hand its "..." on to another one, so each of these makes a va_list of
// its own for FormatText and ends it before returning.
#define MESSAGE_FUNCTION(Name, severity)                                                                               \
    void CAnimGraphDoc_CompileContext::Name(const Reflection::Object* object, const char* format, ...) {               \
        va_list arguments;                                                                                             \
        va_start(arguments, format);                                                                                   \
        Log(AnimGraphLogSeverity::severity, object, FormatText(format, arguments));                                    \
        va_end(arguments);                                                                                             \
    }
MESSAGE_FUNCTION(Message, Message)
MESSAGE_FUNCTION(Warning, Warning)
MESSAGE_FUNCTION(Error, Error)
MESSAGE_FUNCTION(CriticalError, CriticalError)
