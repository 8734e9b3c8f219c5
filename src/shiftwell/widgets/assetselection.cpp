/*
 * Changes which entries of a list are selected. Each single step also moves the anchor, from which
 * a later range starts.
 */
#include "shiftwell/widgets/assetselection.h"

#include <algorithm>

void CAssetSelection::SelectSingle(int index) {
    m_Selected = {index};
    m_nAnchor = index;
}

void CAssetSelection::SelectUnlessSelected(int index) {
    if (!IsSelected(index)) m_Selected = {index};
    m_nAnchor = index;
}

void CAssetSelection::Toggle(int index) {
    if (!m_Selected.FindAndRemove(index)) {
        if (!m_bAllowMultiple) m_Selected.clear();
        m_Selected.push_back(index);
    }
    m_nAnchor = index;
}

void CAssetSelection::SelectRange(int index) {
    if (m_nAnchor < 0 || index < 0) return;
    const auto [first, last] = std::minmax(m_nAnchor, index);
    // The range replaces the old selection and is in ascending order, so going from 7 back to 5
    // gives 5, 6, 7.
    m_Selected.clear();
    for (int i = m_bAllowMultiple ? first : last; i <= last; ++i) m_Selected.push_back(i);
}

void CAssetSelection::ClearSelection() {
    m_Selected.clear();
    m_nAnchor = -1;
}
