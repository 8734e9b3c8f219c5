#pragma once
// The component that knows what a character looks at.

#include "animgraph/component.h"

struct LookData_t {
    FIELDS(LookData_t)
    FIELD(CAnimNetVar<Vector>, m_vLookTarget) // in the world
    FIELD(float, m_flLastYaw)
    FIELD(bool, m_bHasLastYaw) // there was an update
    END_FIELDS
};

class CLookComponentUpdater : public CAnimComponentUpdater {
public:
    FIELDS(CLookComponentUpdater)
    FIELD(CAnimParamHandle, m_hLookHeading) // this and the pitch are relative to the character
    FIELD(CAnimParamHandle, m_hLookHeadingVelocity)
    FIELD(CAnimParamHandle, m_hLookPitch)
    FIELD(CAnimParamHandle, m_hLookDistance)
    FIELD(CAnimParamHandle, m_hLookDirection)
    FIELD(CAnimParamHandle, m_hLookTarget)
    FIELD(CAnimParamHandle, m_hLookTargetWorldSpace)
    FIELD(bool, m_bNetworkLookTarget, true)
    END_FIELDS

    CSmartPtr<CAnimComponentInstance> CreateInstance(CAnimUpdateContext& context) const override;
    void PreUpdate(CAnimUpdateContext& context) const override;
    bool GetFloatValue(CAnimUpdateContext& context, AnimValueSource source, float& value) const override;
    bool GetVectorValue(CAnimUpdateContext& context, AnimVectorSource source, Vector& value) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void ForgetLastHeading(CAnimUpdateContext& context) const; // the last update may be long ago

    Vector GetLookTarget(CAnimUpdateContext& context) const;
    // Does nothing where the server decides.
    void SetLookTarget(CAnimUpdateContext& context, const Vector& target) const;

private:
    CAnimInstanceRecord<LookData_t> m_data;
};

// For the game. The angles are in the world; setting one moves the target far away in that direction.
class CLookComponentInstance final : public CAnimComponentInstance, public ILookComponentInstance {
public:
    CLookComponentInstance(const CLookComponentUpdater& updater, CAnimUpdateContext& context)
        : CAnimComponentInstance(updater, context) {}
    FIELDS(CLookComponentInstance)
    PROP(float, "Look Heading (World)", GetLookHeading, SetLookHeading, .min = -180, .max = 180,
         .published = "Look Heading (World)")
    PROP(float, "Look Pitch (World)", GetLookPitch, SetLookPitch, .min = -89, .max = 89,
         .published = "Look Pitch (World)")
    END_FIELDS

    Vector GetLookTarget() const override { return Updater().GetLookTarget(*m_pContext); }
    void SetLookTarget(const Vector& target) override; // ignores what isn't finite
    float GetLookHeading() const;
    void SetLookHeading(float heading);
    float GetLookPitch() const; // upwards
    void SetLookPitch(float pitch);

private:
    const CLookComponentUpdater& Updater() const { return static_cast<const CLookComponentUpdater&>(m_Updater); }
    void LookAlong(float pitch, float heading);
};
