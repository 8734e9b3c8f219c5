#include "instancetree.h"

#include <algorithm>
#include <span>

using Instances = std::span<const RayTracingInstance_t*>;

static void AddNode(std::vector<RayTracingInstanceNode_t>& nodes, Instances instances) {
    RayTracingInstanceNode_t node{instances[0]->m_vecWorldMins, instances[0]->m_vecWorldMaxs};
    for (const RayTracingInstance_t* instance : instances) {
        node.mins = VectorMin(node.mins, instance->m_vecWorldMins);
        node.maxs = VectorMax(node.maxs, instance->m_vecWorldMaxs);
    }
    if (instances.size() == 1) node.instance = instances[0];
    size_t index = nodes.size();
    nodes.push_back(node);
    if (instances.size() == 1) return;

    Vector size = node.maxs - node.mins;
    int axis = size.x > size.y && size.x > size.z ? 0 : size.y > size.z ? 1 : 2;
    size_t half = (instances.size() + 1) / 2;
    std::ranges::nth_element(instances, instances.begin() + half, {}, [axis](const RayTracingInstance_t* instance) {
        return instance->m_vecWorldMins[axis] + instance->m_vecWorldMaxs[axis];
    });
    AddNode(nodes, instances.first(half));
    nodes[index].second = int(nodes.size());
    AddNode(nodes, instances.subspan(half));
}

std::vector<RayTracingInstanceNode_t>
BuildInstanceTree(const CUtlVector<std::unique_ptr<RayTracingInstance_t>>& instances) {
    // The others have nothing that a ray could hit.
    std::vector<const RayTracingInstance_t*> withBox;
    for (const auto& instance : instances)
        if (instance->m_vecWorldMins.x <= instance->m_vecWorldMaxs.x) withBox.push_back(instance.get());
    std::vector<RayTracingInstanceNode_t> nodes;
    if (!withBox.empty()) AddNode(nodes, withBox);
    return nodes;
}
