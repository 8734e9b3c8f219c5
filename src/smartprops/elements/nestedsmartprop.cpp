// Evaluates another smart prop as if it were a child.

#include "smartprops/context.h"

// Finds its target in two stages: RegisterReferences turns the name into a number from the table,
// and Evaluate then uses that number alone.
class CSmartPropElement_SmartProp : public CSmartPropElement {
public:
    FIELDS(CSmartPropElement_SmartProp)
    FIELD(CSmartPropResourceName, m_sSmartProp, {},
          .help = "Name of the target smart prop resource (.ksmart) to evaluate.")
    FIELD(
        bool, m_bLocalEvaluationState, true,
        .help =
            "If enabled, any changes made to the evaluation state by the target smart prop (as well as modifiers) will "
            "only apply locally and will not affect the evaluation state of the parent. Disabling this will allow "
            "modifications to the evaluation state by the referenced smart prop to apply the current state of the of "
            "the parent. For example if the referenced smart prop applies a transform and you want the transform to "
            "affect the elements in the parent after this element, then you should disable local evaluation state.")
    END_FIELDS

    void RegisterReferences(CSmartPropReferenceTable& table) override {
        // Must run before Evaluate. A name changed afterwards has no effect on evaluation until
        // this runs again.
        m_nReference = table.GetOrAddReference(m_sSmartProp);
    }
    // Only reports the setting. Evaluate does the same either way, so keeping the state local is
    // up to whoever asks.
    bool UsesLocalEvaluationState() const override { return m_bLocalEvaluationState; }
    void Evaluate(CSmartPropEvaluationContext& context, CSmartPropEvaluationResult& result) const override {
        context.EvaluateNestedDefinition(m_nReference, result);
    }

private:
    // Stays -1 until RegisterReferences has run.
    int32_t m_nReference = -1;
};
CLASS(CSmartPropElement_SmartProp, CSmartPropElement, .label = "Smart Prop",
      .help = "Evaluates a specified smart prop as a child of the current element.",
      .metadata = {{"MKDataOutlinerAssetNameExpr", "m_sSmartProp"}})
