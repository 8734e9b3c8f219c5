/*
 * Defines the data that each type of tag carries, as reflected fields with their editor labels and
 * defaults, and read access to it through an interface per type. The classes do no work while a
 * graph runs: an event hands the listener a const tag, and the listener reads what it needs from
 * the getters. Getters of text return references to the tag's own strings, so these last no longer
 * than the tag. Limits such as .max belong to the field descriptions, and the getters return the
 * stored numbers without clamping them.
 */
#pragma once
// The types of tags and what each carries. Whoever listens for a type reads its members.

#include "animgraph/tags/tags.h"
#include "common/resourcehandle.h"
#include "mathlib/color.h"
#include "schemalib/class_list.h"

// RegisterListener walks this list too, to find the class that a listener asks for. A tag class
// without a row here can't be listened to.
extern const ClassList g_AnimTagClasses; // what editors create tags from

// The numbers start at 0 and the names at 1, so FOOT1 is 0 and FOOT8 is 7. The third entry is the
// label, which differs from the name: FOOT1 shows as Left, FOOT2 as Right.
#define FOOT_FALL_FEET(ROW)                                                                                            \
    ROW(FOOT1, 0, "Left")                                                                                              \
    ROW(FOOT2, 1, "Right")                                                                                             \
    ROW(FOOT3, 2, "Foot 3")                                                                                            \
    ROW(FOOT4, 3, "Foot 4")                                                                                            \
    ROW(FOOT5, 4, "Foot 5")                                                                                            \
    ROW(FOOT6, 5, "Foot 6")                                                                                            \
    ROW(FOOT7, 6, "Foot 7")                                                                                            \
    ROW(FOOT8, 7, "Foot 8")
ENUM(FootFallTagFoot_t, int32_t, FOOT_FALL_FEET)

class CFootFallAnimTag final : public CAnimTagBase, public IFootFallAnimTag {
public:
    FIELDS(CFootFallAnimTag)
    FIELD(FootFallTagFoot_t, m_foot, {}, .label = "Foot")
    END_FIELDS

    FootFallTagFoot_t GetFoot() const override { return m_foot; }
};

// The type decides which of the tag's two values counts. MATERIAL_ATTRIBUTE_TAG_VALUE is 0 and
// therefore what a new tag starts with.
#define MATERIAL_ATTRIBUTE_TYPES(ROW)                                                                                  \
    ROW(MATERIAL_ATTRIBUTE_TAG_VALUE, 0, "Value") ROW(MATERIAL_ATTRIBUTE_TAG_COLOR, 1, "Color")
ENUM(MatterialAttributeTagType_t, int32_t, MATERIAL_ATTRIBUTE_TYPES)

// Sets an attribute of the model's materials while it is active.
class CMaterialAttributeAnimTag final : public CAnimTagBase, public IMaterialAttributeAnimTag {
public:
    using Type = MatterialAttributeTagType_t;

    // The number and the colour are separate fields, and the type shows one and hides the other.
    // Changing the type leaves both as they are, so GetValue has to look at the type to choose. A
    // new tag is of type Value with 0, which comes out as four zeros.
    FIELDS(CMaterialAttributeAnimTag)
    FIELD(CUtlString, m_AttributeName, {}, .label = "Attribute Name")
    FIELD(Type, m_AttributeType, {}, .label = "Attribute Type", .changed = CHANGED(2))
    FIELD(float, m_flValue, 0, .label = "Value",
          .state = STATE(self.m_AttributeType == Type::MATERIAL_ATTRIBUTE_TAG_VALUE ? Editable : Hidden))
    FIELD(Color, m_Color, (Color{255, 255, 255, 255}), .label = "Color",
          .state = STATE(self.m_AttributeType == Type::MATERIAL_ATTRIBUTE_TAG_COLOR ? Editable : Hidden))
    END_FIELDS

    AnimTagID GetTagID() const override { return m_tagID; }
    // The token is made from the text at each call and not kept, so a changed attribute name takes
    // effect without any further step.
    CUtlStringToken GetAttributeNameToken() const override {
        return CUtlStringToken(std::string_view(m_AttributeName));
    }
    Vector4D GetValue() const override; // a colour in linear light
};

class CAudioAnimTag final : public CAnimTagBase, public IAudioAnimTag {
public:
    // By default the sound plays at full volume on both server and client, goes on when the tag
    // ends and stops when the graph is destroyed. The two stop flags are independent of each
    // other, as are the two for server and client.
    FIELDS(CAudioAnimTag)
    FIELD(CUtlString, m_clipName, {}, .label = "Sound Event",
          .metadata = {{"MPropertyAttributeEditor", "SoundPicker()"}})
    FIELD(CUtlString, m_attachmentName, {}, .label = "Attachment",
          .metadata = {{"MPropertyAttributeChoiceName", "Attachment"}})
    FIELD(float, m_flVolume, 1, .label = "Volume", .max = 1)
    FIELD(bool, m_bStopWhenTagEnds, false, .label = "Stop on Tag End")
    FIELD(bool, m_bStopWhenGraphEnds, true, .label = "Stop When Graph Destroyed")
    FIELD(bool, m_bPlayOnServer, true, .label = "Play on Server")
    FIELD(bool, m_bPlayOnClient, true, .label = "Play on Client")
    END_FIELDS

    AnimTagID GetTagID() const override { return m_tagID; }
    const CUtlString& GetClipName() const override { return m_clipName; }
    const CUtlString& GetAttachmentName() const override { return m_attachmentName; }
    float GetVolume() const override { return m_flVolume; }
    bool GetStopWhenTagEnds() const override { return m_bStopWhenTagEnds; }
    bool GetStopWhenGraphEnds() const override { return m_bStopWhenGraphEnds; }
    bool GetPlayOnServer() const override { return m_bPlayOnServer; }
    bool GetPlayOnClient() const override { return m_bPlayOnClient; }
};

// One choice in a CBodyGroupAnimTag: a body group by name and an option by its number in that
// group. The number means something only together with the name, which is why the option field
// passes m_BodyGroupName to the editor as extra information. GetElementLabel gives an entry of the
// list the name of its body group as a label.
struct CBodyGroupSetting {
    FIELDS(CBodyGroupSetting)
    FIELD(CUtlString, m_BodyGroupName, {}, .label = "BodyGroup",
          .metadata = {{"MPropertyAttributeChoiceName", "BodyGroup"}, {"MPropertyAutoRebuildOnChange"}})
    FIELD(int32_t, m_nBodyGroupOption, 0, .label = "BodyGroup Option", // among those of the body group
          .metadata = {{"MPropertyAttributeChoiceName", "BodyGroupOption"},
                       {"MPropertyAttrExtraInfoFn", TEXT_OF(self.m_BodyGroupName)}})
    END_FIELDS
    void GetElementLabel(CUtlString& label) const { label = m_BodyGroupName; }
};

class CBodyGroupAnimTag final : public CAnimTagBase, public IBodyGroupAnimTag {
public:
    // One tag can set several body groups, and m_nPriority holds for all of them together. The
    // list may be empty, in which case the tag has a priority but no settings.
    FIELDS(CBodyGroupAnimTag)
    FIELD(int32_t, m_nPriority, 5, .label = "Priority")
    FIELD(CUtlVector<CBodyGroupSetting>, m_bodyGroupSettings, {}, .label = "Body Group Settings")
    END_FIELDS

    AnimTagID GetTagID() const override { return m_tagID; }
    int GetBodyGroupSettingCount() const override { return m_bodyGroupSettings.Count(); }
    // The index isn't tested here or in GetBodyGroupOption: it has to be from 0 to
    // GetBodyGroupSettingCount() - 1. With three settings, 0, 1 and 2 are valid. The reference
    // points into the list, so don't hold it across a change of the settings.
    const CUtlString& GetBodyGroupName(int setting) const override {
        return m_bodyGroupSettings[setting].m_BodyGroupName;
    }
    int GetBodyGroupOption(int setting) const override { return m_bodyGroupSettings[setting].m_nBodyGroupOption; }
    int GetPriority() const override { return m_nPriority; }
};

class CClothSettingsAnimTag final : public CAnimTagBase, public IClothSettingsAnimTag {
public:
    // A new tag has full stiffness and both eases at 0. m_nVertexSet is text in spite of its
    // prefix, and readers get it as a token.
    FIELDS(CClothSettingsAnimTag)
    FIELD(float, m_flStiffness, 1, .label = "Stiffness", .max = 1)
    FIELD(float, m_flEaseIn, 0, .label = "EaseIn", .max = 1)
    FIELD(float, m_flEaseOut, 0, .label = "EaseOut", .max = 1)
    FIELD(CUtlString, m_nVertexSet, {}, .label = "VertexSet") // its name
    END_FIELDS

    float GetStiffness() const override { return m_flStiffness; }
    float GetEaseIn() const override { return m_flEaseIn; }
    float GetEaseOut() const override { return m_flEaseOut; }
    CUtlStringToken GetVertexSetToken() const override { return CUtlStringToken(std::string_view(m_nVertexSet)); }
};

// These rows have no labels of their own. The enum is registered with IS_HOST_ENUM in
// tagtypes.cpp, unlike the feet of CFootFallAnimTag, which is a separate enum with numbers of its
// own.
#define FOOTSTEP_SOUNDS(ROW) ROW(Left, 0) ROW(Right, 1) ROW(Custom, 2)
ENUM(FootstepLandedFootSoundType_t, int32_t, FOOTSTEP_SOUNDS)

class CFootstepLandedAnimTag final : public CAnimTagBase, public IFootstepLandedAnimTag {
public:
    // The type starts as Left, since that row is 0. The override sound is a field apart from the
    // type, and this class doesn't tie it to Custom: a reader has to look at both.
    FIELDS(CFootstepLandedAnimTag)
    FIELD(FootstepLandedFootSoundType_t, m_FootstepType, {}, .label = "Footstep Type")
    FIELD(CUtlString, m_OverrideSoundName, {}, .label = "Override Sound",
          .metadata = {{"MPropertyAttributeChoiceName", "Sound"}})
    FIELD(CUtlString, m_DebugAnimSourceString, {}, .label = "Debug Name")
    FIELD(CUtlString, m_BoneName, {}, .label = "Bone Name", .metadata = {{"MPropertyAttributeChoiceName", "Bone"}})
    END_FIELDS

    AnimTagID GetTagID() const override { return m_tagID; }
    // Returns a reference where the other enum getters return a value. An override has to match
    // its interface in this, so the two can only be changed together.
    const FootstepLandedFootSoundType_t& GetFootstepType() const override { return m_FootstepType; }
    const CUtlString& GetOverrideSoundName() const override { return m_OverrideSoundName; }
    const CUtlString& GetDebugAnimSourceString() const override { return m_DebugAnimSourceString; }
    const CUtlString& GetBoneName() const override { return m_BoneName; }
};

// PATTACH_INVALID is -1, so the enum needs a signed type. MAX_PATTACH_TYPES is the number of the
// attachments 0 to 15 and not one of them; a new attachment goes before it and raises it by one.
#define PARTICLE_ATTACHMENTS(ROW)                                                                                      \
    ROW(PATTACH_INVALID, -1)                                                                                           \
    ROW(PATTACH_ABSORIGIN, 0)                                                                                          \
    ROW(PATTACH_ABSORIGIN_FOLLOW, 1)                                                                                   \
    ROW(PATTACH_CUSTOMORIGIN, 2)                                                                                       \
    ROW(PATTACH_CUSTOMORIGIN_FOLLOW, 3)                                                                                \
    ROW(PATTACH_POINT, 4)                                                                                              \
    ROW(PATTACH_POINT_FOLLOW, 5)                                                                                       \
    ROW(PATTACH_EYES_FOLLOW, 6)                                                                                        \
    ROW(PATTACH_OVERHEAD_FOLLOW, 7)                                                                                    \
    ROW(PATTACH_WORLDORIGIN, 8)                                                                                        \
    ROW(PATTACH_ROOTBONE_FOLLOW, 9)                                                                                    \
    ROW(PATTACH_RENDERORIGIN_FOLLOW, 10)                                                                               \
    ROW(PATTACH_MAIN_VIEW, 11)                                                                                         \
    ROW(PATTACH_WATERWAKE, 12)                                                                                         \
    ROW(PATTACH_CENTER_FOLLOW, 13)                                                                                     \
    ROW(PATTACH_CUSTOM_GAME_STATE_1, 14)                                                                               \
    ROW(PATTACH_HEALTHBAR, 15)                                                                                         \
    ROW(MAX_PATTACH_TYPES, 16)
ENUM(ParticleAttachment_t, int32_t, PARTICLE_ATTACHMENTS)

struct InfoForResourceTypeIParticleSystemDefinition {
    // The struct has no data and serves as the type argument of CStrongHandle. The extension is
    // the same one that the asset browser of m_particleSystemName asks for.
    static constexpr const char* extension = "kpcf";
    static constexpr const char* handleName = "CStrongHandle< InfoForResourceTypeIParticleSystemDefinition >";
};
using ParticleSystemHandle = CStrongHandle<InfoForResourceTypeIParticleSystemDefinition>;

class CParticleAnimTag final : public CAnimTagBase, public IParticleAnimTag {
public:
    using Attachment = ParticleAttachment_t;

    // The particle system is held twice, as a handle and as a name. The editor works on the name,
    // and the handle is kept out of its sight. The main attachment starts as PATTACH_POINT_FOLLOW,
    // while that of control point 1 starts as PATTACH_INVALID, so it has none until one is chosen.
    FIELDS(CParticleAnimTag)
    FIELD(ParticleSystemHandle, m_hParticleSystem, {}, .metadata = {{"MPropertySuppressField"}})
    FIELD(CUtlString, m_particleSystemName, {}, .label = "Particle System",
          .metadata = {{"MPropertyAttributeEditor", "AssetBrowse( kpcf )"}})
    FIELD(CUtlString, m_configName, {}, .label = "Configuration")
    FIELD(bool, m_bDetachFromOwner, false, .label = "Detach From Owner")
    FIELD(bool, m_bStopWhenTagEnds, false, .label = "Stop on Tag End", .group = "Ending")
    FIELD(bool, m_bTagEndStopIsInstant, false, .label = "Tag End Stop is Instant", .group = "Ending")
    FIELD(CUtlString, m_attachmentName, {}, .label = "Attachment", .group = "Attachments",
          .metadata = {{"MPropertyAttributeChoiceName", "Attachment"}})
    FIELD(Attachment, m_attachmentType, Attachment::PATTACH_POINT_FOLLOW, .label = "Attachment Type",
          .group = "Attachments")
    FIELD(CUtlString, m_attachmentCP1Name, {}, .label = "Attachment (Control Point 1)", .group = "Attachments",
          .metadata = {{"MPropertyAttributeChoiceName", "Attachment"}})
    FIELD(Attachment, m_attachmentCP1Type, Attachment::PATTACH_INVALID, .label = "Attachment Type (Control Point 1)",
          .group = "Attachments")
    END_FIELDS

    AnimTagID GetTagID() const override { return m_tagID; }
    const CUtlString& GetParticleSystemName() const override { return m_particleSystemName; }
    // Sets the name and leaves the handle alone, just as SetParticleSystem leaves the name.
    // Whoever changes the particle system has to call both to keep them in step.
    void SetParticleSystemName(const CUtlString& name) override { m_particleSystemName = name; }
    const ParticleSystemHandle& GetParticleSystem() const override { return m_hParticleSystem; }
    void SetParticleSystem(const ParticleSystemHandle& system) override { m_hParticleSystem = system; }
    const CUtlString& GetConfigName() const override { return m_configName; }
    bool GetStopWhenTagEnds() const override { return m_bStopWhenTagEnds; }
    // Independent of GetStopWhenTagEnds in the data: this can be true while the other is false. A
    // reader has to ask for both.
    bool GetTagEndStopIsInstant() const override { return m_bTagEndStopIsInstant; }
    bool GetDetachFromOwner() const override { return m_bDetachFromOwner; }
    const CUtlString& GetAttachmentName() const override { return m_attachmentName; }
    ParticleAttachment_t GetAttachmentType() const override { return m_attachmentType; }
    const CUtlString& GetAttachmentCP1Name() const override { return m_attachmentCP1Name; }
    ParticleAttachment_t GetAttachmentCP1Type() const override { return m_attachmentCP1Type; }
};

// None is 0 and so the pose control of a new ragdoll tag.
#define ANIM_POSE_CONTROLS(ROW) ROW(None, 0) ROW(Snap, 1) ROW(Blend, 2)
ENUM(AnimPoseControl, int32_t, ANIM_POSE_CONTROLS)

class CRagdollAnimTag final : public CAnimTagBase, public IRagdollAnimTag {
public:
    // The decay duration is the one field here with a .min of its own: its default of -1 lies
    // below zero and has to fit the range. Readers must therefore expect a negative duration.
    // m_bDestroy starts as true.
    FIELDS(CRagdollAnimTag)
    FIELD(AnimPoseControl, m_nPoseControl, {}, .label = "Pose Control")
    FIELD(float, m_flFrequency, 10, .label = "Frequency", .max = 30)
    FIELD(float, m_flDampingRatio, 1, .label = "Damping Ratio", .max = 2)
    FIELD(float, m_flDecayDuration, -1, .label = "Decay Duration", .min = -1, .max = 1000)
    FIELD(float, m_flDecayBias, 0.5f, .label = "Decay Bias", .max = 1)
    FIELD(bool, m_bDestroy, true, .label = "Destroy")
    END_FIELDS

    AnimTagID GetTagID() const override { return m_tagID; }
    AnimPoseControl GetPoseControl() const override { return m_nPoseControl; }
    float GetFrequency() const override { return m_flFrequency; }
    float GetDampingRatio() const override { return m_flDampingRatio; }
    float GetDecayDuration() const override { return m_flDecayDuration; }
    float GetDecayBias() const override { return m_flDecayBias; }
    bool GetDestroy() const override { return m_bDestroy; }
};

class CSequenceFinishedAnimTag final : public CAnimTagBase, public ISequenceFinishedAnimTag {
public:
    // Names the sequence by text alone. This class doesn't check that such a sequence exists, and
    // the name is empty until one is chosen.
    FIELDS(CSequenceFinishedAnimTag)
    FIELD(CUtlString, m_sequenceName, {}, .label = "Sequence",
          .metadata = {{"MPropertyAttributeChoiceName", "Sequence"}})
    END_FIELDS

    AnimTagID GetTagID() const override { return m_tagID; }
    const CUtlString& GetSequenceName() const override { return m_sequenceName; }
};

// Its name is all it says.
class CStringAnimTag final : public CAnimTagBase, public IStringAnimTag {
public:
    FIELDS(CStringAnimTag)
    END_FIELDS

    AnimTagID GetTagID() const override { return m_tagID; }
};

class CTaskStatusAnimTag final : public CAnimTagBase, public IStatusAnimTag {
public:
    // The same name stands for two things. The property handles reading and writing through the
    // two private methods, and the field, which isn't stored, keeps a member of that name in the
    // class. Text read under the name ends up in m_name, so the member stays empty.
    FIELDS(CTaskStatusAnimTag)
    PROP(CUtlString, "m_identifierString", GetNoIdentifier, SetNameFromIdentifier, .hidden = true)
    FIELD(CUtlString, m_identifierString, {}, .hidden = true, .notStored = true) // always empty: hosts know of it
    END_FIELDS

    AnimTagID GetTagID() const override { return m_tagID; }
    // Made from m_name, so a tag whose name came in through SetNameFromIdentifier gives the token
    // of that name.
    CUtlStringToken GetNameToken() const override { return CUtlStringToken(std::string_view(m_name)); }

private: // old files have the name there
    // Gives an empty text whatever the tag is called, so the name is written once, as m_name, and
    // not a second time here.
    CUtlString GetNoIdentifier() const { return {}; }
    void SetNameFromIdentifier(const CUtlString& identifier) {
        // An empty identifier must not wipe the name, since that is what GetNoIdentifier writes.
        // Reading Reloading sets m_name to Reloading; reading an empty text leaves m_name as it
        // was.
        if (!identifier.IsEmpty()) m_name = identifier;
    }
};
