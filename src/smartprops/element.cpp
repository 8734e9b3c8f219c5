/*
 * Registers the base classes of the smart prop tree and holds what elements do alike: they pass
 * questions about names on to their modifiers, drop unreadable entries and, in a group, evaluate
 * their children. Modifiers and children can be null until RemoveEmptyEntries has run, so the
 * loops over them check for it.
 */
#include "smartprops/element.h"

#include "smartprops/context.h"
#include "smartprops/nodemetadata.h"

#include <cstring>

CLASS(CSmartPropModifier, void, .metadata = {NODE_METADATA})
CLASS(CSmartPropOperation, CSmartPropModifier)
CLASS(CSmartPropTransformOperation, CSmartPropOperation)
CLASS(CSmartPropFilter, CSmartPropModifier, .metadata = {{"MKDataNodeTintColor", 0xffd8d8ff}})
CLASS(CSmartPropSelectionCriteria, void, .metadata = {NODE_METADATA})
CLASS(CSmartPropElement, void, .label = "Smart Prop Element", .metadata = {NODE_METADATA})
CLASS(CSmartPropElement_Group, CSmartPropElement, .label = "Group",
      .help = "A group of elements that will all be evaulated.", .metadata = {{"MKDataOutlinerLabelExpr", "m_sLabel"}})
CLASS(CSmartPropElement_ModifyState, CSmartPropElement, .label = "Apply Modifiers",
      .help = "An element which is used to apply a set of modifiers to the state of its parent.",
      .metadata = {{"MPropertySuppressBaseClassField", "m_bRestoreState"}, {"MKDataOutlinerLabelExpr", "m_sLabel"}})

bool IsExperimental(const ClassInfo& info) {
    for (const Metadata& entry : info.options.metadata)
        if (entry.name && std::strcmp(entry.name, "MKDataExperimentalNodeSet") == 0) return true;
    // The mark is inherited: a class is experimental if one above it is.
    return info.base && IsExperimental(*info.base);
}

void CSmartPropElement::GetLocatorNames(CUtlVector<CUtlString>& names) const {
    // Disabled modifiers are asked as well.
    for (const auto& modifier : m_Modifiers)
        if (modifier) modifier->GetLocatorNames(names);
}

void CSmartPropElement::GetSavedStateNames(CUtlVector<CUtlString>& names) const {
    for (const auto& modifier : m_Modifiers)
        if (modifier) modifier->GetSavedStateNames(names);
}

void CSmartPropElement::RemoveEmptyEntries() { std::erase(m_Modifiers, nullptr); }

void CSmartPropElement_Group::RemoveEmptyEntries() {
    CSmartPropElement::RemoveEmptyEntries();
    // Only the direct children are looked at; empty entries inside them stay until it is called on
    // them too.
    std::erase(m_Children, nullptr);
}

void CSmartPropElement_Group::Evaluate(CSmartPropEvaluationContext& context, CSmartPropEvaluationResult& result) const {
    // Order matters, since a CSmartPropElement_ModifyState acts on the children behind it.
    for (const auto& child : m_Children)
        if (child) context.EvaluateElement(*child, result);
}
