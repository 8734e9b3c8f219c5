// Evaluates its children several times at the same place, each time with other random numbers.

#include "smartprops/context.h"

// Runs the inherited group once per instance, each in a scope of its own, until the count is
// reached, the stop expression holds or the context reports the result as finished.
class CSmartPropElement_PlaceMultiple : public CSmartPropElement_Group {
public:
    FIELDS(CSmartPropElement_PlaceMultiple)
    FIELD(CSmartPropAttributeInt, m_nCount, 1,
          .help = "Number of instances of this object and its children to be placed.")
    FIELD(CUtlString, m_Expression, {}, .label = "Stop When",
          .help = "Stop placing copies of the children when this expression evaluates to true.",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropAttributeEditor(expression)"}})
    END_FIELDS

    void Evaluate(CSmartPropEvaluationContext& context, CSmartPropEvaluationResult& result) const override {
        const int count = m_nCount.GetInt(context);
        for (int i = 0; i < count && !context.IsFinished(result); ++i) {
            const CSmartPropInstanceScope scope(context, i, i, count);
            // Tested inside the scope, so it is evaluated for this instance, and before the
            // children: if it holds at i = 0, nothing is placed. An empty expression never stops
            // the loop.
            if (!m_Expression.IsEmpty() && context.EvaluateBoolExpression(m_Expression.Get())) return;
            CSmartPropElement_Group::Evaluate(context, result);
        }
    }
};
CLASS(CSmartPropElement_PlaceMultiple, CSmartPropElement_Group, .label = "Place Multiple",
      .help = "An element which places multiple instances of its child elements.")
