/*
 * Groups the entities of a world by the name of the model their helper shows. The constructor
 * takes the list once and HasNode searches that list, so later edits of the world are not seen.
 */
#include "mapdoc/entities/modelregistry.h"

#include "mapdoc/entities/entity.h"
#include "mapdoc/entitymodels/modelhelper.h"
#include "mapdoc/mapworld.h"

CMapWorldModelRegistry::CMapWorldModelRegistry(const CMapWorld& world) {
    std::unordered_map<std::string, size_t> groups;
    for (const CMapEntity* entity : world.GetAllChildrenOfType<CMapEntity>(MAPWALK_SKIP_WORLDS)) {
        const auto* helper = entity->FindHelper<CModelHelper>();
        if (!helper || !helper->GetInstance()) continue;
        const char* model = helper->GetInstance()->GetModelName();
        // emplace keeps the index of a known name: crate, lamp, crate go to groups 0, 1, 0.
        const auto [group, isNew] = groups.emplace(model, m_Groups.size());
        if (isNew) m_Groups.push_back({model, {}});
        m_Groups[group->second].instances.push_back(
            {entity->GetOrigin(), entity->m_vecHitNormal, entity->GetEffectiveNodeID()});
    }
}

bool CMapWorldModelRegistry::HasNode(int nodeID) const {
    return std::ranges::any_of(m_Groups, [nodeID](const Group_t& group) {
        return std::ranges::count(group.instances, nodeID, &Instance_t::nodeID) > 0;
    });
}
