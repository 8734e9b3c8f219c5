/*
 * Describes a component whose items each tie an input parameter to an output parameter, with
 * damping between them. An item has one pair of fields for floats and one for vectors. Its value
 * type decides which pair can be edited and which one GetInput and GetOutput return, so code that
 * handles items should ask those two and not read the fields.
 */
#pragma once
// Parameters that follow others at a limited speed.

#include "animgraph/movement/damping.h"
#include "animgraphdoclib/component.h"

// Float has the value 0, so an item whose type is value-initialised starts as a float item.
#define DAMPED_VALUE_TYPES(ROW) ROW(FloatParameter, 0, "Float") ROW(VectorParameter, 1, "Vector")
ENUM(DampedValueType, int32_t, DAMPED_VALUE_TYPES)

struct CDampedValueItem {
    // The In fields offer parameters of the item's type, while the Out fields ask for the private
    // kind, as the component has to write to them.
    FIELDS(CDampedValueItem)
    FIELD(DampedValueType, m_valueType, {}, .label = "Value Type", .changed = CHANGED(2))
    FIELD(AnimParamID, m_floatParamIn, {}, .label = "Parameter In", .state = STATE(self.IsFloat() ? Editable : Hidden),
          .metadata = {{"MPropertyAttributeChoiceName", "FloatParameter"}})
    FIELD(AnimParamID, m_floatParamOut, {}, .label = "Parameter Out",
          .state = STATE(self.IsFloat() ? Editable : Hidden),
          .metadata = {{"MPropertyAttributeChoiceName", "PrivateFloatParameter"}})
    FIELD(AnimParamID, m_vectorParamIn, {}, .label = "Parameter In",
          .state = STATE(self.IsVector() ? Editable : Hidden),
          .metadata = {{"MPropertyAttributeChoiceName", "VectorParameter"}})
    FIELD(AnimParamID, m_vectorParamOut, {}, .label = "Parameter Out",
          .state = STATE(self.IsVector() ? Editable : Hidden),
          .metadata = {{"MPropertyAttributeChoiceName", "PrivateVectorParameter"}})
    FIELD(CAnimInputDamping, m_damping, {}, .label = "Damping")
    END_FIELDS

    bool IsFloat() const { return m_valueType == DampedValueType::FloatParameter; }
    bool IsVector() const { return m_valueType == DampedValueType::VectorParameter; }
    // A type that is neither float nor vector gives an empty ID, so a bad value doesn't fall back
    // to one of the pairs.
    AnimParamID GetInput() const { return IsFloat() ? m_floatParamIn : IsVector() ? m_vectorParamIn : AnimParamID(); }
    AnimParamID GetOutput() const {
        return IsFloat() ? m_floatParamOut : IsVector() ? m_vectorParamOut : AnimParamID();
    }
};

class CDampedValueComponent final : public CAnimGraphDoc_Component {
public:
    FIELDS(CDampedValueComponent)
    FIELD(CUtlString, m_name, {}, .label = "Name")
    FIELD(CUtlVector<CDampedValueItem>, m_items, {}, .label = "Items", .metadata = {{"MPropertyAutoExpandSelf"}})
    END_FIELDS

    CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext& context) const override;
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override; // those of the chosen type
};
