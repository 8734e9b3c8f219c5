/*
 * Describes the tag classes and their enums to the reflection system and builds g_AnimTagClasses,
 * the list that RegisterListener searches. The classes share one pattern, TAG_CLASS, which gives
 * each a label, its bases, an editor colour and a deprecated mark; the footstep tag is written out
 * because it needs one attribute more. The two methods at the end derive values from a tag's
 * fields at each call and store nothing.
 */
#include "animgraph/tags/tagtypes.h"

#include "mathlib/color.h"
#include "reflection/attributes.h"
#include "schemalib/hostenum.h"

#include <algorithm>

// Both macros have to be defined before make_class_list.h is included, as it takes the name of the
// list and the file of its rows from them.
#define CLASS_LIST g_AnimTagClasses
#define CLASS_LIST_FILE "animgraph/tags/tagclasses.inc"
#include "schemalib/make_class_list.h"

ENUM_ROWS(FootFallTagFoot_t, FOOT_FALL_FEET)
ENUM_ROWS(MatterialAttributeTagType_t, MATERIAL_ATTRIBUTE_TYPES)
ENUM_ROWS(FootstepLandedFootSoundType_t, FOOTSTEP_SOUNDS, IS_HOST_ENUM)
ENUM_ROWS(ParticleAttachment_t, PARTICLE_ATTACHMENTS)
ENUM_ROWS(AnimPoseControl, ANIM_POSE_CONTROLS, IS_HOST_ENUM)

CLASS(TagSpan_t, void)
CLASS(CBodyGroupSetting, void, .label = "Body Group Setting", .elementLabel = CALL(CBodyGroupSetting::GetElementLabel))

static void ReflectBase(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::Icon({"game:tools/images/animgraph_editor/animgraph_tag_base.png"}));
    type.AddAttribute(Attribute::ObjectName({&CAnimTagBase::GetName, &CAnimTagBase::SetName}));
    type.AddAttribute(Attribute::ObjectGroup({&CAnimTagBase::GetGroup, &CAnimTagBase::SetGroup}));
}
CLASS(IAnimTag, Reflection::Object)
CLASS(CAnimTagBase, Reflection::Object, .bases = BASES(CAnimTagBase, IAnimTag), KEEPS_STORED_FORM(CAnimTagBase),
      .reflect = ReflectBase)

template <uint32_t Rgb, bool IsDeprecated> static void ReflectTag(Reflection::CTypeInfo& type) {
    // Rgb is packed as 0xRRGGBB, and the casts keep the low eight bits of each shift. 0x1185d1
    // gives red 0x11, green 0x85 and blue 0xd1, with full alpha.
    type.AddAttribute(Attribute::Color({uint8_t(Rgb >> 16), uint8_t(Rgb >> 8), uint8_t(Rgb), 255}));
    if (IsDeprecated) type.AddAttribute(Attribute::Deprecated());
}
static void ReflectFootstep(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::FriendlyName("Footstep Landed Tag"));
    ReflectTag<0x4b4a0b, false>(type);
}
// The parameter is called label_ because one called label would also replace the word in .label.
// The parentheses around &ReflectTag<rgb, isDeprecated> keep its comma from splitting the argument
// when it is passed on to REFLECTED_CLASS. __VA_OPT__ adds a comma only when there are further
// arguments.
#define TAG_CLASS(Class, Interface, label_, rgb, isDeprecated, ...)                                                    \
    CLASS(Interface, void)                                                                                             \
    REFLECTED_CLASS(Class,                                                                                             \
                    CAnimTagBase,                                                                                      \
                    .label = label_,                                                                                   \
                    .bases = BASES(Class, CAnimTagBase, Interface),                                                    \
                    __VA_ARGS__ __VA_OPT__(, ).reflect = (&ReflectTag<rgb, isDeprecated>))
TAG_CLASS(CFootFallAnimTag, IFootFallAnimTag, "FootFall Tag", 0x1185d1, true)
TAG_CLASS(CMaterialAttributeAnimTag, IMaterialAttributeAnimTag, "Material Attribute Tag", 0x13bcf4, false)
TAG_CLASS(CAudioAnimTag, IAudioAnimTag, "Audio Tag", 0xaf4a0b, false)
TAG_CLASS(CBodyGroupAnimTag, IBodyGroupAnimTag, "Body Group Tag", 0x00aa00, false)
TAG_CLASS(CClothSettingsAnimTag, IClothSettingsAnimTag, "Cloth Settings Tag", 0x8991a0, false)
CLASS(IFootstepLandedAnimTag, void)
REFLECTED_CLASS(CFootstepLandedAnimTag, CAnimTagBase, .label = "FootstepLanded Tag",
                .bases = BASES(CFootstepLandedAnimTag, CAnimTagBase, IFootstepLandedAnimTag),
                .reflect = ReflectFootstep)
TAG_CLASS(CParticleAnimTag, IParticleAnimTag, "Particle Tag", 0xa65fe0, false)
TAG_CLASS(CRagdollAnimTag, IRagdollAnimTag, "Ragdoll Tag", 0xfaed27, false)
TAG_CLASS(CSequenceFinishedAnimTag, ISequenceFinishedAnimTag, "Sequence Finished Tag", 0xe27321, true)
TAG_CLASS(CStringAnimTag, IStringAnimTag, "Internal Tag", 0xab1768, false)
TAG_CLASS(CTaskStatusAnimTag, IStatusAnimTag, "Status Tag", 0x2c8088, false)

CUtlString CAnimTagBase::GetIdentifier() const {
    // Built from m_name at each call, so renaming a tag also changes the identifier that
    // expressions have to use.
    CUtlString text = "TAG_" + ReduceIdentifierText(m_name);
    return UpperText(text);
}

Vector4D CMaterialAttributeAnimTag::GetValue() const {
    // A plain number fills all four components, so a reader may take whichever it needs: 0.5 gives
    // {0.5, 0.5, 0.5, 0.5}.
    if (m_AttributeType != Type::MATERIAL_ATTRIBUTE_TAG_COLOR) return {m_flValue, m_flValue, m_flValue, m_flValue};
    // Dividing by 255.0f brings each channel to 0..1 before the conversion, so 255 gives 1 and 128
    // about 0.22. The alpha of m_Color is not used; the fourth component is 1.
    return {SrgbGammaToLinear(m_Color.r / 255.0f),
            SrgbGammaToLinear(m_Color.g / 255.0f),
            SrgbGammaToLinear(m_Color.b / 255.0f),
            1};
}
