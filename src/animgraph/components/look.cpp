/*
 * Turns one stored world-space look target into graph parameters for heading, pitch, distance and
 * direction. The game sets the target through the instance, as a point or as angles; the updater
 * stores it, PreUpdate derives the parameters, and nodes get their answers from those. Angles on
 * the instance are measured against the world's axes, while the published heading and pitch are
 * relative to the character.
 */
#include "animgraph/look.h"

#include "animgraph/components/editorinstance.h"
#include "animgraph/headings.h"
#include "animgraph/poses/aim.h"

CLASS(LookData_t, void, .name = "LookData")
static void ReflectUpdater(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::AnimGraph::ReplayInputProvider());
}
REFLECTED_CLASS(CLookComponentUpdater, CAnimComponentUpdater, .reflect = ReflectUpdater)
CLASS(ILookComponentInstance, void)
REFLECTED_CLASS(CLookComponentInstance, CAnimComponentInstance, .label = "Look Component",
                .icon = COMPONENT_ICON("lookcomponent"),
                .bases = BASES(CLookComponentInstance, CAnimComponentInstance, ILookComponentInstance),
                .reflect = UseReflectionEditor)

CSmartPtr<CAnimComponentInstance> CLookComponentUpdater::CreateInstance(CAnimUpdateContext& context) const {
    return new CLookComponentInstance(*this, context);
}

void CLookComponentUpdater::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CAnimComponentUpdater::AllocateInstanceData(builder);
    m_data = builder.Add<LookData_t>();
    if (m_bNetworkLookTarget) builder.AddNetVar(m_data, &LookData_t::m_vLookTarget, "vLookTarget");
}

// After this the next timed update only records a heading, so a sudden jump of the character or
// target isn't published as a huge turning speed.
void CLookComponentUpdater::ForgetLastHeading(CAnimUpdateContext& context) const {
    context.Get(m_data).m_bHasLastYaw = false;
}

Vector CLookComponentUpdater::GetLookTarget(CAnimUpdateContext& context) const {
    return context.Get(m_data).m_vLookTarget;
}

void CLookComponentUpdater::SetLookTarget(CAnimUpdateContext& context, const Vector& target) const {
    const PerTickSettings_t& settings = context.GetSettings();
    // A client that neither predicts nor overrides authority gets a networked target from the
    // server, so its local writes are dropped. If the target isn't networked nothing would arrive,
    // and the local write goes through.
    const bool serverDecides = settings.m_bIsClient && !settings.m_bIsPredicted && !settings.m_bOverrideAuthority;
    if (!serverDecides || !m_bNetworkLookTarget) context.Set(context.Get(m_data).m_vLookTarget, target);
}

void CLookComponentUpdater::PreUpdate(CAnimUpdateContext& context) const {
    LookData_t& data = context.Get(m_data);
    const CTransform& world = context.GetSettings().m_startingLocalToWorld;
    const CTransform toCharacter = InvertCTransform(world);
    Vector direction = data.m_vLookTarget - world.position;
    // Normalizes in place and returns the old length, so the direction has unit length from here
    // on.
    const float distance = VectorNormalize(direction);
    const Vector localDirection = QuaternionRotate(toCharacter.orientation, direction);
    // With no time elapsed the division below would fail, and the stored yaw must stay as it is
    // for the next real step.
    if (const float elapsed = context.GetDeltaTime(); elapsed > 0) {
        // Taken from the world direction, so a character that turns on the spot adds no look
        // velocity. A yaw going from 10 to 16 in 0.1 seconds gives 60 per second.
        const float yaw = GetHeading(direction);
        if (data.m_bHasLastYaw)
            SetParameterValue(context, m_hLookHeadingVelocity, AngleDiff(yaw, data.m_flLastYaw) / elapsed);
        data.m_flLastYaw = yaw;
        data.m_bHasLastYaw = true;
    }
    const AimAngles angles = GetAimAngles(localDirection);
    SetParameterValue(context, m_hLookHeading, WrapHeading(angles.yaw));
    SetParameterValue(context, m_hLookPitch, angles.pitch);
    SetParameterValue(context, m_hLookDistance, distance);
    SetParameterValue(context, m_hLookDirection, localDirection);
    // A point needs the full transform, position included, where the direction above needed only
    // the rotation.
    SetParameterValue(context, m_hLookTarget, toCharacter.TransformPoint(data.m_vLookTarget));
    SetParameterValue(context, m_hLookTargetWorldSpace, data.m_vLookTarget.Get());
}

bool CLookComponentUpdater::GetFloatValue(CAnimUpdateContext& context, AnimValueSource source, float& value) const {
    const CAnimParamHandle* handle = source == AnimValueSource::LookHeading    ? &m_hLookHeading
                                     : source == AnimValueSource::LookPitch    ? &m_hLookPitch
                                     : source == AnimValueSource::LookDistance ? &m_hLookDistance
                                                                               : nullptr;
    return AnswerFloat(context, handle, value);
}

bool CLookComponentUpdater::GetVectorValue(CAnimUpdateContext& context, AnimVectorSource source, Vector& value) const {
    const CAnimParamHandle* handle = source == AnimVectorSource::LookDirection           ? &m_hLookDirection
                                     : source == AnimVectorSource::LookTarget            ? &m_hLookTarget
                                     : source == AnimVectorSource::LookTarget_WorldSpace ? &m_hLookTargetWorldSpace
                                                                                         : nullptr;
    return AnswerVector(context, handle, value);
}

// --- For the game ---------------------------------------------------------------------------------------

static AimAngles GetAngles(const CAnimUpdateContext& context, const Vector& target) {
    return GetAimAngles(target - context.GetSettings().m_startingLocalToWorld.position);
}

void CLookComponentInstance::SetLookTarget(const Vector& target) {
    // An invalid target is ignored and the previous one stays.
    if (target.IsValid()) Updater().SetLookTarget(*m_pContext, target);
}
float CLookComponentInstance::GetLookHeading() const {
    return WrapHeading(GetAngles(*m_pContext, GetLookTarget()).yaw);
}
float CLookComponentInstance::GetLookPitch() const { return GetAngles(*m_pContext, GetLookTarget()).pitch; }
// Setting one angle reads the other back from the stored target, so that one is kept. The distance
// is not: LookAlong replaces it.
void CLookComponentInstance::SetLookHeading(float heading) { LookAlong(GetLookPitch(), heading); }
void CLookComponentInstance::SetLookPitch(float pitch) { LookAlong(pitch, GetLookHeading()); }
void CLookComponentInstance::LookAlong(float pitch, float heading) {
    // At this range later steps of the character hardly alter the angles: 100 units sideways shift
    // the heading by about 0.006 degrees.
    constexpr float kFarAway = 1000000;
    const Vector& position = m_pContext->GetSettings().m_startingLocalToWorld.position;
    SetLookTarget(position + GetAimDirection({pitch, heading}) * kFarAway);
}
