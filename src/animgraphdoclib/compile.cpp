/*
 * Turns a graph document into the shared data that running graphs use, reporting problems to the
 * compile context and carrying on. CompileAnimGraph drives the steps: parameters and tags are
 * copied first, then components and nodes are compiled, and movement parameters and scripts come
 * last. Later steps read what earlier ones left in the shared data, so their order matters:
 * marking works on the copied lists, and the movement step also needs the finished components and
 * nodes.
 */
#include "animgraphdoclib/compile.h"

#include "animgraph/movement/movement.h"
#include "animgraph/nodes/root.h"
#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/graphwalk.h"
#include "animgraphdoclib/subgraphnode.h"
#include "animgraphdoclib/unknownclasses.h"
#include "contentfile.h"
#include "modeldata/animskeleton.h"
#include "modeldata/model.h"

#include <algorithm>

// Running graphs don't keep the document's file. What this version doesn't know stays as the file has it.
template <class T> static void ForgetFile(T& object) {
    if (!dynamic_cast<CUnknownAnimTag*>(&object) && !dynamic_cast<CUnknownAnimGraphSettings*>(&object))
        object.m_pStored = nullptr;
}
// The copy is what later steps change, for instance by setting m_bIsReferenced, so the document
// keeps its own state.
template <class T> static T* CompileCopy(const T& object) {
    T* copy = CloneAs(object);
    if (copy) ForgetFile(*copy);
    return copy;
}

// A parameter gets two numbers: its index in the compacted list, and a handle that counts within
// its type. With null, float A, bool B and float C in the document, the indices are 0, 1 and 2,
// while the handles are float 0, bool 0 and float 1.
static CSmartPtr<CAnimParameterManagerUpdater> CompileParameters(const CAnimGraphDoc_ParameterManager& document) {
    CSmartPtr<CAnimParameterManagerUpdater> list(new CAnimParameterManagerUpdater);
    uint8_t counts[kAnimParamTypeCount] = {};
    for (const CSmartPtr<CAnimParameterBase>& parameter : document.m_Parameters) {
        if (!parameter || parameter->GetType() == AnimParamType_t::ANIMPARAM_NONE) continue;
        const int index = list->m_parameters.AddToTail(CompileCopy(*parameter));
        const CUtlString& name = parameter->GetName();
        list->m_idToIndexMap.Value(list->m_idToIndexMap.FindOrInsert(parameter->m_id, HashKey(parameter->m_id))) =
            index;
        // If two parameters share a name, the later one takes over the entry.
        list->m_nameToIndexMap.Value(list->m_nameToIndexMap.FindOrInsert(name, HashKey(name))) = index;

        CAnimParamHandle handle; // stays invalid where all places of the type are taken
        uint8_t& count = counts[int(parameter->GetType())];
        handle.m_type = parameter->GetType();
        // Indices 0 to 254 are handed out. The count then stays at 255 instead of wrapping to 0,
        // which would give two parameters the same handle.
        if (count < 255) handle.m_index = count++;
        // Pushed even when invalid, so that handles and parameters keep matching by index.
        list->m_indexToHandle.push_back(handle);
        if (!parameter->m_bAutoReset || !handle.IsValid()) continue;
        // The map leads from a handle to the position in this shorter list, not to the parameter's
        // index.
        const int reset = list->m_autoResetParams.AddToTail({handle, parameter->GetDefaultValue()});
        list->m_autoResetMap.Value(list->m_autoResetMap.FindOrInsert(handle, HashKey(handle))) = int16_t(reset);
    }
    return list;
}

static CSmartPtr<CAnimTagManagerUpdater> CompileTags(const CAnimGraphDoc_TagManager& document) {
    CSmartPtr<CAnimTagManagerUpdater> list(new CAnimTagManagerUpdater);
    for (const CSmartPtr<CAnimTagBase>& tag : document.m_tags)
        if (tag) list->m_tags.push_back(CompileCopy(*tag));
    return list;
}

// That a component names the parameters which it writes itself doesn't count as a use.
static void MarkUsedParametersAndTags(const CAnimGraphDoc_Graph& graph, CAnimUpdateSharedData& data) {
    AnimGraphDocUsedIDs used;
    used.m_bSubGraphs = false; // each is visited below
    CollectIDsOfParts(graph.m_clipDataManager, used);
    auto collect = [&](const CAnimGraphDoc_SubGraph& subGraph) {
        subGraph.m_nodeManager.CollectUsedIDs(used);
        for (const CSmartPtr<CAnimGraphDoc_Component>& component : subGraph.m_componentManager.m_components) {
            if (!component) continue;
            // Collected apart from the rest so that parameters can be filtered before they count.
            // The owner is compared by class name, so an output of one component doesn't count
            // when another of the same class names it either. IDs that match no parameter are
            // dropped, while tags count unconditionally.
            AnimGraphDocUsedIDs named;
            component->CollectUsedIDs(named);
            for (AnimTagID id : named.m_Tags) used.Add(id);
            for (AnimParamID id : named.m_Parameters) {
                const CAnimParameterBase* parameter = graph.GetParameterManager().GetParameterByID(id);
                if (parameter && parameter->m_componentName != component->GetTypeInfo().GetName()) used.Add(id);
            }
        }
    };
    collect(graph);
    for (const CAnimGraphDoc_SubGraph* subGraph : GetUsedSubGraphs(graph)) collect(*subGraph);

    for (const CSmartPtr<CAnimParameterBase>& parameter : data.m_pParamListUpdater->m_parameters)
        parameter->m_bIsReferenced = used.m_Parameters.HasElement(parameter->m_id);
    for (const CSmartPtr<CAnimTagBase>& tag : data.m_pTagManagerUpdater->m_tags)
        if (tag) tag->m_bIsReferenced = used.m_Tags.HasElement(tag->m_tagID);
}

static void CompileComponents(CAnimGraphDoc_CompileContext& context) {
    auto compile = [&](const CAnimGraphDoc_SubGraph& subGraph) {
        for (const CSmartPtr<CAnimGraphDoc_Component>& component : subGraph.m_componentManager.m_components) {
            // Empty places and components that compile to nothing leave no gap, so positions here
            // can differ from those in the document.
            const CSmartPtr<CAnimComponentUpdater> compiled = component ? component->Compile(context) : nullptr;
            if (!compiled) continue;
            compiled->m_id = component->m_id;
            compiled->m_networkMode = component->m_networkMode;
            compiled->m_bStartEnabled = component->m_bStartEnabled;
            // A name that Compile has set itself wins over the document's.
            if (compiled->m_name.IsEmpty()) compiled->m_name = GetAnimGraphDocObjectName(*component);
            context.GetSharedData().m_components.push_back(compiled);
        }
    };
    compile(context.GetGraph());
    for (const CAnimGraphDoc_SubGraph* subGraph : GetUsedSubGraphs(context.GetGraph())) compile(*subGraph);
}

// Works in two passes: the first gives every node its place, the second compiles. The index map
// must be complete before the first Compile call, because a node may ask for a child that sorts
// after it.
static void CompileNodes(CAnimGraphDoc_CompileContext& context) {
    CAnimUpdateSharedData& data = context.GetSharedData();
    struct Place {
        const CAnimGraphDoc_Node* node;
        CAnimNodePath containers, path;
    };
    std::vector<Place> places;
    ForEachNode(context.GetGraph(), [&](const CAnimGraphDoc_Node& node, const CAnimNodePath& containers) {
        CAnimNodePath path = containers;
        if (!path.Append(node.m_nNodeID)) return context.Error(&node, "Lies inside of too many groups");
        // Proxy nodes get no place, and so no entry in the index map or the node list.
        if (!dynamic_cast<const IAnimGraphDoc_ProxyNode*>(&node)) places.push_back({&node, containers, path});
    });
    // The same document gives the same graph, and each node finds the places of its children.
    std::ranges::sort(places, [](const Place& a, const Place& b) { return a.path < b.path; });
    for (size_t i = 0; i < places.size(); ++i)
        data.m_nodeIndexMap.Value(data.m_nodeIndexMap.FindOrInsert(places[i].path, HashKey(places[i].path))) = int(i);

    for (const Place& place : places) {
        // The path of the enclosing groups, without the node's own ID.
        context.SetCurrentPath(place.containers);
        context.SetAnimNameMap(GetAnimNames(context.GetGraph(), place.containers));
        const CSmartPtr<CAnimUpdateNodeBase> compiled = place.node->Compile(context);
        // Null is stored too. Skipping it would shift the nodes behind it away from the indices
        // already in the map.
        data.m_nodes.push_back(compiled);
        if (!compiled) continue;
        compiled->m_nodePath = place.path;
        compiled->m_name = place.node->GetName();
        compiled->m_networkMode = place.node->m_networkMode;
        // Only a root outside of all groups gives the graph's final pose.
        if (place.containers.Ids().empty() && dynamic_cast<const CRootUpdateNode*>(compiled.Get()))
            data.m_rootNodePath = place.path;
    }
    context.SetCurrentPath({});
}

// Nodes also ask how the character moves without naming a parameter. Clients need the answers, too.
static void MarkMovementThatNodesAskFor(CAnimGraphDoc_CompileContext& context) {
    const CAnimUpdateSharedData& data = context.GetSharedData();
    const auto* movement = data.FindComponentOfClass<CMovementComponentUpdater>();
    if (!movement) return;
    const CAnimParameterManagerUpdater& list = *data.m_pParamListUpdater;
    auto mark = [&](const CAnimParamHandle* output) {
        for (int i = 0; output && i < list.GetCount(); ++i) {
            if (list.GetHandle(i) != *output) continue;
            context.CheckParameterNetworked(list.m_parameters[i]->m_id);
            list.m_parameters[i]->m_bIsReferenced = true;
        }
    };
    // The lambda receives itself as an argument because it can't name itself. Offsets count from
    // the class that declares the field, so the pointer is converted at each step to a base before
    // that base's fields are read.
    auto visit = [&](auto& self, void* object, const ClassInfo& info) -> void {
        if (info.base) self(self, info.operate(ClassOperation::ToBase, object), *info.base);
        for (const FieldInfo& field : info.fields) {
            const void* value = static_cast<const char*>(object) + field.offset;
            if (field.type == &TypeOf<AnimValueSource>::type)
                mark(movement->FindOutput(*static_cast<const AnimValueSource*>(value)));
            if (field.type == &TypeOf<AnimVectorSource>::type)
                mark(movement->FindOutput(*static_cast<const AnimVectorSource*>(value)));
        }
    };
    for (const CSmartPtr<CAnimUpdateNodeBase>& node : data.m_nodes)
        if (node) visit(visit, node->GetCompleteObject(), node->GetClassInfo());
}

static CSmartPtr<CAnimScriptManager> CompileScripts(CAnimGraphDoc_CompileContext& context) {
    CSmartPtr<CAnimScriptManager> scripts(new CAnimScriptManager);
    for (const AnimGraphDocScript_t& script : context.GetScripts()) {
        // Added before anything can fail, so each script keeps its position even when it has
        // errors.
        ScriptInfo_t& info = scripts->m_scriptInfo.emplace_back(); // scripts can't write parameters
        info.m_code = script.m_Code;
        info.m_eScriptType = script.m_eType;
        CUtlVector<CUtlString> errors;
        if (!script.m_FileName.IsEmpty()) {
            info.m_code = ReadContentFile(script.m_FileName, errors).value_or("");
            context.CheckTypedNames(script.m_pObject, info.m_code);
        }
        CGenericExprProgram program;
        std::string error;
        // The program is thrown away: compiling serves only to find errors, and the graph gets the
        // source text. A file that can't be read leaves empty code, which is skipped here so that
        // only the reading error is reported.
        if (!info.m_code.IsEmpty() && !context.GetScriptCompiler().Compile(info.m_code, &program, &error))
            errors.push_back("Its script can't be compiled: " + CUtlString(error));
        // The text goes in as an argument, since a percent sign in it would otherwise be taken as
        // a format.
        for (const CUtlString& text : errors) context.Error(script.m_pObject, "%s", text.Get());
    }
    return scripts;
}

// Without a model there is no skeleton, and the pose cache is left without one. The result is
// returned even when errors were reported, so a caller can't judge success by the pointer.
CSmartPtr<CAnimUpdateSharedData> CompileAnimGraph(const CAnimGraphDoc_Graph& document, const CModel* model) {
    CSmartPtr<CAnimUpdateSharedData> data(new CAnimUpdateSharedData);
    CSmartPtr<CStaticPoseCacheBuilder> poses(new CStaticPoseCacheBuilder);
    if (model) poses->SetModel(model);
    data->m_pStaticPoseCache = poses;
    if (model) data->m_pSkeleton = new CAnimSkeleton(*model);
    if (document.m_pSettingsManager) {
        data->m_settings = *document.m_pSettingsManager;
        data->m_settings.m_pStored = nullptr;
        for (const auto& group : data->m_settings.m_settingsGroups)
            if (group) ForgetFile(*group);
    }
    data->m_pParamListUpdater = CompileParameters(document.GetParameterManager());
    data->m_pTagManagerUpdater = CompileTags(document.GetTagManager());
    MarkUsedParametersAndTags(document, *data);

    CAnimGraphDoc_CompileContext context(document, *data, model);
    // CompileParameters runs before the context exists, so the handles it left invalid are
    // reported here.
    for (int i = 0; i < data->m_pParamListUpdater->GetCount(); ++i)
        if (!data->m_pParamListUpdater->GetHandle(i).IsValid())
            context.Error(nullptr,
                          "Parameter %s has no value, since 255 others of its type come before it",
                          data->m_pParamListUpdater->GetParameter(i)->GetName().Get());
    CompileComponents(context); // which nodes may ask for
    CompileNodes(context);
    MarkMovementThatNodesAskFor(context);
    data->m_scriptManager = CompileScripts(context);
    // The path is still empty when CompileNodes met no root at the top level.
    if (data->m_rootNodePath.Ids().empty()) context.Error(nullptr, "The graph has no final pose");
    return data;
}
