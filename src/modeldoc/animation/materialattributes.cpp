/*
 * Turns material attribute markup into values in the user animation streams of an animation's
 * frames. ApplyUserAnimations asks each enabled markup node for its channel names, looks up the
 * streams and has the node blend its target into them. The place of a name in the list is the
 * channel number, which also indexes GetTarget, so the two must agree in order and count.
 */
#include "modeldoc/animation/materialattributes.h"

#include "animframes/animframes.h"
#include "mathlib/color.h"
#include "polygonmesh/meshdatastream.h"

MODEL_NODE(AnimMarkupUserAnimation, CModelDocAnimMarkupUserAnimation, CModelDocAnimMarkupBase,
           .kind = MODELDOC_ABSTRACT,
           .description = "Base class for animation markup nodes which generate user animation data")
MODEL_NODE(AnimatedMaterialAttribute, CModelDocAnimatedMaterialAttribute, CModelDocAnimMarkupUserAnimation,
           .kind = MODELDOC_ABSTRACT, .description = "Controls the value of a material attribute over a frame range.")
MODEL_NODE(AnimatedMaterialAttributeValue, CModelDocAnimatedMaterialAttributeValue, CModelDocAnimatedMaterialAttribute,
           .icon = "material_attribute_value",
           .description = "Assigns a floating point value to a material attribute over a frame range.")
MODEL_NODE(AnimatedMaterialAttributeColor, CModelDocAnimatedMaterialAttributeColor, CModelDocAnimatedMaterialAttribute,
           .icon = "material_attribute_color",
           .description = "Assigns a color value to a material attribute over a frame range.")

static float CountFrames(int from, int to) { return float(int64_t(to) - from); }

// Each ramp is only reached when it has frames.
float CModelDocAnimMarkupUserAnimation::GetFadeWeight(int frame) const {
    // With 10, 20, 30, 40 as the frames, frame 15 gives 5 / 10 = 0.5, frame 25 gives 1, frame 35
    // gives 0.5 and frame 40 gives 0.
    if (frame < m_nStartFrame || frame > m_nEndFrame) return 0;
    // If start and peak are equal this is skipped, so the first frame has full weight at once.
    if (frame < m_nPeakFrame) return CountFrames(m_nStartFrame, frame) / CountFrames(m_nStartFrame, m_nPeakFrame);
    if (frame <= m_nTailFrame) return 1;
    return CountFrames(frame, m_nEndFrame) / CountFrames(m_nTailFrame, m_nEndFrame);
}

void ApplyUserAnimations(const CModelDocNode& animation, CAnimFrameData& frames) {
    CUtlVector<CUtlString> names;
    for (const auto* markup :
         animation.GetChildrenOfType<CModelDocAnimMarkupUserAnimation>(ModelDocDepth::Folders, FIND_ENABLED)) {
        // The list is reused between nodes and relies on this call to clear it.
        markup->GetUserAnimationChannelNames(names);
        for (int i = 0; i < names.Count(); ++i)
            markup->ApplyUserAnimation(
                i, frames.GetStream(frames.FindStream(names[i], MeshStreamType::UserAnimationFloat)));
    }
}

void CModelDocAnimatedMaterialAttribute::GetUserAnimationChannelNames(CUtlVector<CUtlString>& names) const {
    names.clear();
    // Without an attribute name there are no channels, so the node writes nothing.
    if (m_MaterialAttributeName.empty()) return;
    // A color named Glow gives MATERIAL_ATTRIBUTE:Glow_0 to MATERIAL_ATTRIBUTE:Glow_3, a single
    // value just the first.
    for (int i = 0; i < GetTarget().Count(); ++i)
        names.emplace_back().Format("MATERIAL_ATTRIBUTE:%s_%i", m_MaterialAttributeName.Get(), i);
}

bool CModelDocAnimatedMaterialAttribute::ApplyUserAnimation(int channel, CMeshDataStream& stream) const {
    const CUtlVector<float> target = GetTarget();
    if (stream.GetType() != MeshStreamType::UserAnimationFloat || !target.IsValidIndex(channel)) return false;
    const std::span<float> values = stream.GetValues<float>();
    // Blends from what the stream already holds, so markup on the same attribute builds on earlier
    // nodes. A value of 2 with target 10 and weight 0.5 becomes 6, and weight 0 leaves it alone.
    for (int frame = 0; frame < int(values.size()); ++frame)
        values[frame] += (target[channel] - values[frame]) * GetFadeWeight(frame);
    return true;
}

bool CModelDocAnimatedMaterialAttributeValue::GetDisplayText(CUtlString* text, int) const {
    text->Format("Material Attribute Value: %s : %0.2f ", m_MaterialAttributeName.Get(), double(m_flTargetValue));
    return true;
}

CUtlVector<float> CModelDocAnimatedMaterialAttributeColor::GetTarget() const {
    // Only red, green and blue are converted to linear; alpha is just scaled, so 51 becomes 0.2.
    const Vector linear = SrgbColorToLinear(m_TargetColor);
    return {linear.x, linear.y, linear.z, float(m_TargetColor.a) / 255};
}

bool CModelDocAnimatedMaterialAttributeColor::GetDisplayText(CUtlString* text, int) const {
    text->Format("Material Attribute Color: %s", m_MaterialAttributeName.Get());
    return true;
}
