#pragma once
// Which models a map shows, and where: for lists that lead to each place.
//
//     for (const auto& [model, instances] : CMapWorldModelRegistry(*map.GetWorld()))

#include "mathlib/vector.h"
#include "morv0/strings.h"

#include <vector>

class CMapWorld;

class CMapWorldModelRegistry {
public:
    struct Instance_t {
        Vector origin, hitNormal; // of an entity, and of what it was placed on
        int nodeID = 0;
    };
    struct Group_t {
        CUtlString model;
        std::vector<Instance_t> instances; // in the order of the tree
    };

    // As the world is now. Prefabs in it have worlds of their own.
    explicit CMapWorldModelRegistry(const CMapWorld& world);
    auto begin() const { return m_Groups.begin(); }
    auto end() const { return m_Groups.end(); }
    bool HasNode(int nodeID) const;

private:
    std::vector<Group_t> m_Groups;
};
