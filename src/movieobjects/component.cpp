/*
 * Compares selections of mesh parts and reads their entries as pairs of index and weight, whether
 * the numbers are listed or implied by completeness.
 */
#include "movieobjects/component.h"

#include "movieobjects/elementlinks.h"

ELEMENT_CLASS(CDmeComponent, CDmElement)
ELEMENT_CLASS(CDmeSingleIndexedComponent, CDmeComponent)

bool CDmeComponent::IsEqual(const CDmeComponent& other) const {
    const auto typeOf = [](const CDmeComponent& component) {
        const int32_t type = component.m_nComponentType;
        return type == 0 || type == 1 ? type : -1;
    };
    return typeOf(*this) == typeOf(other) && Count() == other.Count() && m_bComplete == other.m_bComplete;
}

std::optional<CDmeSingleIndexedComponent::Component> CDmeSingleIndexedComponent::GetComponent(int i) const {
    if (i < 0 || i >= Count()) return {};
    // The arrays aren't read here: entry 3 of a complete selection of 5 is index 3 with weight 1.
    if (m_bComplete) return Component{i, 1};
    return Component{m_Components[i], i < m_Weights.Count() ? m_Weights[i] : 1};
}

void CDmeSingleIndexedComponent::Clear() {
    CDmeComponent::Clear();
    m_nCompleteCount = 0;
    m_Components.RemoveAll();
    m_Weights.RemoveAll();
}
