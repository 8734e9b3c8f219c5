/*
 * Turns operators and the attributes they read and write into two lists of nodes that refer to
 * each other by index. Reset builds the lists, SelectAndSortOperators chooses from them and leaves
 * handles in m_Sorted, and GetSortedOperators turns those into pointers. Handles are looked up
 * anew at each use, so what has gone drops out without another Reset.
 */
#include "datamodel/dependencygraph.h"

#include <algorithm>

// A new attribute gets the size before the push as its index, so the map and m_Attributes have to
// grow together. The push may move the nodes: hold no reference to one across a call.
int CDependencyGraph::FindAttribute(CDmAttribute* attribute) {
    const auto [found, isNew] = m_AttributeNodes.try_emplace(attribute->GetHandle(), int(m_Attributes.size()));
    if (isNew) m_Attributes.push_back({attribute->GetHandle(), {}, false});
    return found->second;
}

void CDependencyGraph::Reset(std::span<IDmeOperator* const> operators) {
    m_Operators.clear();
    m_Attributes.clear();
    m_AttributeNodes.clear();
    m_Sorted.clear();
    for (IDmeOperator* op : operators) {
        const auto* element = dynamic_cast<const CDmElement*>(op);
        if (!element) continue;
        CUtlVector<CDmAttribute*> inputs, outputs;
        op->GetInputAttributes(inputs);
        op->GetOutputAttributes(outputs);
        // The operator is pushed after its attributes, so the present size is the index that it
        // will get.
        for (CDmAttribute* input : inputs)
            m_Attributes[FindAttribute(input)].readers.push_back(int(m_Operators.size()));
        OperatorNode node{element->GetHandle(), {}};
        for (CDmAttribute* output : outputs) {
            node.outputs.push_back(FindAttribute(output));
            m_Attributes[node.outputs.back()].isOutput = true;
        }
        m_Operators.push_back(std::move(node));
    }
}

bool CDependencyGraph::SelectAndSortOperators() {
    std::vector<int> selected;
    std::vector<bool> isSelected(m_Operators.size());
    const auto select = [&](int node) {
        if (!isSelected[node]) selected.push_back(node);
        isSelected[node] = true;
    };
    for (int node = 0; node < int(m_Operators.size()); ++node) {
        IDmeOperator* op = GetOperator(m_Operators[node].op);
        if (!op || !op->IsDirty()) continue;
        op->ClearDirty();
        select(node);
    }
    for (const AttributeNode& node : m_Attributes) {
        CDmAttribute* attribute = g_pDataModel->GetAttribute(node.attribute);
        if (!attribute) continue;
        if (!node.isOutput && attribute->IsFlagSet(DMATTRIBUTE_CHANGED_FOR_OPERATORS))
            std::ranges::for_each(node.readers, select);
        attribute->RemoveFlag(DMATTRIBUTE_CHANGED_FOR_OPERATORS);
    }

    // Depth first, without recursion since rigs are long chains. An operator is done after all that read its results,
    // and so the order in which they are done is the wanted one backwards.
    enum State : uint8_t { New, InProgress, Done };
    std::vector<State> states(m_Operators.size(), New);
    std::vector<int> open(selected.rbegin(), selected.rend());
    bool hasCycle = false;
    m_Sorted.clear();
    // A node stays on the stack while its readers are handled above it, and is done when it comes
    // to the top again. If 1 reads what 0 writes, 1 is done first, and reversing {1, 0} gives 0,
    // 1. Further copies of a done node are just dropped.
    while (!open.empty()) {
        const int node = open.back();
        if (states[node] != New) {
            if (states[node] == InProgress) m_Sorted.push_back(m_Operators[node].op);
            states[node] = Done;
            open.pop_back();
            continue;
        }
        states[node] = InProgress;
        const size_t first = open.size();
        for (const int output : m_Operators[node].outputs)
            for (const int reader : m_Attributes[output].readers) {
                if (states[reader] == New) open.push_back(reader);
                // A reader in progress is on the way that led here, so this closes a circle. It
                // isn't pushed again, which is the cut.
                hasCycle |= states[reader] == InProgress;
            }
        std::reverse(open.begin() + first, open.end());
    }
    std::ranges::reverse(m_Sorted);
    int place = 0;
    for (IDmeOperator* op : GetSortedOperators()) op->SetSortKey(place++);
    return !hasCycle;
}

std::vector<IDmeOperator*> CDependencyGraph::GetSortedOperators() const {
    std::vector<IDmeOperator*> operators;
    for (const DmElementHandle_t handle : m_Sorted)
        if (IDmeOperator* op = GetOperator(handle)) operators.push_back(op);
    return operators;
}
