/*
 * Supplies the rows of two enums, the text for a comparison, and the editor attributes of a number
 * that is either fixed or follows a parameter, which the class registration at the end picks up
 * through its reflect hook.
 */
#include "animgraphdoclib/attributes.h"

#include "animgraphdoclib/floatvalue.h"
#include "animgraphdoclib/parametermanager.h"

ENUM_ROWS(Comparison_t, COMPARISONS)

const char* GetComparisonString(Comparison_t comparison) {
    // COMPARISON_COUNT has a row too, but its label is null, so 6 ends at the fallback just like a
    // number without a row.
    for (const EnumRow& row : enumInfo_Comparison_t.rows)
        if (row.value == int64_t(comparison) && row.label) return row.label;
    return "__UNKNOWN__";
}

// --- Numbers that are fixed or follow a parameter -------------------------------------------------------

ENUM_ROWS(EAnimValueSource, ANIM_FLOAT_SOURCES)

static void ReflectFloatValue(Reflection::CTypeInfo& type) {
    type.ShowFirst({"valueSource"});
    for (const char* name : {"valueSource", "constVal", "param"})
        type.FindField(name)->AddAttribute(Attribute::UI::Embed());
    type.FindField("valueSource")->AddAttribute(Attribute::UI::RefreshObjectOnChange());
    // The two Hidden conditions are opposites, which is why a change of valueSource has to refresh
    // the object.
    type.FindField("constVal")->AddAttribute(Attribute::UI::Hidden(&CFloatAnimValue::IsParameter));
    type.FindField("param")->AddAttribute(Attribute::UI::Hidden(&CFloatAnimValue::IsConstant));
    type.FindField("param")->AddAttribute(
        Attribute::UI::AnimGraph::EditParameter({.type = AnimParamType_t::ANIMPARAM_FLOAT, .filterFlags = 6}));
}
REFLECTED_CLASS(CFloatAnimValue, Reflection::Object, .label = "Value", .storesClassName = true,
                .reflect = ReflectFloatValue)
