#pragma once
// Markup that makes an animation change values which are no bones and no morphs: attributes of the model's materials.

#include "modeldoc/animation/markup.h"

class CAnimFrameData;
class CMeshDataStream;

class CModelDocAnimMarkupUserAnimation : public CModelDocAnimMarkupBase {
public:
    FIELDS(CModelDocAnimMarkupUserAnimation)
    FIELD(int32_t, m_nStartFrame, 0, .key = "start_frame", .label = "Start Frame", .editor = EDIT_FRAME)
    FIELD(int32_t, m_nPeakFrame, 0, .key = "peak_frame", .label = "Peak Frame", .editor = EDIT_FRAME)
    FIELD(int32_t, m_nTailFrame, 0, .key = "tail_frame", .label = "Tail Frame", .editor = EDIT_FRAME)
    FIELD(int32_t, m_nEndFrame, 0, .key = "end_frame", .label = "End Frame", .editor = EDIT_FRAME)
    END_FIELDS

    // The streams that it writes, which other nodes may write too.
    virtual void GetUserAnimationChannelNames(CUtlVector<CUtlString>& names) const = 0;
    // Writes one of them. False when the stream is of another type, or there is no such channel.
    virtual bool ApplyUserAnimation(int channel, CMeshDataStream& stream) const = 0;

    float GetFadeWeight(int frame) const; // 1 from the peak to the tail, 0 outside of the range

protected:
    CUtlVector<int32_t*> GetFrameMembers() override {
        return {&m_nStartFrame, &m_nPeakFrame, &m_nTailFrame, &m_nEndFrame};
    }
};

// Writes what such markup below the animation says into the streams that it names, where the frames have them.
void ApplyUserAnimations(const CModelDocNode& animation, CAnimFrameData& frames);

class CModelDocAnimatedMaterialAttribute : public CModelDocAnimMarkupUserAnimation {
public:
    FIELDS(CModelDocAnimatedMaterialAttribute)
    FIELD(CUtlString, m_MaterialAttributeName, {}, .key = "material_attribute_name", .label = "Material Attribute Name",
          .help =
              "Specifies the name of the attribute in the material whose value is to be set. This is the name which "
              "appears in the 'Attributes Used' section when editing an expression in the material editor.")
    END_FIELDS

    void GetUserAnimationChannelNames(CUtlVector<CUtlString>& names) const override;
    bool ApplyUserAnimation(int channel, CMeshDataStream& stream) const override;

protected:
    virtual CUtlVector<float> GetTarget() const = 0; // a number for each channel
};

class CModelDocAnimatedMaterialAttributeValue final : public CModelDocAnimatedMaterialAttribute {
public:
    FIELDS(CModelDocAnimatedMaterialAttributeValue)
    FIELD(float, m_flTargetValue, 1, .key = "target_value", .label = "Target Value",
          .help = "The value to assign to the specified attribute when at full intensity. During fade in and fade out "
                  "the value will blend from 0 to this value.")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    CUtlVector<float> GetTarget() const override { return {m_flTargetValue}; }
};

class CModelDocAnimatedMaterialAttributeColor final : public CModelDocAnimatedMaterialAttribute {
public:
    FIELDS(CModelDocAnimatedMaterialAttributeColor)
    FIELD(Color, m_TargetColor, Color(255, 255, 255, 255), .key = "target_color", .label = "Target Color",
          .help = "The color to assign to the specified attribute when at full intensity. During fade in and fade out "
                  "the value will blend from black to this value. Note that when the color value is provided to a "
                  "material expression it will be in linear color space.")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    CUtlVector<float> GetTarget() const override; // linear
};
