/*
 * Turns the ground normal that the game sets into animation parameters. The normal lies in world
 * space in the instance's data, and SetSlopeNormal, SetDirection and SetAngle all end up writing
 * it there. PreUpdate brings it into the character's space and writes the angles, the heading and
 * both normals to parameters, from which GetFloatValue and GetVectorValue answer. So a normal that
 * is set after PreUpdate shows in those answers from the next update on.
 */
#include "animgraph/components/slope.h"

#include "animgraph/components/editorinstance.h"
#include "animgraph/headings.h"
#include "animgraph/nodes/directions.h"

CLASS(SlopeData_t, void, .name = "SlopeData")
static void ReflectUpdater(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::AnimGraph::ReplayInputProvider());
}
REFLECTED_CLASS(CSlopeComponentUpdater, CAnimComponentUpdater, .reflect = ReflectUpdater)
CLASS(ISlopeComponentInstance, void)
REFLECTED_CLASS(CSlopeComponentInstance, CAnimComponentInstance, .label = "Slope Component",
                .icon = COMPONENT_ICON("slopecomponent"),
                .bases = BASES(CSlopeComponentInstance, CAnimComponentInstance, ISlopeComponentInstance),
                .reflect = UseReflectionEditor)

static constexpr float kDegrees = 57.2957763671875f;
// Rounding can push z just past 1, where acos gives NaN, so z is clamped first. A normal of (0.6,
// 0, 0.8) gives acos(0.8), which is 36.87 degrees.
static float GetTilt(const Vector& normal) { return std::acos(std::clamp(normal.z, -1.0f, 1.0f)) * kDegrees; }

CSmartPtr<CAnimComponentInstance> CSlopeComponentUpdater::CreateInstance(CAnimUpdateContext& context) const {
    return new CSlopeComponentInstance(*this, context);
}
void CSlopeComponentUpdater::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CAnimComponentUpdater::AllocateInstanceData(builder);
    // The updater keeps just the place of the record. The values lie in the context, which is why
    // a const updater can hand out a writable normal.
    m_data = builder.Add<SlopeData_t>();
}
Vector& CSlopeComponentUpdater::GetSlopeNormal(CAnimUpdateContext& context) const {
    return context.Get(m_data).m_vSlopeNormal;
}

void CSlopeComponentUpdater::PreUpdate(CAnimUpdateContext& context) const {
    const Vector& normal = GetSlopeNormal(context);
    const Vector local = DirectionToModel(context, normal), up(0, 0, 1);
    SetParameterValue(context, m_hSlopeAngle, GetTilt(local));
    // With x ahead and y to the left, the axis points to the right. A local normal of (0.6, 0,
    // 0.8) means that the ground falls ahead, and gives -36.87 here and 0 for the side.
    SetParameterValue(context, m_hSlopeAngleFront, SignedAngleAroundAxis(up, local, {0, -1, 0}) * kDegrees);
    SetParameterValue(context, m_hSlopeAngleSide, SignedAngleAroundAxis(up, local, {-1, 0, 0}) * kDegrees);
    SetParameterValue(context, m_hSlopeHeading, GetHeading(local));
    SetParameterValue(context, m_hSlopeNormal, local);
    SetParameterValue(context, m_hSlopeNormal_WorldSpace, normal);
}

bool CSlopeComponentUpdater::GetFloatValue(CAnimUpdateContext& context, AnimValueSource source, float& value) const {
    const CAnimParamHandle* handle = source == AnimValueSource::SlopeHeading ? &m_hSlopeHeading
                                     : source == AnimValueSource::SlopeAngle ? &m_hSlopeAngle
                                     : source == AnimValueSource::SlopePitch ? &m_hSlopeAngleFront
                                     : source == AnimValueSource::SlopeYaw   ? &m_hSlopeAngleSide
                                                                             : nullptr;
    return AnswerFloat(context, handle, value);
}
bool CSlopeComponentUpdater::GetVectorValue(CAnimUpdateContext& context, AnimVectorSource source, Vector& value) const {
    const CAnimParamHandle* handle = source == AnimVectorSource::SlopeNormal              ? &m_hSlopeNormal
                                     : source == AnimVectorSource::SlopeNormal_WorldSpace ? &m_hSlopeNormal_WorldSpace
                                                                                          : nullptr;
    return AnswerVector(context, handle, value);
}

// --- For the game ---------------------------------------------------------------------------------------

void CSlopeComponentInstance::SetSlopeNormal(const Vector& normal) {
    // The check has to come before the write: a NaN would stay in the record and reach the
    // parameters in later updates.
    if (normal.IsValid()) Updater().GetSlopeNormal(*m_pContext) = VectorNormalized(normal);
}

static Vector MakeNormal(float angle, float direction) {
    // An angle of 120 counts as 90, so the normal never points below the horizon.
    const float tilt = std::clamp(angle, 0.0f, 90.0f) / kDegrees, yaw = direction / kDegrees;
    return {std::sin(tilt) * std::cos(yaw), std::sin(tilt) * std::sin(yaw), std::cos(tilt)};
}
float CSlopeComponentInstance::GetDirection() const { return GetHeading(GetSlopeNormal()); }
float CSlopeComponentInstance::GetAngle() const { return GetTilt(GetSlopeNormal()); }
// Both setters rebuild the normal from its other part. On level ground the sine of 0 leaves x and
// y at 0, so a direction is kept only once the angle is above 0.
void CSlopeComponentInstance::SetDirection(float direction) { SetSlopeNormal(MakeNormal(GetAngle(), direction)); }
void CSlopeComponentInstance::SetAngle(float angle) { SetSlopeNormal(MakeNormal(angle, GetDirection())); }
