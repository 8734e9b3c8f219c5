// Modifiers that stop an element unless a condition holds.

#include "morv0/mathfn.h"
#include "smartprops/context.h"

// Decides for an element whether its evaluation goes on. Each struct here answers through Apply,
// where true stops the element and false lets it continue, so the conditions are written in the
// negative. What they test comes from the evaluation context: its expressions and variables, its
// random stream, and the surface normal and material held in m_State. The filters write nothing to
// m_State, though the probability one can advance the random stream that the whole evaluation
// shares. The macro registers a struct under the common label prefix and group.
#define FILTER(Class, name, description)                                                                               \
    CLASS(Class,                                                                                                       \
          CSmartPropFilter,                                                                                            \
          .label = "Filter: " name,                                                                                    \
          .help = description,                                                                                         \
          .metadata = {{"MKDataClassGroup", "Filter"}})

struct CSmartPropFilter_Expression : CSmartPropFilter {
    FIELDS(CSmartPropFilter_Expression)
    FIELD(CUtlString, m_Expression, {},
          .metadata = {{"MPropertyAttributeEditor", "SmartPropAttributeEditor(expression)"}})
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        return !context.EvaluateBoolExpression(m_Expression.Get());
    }
};
FILTER(CSmartPropFilter_Expression, "Expression",
       "Evaluates the specified expression, if the result of the expression is false evaluation of the element is "
       "stopped.")

struct CSmartPropFilter_Probability : CSmartPropFilter {
    FIELDS(CSmartPropFilter_Probability)
    FIELD(CSmartPropAttributeFloat, m_flProbability, 0.5f,
          .help = "0.0 to 1.0 value indicating the probability of this element being evaluated. Where a value of 0 "
                  "means the element will never be evaluated and 1.0 means it will always be evaluated")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        const float probability = m_flProbability.GetFloat(context);
        // Values of 1 and above, and of 0 and below, are settled without a draw. They leave the
        // random stream where it was, so random choices made later don't depend on such a filter
        // being there.
        if (probability >= 1) return false;
        // Written as !(probability > 0) so that a NaN stops the element too. With 0.25, a draw of
        // 0.6 gives true and stops it, while a draw of 0.1 gives false and lets it go on.
        return !(probability > 0) || probability < context.m_RandomStream.RandomUnitFloat();
    }
};
FILTER(CSmartPropFilter_Probability, "Probability",
       "Causes the parent element to only be evaluated with a specified random probability.")

struct CSmartPropFilter_SurfaceAngle : CSmartPropFilter {
    FIELDS(CSmartPropFilter_SurfaceAngle)
    FIELD(CSmartPropAttributeFloat, m_flSurfaceSlopeMin, {},
          .help = "Minimum slope on which the target will be placed. Slope is a [ 0, 180 ] value of the surface normal "
                  "rotation from up such that 0 is a horizontal surface (floor), 90 is a vertical surface (wall), 180 "
                  "is horizontal upside down surface (ceiling).")
    FIELD(CSmartPropAttributeFloat, m_flSurfaceSlopeMax, 180,
          .help = "Maximum slope on which the target will be placed.")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        const float min = m_flSurfaceSlopeMin.GetFloat(context), max = m_flSurfaceSlopeMax.GetFloat(context);
        // The full range accepts any slope, so the element passes even when the state holds no
        // usable normal.
        if (!(min > 0) && max >= 180) return false; // needs no surface
        const float z = context.m_State.surfaceNormal.z;
        // Without the upper clamp, a z that rounding took just above 1 would fail on a flat floor
        // with a minimum of 0.
        const float slope = z >= -1 ? std::min(z, 1.0f) : -1; // its cosine; -1 also for what is no number
        // A cosine falls as its angle grows, so the comparisons are turned round. With 0 to 45
        // degrees the lower bound is about 0.707: a wall (z = 0) is stopped, a floor (z = 1)
        // passes.
        return slope < K_cosf(max * kDegreesToRadians) || slope > K_cosf(min * kDegreesToRadians);
    }
};
FILTER(CSmartPropFilter_SurfaceAngle, "Surface Angles",
       "Allows the parent element to be conditionally evaluated base on the current surface angle. The surface angle "
       "is set based on the initial placement of the smart prop object, but can also be updated by the Trace to "
       "Surface modifier.")

struct CSmartPropFilter_SurfaceProperties : CSmartPropFilter {
    FIELDS(CSmartPropFilter_SurfaceProperties)
    FIELD(CUtlVector<CUtlString>, m_AllowedSurfaceProperties, {},
          .help = "List of surface properties on which this element is valid. If empty element is not restricted to "
                  "any specific surfaces.")
    FIELD(CUtlVector<CUtlString>, m_DisallowedSurfaceProperties, {},
          .help = "List of surface properties on which this element is not valid. If empty element is not restricted "
                  "to any specific surfaces.")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        if (m_AllowedSurfaceProperties.IsEmpty() && m_DisallowedSurfaceProperties.IsEmpty()) return false;
        const uint64_t material = context.m_State.surfaceMaterial;
        CUtlString property;
        // The property stays empty when there is no material or no evaluator to ask.
        if (material && context.m_Input.evaluator) property = context.m_Input.evaluator->GetSurfaceProperty(material);
        // An empty property matches no entry, so an unknown surface passes the disallowed list but
        // fails an allowed list that has entries.
        auto holdsProperty = [&](const CUtlVector<CUtlString>& list) {
            return !property.IsEmpty() && std::ranges::any_of(list, [&](const CUtlString& entry) {
                return K_stricmp_fast(entry, property) == 0;
            });
        };
        // The disallowed list wins when a property is in both.
        return holdsProperty(m_DisallowedSurfaceProperties) ||
               (!m_AllowedSurfaceProperties.IsEmpty() && !holdsProperty(m_AllowedSurfaceProperties));
    }
};
FILTER(CSmartPropFilter_SurfaceProperties, "Surface Properties",
       "Allows the parent element to be conditionally evaluated based on surface properties.")

struct CSmartPropFilter_VariableValue : CSmartPropFilter {
    FIELDS(CSmartPropFilter_VariableValue)
    FIELD(CSmartPropVariableComparison, m_VariableComparison)
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        return !m_VariableComparison.Holds(context.FindVariableValue(m_VariableComparison.m_Name.Get()));
    }
};
FILTER(CSmartPropFilter_VariableValue, "Variable Value",
       "Compares the current value of a variable to the specified value. If the comparison is false the element "
       "evaluation is stopped.")
