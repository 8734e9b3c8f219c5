#include "instancetree.h"

#include "morv0/threads.h"

#include <algorithm>
#include <span>

namespace {

// What the build compares lies side by side, since a map has hundreds of thousands of instances.
struct Entry {
    Vector mins, maxs;
    const RayTracingInstance_t* instance;
};

// A tree with n leaves has 2n - 1 nodes, so the place of each half is known before it is built.
void BuildNode(std::vector<RayTracingInstanceNode_t>& nodes, int index, std::span<Entry> entries) {
    RayTracingInstanceNode_t& node = nodes[index];
    node = {entries[0].mins, entries[0].maxs};
    for (const Entry& entry : entries) {
        node.mins = VectorMin(node.mins, entry.mins);
        node.maxs = VectorMax(node.maxs, entry.maxs);
    }
    if (entries.size() == 1) {
        node.instance = entries[0].instance;
        return;
    }
    const Vector size = node.maxs - node.mins;
    const int axis = size.x > size.y && size.x > size.z ? 0 : size.y > size.z ? 1 : 2;
    const size_t half = (entries.size() + 1) / 2;
    std::ranges::nth_element(entries, entries.begin() + half, {}, [axis](const Entry& entry) {
        return entry.mins[axis] + entry.maxs[axis];
    });
    node.second = index + 2 * int(half);
    const auto buildHalf = [&](int i) {
        i == 0 ? BuildNode(nodes, index + 1, entries.first(half))
               : BuildNode(nodes, node.second, entries.subspan(half));
    };
    if (entries.size() > 4000) return ParallelFor(2, buildHalf, "BuildInstanceTree");
    buildHalf(0);
    buildHalf(1);
}

} // namespace

std::vector<RayTracingInstanceNode_t>
BuildInstanceTree(const CUtlVector<std::unique_ptr<RayTracingInstance_t>>& instances) {
    // The others have nothing that a ray could hit.
    std::vector<Entry> withBox;
    for (const auto& instance : instances)
        if (instance->m_vecWorldMins.x <= instance->m_vecWorldMaxs.x)
            withBox.push_back({instance->m_vecWorldMins, instance->m_vecWorldMaxs, instance.get()});
    std::vector<RayTracingInstanceNode_t> nodes(withBox.empty() ? 0 : 2 * withBox.size() - 1);
    if (!withBox.empty()) BuildNode(nodes, 0, withBox);
    return nodes;
}
