#pragma once
// The state of one evaluation, which elements and modifiers read and change.

#include "smartprops/evaluate.h"
#include "smartprops/randomstream.h"
#include "smartprops/variablestore.h"

#include <deque>
#include <unordered_set>

// What an element inherits from its parent and hands on to its children. Modifiers change it.
struct SmartPropState_t {
    CTransform transform; // in the world
    Color tint{255, 255, 255, 255};
    uint64_t surfaceMaterial = 0; // of the surface below: the host's handle
    Vector surfaceNormal = Vector(0, 0, 1);
};

// What expressions know of the instance that is being placed.
struct SmartPropInstanceInfo_t {
    int32_t count = 0;
    int32_t index = 0;
    float pathParameter = 0;
    float linearScale = 1;
};

class CSmartPropEvaluationContext final : public IAttributeEvaluationContext {
public:
    explicit CSmartPropEvaluationContext(const SmartPropEvaluationInput_t& input);

    // --- Elements and definitions -----------------------------------------------------------------------

    void EvaluateRoot(const CSmartPropDefinition& definition, CSmartPropEvaluationResult& result);
    void EvaluateElement(const CSmartPropElement& element, CSmartPropEvaluationResult& result);
    // By its number in the current definition.
    void EvaluateNestedDefinition(int32_t reference, CSmartPropEvaluationResult& result);
    // Nothing more will be evaluated: the result is full, or the smart prop is one that would never end.
    bool IsFinished(const CSmartPropEvaluationResult& result) const;
    void AddPathSamples(int count) { m_nPathSamples += count; } // which take time, whatever is placed there
    int GetDepth() const { return int(m_Definitions.size()); }
    int GetMaxDepth() const { return m_nMaxDepth; }

    // --- State ------------------------------------------------------------------------------------------

    SmartPropState_t m_State;
    SmartPropInstanceInfo_t m_InstanceInfo;
    SmartPropElementPath_t m_ElementPath; // of the element that is being evaluated
    CSmartPropRandomStream m_RandomStream{*this};
    CUniformRandomStreamImpl m_MasterRandomStream; // for seeds and choices, which are kept with the smart prop
    const SmartPropEvaluationInput_t& m_Input;

    void ApplyLocally(const CTransform& local) { m_State.transform = ConcatCTransforms(m_State.transform, local); }
    void SaveState(const CUtlString& name) { m_SavedStates[name] = m_State; }
    bool RestoreState(const CUtlString& name); // false when the current definition has saved none of that name

    // --- Spaces -----------------------------------------------------------------------------------------
    // Directions are turned only. Both give 0 for a space that doesn't exist.

    Vector ConvertPoint(SmartPropSpace_t to, SmartPropSpace_t from, const Vector& point) const;
    Vector ConvertDirection(SmartPropSpace_t to, SmartPropSpace_t from, const Vector& direction) const;
    // Read a space and then a point or direction in it, and convert that.
    Vector ReadPoint(SmartPropSpace_t to, const CSmartPropAttributeCoordinateSpace& space,
                     const CEvaluatedAttributeVector& point);
    Vector ReadDirection(SmartPropSpace_t to, const CSmartPropAttributeCoordinateSpace& space,
                         const CEvaluatedAttributeVector& direction);

    // --- Variables --------------------------------------------------------------------------------------

    const KeyValues3& FindVariableValue(const char* name) const override;
    float EvaluateFloatExpression(const char* text) override;
    // Does nothing when no variable has the name.
    template <class T> void SetVariable(const CUtlString& name, const T& value) {
        KeyValues3 stored;
        SetKV3(stored, value);
        SetVariableValue(name, stored);
    }
    void SetVariableValue(const CUtlString& name, const KeyValues3& value);

    // --- What is kept with the smart prop, and the host -------------------------------------------------

    SmartPropElementConfig_t& GetElementConfig();                                         // of the current element
    CSmartPropElementConfigs TakeElementConfigs() { return std::move(m_ElementConfigs); } // after the evaluation
    // At the current transform. Null when the element has one of that name.
    SmartPropLocator_t* AddLocator(SmartPropLocatorType_t type, const CUtlString& name, uint32_t flags);
    SmartPropLocatorConfig_t& GetLocatorConfig(const SmartPropLocator_t& locator);
    CUtlVector<SmartPropLocator_t> GetEditableLocators() const;

    bool Trace(const SmartPropTraceRay_t& ray, SmartPropTraceResult_t& result) const;
    const SmartPropInputShape_t* FindInputShape(std::string_view name) const;

private:
    friend class CSmartPropInstanceScope;
    void EvaluateDefinition(const CSmartPropDefinition& definition, const CSmartPropParameterValues* parameterValues,
                            CSmartPropEvaluationResult& result);
    void ApplyChoices(const CSmartPropRoot& root, const CSmartPropParameterValues& parameterValues);
    bool MayEvaluate(const ClassInfo& info) const;
    const CTransform* FindSpace(SmartPropSpace_t space) const;

    using SavedStates = std::unordered_map<std::string, SmartPropState_t, NoCaseHash, NoCaseEqual>;

    std::vector<const CSmartPropDefinition*> m_Definitions; // those being evaluated, the outermost first
    int m_nEvaluatedElements = 0;                           // and instances
    int m_nPathSamples = 0;
    int m_nMaxDepth = std::numeric_limits<int>::max();
    std::unordered_map<const CSmartPropRoot*, CSmartPropExpressionEvaluator> m_ExpressionEvaluators;
    CSmartPropVariableStore* m_pVariables = nullptr; // of the current definition
    SavedStates m_SavedStates;                       // of the current definition
    CSmartPropElementConfigs m_ElementConfigs;
    std::deque<SmartPropLocator_t> m_Locators; // which never move
    std::unordered_set<SmartPropLocatorKey_t, SmartPropLocatorKey_t::Hash> m_LocatorIndex;
};

// Stands around each instance that an element places of its children.
class CSmartPropInstanceScope {
public:
    CSmartPropInstanceScope(CSmartPropEvaluationContext& context, int32_t pathIndex, int32_t index, int32_t count)
        : m_Context(context), m_Saved(context.m_InstanceInfo) {
        ++context.m_nEvaluatedElements; // also when it has no children to evaluate
        context.m_ElementPath.push_back(pathIndex);
        context.m_InstanceInfo.index = index;
        context.m_InstanceInfo.count = count;
    }
    ~CSmartPropInstanceScope() {
        m_Context.m_ElementPath.pop_back();
        m_Context.m_InstanceInfo = m_Saved;
    }
    CSmartPropInstanceScope(const CSmartPropInstanceScope&) = delete;

private:
    CSmartPropEvaluationContext& m_Context;
    SmartPropInstanceInfo_t m_Saved;
};
