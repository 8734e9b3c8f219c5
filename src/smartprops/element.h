#pragma once
// The elements that a smart prop is made of.
//
// A definition is a tree of elements. Each first runs its modifiers, which move, colour or reject it, and then does its
// own work: it places a model, evaluates its children once or many times, or evaluates another smart prop. A parent
// that chooses among its children reads their selection criteria.

#include "schemalib/decl.h"
#include "smartprops/variables.h"

#include <memory>

class CSmartPropEvaluationContext;
class CSmartPropEvaluationResult;
class CSmartPropReferenceTable;

// Whether a class is one that only a host with experimental smart props evaluates.
bool IsExperimental(const ClassInfo& info);

// An operation on the state of the evaluation, or a filter.
class CSmartPropModifier {
public:
    virtual ~CSmartPropModifier() = default;
    FIELDS(CSmartPropModifier)
    FIELD(bool, m_bEnabled, true, .metadata = {{"MKDataEnableKey"}, {"MPropertySuppressField"}})
    END_ROOT

    // True stops the element: neither the modifiers behind this one nor the element itself are evaluated.
    virtual bool Apply(CSmartPropEvaluationContext& context) const = 0;
    virtual void GetLocatorNames(CUtlVector<CUtlString>&) const {}
    virtual void GetSavedStateNames(CUtlVector<CUtlString>&) const {}
};
class CSmartPropOperation : public CSmartPropModifier {
public:
    FIELDS(CSmartPropOperation)
    END_FIELDS
};
class CSmartPropTransformOperation : public CSmartPropOperation {
public:
    FIELDS(CSmartPropTransformOperation)
    END_FIELDS
};
class CSmartPropFilter : public CSmartPropModifier {
public:
    FIELDS(CSmartPropFilter)
    END_FIELDS
};

// What a parent wants to know of a child before it chooses it.
class CSmartPropSelectionCriteria {
public:
    virtual ~CSmartPropSelectionCriteria() = default;
    FIELDS(CSmartPropSelectionCriteria)
    END_ROOT

protected:
    CSmartPropSelectionCriteria() = default;
};

class CSmartPropElement {
public:
    virtual ~CSmartPropElement() = default;
    FIELDS(CSmartPropElement)
    FIELD(int32_t, m_nElementID, -1,
          .metadata = {{"MPropertySuppressField"}, {"MKDataUniqueMonotonicInt", "_editor/next_element_id"}})
    FIELD(bool, m_bEnabled, true,
          .help = "Is this element enabled? If not enabled, this element will not be evaluted and will have no effect "
                  "on the result.",
          .metadata = {{"MKDataEnableKey"}, {"MPropertySortPriority", 10}})
    FIELD(CUtlVector<std::unique_ptr<CSmartPropSelectionCriteria>>, m_SelectionCriteria, {},
          .label = "Selection Criteria", .metadata = {{"MKDataPromoteField", 2}})
    FIELD(CUtlVector<std::unique_ptr<CSmartPropModifier>>, m_Modifiers, {}, .label = "Modifiers",
          .metadata = {{"MKDataPromoteField", 2}})
    END_ROOT

    // Null where a document held something else than an element.
    virtual std::span<const std::unique_ptr<CSmartPropElement>> GetChildren() const { return {}; }
    void GetLocatorNames(CUtlVector<CUtlString>& names) const;
    void GetSavedStateNames(CUtlVector<CUtlString>& names) const;
    // Removes what could not be read from modifiers and children.
    virtual void RemoveEmptyEntries();

    // The name of the path that it wants from the host; null for none.
    virtual const char* GetPathInput() const { return nullptr; }
    virtual void RegisterReferences(CSmartPropReferenceTable&) {}

    // Whether changes of position, colour and so on end with the element.
    virtual bool UsesLocalEvaluationState() const { return true; }
    virtual void Evaluate(CSmartPropEvaluationContext& context, CSmartPropEvaluationResult& result) const = 0;

    // The first criterion of a class, or one with its defaults.
    template <class Criterion> const Criterion& GetCriterion() const {
        static const Criterion defaults;
        const Criterion* found = FindCriterion<Criterion>();
        return found ? *found : defaults;
    }
    template <class Criterion> const Criterion* FindCriterion() const {
        for (const auto& criterion : m_SelectionCriteria)
            if (auto* found = dynamic_cast<const Criterion*>(criterion.get())) return found;
        return nullptr;
    }
};

// Evaluates all its children.
class CSmartPropElement_Group : public CSmartPropElement {
public:
    FIELDS(CSmartPropElement_Group)
    FIELD(CUtlVector<std::unique_ptr<CSmartPropElement>>, m_Children, {}, .label = "Children",
          .help = "List of child elements which will appear if this element appears",
          .metadata = {{"MKDataPromoteField", 1}})
    FIELD(CUtlString, m_sLabel, {}, .label = "Label",
          .help = "Optional text that will appear in the outliner to help organize Smart Prop elements and communicate "
                  "their purpose to other users.")
    END_FIELDS

    std::span<const std::unique_ptr<CSmartPropElement>> GetChildren() const override { return m_Children; }
    void RemoveEmptyEntries() override;
    void Evaluate(CSmartPropEvaluationContext& context, CSmartPropEvaluationResult& result) const override;
};

// Its modifiers act on everything that its parent evaluates after it.
class CSmartPropElement_ModifyState : public CSmartPropElement {
public:
    FIELDS(CSmartPropElement_ModifyState)
    FIELD(CUtlString, m_sLabel, {}, .label = "Label",
          .help = "Optional text that will appear in the outliner to help organize Smart Prop elements and communicate "
                  "their purpose to other users.")
    END_FIELDS

    bool UsesLocalEvaluationState() const override { return false; }
    void Evaluate(CSmartPropEvaluationContext&, CSmartPropEvaluationResult&) const override {}
};
