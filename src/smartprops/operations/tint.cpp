// Operations that change the tint of an element.

#include "mathlib/colorgradient.h"
#include "smartprops/context.h"

// Tints an element with a colour chosen at random, from a gradient or from a weighted list. Each
// Apply takes its choice from m_RandomStream and hands the colour to ApplyTint, which writes
// m_State.tint. REPLACE sets the colour as it is, alpha included. MULTIPLY_OBJECT starts from the
// object's tint in m_Input and so drops what earlier operations did, while the remaining case
// multiplies into the current tint and builds on them. Neither operation stops the element.
static void ApplyTint(CSmartPropEvaluationContext& context, ApplyColorMode_t mode, const Color& color) {
    Color& tint = context.m_State.tint;
    if (mode == ApplyColorMode_t::REPLACE) {
        tint = color;
        return;
    }
    const Color base = mode == ApplyColorMode_t::MULTIPLY_OBJECT ? context.m_Input.tint : tint;
    // Treats channels as fractions of 255, so 255 leaves the base unchanged. The cast cuts off
    // decimals, hence the 0.5: 128 times 128 gives 64.25 and is stored as 64.
    for (int i = 0; i < 4; ++i) tint[i] = uint8_t(float(base[i]) * float(color[i]) * (1 / 255.0f) + 0.5f);
}

struct CSmartPropOperation_RandomColorTintColor : CSmartPropOperation {
    FIELDS(CSmartPropOperation_RandomColorTintColor)
    FIELD(ApplyColorMode_t, m_Mode, ApplyColorMode_t::MULTIPLY_OBJECT,
          .help = "Specifies how the selected color should be applied.")
    FIELD(CColorGradient, m_Gradient, {}, .help = "Defines a color gradient from which a random color will be piked.")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        return ApplyTint(context, m_Mode, m_Gradient.GetColor(context.m_RandomStream.RandomUnitFloat())), false;
    }
};
CLASS(CSmartPropOperation_RandomColorTintColor, CSmartPropOperation, .label = "Tint Color Random",
      .help = "Set the color tint to a random selection from within the defined gradient.",
      .metadata = {{"MKDataClassGroup", "Color"}})

struct ColorChoice_t {
    FIELDS(ColorChoice_t)
    FIELD(CSmartPropAttributeColor, m_Color, Color(255, 255, 255, 255),
          .help = "Color to be applied if this choice is selected.")
    FIELD(CSmartPropAttributeFloat, m_flWeight, 1,
          .help = "Relative weight of this choice, higher weighted choices are more likely to be selected.")
    END_FIELDS
};
CLASS(ColorChoice_t, void)

struct CSmartPropOperation_SetTintColor : CSmartPropOperation {
    FIELDS(CSmartPropOperation_SetTintColor)
    FIELD(CSmartPropAttributeApplyColorMode, m_Mode, ApplyColorMode_t::MULTIPLY_OBJECT,
          .help = "Specifies how the selected color should be applied.")
    FIELD(CUtlVector<ColorChoice_t>, m_ColorChoices, {}, .help = "List of possible colors which may be selected")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        std::vector<float> weights;
        // One weight per choice, even a zero, so that the picked index fits m_ColorChoices.
        for (const ColorChoice_t& choice : m_ColorChoices) weights.push_back(choice.m_flWeight.GetFloat(context));
        const int32_t chosen = context.m_RandomStream.PickWeighted(weights);
        // Nothing could be picked, so the tint stays as it was.
        if (chosen < 0) return false;
        const ApplyColorMode_t mode = m_Mode.GetEnumValue(context);
        return ApplyTint(context, mode, m_ColorChoices[chosen].m_Color.GetColor(context)), false;
    }
};
CLASS(CSmartPropOperation_SetTintColor, CSmartPropOperation, .label = "Tint Color Choice",
      .help = "Set the color tint to one color out of a pre-selected set of colors.",
      .metadata = {{"MKDataClassGroup", "Color"}})
