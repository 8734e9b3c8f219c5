#pragma once
// Operators: elements that compute attributes from other attributes. The element framework runs them.
//
// A class says what it reads and writes, and computes:
//
//     void Operate() override;
//     void GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) override;
//     void GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) override;

#include "datamodel/element.h"
#include "datamodel/framework.h"

class CDmeOperator : public CDmElement, public IDmeOperator {
    FIELDS(CDmeOperator)
    END_FIELDS

    bool IsDirty() override { return IsOperatorDirty(); } // one of its own attributes changed
    void ClearDirty() override { ClearOperatorDirty(); }
    void GetInputAttributes(CUtlVector<CDmAttribute*>& /*attributes*/) override {}
    void GetOutputAttributes(CUtlVector<CDmAttribute*>& /*attributes*/) override {}
    void SetSortKey(int key) override { m_nSortKey = key; }
    int GetSortKey() const { return m_nSortKey; } // its place in the order of the last run; -1 before the first

    // Appends the operators that write what this one reads, each after those that it needs itself.
    virtual void GatherInputOperators(CUtlVector<CDmeOperator*>& operators);
    // The same, and this one at the end. Nothing when it is there already.
    void GatherWithInputs(CUtlVector<CDmeOperator*>& operators);
    // The same for all operators that refer to the element, directly or through an attribute reference.
    static void GatherOperatorsReferencing(const CDmElement& element, CUtlVector<CDmeOperator*>& operators);

private:
    int m_nSortKey = -1;
    bool m_bIsInTurn = false; // see CTurn
};
