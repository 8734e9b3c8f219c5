/*
 * Turns hits stored for packets of four rays into a sorted list for each ray: BuildLaneLists takes
 * the records apart with Lane and puts the nearest hit first.
 */
#include "raytrace/raytrace.h"

#include <algorithm>
#include <tuple>

RayHit RayPacketResult::Lane(int i) const {
    return {{normal[0][i], normal[1][i], normal[2][i]},
            triangle[i],
            distance[i],
            environment[i],
            instance[i],
            userValue[i],
            weight0[i],
            weight1[i]};
}

void RayPacketHitList::Clear() {
    m_Records.clear();
    for (auto& lane : m_Lanes) lane.clear();
}

void RayPacketHitList::BuildLaneLists() {
    // Where distances are equal, the triangle decides, then the environment and the instance.
    auto order = [](const RayHit& hit) {
        return std::tuple(hit.distance, hit.triangle, hit.environment, hit.instance);
    };
    for (int i = 0; i < 4; ++i) {
        auto& lane = m_Lanes[i];
        lane.clear();
        for (const RayPacketResult& record : m_Records)
            if (record.triangle[i] >= 0) lane.push_back(record.Lane(i));
        std::ranges::sort(lane, {}, order);
    }
}
