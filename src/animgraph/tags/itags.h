/*
 * A listener gets each event as an IAnimTag with an AnimTagEvent_t, asks the tag for the interface
 * of its kind, and reads what it carries from there. The interfaces of the kinds don't derive from
 * IAnimTag, so the way to them is the cast by class name at run time, and most of them repeat
 * GetTagID. The methods declared here are abstract, which leaves their code to the classes that
 * implement them.
 */
#pragma once
// What games read of the tags that they are told of (igraphinstance.h), without linking anything of the library.
//
//     void OnTagEvent(const IAnimTag& tag, const AnimTagEvent_t& event) override {
//         auto* sound = static_cast<IAudioAnimTag*>(tag.CastTo(Reflection::TypeID("IAudioAnimTag")));
//         if (event.m_eKind != AnimTagEvent_t::Ended) Play(sound->GetClipName(), sound->GetVolume());
//     }

#include "animgraph/ids.h"
#include "animgraph/interface.h"
#include "common/resourcehandle.h"
#include "mathlib/vector.h"

// Declared with their underlying type, the enums can be passed by value without their enumerators.
// The type has to match the one in the full definition, or files that include both won't compile.
enum class AnimPoseControl : int32_t;
enum class FootFallTagFoot_t : int32_t;
enum class FootstepLandedFootSoundType_t : int32_t;
enum class ParticleAttachment_t : int32_t;
struct InfoForResourceTypeIParticleSystemDefinition;
using ParticleSystemHandle = CStrongHandle<InfoForResourceTypeIParticleSystemDefinition>;

// Calls go through the table of virtual methods, so a changed order or a method added in between
// needs both the game and the library to be built again.
class IAnimTag : public Reflection::Object {
public:
    FIELDS(IAnimTag)
    END_FIELDS
    virtual AnimTagID GetTagID() const = 0;
    virtual const CUtlString& GetName() const = 0;
    virtual void SetName(const CUtlString& name) = 0;
    virtual const CUtlString& GetGroup() const = 0;
    virtual void SetGroup(const CUtlString& group) = 0;
    virtual bool IsReferenced() const = 0;
};

struct AnimTagEvent_t {
    // Code that reacts to a beginning has to take Pulsed as well as Started, which the example
    // above does by asking for anything but Ended.
    enum Kind : uint32_t { Pulsed, Started, Ended };
    Kind m_eKind = Ended;
    float m_flTagTime = -1;
    bool m_bFromReset = false; // all tags were ended at once
};

class IAnimTagListener {
public:
    // May remove listeners, which then hear no more, and add some, which hear of the next event on.
    virtual void OnTagEvent(const IAnimTag& tag, const AnimTagEvent_t& event) = 0;

protected:
    // Protected and not virtual: nobody can delete a listener through this interface, so it stays
    // with whoever made it.
    ~IAnimTagListener() = default;
};

// --- What each kind carries -----------------------------------------------------------------------------------

class IFootFallAnimTag {
    // Has no GetTagID, like IClothSettingsAnimTag; the ID of such a tag comes from the IAnimTag
    // that the listener was given.
    ANIM_INTERFACE(IFootFallAnimTag)
    virtual FootFallTagFoot_t GetFoot() const = 0;
};

class IMaterialAttributeAnimTag {
    ANIM_INTERFACE(IMaterialAttributeAnimTag)
    virtual AnimTagID GetTagID() const = 0;
    virtual CUtlStringToken GetAttributeNameToken() const = 0;
    virtual Vector4D GetValue() const = 0; // a colour in linear light
};

class IAudioAnimTag {
    ANIM_INTERFACE(IAudioAnimTag)
    virtual AnimTagID GetTagID() const = 0;
    virtual const CUtlString& GetClipName() const = 0;
    virtual const CUtlString& GetAttachmentName() const = 0;
    virtual float GetVolume() const = 0;
    virtual bool GetStopWhenTagEnds() const = 0;
    virtual bool GetStopWhenGraphEnds() const = 0;
    virtual bool GetPlayOnServer() const = 0;
    virtual bool GetPlayOnClient() const = 0;
};

class IBodyGroupAnimTag {
    ANIM_INTERFACE(IBodyGroupAnimTag)
    virtual AnimTagID GetTagID() const = 0;
    // The number of settings; the same index, from 0 to one less than this, picks a name and the
    // option that belongs to it.
    virtual int GetBodyGroupSettingCount() const = 0;
    virtual const CUtlString& GetBodyGroupName(int setting) const = 0;
    virtual int GetBodyGroupOption(int setting) const = 0;
    virtual int GetPriority() const = 0;
};

class IClothSettingsAnimTag {
    ANIM_INTERFACE(IClothSettingsAnimTag)
    virtual float GetStiffness() const = 0;
    virtual float GetEaseIn() const = 0;
    virtual float GetEaseOut() const = 0;
    virtual CUtlStringToken GetVertexSetToken() const = 0;
};

class IFootstepLandedAnimTag {
    ANIM_INTERFACE(IFootstepLandedAnimTag)
    virtual AnimTagID GetTagID() const = 0;
    virtual const FootstepLandedFootSoundType_t& GetFootstepType() const = 0;
    virtual const CUtlString& GetOverrideSoundName() const = 0;
    virtual const CUtlString& GetDebugAnimSourceString() const = 0;
    virtual const CUtlString& GetBoneName() const = 0;
};

class IParticleAnimTag {
    ANIM_INTERFACE(IParticleAnimTag)
    virtual AnimTagID GetTagID() const = 0;
    virtual const CUtlString& GetParticleSystemName() const = 0;
    // Among the kinds, this is the one whose interface can also change the tag. The name and the
    // handle have separate setters, so a caller that changes the system has both to think of.
    virtual void SetParticleSystemName(const CUtlString& name) = 0;
    virtual const ParticleSystemHandle& GetParticleSystem() const = 0;
    virtual void SetParticleSystem(const ParticleSystemHandle& system) = 0;
    virtual const CUtlString& GetConfigName() const = 0;
    virtual bool GetStopWhenTagEnds() const = 0;
    virtual bool GetTagEndStopIsInstant() const = 0;
    virtual bool GetDetachFromOwner() const = 0;
    virtual const CUtlString& GetAttachmentName() const = 0;
    virtual ParticleAttachment_t GetAttachmentType() const = 0;
    virtual const CUtlString& GetAttachmentCP1Name() const = 0;
    virtual ParticleAttachment_t GetAttachmentCP1Type() const = 0;
};

class IRagdollAnimTag {
    ANIM_INTERFACE(IRagdollAnimTag)
    virtual AnimTagID GetTagID() const = 0;
    virtual AnimPoseControl GetPoseControl() const = 0;
    virtual float GetFrequency() const = 0;
    virtual float GetDampingRatio() const = 0;
    virtual float GetDecayDuration() const = 0;
    virtual float GetDecayBias() const = 0;
    virtual bool GetDestroy() const = 0;
};

class ISequenceFinishedAnimTag {
    ANIM_INTERFACE(ISequenceFinishedAnimTag)
    virtual AnimTagID GetTagID() const = 0;
    virtual const CUtlString& GetSequenceName() const = 0;
};

// Offers nothing but the ID; the name and the group are read from the IAnimTag.
class IStringAnimTag {
    ANIM_INTERFACE(IStringAnimTag)
    virtual AnimTagID GetTagID() const = 0;
};

class IStatusAnimTag {
    ANIM_INTERFACE(IStatusAnimTag)
    virtual AnimTagID GetTagID() const = 0;
    virtual CUtlStringToken GetNameToken() const = 0;
};
