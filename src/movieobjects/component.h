#pragma once
// Selections of the parts of a mesh: vertices, faces or whatever has numbers.

#include "datamodel/element.h"

#include <optional>

class CDmeComponent : public CDmElement {
    FIELDS(CDmeComponent)
    FIELD(CDmMemberVar<int32_t>, m_nComponentType, -1, .key = "componentType") // 0 or 1; all others are no type
    FIELD(CDmMemberVar<bool>, m_bComplete, false, .key = "complete")
    END_FIELDS

    virtual int Count() const { return 0; }
    virtual void Clear() { m_bComplete = false; }
    bool IsEqual(const CDmeComponent& other) const; // in type, count and completeness
};

class CDmeSingleIndexedComponent : public CDmeComponent {
    FIELDS(CDmeSingleIndexedComponent)
    FIELD(CDmMemberVar<int32_t>, m_nCompleteCount, 0, .key = "completeCount") // a complete one has all numbers below
    FIELD(CDmMemberArray<int32_t>, m_Components, {}, .key = "components")
    FIELD(CDmMemberArray<float>, m_Weights, {}, .key = "weights") // of each; 1 where there is none
    END_FIELDS

    struct Component {
        int index;
        float weight;
    };
    std::optional<Component> GetComponent(int i) const; // from 0 to Count()
    int Count() const override { return m_bComplete ? m_nCompleteCount.Get() : m_Components.Count(); }
    void Clear() override;
};
