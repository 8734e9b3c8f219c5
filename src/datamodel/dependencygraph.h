#pragma once
// Which operators have to run after a change, and in which order.

#include "datamodel/element.h"
#include "datamodel/framework.h"

#include <unordered_map>
#include <vector>

// Operators and attributes may go at any time; they are left out from then on.
class CDependencyGraph {
public:
    // The operators to choose from, with the attributes that they read and write by now.
    void Reset(std::span<IDmeOperator* const> operators);
    void Cleanup() { Reset({}); }

    // Chooses dirty operators, those that read a changed attribute which no operator writes, and all that depend on
    // their results. Each comes after the ones whose results it reads; false when operators depend on each other in a
    // circle, which then is cut somewhere.
    bool SelectAndSortOperators();
    // Those that are still there.
    std::vector<IDmeOperator*> GetSortedOperators() const;

private:
    struct OperatorNode {
        DmElementHandle_t op;
        std::vector<int> outputs; // attribute nodes
    };
    struct AttributeNode {
        DmAttributeHandle_t attribute;
        std::vector<int> readers; // operator nodes
        bool isOutput = false;
    };
    int FindAttribute(CDmAttribute* attribute);
    static IDmeOperator* GetOperator(DmElementHandle_t op) { // null when it is gone
        return dynamic_cast<IDmeOperator*>(g_pDataModel->GetElement(op));
    }

    std::vector<OperatorNode> m_Operators;
    std::vector<AttributeNode> m_Attributes;
    std::unordered_map<DmAttributeHandle_t, int> m_AttributeNodes;
    std::vector<DmElementHandle_t> m_Sorted;
};
