// Evaluates one of its children. The choice is kept with the placed smart prop, and a user can change it there.

#include "smartprops/context.h"

#include <numeric>

// Gathers the enabled children whose validity expression holds, lets Pick choose one of them, and
// evaluates that one alone. Pick reads and rewrites the choice in the element's config, so that
// the next evaluation finds the same child by its id, and it applies a user's command to step,
// clear or draw again. When the element is configurable, a handle instance goes into the result
// before the child, even if no child was chosen. Weights and validity come from the criteria
// attached to the children.
class CSmartPropElement_PickOne : public CSmartPropElement_Group {
public:
// Stands after .help in each use, since C++ takes designated initializers only in the order in
// which the members are declared. Only AddHandle reads the fields marked with it, so they change
// nothing while m_bConfigurable is false.
#define HANDLE_SETTING .group = "Handle Settings", .metadata = { {"MPropertyReadonlyExpr", "m_bConfigurable == false"} }
    FIELDS(CSmartPropElement_PickOne)
    FIELD(CSmartPropAttributeChoiceSelectionMode, m_SelectionMode, SmartPropChoiceSelectionMode_t::RANDOM,
          .help = "Specifies how the initial selection of a choice should be handled.")
    FIELD(CSmartPropAttributeBool, m_bConfigurable, true,
          .help = "Should a control to select the specific choice be shown when this prop is placed in Tolmer.")
    FIELD(CSmartPropAttributeVector, m_vHandleOfffset, {}, // documents have this spelling
          .help = "Specifies an offset in the local space of the element to apply to the configuration handle.",
          HANDLE_SETTING)
    FIELD(CSmartPropAttributeColor, m_HandleColor, Color(144, 144, 144, 255),
          .help = "Color to use to display the configuration handle.", HANDLE_SETTING)
    FIELD(CSmartPropAttributeInt, m_HandleSize, 9, .help = "Size of the configuration handle.", HANDLE_SETTING)
    FIELD(ConfigurationHandleShape_t, m_HandleShape, ConfigurationHandleShape_t::SQUARE,
          .help = "Shape of the configuration handle to display.", HANDLE_SETTING)
    END_FIELDS
#undef HANDLE_SETTING

    void Evaluate(CSmartPropEvaluationContext& context, CSmartPropEvaluationResult& result) const override;

private:
    void AddHandle(CSmartPropEvaluationContext& context, CSmartPropEvaluationResult& result) const;
};
CLASS(CSmartPropElement_PickOne, CSmartPropElement_Group, .label = "Select Single Child",
      .help = "An element which selects a single choice from its set of child choices.")

class CSmartPropSelectionCriteria_ChoiceWeight : public CSmartPropSelectionCriteria {
public:
    FIELDS(CSmartPropSelectionCriteria_ChoiceWeight)
    FIELD(CSmartPropAttributeFloat, m_flWeight, 1,
          .help = "Relative weight of this choice, higher weighted choices are more likely to be selected.")
    END_FIELDS
};
CLASS(CSmartPropSelectionCriteria_ChoiceWeight, CSmartPropSelectionCriteria, .label = "Choice Weight",
      .help =
          "Specifies a weighting value which affects that likelyhood of selecting this element which picking a choice.",
      .metadata = {{"MKDataValidGrandParent", "CSmartPropElement_PickOne"}})

class CSmartPropSelectionCriteria_IsValid : public CSmartPropSelectionCriteria {
public:
    FIELDS(CSmartPropSelectionCriteria_IsValid)
    FIELD(CUtlString, m_Expression, {}, .label = "Valid When",
          .help = "Expression to evaluate to determine if this choice is currently valid.",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropAttributeEditor(expression)"}})
    END_FIELDS
};
CLASS(CSmartPropSelectionCriteria_IsValid, CSmartPropSelectionCriteria, .label = "Is Valid",
      .help = "Specifies if this element is currently valid choice.",
      .metadata = {{"MKDataValidGrandParent", "CSmartPropElement_PickOne"}})

namespace {

// Both vectors are filled together: weights[i] belongs to children[i], so an index drawn by weight
// is also the index of the child.
struct Candidates {
    // Borrowed from m_Children, which keeps owning them.
    std::vector<const CSmartPropElement*> children;
    std::vector<float> weights;
};

// The first command that fits wins, so one with an empty path early in the list hides a later one
// for this very element.
SmartPropChoiceCommand_t FindCommand(const CSmartPropEvaluationContext& context) {
    for (const SmartPropConfigurationCommand_t& command : context.m_Input.commands)
        if (command.elementPath.IsEmpty() || command.elementPath == context.m_ElementPath) return command.command;
    return SmartPropChoiceCommand_t::None;
}

// By the stored choice and what the user does with it. Null for no child.
const CSmartPropElement* Pick(CSmartPropEvaluationContext& context, SmartPropChoiceSelectionMode_t mode,
                              bool isConfigurable, const Candidates& candidates) {
    const int count = int(candidates.children.size());
    // Returns before the config is touched: a configurable choice outlasts a time in which no
    // child is valid, and is found again afterwards.
    if (count == 0 && isConfigurable) return nullptr;
    // A reference, so that the assignments below change what is stored.
    SmartPropElementConfig_t& config = context.GetElementConfig();
    const SmartPropChoiceCommand_t command = FindCommand(context);
    const bool isRandom = mode == SmartPropChoiceSelectionMode_t::RANDOM;

    constexpr int noChild = -1;
    int chosen = noChild;
    // A stored "no child" is a choice too: the search is skipped and chosen stays noChild. An id
    // that is no longer among the candidates leaves isStored false, which leads to a new choice.
    bool isStored = config.m_nChoiceValue == SmartPropElementConfig_t::NO_CHILD;
    for (int i = 0; i < count && !isStored; ++i)
        if (candidates.children[i]->m_nElementID == config.m_nChoiceValue) chosen = i, isStored = true;

    const bool isRerolled = command == SmartPropChoiceCommand_t::Reroll;
    // Reroll drops the stored choice here and goes back to the first valid child. For a
    // configurable element that isn't random it leaves the stored choice as it is.
    if ((!isStored || isRerolled) && !isRandom && !isConfigurable) {
        // What is valid chooses, each time anew, until a command steps on from what is shown.
        const bool isStep = command != SmartPropChoiceCommand_t::None && !isRerolled;
        if (count == 0 || !isStep) {
            config.m_nChoiceValue = SmartPropElementConfig_t::UNSET;
            return count == 0 ? nullptr : candidates.children[0];
        }
        // The first child counts as the one shown, so with several children Next goes from 0 to 1.
        // Marking it as stored lets the branches below apply the command instead of choosing
        // afresh.
        chosen = 0, isStored = true;
    }
    // Keeps the remainders below from dividing by 0 and the draw from an empty list. The config
    // stays as it was.
    if (count == 0) return nullptr;

    // Draws only on a reroll or when no usable choice is stored, so a kept choice takes no number
    // from the master stream. Weights 1 and 3 give a draw from 0 to 4.
    if (!isStored || (isRandom && isRerolled)) {
        const float total = std::accumulate(candidates.weights.begin(), candidates.weights.end(), 0.0f);
        chosen = isRandom ? FindWeighted(candidates.weights, context.m_MasterRandomStream.RandomFloat(0, total)) : 0;
    } else if (command == SmartPropChoiceCommand_t::Next) {
        // From noChild this gives (-1 + 1) % count = 0, the first child, and the last child wraps
        // round to the first.
        chosen = (chosen + 1) % count;
    } else if (command == SmartPropChoiceCommand_t::Previous) {
        // Adding count keeps the remainder from being negative: of 3 children, 0 leads to (0 - 1 +
        // 3) % 3 = 2. noChild is raised to 0 first, so it leads to the last child as well.
        chosen = (std::max(chosen, 0) - 1 + count) % count;
    } else if (command == SmartPropChoiceCommand_t::Clear) {
        chosen = noChild;
    }
    const CSmartPropElement* child = chosen == noChild ? nullptr : candidates.children[chosen];
    // A child without an id can't be stored: it would be taken for no child.
    if (!child)
        config.m_nChoiceValue = SmartPropElementConfig_t::NO_CHILD;
    else
        config.m_nChoiceValue = child->m_nElementID == -1 ? SmartPropElementConfig_t::UNSET : child->m_nElementID;
    return child;
}

} // namespace

void CSmartPropElement_PickOne::Evaluate(CSmartPropEvaluationContext& context,
                                         CSmartPropEvaluationResult& result) const {
    Candidates candidates;
    for (const auto& child : m_Children) {
        if (!child || !child->m_bEnabled) continue;
        const auto* validity = child->FindCriterion<CSmartPropSelectionCriteria_IsValid>();
        // A child without the criterion counts as valid.
        if (validity && !context.EvaluateBoolExpression(validity->m_Expression.Get())) continue;
        candidates.children.push_back(child.get());
        candidates.weights.push_back(
            child->GetCriterion<CSmartPropSelectionCriteria_ChoiceWeight>().m_flWeight.GetFloat(context));
    }
    const bool isConfigurable = m_bConfigurable.GetBool(context);
    const CSmartPropElement* child = Pick(context, m_SelectionMode.GetEnumValue(context), isConfigurable, candidates);
    // The handle stays when the choice has been cleared, so the user still has something to step
    // on from.
    if (isConfigurable) AddHandle(context, result);
    if (child) context.EvaluateElement(*child, result);
}

void CSmartPropElement_PickOne::AddHandle(CSmartPropEvaluationContext& context,
                                          CSmartPropEvaluationResult& result) const {
    SmartPropOutputInstance_t& handle = result.AddInstance();
    handle.elementPath = context.m_ElementPath;
    handle.isHandle = true;
    handle.tint = m_HandleColor.GetColor(context);
    handle.transform = context.m_State.transform;
    // The right side is computed with the old position before the assignment replaces it, so the
    // offset follows the element's orientation.
    handle.transform.position = handle.transform.TransformPoint(m_vHandleOfffset.GetVector(context));
    handle.attributes.SetMemberInt("handleType", int(m_HandleShape));
    handle.attributes.SetMemberInt("handleSize", m_HandleSize.GetInt(context));
}
