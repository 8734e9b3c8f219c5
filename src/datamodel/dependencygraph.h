#pragma once
// Which operators have to run after a change, and in which order.

#include "datamodel/framework.h"

#include <unordered_map>
#include <vector>

class CDependencyGraph {
public:
    // The operators to choose from, with the attributes that they read and write by now.
    void Reset(std::span<IDmeOperator* const> operators);
    void Cleanup() { Reset({}); }

    // Chooses dirty operators, those that read a changed attribute which no operator writes, and all that depend on
    // their results. Each comes after the ones whose results it reads; false when operators depend on each other in a
    // circle, which then is cut somewhere.
    bool SelectAndSortOperators();
    const std::vector<IDmeOperator*>& GetSortedOperators() const { return m_Sorted; }

private:
    struct OperatorNode {
        IDmeOperator* op;
        std::vector<int> outputs; // attribute nodes
    };
    struct AttributeNode {
        CDmAttribute* attribute;
        std::vector<int> readers; // operator nodes
        bool isOutput = false;
    };
    int FindAttribute(CDmAttribute* attribute);

    std::vector<OperatorNode> m_Operators;
    std::vector<AttributeNode> m_Attributes;
    std::unordered_map<CDmAttribute*, int> m_AttributeNodes;
    std::vector<IDmeOperator*> m_Sorted;
};
