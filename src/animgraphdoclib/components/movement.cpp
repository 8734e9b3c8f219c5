/*
 * Runs the movement component in the document: it keeps the output parameters in step with the
 * graph, manages the motors, and compiles both into an updater. The table of outputs is indexed by
 * MovementParam, and the same index is used for the stored IDs and for the updater's handles, so
 * the three must agree. Getting an owner creates the parameters, which has to happen before
 * Compile can resolve their IDs.
 */
#include "animgraphdoclib/components/movement.h"

#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/embeddedfields.h"
#include "animgraphdoclib/factories.h"
#include "iface/application.h"
#include "iface/globals.h"
#include "modeldata/model.h"
#include "morv0/keyvalues.h"

static void Reflect(Reflection::CTypeInfo& type) {
    using Component = CMovementComponent;
    type.AddAttribute(Attribute::AnimGraph::LimitOne());
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
    type.ShowFirst({"Motors"});
    // The array operator sends adding and removing through the component's own methods, so that a
    // new motor gets its owner and its default flag.
    type.FindField("Motors")->AddAttribute(
        Attribute::ArrayOperator({&Component::GetMotorTypes, &Component::AddMotor, &Component::RemoveMotor}));
    GroupFields(type);
}
REFLECTED_CLASS(CMovementComponent, CAnimGraphDoc_Component, .label = "Movement Component",
                .icon = "game:tools/images/animgraph_editor/animgraph_icon_movecomponent.png", .reflect = Reflect)

// --- Parameters -----------------------------------------------------------------------------------------

static constexpr struct {
    // The group is passed on when the parameter is added; an empty one stands for no group.
    const char *name, *group;
    AnimParamType_t type;
} kOutputs[] = {
    // as MovementParam numbers them
    {"Move Vector", "Movement", AnimParamType_t::ANIMPARAM_VECTOR},
    {"Move Velocity", "Movement", AnimParamType_t::ANIMPARAM_VECTOR},
    {"Move Heading", "Movement", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Move Speed", "Movement", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Target Move Speed", "Movement", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Top Move Speed", "Movement", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Forward Speed", "Movement", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Strafe Speed", "Movement", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Look-Relative Move Heading", "Movement", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Facing Vector", "Facing", AnimParamType_t::ANIMPARAM_VECTOR},
    {"Facing Heading", "Facing", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Force Facing", "Facing", AnimParamType_t::ANIMPARAM_BOOL},
    {"Waypoint Position", "Path", AnimParamType_t::ANIMPARAM_VECTOR},
    {"Waypoint Heading", "Path", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Goal Distance", "Path", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Has a Path", "Path", AnimParamType_t::ANIMPARAM_BOOL},
    {"Goal Has Changed", "Path", AnimParamType_t::ANIMPARAM_BOOL},
    {"Acceleration", "Acceleration", AnimParamType_t::ANIMPARAM_VECTOR},
    {"Acceleration Heading", "Acceleration", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Acceleration Magnitude", "Acceleration", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Acceleration Forward", "Acceleration", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Acceleration Sideways", "Acceleration", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Root Motion Velocity Vector", "Root Motion", AnimParamType_t::ANIMPARAM_VECTOR},
    {"Root Motion Speed", "Root Motion", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Root Motion Turn Speed", "Root Motion", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Is On Ground", "", AnimParamType_t::ANIMPARAM_BOOL},
    {"Boundary Radius", "", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Turn Speed", "", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Vertical Speed", "Movement", AnimParamType_t::ANIMPARAM_FLOAT},
    {"Goal Position", "Path", AnimParamType_t::ANIMPARAM_VECTOR},
};
// This catches a missing or extra row but not two rows in the wrong order, which would give a
// MovementParam the ID of another output.
static_assert(std::size(kOutputs) == size_t(MovementParam::Count));

// Works without a component, since the ID is made from the output's name and the class alone.
// Changing a name in the table therefore changes the ID that is looked up here.
AnimParamID CMovementComponent::GetOutputParamID(MovementParam param) {
    return MakeOutputParamID(kOutputs[int(param)].name, Reflection::GetTypeInfo(s_classInfo));
}

void CMovementComponent::CreateOutputParameters() {
    // SetOwner calls this for whatever owner it is given, so there may be no graph to add to.
    if (!GetGraph()) return;
    CAnimGraphDoc_ParameterManager& parameters = GetGraph()->GetParameterManager();
    // Documents may still have parameters under these names. Their IDs are made in the same way as
    // those of the current outputs, which is how they are found and removed.
    for (const char* obsolete : {"Body Vector", "Body Heading", "Force Body Facing"})
        parameters.RemoveParameter(parameters.GetParameterByID(MakeOutputParamID(obsolete, GetTypeInfo())));
    for (size_t i = 0; i < std::size(kOutputs); ++i)
        m_paramIDs[i] = AddOutputParameter(kOutputs[i].name, kOutputs[i].type, kOutputs[i].group);
}
void CMovementComponent::RemoveOutputParameters() {
    // Goes by the stored IDs and not by the names. The IDs stay in the array afterwards, until the
    // parameters are created again.
    for (AnimParamID id : m_paramIDs) RemoveOutputParameter(id);
}

// --- Motors ---------------------------------------------------------------------------------------------

CAnimGraphDoc_Motor* CMovementComponent::AddMotor(const char* className) {
    // Must be read before the motor is added, as the list isn't empty after that. The first motor
    // gets true and a second one false; once the list has been emptied, the next one added is the
    // default again.
    const bool isFirst = m_motors.IsEmpty();
    CAnimGraphDoc_Motor* motor = AddPart(m_motors, g_AnimGraphDocMotorFactory.Create(className), GetOwner());
    if (motor) motor->m_bDefault = isFirst;
    return motor;
}
void CMovementComponent::RemoveMotor(CAnimGraphDoc_Motor* motor) {
    // The list owns its motors, so the pointer must not be used after this.
    if (motor) m_motors.FindAndRemove(motor);
}
std::vector<const Reflection::CTypeInfo*> CMovementComponent::GetMotorTypes(bool includeDeprecated) const {
    return g_AnimGraphDocMotorFactory.GetRegisteredTypes(includeDeprecated);
}

void CMovementComponent::SetOwner(CAnimGraphDoc_DocumentContext* owner) {
    // The base class must set the owner first, because creating the parameters asks for the graph.
    CAnimGraphDoc_Component::SetOwner(owner);
    CreateOutputParameters();
}

// --- Compiling ------------------------------------------------------------------------------------------

static void AddModesOfModel(const CModel& model, CUtlVector<CMovementMode>& modes) {
    if (!model.m_MovementSettings) return;
    const ModelMovementSettings_t& settings = *model.m_MovementSettings;
    modes.push_back({"Run", settings.m_flRunSpeed});
    modes.push_back({"Walk", settings.m_flWalkSpeed});
    for (const auto& speed : settings.m_Speeds) modes.push_back({speed.m_Name, speed.m_flSpeed});
}

CSmartPtr<CAnimComponentUpdater> CMovementComponent::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CMovementComponentUpdater> updater(new CMovementComponentUpdater);
    updater->m_name = "Movement Component";
    CopySettings(*this, *updater);
    for (int i = 0; i < m_motors.Count(); ++i) {
        // Empty slots and motors that compile to null are pushed as null, so that the updater's
        // indices match the document's. With a motor, an empty slot and a default motor, the
        // default index is 2; leaving out the empty slot would make 2 point past the end.
        updater->m_motors.push_back(m_motors[i] ? m_motors[i]->Compile(context) : nullptr);
        // If several motors are marked as default, the last one wins. If none is, the index keeps
        // the value it had before the loop.
        if (m_motors[i] && m_motors[i]->m_bDefault) updater->m_nDefaultMotorIndex = i;
    }
    updater->m_movementModes = m_moveModes;
    // The model's speeds are a fallback, not an addition: a single mode in the document is enough
    // to leave them out.
    if (m_moveModes.IsEmpty() && context.GetModel()) AddModesOfModel(*context.GetModel(), updater->m_movementModes);
    const KeyValues* config = g_pApplication ? g_pApplication->GetGameConfig() : nullptr;
    // Without an application or a game config this is false, so the variables stay on unless the
    // config turns them off.
    updater->m_bMoveVarsDisabled = config && config->GetInt("AnimationSystem/DisableMoveMgrNetworkVars") != 0;
    for (size_t i = 0; i < std::size(kOutputs); ++i) updater->m_paramHandles[i] = context.GetParamHandle(m_paramIDs[i]);
    return updater;
}
