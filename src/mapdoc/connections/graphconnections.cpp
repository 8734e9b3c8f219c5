/*
 * Gathers connections from two directions. First come the bindings of the graph classes that the
 * entity's own asset keys lead to, then the output handlers of graphs on point_pulse entities in
 * the same world that name this entity as their source. Both passes share one helper, which calls
 * back once for each graph class it finds.
 */
#include "mapdoc/connections/graphconnections.h"

#include "mapdoc/mapworld.h"

template <class Visit> static void ForEachGraphClass(const CMapGameDataNode& entity, const Visit& visit) {
    for (const CMapGameDataNode::AssetKey_t& key : entity.GetAssetKeys())
        if (const CFGDClass* graph = key.FindAssetClass(entity)) visit(*graph);
}

std::vector<GraphConnection_t> FindGraphConnections(const CMapGameDataNode& entity) {
    std::vector<GraphConnection_t> found;
    const CUtlString name = entity.GetTargetName();
    ForEachGraphClass(entity, [&](const CFGDClass& graph) {
        for (const auto& [source, output, target, input, parameter] : graph.m_Bindings)
            found.push_back(
                {&entity,
                 name,
                 {.outputName = output, .targetName = target, .inputName = input, .overrideParam = parameter}});
    });
    // The handlers find their source by name, so for an entity without one the search is left out
    // and just its own bindings come back.
    const CMapWorld* world = name.IsEmpty() ? nullptr : entity.GetParentWorld();
    if (!world) return found;
    for (const CMapGameDataNode* other : world->FindEntitiesByClass("point_pulse"))
        ForEachGraphClass(*other, [&](const CFGDClass& graph) {
            // Here the owner of the graph is the target, and the entity asked about is the source.
            // Upper and lower case count as the same.
            for (const auto& [source, output, target, input, parameter] : graph.m_OutputHandlers)
                if (!K_stricmp_fast(source, name))
                    found.push_back({other,
                                     name,
                                     {.outputName = output,
                                      .targetName = other->GetTargetName(),
                                      .inputName = input,
                                      .overrideParam = parameter}});
        });
    return found;
}
