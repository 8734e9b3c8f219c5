/*
 * Turns the conditions of a transition into the text of one boolean expression and describes their
 * classes to the editor. The text is built from the inside out: each condition returns its own
 * expression, groups join those of their parts with && or ||, and a list joins what it gets with
 * &&. A condition that can't be expressed returns an empty optional. A group passes that on to
 * whatever holds it, while a plain list only leaves the condition out.
 */
#include "animgraphdoclib/statemachine/conditions.h"

#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/factories.h"
#include "animgraphdoclib/unknownclasses.h"
#include "reflection/attributes.h"

static void ReflectList(Reflection::CTypeInfo& type) {
    using List = CAnimGraphDoc_ConditionContainer;
    // The field is found by its published name, not by that of the member, so the two have to
    // change together.
    type.FindField("conditions")
        ->AddAttribute(
            Attribute::ArrayOperator({&List::GetConditionTypes, &List::AddCondition, &List::RemoveCondition}));
}
static void ReflectCondition(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::Icon({"game:tools/images/animgraph_editor/animgraph_condition_base.png", true}));
}
static void ReflectGroup(Reflection::CTypeInfo& type) { type.AddAttribute(Attribute::UI::AutoExpand()); }

REFLECTED_CLASS(CAnimGraphDoc_ConditionContainer, Reflection::Object, .storesClassName = true, .reflect = ReflectList)
REFLECTED_CLASS(CAnimGraphDoc_Condition, Reflection::Object, KEEPS_STORED_FORM(CAnimGraphDoc_Condition),
                .reflect = ReflectCondition)
REFLECTED_CLASS(CAnimGraphDoc_AndCondition, CAnimGraphDoc_Condition, .label = "AND Condition",
                .icon = "game:tools/images/animgraph_editor/animgraph_icon_condition_and.png",
                .bases = BASES(CAnimGraphDoc_AndCondition, CAnimGraphDoc_Condition, CAnimGraphDoc_ConditionContainer),
                .reflect = ReflectGroup)
REFLECTED_CLASS(CAnimGraphDoc_OrCondition, CAnimGraphDoc_Condition, .label = "OR Condition",
                .icon = "game:tools/images/animgraph_editor/animgraph_icon_condition_or.png",
                .bases = BASES(CAnimGraphDoc_OrCondition, CAnimGraphDoc_Condition, CAnimGraphDoc_ConditionContainer),
                .reflect = ReflectGroup)

class CAnimGraphDoc_UnknownCondition final : public CAnimGraphDoc_Condition {
public:
    UNKNOWN_OBJECT(CAnimGraphDoc_UnknownCondition)
    std::optional<std::string> BuildExpression(CAnimGraphDoc_CompileContext& context,
                                               const CAnimGraphDoc_StateTransition*) const override {
        // The comma reports first and then returns nothing, so a list skips this condition and a
        // group around it has no expression either.
        return context.Error(this, "This version doesn't know its type, so that it is left out"), std::nullopt;
    }
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override { CollectUnknownIDs(*this, used); }
};
UNKNOWN_CLASS(CAnimGraphDoc_UnknownCondition, CAnimGraphDoc_Condition)

std::optional<Color> CAnimGraphDoc_Condition::GetColor() const {
    auto* color = GetTypeInfo().FindAttribute<Attribute::Color>();
    // The colour belongs to the class, not the object. Without the attribute the answer is opaque
    // black rather than an empty optional.
    return color ? color->m_Value : Color{0, 0, 0, 255};
}

// --- Lists ----------------------------------------------------------------------------------------------

CAnimGraphDoc_Condition* CAnimGraphDoc_ConditionContainer::AddCondition(const char* className) {
    // GetOwner is the list's own here, which a group sets in LinkParts.
    return AddPart(m_conditions, g_AnimGraphDocConditionFactory.Create(className), GetOwner());
}
void CAnimGraphDoc_ConditionContainer::RemoveCondition(CAnimGraphDoc_Condition* condition) {
    // The list may hold null entries, and a null argument would remove the first of them.
    if (condition) m_conditions.FindAndRemove(condition);
}
std::vector<const Reflection::CTypeInfo*> CAnimGraphDoc_ConditionContainer::GetConditionTypes(bool) const {
    return g_AnimGraphDocConditionFactory.GetRegisteredTypes(false);
}

static void AppendExpression(std::string& text, const char* op, const std::string& expression) {
    // The parentheses keep operators inside a condition from mixing with those between conditions:
    // "a || b" and "c" become "(a || b) && (c)".
    if (!text.empty()) text += op;
    text += "(" + expression + ")";
}

std::string CAnimGraphDoc_ConditionContainer::BuildExpression(CAnimGraphDoc_CompileContext& context,
                                                              const CAnimGraphDoc_StateTransition* transition) const {
    if (m_conditions.IsEmpty()) return "true";
    std::string text;
    // A null entry counts as a condition without an expression. From "a", nothing and "b" comes
    // "(a) && (b)".
    for (const CSmartPtr<CAnimGraphDoc_Condition>& condition : m_conditions)
        if (const auto expression = condition ? condition->BuildExpression(context, transition) : std::nullopt)
            AppendExpression(text, " && ", *expression);
    return text.empty() ? "false" : text;
}

std::optional<std::string>
CAnimGraphDoc_ConditionContainer::JoinExpressions(const char* op, CAnimGraphDoc_CompileContext& context,
                                                  const CAnimGraphDoc_StateTransition* transition) const {
    if (m_conditions.IsEmpty()) return "true";
    std::string text;
    for (const CSmartPtr<CAnimGraphDoc_Condition>& condition : m_conditions) {
        const auto expression = condition ? condition->BuildExpression(context, transition) : std::nullopt;
        // The conditions after this one are no longer asked, so they report nothing.
        if (!expression) return std::nullopt;
        AppendExpression(text, op, *expression);
    }
    return "(" + text + ")";
}
