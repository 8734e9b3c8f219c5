/*
 * Gives the game and the editor access to one character's movement: motors, modes, facing, ground
 * state and path. The constructor creates a motor instance for each motor updater, and the setters
 * write to the updater's MovementData_t, which PreUpdate reads later. Numbers and indices are
 * checked before they are stored, and unusable ones leave the old value in place. Paths go through
 * CAnimPathInstance, which filters the points first.
 */
#include "animgraph/components/editorinstance.h"
#include "animgraph/headings.h"
#include "animgraph/movement/movement.h"

static void ReflectMotor(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::ObjectName(&CAnimMotorInstance::GetName));
}
CLASS(IAnimMotorInstance, Reflection::Object)
REFLECTED_CLASS(CAnimMotorInstance, IAnimMotorInstance, .reflect = ReflectMotor)

static void ReflectMovement(Reflection::CTypeInfo& type) {
    UseReflectionEditor(type);
    // The result of FindField is used at once, so these names must match the registered fields
    // exactly.
    type.FindField("Motors")->AddAttribute(Attribute::UI::AutoExpand());
    type.FindField("Movement Mode")
        ->AddAttribute(Attribute::UI::EditComboBox(&CMovementComponentInstance::GetMovementModeChoices));
    type.FindField("Active Motor")
        ->AddAttribute(Attribute::UI::EditComboBox(&CMovementComponentInstance::GetMotorChoices));
}
CLASS(IMovementComponentInstance, void)
REFLECTED_CLASS(CMovementComponentInstance, CAnimComponentInstance, .label = "Movement Component",
                .icon = COMPONENT_ICON("movecomponent"),
                .bases = BASES(CMovementComponentInstance, CAnimComponentInstance, IMovementComponentInstance),
                .reflect = ReflectMovement)

CSmartPtr<CAnimComponentInstance> CMovementComponentUpdater::CreateInstance(CAnimUpdateContext& context) const {
    return new CMovementComponentInstance(*this, context);
}

CSmartPtr<CAnimMotorInstance> CAnimMotorUpdaterBase::CreateInstance(CAnimUpdateContext& context) const {
    return new CAnimMotorInstance(*this, context);
}
CAnimMotorInstance::CAnimMotorInstance(const CAnimMotorUpdaterBase& motor, CAnimUpdateContext& context)
    : m_Motor(motor), m_pContext(&context) {}
CAnimMotorInstance::~CAnimMotorInstance() = default;

CMovementComponentInstance::CMovementComponentInstance(const CMovementComponentUpdater& updater,
                                                       CAnimUpdateContext& context)
    : CAnimComponentInstance(updater, context), m_Path(updater, context) {
    // An empty slot gets a null entry instead of being skipped, so that an index means the same
    // motor here and in the updater.
    for (const CSmartPtr<CAnimMotorUpdaterBase>& motor : updater.m_motors)
        m_motors.push_back(motor ? motor->CreateInstance(context) : nullptr);
}
CMovementComponentInstance::~CMovementComponentInstance() = default;

// --- Motors and modes -----------------------------------------------------------------------------------

CAnimMotorInstance* CMovementComponentInstance::GetMotor(int index) const {
    return m_motors.IsValidIndex(index) ? m_motors[index].Get() : nullptr;
}
// Returns the first motor marked default, or null if there is none.
CAnimMotorInstance* CMovementComponentInstance::GetDefaultMotor() const {
    const auto found = std::ranges::find_if(m_motors, [](const auto& motor) { return motor && motor->IsDefault(); });
    return found != m_motors.end() ? found->Get() : nullptr;
}
void CMovementComponentInstance::SetActiveMotorIndex(int32_t index) {
    // -1 deselects the motor. Any other index must lead to a motor that exists, or the call does
    // nothing.
    if (index == -1 || GetMotor(index)) m_pContext->Set(Data().m_nActiveMotorIndex, index);
}
// Searches by identity, so null or a motor of another character changes nothing.
void CMovementComponentInstance::SetActiveMotor(const IAnimMotorInstance* motor) {
    for (int i = 0; motor && i < m_motors.Count(); ++i)
        if (m_motors[i].Get() == motor) SetActiveMotorIndex(i);
}

const CMovementMode* CMovementComponentInstance::GetMovementMode(int index) const {
    return Updater().m_movementModes.IsValidIndex(index) ? &Updater().m_movementModes[index] : nullptr;
}
void CMovementComponentInstance::SetActiveMovementModeIndex(int32_t index) {
    // Only an index with a mode is stored; from then on PreUpdate takes the target speed from that
    // mode.
    if (GetMovementMode(index)) m_pContext->Set(Data().m_nMovementMode, index);
}
void CMovementComponentInstance::SetTargetMoveSpeed(float speed) {
    if (!std::isfinite(speed)) return;
    m_pContext->Set(Data().m_flTargetMoveSpeed, speed);
    // Has to go with the speed: if a mode stayed active, the next PreUpdate would replace the
    // speed with the mode's own.
    m_pContext->Set(Data().m_nMovementMode, -1);
}

CUtlVector<Attribute::UI::Choice_t> CMovementComponentInstance::GetMovementModeChoices() const {
    CUtlVector<Attribute::UI::Choice_t> choices = {{"-1", "Manual (Game Code)"}};
    for (int i = 0; i < GetMovementModeCount(); ++i)
        choices.push_back({std::to_string(i).c_str(), GetMovementMode(i)->m_name});
    return choices;
}
CUtlVector<Attribute::UI::Choice_t> CMovementComponentInstance::GetMotorChoices() const {
    CUtlVector<Attribute::UI::Choice_t> choices;
    // The value is the slot's index, not the position in the list: with slots 0 and 2 filled, the
    // choices are 0 and 2.
    for (int i = 0; i < m_motors.Count(); ++i)
        if (m_motors[i]) choices.push_back({std::to_string(i).c_str(), m_motors[i]->GetName()});
    return choices;
}

// --- What the game sets ---------------------------------------------------------------------------------

void CMovementComponentInstance::SetManualFacingHeading(float heading) {
    // This field isn't among those added for networking, so it is assigned directly. It takes
    // effect in manual facing mode.
    if (std::isfinite(heading)) Data().m_flManualFacingHeading = heading;
}
void CMovementComponentInstance::SetForceFacing(bool force) { m_pContext->Set(Data().m_bForceFacing, force); }
void CMovementComponentInstance::SetOnGround(bool onGround) { m_pContext->Set(Data().m_bOnGround, onGround); }
void CMovementComponentInstance::SetBoundaryRadius(float radius) {
    if (std::isfinite(radius)) m_pContext->Set(Data().m_flBoundaryRadius, radius);
}

// --- The path -------------------------------------------------------------------------------------------

Vector CAnimPathInstance::GetPoint(int index) const {
    // An index outside the points still ahead gives a default vector; GetPointRadius gives 0
    // likewise.
    return index >= 0 && index < GetPointCount() ? Get().m_ahead[index].position : Vector();
}
float CAnimPathInstance::GetPointRadius(int index) const {
    return index >= 0 && index < GetPointCount() ? Get().m_ahead[index].radius : 0;
}
Vector CAnimPathInstance::GetTrailPoint(int index) const {
    return index >= 0 && index < GetTrailCount() ? Get().m_trail[index].position : Vector();
}
void CAnimPathInstance::SetPath(std::span<const PathPoint> wanted) {
    // The caller's points are read-only, so they are copied before filtering.
    std::vector<PathPoint> points(wanted.begin(), wanted.end());
    // One point with an unusable position or radius is dropped without rejecting the others, which
    // keep their order. If none remain, Set still gets the empty list.
    std::erase_if(points,
                  [](const PathPoint& point) { return !IsPlace(point.position) || !std::isfinite(point.radius); });
    // This is the radius the graph last heard, so one set since then counts only after it has been
    // published.
    const float radius = m_Updater.GetParamValue(m_Context, MovementParam::BoundaryRadius).Get<float>();
    // The character's position and radius go along with the points as a further path point.
    Get().Set(m_Context, points, {m_Context.GetSettings().m_startingLocalToWorld.position, radius});
}
