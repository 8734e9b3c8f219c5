#pragma once
// Which entries of a list are selected, in the order in which the user chose them.

#include "morv0/vector.h"

class CAssetSelection {
public:
    const CUtlVector<int>& GetSelected() const { return m_Selected; }
    bool IsSelected(int index) const { return m_Selected.HasElement(index); }
    // The entry of the last step, from which ranges and the arrow keys go on; -1 for none.
    int GetAnchor() const { return m_nAnchor; }
    void SetMultipleAllowed(bool isAllowed) { m_bAllowMultiple = isAllowed; }

    void SelectSingle(int index);
    void SelectUnlessSelected(int index); // a selected one keeps the others
    void Toggle(int index);
    void SelectRange(int index); // from the anchor, which stays
    void ClearSelection();

private:
    CUtlVector<int> m_Selected;
    int m_nAnchor = -1;
    bool m_bAllowMultiple = true;
};
