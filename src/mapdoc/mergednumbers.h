#pragma once
// Two people who add nodes to the same map give them the same numbers. When their files have been merged, the later
// ones get others, and what was added beside them goes on referring to them.
//
//     CMergedNumbers merged(nodes); // of a map that is being loaded, before they join its world
//     …
//     merged.Follow();              // once all have their numbers

#include "mapdoc/mapnode.h"

#include <deque>

class CMergedNumbers {
public:
    explicit CMergedNumbers(const CUtlVector<CMapNode*>& nodes);
    CMergedNumbers(const CMergedNumbers&) = delete;
    ~CMergedNumbers();
    void Follow();

private:
    struct Twins_t {
        const CMapNode* first; // keeps the number
        CMapNode* later;
        int number;
        bool isInfoNumber;          // of characters' ways; else that of the node
        CMapNode* before = nullptr; // stands for the later one with its old number, by which others refer to it
    };
    using Candidates_t = std::vector<Twins_t*>;

    void FindPeople();
    int GetPersonBelow(const CMapNode* parent) const; // 0: nobody knows
    // Whether a node with that parent means the later one by their number: what the same person has added, else what
    // stands nearer. Of two that are equally near, renumbered nodes mean the one that was renumbered, too.
    bool IsLaterMeant(const Twins_t& twins, const CMapNode* parent, bool isRenumbered) const;
    CMapNode::CloneMap FindMeant(const Candidates_t& candidates, const CMapNode* parent, bool isRenumbered) const;

    const CUtlVector<CMapNode*>& m_Nodes;
    std::deque<Twins_t> m_Twins;
    std::vector<const CMapNode*> m_WithHigherNumbers;  // than any that was given twice
    std::unordered_map<const CMapNode*, int> m_People; // who has added nodes below it; the other one of a pair is minus
};
