#pragma once
// What nodes were like when a drag in a viewport began. Each move starts from there again, so that errors don't add up.
//
//     CMapNodeState before(nodes);
//     … before.Restore(); for (CMapNode* node : nodes) node->DoTransform(matrix); …

#include "mapdoc/mapnode.h"

class CMapNodeState {
public:
    explicit CMapNodeState(std::span<CMapNode* const> nodes); // with all below them
    void Restore() const;                                     // those that still exist

private:
    void Add(CMapNode& node);

    std::vector<std::pair<DmElementHandle_t, std::unique_ptr<CMapNode>>> m_States;
    struct PositionKey_t { // of an entity, which moves along
        DmElementHandle_t node;
        CUtlString key, value;
    };
    std::vector<PositionKey_t> m_PositionKeys;
};
