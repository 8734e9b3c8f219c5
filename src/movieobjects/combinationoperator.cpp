/*
 * Turns the values of controls into left and right weights for the delta states of target
 * elements. Bind resolves names into indices, which Operate then uses: the weight of a state is
 * the product of its raw controls, reduced by the dominators of the rules that apply to it.
 * Resolve binds again when the operator's own lists have changed. Changes inside controls and
 * targets show up as another number from DescribeBoundElements, which IsDirty and Operate compare
 * with the one from the last Bind.
 */
#include "movieobjects/combinationoperator.h"

#include "morv0/platform.h"
#include "morv0/text.h"
#include "movieobjects/elementlinks.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <ranges>

ELEMENT_CLASS(CDmeCombinationInputControl, CDmElement)
ELEMENT_CLASS(CDmeCombinationDominationRule, CDmElement)
ELEMENT_CLASS(CDmeCombinationOperator, CDmeOperator)

void CDmeCombinationInputControl::OnElementUnserialized() { m_WrinkleScales.SetCount(m_RawControlNames.Count()); }

void CDmeCombinationDominationRule::OnAttributeChanged(CDmAttribute* attribute) {
    NotifyReferringElements(GetHandle(), attribute);
}

// --- What drives what -----------------------------------------------------------------------------------

void CDmeCombinationOperator::OnAttributeChanged(CDmAttribute*) {
    // An edit inside a rule changes the rule's attribute, not this array, so the flag is set here
    // to make Resolve bind again.
    m_Dominators.GetAttribute()->AddFlag(DMATTRIBUTE_CHANGED); // also when it was one of the rules
    MarkDirty();
}

void CDmeCombinationOperator::Resolve() {
    if (std::ranges::none_of(std::initializer_list<const CDmAttribute*>{m_Controls.GetAttribute(),
                                                                        m_Dominators.GetAttribute(),
                                                                        m_Targets.GetAttribute()},
                             [](const CDmAttribute* attribute) { return attribute->IsFlagSet(DMATTRIBUTE_CHANGED); }))
        return;
    Bind();
}

// Their own changes aren't reported to the operator.
uint64_t CDmeCombinationOperator::DescribeBoundElements() const {
    uint64_t description = 0;
    // The rotation makes the order of the parts count, as it must: the position of a name within
    // its control decides its ramp.
    const auto add = [&](uint64_t part) { description = (std::rotl(description, 5) ^ part) * 0x9e3779b97f4a7c15u; };
    const auto addText = [&](const char* text) { add(reinterpret_cast<uintptr_t>(text)); }; // equal texts are one
    for (int i = 0; i < m_Controls.Count(); ++i) {
        const CDmeCombinationInputControl* control = m_Controls.GetElement(i);
        if (!control) continue;
        add(control->m_bEyelid);
        for (const CUtlSymbolLarge name : control->m_RawControlNames) addText(name.String());
    }
    for (int i = 0; i < m_Targets.Count(); ++i) {
        const CDmElement* target = m_Targets.GetElement(i);
        if (!target) continue;
        // One more than the count tells an empty array from a missing one: missing adds 0, empty
        // adds 1, three weights add 4.
        for (const char* weights : {"deltaStateWeights", "deltaStateWeightsLagged"})
            add(target->HasAttribute(weights) ? target->GetAttribute(weights)->GetElementCount() + 1 : 0);
        for (const DmElementHandle_t state : target->GetArray<DmElementHandle_t>("deltaStates"))
            if (const CDmElement* element = g_pDataModel->GetElement(state)) addText(element->GetName());
    }
    return description;
}

// The order matters: rules and delta states store indices into m_RawControls, and delta states
// also store indices into m_Rules.
void CDmeCombinationOperator::Bind() {
    m_nBoundElements = DescribeBoundElements();
    FindRawControls();
    FindRules();
    m_BoundTargets.clear();
    for (int i = 0; i < m_Targets.Count(); ++i)
        if (const CDmElement* target = m_Targets.GetElement(i)) m_BoundTargets.push_back(FindDeltaStates(*target));
}

void CDmeCombinationOperator::FindRawControls() {
    m_RawControls.clear();
    // The index counts null controls too, since it also selects the control's entry in the control
    // values.
    for (int control = 0; control < m_Controls.Count(); ++control) {
        const CDmeCombinationInputControl* input = m_Controls.GetElement(control);
        const int count = input ? input->m_RawControlNames.Count() : 0;
        for (int i = 0; i < count; ++i) {
            // This ramp passes 0 to 1 through unchanged, so 0.3 gives 0.3. It stays for a single
            // raw control and for eyelids.
            RawControl raw{.name = input->m_RawControlNames[i].String(),
                           .control = control,
                           .hasLevel = input->m_bEyelid || count > 2,
                           .closesEyelid = input->m_bEyelid && i == 0,
                           .ramp = {0, 1, 10, 11}};
            // Two share the value around its middle; of more, each fades into its neighbours.
            const float step = count > 2 ? 1.0f / (count - 1) : 0.5f;
            // With two raw controls, a value of 0.25 gives 0.5 and 0, and 0.5 gives 0 for both.
            // With three, step is 0.5 as well, the middle ramp is {0, 0.5, 0.5, 1}, and 0.25 gives
            // 0.5, 0.5 and 0.
            if (!input->m_bEyelid && count > 1) {
                if (i == 0)
                    raw.ramp = {-11, -10, 0, step};
                else if (i == count - 1)
                    raw.ramp = {1 - step, 1, 10, 11};
                else
                    raw.ramp = {i * step - step, i * step, i * step, i * step + step};
            }
            m_RawControls.push_back(raw);
        }
    }
}

int CDmeCombinationOperator::FindRawControl(std::string_view name) const {
    const auto found =
        std::ranges::find_if(m_RawControls, [&](const RawControl& raw) { return K_stricmp_fast(raw.name, name) == 0; });
    return found == m_RawControls.end() ? -1 : int(found - m_RawControls.begin());
}

CUtlVector<int> CDmeCombinationOperator::ParseNames(std::span<const std::string_view> names) const {
    CUtlVector<int> rawControls;
    for (const std::string_view name : names) {
        rawControls.push_back(FindRawControl(name));
        // One unknown name discards the whole list, so "smile_foo" isn't driven by "smile" alone.
        // This also keeps -1 out of lists whose entries are used as indices.
        if (rawControls.back() < 0) return {};
    }
    return rawControls;
}

void CDmeCombinationOperator::FindRules() {
    const auto parse = [&](const CDmMemberArray<CUtlSymbolLarge>& names) {
        CUtlVector<std::string_view> texts;
        for (const CUtlSymbolLarge name : names) texts.push_back(name.String());
        return ParseNames(texts);
    };
    m_Rules.clear();
    for (int i = 0; i < m_Dominators.Count(); ++i) {
        const CDmeCombinationDominationRule* source = m_Dominators.GetElement(i);
        if (!source) continue;
        const DominationRule rule{parse(source->m_Dominators), parse(source->m_Suppressed)};
        // Without suppressed names a rule would match all bound states, and without dominators
        // their product would be 1 and fade the states to 0. Skipped rules make indices in m_Rules
        // differ from those in m_Dominators.
        if (!rule.dominators.empty() && !rule.suppressed.empty()) m_Rules.push_back(rule);
    }
}

CUtlVector<int> CDmeCombinationOperator::ParseDeltaStateName(std::string_view name) const {
    // The whole name goes first, so that a raw control with an underscore in its own name, such as
    // "lip_up", can be found.
    if (const int whole = FindRawControl(name); whole >= 0) return {whole};
    CUtlVector<std::string_view> parts;
    for (const auto part : std::views::split(name, '_')) parts.emplace_back(part.begin(), part.end());
    return ParseNames(parts);
}

CDmeCombinationOperator::Target CDmeCombinationOperator::FindDeltaStates(const CDmElement& target) const {
    Target bound{.element = target.GetHandle()};
    const CUtlVector<DmElementHandle_t>& states = target.GetArray<DmElementHandle_t>("deltaStates");
    const CDmAttribute *weights = target.GetAttribute("deltaStateWeights"),
                       *lagged = target.GetAttribute("deltaStateWeightsLagged");
    // SetWeights writes at the index of the state, so the arrays need an entry for each. With 4
    // states and 3 weights, the target is bound without states.
    const bool isComplete =
        weights && weights->GetType() == DmAttributeType_t::Vector2Array &&
        weights->GetElementCount() >= states.Count() &&
        !(lagged && lagged->GetType() == DmAttributeType_t::Vector2Array && lagged->GetElementCount() < states.Count());
    for (int i = 0; i < states.Count() && isComplete; ++i) {
        const CDmElement* state = g_pDataModel->GetElement(states[i]);
        DeltaState driven{.index = i, .rawControls = state ? ParseDeltaStateName(state->GetName()) : CUtlVector<int>()};
        // An empty list would give a product of 1, a state at full strength. Skipped states keep
        // the weight they have.
        if (driven.rawControls.empty()) continue;
        for (int rule = 0; rule < m_Rules.Count(); ++rule)
            if (std::ranges::all_of(m_Rules[rule].suppressed,
                                    [&](int rawControl) { return driven.rawControls.HasElement(rawControl); }))
                driven.rules.push_back(rule);
        bound.states.push_back(std::move(driven));
    }
    return bound;
}

// --- Evaluation -----------------------------------------------------------------------------------------

static float EvaluateRamp(const std::array<float, 4>& ramp, float value) {
    const auto& [begin, full, fading, end] = ramp;
    // What passes this test lies strictly inside, so the divisions below can't be by 0, even where
    // full and fading are equal. The ramp {0, 0.5, 0.5, 1} gives 0.5 at 0.25 and 1 at 0.5.
    if (value <= begin || value >= end) return 0;
    if (value < full) return (value - begin) / (full - begin);
    return value <= fading ? 1 : 1 - (value - fading) / (end - fading);
}

Vector2D CDmeCombinationOperator::GetRawValue(int rawControl, std::span<const Vector> controlValues) const {
    const RawControl& raw = m_RawControls[rawControl];
    const Vector value = raw.control < int(controlValues.size()) ? controlValues[raw.control] : Vector();
    // Without a level, left and right go through the ramp separately. With one, z alone does and
    // scales both: an eyelid at (1, 1, 0.25) gives 0.75 for its first raw control and 0.25 for the
    // second.
    if (!raw.hasLevel) return {EvaluateRamp(raw.ramp, value.x), EvaluateRamp(raw.ramp, value.y)};
    const float level = EvaluateRamp(raw.ramp, value.z);
    return Vector2D(value.x, value.y) * (raw.closesEyelid ? 1 - level : level);
}

// The distance to the value shrinks to 80 % within 33 ms.
void CDmeCombinationOperator::UpdateLaggedValues() {
    const double now = Plat_FloatTime();
    // The first call has no earlier time and counts as 0 seconds, which makes left 1 and keeps the
    // lagged values.
    const double elapsed = m_flLastLagTime < 0 ? 0 : now - std::exchange(m_flLastLagTime, now);
    m_flLastLagTime = now;
    // The power makes the speed independent of the frame rate: 66 ms leave 0.64 of the distance,
    // as two steps of 33 ms do.
    const float left = std::pow(0.8f, 30.30303f * float(elapsed));
    for (int i = 0; i < std::min(m_ControlValues.Count(), m_ControlValuesLagged.Count()); ++i)
        m_ControlValuesLagged.Set(i, VectorLerp(m_ControlValues[i], m_ControlValuesLagged[i], left));
}

Vector2D CDmeCombinationOperator::GetProduct(std::span<const int> rawControls,
                                             std::span<const Vector> controlValues) const {
    Vector2D product(1, 1);
    for (const int rawControl : rawControls) {
        const Vector2D value = GetRawValue(rawControl, controlValues);
        product = {product.x * value.x, product.y * value.y};
    }
    return product;
}

void CDmeCombinationOperator::Operate() {
    // This comes before the stored indices are used, because names or array sizes may have changed
    // since the last Bind.
    if (DescribeBoundElements() != m_nBoundElements) Bind();
    if (m_bUsesLaggedValues) UpdateLaggedValues();
    const CDmMemberArray<Vector>& lagged = m_bUsesLaggedValues ? m_ControlValuesLagged : m_ControlValues;
    for (const Target& target : m_BoundTargets) {
        SetWeights(target, "deltaStateWeights", m_ControlValues);
        SetWeights(target, "deltaStateWeightsLagged", lagged);
    }
}

void CDmeCombinationOperator::SetWeights(const Target& target, const char* attribute,
                                         std::span<const Vector> controlValues) const {
    CDmArrayRef<Vector2D> weights(g_pDataModel->GetElement(target.element), attribute);
    for (const DeltaState& state : target.states) {
        Vector2D weight = GetProduct(state.rawControls, controlValues);
        // Rules multiply, so their order doesn't matter: a weight of 0.8 with dominances of 0.25
        // and 0.5 becomes 0.6, then 0.3.
        for (const int rule : state.rules) {
            const Vector2D dominance = GetProduct(m_Rules[rule].dominators, controlValues);
            weight = {weight.x * (1 - dominance.x), weight.y * (1 - dominance.y)};
        }
        weights.Set(state.index, weight);
    }
}

void CDmeCombinationOperator::GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) {
    attributes.push_back(m_ControlValues.GetAttribute());
    attributes.push_back(m_ControlValuesLagged.GetAttribute());
}

void CDmeCombinationOperator::GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) {
    // The list follows m_BoundTargets, so it is as recent as the last Bind.
    for (const Target& target : m_BoundTargets)
        for (const char* name : {"deltaStateWeights", "deltaStateWeightsLagged"})
            if (CDmArrayRef<Vector2D> weights(g_pDataModel->GetElement(target.element), name); weights.IsValid())
                attributes.push_back(weights.GetAttribute());
}
