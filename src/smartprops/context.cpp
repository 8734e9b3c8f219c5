/*
 * Walks a smart prop's tree of elements and gathers the result, along with the locators and
 * element configs that go with it. EvaluateSmartProp makes a context, runs EvaluateRoot and then
 * moves the configs out, so a context serves one evaluation. Control passes from
 * EvaluateDefinition through EvaluateElement into the element's own Evaluate, and comes back
 * through EvaluateNestedDefinition where definitions refer to others. m_State and m_ElementPath
 * are changed in place on the way down and put back on the way up, so pushes and pops must stay
 * paired.
 */
#include "smartprops/context.h"

#include <algorithm>

// Elements nest within one another across definitions. Each takes a part of the thread's stack.
static constexpr int kMaxPathLength = 8192;
// A definition that refers to itself twice doubles with each level, even if it places nothing.
static constexpr int kMaxElements = 1 << 22;
static constexpr int kMaxPathSamples = 50'000'000;

// Keeps a reference to the input, which must outlive the context, but works on its own copy of the
// configs.
CSmartPropEvaluationContext::CSmartPropEvaluationContext(const SmartPropEvaluationInput_t& input) : m_Input(input) {
    if (input.elementConfigs) m_ElementConfigs = *input.elementConfigs;
    m_ElementConfigs.ClearUsed();
    // An element that has lost its seed must not get that of another one, nor its old one.
    uint32_t seed = uint32_t(input.startSeed);
    // Unsigned, so that overflow wraps. Start seed 5 with kept seeds 7 and 9 gives 5 * 31 + 7 =
    // 162, then 162 * 31 + 9 = 5031; without the 9 it stays 162.
    for (const SmartPropElementConfig_t& config : m_ElementConfigs.GetAll())
        if (config.m_nRandomSeed != SmartPropElementConfig_t::UNSET) seed = seed * 31 + uint32_t(config.m_nRandomSeed);
    m_MasterRandomStream.SetSeed(int(seed));
}

SmartPropEvaluation_t EvaluateSmartProp(const CSmartPropDefinition& definition,
                                        const SmartPropEvaluationInput_t& input) {
    SmartPropEvaluation_t evaluation;
    CSmartPropEvaluationContext context(input);
    context.EvaluateRoot(definition, evaluation.result);
    evaluation.elementConfigs = context.TakeElementConfigs();
    // A skipped element had no chance to ask for its configs. Marking them here keeps them from
    // looking like leftovers of elements that are gone.
    for (const SmartPropElementConfig_t& config : evaluation.elementConfigs.GetAll())
        if (!config.m_bUsed && evaluation.result.IsInSkippedElement(config.m_ElementPath))
            evaluation.elementConfigs.Find(config.m_ElementPath)->m_bUsed = true;
    evaluation.locators = context.GetEditableLocators();
    return evaluation;
}

// --- Definitions ----------------------------------------------------------------------------------------

void CSmartPropEvaluationContext::EvaluateRoot(const CSmartPropDefinition& definition,
                                               CSmartPropEvaluationResult& result) {
    m_RandomStream.EndElement();
    SmartPropTraceResult_t ground;
    // Starts 100 units above the object, so that ground slightly higher than its origin is still
    // met from above: for z = 50 the ray sets out at z = 150. It follows the world's z axis,
    // however the object is turned.
    Trace({m_Input.objectTransform.position + Vector(0, 0, 100),
           Vector(0, 0, -1),
           200,
           TRACE_IGNORE_TOOL_MATERIALS | TRACE_IGNORE_SKY | TRACE_IGNORE_NO_DRAW | TRACE_IGNORE_ENTITIES},
          ground);
    m_State = {m_Input.objectTransform, m_Input.tint, ground.surfaceMaterial, ground.normal};
    EvaluateDefinition(definition, m_Input.parameterValues, result);
}

// The number counts within the innermost definition, so the same one may mean something else in
// another. Nested definitions get no parameter values, and so no choices are applied to them.
void CSmartPropEvaluationContext::EvaluateNestedDefinition(int32_t reference, CSmartPropEvaluationResult& result) {
    if (m_Definitions.empty()) return;
    const CSmartPropDefinition* definition = m_Definitions.back()->GetChildDefinition(reference);
    if (!definition) return result.AddSkippedElement(m_ElementPath);
    // What is being edited stands for its own file, also where others refer to that.
    const CSmartPropDefinition& outermost = *m_Definitions.front();
    // Without the test for an empty name, an unnamed outermost definition would replace any nested
    // one that has no name either.
    if (!outermost.GetName().IsEmpty() && definition->GetName() == outermost.GetName()) definition = &outermost;
    EvaluateDefinition(*definition, nullptr, result);
}

void CSmartPropEvaluationContext::EvaluateDefinition(const CSmartPropDefinition& definition,
                                                     const CSmartPropParameterValues* parameterValues,
                                                     CSmartPropEvaluationResult& result) {
    // Tested before the push: with a limit of 3, definitions enter at depths 0, 1 and 2, and a
    // fourth returns here. The outermost passes because the limit is still the largest int.
    if (GetDepth() >= m_nMaxDepth) return;
    const CSmartPropRoot& root = definition.GetRoot();
    SavedStates outerStates;
    outerStates.swap(m_SavedStates);
    CSmartPropVariableStore* outerVariables = m_pVariables;
    // An evaluator is built on the first visit to a root and found again on later ones. References
    // into an unordered_map survive insertions, so nested definitions may add theirs while this
    // one is in use.
    CSmartPropVariableStore variables(m_ExpressionEvaluators.try_emplace(&root, root).first->second,
                                      outerVariables,
                                      parameterValues,
                                      m_Input.markupAttributes);
    m_pVariables = &variables;
    // Has to follow the switch of m_pVariables, since choices write to the new store, and to
    // precede the depth limit and the children, which may read what they set.
    if (parameterValues) ApplyChoices(root, *parameterValues);

    m_Definitions.push_back(&definition);
    // The outermost definition alone decides, as depth is 1 just after its push. A setting of 5000
    // becomes 1000.
    if (GetDepth() == 1) m_nMaxDepth = std::min(root.m_nMaxDepth.GetInt(*this), 1000);
    for (const auto& child : root.m_Children)
        if (child) EvaluateElement(*child, result);

    // The store lives in this stack frame, so m_pVariables must point to the outer one again
    // before returning.
    m_Definitions.pop_back();
    m_pVariables = outerVariables;
    m_SavedStates.swap(outerStates);
}

void CSmartPropEvaluationContext::ApplyChoices(const CSmartPropRoot& root,
                                               const CSmartPropParameterValues& parameterValues) {
    for (const auto& choice : root.m_Choices) {
        const CSmartPropChoiceOption* option = choice ? choice->GetSelectedOption(parameterValues) : nullptr;
        if (!option) continue;
        // Assigned one at a time, so that an expression can use variables set by assignments
        // before it.
        for (const CSmartPropAttributeVariableValue& assignment : option->m_VariableValues) {
            // Fresh for each assignment: EvaluateToKV3 may write nothing, and an older value would
            // then go to the wrong variable.
            KeyValues3 value;
            assignment.EvaluateToKV3(*this, value);
            SetVariableValue(assignment.m_TargetName, value);
        }
    }
}

// --- Elements -------------------------------------------------------------------------------------------

bool CSmartPropEvaluationContext::MayEvaluate(const ClassInfo& info) const {
    // Without an evaluator there is nobody to permit experimental classes, so they are refused.
    return !IsExperimental(info) || (m_Input.evaluator && m_Input.evaluator->IsExperimentalEnabled());
}

bool CSmartPropEvaluationContext::IsFinished(const CSmartPropEvaluationResult& result) const {
    // The counters run across nested definitions. Once a limit is reached, elements still to come
    // return at once and the recursion unwinds.
    return result.IsFull() || m_nEvaluatedElements >= kMaxElements || m_nPathSamples >= kMaxPathSamples;
}

void CSmartPropEvaluationContext::EvaluateElement(const CSmartPropElement& element,
                                                  CSmartPropEvaluationResult& result) {
    if (!element.m_bEnabled || IsFinished(result) || m_ElementPath.Count() >= kMaxPathLength) return;
    if (!MayEvaluate(element.GetClassInfo())) {
        // The member path still ends at the parent here, so the element's number is added to a
        // copy.
        SmartPropElementPath_t path = m_ElementPath;
        path.push_back(element.m_nElementID);
        return result.AddSkippedElement(path);
    }
    ++m_nEvaluatedElements;

    const SmartPropState_t outerState = m_State;
    m_RandomStream.BeginElement();
    m_ElementPath.push_back(element.m_nElementID);
    // The first modifier whose Apply returns true ends the list and keeps the element from being
    // evaluated. Null, disabled and refused modifiers don't stop it.
    const bool isStopped = std::ranges::any_of(element.m_Modifiers, [&](const auto& modifier) {
        if (!modifier || !modifier->m_bEnabled) return false;
        if (MayEvaluate(modifier->GetClassInfo())) return modifier->Apply(*this);
        // The element itself still runs. Recording its path protects configs that the refused
        // modifier would have asked for.
        result.AddSkippedElement(m_ElementPath);
        return false;
    });
    if (!isStopped) element.Evaluate(*this, result);
    m_ElementPath.pop_back();
    m_RandomStream.EndElement();
    // Otherwise the changes made by modifiers and children stay, and the next sibling starts from
    // them.
    if (element.UsesLocalEvaluationState()) m_State = outerState;
}

bool CSmartPropEvaluationContext::RestoreState(const CUtlString& name) {
    // Replaces transform, tint and surface together. An unknown name leaves the state as it is.
    auto found = m_SavedStates.find(name);
    if (found == m_SavedStates.end()) return false;
    m_State = found->second;
    return true;
}

// --- Spaces ---------------------------------------------------------------------------------------------

const CTransform* CSmartPropEvaluationContext::FindSpace(SmartPropSpace_t space) const {
    static const CTransform world;
    switch (space) {
    case SmartPropSpace_t::WORLD: return &world;
    case SmartPropSpace_t::OBJECT: return &m_Input.objectTransform;
    case SmartPropSpace_t::ELEMENT: return &m_State.transform;
    }
    return nullptr;
}

Vector CSmartPropEvaluationContext::ConvertPoint(SmartPropSpace_t to, SmartPropSpace_t from,
                                                 const Vector& point) const {
    if (to == from) return point;
    const CTransform *source = FindSpace(from), *target = FindSpace(to);
    if (!source || !target) return {};
    // Goes by way of the world. With unturned spaces, OBJECT at (10, 0, 0) and ELEMENT at (10, 0,
    // 5), the object's point (1, 0, 0) is (11, 0, 0) in the world and (1, 0, -5) in the element.
    const Vector inWorld = from == SmartPropSpace_t::WORLD ? point : source->TransformPoint(point);
    return to == SmartPropSpace_t::WORLD ? inWorld : InvertCTransform(*target).TransformPoint(inWorld);
}

Vector CSmartPropEvaluationContext::ConvertDirection(SmartPropSpace_t to, SmartPropSpace_t from,
                                                     const Vector& direction) const {
    if (to == from) return direction;
    const CTransform *source = FindSpace(from), *target = FindSpace(to);
    if (!source || !target) return {};
    Quaternion inverse = target->orientation;
    // Negating x, y and z inverts a quaternion of length 1 only, so it is normalized first.
    QuaternionNormalize(inverse);
    inverse = {-inverse.x, -inverse.y, -inverse.z, inverse.w};
    return QuaternionRotate(inverse, QuaternionRotate(source->orientation, direction));
}

Vector CSmartPropEvaluationContext::ReadPoint(SmartPropSpace_t to, const CSmartPropAttributeCoordinateSpace& space,
                                              const CEvaluatedAttributeVector& point) {
    // Read in a statement of its own: C++ leaves the order of function arguments open, and both
    // settings may draw random numbers.
    const SmartPropSpace_t from = space.GetEnumValue(*this);
    return ConvertPoint(to, from, point.GetVector(*this));
}

Vector CSmartPropEvaluationContext::ReadDirection(SmartPropSpace_t to, const CSmartPropAttributeCoordinateSpace& space,
                                                  const CEvaluatedAttributeVector& direction) {
    // Kept apart from reading the direction for the same reason as in ReadPoint.
    const SmartPropSpace_t from = space.GetEnumValue(*this);
    return ConvertDirection(to, from, direction.GetVector(*this));
}

// --- Variables ------------------------------------------------------------------------------------------

const KeyValues3& CSmartPropEvaluationContext::FindVariableValue(const char* name) const {
    // Static because it is returned by reference.
    static const KeyValues3 nothing;
    return m_pVariables ? m_pVariables->FindValue(name) : nothing;
}

float CSmartPropEvaluationContext::EvaluateFloatExpression(const char* text) {
    return m_pVariables ? m_pVariables->EvaluateExpression(text, *this) : 0;
}

void CSmartPropEvaluationContext::SetVariableValue(const CUtlString& name, const KeyValues3& value) {
    if (m_pVariables) m_pVariables->SetValue(name, value);
}

// --- What is kept with the smart prop -------------------------------------------------------------------

SmartPropElementConfig_t& CSmartPropEvaluationContext::GetElementConfig() {
    // Instance scopes add their index to the path, so each instance of an element has its own
    // config.
    SmartPropElementConfig_t& config = m_ElementConfigs.FindOrAdd(m_ElementPath);
    config.m_bUsed = true;
    return config;
}

SmartPropLocator_t* CSmartPropEvaluationContext::AddLocator(SmartPropLocatorType_t type, const CUtlString& name,
                                                            uint32_t flags) {
    SmartPropLocator_t& locator = m_Locators.emplace_back();
    locator.elementPath = m_ElementPath;
    locator.name = name;
    locator.type = type;
    locator.flags = flags;
    locator.baseTransform = m_State.transform;
    // The index refuses a second locator with the same path and name. Removing the new entry from
    // the end of the deque leaves pointers to earlier locators valid.
    if (m_LocatorIndex.insert({locator.elementPath, locator.name}).second) return &locator;
    m_Locators.pop_back();
    return nullptr;
}

SmartPropLocatorConfig_t& CSmartPropEvaluationContext::GetLocatorConfig(const SmartPropLocator_t& locator) {
    // Looks under the current element, so call it while the one that added the locator is being
    // evaluated.
    return GetElementConfig().FindOrAddLocatorConfig(locator.name);
}

CUtlVector<SmartPropLocator_t> CSmartPropEvaluationContext::GetEditableLocators() const {
    CUtlVector<SmartPropLocator_t> locators;
    // The flags serve as the condition: locators with flags of 0 are left out.
    std::ranges::copy_if(m_Locators, std::back_inserter(locators), &SmartPropLocator_t::flags);
    return locators;
}

// --- The host -------------------------------------------------------------------------------------------

bool CSmartPropEvaluationContext::Trace(const SmartPropTraceRay_t& ray, SmartPropTraceResult_t& result) const {
    // Without an evaluator this is a miss, and the result keeps what the caller put there.
    return m_Input.evaluator && m_Input.evaluator->TraceRay(ray, result);
}

const SmartPropInputShape_t* CSmartPropEvaluationContext::FindInputShape(std::string_view name) const {
    // Letter case is ignored, and the first of several shapes with the same name wins.
    for (const SmartPropInputShape_t& shape : m_Input.shapes)
        if (K_stricmp_fast(shape.name, name) == 0) return &shape;
    return nullptr;
}
