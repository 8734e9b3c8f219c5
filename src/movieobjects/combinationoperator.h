#pragma once
// Faces: turns the values of a few controls into the weights of a mesh's many delta states.
//
// A control stands for one or more raw controls, such as "down" and "up". A delta state belongs to the raw controls
// that its name lists, as "smile_blink", and is as strong as these are together. Rules fade it out where others
// dominate.

#include "movieobjects/operator.h"

#include <array>

class CDmeCombinationInputControl : public CDmElement {
    FIELDS(CDmeCombinationInputControl)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_RawControlNames, {}, .key = "rawControlNames")
    FIELD(CDmMemberVar<bool>, m_bStereo, false, .key = "stereo")
    FIELD(CDmMemberVar<bool>, m_bEyelid, false, .key = "eyelid")              // its first raw control closes the lid
    FIELD(CDmMemberArray<float>, m_WrinkleScales, {}, .key = "wrinkleScales") // one for each raw control
    END_FIELDS

    void OnElementUnserialized() override;
};

// While all dominators are active, states that belong to all the suppressed ones fade.
class CDmeCombinationDominationRule : public CDmElement {
    FIELDS(CDmeCombinationDominationRule)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_Dominators, {}, .key = "dominators", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_Suppressed, {}, .key = "suppressed", .elementFlags = DMATTRIBUTE_NOTIFY)
    END_FIELDS

    void OnAttributeChanged(CDmAttribute* attribute) override; // tells the operator
};

class CDmeCombinationOperator : public CDmeOperator {
    FIELDS(CDmeCombinationOperator)
    FIELD(CDmMemberElementArray<CDmeCombinationInputControl>, m_Controls, {}, .key = "controls")
    // For each control: left and right value, and the level for all with more than two raw controls and for eyelids.
    FIELD(CDmMemberArray<Vector>, m_ControlValues, {}, .key = "controlValues")
    FIELD(CDmMemberArray<Vector>, m_ControlValuesLagged, {}, .key = "controlValuesLagged")
    FIELD(CDmMemberVar<bool>, m_bUsesLaggedValues, false, .key = "usesLaggedValues") // which follow the others smoothly
    FIELD(CDmMemberElementArray<CDmeCombinationDominationRule>, m_Dominators, {}, .key = "dominators",
          .elementFlags = DMATTRIBUTE_NOTIFY)
    // Elements with "deltaStates", "deltaStateWeights" and perhaps "deltaStateWeightsLagged", as meshes have them.
    FIELD(CDmMemberElementArray<>, m_Targets, {}, .key = "targets")
    END_FIELDS

    bool IsDirty() override { return CDmeOperator::IsDirty() || DescribeBoundElements() != m_nBoundElements; }
    void Operate() override;
    void GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) override;
    void GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) override;
    void OnAttributeChanged(CDmAttribute* attribute) override;
    void Resolve() override;

private:
    struct RawControl {
        const char* name;
        int control;
        bool hasLevel, closesEyelid;
        // The level, or the value itself, at which it begins, is fully active, still is, and ends.
        std::array<float, 4> ramp;
    };
    struct DominationRule {
        CUtlVector<int> dominators, suppressed; // raw controls
    };
    struct DeltaState {
        int index;
        CUtlVector<int> rawControls, rules = {};
    };
    struct Target {
        DmElementHandle_t element;
        CUtlVector<DeltaState> states = {};
    };

    void Bind();
    uint64_t DescribeBoundElements() const; // another number when what they are called or how many they are has changed
    void FindRawControls();
    void FindRules();
    Target FindDeltaStates(const CDmElement& target) const;
    int FindRawControl(std::string_view name) const;                           // -1 for none
    CUtlVector<int> ParseNames(std::span<const std::string_view> names) const; // empty when one is unknown
    CUtlVector<int> ParseDeltaStateName(std::string_view name) const;
    Vector2D GetRawValue(int rawControl, std::span<const Vector> controlValues) const;
    Vector2D GetProduct(std::span<const int> rawControls, std::span<const Vector> controlValues) const;
    void SetWeights(const Target& target, const char* attribute, std::span<const Vector> controlValues) const;
    void UpdateLaggedValues();

    CUtlVector<RawControl> m_RawControls;
    CUtlVector<DominationRule> m_Rules;
    CUtlVector<Target> m_BoundTargets;
    uint64_t m_nBoundElements = 0;
    double m_flLastLagTime = -1; // none yet
};
